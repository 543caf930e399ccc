/*
 * Takes the reader's lines one by one, sorts them into directives and code, and passes each to its
 * handler. reset prepares the state and run drives the loop; parseLine charges a line to the
 * limits, refuses semicolon comments and commits the pending line row before anything else
 * happens. Directives then go through dispatchDirective, which finishes the open bundle, to
 * carryOut, while code lines go through parseCodeLine to the instruction assembler. Both paths
 * measure how far the object's location moved, to charge unusually long output to the limits.
 */
#include "assembler/parser/parser.h"

#include "assembler/text/character_block.h"
#include "assembler/text/expressions.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

// Whether the line has semicolons or parentheses, which are rare and need care.
bool holdsMarks(std::string_view text) {
    constexpr size_t size = sizeof(CharacterBlock);
    // Written with | instead of ||, so that the same expression works on one character and on a
    // whole block.
    auto isMark = [](auto character) { return (character == ';') | (character == '(') | (character == ')'); };
    if (text.size() < size)
        return std::any_of(text.begin(), text.end(), isMark);
    // The last block is loaded on its own and may overlap the one before, so no remainder is left
    // over. With blocks of 16 and 40 characters it covers 24 to 39, and the loop covers 0 to 31.
    CharacterBlock marks = isMark(loadBlock(text.data() + text.size() - size));
    for (size_t position = 0; position + size < text.size(); position += size)
        marks |= isMark(loadBlock(text.data() + position));
    return isAnySet(marks);
}

} // namespace

// Only stores the references. The section kind, the warning scope and the listing counter get
// their starting values in reset, which belongs before run.
Parser::Parser(Log::LogContext &log, SourceReader &reader, Kalmira2Assembler &assembler,
               const AsmPlatform &platform, const SymbolDefinitions &symbols, ObjectFile &object,
               SectionState &section, const AsmOptions &options)
    : log_(log), reader_(reader), assembler_(assembler), platform_(platform), symbols_(symbols),
      object_(object), section_(section), options_(options) {}

void Parser::reset() {
    section_.kind = NoSection;
    log_.clearWarningScope();
    // .list and .nolist count up and down from what the options ask for.
    listCounter_ = options_.listing;
}

void Parser::run() {
    LineList &lines = reader_.lines;
    // The assembler gets the same list along with each code line, so whether it is empty is asked
    // anew every time.
    while (!lines.empty() && !reader_.limits.isSpent())
        parseLine(lines.takeFront());
    // With the limits used up the source was not read to its end, so the closing steps and their
    // warnings are left out.
    if (reader_.limits.isSpent())
        return;
    // A row is otherwise committed by the line behind it, and the last line has none. A
    // .cfi_endproc at the very end needs this.
    commitLineRow();
    assembler_.reportUnusedAliases();
    // A frame still open ends at the final location. There is no line left to name, so this
    // warning carries no location.
    if (isFrameOpen_) {
        closeFrame();
        log_.report(Log::WARN_MISSING_CFI_ENDPROC());
    }
}

void Parser::parseLine(const SourceLine &line) {
    std::string_view text = line.text();
    // Charged before any work is done on the line, so a line beyond the limits costs no more than
    // this check.
    if (!reader_.limits.allowItemsOf(text, line.location()))
        return;
    // One fast scan decides about two slower ones: the search for foreign comments here and the
    // one for parentheses in parseCodeLine.
    bool hasMarks = holdsMarks(text);
    if (hasMarks && usesForeignComment(text))
        return reportNonCStyleComment(line);
    // Has to come before the directive is carried out, since .loc and .cfi_endproc overwrite
    // pendingRow_ and others may switch the section.
    commitLineRow();
    // The test for # reads the first character, so a line must not be empty when it gets there.
    if (isDirective(text))
        dispatchDirective(line);
    else if (text.front() != '#') // a line marker of another preprocessor says nothing here
        parseCodeLine(line, hasMarks);
}

