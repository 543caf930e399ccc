// What verification lets through, above all of small blobs that ask for large amounts of work or memory.
#include "support.h"

#include <gtest/gtest.h>

#include "graph_file_generated.h"

namespace {

using namespace bp::schema;
using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

// The identifier goes into the buffer with the root. The bytes are copied out, so the blob
// outlives the builder.
Bytes finish(FlatBufferBuilder &builder, Offset<GraphFile> root) {
    builder.Finish(root, "BLOB");
    return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

// Makes a vector whose entries all refer to one table. An entry costs four bytes however large the
// table is, so a small blob can ask for a great deal of work, which the tests below rely on.
template <typename T>
auto repeated(FlatBufferBuilder &builder, Offset<T> table, size_t count) {
    return builder.CreateVector(std::vector<Offset<T>>(count, table));
}

TEST(Limits, NumbersMayLieAtAnyAddress) {
    Bytes blob = blobOf("{header: {f4: 1, f5: 1}}");
    const auto *header = reinterpret_cast<const flatbuffers::Table *>(GetGraphFile(blob.data())->header());
    // Raises the low byte of the field's entry in the vtable, so that the number is read from one
    // byte further on, at an address that does not suit its size. The header points into blob,
    // which turns the position of the entry into an index.
    blob[header->GetVTable() + GraphHeader::VT_F4 - blob.data()]++;
    EXPECT_EQ(Parser(blob, 0).created(), BP_RESULT_SUCCESS);
}

TEST(Limits, ListsHaveAGreatestLength) {
    // Joins copies of the item with commas. The first is written before the loop, so a count below
    // one still gives one item.
    const auto list = [](const std::string &item, int count) {
        std::string text = item;
        for (int i = 1; i < count; i++)
            text += "," + item;
        return text;
    };
    // For each list the greatest length is accepted and one more is refused, which pins the limit
    // from both sides. The text before and after the list has to close every bracket that it
    // opens.
    const struct {
        std::string start;
        std::string item;
        int longest;
        std::string end;
    } cases[] = {
        {"{header: {in_tensor_info: [{names: [", "'n'", 32, "]}]}}"},
        {"{header: {f21: {dimensions: [", "1", 15, "]}}}"},
        {"{header: {f21: {locale_index: [", "1", 64, "]}}}"},
        {"{task_lists: [{content: [{associated_barriers: {wait_barriers: [", "1", 0x7FFF, "]}}]}]}"},
        {"{task_lists: [{content: [{associated_barriers: {virtual_update_barriers: [", "1", 0x7FFF,
         "]}}]}]}"},
    };
    for (const auto &test : cases) {
        EXPECT_EQ(createResult(test.start + list(test.item, test.longest) + test.end, 0), BP_RESULT_SUCCESS);
        EXPECT_EQ(createResult(test.start + list(test.item, test.longest + 1) + test.end, 0),
                  BP_RESULT_ERROR_WRONG_INPUT_FORMAT)
            << test.start;
    }
}

TEST(Limits, NestingAndTables) {
    // Built from the inside out, because FlatBuffers needs a table to be finished before another
    // can refer to it. The first tensor has nothing inside, and a later one holds its predecessor.
    const auto nested = [](int depth) {
        FlatBufferBuilder builder;
        Offset<TensorReference> tensor;
        for (int i = 0; i < depth; i++) {
            TensorReferenceBuilder table(builder);
            if (i)
                table.add_f16(tensor);
            tensor = table.Finish();
        }
        GraphHeaderBuilder header(builder);
        header.add_f21(tensor);
        return Parser(finish(builder, CreateGraphFile(builder, header.Finish())), 0).created();
    };
    // Together with those two, 62 tensors make 64 levels, the greatest depth accepted.
    EXPECT_EQ(nested(62), BP_RESULT_SUCCESS); // in the root and the header
    EXPECT_EQ(nested(63), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);

    // The barrier exists once but is counted for each reference, and the root counts as well:
    // 999,999 references make a million tables, the most that is accepted.
    const auto tables = [](size_t count) {
        FlatBufferBuilder builder;
        const auto barriers = repeated(builder, CreateBarrier(builder), count);
        return Parser(finish(builder, CreateGraphFile(builder, 0, 0, barriers)), 0).created();
    };
    EXPECT_EQ(tables(999'999), BP_RESULT_SUCCESS);
    EXPECT_EQ(tables(1'000'000), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

using Tensors = flatbuffers::Vector<Offset<TensorReference>>;

// The header of a network with two slices.
Offset<GraphHeader> createHeader(FlatBufferBuilder &builder, Offset<Tensors> inputs = 0) {
    // One shared entry with the count 2 gives the network its two slices.
    const auto resources = CreateResources(builder, repeated(builder, CreateResourceEntry(builder, 6, 2), 1));
    // Both tables of metrics are five by five, with a single row shared by all five places.
    const auto floats = CreateFloatTable(
        builder, repeated(builder, CreateFloatRow(builder, builder.CreateVector(std::vector<float>(5))), 5));
    const auto ticks = CreateTickTable(
        builder,
        repeated(builder, CreateTickRow(builder, builder.CreateVector(std::vector<uint64_t>(5))), 5));
    const auto metrics = CreatePerformanceMetricsSpec(builder, 0, 0, 0, 0, floats, ticks);
    const auto none = builder.CreateVector(std::vector<Offset<TensorReference>>());
    // Strings, vectors and other tables have to be complete before this builder starts, since
    // FlatBuffers cannot nest them inside an open table.
    GraphHeaderBuilder header(builder);
    header.add_resources(resources);
    header.add_performance_metrics(metrics);
    // Without inputs the header gets an empty list, not an absent one.
    header.add_net_input(inputs.IsNull() ? none : inputs);
    header.add_net_output(none);
    return header.Finish();
}

// A list of `count` references to a list of as many: what they lead to has to be smaller than the blob.
TEST(Limits, SharedTasksAndTheirParts) {
    enum kind_t { tasks, variants, invocations, tensors };
    // Both levels have the same count, so ten means 100 visits and a hundred means 10,000, while
    // the blob grows by just four bytes for each reference. The large case thus exceeds the size
    // of its own blob.
    const auto result = [](kind_t kind, size_t count) {
        FlatBufferBuilder builder;
        Offset<Task> task;
        if (kind == tasks) {
            task = CreateTask(builder, 0, 0, 0, 0, SpecificTask::dma, CreateDMATaskSpec(builder).Union());
        } else if (kind == variants) {
            const auto dpu =
                CreateDPUTask(builder, 0, repeated(builder, CreateDPUVariantSpec(builder), count));
            task = CreateTask(builder, 0, 0, 0, 0, SpecificTask::dpu, dpu.Union());
        } else {
            const auto reference = CreateKernelDataReference(builder, 0, MemoryLocation::AbsoluteAddr);
            const auto barriers = CreateBarrierReference(builder);
            // The list of inputs stays empty unless tensors are what is being multiplied.
            const auto inputs =
                repeated(builder, TensorReferenceBuilder(builder).Finish(), kind == tensors ? count : 0);
            const auto invocation =
                CreateActKernelInvocationSpec(builder, barriers, reference, reference, 0, 0, inputs);
            const auto kernel = CreateActKernelTask(builder, CreateActKernelSpec(builder, 0, reference),
                                                    repeated(builder, invocation, count));
            task = CreateTask(builder, 0, 0, 0, 0, SpecificTask::act_kernel, kernel.Union());
        }
        // Two levels are multiplied in each case: lists by tasks, tasks by variants, tasks by
        // invocations, or invocations by tensors. For tensors a single task is enough, as the
        // invocations already supply the outer level.
        const auto list = CreateTaskList(builder, repeated(builder, task, kind == tensors ? 1 : count));
        const auto lists = repeated(builder, list, kind == tasks ? count : 1);
        return Parser(finish(builder, CreateGraphFile(builder, createHeader(builder), lists)),
                      BP_FLAG_JRP | BP_FLAG_RELAXED_KERNELS | BP_FLAG_DEFERRED_USER_BUFFERS)
            .created();
    };
    for (const kind_t kind : {tasks, variants, invocations, tensors}) {
        // Variants without settings are another mistake, which is found later.
        EXPECT_EQ(result(kind, 10), kind == variants ? BP_RESULT_ERROR_INTERNAL : BP_RESULT_SUCCESS) << kind;
        EXPECT_EQ(result(kind, 100), BP_RESULT_ERROR_WRONG_INPUT_FORMAT) << kind;
    }
}

TEST(Limits, SharedBarrierLists) {
    const auto result = [](size_t tasks) {
        FlatBufferBuilder builder;
        // The list takes 4 * 32,767 = 131,068 bytes and is stored once. Four tasks lead to 131,068
        // numbers, which the blob's size just covers, and five to 163,835, which it does not.
        const auto numbers = builder.CreateVector(std::vector<uint32_t>(0x7FFF));
        const auto barriers = CreateBarrierReference(builder, numbers);
        const auto dma = CreateDMATaskSpec(builder);
        const auto task = CreateTask(builder, 0, 0, 0, barriers, SpecificTask::dma, dma.Union());
        const auto list = CreateTaskList(builder, repeated(builder, task, tasks));
        const auto lists = repeated(builder, list, 1);
        return Parser(finish(builder, CreateGraphFile(builder, createHeader(builder), lists)),
                      BP_FLAG_JRP | BP_FLAG_NO_BARRIER_WALK)
            .created();
    };
    EXPECT_EQ(result(4), BP_RESULT_SUCCESS); // a number takes four bytes of the blob
    EXPECT_EQ(result(5), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

TEST(Limits, SharedKernelData) {
    // The 100,000 bytes are stored once, however many sections refer to them. Two sections are
    // fine as long as the data stays where it is, but copying would need 200,000 bytes from a blob
    // of little more than half that.
    const auto result = [](size_t sections, uint64_t flags) {
        FlatBufferBuilder builder;
        const auto bytes = builder.CreateVector(std::vector<uint8_t>(100'000));
        KernelDataBuilder section(builder);
        section.add_length(100'000);
        section.add_data(bytes);
        const auto data = repeated(builder, section.Finish(), sections);
        return Parser(finish(builder, CreateGraphFile(builder, createHeader(builder), 0, 0, 0, data)),
                      BP_FLAG_JRP | flags)
            .created();
    };
    EXPECT_EQ(result(2, 0), BP_RESULT_SUCCESS);
    EXPECT_EQ(result(2, BP_FLAG_COPY_KERNEL_DATA), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
    EXPECT_EQ(result(1, BP_FLAG_COPY_KERNEL_DATA), BP_RESULT_SUCCESS);
    // 30,000 * 100,000 is 3,000,000,000 bytes, which is refused even without copying.
    EXPECT_EQ(result(30'000, 0), BP_RESULT_ERROR_WRONG_INPUT_FORMAT); // more than 2 GiB
}

// Each invocation has a place for every input in the same arguments.
TEST(Limits, SharedKernelArguments) {
    const auto result = [](size_t invocations) {
        FlatBufferBuilder builder;
        constexpr uint32_t inputs = 10'000;
        // At 36 bytes for an input the arguments take 360,000 bytes, and the references to the
        // inputs another 40,000. That is nearly the whole blob, and it sets the limit on the
        // places.
        constexpr uint32_t argumentsSize = 36 * inputs;
        const auto bytes = builder.CreateVector(std::vector<uint8_t>(argumentsSize));
        KernelDataBuilder section(builder);
        section.add_length(argumentsSize);
        section.add_data(bytes);
        const auto data = repeated(builder, section.Finish(), 1);
        const auto reference = CreateKernelDataReference(builder, 0, MemoryLocation::GFEmbeddedKernel);
        const auto barriers = CreateBarrierReference(builder);
        const auto invocation = CreateActKernelInvocationSpec(builder, barriers, reference, reference);
        const auto kernel = CreateActKernelTask(builder, CreateActKernelSpec(builder, 0, reference),
                                                repeated(builder, invocation, invocations));
        const auto task = CreateTask(builder, 0, 0, 0, 0, SpecificTask::act_kernel, kernel.Union());
        const auto lists = repeated(builder, CreateTaskList(builder, repeated(builder, task, 1)), 1);
        // One dimension goes with two strides, since the first stride is the size of the element.
        const std::vector<uint32_t> one{1};
        const std::vector<float> stride{1, 1};
        const auto index = builder.CreateVector(one);
        const auto dimensions = builder.CreateVector(one);
        const auto strides = builder.CreateVector(stride);
        TensorReferenceBuilder tensor(builder);
        tensor.add_locale_index(index);
        tensor.add_dimensions(dimensions);
        tensor.add_strides(strides);
        const auto tensors = repeated(builder, tensor.Finish(), inputs);
        const auto header = createHeader(builder, tensors);
        const Parser parser(finish(builder, CreateGraphFile(builder, header, lists, 0, 0, data)),
                            BP_FLAG_JRP | BP_FLAG_RELAXED_KERNELS);
        // The limit does not show at creation: the places are counted when the image is filled, so
        // both steps are checked separately.
        EXPECT_EQ(parser.created(), BP_RESULT_SUCCESS);
        Buffer image(parser.size(BP_BUFFER_INFERENCE));
        return parser.fill(BP_BUFFER_INFERENCE, nullptr, image);
    };
    EXPECT_EQ(result(40), BP_RESULT_SUCCESS); // 400,000 places in a blob of 402 kB
    // One more invocation makes 410,000 places, above the size of the blob.
    EXPECT_EQ(result(41), BP_RESULT_ERROR_WRONG_INPUT_FORMAT);
}

// A descriptor has 8,756 bytes, the reference to its tensor four.
TEST(Limits, DescriptorsAreBuiltWhenTheyAreAskedFor) {
    FlatBufferBuilder builder;
    const auto name = builder.CreateString("shared");
    TensorReferenceBuilder tensor(builder);
    tensor.add_name(name);
    // Descriptors for all 900,000 inputs would take about 7.9 GB, against some 3.6 MB for the
    // blob, so building them during creation would exhaust memory.
    const auto tensors = repeated(builder, tensor.Finish(), 900'000);
    GraphHeaderBuilder header(builder);
    header.add_net_input(tensors);
    const Parser parser(finish(builder, CreateGraphFile(builder, header.Finish())), 0);
    ASSERT_EQ(parser.created(), BP_RESULT_SUCCESS);
    bp_tensor_desc_t desc;
    // The last index shows that the whole list can be reached, with one descriptor written into
    // the caller's structure.
    ASSERT_EQ(bpParserGetInputTensorDesc(parser.get(), 899'999, &desc), BP_RESULT_SUCCESS);
    EXPECT_STREQ(desc.name, "shared");
}

} // namespace
