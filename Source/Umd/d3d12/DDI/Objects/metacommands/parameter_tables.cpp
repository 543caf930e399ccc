/*
 * Expands short member tables into the parameter records of each metacommand stage while
 * compiling, so that at run time a list is only looked up and copied. A Layout names the members
 * of one creation structure, and forEachParameter walks it for a stage and reports every name,
 * type, flag set and state. Expansion runs that same walk three times, to measure, to write the
 * names and to build the records, and therefore depends on the walk giving the same sequence each
 * time. parameterTables picks the finished lists by catalog index, and enumerateParameters hands
 * one of them to the caller. Nothing here changes after compilation.
 */
#include "Source/Umd/d3d12/DDI/Objects/metacommands/parameter_tables.h"

#include "Source/Umd/d3d12/exception.h"

#include <algorithm>
#include <string_view>

namespace D3D12 {
namespace {

// Values of the runtime's parameter record.
constexpr uint32_t typeFloat = 0, typeInteger = 1, typeDescriptorHandle = 4;
// These are bits: a resource that is both read and written carries 3.
constexpr uint32_t flagInput = 1, flagOutput = 2;
constexpr uint32_t anyState = 0, stateUnorderedAccess = 8;

// A creation structure, member by member. A tensor member is also a resource of the later stages: its tensors
// in this order, then the persistent and the temporary resource; outputs aren't bound at initialisation.
struct Member {
    // The order matters, because isTensor() takes everything from InputTensor on as a tensor. A
    // new kind of plain value belongs before it.
    enum Kind : uint8_t { Integer, Float, InputTensor, OptionalTensor, OutputTensor };

    const char *name;
    Kind kind = Integer;
    // Zero means a single value whose name gets no brackets, which differs from an array of one
    // entry, named with [0].
    uint8_t entries = 0; // of an array, numbered from 0

