/*
 * Turns the tensor tables of a graph blob into fixed-size descriptors, one at a time as callers
 * ask. The constructor walks the lists once, throws on names and dimension lists that are longer
 * than their fields, and adds up the profiling bytes; the filling functions rely on those checks
 * when they copy. A first descriptor comes from a device tensor, overlaid with the network tensor
 * at the same index. A second one starts from that result and takes other fields from its
 * TensorInfo. The header pointer leads into the blob, which has to outlive the object.
 */
#include "network/tensor_desc.h"

#include "graph_file_generated.h"
#include "support/numbers.h"
#include "support/result.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace bp {
namespace {

using flatbuffers::Offset;
using flatbuffers::String;
using flatbuffers::Vector;
using schema::DType;
using schema::TensorInfo;
using schema::TensorReference;

// The record belongs to the public interface, so a field that moves has to stop the build.
// second_name comes last: 8500 + 256 = 8756.
static_assert(sizeof(tensor_desc_t) == 8756 && offsetof(tensor_desc_t, dims) == 256 &&
              offsetof(tensor_desc_t, scale) == 292 && offsetof(tensor_desc_t, dim_count) == 300 &&
              offsetof(tensor_desc_t, names) == 308 && offsetof(tensor_desc_t, second_name) == 8500);

constexpr uint32_t longest_name = 256;
constexpr uint32_t most_dims = 5;

using tensors_t = Vector<Offset<TensorReference>>;
using infos_t = Vector<Offset<TensorInfo>>;

template <typename T>
uint32_t size_of(const Vector<T> *list) {
    return list ? list->size() : 0;
}

// A name of 256 bytes still passes, as it may fill its field to the last byte.
bool is_long(const String *name) {
    return name && name->size() > longest_name;
}

// ---- Checks

void check_tensor(const TensorReference &tensor) {
    if (is_long(tensor.name()))
        throw exception(BP_RESULT_ERROR_LONG_NODE_NAME);
    if (size_of(tensor.dimensions()) > most_dims)
        fail_format();
}

// fill_first never reads network tensors beyond the device list, so only the shared indexes are
// checked, and just for their names: network_tensor copies no dimensions.
void check_first_list(const tensors_t *device, const tensors_t *network) {
    for (uint32_t i = 0; i < size_of(device); i++)
        check_tensor(*device->Get(i));
    for (uint32_t i = 0; i < std::min(size_of(device), size_of(network)); i++)
        if (is_long(network->Get(i)->name()))
            throw exception(BP_RESULT_ERROR_LONG_NODE_NAME);
}

void check_second_list(const infos_t *infos) {
    for (uint32_t i = 0; i < size_of(infos); i++) {
        const TensorInfo &info = *infos->Get(i);
        if (is_long(info.second_name()) || is_long(info.name()) || size_of(info.sizes()) > most_dims)
            fail_format();
        for (uint32_t k = 0; k < size_of(info.names()); k++)
            if (is_long(info.names()->Get(k)))
                fail_format();
    }
}

// ---- Codes shared with the caller

uint32_t data_type_code(DType type) {
    // Indexed by the schema's value: 5 gives 16. Values past the end yield 0, like the zeros
    // inside.
    constexpr uint8_t dtype_map[] = {0, 15, 1, 2, 0, 16, 3, 4, 5, 17, 6, 7, 8, 12, 0, 0, 9, 0, 0, 10, 11};
    const auto index = static_cast<uint8_t>(type);
    return index < std::size(dtype_map) ? dtype_map[index] : 0;
}

uint32_t second_data_type_code(uint32_t type) {
    constexpr uint8_t dtype_map2[] = {0, 13, 14, 10, 2, 1, 15, 12, 8, 7, 6, 17, 9, 11, 5, 4, 3, 16};
    return type < std::size(dtype_map2) ? dtype_map2[type] : 0;
}

// Callers size the profiling buffer by these widths, in which a 4-bit element counts 32 bits.
uint32_t profiling_element_bits(uint32_t data_type_code) {
    // data_type_code yields at most 17, the last index here, so a new code there needs a width
    // here as well.
    constexpr uint8_t bits[] = {64, 32, 16, 32, 16, 8, 32, 16, 8, 1, 16, 32, 32, 64, 1, 64, 64, 64};
    return bits[data_type_code];
}

uint32_t layout_of_order(uint64_t order) {
    constexpr uint64_t dim_order_layout_map[] = {0x12345, 0x13452, 0x1342, 0x1234, 0x123, 0x12, 0x21, 0x1};
    // The code is the position plus one: 0x1342 stands third and gives 3.
    const auto *const found =
        std::find(std::begin(dim_order_layout_map), std::end(dim_order_layout_map), order);
    return found == std::end(dim_order_layout_map) ? 0 : found - dim_order_layout_map + 1;
}

uint32_t layout_of_strides(const Vector<float> *strides) {
    const auto largest = [&](uint32_t first, uint32_t last) {
        uint32_t found = first;
        for (uint32_t i = first + 1; i <= last; i++)
            if (strides->Get(i) > strides->Get(found))
                found = i;
        return found;
    };
    switch (size_of(strides)) {
    case 5: {
        // Entries 0 and 1 don't count. Strides of 64, 8, 4 from entry 2 on give 3; 1, 64, 8 give
        // 4; 8, 4, 64 give 0, because the greatest comes last.
        const float s2 = strides->Get(2), s3 = strides->Get(3), s4 = strides->Get(4);
        const float most = strides->Get(largest(2, 4));
        return most == s2 && s3 >= s4 ? 3 : most == s3 && s4 >= s2 ? 4 : 0;
    }
    case 6: {
        const uint32_t found = largest(2, 5);
        return found == 2 ? 1 : found == 3 ? 2 : 0;
    }
    default:
        return 0;
    }
}

// Network-level tensors without an order code list their dimensions in place of the strides.
uint32_t layout_of_dimension_list(const Vector<float> *list) {
    static constexpr struct {
        uint32_t layout;
        uint32_t count;
        float dimensions[5];
    } order_layout_map[] = {
        {1, 5, {0, 1, 4, 2, 3}}, {2, 5, {0, 4, 2, 3, 1}}, {3, 4, {0, 1, 2, 3}}, {4, 4, {0, 2, 3, 1}},
        {5, 3, {1, 2, 3}},       {6, 2, {0, 1}},          {8, 1, {1}}};
    for (const auto &entry : order_layout_map) {
        // Exact comparison works for these floats, since small whole numbers are stored without
        // rounding. The list 0, 2, 3, 1 gives 4, while 0, 2, 1, 3 matches no row.
        bool equal = size_of(list) == entry.count;
        for (uint32_t i = 0; equal && i < entry.count; i++)
            equal = list->Get(i) == entry.dimensions[i];
        if (equal)
            return entry.layout;
    }
    return 0;
}

// ---- Descriptors; their fields start as zeros

void copy_name(char (&field)[longest_name], const String *name) {
    // The field may hold a longer name from an earlier step, whose tail must not remain.
    std::memset(field, 0, longest_name);
    if (name)
        std::memcpy(field, name->data(), name->size());
}

void device_tensor(const TensorReference &tensor, tensor_desc_t &desc) {
    copy_name(desc.name, tensor.name());
    desc.dim_count = size_of(tensor.dimensions());
    for (uint32_t i = 0; i < desc.dim_count; i++)
        desc.dims[i] = tensor.dimensions()->Get(i);
    desc.device_data_type = data_type_code(tensor.data_dtype());
    desc.device_layout =
        tensor.order() ? layout_of_order(tensor.order()) : layout_of_strides(tensor.strides());
}

void fill_quantisation(const TensorReference &tensor, tensor_desc_t &desc) {
    desc.scale = 1;
    // Anything but one zero point and one multiplier keeps the neutral values: scale 1 and the
    // zero point that fill has cleared.
    if (size_of(tensor.quant_zero()) != 1 || size_of(tensor.quant_mult()) != 1)
        return;
    const uint8_t zero = tensor.quant_zero()->Get(0);
    const uint16_t multiplier = tensor.quant_mult()->Get(0);
    const uint8_t shift = size_of(tensor.quant_shift()) ? tensor.quant_shift()->Get(0) : 0;
    if (multiplier == 1 && zero == 0)
        return;
    // Multiplier 16 with shift 8 is 16 / 256 = 0.0625, so the scale becomes 16. A multiplier of 0
    // can't be inverted and leaves the scale at 1, but the zero point is still taken. The
    // remainder keeps the shift below the 32 bits of the shifted value.
    if (multiplier != 0)
        desc.scale = 1 / (multiplier / static_cast<float>(1u << shift % 32));
    desc.zero_point = zero;
}

void network_tensor(const TensorReference &tensor, tensor_desc_t &desc) {
    // A network tensor without a name keeps the device tensor's.
    if (tensor.name())
        copy_name(desc.name, tensor.name());
    desc.network_data_type = data_type_code(tensor.data_dtype());
    desc.network_layout =
        tensor.order() ? layout_of_order(tensor.order()) : layout_of_dimension_list(tensor.strides());
    fill_quantisation(tensor, desc);
}

// Turns the first descriptor of a tensor into its second one.
void network_tensor2(const TensorInfo &info, uint64_t flags, tensor_desc_t &desc) {
    copy_name(desc.second_name, info.second_name());
    desc.device_data_type = second_data_type_code(info.data_type());
    // The new list can be shorter: after 1, 3, 224, 224, the sizes 1, 10 must not leave a 224
    // behind.
    std::memset(desc.dims, 0, sizeof(desc.dims));
    desc.dim_count = size_of(info.sizes());
    for (uint32_t i = 0; i < desc.dim_count; i++)
        desc.dims[i] = static_cast<uint32_t>(info.sizes()->Get(i));
    // With BP_FLAG_NAME_FALLBACK, an empty or missing name keeps the first descriptor's; without
    // the flag it clears the field.
    if (size_of(info.name()) || !(flags & BP_FLAG_NAME_FALLBACK))
        copy_name(desc.name, info.name());
    desc.name_count = size_of(info.names());
    for (uint32_t i = 0; i < desc.name_count; i++)
        copy_name(desc.names[i], info.names()->Get(i));
}

} // namespace

