#include "Source/Umd/d3d12/DDI/Objects/metacommands/catalog.h"

#include <algorithm>
#include <cstring>

namespace D3D12 {
namespace {

// The order is part of every identifier and of every cached plan's key.
// clang-format off
constexpr MetacommandKind kinds[] = {
    // name, creation size; at execution: inputs, outputs, persistent resource; records at initialisation;
    // execution block of a graph node
    /*  0 */ {u"CreateFfCacheHeapPreview"},
    /*  1 */ {u"CreateFfCacheHeapPreview1"},
    /*  2 */ {u"BeginComputeDependencyGraphNodePreview",        0, {},     {},         0, {},                          1040},
    /*  3 */ {u"EndComputeDependencyGraphNodePreview",          0, {},     {},         0, {},                          8},
    /*  4 */ {u"ElementWiseAdd",                              768, {0, 1}, {2},        3, {1, 2}},
    /*  5 */ {u"ElementWiseMultiply",                         768, {0, 1}, {2},        3, {1, 2}},
    /*  6 */ {u"ElementWiseConstantPow",                      540, {0, 2}, {1},        2, {1}},
    /*  7 */ {u"ElementWiseQuantizeLinear",                  1016, {0},    {3},        4, {1, 2, 3}},
    /*  8 */ {u"ElementWiseDequantizeLinear",                1016, {0},    {3},        4, {1, 2, 3}},
    /*  9 */ {u"Convolution",                                1216, {0},    {3},        4, {1, 2, 3}},
    /* 10 */ {u"Gemm",                                       1072, {0, 1}, {3},        4, {1, 2, 3}},
    /* 11 */ {u"Reduce",                                      576, {0},    {1},        2, {1}},
    /* 12 */ {u"AveragePooling",                              632, {0},    {1},        2, {1}},
    /* 13 */ {u"MaxPooling",                                  624, {0},    {1},        2, {1}},
    /* 14 */ {u"Cast",                                        520, {0},    {1},        2, {}},
    // The indices are bound at initialisation alone; afterwards the persistent resource stands for them.
    /* 15 */ {u"Gather",                                      784, {0, 3}, {2},        3, {1, 2}},
    /* 16 */ {.className = "metacommand_element_wise_add1"},
    /* 17 */ {u"DepthToSpace1",                               536, {0},    {1},        2, {}},
    /* 18 */ {u"SpaceToDepth1",                               536, {0},    {1},        2, {}},
    /* 19 */ {u"MeanVarianceNormalization1",                 1116, {0},    {3},        4, {0, 1, 2, 3, 4}},
    /* 20 */ {u"MatrixMultiplyInteger",                      1280, {0, 2}, {4},        5, {1, 2, 3, 4}},
    /* 21 */ {u"QuantizedLinearMatrixMultiply",              2280, {0},    {8},        9, {1, 2, 3, 4, 5, 6, 7, 8}},
    /* 22 */ {u"QuantizedLinearConvolution",                 2648, {0},    {9},       10, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    /* 23 */ {u"DynamicQuantizeLinear",                      1016, {0},    {1, 2, 3},  4, {}},
    /* 24 */ {u"ElementWiseQuantizedLinearAdd",              2280, {0, 3}, {8},        9, {1, 2, 4, 5, 6, 7, 8}},
    /* 25 */ {u"Resample2",                                   604, {0},    {1},        2, {}},
    /* 26 */ {u"ActivationSigmoid",                           520, {0},    {1},        2, {}},
    /* 27 */ {u"ActivationSoftmax1",                          568, {0},    {1},        2, {}},
    /* 28 */ {u"ActivationTanh",                              520, {0},    {1},        2, {}},
    /* 29 */ {u"ActivationGelu",                              520, {0},    {1},        2, {}},
    /* 30 */ {u"ElementWiseQuantizedLinearMultiply",         2280, {0, 3}, {8},        9, {1, 2, 4, 5}},
    /* 31 */ {u"QuantizedLinearAveragePooling",              1640, {0},    {5},        6, {1, 2, 3, 4, 6}},
    /* 32 */ {u"CopyInternal",                                520, {0},    {1},        2, {1}},
    /* 33 */ {u"ElementWiseQuantizedLinearAdd1",             2288, {0, 3}, {8},        9, {1, 2, 4, 5, 6, 7, 8}},
    /* 34 */ {.className = "metacommand_convolution1"},
    /* 35 */ {.className = "metacommand_quantized_linear_convolution1"},
    /* 36 */ {u"MatrixMultiplyIntegerToFloat",               1528, {0, 2}, {5},        6, {0, 1, 2, 3, 4, 5, 6}},
    /* 37 */ {.className = "metacommand_element_wise_multiply_add"},
};
// clang-format on

static_assert(std::ranges::max(kinds, {}, &MetacommandKind::creationSize).creationSize ==
              largestCreationSize);

} // namespace

std::span<const MetacommandKind> metacommandKinds() {
    return kinds;
}

VpuGuid commandId(uint32_t catalogIndex) {
    return {0x4D434D44, static_cast<uint16_t>(catalogIndex), 0x4000, {0x80, 'n', 'p', 'u', 'u', 'm', 'd', 1}};
}

int32_t catalogIndexOf(const VpuGuid &id) {
    const VpuGuid candidate = commandId(id.Data2);
    if (std::memcmp(&candidate, &id, sizeof id) || id.Data2 >= std::size(kinds) || !kinds[id.Data2].name)
        return -1;
    return id.Data2;
}

} // namespace D3D12
