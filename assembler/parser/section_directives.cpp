// Directives that open a section or change the one that is open.
#include "assembler/parser/parser.h"
#include "assembler/text/tokens.h"

#include <algorithm>

namespace {

// One asks for no padding, yet differs from the zero that directiveIncbin takes to mean that no
// alignment is set.
constexpr uint32_t byteAlignment = 1;

// The name is a view into the operands and must not outlive them; enterSection copies it when it
// creates a section.
struct SectionArguments {
    std::string_view name;
    uint32_t kind = NoSection; // without a type it has none, and is written as program data
    uint32_t flags = 0;
};

// The flags between the quotes; nothing if the text is anything else.
std::optional<uint32_t> parseFlags(std::string_view text) {
    // The quotes must still be there, so a bare aw is refused. Between them the order of letters
    // and repeats make no difference: "aw" and "waw" both give AllocateFlag | WriteFlag, and "" is
    // valid and gives 0. A single unknown letter rejects the whole text.
    if (!isQuotedString(text))
        return std::nullopt;
    uint32_t flags = 0;
    for (char letter : unquote(text)) {
        if (letter == 'a')
            flags |= AllocateFlag;
        else if (letter == 'w')
            flags |= WriteFlag;
        else if (letter == 'x')
            flags |= ExecuteFlag;
        else
            return std::nullopt;
    }
    return flags;
}

// NAME[, "FLAGS"[, @TYPE]]; what comes behind isn't looked at.
std::optional<SectionArguments> parseSectionArguments(Log::LogContext &log, std::string_view text,
                                                      const SourceLocation &location) {
    SectionArguments arguments;
    // Only commas split, so a blank inside the name stays in the first token and is rejected
    // below: "my data" is one bad name, not a name and a flag.
    Tokenizer tokens(text, {",", TokenDelimiters::PlainQuotes});
    TokenIterator token = tokens.begin();
    arguments.name = trim(token.token());
    if (arguments.name.empty() || arguments.name.find(' ') != std::string_view::npos) {
        log.report(Log::ERR_INVALID_SECTION_NAME(location));
        return std::nullopt;
    }
    token.next();
    if (token == tokens.end())
        return arguments;

    std::optional<uint32_t> flags = parseFlags(trim(token.token()));
    if (!flags) {
        log.report(Log::ERR_INVALID_SECTION_FLAGS(location));
        return std::nullopt;
    }
    arguments.flags = *flags;
    token.next();
    if (token == tokens.end())
        return arguments;

    std::string_view type = trim(token.token());
    if (type != "@progbits" && type != "@nobits") {
        log.report(Log::ERR_INVALID_SECTION_TYPE(location));
        return std::nullopt;
    }
    // "@progbits" makes it a CodeSection whatever the flags say; the kind never follows from the
    // flags.
    arguments.kind = type == "@nobits" ? NoBitsSection : CodeSection;
    return arguments;
}

} // namespace

// Ends the open section and puts the state that belongs to it back to its defaults. The directives
// that open a section call this before they check their operands, so one with a bad name has still
// closed the frame and lost the alignment and kind.
void Parser::leaveSection(const SourceLine &line) {
    // The frame is closed first, while the section it belongs to hasn't been left yet.
    if (isFrameOpen_) {
        closeFrame();
        log_.report(Log::WARN_MISSING_CFI_ENDPROC_FILEWARNING(line.location()));
    }
    assembler_.leaveSection();
    // From here on directiveIncbin demands a new label before it puts a file into a data section.
    object_.dataLabelCount = 0;
    section_ = {};
    pendingRow_ = {};
    isRowPending_ = false;
    reader_.limits.allowItems(1, line.location(), ExpansionLimits::SectionCost);
}

// Goes back to the section of this name and kind, or creates it. The flags count only at creation:
// reopening a section with others leaves it as it was. Call leaveSection first, since only the
// kind is set in the state here.
void Parser::enterSection(std::string_view name, uint32_t kind, uint32_t flags) {
    section_.kind = kind;
    uint32_t index = object_.findSectionByNameAndType(name, kind);
    // Index 0 stands for no section, both here and in currentSection.
    if (index == 0) {
        index = object_.createSection({.name = std::string(name), .type = kind, .flags = flags});
        assembler_.cancelBranchSize();
    }
    object_.enterSection(index);
}