    constexpr bool isTensor() const { return kind >= InputTensor; }
};

struct Layout {
    std::span<const Member> members;
    // Inputs and outputs are told apart, with no state required; otherwise every resource is both, and needs
    // the unordered-access state.
    bool directed = false;
    // Added to the tensor names of the later stages only: with "Resource", the creation fields
    // begin with InputTensor, while the binding is called InputTensorResource. The persistent and
    // temporary resources keep their names.
    const char *resourceSuffix = "";
};

constexpr Member input(const char *name) {
    return {name, Member::InputTensor};
}
constexpr Member optional(const char *name) {
    return {name, Member::OptionalTensor};
}
constexpr Member output(const char *name) {
    return {name, Member::OutputTensor};
}
constexpr Member real(const char *name) {
    return {name, Member::Float};
}

// Every tensor member is replaced by these fields in this order. With the four arrays of five
// entries they make 31 parameters of 8 bytes, so one tensor takes 248 bytes of the creation block.
// A change here moves the offsets in every layout.
constexpr Member tensorFields[] = {
    {"DataType"},
    {"Flags"},
    {"DimensionCount"},
    {"Size", Member::Integer, 5},
    {"Layout.MemoryType"},
    {"Layout.LayoutType"},
    {"Layout.DimensionBlockSizes", Member::Integer, 5},
    {"Layout.ElementStride", Member::Integer, 5},
    {"Layout.BlockStridesInTileCounts", Member::Integer, 5},
    {"Layout.FirstMemoryTile"},
    {"Layout.MemoryTileCount"},
    {"Layout.AlignmentOfModifiablePaddingInBytes"},
    {"Layout.BaseAlignmentInBytes"},
    {"Layout.PhysicalSizeInElements"},
    {"ByteOffset"},
};

// Follows the members of every Layout in the creation stage and adds 24 bytes. The layouts must
// not list these themselves.
constexpr Member commonTail[] = {{"Precision"}, {"BindFlags"}, {"ExecutionFlags"}};

constexpr Member elementWiseAddMembers[] = {input("ATensor"), input("BTensor"), output("OutputTensor")};
constexpr Layout elementWiseAdd{elementWiseAddMembers};

// The two tensors take 496 bytes and IsNull 8, then three floats of 4 bytes bring the offset to
// 516. The common tail starts right there, without padding to a multiple of 8, and the block ends
// at 540.
constexpr Member elementWiseConstantPowMembers[] = {
    input("InputTensor"),
    output("OutputTensor"),
    {"Attributes.ScaleBias.IsNull"},
    real("Attributes.ScaleBias.Scale"),
    real("Attributes.ScaleBias.Bias"),
    real("Attributes.Exponent"),
};
constexpr Layout elementWiseConstantPow{elementWiseConstantPowMembers, false, "Resource"};

constexpr Member elementWiseQuantizeLinearMembers[] = {input("InputTensor"), input("ScaleTensor"),
                                                       input("ZeroPointTensor"), output("OutputTensor")};
constexpr Layout elementWiseQuantizeLinear{elementWiseQuantizeLinearMembers};

// Four tensors and the IsNull of the bias take 1000 bytes, the attributes 192 and the common tail
// 24, which makes a creation block of 1216 bytes.
constexpr Member convolutionMembers[] = {
    input("InputTensor"),
    input("FilterTensor"),
    optional("BiasTensor"),
    output("OutputTensor"),
    {"Attributes.Mode"},
    {"Attributes.Direction"},
    {"Attributes.DimensionCount"},
    {"Attributes.Strides", Member::Integer, 3},
    {"Attributes.Dilations", Member::Integer, 3},
    {"Attributes.StartPadding", Member::Integer, 3},
    {"Attributes.EndPadding", Member::Integer, 3},
    {"Attributes.OutputPadding", Member::Integer, 5},
    {"Attributes.GroupCount"},
    {"Attributes.FusedActivation.IsNull"},
    {"Attributes.FusedActivation.Function"},
    real("Attributes.FusedActivation.Params.first"),
    real("Attributes.FusedActivation.Params.second"),
};
constexpr Layout convolution{convolutionMembers};

constexpr Member gemmMembers[] = {
    input("ATensor"),
    input("BTensor"),
    optional("CTensor"),
    output("OutputTensor"),
    {"Attributes.TransA"},
    {"Attributes.TransB"},
    real("Attributes.Alpha"),
    real("Attributes.Beta"),
    {"Attributes.FusedActivation.IsNull"},
    {"Attributes.FusedActivation.Function"},
    real("Attributes.FusedActivation.Params.first"),
    real("Attributes.FusedActivation.Params.second"),
};
constexpr Layout gemm{gemmMembers};

constexpr Member reduceMembers[] = {
    input("InputTensor"),
    output("OutputTensor"),
    {"Attributes.Function"},
    {"Attributes.AxisCount"},
    {"Attributes.Axes", Member::Integer, 5},
};
constexpr Layout reduce{reduceMembers};

// IncludePadding has to stay last, because maxPooling takes this array without its final element.
// The blocks are 632 bytes with it and 624 without.
constexpr Member averagePoolingMembers[] = {
    input("InputTensor"),
    output("OutputTensor"),
    {"Attributes.DimensionCount"},
    {"Attributes.Strides", Member::Integer, 3},
    {"Attributes.WindowSize", Member::Integer, 3},
    {"Attributes.StartPadding", Member::Integer, 3},
    {"Attributes.EndPadding", Member::Integer, 3},
    {"Attributes.IncludePadding"},
};
constexpr Layout averagePooling{averagePoolingMembers};
// The same without the last member.
constexpr Layout maxPooling{std::span(averagePoolingMembers).first<std::size(averagePoolingMembers) - 1>()};

constexpr Member gatherMembers[] = {
    input("InputTensor"), input("IndicesTensor"),         output("OutputTensor"),
    {"Attributes.Axis"},  {"Attributes.IndexDimensions"},
};
constexpr Layout gather{gatherMembers, false, "Resource"};

constexpr Member elementWiseAdd1Members[] = {
    input("ATensor"),
    input("BTensor"),
    output("OutputTensor"),
    {"Attributes.FusedActivation.IsNull"},
    {"Attributes.FusedActivation.Function"},
    real("Attributes.FusedActivation.Params.first"),
    real("Attributes.FusedActivation.Params.second"),
};
// Being directed, its execution list marks ATensor and BTensor as inputs and OutputTensor as
// output, where elementWiseAdd marks all three as both.
constexpr Layout elementWiseAdd1{elementWiseAdd1Members, true};

constexpr Member depthToSpace1Members[] = {
    input("InputTensor"), output("OutputTensor"), {"Attributes.BlockSize"}, {"Attributes.Order"}};
constexpr Layout depthToSpace1{depthToSpace1Members};

// NormalizeVariance is a float here, so it takes 4 bytes. Together with Epsilon it fills 8, which
// keeps the integers behind the pair on a multiple of 8.
constexpr Member meanVarianceNormalization1Members[] = {
    input("InputTensor"),
    optional("ScaleTensor"),
    optional("BiasTensor"),
    output("OutputTensor"),
    {"Attributes.AxisCount"},
    {"Attributes.Axes", Member::Integer, 5},
    real("Attributes.NormalizeVariance"),
    real("Attributes.Epsilon"),
    {"Attributes.FusedActivation.IsNull"},
    {"Attributes.FusedActivation.Function"},
    real("Attributes.FusedActivation.Params.first"),
    real("Attributes.FusedActivation.Params.second"),
};
constexpr Layout meanVarianceNormalization1{meanVarianceNormalization1Members, true};

constexpr Member matrixMultiplyIntegerMembers[] = {input("ATensor"), optional("AZeroPointTensor"),
                                                   input("BTensor"), optional("BZeroPointTensor"),
                                                   output("OutputTensor")};
constexpr Layout matrixMultiplyInteger{matrixMultiplyIntegerMembers};

// OutputScaleTensor and OutputZeroPointTensor are inputs in spite of their names, so they are
// bound at initialisation too. That stage lists nine tensors and two further resources, execution
// one more for OutputTensor.
constexpr Member quantizedLinearConvolutionMembers[] = {
    input("InputTensor"),
    input("InputScaleTensor"),
    optional("InputZeroPointTensor"),
    input("FilterTensor"),
    input("FilterScaleTensor"),
    optional("FilterZeroPointTensor"),
    optional("BiasTensor"),
    input("OutputScaleTensor"),
    optional("OutputZeroPointTensor"),
    output("OutputTensor"),
    {"Attributes.DimensionCount"},
    {"Attributes.Strides", Member::Integer, 3},
    {"Attributes.Dilations", Member::Integer, 3},
    {"Attributes.StartPadding", Member::Integer, 3},
    {"Attributes.EndPadding", Member::Integer, 3},
    {"Attributes.GroupCount"},
};
constexpr Layout quantizedLinearConvolution{quantizedLinearConvolutionMembers};

// With three outputs, initialisation lists only InputTensor and the persistent and temporary
// resources, while execution lists six.
constexpr Member dynamicQuantizeLinearMembers[] = {input("InputTensor"), output("OutputTensor"),
                                                   output("OutputScaleTensor"),
                                                   output("OutputZeroPointTensor")};
constexpr Layout dynamicQuantizeLinear{dynamicQuantizeLinearMembers, true};

// Bound at execution instead of resources.
constexpr Member dependencyGraphNode[] = {
    {"NodeID"}, {"SyncAfterNodeIDCount"}, {"SyncAfterNodeIDs", Member::Integer, 128}};

// A parameter's name in pieces, so that the compiler has no text to build before it writes the final one.
struct Name {
    // The pieces only view their text, so they have to come from storage that outlives the walk,
    // such as the literals in the tables.
    std::string_view first = {}, second = {}, third = {};
    int entry = -1; // in brackets behind the rest, unless negative

