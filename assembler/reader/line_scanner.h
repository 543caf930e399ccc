// Strips comments and superfluous white space from source text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

class LineScanner {
public:
    // Writes the lines of the text to out, each closed by a line feed, and leaves out behind the last of
    // them. A line can begin with a blank. The text may end inside a comment, but not inside a line unless it
    // is the file's last one. Stops at a character that is allowed in comments and strings only, and returns
    // what is left of the text from there on.
    std::string_view scan(std::string_view text, char *&out);
    // So many bytes more than the text has may be written to, though the lines take one more at the most.
    static constexpr size_t OutputSlack = 16;

    // Lines written, also those that are empty now.
    uint32_t lineCount() const { return lineCount_; }
    bool isInsideComment() const { return isInsideComment_; }

private:
    uint32_t lineCount_ = 0;
    bool isInsideComment_ = false;
};
