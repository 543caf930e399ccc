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
 * Any thread may call any entry, and several shaders can be compiled at once. A shader that can't be compiled
 * gives a false result, in most cases with a reason on the standard error stream. Program parts have to come
 * from a runtime that has validated them. */
#ifndef ZQVFCL64_H
#define ZQVFCL64_H

#include "dxil_common/RootSignatureDdi.h"

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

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
     * header counts alone. rootSignature: made by CreateRootSignature, or null. */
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
