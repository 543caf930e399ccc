// How the network names a piece of device data until an image is built and its buffers have addresses.
#pragma once

#include <cstdint>
#include <optional>

namespace bp::schema {
struct KernelDataReference;
struct TensorReference;
} // namespace bp::schema

namespace nn {

// What the blob gives for an offset or index of a tensor's data that isn't set.
constexpr uint64_t notSet = 999999999999999999;

enum class Location : uint8_t {
    none,
    constants,  // section number `index`
    kernelData, // section number `index`
    input,      // tensor number `index`
    output,     // tensor number `index`
    scratch,
    bss, // always empty
    cmx, // `index` is a set of tiles
    absolute,
    kernelBuffer, // from the first kernel section on
    accumulators,
    profiling, // tensor number `index`
};

// A piece of device memory.
struct Window {
    uint64_t address = 0;
    uint64_t size = 0;

    // Nothing is in a window whose address isn't known.
    bool contains(uint64_t place) const { return address && place >= address && place - address < size; }
};

struct RelativeAddress {
    Location location = Location::none;
    uint32_t index = 0;
    uint32_t data_offset = 0;
    uint32_t sparsity_offset = 0;
    uint32_t se_offset = 0;
    uint64_t handle = 0; // the caller's own, with BP_FLAG_DEFERRED_USER_BUFFERS
};

// A byte of a kernel section.
struct KernelPlace {
    uint32_t section;
    uint64_t offset; // can lie behind the section's end
};

// Where a reference leads in the kernel data, if that's where it leads.
std::optional<KernelPlace> kernelPlaceOf(const RelativeAddress &address);

// The readers return false if the blob's reference can't be used.
bool readRelativeAddress(const bp::schema::TensorReference &tensor, uint64_t flags, RelativeAddress &address);
bool readKernelRelativeAddress(const bp::schema::KernelDataReference &data, RelativeAddress &address);

// The bytes that a tensor of the network's boundary covers. The dimensions' order by their strides must be
// the one that the blob names; `defaultOrder` stands in where it names none.
std::optional<uint64_t> readTensorSize(const bp::schema::TensorReference &tensor, uint64_t defaultOrder);

// A tensor as a DMA engine sees it, in bytes: planes of lines. What the tensor is too contiguous for stays 0.
struct TransferShape {
    uint32_t line_stride = 0;
    uint32_t line_width = 0;
    uint32_t plane_stride = 0;
    uint32_t lines_per_plane = 0;
    uint32_t total_length = 0;
    bool too_large = false; // for these fields, which then mean nothing
};

bool readTransferShape(const bp::schema::TensorReference &tensor, TransferShape &shape);

} // namespace nn
