// The dump of an image: every record with its fields by name.
#include "device/dma_descriptor.h"
#include "device/image.h"
#include "dumps/dumps.h"
#include "dumps/text_file.h"

#include <bit>
#include <charconv>
#include <cinttypes>
#include <cstring>
#include <iterator>
#include <map>
#include <optional>

namespace bp {
namespace {

using namespace nn;

// An image checked to lie within its buffer, whatever its counts say. It can lie at any address.
class checked_image_t {
public:
    // Accepts the buffer only if the head, the MappedInference records and the arrays laid out
    // from their counts fit into `size` bytes. Each step reads only what the step before has shown
    // to be there. The addresses stored in the records play no part in this.
    static std::optional<checked_image_t> open(const uint8_t *data, uint64_t size) {
        checked_image_t image(data);
        if (size < sizeof(HostParsedInference))
            return std::nullopt;
        const uint64_t count = image.head().mapped_inference_count;
        // With no records, the head alone is a complete image, so it may be shorter than
        // firstMappedInference.
        if (count == 0)
            return image;
        // The first test keeps the subtraction from wrapping, and the division keeps a huge count
        // from overflowing a product. A size of 1344 leaves 960 bytes after offset 384, which is
        // room for one record; a count of 2 is refused.
        if (size < firstMappedInference || count > (size - firstMappedInference) / sizeof(MappedInference))
            return std::nullopt;
        uint64_t end = firstMappedInference + count * sizeof(MappedInference);
        for (uint64_t i = 0; i < count; i++) {
            // The arrays of all records share one run of space: those of the first start after the
            // last record, those of the next after the end of the ones before. Passing `size` as
            // the limit is what ties the layout to the buffer. image_printer_t::print has to
            // repeat this walk with the same starting point to arrive at the same offsets.
            const auto layout = layOutArrays(arrayCounts(image.mapped(i)), end, size);
            if (!layout)
                return std::nullopt;
            end = layout->end;
        }
        return image;
    }

    // Returns a copy, as mapped does, so the caller can keep fields of it without regard to how
    // the buffer is aligned.
    HostParsedInference head() const { return read<HostParsedInference>(0); }
    MappedInference mapped(uint64_t i) const {
        return read<MappedInference>(firstMappedInference + i * sizeof(MappedInference));
    }
    // Copies the bytes out instead of casting the pointer, since the buffer may lie at an address
    // that doesn't suit the record's alignment. There is no bounds check here: the offset has to
    // come from the ranges that open has accepted. Record must be trivially copyable.
    template <typename Record>
    Record read(uint64_t offset) const {
        Record record;
        std::memcpy(&record, data_ + offset, sizeof(record));
        return record;
    }

private:
    explicit checked_image_t(const uint8_t *data) : data_(data) {}

    // Not owned. The buffer has to stay in place and unchanged for as long as the image is read,
    // because the counts checked in open are read again later.
    const uint8_t *data_;
};

// The shortest decimal fraction that stands for the value; never with an exponent.
struct decimal_t {
    // to_chars writes no terminator, so the last byte of the buffer is held back for the 0 stored
    // at the end of the digits. 0.1f becomes "0.1", not the longer expansion of the nearest float.
    explicit decimal_t(float value) {
        *std::to_chars(text, std::end(text) - 1, value, std::chars_format::fixed).ptr = 0;
    }
    char text[64]; // the smallest values take about 50
};

// Tensors by the address they start at: there can be as many of them as transfers that look for theirs.
class tensor_map_t {
public:
    // emplace leaves an existing key alone, so of several tensors with the same start the one with
    // the lowest number is found. The vector is kept by reference and must outlive the map.
    explicit tensor_map_t(const std::vector<Window> &tensors) : tensors_(tensors) {
        for (size_t i = 0; i < tensors.size(); i++)
            starts_.emplace(tensors[i].address, i);
    }

