/* tensorblob64: turns a compiled network (a blob) into the image that the accelerator's firmware runs.
 *
 * The usual order of calls:
 *   1. bpParserCreate       The blob must stay in place and unchanged until the parser is destroyed.
 *   2. bpParserGetBuffer    without a target, for the size of each buffer kind that is needed.
 *   3. bpParserGetBuffer    with a target: constants and kernel data, then the image with the device
 *                           addresses of all buffers, then the patch table of that image.
 *   4. bpParserDestroy
 *
 * Every buffer belongs to the caller. No export throws, ends the process or prints. Calls on one parser must
 * not overlap; different parsers can be used on different threads.
 */
#ifndef TENSORBLOB_H
#define TENSORBLOB_H

#include <stdint.h>

typedef uint32_t __bp_result_t;

#define BP_RESULT_SUCCESS 0u
#define BP_RESULT_ERROR_INVALID_ARGUMENT 0xC000001u
#define BP_RESULT_ERROR_INVALID_HANDLE 0xC000002u
#define BP_RESULT_ERROR_UNSUPPORTED_BLOB_KIND 0xC000003u
#define BP_RESULT_ERROR_WRONG_INPUT_FORMAT 0xC000004u
#define BP_RESULT_ERROR_UNSUPPORTED_FEATURE 0xC000005u
#define BP_RESULT_ERROR_OUT_OF_MEMORY 0xC000006u /* also: the image buffer is too small */
#define BP_RESULT_ERROR_INTERNAL 0xC000007u
#define BP_RESULT_ERROR_LONG_NODE_NAME 0xC000008u
#define BP_RESULT_ERROR_UNKNOWN 0xCFFFFFFEu

/* Flags of bpParserCreate. */
#define BP_FLAG_BINARY_DATA 0x1u              /* without BP_FLAG_JRP: read the constants */
#define BP_FLAG_JRP 0x2u                      /* generation 3, with all buffer kinds; the blob's kind is 2 */
#define BP_FLAG_DUMP_INFERENCE 0x4u           /* write "dump.txt" after building an image */
#define BP_FLAG_RELAXED_KERNELS 0x8u          /* accept unused barriers, and kernels without barriers */
#define BP_FLAG_PATCH_ACTIVATIONS 0x20u       /* patch entries for activations, too; marks their places */
#define BP_FLAG_PATCH_WEIGHTS 0x40u           /* patch entries for weights, too; marks their places */
#define BP_FLAG_SINGLE_COPY 0x80u             /* one copy of the network, also if it uses one slice only */
#define BP_FLAG_KERNEL_DATA 0x200u            /* without BP_FLAG_JRP: read the kernel data */
#define BP_FLAG_COPY_KERNEL_DATA 0x400u       /* keep a copy of the kernel data */
#define BP_FLAG_NAME_FALLBACK 0x800u          /* nameless second descriptors take the first one's name */
#define BP_FLAG_DIRECT_KERNEL_DATA 0x1000u    /* the kernel data's address is final: no patch entries */
#define BP_FLAG_DIRECT_INFERENCE 0x2000u      /* the image's address is final: none for its own arrays */
#define BP_FLAG_DEFERRED_USER_BUFFERS 0x4000u /* buffers come later: transfers may leave them */
#define BP_FLAG_NO_BARRIER_WALK 0x8000u       /* leave all barrier masks and schedules empty */

/* Buffer kinds of bpParserGetBuffer. */
#define BP_BUFFER_SCRATCH 0u      /* size only */
#define BP_BUFFER_INFERENCE_IO 1u /* the image, from a bp_buffer_info_io_t; 64-byte aligned */
#define BP_BUFFER_CONSTANTS 2u
#define BP_BUFFER_INFERENCE 3u           /* the image, from a bp_buffer_info_t; 64-byte aligned */
#define BP_BUFFER_INFERENCE_UNCHECKED 4u /* the same, always with result 0 */
#define BP_BUFFER_RESERVED 5u            /* size only, 0 */
#define BP_BUFFER_PROFILING 6u           /* size only */
#define BP_BUFFER_KERNEL_DATA 7u
#define BP_BUFFER_PATCH_TABLE 8u /* bp_address_patch_entry_t records, from a bp_buffer_info_t */

typedef struct bp_blob_desc_t {
    const void *data;
    uint64_t size;
    uint32_t kind; /* 2 for generation 3; 3 fills empty second descriptor lists from the first ones */
} bp_blob_desc_t;

/* Where the buffers lie on the device. For the patch table the same fields are the caller's own handles. The
 * arrays hold one entry for each input or output descriptor. */
typedef struct bp_buffer_info_t {
    uint64_t constants;
    uint64_t scratch;
    uint64_t inference;
    uint64_t list6_handle; /* not in use */
    const uint64_t *inputs;
    uint32_t input_count; /* read for the patch table and the dump only */
    const uint64_t *outputs;
    uint32_t output_count; /* read for the dump only */
    uint64_t profiling;
    uint64_t kernel_data;
} bp_buffer_info_t;

