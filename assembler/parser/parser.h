// Walks the preprocessed lines of one source: carries out its directives and hands code lines to the
// instruction assembler.
#pragma once

#include "assembler/chips/platform.h"
#include "assembler/code/kalmira2_assembler.h"
#include "assembler/messages/log_context.h"
#include "assembler/object/object_file.h"
#include "assembler/options.h"
#include "assembler/parser/parser_directives.h"
#include "assembler/preprocessor/symbol_definitions.h"
#include "assembler/reader/source_reader.h"
#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <cstdint>
#include <exception>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class Parser {
public:
    // Leaves run when the source asks for its end with .abort.
    class AbortEx : public std::exception {
    public:
        const char *what() const noexcept override { return "Abort"; }
    };

    // Everything outlives the parser. The symbols are those of the preprocessor.
    Parser(Log::LogContext &log, SourceReader &reader, Kalmira2Assembler &assembler,
           const AsmPlatform &platform, const SymbolDefinitions &symbols, ObjectFile &object,
           SectionState &section, const AsmOptions &options);

    // Puts everything into the state in which a file begins.
    void reset();
    // Consumes the reader's lines.
    void run();

private:
    // What .version sets.
    struct CodeVersion {
        int32_t major = 0;
        int32_t minor = 0;
        int32_t build = 0;
        int32_t revision = 0;

        std::string toString() const;
    };

    enum class Block { None, Bits64, Bits128 };

    // A number as written in a data directive.
    struct Literal {
        uint64_t value;
        NumberType type;
    };

    // parser.cpp
    void parseLine(const SourceLine &line);
    void parseCodeLine(const SourceLine &line, bool hasMarks);
    void countBundle(uint32_t start);
    static bool usesForeignComment(std::string_view text);
    void reportNonCStyleComment(const SourceLine &line);
    void dispatchDirective(const SourceLine &line);
    void carryOut(Directive directive, std::string_view operands, const SourceLine &line);
    // The text with its parenthesised groups evaluated, good until the next call. Nothing if one of them
    // can't be.
    std::optional<std::string_view> evaluateGroups(std::string_view text, const SourceLine &line);

    // section_directives.cpp
    void leaveSection(const SourceLine &line);
    void enterSection(std::string_view name, uint32_t kind, uint32_t flags);
    void raiseAlignment(uint32_t alignment);
    void directiveCode(std::string_view operands, const SourceLine &line);
    void directiveData(std::string_view operands, const SourceLine &line);
    void directiveDebug(std::string_view operands, const SourceLine &line);
    void directiveSection(std::string_view operands, const SourceLine &line);
    void directiveNoBits(std::string_view operands, const SourceLine &line);
    void directiveLinkonce(std::string_view operands, const SourceLine &line);
    bool holdsContent();

    // alignment_directives.cpp
    void directiveAlign(std::string_view operands, const SourceLine &line);
    void directiveLalign(std::string_view operands, const SourceLine &line);
    void directiveSalign(std::string_view operands, const SourceLine &line);
    void directiveBlock(Block block, const SourceLine &line);
    void directiveEndBlock(const SourceLine &line);

    // data_directives.cpp
    // Whether so many bytes can go to the current section, which may be one that has room for zeros only. If
    // they can't, that has been reported.
    bool allowData(uint64_t size, bool isZero, const SourceLine &line);
    bool allowFill(uint64_t size, bool isZero, const SourceLine &line);
    void appendZeros(uint64_t count);
    void appendValue(uint64_t value, uint32_t width);
    void padTo(uint32_t alignment, const SourceLine &line);
    void directiveIntegers(std::string_view operands, uint32_t width, const SourceLine &line);
    void writeIntegers(uint32_t width, const SourceLine &line);
    // These take the text as written, and with its parenthesised groups evaluated.
    void writeDataList(std::string_view operands, std::string_view evaluated, uint32_t width,
                       const SourceLine &line);
    struct DataItem; // a number, or a reference to a symbol plus an offset
    std::optional<DataItem> parseDataItem(std::string_view text, std::string_view evaluated,
                                          const SourceLine &line);
    std::optional<DataItem> parseReference(std::string_view text, const SourceLine &line);
    void writeReference(const DataItem &item, uint32_t width, const SourceLine &line);
    void reportConversion(const Literal &literal, uint32_t width, const SourceLine &line);
    void directiveFloat32(std::string_view operands, const SourceLine &line);
    void directiveFloat16(std::string_view operands, const SourceLine &line);
    template <typename Bits>
    void writeFloats(std::string_view operands, bool (*parse)(std::string_view, Bits &, NumberType &),
                     NumberType own, NumberType other, const SourceLine &line);
    void directiveBreak(const SourceLine &line);
    void directiveLabel(std::string_view operands, const SourceLine &line);

    // string_directives.cpp
    std::string unescapeString(std::string_view text, const SourceLine &line);
    void directiveAscii(std::string_view operands, bool isTerminated, const SourceLine &line);
    void directiveFill(std::string_view operands, const SourceLine &line);
    void directiveIncbin(std::string_view operands, const SourceLine &line);

    // symbol_directives.cpp
    struct Address {
        uint32_t offset;
        uint32_t section;
    };
    // Its index in the object's elfSymbols; nothing if it is local.
    std::optional<uint32_t> declareSymbol(std::string_view name, SymbolType type,
                                          std::optional<uint8_t> binding, const SourceLine &line);
    void declareBinding(std::string_view operands, SymbolBinding binding, const SourceLine &line);
    void directiveWeak(std::string_view operands, const SourceLine &line);
    void directiveType(std::string_view operands, const SourceLine &line);
    void directiveSize(std::string_view operands, const SourceLine &line);
    std::optional<uint32_t> evaluateSize(std::string_view expression, const SourceLine &line);
    std::optional<Address> resolveSymbolValue(std::string_view name, const SourceLine &line);
    void directiveAlias(std::string_view operands, const SourceLine &line);

    // debug_directives.cpp
    void commitLineRow();
    void addAssemblyRow(const SourceLine &line);
    int32_t findSourceFileNumber(InternedString file);
    void directiveFile(std::string_view operands, const SourceLine &line);
    void directiveLoc(std::string_view operands, const SourceLine &line);
    bool parseLocOptions(TokenIterator token, const TokenIterator &end, const SourceLine &line);
    void directiveCfiStartproc(const SourceLine &line);
    void directiveCfiEndproc(const SourceLine &line);
    void directiveCfiDefCfaOffset(std::string_view operands, const SourceLine &line);
    void directiveCfiOffset(std::string_view operands, const SourceLine &line);
    void advanceFrameLocation();
    void closeFrame();

    // diagnostic_directives.cpp
    [[noreturn]] void abort(const SourceLine &line);
    void directivePrint(std::string_view operands, const SourceLine &line);
    void directiveNowarn(std::string_view operands, const SourceLine &line);
    void directiveNowarnend(const SourceLine &line);
    void directiveNolist(const SourceLine &line);
    void directiveVersion(std::string_view operands, const SourceLine &line);
    std::optional<std::string> predefinedSymbolValue(std::string_view name, const SourceLine &line);
    std::optional<std::string> lookupSymbolValue(std::string_view name, const SourceLine &line);

    Log::LogContext &log_;
    SourceReader &reader_;
    Kalmira2Assembler &assembler_;
    const AsmPlatform &platform_;
    const SymbolDefinitions &symbols_;
    ObjectFile &object_;
    SectionState &section_;
    const AsmOptions &options_;

    CodeVersion codeVersion_;
    uint32_t listCounter_ = 0; // code lines are listed while it isn't 0
    bool isWarningScopeOpen_ = false;
    int32_t codeSizeMark_ = 0; // the location at the last .csr
    Block openBlock_ = Block::None;

    LineRow pendingRow_{}; // of the last .loc, for the code behind it
    bool isRowPending_ = false;
    bool isStatement_ = true; // stays as .loc set it last
    SourceLocation lastCodeLine_;
    InternedString rowFile_; // of the last row made for -g, and its number
    int32_t rowFileNumber_ = 0;

    bool isFrameOpen_ = false; // the last of the object's frames

    std::vector<Literal> literals_; // kept for their memory
    std::string evaluated_;
};
