// .align, .lalign and .salign, and the blocks of .64 and .128.
#include "assembler/parser/parser.h"
#include "assembler/text/expressions.h"

#include <bit>

void Parser::directiveAlign(std::string_view operands, const SourceLine &line) {
    SourceLocation location = line.location();
    if (operands.empty())
        return log_.report(Log::ERR_ALIGN_SPECIFICATOR(location));
    int32_t alignment = 0;
    if (!parseDecimalInt32(operands, alignment))
        return log_.report(Log::ERR_ALIGN_SPECIFIER(location));
    if (!std::has_single_bit(static_cast<uint32_t>(alignment)))
        return log_.report(Log::ERR_NOT_POWER_OF_TWO(location, operands));
    if (alignment < 0)
        return log_.report(Log::ERR_ALIGN_SPECIFIER(location));
    raiseAlignment(alignment);
    padTo(alignment, line);
}

// The instruction assembler sees the directive from the code line before it, and aligns that line's bundle.
void Parser::directiveLalign(std::string_view operands, const SourceLine &line) {
    if (section_.kind != CodeSection)
        log_.report(Log::ERR_INVALID_LALIGN(line.location()));
    else if (!operands.empty())
        log_.report(Log::ERR_ALIGNMENT(line.location()));
}

void Parser::directiveSalign(std::string_view operands, const SourceLine &line) {
    int32_t alignment = 0;
    if (operands.empty() || !evaluateExpression(log_, operands, alignment, line.location()) || alignment < 0)
        return log_.report(Log::ERR_INVALID_SALIGN_SPECIFICATOR(line.location()));
    raiseAlignment(alignment);
}

void Parser::directiveBlock(Block block, const SourceLine &line) {
    SourceLocation location = line.location();
    bool isWide = block == Block::Bits128;
    if (section_.kind != CodeSection)
        return log_.report(isWide ? Log::ERR_128_OUTSIDE_CODE_SECTION(location)
                                  : Log::ERR_64_OUTSIDE_CODE_SECTION(location));
    if (openBlock_ != Block::None)
        return log_.report(openBlock_ == Block::Bits64 ? Log::ERR_64_BIT_BLOCK(location)
                                                       : Log::ERR_128_BIT_BLOCK(location));
    openBlock_ = block;
    raiseAlignment(isWide ? 16 : 8);
    if (isWide)
        assembler_.cancelBranchSize();
}

void Parser::directiveEndBlock(const SourceLine &line) {
    if (section_.kind != CodeSection)
        return log_.report(Log::ERR_ENDB_OUTSIDE_CODE_SECTION(line.location()));
    if (openBlock_ == Block::None)
        return log_.report(Log::ERR_NO_START_FOR_128_OR_64_BLOCK(line.location()));
    openBlock_ = Block::None;
}