// The state's alignment can be taken back by other directives, the section's own only grows.
void Parser::raiseAlignment(uint32_t alignment) {
    section_.alignment = std::max(section_.alignment, alignment);
    // Before the first section is entered there is only the state to raise.
    if (object_.currentSection != 0)
        object_.current().alignment = std::max(object_.current().alignment, alignment);
}

void Parser::directiveCode(std::string_view operands, const SourceLine &line) {
    leaveSection(line);
    std::string_view name = operands.empty() ? ".text" : firstToken(operands, operandDelimiters);
    // Catches a number given in place of a name, in either case of the x. A name shorter than two
    // characters is no problem for substr.
    if (equalsIgnoreCase(name.substr(0, 2), "0x"))
        return log_.report(Log::ERR_INVALID_SECTION_NAME(line.location()));
    // enterSection does this only for a new section, but here it has to happen for a reopened one
    // too.
    assembler_.cancelBranchSize();
    enterSection(name, CodeSection, AllocateFlag | ExecuteFlag);
    raiseAlignment(byteAlignment);
}

// Works like directiveCode but raises no alignment, so the state keeps the one leaveSection has
// reset it to.
void Parser::directiveData(std::string_view operands, const SourceLine &line) {
    leaveSection(line);
    std::string_view name = operands.empty() ? ".data" : firstToken(operands, operandDelimiters);
    if (equalsIgnoreCase(name.substr(0, 2), "0x"))
        return log_.report(Log::ERR_INVALID_SECTION_NAME(line.location()));
    enterSection(name, DataSection, WriteFlag | AllocateFlag);
}

// There is no default name here. The section gets no flags at all, so unlike code and data it
// isn't marked as allocated.
void Parser::directiveDebug(std::string_view operands, const SourceLine &line) {
    leaveSection(line);
    std::string_view name = firstToken(operands, operandDelimiters);
    if (!name.starts_with(".debug_"))
        return log_.report(Log::ERR_INVALID_DBG_SECTION_NAME(line.location()));
    enterSection(name, CodeSection, 0);
    raiseAlignment(byteAlignment);
}

void Parser::directiveSection(std::string_view operands, const SourceLine &line) {
    leaveSection(line);
    // parseSectionArguments has logged the reason if it returns nothing.
    if (std::optional<SectionArguments> arguments = parseSectionArguments(log_, operands, line.location()))
        enterSection(arguments->name, arguments->kind, arguments->flags);
}

// Converts the open data section in place instead of opening another. The order of checks matters:
// a repeated directive finds NoBitsSection and gets a warning, where the next check would make it
// an error.
void Parser::directiveNoBits(std::string_view operands, const SourceLine &line) {
    if (!operands.empty())
        return log_.report(Log::ERR_INVALID_BSS_OR_NOLOAD_SYNTAX(line.location()));
    if (section_.kind == NoBitsSection)
        return log_.report(Log::WARN_SECTION_ATTRIBUTE(line.location()));
    if (section_.kind != DataSection)
        return log_.report(Log::ERR_BSS_OUTSIDE_DATA_SECTION(line.location()));
    if (holdsContent())
        return log_.report(Log::ERR_FILEERR_GENERAL_STRING(
            line.location(), "The section holds data already, which one without contents would lose"));
    object_.makeNoBits();
    // The state has its own copy of the kind, which the checks above read when the directive comes
    // again.
    section_.kind = NoBitsSection;
}

// Whether the current section has anything but zeros. They are looked through only once.
bool Parser::holdsContent() {
    Section &section = object_.current();
    // A section found to hold something keeps that answer, and the || then skips the scan. If only
    // zeros are found, directiveNoBits changes the kind, and its earlier check returns before this
    // is asked again.
    section.holdsContent = section.holdsContent || std::any_of(section.data.begin(), section.data.end(),
                                                               [](uint8_t byte) { return byte != 0; });
    return section.holdsContent;
}

// Changes nothing in the section. The default, "discard", passes silently, the three other known
// types get a warning and anything else an error.
void Parser::directiveLinkonce(std::string_view operands, const SourceLine &line) {
    if (operands.empty() || operands == "discard")
        return;
    if (operands == "same_size" || operands == "same_contents" || operands == "one_only")
        log_.report(Log::WARN_UNSUPPORTED_LINKONCE_TYPE(line.location()));
    else
        log_.report(Log::ERR_INVALID_LINKONCE_TYPE(line.location()));
}
