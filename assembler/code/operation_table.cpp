/*
 * Turns a mnemonic into an Operation that holds its forms with the bit position of each field, its
 * unit, class flags and latency. A lookup goes from the recent slots to lookUp, then to
 * operations_, and only a spelling that isn't there yet is described from the chip's tables and,
 * if the run has them, the timings. The recent slots and the callers keep pointers into
 * operations_, so its entries have to stay in place as long as the table lives.
 */
#include "assembler/code/operation_table.h"

#include "assembler/analyzer/analyzer_table.h"
#include "assembler/code/bundle_layout.h"
#include "assembler/text/tokens.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

using enum tables::ClassFlags;

namespace {

// Compared with the whole upper-case mnemonic. A match only sets isUnsupported; the operation
// still gets its forms.
constexpr std::array<std::string_view, 6> missingOnKT7310 = {"CMU.CPIV.X8",  "PEU.PVV8",    "PEU.PVV16",
                                                             "CMU.LUTW.X16", "CMU.LUTW.X8", "CMU.CPVRC"};

// The index of the first unit name that the mnemonic starts with, so functionalUnitNames has to
// follow the order of the enum. If none fits, the result is the length of that array, which
// isMnemonic relies on being FunctionalUnitCount.
FunctionalUnit unitOf(std::string_view mnemonic) {
    if (mnemonic == "NOP")
        return BRU;
    auto named = [&](std::string_view unit) { return mnemonic.starts_with(unit); };
    return static_cast<FunctionalUnit>(std::ranges::find_if(functionalUnitNames, named) -
                                       functionalUnitNames.begin());
}

FunctionalUnit unitIndexForLetter(char letter) {
    switch (letter) {
    case 'V':
        return VAU;
    case 'S':
        return SAU;
    case 'C':
        return CMU;
    default:
        return FunctionalUnitCount;
    }
}

// LSU0.SWZV8 rearranges what the VAU reads, LSU1.SWZMC.16.8 what the CMU reads.
FunctionalUnit swizzledUnit(std::string_view mnemonic) {
    constexpr std::string_view swizzle = ".SWZ";
    if (!mnemonic.starts_with("LSU") || mnemonic.find(swizzle) != 4)
        return FunctionalUnitCount;
    // LSU0.SWZV8 leaves "V8", so VAU. LSU1.SWZMC.16.8 leaves "MC.16.8" and, without the M,
    // "C.16.8", so CMU.
    mnemonic.remove_prefix(4 + swizzle.size());
    if (mnemonic.starts_with('M'))
        mnemonic.remove_prefix(1);
    return mnemonic.empty() ? FunctionalUnitCount : unitIndexForLetter(mnemonic.front());
}

bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}

void describeSymbols(Operation &operation) {
    struct Use {
        std::string_view part;
        RelocationKind relocation;
    };
    static constexpr std::array<Use, 5> uses = {{{"LDIL", RelocationKind::LoadLow},
                                                 {"LDIH", RelocationKind::LoadHigh},
                                                 {"LDA", RelocationKind::Window},
                                                 {"STA", RelocationKind::Window},
                                                 {"BRA", RelocationKind::Branch}}};
    // The part may stand anywhere, as the unit's name comes before it. The first match in the
    // table decides.
    auto use =
        std::ranges::find_if(uses, [&](const Use &use) { return contains(operation.mnemonic, use.part); });
    operation.takesSymbols = use != uses.end();
    if (operation.takesSymbols)
        operation.symbolRelocation = use->relocation;
}

// The little that can be told of an instruction when the run has no timings.
uint64_t classFlagsByName(std::string_view mnemonic) {
    static constexpr std::array<std::string_view, 5> branches = {"BRU.BRA", "BRU.RPL", "BRU.JMP", "BRU.SWP",
                                                                 "BRU.RPS"};
    if (mnemonic == "NOP")
        return NopClass;
    if (mnemonic == "BRU.RPIM")
        return BundleRepeat;
    return std::ranges::find(branches, mnemonic) == branches.end() ? uint64_t{0} : PlainBranch;
}

