// The layout that a root signature gets.

#include "dxil_common/ProcessRootSignature.h"

#include <gtest/gtest.h>

namespace {

// Builds root signatures from small hand-made descriptions and checks the byte offsets, the
// bindings and the lists by visibility that CreateRootSignature produces. Three helpers fill one
// root parameter each, and Signature joins them, creates the layout and destroys it again at the
// end of its scope. The bindings come in the order of the parameters and, within a table, of its
// ranges, which lets the tests find them by index.
constexpr uint32_t open = D3D12DDI_DESCRIPTOR_RANGE_OPEN;

// Keeps a pointer to the ranges, not a copy, so the vector must outlive the creation of the
// signature; hence the named vectors in the tests.
D3D12DDI_ROOT_PARAMETER_1_1 table(const std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> &ranges,
                                  uint32_t visibility = 0) {
    D3D12DDI_ROOT_PARAMETER_1_1 parameter{};
    parameter.parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE;
    parameter.u.table = {static_cast<uint32_t>(ranges.size()), ranges.data()};
    parameter.shaderVisibility = visibility;
    return parameter;
}

D3D12DDI_ROOT_PARAMETER_1_1 constants(uint32_t shaderRegister, uint32_t space, uint32_t count) {
    D3D12DDI_ROOT_PARAMETER_1_1 parameter{};
    parameter.parameterType = D3D12DDI_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
    parameter.u.constants = {shaderRegister, space, count};
    return parameter;
}

D3D12DDI_ROOT_PARAMETER_1_1 view(uint32_t type, uint32_t shaderRegister, uint32_t flags,
                                 uint32_t visibility = 0) {
    D3D12DDI_ROOT_PARAMETER_1_1 parameter{};
    parameter.parameterType = type;
    parameter.u.descriptor = {shaderRegister, 0, flags};
    parameter.shaderVisibility = visibility;
    return parameter;
}

class Signature {
public:
    // samplers is a bare count: the list that goes with it is null.
    explicit Signature(const std::vector<D3D12DDI_ROOT_PARAMETER_1_1> &parameters, uint32_t samplers = 0) {
        const D3D12DDI_ROOT_SIGNATURE_1_1 description{static_cast<uint32_t>(parameters.size()),
                                                      parameters.data(), samplers, nullptr, 0};
        const D3D12DDIARG_CREATE_ROOT_SIGNATURE argument{0, &description};
        // EXPECT, as gtest's ASSERT returns from its function and can't be used in a constructor.
        EXPECT_TRUE(CreateRootSignature(&argument, &out));
        offsets.assign(out.offsets, out.offsets + parameters.size());
    }
    ~Signature() { DestroyRootSignature(&out); }

    const RootBinding &binding(size_t index) const { return *out.layout->allBindings.at(index); }

