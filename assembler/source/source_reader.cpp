#include "assembler/source/source_reader.h"

#include "assembler/text/tokens.h"

#include <algorithm>
#include <bit>

bool SourceReader::openFile(std::string_view name) {
    mainName_ = names.intern(name);
    if (!main_.openFile(mainName_.text())) {
        log_.report(Log::ERR_FILE_NOT_FOUND(name));
        return false;
    }
    return readFirst();
}

bool SourceReader::openBuffer(const char *text, size_t length) {
    main_.open({text, length});
    return readFirst();
}

bool SourceReader::readFirst() {
    try {
        readMore();
        return true;
    } catch (const BrokenSource &) {
        return false;
    }
}

bool SourceReader::readMore() {
    while (lines.empty() && position_ < main_.size()) {
        std::string_view raw = main_.readLines(position_);
        Piece &piece = pieces_.emplace_back(*this, position_, raw.size(), scanner_);
        position_ += raw.size();
        LineRun run{.piece = &piece, .file = mainName_, .line = scanner_.lineCount() + 1};
        run.end = piece.scan(scanner_, raw);
        lines.append(run, scanner_.lineCount() + 1);
        if (!checkCharacters(scanner_, mainName_) || (position_ == main_.size() && !checkEnd(scanner_)))
            throw BrokenSource();
    }
    return !lines.empty();
}

void SourceReader::skipAll() {
    do
        lines.clear();
    while (readMore());
}

void SourceReader::dropBefore(const TextPiece *piece) {
    auto first = std::find(present_.begin(), present_.end(), piece);
    if (first == present_.end())
        return;
    std::for_each(present_.begin(), first, [](Piece *before) { before->drop(); });
    present_.erase(present_.begin(), first);
}

void SourceReader::releaseText() {
    lines = {};
    texts = {};
    present_.clear();
    pieces_.clear();
    spareBuffers_.clear();
}

LineList SourceReader::readIncluded(std::string_view name, Nesting nesting) {
    LineList included;
    InternedString file = names.intern(name);
    RawText text;
    if (!text.openFile(file.text())) {
        log_.report(Log::ERR_FILE_NOT_FOUND(name));
        return included;
    }
    LineScanner scanner;
    for (uint64_t position = 0; position < text.size();) {
        std::string_view raw = text.readLines(position);
        position += raw.size();
        LineRun run{.file = file, .line = scanner.lineCount() + 1, .nesting = nesting};
        char *const begin = texts.reserve(raw.size() + LineScanner::OutputSlack);
        char *end = begin;
        scanner.scan(raw, end);
        run.piece = texts.keep(end - begin).piece;
        run.begin = static_cast<uint32_t>(begin - run.piece->text());
        run.end = static_cast<uint32_t>(end - run.piece->text());
        included.append(run, scanner.lineCount() + 1);
        if (!checkCharacters(scanner, file))
            return included;
    }
    if (checkEnd(scanner) && !included.empty() && equalsIgnoreCase(included.lastText(), ".end"))
        log_.report(Log::WARN_END_IN_INCLUDED_FILE(file, scanner.lineCount()));
    return included;
}

bool SourceReader::checkCharacters(const LineScanner &scanner, InternedString file) {
    std::optional<uint8_t> bad = scanner.badCharacter();
    if (!bad)
        return true;
    SourceLocation location{file, scanner.lineCount() + 1};
    if (*bad >= 0x80)
        log_.report(Log::ERR_INVALID_NONASCII(location, *bad));
    else
        log_.report(Log::ERR_INVALID_NONPRINT(location, *bad));
    return false;
}

// Every file closes its own comments.
bool SourceReader::checkEnd(const LineScanner &scanner) {
    if (scanner.isInsideComment())
        log_.report(Log::ERR_MULTILINE_COMMENT_UNENDED());
    return !scanner.isInsideComment();
}

SourceReader::Piece::Piece(SourceReader &reader, uint64_t offset, size_t size, const LineScanner &scanner)
    : TextPiece(nullptr), reader_(reader), offset_(offset), size_(size),
      startsInsideComment_(scanner.isInsideComment()) {}

uint32_t SourceReader::Piece::scan(LineScanner &scanner, std::string_view raw) {
    std::vector<Buffer> &spare = reader_.spareBuffers_;
    // Rounded, so that one buffer does for nearly all pieces.
    const size_t needed = std::bit_ceil(raw.size() + LineScanner::OutputSlack);
    if (!spare.empty() && spare.back().size >= needed) {
        buffer_ = std::move(spare.back());
        spare.pop_back();
    } else {
        buffer_ = {std::make_unique_for_overwrite<char[]>(needed), needed};
    }
    char *end = buffer_.memory.get();
    scanner.scan(raw, end);
    text_ = buffer_.memory.get();
    reader_.present_.push_back(this);
    return static_cast<uint32_t>(end - text_);
}

void SourceReader::Piece::drop() {
    reader_.spareBuffers_.push_back(std::move(buffer_));
    text_ = nullptr;
}

void SourceReader::Piece::restore() {
    LineScanner scanner(startsInsideComment_);
    scan(scanner, reader_.main_.read(offset_, size_));
}