    // The number of the tensor that has the address.
    std::optional<size_t> find(uint64_t address) const {
        // The candidate is the last tensor that starts at or before the address. With starts at
        // 100 and 200, address 150 gives 200 as the next start, so the tensor at 100 is asked
        // whether it reaches that far. Tensors that start earlier aren't tried, even if a longer
        // one would cover the address. If the next start is the first one, there's nothing before
        // it.
        const auto next = starts_.upper_bound(address);
        if (next == starts_.begin() || !tensors_[std::prev(next)->second].contains(address))
            return std::nullopt;
        return std::prev(next)->second;
    }

private:
    const std::vector<Window> &tensors_;
    std::map<uint64_t, size_t> starts_;
};

// Writes a checked image as indented text. The print overloads are chosen by record type; each
// writes the fields of its record at the level it is given and hands nested records on at a deeper
// one. Array elements are read from the image by the offsets of an ArrayLayout.
class image_printer_t {
public:
    // Keeps references to all three arguments, so they must outlive the printer. The tensor maps
    // are built once here, as they are searched for each DMA descriptor.
    image_printer_t(text_file_t &file, const image_dump_context_t &context, const checked_image_t &image)
        : file_(file), context_(context), image_(image), inputs_(context.inputs), outputs_(context.outputs) {}

    void print();

private:
    // The indentation comes from printing an empty string in a field 4 * level wide: level 2 gives
    // 8 spaces, level 0 none. The helpers below do the same.
    void title(int level, const char *label) { file_.print("%*s%s\n", 4 * level, "", label); }
    void number(int level, const char *label, uint64_t value) {
        file_.print("%*s%s%" PRIu64 "\n", 4 * level, "", label, value);
    }
    void signed_number(int level, const char *label, int64_t value) {
        file_.print("%*s%s%" PRId64 "\n", 4 * level, "", label, value);
    }
    void hex(int level, const char *label, uint64_t value) {
        file_.print("%*s%s0x%" PRIx64 "\n", 4 * level, "", label, value);
    }
    // Pads to 16 capital digits and adds no "0x" itself; a label that wants one has to end with
    // it. 0x1A2B is written as 0000000000001A2B, whereas hex would write 0x1a2b.
    void pointer(int level, const char *label, uint64_t value) {
        file_.print("%*s%s%016" PRIX64 "\n", 4 * level, "", label, value);
    }
    void item(int level, uint64_t index) { file_.print("%*s[%" PRIu64 "]\n", 4 * level, "", index); }

    void print(const HostParsedInference &head);
    void print(int level, const MappedInference &mapped, const ArrayLayout &layout);
    void print(int level, const DMADescriptor &descriptor);
    void print(int level, const BarrierMasks &masks);
    void print(int level, const BarrierSet &barriers);
    void print(int level, const BarrierSchedule &schedule);
    void print(int level, const DPUInvariant &invariant);
    void print(int level, const DPUInvariantRegisters &registers);
    void print(int level, const dpu_runtime::DPUVariant &variant);
    void print(int level, const BarrierConfig &barrier);
    void print(int level, const ActKernelRange &range);
    void print(int level, const ActKernelInvocation &invocation);
    void print(int level, const ActRuntimeConfig &runtime);
    void print_link(int level, uint64_t address);
    void print_source(int level, uint64_t address);
    void print_destination(int level, uint64_t address);

    // Record selects both the step between elements and the print overload. It can't be deduced
    // from the arguments, so callers have to name the type that belongs to the offset's ArrayKind;
    // a wrong one would read the bytes with another size and meaning.
    template <typename Record>
    void print_array(int level, uint64_t offset, uint64_t count) {
        for (uint64_t i = 0; i < count; i++) {
            item(level, i);
            print(level, image_.read<Record>(offset + i * sizeof(Record)));
        }
    }
    // Differs from print_array in naming each element after its array and in what it does when
    // there are none: it then writes the address stored in the record and a size of 0. Elements
    // are still read at the layout's offset, not at that address.
    template <typename Record>
    void print_kernels(int level, const char *name, uint64_t offset, const ArrayReference &array) {
        for (uint64_t i = 0; i < array.count; i++) {
            file_.print("%*s%s[_%" PRIu64 "]: \n", 4 * level, "", name, i);
            print(level, image_.read<Record>(offset + i * sizeof(Record)));
        }
        if (array.count == 0) {
            file_.print("%*s%s.addr: 0x%" PRIx64 "\n", 4 * level, "", name, array.address);
            file_.print("%*s%s.size: 0\n", 4 * level, "", name);
        }
    }

