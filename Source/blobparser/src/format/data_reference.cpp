/*
 * Turns the blob's tensor and kernel references into a location, an index and offsets, and
 * measures tensors by their dimensions and strides. The readers that fill a struct clear it first
 * and report an unusable reference by their return value, so the struct counts only after true.
 * Both measuring functions pass the tensor through hasShape before they touch its lists, because
 * its limits are what lets them use arrays of fixed size.
 */
#include "format/data_reference.h"

#include "format/dim_order.h"
#include "graph_file_generated.h"
#include "support/numbers.h"
#include "tensorblob.h"

#include <algorithm>
#include <limits>
#include <tuple>

namespace nn {
namespace {

using bp::schema::MemoryLocation;
using bp::schema::TensorReference;

Location memoryLocationCode(MemoryLocation location) {
    switch (location) {
    case MemoryLocation::ProgrammableInput:
        return Location::input;
    case MemoryLocation::ProgrammableOutput:
        return Location::output;
    case MemoryLocation::VPU_DDR_Heap:
        return Location::scratch;
    case MemoryLocation::GraphFile:
        return Location::constants;
    case MemoryLocation::VPU_CMX_NN:
        return Location::cmx;
    case MemoryLocation::VPU_DDR_BSS:
        return Location::bss;
    case MemoryLocation::AbsoluteAddr:
        return Location::absolute;
    case MemoryLocation::MAC_Accumulators:
        return Location::accumulators;
    case MemoryLocation::ProfilingOutput:
        return Location::profiling;
    case MemoryLocation::GFEmbeddedKernel:
        return Location::kernelData;
    case MemoryLocation::KernelsBuffer:
        return Location::kernelBuffer;
    default:
        return Location::none;
    }
}

uint32_t offsetOrZero(uint64_t index) {
    return index == notSet ? 0 : index;
}

// For CMX the entries are tile numbers that become a bit set: {0, 1} gives 3, and an empty or
// absent list gives 1, the first tile. Elsewhere there must be exactly one entry, of which the
// lower 16 bits count, so 0x10002 gives 2.
bool readIndex(const flatbuffers::Vector<uint32_t> *entries, Location location, uint32_t &index) {
    if (location != Location::cmx) {
        if (!entries || entries->size() != 1)
            return false;
        index = entries->Get(0) & 0xFFFF;
        return true;
    }
    index = 0;
    for (uint32_t i = 0; entries && i < entries->size(); i++) {
        // Only tiles 0 and 1 are accepted, which also keeps the shift below in range.
        if (entries->Get(i) > 1)
            return false;
        index |= 1u << entries->Get(i);
    }
    if (index == 0)
        index = 1;
    return true;
}

// There is one stride more than there are dimensions: the first is the size of an element, and
// stride i + 1 belongs to dimension i.
bool hasShape(const TensorReference &tensor) {
    return tensor.dimensions() && tensor.strides() && tensor.dimensions()->size() <= bp::most_dimensions &&
           tensor.strides()->size() == tensor.dimensions()->size() + 1;
}

} // namespace

std::optional<KernelPlace> kernelPlaceOf(const RelativeAddress &address) {
    if (address.location == Location::kernelData)
        return KernelPlace{address.index, address.data_offset};
    // Here the index is a byte offset from the start of section 0, not a section number; the sum
    // is made in 64 bits so that it can't wrap.
    if (address.location == Location::kernelBuffer)
        return KernelPlace{0, uint64_t{address.index} + address.data_offset};
    return std::nullopt;
}

bool readRelativeAddress(const TensorReference &tensor, uint64_t flags, RelativeAddress &address) {
    address = {};
    address.location = memoryLocationCode(tensor.locale());
    if (!readIndex(tensor.locale_index(), address.location, address.index))
        return false;
    if (const auto *data = tensor.data()) {
        address.data_offset = static_cast<uint32_t>(data->data_index());
        address.sparsity_offset = offsetOrZero(data->sparsity_index());
        address.se_offset = offsetOrZero(data->storage_element_index());
    }
    if (flags & BP_FLAG_DEFERRED_USER_BUFFERS)
        address.handle = tensor.handle();
    return true;
}

bool readKernelRelativeAddress(const bp::schema::KernelDataReference &data, RelativeAddress &address) {
    address = {};
    address.location = memoryLocationCode(data.locale());
    address.index = data.locale_offset();
    address.data_offset = data.data_offset();
    switch (address.location) {
    case Location::kernelData:
    case Location::scratch:
    case Location::cmx:
    case Location::absolute:
    case Location::kernelBuffer:
        return true;
    default:
        return false;
    }
}

std::optional<uint64_t> readTensorSize(const TensorReference &tensor, uint64_t defaultOrder) {
    RelativeAddress address;
    // The address itself isn't needed; reading it only refuses tensors whose reference is
    // unusable.
    if (!hasShape(tensor) || !readRelativeAddress(tensor, 0, address))
        return std::nullopt;
    const uint32_t count = tensor.dimensions()->size();
    uint32_t dims[bp::most_dimensions];
    uint32_t strides[bp::most_dimensions];
    for (uint32_t i = 0; i < count; i++) {
        dims[i] = tensor.dimensions()->Get(i);
        const float stride = tensor.strides()->Get(i + 1);
        // Written as a negation so that NaN is refused too; the conversion to an integer below is
        // defined only inside this range.
        if (!(stride >= 0 && stride < 0x1p32f))
            return std::nullopt;
        strides[i] = stride;
    }
    const auto order = bp::dim_order_from_strides({dims, count}, {strides, count},
                                                  tensor.order() ? tensor.order() : defaultOrder);
    // An order named by the blob must match the one found from the strides exactly, whereas
    // defaultOrder only settles ties and is never compared.
    if (!order || (tensor.order() && tensor.order() != *order))
        return std::nullopt;
    const auto decoded = bp::decode_dim_order(*order);
    // A tensor without dimensions gets no further than this, as code 0 decodes to nothing, so
    // count - 1 can't wrap.
    if (!decoded)
        return std::nullopt;
    const uint8_t outermost = decoded->entries[count - 1];
    // With dims {2, 3, 4} and dimension strides {12, 4, 1}, dimension 0 is outermost and the size
    // is 2 * 12 = 24 bytes.
    return uint64_t{dims[outermost]} * strides[outermost];
}

bool readTransferShape(const TensorReference &tensor, TransferShape &shape) {
    shape = {};
    if (!hasShape(tensor) || tensor.dimensions()->size() == 0)
        return false;

    struct Dimension {
        uint64_t stride; // bits
        uint32_t size;
        uint32_t number;
    };
    const auto strideBits = [&](uint32_t i) {
        // Strides are fractional bytes, so counting in bits keeps elements smaller than a byte
        // exact.
        const double bits = tensor.strides()->Get(i) * 8.0;
        return bits < 0x1p64 ? bp::to_integer(bits) : std::numeric_limits<uint64_t>::max();
    };
    const uint32_t count = tensor.dimensions()->size();
    Dimension dimensions[bp::most_dimensions];
    for (uint32_t i = 0; i < count; i++)
        dimensions[i] = {strideBits(i + 1), tensor.dimensions()->Get(i), i};
    // Among equal strides the smaller size comes first, so a dimension of size 1 can't follow the
    // one that really steps by that stride; the number makes the result unambiguous.
    std::sort(dimensions, dimensions + count, [](const Dimension &a, const Dimension &b) {
        return std::tie(a.stride, a.size, a.number) < std::tie(b.stride, b.size, b.number);
    });

    // A gap between what a dimension covers and the next one's stride starts a level: lines, then planes.
    uint64_t levelStride[2] = {};
    uint64_t levelWidth[2] = {};
    uint32_t levels = 0;
    uint64_t covered = strideBits(0);
    uint64_t total = covered;
    // For dims {2, 3, 4}, one-byte elements and strides {32, 8, 1}: four elements cover 4 bytes,
    // less than 8, so lines are 4 wide and 8 apart. Three lines cover 24 bytes, less than 32, so
    // planes have 3 lines and are 32 apart. The total is 24 bytes, without gaps.
    for (uint32_t i = 0; i < count; i++) {
        const Dimension &dimension = dimensions[i];
        const bool outermost = i + 1 == count;
        uint64_t stride = dimension.stride;
        // A gap before an outermost dimension of size 1 is ignored, since nothing repeats across
        // it.
        if (covered < stride && !(dimension.size == 1 && outermost)) {
            if (levels == 2)
                return false;
            // A single step's own stride has no effect, so the next dimension's is used. There is
            // a next one, because the condition above excludes an outermost dimension of size 1.
            if (dimension.size == 1)
                stride = dimensions[i + 1].stride;
            levelStride[levels] = stride;
            // The first width is turned from bits to bytes, the second is a number of lines. The
            // gap makes the line stride greater than 0, so it can be a divisor.
            levelWidth[levels] = covered / (levels == 0 ? 8 : levelStride[0]);
            levels++;
        }
        total = bp::saturating_product(total, dimension.size);
        covered = bp::saturating_product(stride, dimension.size);
    }
    constexpr uint64_t greatest = std::numeric_limits<uint32_t>::max();
    constexpr uint64_t greatestStride = std::numeric_limits<int32_t>::max(); // engines can step backwards
    const auto field = [&](uint64_t value, uint64_t limit) {
        // An excessive value doesn't fail the read: the function still returns true, and callers
        // must look at too_large before they use the fields.
        shape.too_large |= value > limit;
        return static_cast<uint32_t>(value);
    };
    shape.line_stride = field(levelStride[0] / 8, greatestStride);
    shape.line_width = field(levelWidth[0], greatest);
    shape.plane_stride = field(levelStride[1] / 8, greatestStride);
    shape.lines_per_plane = field(levelWidth[1], greatest);
    shape.total_length = field(total / 8, greatest);
    return true;
}

} // namespace nn