    RootSignatureOut out{};
    std::vector<uint64_t> offsets;
};

TEST(RootSignature, LaysTheRootTableOut) {
    const std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> ranges = {
        {D3D12DDI_DESCRIPTOR_RANGE_TYPE_CBV, 2, 5, 1, 4, open},
        {D3D12DDI_DESCRIPTOR_RANGE_TYPE_SRV, 1, 7, 0, 5, open},
        {D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV, open, 9, 0, 8, 12}};
    const Signature made({table(ranges), constants(3, 2, 3), view(D3D12DDI_ROOT_PARAMETER_TYPE_CBV, 4, 8),
                          view(D3D12DDI_ROOT_PARAMETER_TYPE_UAV, 6, 2)});
    // A table takes 4 bytes, three constants 12 and a view 64: 0, 4, 4 + 12 = 16, 16 + 64 = 80,
    // and 80 + 64 = 144 in all.
    EXPECT_EQ(made.offsets, (std::vector<uint64_t>{0, 4, 16, 80}));
    EXPECT_EQ(made.out.totalSize, 144u);
    EXPECT_EQ(made.out.layout->totalSize, 144u);

    // m_RootOffset is the parameter's offset plus 28, so 4 gives 32. An open offset puts a range
    // behind the one before it, at 2 after two descriptors, and an open count leaves the last
    // register open. Flags 4 and 8 make a binding static here, 2 and 5 don't.
    const RootBinding expected[] = {{5, 6, 0, 28, 0, 1, 0, D3D12_BINDLESS, D3D12_RESOURCE_CBV, true},
                                    {7, 7, 0, 28, 2, 0, 0, D3D12_BINDLESS, D3D12_RESOURCE_SRV, false},
                                    {9, open, 0, 28, 12, 0, 0, D3D12_BINDLESS, D3D12_RESOURCE_UAV, true},
                                    {3, 3, 1, 32, 0, 2, 3, D3D12_CONSTANT, D3D12_RESOURCE_CBV, false},
                                    {4, 4, 2, 44, 0, 0, 0, D3D12_STATELESS, D3D12_RESOURCE_CBV, true},
                                    {6, 6, 3, 108, 0, 0, 0, D3D12_STATELESS, D3D12_RESOURCE_UAV, false}};
    ASSERT_EQ(made.out.layout->allBindings.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        const auto fields = [](const RootBinding &b) {
            return std::tuple(b.m_BaseRegister, b.m_LastRegister, b.m_RootParameterIndex, b.m_RootOffset,
                              b.m_TableOffset, b.m_RegisterSpace, b.m_Num32BitValues, b.m_EntryType,
                              b.m_ResourceType, b.m_IsStatic);
        };
        EXPECT_EQ(fields(made.binding(i)), fields(expected[i])) << i;
    }
}

TEST(RootSignature, ListsBindingsByVisibility) {
    const std::vector<D3D12DDI_DESCRIPTOR_RANGE_1_1> unknownRange = {{9, 1, 0, 0, 0, open}};
    // The third view's visibility, 6, has no list, and 9 is no known type of range; both still
    // appear among allBindings.
    const Signature made({view(D3D12DDI_ROOT_PARAMETER_TYPE_SRV, 0, 0, 0),
                          view(D3D12DDI_ROOT_PARAMETER_TYPE_SRV, 1, 0, 3),
                          view(D3D12DDI_ROOT_PARAMETER_TYPE_SRV, 2, 0, 6), table(unknownRange)});
    const RootBinding *everywhere = &made.binding(0);
    for (uint32_t visibility = 0; visibility < RootTableLayout::visibilities; ++visibility) {
        std::vector<const RootBinding *> expected = {everywhere};
        if (visibility == 3)
            expected.push_back(&made.binding(1));
        // Pointers are compared, so the lists must refer to the entries of allBindings, not to
        // copies.
        EXPECT_EQ(made.out.layout->visibleTo(visibility, D3D12_RESOURCE_SRV), expected) << visibility;
        EXPECT_TRUE(made.out.layout->visibleTo(visibility, D3D12_RESOURCE_SAMPLER).empty());
    }
    EXPECT_EQ(made.out.layout->allBindings.size(), 4u);
}

TEST(RootSignature, ReportsStaticSamplersAndGoesOn) {
    testing::internal::CaptureStderr();
    // The report doesn't stop the creation: the one constant still gets its 4 bytes. The expected
    // text holds the file and line of the condition and changes with them.
    const Signature made({constants(0, 0, 1)}, 1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Source/dxil_frontend/src/dxil_common/ProcessRootSignature(630): ASSERT: "
              "pRTL->NumStaticSamplers == 0 && "
              "\"This device does not support samplers!\"\n\tCreateRootSignature\n");
    EXPECT_EQ(made.out.totalSize, 4u);
}

TEST(RootSignature, MayBeEmptyAndDestroyedTwice) {
    Signature made({});
    EXPECT_EQ(made.out.totalSize, 0u);
    EXPECT_TRUE(made.out.layout->allBindings.empty());
    for (int i = 0; i < 2; ++i) {
        // The pointers are cleared, which lets the second call, and the destructor's after it,
        // find nothing left to free.
        DestroyRootSignature(&made.out);
        EXPECT_EQ(made.out.layout, nullptr);
        EXPECT_EQ(made.out.offsets, nullptr);
    }
}

} // namespace