// Dimensions of 0 are left out of the product: 0, 3, 4 make 12 elements. No dimensions, or zeros
// alone, make 0 elements and 0 bytes.
uint64_t profiling_size(const TensorReference &tensor) {
    uint64_t elements = 0;
    for (uint32_t i = 0; i < std::min(size_of(tensor.dimensions()), most_dims); i++)
        if (const uint32_t size = tensor.dimensions()->Get(i))
            elements = saturating_product(elements ? elements : 1, size);
    // So that the sizes of all profiling outputs can be added up.
    constexpr uint64_t most_elements = 1ull << 32;
    // Five dimensions of 65536 arrive here as the greatest 64-bit value; a plain product would
    // wrap from 2^80 to 0 and pass.
    if (elements > most_elements)
        fail_format();
    // Rounds up to whole bytes: 3 elements of 1 bit take (3 + 7) / 8 = 1.
    return (profiling_element_bits(data_type_code(tensor.data_dtype())) * elements + 7) / 8;
}

tensor_descs_t::tensor_descs_t(const schema::GraphFile &root, uint64_t flags, bool copy_when_empty)
    : header_(root.header()), flags_(flags), copy_when_empty_(copy_when_empty) {
    // Without a header, count gives 0 for each list, so fill has no valid index.
    if (!header_)
        return;
    check_first_list(header_->net_input(), header_->in_tensor_desc());
    check_first_list(header_->net_output(), header_->out_tensor_desc());
    for (uint32_t i = 0; i < size_of(header_->profiling_output()); i++) {
        check_tensor(*header_->profiling_output()->Get(i));
        profiling_total_ += profiling_size(*header_->profiling_output()->Get(i));
    }
    check_second_list(header_->in_tensor_info());
    check_second_list(header_->out_tensor_info());
}

