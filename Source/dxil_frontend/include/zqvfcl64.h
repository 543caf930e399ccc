/* zqvfcl64: compiles Direct3D compute shaders for the VEXLA cores. Plain C.
 *
 * Load the library, look up "OpenCompiler12" (OpenCompiler12Function), and let it fill a CompilerInterface12:
 *
 *   1. CreateCompiler once for each adapter.
 *   2. CreateRootSignature for each root signature. The record has to stay as long as shaders are compiled
 *      against it; then DestroyRootSignature.
 *   3. CompileShader for each shader; release its image with FreeCompileResult.
 *   4. DestroyCompiler for each compiler, then unload the library.
 *
 * Any thread may call any entry, and several shaders can be compiled at once. Let all compiles end before the
 * library is unloaded or the process ends, since both take away what they work with.
 *
 * A shader that can't be compiled gives a false result, in most cases with a reason on the standard error
 * stream. Program parts have to come from a runtime that has validated them. */
#ifndef ZQVFCL64_H
#define ZQVFCL64_H

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A root signature as the Direct3D runtime describes it, as far as the compiler reads it: the layout of the
 * arguments that an application gives its shaders. */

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

/* What the driver knows of the device. The compiler reads the first field alone. */
typedef struct VPU_PLATFORM_DESC {
    uint32_t productFamily; /* 2, 3, 4 or 5: the generation of the device */
    uint32_t reserved[4];
} VPU_PLATFORM_DESC;

/* A compiled kernel. The caller owns the record and zeroes it before a compile; a failed compile leaves it
 * alone. */
typedef struct CompileResult {
    uint32_t words[4];      /* 0, 1, 1, 1 */
    uint32_t dynDataSize;   /* of the image's section ".dyn.data", in bytes */
    uint32_t stackSize;     /* that the kernel needs, in bytes */
    uint32_t imageSize;     /* in bytes */
    uint32_t reserved;      /* never written */
    uint8_t *image;         /* an ELF32 file; belongs to the compiler until FreeCompileResult */
    uint32_t dynTextOffset; /* of the section ".dyn.text" in the image */
    uint32_t dynDataOffset; /* of the section ".dyn.data" in the image */
} CompileResult;

typedef struct CompilerInterface12 {
    uint64_t version; /* the driver's; neither read nor written */
    uint64_t reserved[2];

    /* Stores a new compiler, or null and returns false when memory is short. */
    bool (*CreateCompiler)(const VPU_PLATFORM_DESC *platform, void **handle);
    /* Ends the compiler and sets the handle to null; a null handle stays as it is. */
    void (*DestroyCompiler)(void **handle);
    /* program: the "DXIL" part of a shader container. programSize: its size in bytes; with 0 the part's own
     * header counts alone. rootSignature: made by CreateRootSignature, or null. False for a null handle. */
    bool (*CompileShader)(void **handle, const void *program, uint32_t programSize, CompileResult *result,
                          RootSignatureOut *rootSignature);
    /* Releases the image; the result may be freed again. */
    void (*FreeCompileResult)(CompileResult *result);
    /* Copies the record, not the image: only one of the two may be freed. Always true. */
    bool (*CopyCompileResult)(void *unused, const CompileResult *source, CompileResult *destination);
    void (*EmptyEntry)(void);
    /* Fills the record; false only when memory is short. */
    bool (*CreateRootSignature)(const D3D12DDIARG_CREATE_ROOT_SIGNATURE *argument,
                                RootSignatureOut *rootSignature);
    /* Releases what the record holds and empties it. */
    void (*DestroyRootSignature)(RootSignatureOut *rootSignature);
} CompilerInterface12;

/* Writes the eight entries and nothing else. A null block is ignored. */
void OpenCompiler12(CompilerInterface12 *block);
typedef void OpenCompiler12Function(CompilerInterface12 *block);

#ifdef __cplusplus
}
#endif

#endif
