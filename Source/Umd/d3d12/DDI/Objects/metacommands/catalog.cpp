#include "Source/Umd/d3d12/DDI/Objects/metacommands/catalog.h"

#include <algorithm>
#include <cstring>

namespace D3D12 {
namespace {

// The order is part of every identifier and of every cached plan's key.
// clang-format off
constexpr MetacommandKind kinds[] = {
    // name, class, creation size; at execution: inputs, outputs, persistent resource; records at initialisation;
    // execution block of a graph node
    /*  0 */ {u"CreateFfCacheHeapPreview",               "metacommand_create_cmx_heap"},
    /*  1 */ {u"CreateFfCacheHeapPreview1",              "metacommand_create_cmx_heap"},
    /*  2 */ {u"BeginComputeDependencyGraphNodePreview", "metacommand_begin_compute_dependency_graph_node",       0, {},     {},         0, {},                          1040},
    /*  3 */ {u"EndComputeDependencyGraphNodePreview",   "metacommand_end_compute_dependency_graph_node",         0, {},     {},         0, {},                          8},
    /*  4 */ {u"ElementWiseAdd",                         "metacommand_element_wise_add",                        768, {0, 1}, {2},        3, {1, 2}},
    /*  5 */ {u"ElementWiseMultiply",                    "metacommand_element_wise_multiply",                   768, {0, 1}, {2},        3, {1, 2}},
    /*  6 */ {u"ElementWiseConstantPow",                 "metacommand_element_wise_constant_pow",               540, {0, 2}, {1},        2, {1}},
    /*  7 */ {u"ElementWiseQuantizeLinear",              "metacommand_element_wise_quantize_linear",           1016, {0},    {3},        4, {1, 2, 3}},
    /*  8 */ {u"ElementWiseDequantizeLinear",            "metacommand_element_wise_dequantize_linear",         1016, {0},    {3},        4, {1, 2, 3}},
    /*  9 */ {u"Convolution",                            "metacommand_convolution",                            1216, {0},    {3},        4, {1, 2, 3}},
    /* 10 */ {u"Gemm",                                   "metacommand_gemm",                                   1072, {0, 1}, {3},        4, {1, 2, 3}},
    /* 11 */ {u"Reduce",                                 "metacommand_reduce",                                  576, {0},    {1},        2, {1}},
    /* 12 */ {u"AveragePooling",                         "metacommand_average_pooling",                         632, {0},    {1},        2, {1}},
    /* 13 */ {u"MaxPooling",                             "metacommand_max_pooling",                             624, {0},    {1},        2, {1}},
    /* 14 */ {u"Cast",                                   "metacommand_cast",                                    520, {0},    {1},        2, {}},
    // The indices are bound at initialisation alone; afterwards the persistent resource stands for them.
    /* 15 */ {u"Gather",                                 "metacommand_gather",                                  784, {0, 3}, {2},        3, {1, 2}},
    /* 16 */ {nullptr,                                   "metacommand_element_wise_add1"},
    /* 17 */ {u"DepthToSpace1",                          "metacommand_depth_to_space1",                         536, {0},    {1},        2, {}},
    /* 18 */ {u"SpaceToDepth1",                          "metacommand_space_to_depth1",                         536, {0},    {1},        2, {}},
    /* 19 */ {u"MeanVarianceNormalization1",             "metacommand_mean_variance_normalization1",           1116, {0},    {3},        4, {0, 1, 2, 3, 4}},
    /* 20 */ {u"MatrixMultiplyInteger",                  "metacommand_matrix_multiply_integer",                1280, {0, 2}, {4},        5, {1, 2, 3, 4}},
    /* 21 */ {u"QuantizedLinearMatrixMultiply",          "metacommand_quantized_linear_matrix_multiply",       2280, {0},    {8},        9, {1, 2, 3, 4, 5, 6, 7, 8}},
    /* 22 */ {u"QuantizedLinearConvolution",             "metacommand_quantized_linear_convolution",           2648, {0},    {9},       10, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    /* 23 */ {u"DynamicQuantizeLinear",                  "metacommand_dynamic_quantize_linear",                1016, {0},    {1, 2, 3},  4, {}},
    /* 24 */ {u"ElementWiseQuantizedLinearAdd",          "metacommand_element_wise_quantized_linear_add",      2280, {0, 3}, {8},        9, {1, 2, 4, 5, 6, 7, 8}},
    /* 25 */ {u"Resample2",                              "metacommand_resample2",                               604, {0},    {1},        2, {}},
    /* 26 */ {u"ActivationSigmoid",                      "metacommand_activation_sigmoid",                      520, {0},    {1},        2, {}},
    /* 27 */ {u"ActivationSoftmax1",                     "metacommand_activation_softmax1",                     568, {0},    {1},        2, {}},
    /* 28 */ {u"ActivationTanh",                         "metacommand_activation_tanh",                         520, {0},    {1},        2, {}},
    /* 29 */ {u"ActivationGelu",                         "metacommand_activation_gelu",                         520, {0},    {1},        2, {}},
    /* 30 */ {u"ElementWiseQuantizedLinearMultiply",     "metacommand_element_wise_quantized_linear_multiply", 2280, {0, 3}, {8},        9, {1, 2, 4, 5}},
    /* 31 */ {u"QuantizedLinearAveragePooling",          "metacommand_quantized_linear_average_pooling",       1640, {0},    {5},        6, {1, 2, 3, 4, 6}},
    /* 32 */ {u"CopyInternal",                           "metacommand_copy",                                    520, {0},    {1},        2, {1}},
    /* 33 */ {u"ElementWiseQuantizedLinearAdd1",         "metacommand_element_wise_quantized_linear_add1",     2288, {0, 3}, {8},        9, {1, 2, 4, 5, 6, 7, 8}},
    /* 34 */ {nullptr,                                   "metacommand_convolution1"},
    /* 35 */ {nullptr,                                   "metacommand_quantized_linear_convolution1"},
    /* 36 */ {u"MatrixMultiplyIntegerToFloat",           "metacommand_matrix_multiply_integer_to_float",       1528, {0, 2}, {5},        6, {0, 1, 2, 3, 4, 5, 6}},
    /* 37 */ {nullptr,                                   "metacommand_element_wise_multiply_add"},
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