// A semicolon begins a comment in other assemblers. It is allowed in strings only.
bool Parser::usesForeignComment(std::string_view text) {
    // A semicolon inside "a;b" is forgotten at the closing quote. In "a;b without one it still
    // counts at the end of the line, and the result is true.
    bool isInString = false;
    bool isInOpenString = false; // a semicolon is, which is none unless the string ends
    for (size_t position = 0; position < text.size(); ++position) {
        if (text[position] == '"') {
            isInString = !isInString;
            isInOpenString = false;
        } else if (text[position] == '\\') {
            // Inside a string the character behind a backslash is skipped, so an escaped quote
            // doesn't end it. Outside, this adds 0.
            position += isInString;
        } else if (text[position] == ';') {
            if (!isInString)
                return true;
            isInOpenString = true;
        }
    }
    return isInOpenString;
}

void Parser::reportNonCStyleComment(const SourceLine &line) {
    // Compiled code is to be mended where it was written.
    size_t file = pendingRow_.file;
    // Without a usable file number the error names the assembly line itself.
    if (file == 0 || file > object_.fileTable.files.size()) {
        log_.report(Log::ERR_STRICT_C_STYLE_COMMENTS(line.location()));
        return;
    }
    const DebugFileEntry &entry = object_.fileTable.files[file - 1];
    std::string name = entry.directory.empty() ? entry.name : entry.directory + "\\" + entry.name;
    log_.report(Log::ERR_STRICT_C_STYLE_COMMENTS({name, static_cast<uint32_t>(pendingRow_.line)}));
}

void Parser::parseCodeLine(const SourceLine &line, bool hasMarks) {
    SourceLine code = line;
    if (hasMarks && hasParentheses(line.text())) {
        std::optional<std::string> text = substituteExpressions(log_, line.text(), line.location());
        if (!text)
            return;
        // The new text is a local string, so it is stored with the reader's texts, where the line
        // can go on referring to it.
        code = line.withText(reader_.texts.addLine(*text));
    }
    const uint32_t start = object_.location();
    assembler_.assembleCodeLine(code, reader_.lines, listCounter_ > 0);
    // What was written just now is the bundle before this line. lastCodeLine_ is therefore updated
    // only afterwards, so that the charge names the code that caused it.
    countBundle(start);
    lastCodeLine_ = line.location();
    // The row is made from the line as it was read, not from the substituted one. A pipe separator
    // gets none.
    if (options_.debugInfo && section_.kind == CodeSection &&
        !Kalmira2Assembler::isPipeSeparator(code.text()))
        addAssemblyRow(line);
}

// A bundle is written when the line behind it comes. Of all code only a NOP can be longer than its text.
void Parser::countBundle(uint32_t start) {
    constexpr uint32_t longestBundle = 64;
    const uint32_t size = object_.location() - start;
    // Up to 64 bytes nothing is charged, as parseLine has already charged the text. A longer
    // bundle is charged in full, so 65 bytes count as 65.
    if (size > longestBundle)
        reader_.limits.allowData(size, lastCodeLine_);
}

void Parser::dispatchDirective(const SourceLine &line) {
    const uint32_t start = object_.location();
    // Code in front of a directive has to be written first, or labels, rows and frames would take
    // a location before it. The size is counted at once, because the directive may change the
    // section and with it the location.
    assembler_.assembleBundle();
    countBundle(start);
    std::string_view word = firstWord(line.text());
    std::optional<Directive> directive = findParserDirective(word);
    if (!directive) {
        log_.report(Log::ERR_UNKNOWN_PREPROCESSOR_DIRECTIVE(line.location(), word));
        return;
    }
    // Set for known directives only; an unknown one has returned by now.
    assembler_.setInterruption(Interruption::Directive);
    carryOut(*directive, afterFirstWord(line.text()), line);
}

