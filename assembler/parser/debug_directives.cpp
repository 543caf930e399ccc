// .file and .loc, the rows of -g, and the call frames of the .cfi directives.
#include "assembler/object/bytes.h"
#include "assembler/parser/parser.h"
#include "assembler/text/paths.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

// Turns .file and .loc into rows of the line table, adds separate rows for assembly lines, and
// encodes .cfi directives as DWARF call frame instructions. A .loc or .cfi_endproc fills
// pendingRow_, and commitLineRow moves it into the table when the next line is parsed, before
// another directive can overwrite it. The frame directives work on the last entry of
// object_.frames while isFrameOpen_ is set, and bring it up to the current location before they
// add an instruction. Rows and frames rely on dispatchDirective having assembled the open bundle,
// so that object_.location() lies behind the code already read.
enum FrameInstruction : uint8_t {
    AdvanceBy1Byte = 0x02,
    AdvanceBy2Bytes = 0x03,
    AdvanceBy4Bytes = 0x04,
    OffsetExtendedSigned = 0x11,
    DefineCfaOffsetSigned = 0x13,
};

// The next token as a number; false if there is none.
bool takeNumber(TokenIterator &token, const TokenIterator &end, int32_t &value,
                bool (*parse)(std::string_view, int32_t &) = parseInt32) {
    // The iterator moves on success only, so a token that isn't a number is still there
    // afterwards.
    if (token == end || !parse(token.token(), value))
        return false;
    token.next();
    return true;
}

} // namespace

// Every line does this first, so that a row has all that directives say about the code behind it.
void Parser::commitLineRow() {
    std::vector<LineRow> &rows = object_.lineRows;
    if (rows.empty()) {
        // The table begins with the file itself.
        rows.push_back(
            {.address = object_.location(), .sectionIndex = object_.currentSection, .file = 1, .line = 1});
        // Nothing can be pending yet, because a directive runs only after its own line has been
        // through here.
        return;
    }
    if (!isRowPending_)
        return;
    LineRow row = pendingRow_;
    // No directive runs between the one that set the row and this point, so the current section is
    // still the row's own.
    row.sectionIndex = object_.currentSection;
    // Without code in between, the later row says it all.
    if (!object_.bundleSinceLineRow && rows.back().sectionIndex == row.sectionIndex) {
        // The replaced row's flags are kept, or a function end or prologue mark noted there would
        // be lost.
        row.flags |= rows.back().flags;
        rows.pop_back();
    }
    rows.push_back(row);
    object_.bundleSinceLineRow = false;
    isRowPending_ = false;
}

void Parser::addAssemblyRow(const SourceLine &line) {
    int32_t file = findSourceFileNumber(line.file());
    // Without a file number there is nothing to point at, so the line gets no row.
    if (file != 0)
        object_.asmLineRows.push_back({.address = object_.location(),
                                       .sectionIndex = object_.currentSection,
                                       .file = file,
                                       .line = static_cast<int32_t>(line.line())});
}

// 0 if the file has no entry, as the source given in memory.
int32_t Parser::findSourceFileNumber(InternedString file) {
    // Successive lines of one file skip the search. A miss is remembered too, as 0.
    if (file == rowFile_)
        return rowFileNumber_;
    std::string_view name = fileNameOf(file);
    std::string_view directory = stripDotSlash(directoryOf(file));
    const std::vector<DebugFileEntry> &files = object_.asmFileTable.files;
    // Name and directory both have to match, so files of the same name in two directories stay
    // apart.
    auto entry = std::find_if(files.begin(), files.end(), [&](const DebugFileEntry &candidate) {
        return candidate.name == name && candidate.directory == directory;
    });
    rowFile_ = file;
    // Numbers begin at 1: the entry at index 2 is file 3, which leaves 0 free for a miss.
    rowFileNumber_ = entry == files.end() ? 0 : static_cast<int32_t>(entry - files.begin()) + 1;
    return rowFileNumber_;
}