uint64_t tensor_descs_t::count(list_t list) const {
    if (!header_)
        return 0;
    if (list == first_inputs)
        return size_of(header_->net_input());
    if (list == first_outputs)
        return size_of(header_->net_output());
    const infos_t *const infos =
        list == second_inputs ? header_->in_tensor_info() : header_->out_tensor_info();
    if (infos && infos->size() == 0 && copy_when_empty_)
        return count(list == second_inputs ? first_inputs : first_outputs);
    return size_of(infos);
}

// The index has to be below count(list).
void tensor_descs_t::fill(list_t list, uint64_t index, tensor_desc_t &desc) const {
    std::memset(&desc, 0, sizeof(desc));
    const bool output = list == first_outputs || list == second_outputs;
    // A second list can be longer than the device list; its further descriptors start from zeros.
    if (index < count(output ? first_outputs : first_inputs))
        fill_first(output, index, desc);
    if (list == first_inputs || list == first_outputs)
        return;
    const infos_t *const infos = output ? header_->out_tensor_info() : header_->in_tensor_info();
    // An empty list gets this far only through copy_when_empty, when count lends it the first
    // list's length. The second name then repeats the first.
    if (size_of(infos) > 0)
        network_tensor2(*infos->Get(index), flags_, desc);
    else
        std::memcpy(desc.second_name, desc.name, sizeof(desc.name));
}

void tensor_descs_t::fill_first(bool output, uint64_t index, tensor_desc_t &desc) const {
    const tensors_t *const device = output ? header_->net_output() : header_->net_input();
    const tensors_t *const network = output ? header_->out_tensor_desc() : header_->in_tensor_desc();
    device_tensor(*device->Get(index), desc);
    if (index < size_of(network))
        network_tensor(*network->Get(index), desc);
}

} // namespace bp