void Parser::carryOut(Directive directive, std::string_view operands, const SourceLine &line) {
    switch (directive) {
    case Directive::Abort:
        return abort(line);
    case Directive::Alias:
        return directiveAlias(operands, line);
    case Directive::Align:
        return directiveAlign(operands, line);
    case Directive::Ascii:
        return directiveAscii(operands, false, line);
    case Directive::AsciiZ:
        return directiveAscii(operands, true, line);
    case Directive::Block128:
        return directiveBlock(Block::Bits128, line);
    case Directive::Block64:
        return directiveBlock(Block::Bits64, line);
    case Directive::Break:
        return directiveBreak(line);
    case Directive::Byte:
        return directiveIntegers(operands, 1, line);
    case Directive::CfiDefCfaOffset:
        return directiveCfiDefCfaOffset(operands, line);
    case Directive::CfiEndproc:
        return directiveCfiEndproc(line);
    case Directive::CfiOffset:
        return directiveCfiOffset(operands, line);
    case Directive::CfiSections:
        return; // frames go to .debug_frame, whatever is asked for
    case Directive::CfiStartproc:
        return directiveCfiStartproc(line);
    case Directive::Code:
        return directiveCode(operands, line);
    case Directive::CodeSizeReset:
        // __CODE_SIZE__ subtracts this mark from the location.
        codeSizeMark_ = static_cast<int32_t>(object_.location());
        return;
    case Directive::Data:
        return directiveData(operands, line);
    case Directive::Debug:
        return directiveDebug(operands, line);
    case Directive::EndBlock:
        return directiveEndBlock(line);
    case Directive::Error:
        // The operands are reported as written. Unlike .abort, this throws nothing itself.
        return log_.report(Log::ERR_FILEERR_GENERAL_STRING(line.location(), operands));
    case Directive::File:
        return directiveFile(operands, line);
    case Directive::Fill:
        return directiveFill(operands, line);
    case Directive::Float16:
        return directiveFloat16(operands, line);
    case Directive::Float32:
        return directiveFloat32(operands, line);
    case Directive::Global:
        return declareBinding(operands, GlobalBinding, line);
    case Directive::Incbin:
        return directiveIncbin(operands, line);
    case Directive::Label:
        return directiveLabel(operands, line);
    case Directive::Lalign:
        return directiveLalign(operands, line);
    case Directive::Linkonce:
        return directiveLinkonce(operands, line);
    case Directive::List:
        // Counts instead of setting a flag, so two .list need two .nolist to undo them.
        ++listCounter_;
        return;
    case Directive::Loc:
        return directiveLoc(operands, line);
    case Directive::Local:
        return declareBinding(operands, LocalBinding, line);
    case Directive::LongLong:
        return directiveIntegers(operands, 8, line);
    case Directive::NoBits:
        return directiveNoBits(operands, line);
    case Directive::NoList:
        return directiveNolist(line);
    case Directive::NoWarn:
        return directiveNowarn(operands, line);
    case Directive::NoWarnEnd:
        return directiveNowarnend(line);
    case Directive::Print:
        return directivePrint(operands, line);
    case Directive::Salign:
        return directiveSalign(operands, line);
    case Directive::Section:
        return directiveSection(operands, line);
    case Directive::Short:
        return directiveIntegers(operands, 2, line);
    case Directive::Size:
        return directiveSize(operands, line);
    case Directive::Type:
        return directiveType(operands, line);
    case Directive::Version:
        return directiveVersion(operands, line);
    case Directive::Weak:
        return directiveWeak(operands, line);
    case Directive::Word:
        return directiveIntegers(operands, 4, line);
    }
}

std::optional<std::string_view> Parser::evaluateGroups(std::string_view text, const SourceLine &line) {
    // Text without parentheses is returned as the caller's own view, and evaluated_ stays as it
    // was.
    if (!hasParentheses(text))
        return text;
    std::optional<std::string> evaluated = evaluateParenthesizedGroups(log_, text, line.location());
    if (!evaluated)
        return std::nullopt;
    // The result moves into a member, because a view of the local string would dangle after the
    // return.
    evaluated_ = std::move(*evaluated);
    return evaluated_;
}