OperandField prepareField(tables::EncodingField field, int position, const AsmPlatform &platform) {
    using enum tables::FieldKind;
    OperandField prepared{field.kind, static_cast<uint8_t>(field.value), field.width,
                          static_cast<uint8_t>(position)};
    // The shift needs a width below 32. Registers are limited by the field and by the chip: if the
    // highest register is 31, a field of 3 bits gives a limit of 8 and one of 6 bits gives 32, not
    // 64. Kinds that aren't handled below keep a limit of 0, which no value is under.
    const uint32_t values = uint32_t{1} << field.width;
    const uint32_t registers = std::min(values, static_cast<uint32_t>(platform.maxRegisterNumber) + 1);
    if (field.kind == IntegerRead || field.kind == IntegerWrite) {
        prepared.plainKind = Operand::IntegerRegister;
        prepared.plainLimit = registers;
    } else if (field.kind == VectorRead || field.kind == VectorWrite) {
        prepared.plainKind = Operand::VectorRegister;
        prepared.plainLimit = registers;
    } else if (field.kind == Unsigned) {
        prepared.plainKind = Operand::Decimal;
        prepared.plainLimit = values;
    }
    return prepared;
}

} // namespace

bool OperationTable::isMnemonic(std::string_view name) const {
    return unitOf(name) != FunctionalUnitCount && tables::hasMnemonic(platform_.forms, name);
}

OperationTable::Recent OperationTable::lookUp(std::string_view mnemonic) {
    // The key is the spelling in the source, so "nop" and "NOP" get an entry each, though both are
    // described in upper case. An unknown name isn't stored and is searched for again the next
    // time.
    if (auto known = operations_.find(mnemonic); known != operations_.end())
        return {known->first, &known->second};
    Operation operation;
    if (!describe(upperCase(mnemonic), operation))
        return {};
    auto added = operations_.emplace(mnemonic, std::move(operation)).first;
    // The view is of the stored key, not of the argument, so it doesn't depend on how long the
    // caller's text lives.
    return {added->first, &added->second};
}

EncodingForm OperationTable::prepare(tables::InstructionForm form, FunctionalUnit unit) const {
    using enum tables::FieldKind;
    EncodingForm prepared{};
    // Fields come from the most significant down. In a form of 32 bits, widths of 8 and 5 get the
    // positions 24 and 19. Zeros set nothing but still move the position.
    int position = form.width();
    for (size_t i = 0; i < form.fieldCount(); ++i) {
        const tables::EncodingField field = form.field(i);
        position -= field.width;
        if (field.kind == Constant) {
            prepared.constantBits |= uint64_t{field.value} << position;
        } else if (field.kind != Zeros) {
            prepared.fields.push_back(prepareField(field, position, platform_));
            // The part of a register refines an operand that another field counts.
            const bool isPart = IntegerElement <= field.kind && field.kind <= VectorHalf;
            prepared.operandCount += !isPart && field.kind != BranchSize;
            prepared.readsVectorRegister |= field.kind == VectorRead || field.kind == VectorPartRead;
        }
    }
    // Has to follow the loop, since the slot width depends on the complete constant bits.
    prepared.slotBits = 8 + slotWidth(platform_.slotWidths, unit, prepared.constantBits);
    return prepared;
}

bool OperationTable::describe(std::string_view mnemonic, Operation &operation) const {
    const std::span<const tables::InstructionForm> forms = tables::findForms(platform_.forms, mnemonic);
    if (forms.empty())
        return false;
    // The argument views upper-case text that lookUp made for this call only, so the name is taken
    // from the form.
    operation.mnemonic = forms.front().mnemonic();
    operation.unit = unitOf(mnemonic);
    for (tables::InstructionForm form : forms)
        operation.forms.push_back(prepare(form, operation.unit));
    describeSymbols(operation);
    operation.endsAtLabel = contains(mnemonic, "RPL") || contains(mnemonic, "RPS");
    operation.swizzledUnit = swizzledUnit(mnemonic);
    operation.isUnsupported =
        chip_.isKT7310() && std::ranges::find(missingOnKT7310, mnemonic) != missingOnKT7310.end();
    // An instruction that the analyzer doesn't know gets no classes and the longest latency there
    // is. Without timings the latency stays 0, except as set below.
    if (timings_) {
        operation.analyzerIndex = timings_->indexOf(mnemonic);
        operation.lacksTiming = operation.analyzerIndex == -1;
        operation.classFlags = operation.lacksTiming ? 0 : timings_->flags(operation.analyzerIndex);
        operation.latency =
            operation.lacksTiming ? timings_->maxLatency() : timings_->latency(operation.analyzerIndex);
    } else {
        operation.classFlags = classFlagsByName(mnemonic);
    }
    // Comes last because it needs the class flags and replaces the latency from the timings.
    if (operation.classFlags & BranchUnitControl)
        operation.latency = static_cast<uint32_t>(platform_.delaySlots);
    return true;
}