    // Writes the characters and a terminating zero through put; returns how many there were.
    template <typename Put>
    constexpr size_t write(Put put) const {
        // The count includes the terminating zero, so a caller can add up the results to place
        // names one behind another.
        size_t length = 0;
        auto add = [&](char letter) { put(length++, static_cast<char16_t>(letter)); };
        for (std::string_view piece : {first, second, third})
            for (char letter : piece)
                add(letter);
        if (entry >= 0) {
            add('[');
            // Starts at the highest decimal place that the entry needs, so no leading zeros
            // appear: 7 gives [7], and 127 is written with the units 100, 10 and 1. Entries of
            // 1000 and more would need another step.
            for (int unit = entry < 10 ? 1 : entry < 100 ? 10 : 100; unit; unit /= 10)
                add(static_cast<char>('0' + entry / unit % 10));
            add(']');
        }
        add('\0');
        return length;
    }
};

// Calls visit(name, isFloat) for each creation parameter that the members stand for.
template <typename Visit>
constexpr void forEachField(std::span<const Member> members, Visit visit) {
    for (const Member &member : members) {
        // The IsNull field comes before the tensor's own fields. Those are listed as well, so an
        // absent tensor still takes its 248 bytes and the offsets behind it don't depend on its
        // presence.
        if (member.kind == Member::OptionalTensor)
            visit(Name{member.name, ".IsNull"}, false);
        // The lower bound of 1 lets a single value through the loop once, and the entry of -1 then
        // keeps the brackets away.
        if (member.isTensor())
            for (const Member &field : tensorFields)
                for (int entry = 0; entry < std::max<int>(field.entries, 1); ++entry)
                    visit(Name{member.name, ".", field.name, field.entries ? entry : -1}, false);
        else
            for (int entry = 0; entry < std::max<int>(member.entries, 1); ++entry)
                visit(Name{member.name, "", "", member.entries ? entry : -1}, member.kind == Member::Float);
    }
}

// Calls visit(name, type, flags, state) for each parameter of the stage.
template <typename Visit>
constexpr void forEachParameter(const Layout &layout, VpuStage stage, Visit visit) {
    // The order of the visits is the order of the data in the creation block, so the tail has to
    // come after the members.
    if (stage == VPU_STAGE_CREATION) {
        auto field = [&](const Name &name, bool isFloat) {
            visit(name, isFloat ? typeFloat : typeInteger, flagInput, anyState);
        };
        forEachField(layout.members, field);
        forEachField(commonTail, field);
        return;
    }
    // The state depends on the layout alone: a directed one asks for none, any other one for
    // unordered access, even for tensors that are inputs.
    auto resource = [&](const Name &name, bool isOutput) {
        if (layout.directed)
            visit(name, typeDescriptorHandle, isOutput ? flagOutput : flagInput, anyState);
        else
            visit(name, typeDescriptorHandle, flagInput | flagOutput, stateUnorderedAccess);
    };
    // Optional tensors are listed like the others, since the list is fixed while compiling and
    // can't depend on IsNull.
    for (const Member &member : layout.members) {
        const bool isOutput = member.kind == Member::OutputTensor;
        if (member.isTensor() && (stage == VPU_STAGE_EXECUTION || !isOutput))
            resource({member.name, layout.resourceSuffix}, isOutput);
    }
    // In a directed layout these two are marked as inputs, although they aren't tensors of the
    // structure.
    resource({"PersistentResource"}, false);
    resource({"TemporaryResource"}, false);
}

// Chosen for a bare member array instead of a Layout. The stage has no influence, every value is
// reported as an integer input, and neither the common tail nor the two extra resources are added.
// The dependency-graph node gets 1 + 1 + 128 = 130 parameters this way.
template <typename Visit>
constexpr void forEachParameter(std::span<const Member> integers, VpuStage, Visit visit) {
    forEachField(integers, [&](const Name &name, bool) { visit(name, typeInteger, flagInput, anyState); });
}

// The finished list of one stage, made by the compiler; all names stand in one text.
template <const auto &source, VpuStage stage>
struct Expansion {
    struct Extent {
        size_t parameters = 0;
        size_t characters = 0;
        uint32_t bytes = 0;
    };
    // The first walk writes nothing; it only finds the sizes that the two arrays below need as
    // constants.
    static constexpr Extent extent = [] {
        Extent sum;
        forEachParameter(source, stage, [&](const Name &name, uint32_t type, uint32_t, uint32_t) {
            ++sum.parameters;
            sum.characters += name.write([](size_t, char16_t) {});
            // Integers and descriptor handles take 8 bytes each, floats 4, and no padding is
            // counted.
            sum.bytes += type == typeFloat ? 4 : 8;
        });
        return sum;
    }();