void Parser::directiveFile(std::string_view operands, const SourceLine &line) {
    SourceLocation location = line.location();
    Tokenizer tokens(operands, operandDelimiters);
    TokenIterator token = tokens.begin();
    if (token == tokens.end())
        return log_.report(Log::ERR_INVALID_FILE_SYNTAX(location));
    int32_t number = 0;
    if (token.isQuoted() || !parseDecimalInt32(token.token(), number))
        return; // the form without a number names the source itself
    token.next();
    std::string_view path = token.token();
    if (fileNameOf(path).empty())
        return log_.report(Log::ERR_INVALID_FILE_SYNTAX(location));
    // Numbers have to come in order and without gaps. With two files in the table next is 3, so 4
    // is reported as unassigned and 2 as a duplicate.
    int32_t next = static_cast<int32_t>(object_.fileTable.files.size()) + 1;
    if (number > next)
        return log_.report(Log::ERR_UNASSIGNED_FILE_INDEX(location, next));
    if (number < next)
        return log_.report(Log::ERR_DUPLICTED_FILE_INDEX(location, number));
    object_.fileTable.addDebugFile(directoryOf(path), fileNameOf(path));
    object_.addFileSymbol(path);
}

void Parser::directiveLoc(std::string_view operands, const SourceLine &line) {
    SourceLocation location = line.location();
    // Starts afresh, so that flags and isa of an earlier .loc don't carry over. An early return
    // leaves no row pending, since parseLine has committed the older one by now.
    pendingRow_ = {.file = 1, .line = 1};
    Tokenizer tokens(operands, operandDelimiters);
    TokenIterator token = tokens.begin();
    int32_t file = 0;
    int32_t lineNumber = 0;
    int32_t column = 0; // required, but not written
    // The test for numbers below 1 is needed for 0, which would pass the comparison with the
    // table's size.
    if (!takeNumber(token, tokens.end(), file) || file < 1 ||
        static_cast<size_t>(file) > object_.fileTable.files.size())
        return log_.report(Log::ERR_INVALID_FILE_NO(location));
    if (!takeNumber(token, tokens.end(), lineNumber))
        return log_.report(Log::WARN_INVALID_LINE_NO(location));
    if (!takeNumber(token, tokens.end(), column))
        return log_.report(Log::WARN_INVALID_COLUMN_NO(location));
    pendingRow_.file = file;
    pendingRow_.line = lineNumber;
    if (assembler_.takeFunctionEnd())
        pendingRow_.flags |= LineRow::EndSequenceBefore;
    if (!parseLocOptions(token, tokens.end(), line))
        return;
    // Read after the options, as is_stmt among them changes it. Without that option the value of
    // an earlier .loc holds.
    pendingRow_.isStatement = isStatement_;
    pendingRow_.address = object_.location();
    isRowPending_ = true;
}

// Flags and isa go straight into pendingRow_, is_stmt into isStatement_, which outlasts the row.
// Options read before a bad one stay set, but the false result keeps directiveLoc from marking the
// row as pending.
bool Parser::parseLocOptions(TokenIterator token, const TokenIterator &end, const SourceLine &line) {
    while (token != end) {
        std::string_view option = token.token();
        token.next();
        if (option == "basic_block") {
            pendingRow_.flags |= LineRow::BasicBlock;
        } else if (option == "prologue_end") {
            pendingRow_.flags |= LineRow::PrologueEnd;
        } else if (option == "epilogue_begin") {
            pendingRow_.flags |= LineRow::EpilogueBegin;
        } else if (option == "is_stmt" || option == "isa" || option == "discriminator") {
            int32_t value = 0;
            // A missing number fails like a malformed one, and is_stmt takes 0 or 1. A
            // discriminator is checked and then dropped.
            if (!takeNumber(token, end, value, option == "isa" ? parseInt32 : parseDecimalInt32) ||
                (option == "is_stmt" && value != 0 && value != 1)) {
                log_.report(Log::ERR_INVALID_VALUE_LOC_ISA(line.location()));
                return false;
            }
            if (option == "is_stmt")
                isStatement_ = value == 1;
            else if (option == "isa")
                pendingRow_.isa = value;
        } else {
            log_.report(Log::ERR_UNKNOWN_LOC_SUBDIRECTIVE(line.location()));
            return false;
        }
    }
    return true;
}

void Parser::directiveCfiStartproc(const SourceLine &line) {
    // The open frame ends where the new one starts. It has to be closed before emplace_back, since
    // closeFrame works on the last entry.
    if (isFrameOpen_) {
        closeFrame();
        log_.report(Log::WARN_MISSING_CFI_ENDPROC_FILEWARNING(line.location()));
    }
    FrameRecord &frame = object_.frames.emplace_back();
    frame.sectionIndex = object_.currentSection;
    // With both equal, the first advance counts from the start of the function.
    frame.start = frame.lastLocation = object_.location();
    isFrameOpen_ = true;
}