    text_file_t &file_;
    const image_dump_context_t &context_;
    const checked_image_t &image_;
    // These two refer to the vectors in context_, and the numbers they return are indexes into
    // those vectors.
    const tensor_map_t inputs_;
    const tensor_map_t outputs_;
};

void image_printer_t::print() {
    const HostParsedInference head = image_.head();
    print(head);
    // The same start as in checked_image_t::open. Each layout then begins where the last one
    // ended, so the records have to be visited in order, with none left out.
    uint64_t end = firstMappedInference + head.mapped_inference_count * sizeof(MappedInference);
    for (uint64_t i = 0; i < head.mapped_inference_count; i++) {
        const MappedInference mapped = image_.mapped(i);
        // Dereferenced without a test because open has already laid out these counts from the same
        // start, and would have refused the image if that had failed.
        const ArrayLayout layout = *layOutArrays(arrayCounts(mapped), end);
        end = layout.end;
        file_.print("[%" PRIu64 "]: -----------------------\n", i);
        print(1, mapped, layout);
        title(0, "-----------------------");
    }
}

void image_printer_t::print(const HostParsedInference &head) {
    // This is the buffer's address in the running process, not a value from the image, so dumps of
    // equal images can differ in this line.
    pointer(0, "HostParsedInference: 0x", reinterpret_cast<uint64_t>(context_.image));
    title(1, "ResourceRequirements");
    number(2, ".ddr_scratch_length_: ", head.resources.ddr_scratch_length_);
    number(2, ".nn_barriers_       : ", head.resources.nn_barriers_);
    number(2, ".nn_slice_length_   : ", head.resources.nn_slice_length_);
    number(2, ".nn_slice_count_    : ", head.resources.nn_slice_count_);
    const PerformanceMetrics &metrics = head.metrics;
    number(1, ".freq_base: ", metrics.freq_base);
    number(1, ".freq_step: ", metrics.freq_step);
    number(1, ".bw_base: ", metrics.bw_base);
    number(1, ".bw_step: ", metrics.bw_step);
    file_.print("    .activity_factor: %s\n", decimal_t(metrics.activity_factor).text);
    for (int i = 0; i < 5; i++)
        for (int j = 0; j < 5; j++)
            file_.print("    .scalability[%d][%d]:%s\n", i, j, decimal_t(metrics.scalability[i][j]).text);
    for (int i = 0; i < 5; i++)
        for (int j = 0; j < 5; j++)
            file_.print("    .ticks[%d][%d]:%" PRIu64 "\n", i, j, metrics.ticks[i][j]);
}

// The counts come from the record, the positions from the layout. The order of the sections here
// is that of the dump; it is neither the order of the fields nor that of the arrays in the image.
void image_printer_t::print(int level, const MappedInference &mapped, const ArrayLayout &layout) {
    title(level, "MappedInference:");
    level++;
    title(level, ".leading_dma_tasks: ");
    // An empty label at level 0 puts each bare count on a line of its own.
    for (const uint32_t count : mapped.leading_dma_tasks)
        number(0, "", count);
    title(level, ".dmaTasks_: ");
    // Both engines are listed under the one title, and the index starts again at 0 for the second.
    // A second [0] therefore marks where its tasks begin, provided that both have tasks.
    for (int engine = 0; engine < 2; engine++) {
        for (uint64_t i = 0; i < mapped.dmaTasks_[engine].count; i++) {
            // Adding the engine's number relies on dmaArray1 coming directly after dmaArray0 in
            // ArrayKind.
            const auto task = image_.read<DMATask>(layout.offsets[dmaArray0 + engine] + i * sizeof(DMATask));
            item(level, i);
            title(level, ".transaction_: ");
            print(level + 1, task.transaction_);
            title(level, ".barriers_   : ");
            print(level + 1, task.barriers_);
        }
    }
    title(level, ".invariants: ");
    print_array<DPUInvariant>(level, layout.offsets[invariantArray], mapped.invariants.count);
    title(level, ".variants: ");
    print_array<dpu_runtime::DPUVariant>(level, layout.offsets[variantArray], mapped.variants.count);
    title(level, ".barrier_configs: ");
    print_array<BarrierConfig>(level, layout.offsets[barrierArray], mapped.barrier_configs.count);
    title(level, ".feederDescriptors_: skipped");
    print_kernels<ActKernelRange>(level, ".actKRanges", layout.offsets[rangeArray], mapped.actKRanges);
    print_kernels<ActKernelInvocation>(level, ".act_kernel_invocations", layout.offsets[invocationArray],
                                       mapped.act_kernel_invocations);
    title(level, ".vqxRtConfigs_: ");
    print(level, mapped.vqxRtConfigs_);
}

// ---- DMA

void image_printer_t::print_link(int level, uint64_t address) {
    // The windows are tried in the order image, scratch, constants, and the first match decides
    // the label. An address equal to a window's start doesn't count as a match for that window, so
    // it is passed on to the next and may end up as a plain address. A link 1344 bytes into the
    // image is written as the mi offset 1344, in decimal.
    const Window image{reinterpret_cast<uint64_t>(context_.image), context_.size};
    if (image.contains(address) && address != image.address)
        number(level, ".link_address(mi offset)      :", address - image.address);
    else if (context_.scratch.contains(address) && address != context_.scratch.address)
        number(level, ".link_address(scratch offset)      :", address - context_.scratch.address);
    else if (context_.constants.contains(address) && address != context_.constants.address)
        number(level, ".link_address(weights offset)      :", address - context_.constants.address);
    else
        hex(level, ".link_address              : ", address);
}

// Turns an address into something that can be compared between runs: an input's number and offset,
// or an offset in the constants or the scratch memory. Inputs are tried first, so they win if
// ranges overlap. An address outside all of these is written as it is.
void image_printer_t::print_source(int level, uint64_t address) {
    if (const auto tensor = inputs_.find(address))
        file_.print("%*s.src (input index)            : %zu, offset:%" PRIu64 "\n", 4 * level, "", *tensor,
                    address - context_.inputs[*tensor].address);
    else if (context_.constants.contains(address))
        hex(level, ".src (weights offset)      : ", address - context_.constants.address);
    else if (context_.scratch.contains(address))
        hex(level, ".src (scratch offset)      : ", address - context_.scratch.address);
    else
        hex(level, ".src                       : ", address);
}

// The counterpart of print_source for outputs, except that scratch is tried before constants. That
// order matters only if the two windows overlap.
void image_printer_t::print_destination(int level, uint64_t address) {
    if (const auto tensor = outputs_.find(address))
        file_.print("%*s.dst   (ouput index)       : %zu, offset:%" PRIu64 "\n", 4 * level, "", *tensor,
                    address - context_.outputs[*tensor].address);
    else if (context_.scratch.contains(address))
        hex(level, ".dst (scratch offset)      : ", address - context_.scratch.address);
    else if (context_.constants.contains(address))
        hex(level, ".dst (weights offset)      : ", address - context_.constants.address);
    else
        hex(level, ".dst                       : ", address);
}

// The table splits cfg_link into bit fields given by lowest bit and width. The entries adjoin and
// add up to 64 bits, so each bit shows up in one field. A new entry must stay narrower than 64
// bits, or the shift that builds its mask is undefined.
void image_printer_t::print(int level, const DMADescriptor &descriptor) {
    static constexpr struct {
        const char *label;
        int low;
        int bits;
    } fields[] = {
        {".type             : ", 0, 2},  {".burst_length     : ", 2, 8},  {".critical         : ", 10, 1},
        {".interrupt_en     : ", 11, 1}, {".interrupt_trigger: ", 12, 7}, {".skip_nr          : ", 19, 7},
        {".order_forced     : ", 26, 1}, {".watermark_en     : ", 27, 1}, {".dec_en           : ", 28, 1},
        {".barrier_en       : ", 29, 1}, {".reserved         : ", 30, 34}};
    // Only the low 40 bits are the link; the watermark in bit 63 would otherwise spoil the
    // comparison with the windows.
    print_link(level, descriptor.link_address & 0xFFFFFFFFFF);
    number(level, ".watermark                 : ", descriptor.link_address >> 63);
    title(level, ".cfg_link.cfg_bits         : ");
    // The shift binds tighter than the &, so the field is moved down first and then masked. A
    // cfg_link of 0x28000000 has bits 27 and 29 set and gives 1 for .watermark_en and .barrier_en,
    // 0 for the others.
    for (const auto &field : fields)
        number(level + 1, field.label, descriptor.cfg_link >> field.low & ((1ull << field.bits) - 1));
    number(level, ".cfg_link.full_cfg_register: ", descriptor.cfg_link);
    print_source(level, descriptor.src);
    print_destination(level, descriptor.dst);
    number(level, ".length                    : ", descriptor.length);
    // Written as stored, which is one less than the number of planes. planes_ of 0x502 gives 2
    // here, meaning three planes, and task id 5 below.
    number(level, ".num_planes                : ", descriptor.planes_ & 0xFF);
    number(level, ".task_id                   : ", descriptor.planes_ >> 8);
    signed_number(level, ".src_plane_stride          : ", descriptor.src_plane_stride);
    signed_number(level, ".dst_plane_stride          : ", descriptor.dst_plane_stride);
    title(level, ".attr2d                    : ");
    number(level + 1, ".src_width : ", descriptor.attr2d.src_width);
    signed_number(level + 1, ".src_stride: ", descriptor.attr2d.src_stride);
    number(level + 1, ".dst_width : ", descriptor.attr2d.dst_width);
    signed_number(level + 1, ".dst_stride: ", descriptor.attr2d.dst_stride);
    title(level, ".barriers1d                : ");
    // The same 16 bytes once more, now as two masks, since nothing here decides which member of
    // the union applies. bit_cast converts them without reading the member that wasn't set. A
    // src_width of 1 with a src_stride of 2 shows up as prod_mask 8589934593, which is 2 * 2^32 +
    // 1.
    print(level + 1, std::bit_cast<BarrierMasks>(descriptor.attr2d));
    title(level, ".barriers                  : ");
    print(level + 1, descriptor.barriers);
}

void image_printer_t::print(int level, const BarrierMasks &masks) {
    number(level, ".prod_mask: ", masks.prod_mask);
    number(level, ".cons_mask: ", masks.cons_mask);
}

// ---- Barriers

void image_printer_t::print(int level, const BarrierSet &barriers) {
    // Masks are written in decimal. A wait mask of 0x500 appears as 1280, with group_ 2 and mask_
    // 5 if setWaitMask filled them in. The two are printed as stored, not worked out again.
    number(level, ".wait_mask_              : ", barriers.wait_mask_);
    number(level, ".post_mask_              : ", barriers.post_mask_);
    number(level, ".group_                  : ", barriers.group_);
    number(level, ".mask_                   : ", barriers.mask_);
}

void image_printer_t::print(int level, const BarrierSchedule &schedule) {
    number(level, ".start_after_              : ", schedule.start_after_);
    number(level, ".clean_after_              : ", schedule.clean_after_);
}

void image_printer_t::print(int level, const BarrierConfig &barrier) {
    number(level, ".real_id_       : ", barrier.real_id_);
    // Needs the signed form: -1, for no next one, would come out of number as
    // 18446744073709551615.
    signed_number(level, ".next_same_id_  : ", barrier.next_same_id_);
    number(level, ".producer_count_: ", barrier.producer_count_);
    number(level, ".consumer_count_: ", barrier.consumer_count_);
}

// ---- DPU

void image_printer_t::print(int level, const DPUInvariant &invariant) {
    title(level, ".registers_              : ");
    print(level + 1, invariant.registers_);
    number(level, ".hwp_cmx_base_offset_    : ", invariant.hwp_cmx_base_offset_);
    title(level, ".barriers_               : ");
    print(level + 1, invariant.barriers_);
    title(level, ".barriers_sched          : ");
    print(level + 1, invariant.barriers_sched);
    number(level, ".variant_count_          : ", invariant.variant_count_);
    number(level, ".cluster_                : ", invariant.cluster_);
    number(level, ".is_cont_conv_           : ", invariant.is_cont_conv_);
}

// Walks the record as a plain run of 32-bit words, with the table supplying names and formats. The
// entries must follow the record's order and their words must add up to its 65, which nothing
// checks: a missing entry would shift each later name onto the wrong word, and a surplus one would
// read past the end.
void image_printer_t::print(int level, const DPUInvariantRegisters &registers) {
    // In the order of the record. A label with a number in it stands for an array.
    static constexpr struct {
        // Used as a printf format with one int argument, so it may hold at most one %d and no
        // other conversion.
        const char *label;
        uint8_t words = 1;
        // How many words in a row share an index. The 8 words of .se_sp_addr with 2 per entry are
        // labelled 0, 0, 1, 1, 2, 2, 3, 3.
        uint8_t words_per_entry = 1;
        // Only a prefix that starts with '0' switches to hexadecimal. The single space of .te_dim1
        // merely widens the gap before a decimal value.
        const char *prefix = ""; // "0x": in hexadecimal
    } fields[] = {{".se_sp_addr[%d]              ", 8, 2},
                  {".se_sp_size[%d].se_sp_size", 3},
                  {".z_config.z_config"},
                  {".kernel_pad_cfg.kernel_pad_cfg"},
                  {".weight_size_placeholder"},
                  {".weight_num_placeholder"},
                  {".weight_start", 1, 1, "0x"},
                  {".tensor_size0.tensor_size0"},
                  {".tensor_size1.tensor_size1"},
                  {".tensor_start", 1, 1, "0x"},
                  {".tensor_mode.tensor_mode"},
                  {".elop_sparsity_addr"},
                  {".elop_se_addr"},
                  {".elops_wload.elops_wload"},
                  {".act_offset[%d]", 4, 1, "0x"},
                  {".base_offset_a"},
                  {".base_offset_b"},
                  {".wt_offset", 1, 1, "0x"},
                  {".odu_cfg.odu_cfg"},
                  {".odu_be_size"},
                  {".odu_be_cnt"},
                  {".se_size"},
                  {".te_dim0.te_dim0"},
                  {".te_dim1.te_dim1", 1, 1, " "},
                  {".pt_base"},
                  {".sp_base"},
                  {".base_ptr_a"},
                  {".base_ptr_b"},
                  {".base_adr[%d]", 4, 1, "0x"},
                  {".odu_cast[%d].odu_cast", 3},
                  {".mpe_cfg.mpe_cfg"},
                  {".mpe_bus_data_sel"},
                  {".elop_scale.elop_scale"},
                  {".ppe_cfg.ppe_cfg"},
                  {".ppe_bias"},
                  {".ppe_scale.ppe_scale"},
                  {".ppe_scale_ctrl.ppe_scale_ctrl"},
                  {".ppe_prelu.ppe_prelu"},
                  {".vpu2p0_rsvd_1"},
                  {".vpu2p0_rsvd_2"},
                  {".ppe_scale_hclamp"},
                  {".ppe_scale_lclamp"},
                  {".vpu2p0_rsvd_3"},
                  {".ppe_misc.ppe_misc"},
                  {".ppe_fp_bias"},
                  {".pppe_fp_scale"},
                  {".ppe_fp_prelu"},
                  {".ppe_fp_cfg.ppe_fp_cfg"}};
    // Needs a record with no padding and a size that is a multiple of 4; bit_cast doesn't compile
    // if the sizes differ.
    const auto words = std::bit_cast<std::array<uint32_t, sizeof(registers) / 4>>(registers);
    number(level, "sizeof(DPUInvariantRegisters)             : ", sizeof(registers));
    size_t next = 0;
    for (const auto &field : fields) {
        for (int i = 0; i < field.words; i++) {
            char label[64];
            // A label without %d ignores the extra argument, so all entries can take the same
            // path.
            std::snprintf(label, sizeof(label), field.label, i / field.words_per_entry);
            // Only single registers are padded to 42 characters. Array labels are written at their
            // own length, which is why .se_sp_addr carries its spaces in the table.
            file_.print(field.words > 1 ? "%*s%s: %s" : "%*s%-42s: %s", 4 * level, "", label, field.prefix);
            file_.print(field.prefix[0] == '0' ? "%x\n" : "%u\n", words[next++]);
        }
    }
}

// invariant_ and the fields of ActKernelRange that go through pointer hold 32 bits, so the upper
// eight digits of their 16 are zeros.
void image_printer_t::print(int level, const dpu_runtime::DPUVariant &variant) {
    const dpu_runtime::DPUVariantRegisters &registers = variant.registers_;
    number(level, "size of nn::dpu_runtime::DPUVariant: ", sizeof(variant));
    pointer(level, ".invariant_          : 0x", variant.invariant_);
    hex(level, ".invariant_index_          : ", variant.invariant_index_);
    title(level, ".registers_             : ");
    number(level + 1, ".workload_size0 : ", registers.workload_size0);
    number(level + 1, ".workload_size1 : ", registers.workload_size1);
    number(level + 1, ".workload_start0: ", registers.workload_start0);
    number(level + 1, ".workload_start1: ", registers.workload_start1);
    number(level + 1, ".weight_num     : ", registers.weight_num);
    number(level + 1, ".te_end0        : ", registers.te_end0);
    number(level + 1, ".te_end1        : ", registers.te_end1);
    number(level + 1, ".te_beg0        : ", registers.te_beg0);
    number(level + 1, ".te_beg1        : ", registers.te_beg1);
    hex(level, ".weight_table_offset_   : ", variant.weight_table_offset_);
    number(level, ".cluster_               : ", variant.cluster_);
    signed_number(level, ".wload_id_  : ", variant.wload_id_);
}

// ---- Activation kernels

void image_printer_t::print(int level, const ActKernelRange &range) {
    number(level, ".type      : ", range.type);
    pointer(level, ".kernel_entry  : ", range.kernel_entry);
    pointer(level, ".text_window_base: ", range.text_window_base);
    number(level, ".code_size: ", range.code_size);
    number(level, ".data_sec_size: ", range.data_sec_size);
    number(level, ".kernel_invo_count: ", range.kernel_invo_count);
}

// The barrier records are the same types as in a DPUInvariant, so they go through the same
// overloads.
void image_printer_t::print(int level, const ActKernelInvocation &invocation) {
    pointer(level, ".range_       : ", invocation.range_);
    pointer(level, ".kernel_args       : ", invocation.kernel_args);
    pointer(level, ".data_window_base       : ", invocation.data_window_base);
    pointer(level, ".perf_packet_out       : ", invocation.perf_packet_out);
    title(level, ".barriers_       : ");
    print(level + 1, invocation.barriers_);
    title(level, ".barriers_sched       : ");
    print(level + 1, invocation.barriers_sched);
    number(level, ".invo_index       : ", invocation.invo_index);
    number(level, ".invo_tile       : ", invocation.invo_tile);
    number(level, ".kernel_range_index       : ", invocation.kernel_range_index);
}

void image_printer_t::print(int level, const ActRuntimeConfig &runtime) {
    // The two addresses go through hex, so unlike those of the kernel ranges they have no leading
    // zeros.
    hex(level, ".runtime_entry : ", runtime.runtime_entry);
    hex(level, ".act_rt_window_base : ", runtime.act_rt_window_base);
    number(level, ".stack_size : ", runtime.stack_size);
    number(level, ".code_window_buffer_size : ", runtime.code_window_buffer_size);
    number(level, ".perf_metrics_mask : ", runtime.perf_metrics_mask);
    number(level, ".use_schedule_embedded_rt : ", runtime.use_schedule_embedded_rt);
    number(level, ".dpu_perf_mode : ", runtime.dpu_perf_mode);
    for (size_t i = 0; i < std::size(runtime.stack_frames); i++)
        file_.print(".stack_frames[%zu] : 0x%x\n", i, runtime.stack_frames[i]);
}

} // namespace

// The image is checked before the file is opened, so a refused image doesn't touch the file. A bad
// image and a file that can't be opened give the same error.
__bp_result_t dump_image(const char *file_name, const image_dump_context_t &context) {
    const auto image = checked_image_t::open(context.image, context.size);
    if (!image)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    text_file_t file(file_name);
    if (!file)
        return BP_RESULT_ERROR_INVALID_ARGUMENT;
    // The printer lasts only for this statement, so the references it holds stay valid throughout.
    image_printer_t(file, context, *image).print();
    // The print calls report nothing back, so the result of closing the file is the outcome of the
    // whole dump.
    return file.close();
}

} // namespace bp
