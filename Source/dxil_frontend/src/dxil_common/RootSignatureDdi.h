/* The root-signature records that cross between the driver and the compiler: the runtime's description, as
 * far as the compiler reads it, and what the compiler makes of it. Plain C; offsets are those of a 64-bit
 * system. */
#ifndef ROOT_SIGNATURE_DDI_H
#define ROOT_SIGNATURE_DDI_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef enum D3D12DDI_DESCRIPTOR_RANGE_TYPE {
    D3D12DDI_DESCRIPTOR_RANGE_TYPE_SRV = 0,
    D3D12DDI_DESCRIPTOR_RANGE_TYPE_UAV = 1,
    D3D12DDI_DESCRIPTOR_RANGE_TYPE_CBV = 2,
    D3D12DDI_DESCRIPTOR_RANGE_TYPE_SAMPLER = 3
} D3D12DDI_DESCRIPTOR_RANGE_TYPE;

/* As a number of descriptors: unbounded. As an offset in the table: right behind the range before. */
#define D3D12DDI_DESCRIPTOR_RANGE_OPEN 0xFFFFFFFFu

typedef struct D3D12DDI_DESCRIPTOR_RANGE_1_1 {
    uint32_t rangeType;
    uint32_t numDescriptors;
    uint32_t baseShaderRegister;
    uint32_t registerSpace;
    uint32_t flags;
    uint32_t offsetInDescriptorsFromTableStart;
} D3D12DDI_DESCRIPTOR_RANGE_1_1;

typedef enum D3D12DDI_ROOT_PARAMETER_TYPE {
    D3D12DDI_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE = 0,
    D3D12DDI_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS = 1,
    D3D12DDI_ROOT_PARAMETER_TYPE_CBV = 2,
    D3D12DDI_ROOT_PARAMETER_TYPE_SRV = 3,
    D3D12DDI_ROOT_PARAMETER_TYPE_UAV = 4
} D3D12DDI_ROOT_PARAMETER_TYPE;

typedef struct D3D12DDI_ROOT_PARAMETER_1_1 {
    uint32_t parameterType;
    union {
        struct {
            uint32_t numDescriptorRanges;
            const D3D12DDI_DESCRIPTOR_RANGE_1_1 *descriptorRanges;
        } table;
        struct {
            uint32_t shaderRegister;
            uint32_t registerSpace;
            uint32_t num32BitValues;
        } constants;
        struct {
            uint32_t shaderRegister;
            uint32_t registerSpace;
            uint32_t flags;
        } descriptor;
    } u;
    uint32_t shaderVisibility; /* 0: every stage; 1 to 5: that stage alone */
} D3D12DDI_ROOT_PARAMETER_1_1;

typedef struct D3D12DDI_ROOT_SIGNATURE_1_1 {
    uint32_t numParameters;
    const D3D12DDI_ROOT_PARAMETER_1_1 *parameters;
    uint32_t numStaticSamplers;
    const void *staticSamplers;
    uint32_t flags;
} D3D12DDI_ROOT_SIGNATURE_1_1;

typedef struct D3D12DDIARG_CREATE_ROOT_SIGNATURE {
    uint32_t version;
    const D3D12DDI_ROOT_SIGNATURE_1_1 *rootSignature;
} D3D12DDIARG_CREATE_ROOT_SIGNATURE;

struct RootTableLayout;

/* One root signature as the compiler laid it out. The record is the driver's, what it points at the
 * compiler's. */
typedef struct RootSignatureOut {
    struct RootTableLayout *layout;
    uint64_t *offsets;  /* one for each root parameter: its place in the root table, in bytes */
    uint64_t totalSize; /* of the root table, in bytes */
} RootSignatureOut;

#ifdef __cplusplus
}
#endif

#endif
