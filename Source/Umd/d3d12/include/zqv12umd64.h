/* The metacommands of zqv12umd64, for C and C++.
 *
 * Order of calls: open a device, register the descriptor heaps and buffers that handles may name, create a
 * metacommand in 64 bytes of your own, initialise and execute it on command lists, destroy it, close the
 * device. Every function may be called on any thread; a command list is recorded by one thread at a time.
 *
 * Results are HRESULTs: 0 for success, 0x80070057 for an invalid argument, 0x887A0004 for a command that is
 * unknown or that the generation doesn't support, 0x80004005 when the metacommand library failed, 0x8007000E
 * when memory ran out, or what your own callback answered. */
#ifndef ZQV12UMD64_H
#define ZQV12UMD64_H

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct VpuGuid {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
} VpuGuid;

/* QMX is served as WFN and shares its plan cache and allocations. */
typedef enum VpuGeneration { VPU_HDW = 2, VPU_JRP = 3, VPU_WFN = 4, VPU_QMX = 5 } VpuGeneration;

/* The kinds of allocation that the driver tells apart; every other one can be mapped and holds plain data. */
enum { VPU_ALLOCATION_UNMAPPED = 0, VPU_ALLOCATION_DEVICE_ONLY = 5 };

/* A descriptor heap or a buffer: where it lies and how it is mapped. */
typedef struct VpuAllocation {
    uint64_t Handle; /* names it to the Lock and Unlock callbacks */
    uint64_t GpuBase;
    uint64_t CpuBase; /* 0 while it isn't mapped */
    uint64_t Size;
    uint32_t Kind;
} VpuAllocation;

typedef struct VpuDeviceCallbacks {
    void *RuntimeDevice; /* first argument of all of these and of the plan cache's */
    /* Makes an allocation readable until Unlock, and answers 0; any other answer fails the initialisation. */
    int32_t (*Lock)(void *runtimeDevice, uint64_t allocation, void **cpuBase);
    void (*Unlock)(void *runtimeDevice, uint64_t allocation);
} VpuDeviceCallbacks;

/* The runtime's cache of byte strings. Find answers 0 when it copied the value, 0x887A0003 when *valueSize,
 * which then receives the size needed, was too small, and anything else when there is no value. */
typedef int32_t (*VpuFindPlan)(void *runtimeDevice, uint64_t reserved0, uint64_t reserved1, const void *key,
                               uint64_t keySize, void *value, uint64_t *valueSize);
typedef int32_t (*VpuStorePlan)(void *runtimeDevice, uint64_t reserved0, uint64_t reserved1, const void *key,
                                uint64_t keySize, const void *value, uint64_t valueSize);

typedef struct VpuDevice VpuDevice;

/* A command list as far as metacommands need it. Yours; the driver changes EngineMask alone. */
typedef struct VpuCommandList {
    VpuDevice *Device;
    void *Composer;      /* handle of the list's composer */
    uint32_t EngineMask; /* engines of the open command buffer; 0 while nothing has chosen one */
    uint32_t HasBuffer;  /* whether a command buffer is open */
    /* Closes the open buffer, if any, opens a new one, and sets the two fields above. */
    int32_t (*OpenBuffer)(struct VpuCommandList *list, uint32_t engineMask);
} VpuCommandList;

typedef struct VpuMetaCommand {
    VpuGuid Id;
    const char16_t *Name;
} VpuMetaCommand;

typedef struct VpuMetaCommandParameter {
    const char16_t *Name; /* lives as long as the library is loaded */
    uint32_t Type;        /* 0 float, 1 64-bit integer, 4 GPU descriptor handle */
    uint32_t Flags;       /* 1 input, 2 output */
    uint32_t RequiredResourceState;
    uint32_t Reserved;
} VpuMetaCommandParameter;

typedef enum VpuStage { VPU_STAGE_CREATION, VPU_STAGE_INITIALIZATION, VPU_STAGE_EXECUTION } VpuStage;

#pragma GCC visibility push(default)

/* Memory for one metacommand, aligned to 8 bytes. */
enum { VPU_METACOMMAND_SIZE = 64 };

int32_t VpuOpenDevice(VpuGeneration generation, const VpuDeviceCallbacks *callbacks, VpuDevice **device);
void VpuCloseDevice(VpuDevice *device);

/* The plan cache of all devices of a generation. Nothing is cached before this call, with null functions,
 * with cacheControl 1, or while the environment variable VPU_DYNAMIC_CACHING is set to anything but "1". */
int32_t VpuSetPlanCache(VpuGeneration generation, VpuFindPlan find, VpuStorePlan store,
                        uint32_t cacheControl);

/* Heaps and buffers are known to all devices of the generation until they are unregistered by their handle.
 * Registering a handle again replaces the allocation, for instance once it is mapped. */
int32_t VpuRegisterAllocation(VpuGeneration generation, const VpuAllocation *allocation);
int32_t VpuUnregisterAllocation(VpuGeneration generation, uint64_t handle);

/* Both lists: with a null array, *count receives the length; otherwise *count has to be exactly that. The
 * parameters of some commands aren't listed, which is answered with 0x887A0004. */
int32_t VpuEnumerateMetaCommands(uint32_t *count, VpuMetaCommand *commands);
int32_t VpuEnumerateMetaCommandParameters(const VpuGuid *id, uint32_t stage, uint32_t *count,
                                          VpuMetaCommandParameter *parameters);

/* The data of each call is the block that the stage's parameters describe, without gaps. */
int32_t VpuCreateMetaCommand(VpuDevice *device, const VpuGuid *id, const void *data, uint64_t size,
                             void *metaCommand);
int32_t VpuInitializeMetaCommand(VpuCommandList *list, void *metaCommand, const void *data, uint64_t size);
int32_t VpuExecuteMetaCommand(VpuCommandList *list, void *metaCommand, const void *data, uint64_t size);
void VpuDestroyMetaCommand(void *metaCommand);

#pragma GCC visibility pop

#ifdef __cplusplus
}
#endif

#endif