void Parser::directiveCfiEndproc(const SourceLine &line) {
    if (!isFrameOpen_)
        return log_.report(Log::WARN_INVALID_CFI_ENDPROC(line.location()));
    advanceFrameLocation();
    closeFrame();
    // The function's end gets a row of its own, if the function has any.
    const LineRow &last = object_.lineRows.back();
    // The table can't be empty here, because parseLine calls commitLineRow before any directive. A
    // last row in another section means that this function has none.
    if (last.sectionIndex != object_.currentSection)
        return;
    // File and line are repeated from the last row and the address is the end of the code. The
    // next line, or the end of run, commits it.
    pendingRow_ = {.address = object_.location(), .file = last.file, .line = last.line};
    pendingRow_.isStatement = last.isStatement;
    isRowPending_ = true;
}

void Parser::directiveCfiDefCfaOffset(std::string_view operands, const SourceLine &line) {
    int32_t offset = 0;
    if (!parseInt32(operands, offset))
        return log_.report(Log::ERR_INVALID_OFFSET(line.location()));
    if (!isFrameOpen_)
        return log_.report(Log::WARN_INVALID_CFI_DEF_CFA_OFFSET(line.location()));
    // Has to precede the instruction, so that the new offset holds from the current location on
    // and not from the previous one.
    advanceFrameLocation();
    FrameRecord &frame = object_.frames.back();
    append8(frame.instructions, DefineCfaOffsetSigned);
    appendSleb128(frame.instructions, offset);
    // Kept for directiveCfiOffset, which computes with the offset in force at that point.
    frame.cfaOffset = offset;
}

void Parser::directiveCfiOffset(std::string_view operands, const SourceLine &line) {
    SourceLocation location = line.location();
    std::string_view registerText;
    int32_t number = 0;
    // isRegisterName has to run first, as it fills registerText. The number is what follows the
    // first character, so R12 gives 12.
    if (!isRegisterName(registerText, operands, platform_) ||
        !parseDecimalInt32(registerText.substr(1), number))
        return log_.report(Log::ERR_INVALID_REGISTER_NAME(location));
    int32_t offset = 0;
    if (!parseInt32(afterFirstToken(operands, operandDelimiters), offset))
        return log_.report(Log::ERR_INVALID_OFFSET(location));
    if (!isFrameOpen_)
        return log_.report(Log::WARN_INVALID_CFI_OFFSET(location));
    // Vector registers count on from the last integer register.
    if (toUpper(registerText.front()) == 'V')
        number += platform_.cfiRegisterLimit;
    advanceFrameLocation();
    FrameRecord &frame = object_.frames.back();
    append8(frame.instructions, OffsetExtendedSigned);
    appendUleb128(frame.instructions, number);
    // Turns the operand into a distance from the CFA: with a CFA offset of 16 and an operand of 8
    // it writes -24. The leading 0u makes the arithmetic unsigned, where wrapping is defined.
    appendSleb128(frame.instructions, static_cast<int32_t>(0u - frame.cfaOffset - offset));
}

// Writes the distance since the last advance in the smallest form that holds it: 255 takes one
// byte, 256 two and 65536 four. Callers check isFrameOpen_ first, as back() needs an entry.
void Parser::advanceFrameLocation() {
    FrameRecord &frame = object_.frames.back();
    uint32_t bytes = object_.location() - frame.lastLocation;
    frame.lastLocation = object_.location();
    // Several directives at one location share a single advance.
    if (bytes == 0)
        return;
    if (bytes <= 0xFF) {
        append8(frame.instructions, AdvanceBy1Byte);
        append8(frame.instructions, static_cast<uint8_t>(bytes));
    } else if (bytes <= 0xFFFF) {
        append8(frame.instructions, AdvanceBy2Bytes);
        append16(frame.instructions, static_cast<uint16_t>(bytes));
    } else {
        append8(frame.instructions, AdvanceBy4Bytes);
        append32(frame.instructions, bytes);
    }
}

// The record stays in object_.frames with its range set. Clearing the flag makes later frame
// directives warn instead of changing a finished frame.
void Parser::closeFrame() {
    FrameRecord &frame = object_.frames.back();
    frame.range = object_.location() - frame.start;
    isFrameOpen_ = false;
}