typedef struct bp_buffer_info_io_t {
    uint64_t constants;
    uint64_t scratch;
    uint64_t inference;
    const uint64_t *inputs;
    uint64_t reserved0;
    const uint64_t *outputs;
    uint64_t reserved1;
    uint64_t profiling;
    uint64_t kernel_data;
} bp_buffer_info_io_t;

/* A place that needs the address of the buffer src0_handle plus src0_offset. It lies in the image, with `op`
 * 5 in the kernel data. The operations 6 and 7 are for operands of element-wise tasks, whose registers hold
 * the lower of two addresses and their distance. */
typedef struct bp_address_patch_entry_t {
    int64_t dst_offset;
    uint64_t src0_handle;
    uint64_t src0_offset; /* for the tiles' memory, bits 21 and up name the tiles */
    uint64_t src1_handle; /* 0, like the next field */
    uint64_t src1_offset;
    uint32_t op;
    uint8_t attr0;
    uint8_t attr1; /* 1: an address of the image's own arrays */
    uint16_t reserved0;
    uint64_t mask; /* of the address bits that the place takes */
    uint32_t size; /* of the place: 4 or 8 */
    uint32_t reserved1;
} bp_address_patch_entry_t;

/* Names fill their field with zeros; one of 256 bytes has no terminating zero. */
typedef struct bp_tensor_desc_t {
    char name[256];
    uint32_t dims[5];
    uint32_t device_layout;
    uint32_t device_data_type;
    uint32_t network_layout;
    uint32_t network_data_type;
    float scale;
    uint8_t zero_point;
    uint8_t padding[3];
    uint32_t dim_count;
    uint32_t name_count;
    char names[32][256];
    char second_name[256];
} bp_tensor_desc_t;

/* One image to merge: built as BP_BUFFER_INFERENCE with `inference` 0 and BP_FLAG_PATCH_ACTIVATIONS or
 * BP_FLAG_PATCH_WEIGHTS, with its patch table and its kernel data. */
typedef struct bp_merge_item_t {
    uint64_t reserved0[2];
    const void *inference;
    uint64_t reserved1;
    const void *patch_table;
    const uint32_t *patch_table_size;
    const void *kernel_data;
    const uint32_t *kernel_data_size;
    uint32_t input_arg_patches;  /* entries of the table that patch input addresses in kernel arguments */
    uint32_t output_arg_patches; /* those for outputs, which follow them */
} bp_merge_item_t;

/* With all three buffers NULL the sizes are written; otherwise all three are filled. The image has to be
 * aligned to 64 bytes and is linked by host addresses until its patch table is applied. Its scratch and slice
 * lengths are left as they were in the buffer; everything else is written. */
typedef struct bp_merge_output_t {
    uint64_t inference_handle;
    uint64_t kernel_data_handle; /* 0 keeps the handles of the items */
    void *inference;
    uint32_t *inference_size;
    void *patch_table;
    uint32_t *patch_table_size;
    void *kernel_data;
    uint32_t *kernel_data_size;
} bp_merge_output_t;

typedef struct bp_parser_t bp_parser_t;

#ifdef __cplusplus
extern "C" {
#endif

/* On failure *out isn't written. */
__bp_result_t bpParserCreate(const bp_blob_desc_t *blob, uint64_t flags, bp_parser_t **out);
__bp_result_t bpParserDestroy(bp_parser_t *parser);

/* With `target` NULL the size of the buffer is written to *size. Otherwise *size is the size of the buffer at
 * the address *target, which is filled; `info` is the record that the kind asks for (kinds 3 and 4: or NULL,
 * for addresses of 0). After a failure the buffer must not be used. */
__bp_result_t bpParserGetBuffer(bp_parser_t *parser, uint32_t kind, void *info, uint64_t *size,
                                uint64_t *target);

/* The first lists describe the tensors as the device and the network see them. */
__bp_result_t bpParserGetInputCount(bp_parser_t *parser, uint64_t *count);
__bp_result_t bpParserGetOutputCount(bp_parser_t *parser, uint64_t *count);
__bp_result_t bpParserGetInputTensorDesc(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc);
__bp_result_t bpParserGetOutputTensorDesc(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc);
/* The second lists add the names and sizes that the network's author gave; they can differ in length. */
__bp_result_t bpParserGetInputTensorDesc2(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc);
__bp_result_t bpParserGetOutputTensorDesc2(bp_parser_t *parser, uint64_t index, bp_tensor_desc_t *desc);

/* Writes a text file that shows the buffer of *size bytes at *data: an image (kinds 3 and 4), the layout of
 * the kernel data (kind 7) or a patch table (kind 8, which needs no parser). Images and patch tables have a
 * default file name. */
__bp_result_t bpParserDumpBuffer(bp_parser_t *parser, uint32_t kind, const char **file_name, uint64_t *size,
                                 void **data);

/* Joins images into one that runs them one after another, without the transfers on their second engines. */
__bp_result_t bpParserMergeInferences(const bp_merge_item_t *items, uint64_t count, bp_merge_output_t *out);

#ifdef __cplusplus
}
#endif

#endif