    // The second walk. Here `at` is the start of the current name and i the position within it, so
    // each terminating zero is directly followed by the next name.
    static constexpr std::array<char16_t, extent.characters> names = [] {
        std::array<char16_t, extent.characters> all{};
        size_t at = 0;
        forEachParameter(source, stage, [&](const Name &name, uint32_t, uint32_t, uint32_t) {
            at += name.write([&](size_t i, char16_t letter) { all[at + i] = letter; });
        });
        return all;
    }();

    // The third walk. The records point into the names array, which has static storage, so copies
    // of a record stay valid without copying the text.
    static constexpr std::array<metacommand_parameter_desc, extent.parameters> list = [] {
        std::array<metacommand_parameter_desc, extent.parameters> all{};
        size_t at = 0, character = 0;
        forEachParameter(source, stage, [&](const Name &, uint32_t type, uint32_t flags, uint32_t state) {
            all[at++] = {&names[character], type, flags, state, 0};
            // Steps just past the zero of the current name, to the start of the next.
            // ATensor.DataType has 16 characters and begins at 0, so the second name begins at 17.
            // This works only while records and names are visited in the same order.
            while (names[character++])
                ;
        });
        return all;
    }();
};

// One constant for each Layout that parameterTables mentions. The spans refer to the static arrays
// of the three expansions, and only the creation stage has its size recorded.
template <const Layout &layout>
constexpr ParameterTables tables{
    {{Expansion<layout, VPU_STAGE_CREATION>::list, Expansion<layout, VPU_STAGE_INITIALIZATION>::list,
      Expansion<layout, VPU_STAGE_EXECUTION>::list}},
    Expansion<layout, VPU_STAGE_CREATION>::extent.bytes};

// The empty spans make the first two stages valid lists of length 0, not errors.
constexpr ParameterTables dependencyGraphNodeTables{
    {{{}, {}, Expansion<dependencyGraphNode, VPU_STAGE_EXECUTION>::list}}, 0};

} // namespace

// The result points to static constants and is never to be freed. Indexes that share a case group
// get the same pointer, so it doesn't identify a command.
const ParameterTables *parameterTables(uint32_t catalogIndex) {
    switch (catalogIndex) {
    case 2:
        return &dependencyGraphNodeTables;
    case 4:
    case 5:
        return &tables<elementWiseAdd>;
    case 6:
        return &tables<elementWiseConstantPow>;
    case 7:
    case 8:
        return &tables<elementWiseQuantizeLinear>;
    case 9:
        return &tables<convolution>;
    case 10:
        return &tables<gemm>;
    case 11:
        return &tables<reduce>;
    case 12:
        return &tables<averagePooling>;
    case 13:
        return &tables<maxPooling>;
    case 15:
        return &tables<gather>;
    case 16: // described, though no generation supports the command
        return &tables<elementWiseAdd1>;
    case 17:
    case 18:
        return &tables<depthToSpace1>;
    case 19:
        return &tables<meanVarianceNormalization1>;
    case 20:
        return &tables<matrixMultiplyInteger>;
    case 22:
        return &tables<quantizedLinearConvolution>;
    case 23:
        return &tables<dynamicQuantizeLinear>;
    // Reached by 0, 1, 3, 14 and 21, and by everything from 24 on.
    default:
        return nullptr;
    }
}

// Meant to be called twice: first without an array to learn the length, then with an array of just
// that length. For the initialisation of reduce the first call gives 3.
int32_t enumerateParameters(const ParameterTables &tables, uint32_t stage, uint32_t &count,
                            metacommand_parameter_desc *parameters) {
    // The stage is used as an index, so it has to be checked before the list is taken.
    if (stage >= tables.stages.size())
        return TORVEN::E_INVALIDARG;
    const auto &list = tables.stages[stage];
    if (!parameters) {
        count = static_cast<uint32_t>(list.size());
        return TORVEN::S_OK;
    }
    // A larger count is refused as well as a smaller one, and nothing is written in either case.
    if (count != list.size())
        return TORVEN::E_INVALIDARG;
    // Becomes a single block copy, which std::ranges::copy does not.
    std::copy(list.begin(), list.end(), parameters);
    return TORVEN::S_OK;
}

} // namespace D3D12
