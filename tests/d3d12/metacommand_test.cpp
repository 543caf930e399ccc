// The metacommands, from the lists of their parameters to the records that the composer gets.
#include "platform/library.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/catalog.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/metacommand.h"
#include "Source/Umd/d3d12/DDI/Objects/metacommands/parameter_tables.h"
#include "Source/Umd/d3d12/exception.h"
#include "standins/metacommands/runtime/runtime.h"

#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <thread>

using namespace D3D12;
using standins::Runtime;

namespace {

constexpr int32_t notSupported = TORVEN::E_NOT_SUPPORTED, invalid = TORVEN::E_INVALIDARG;
const auto behindTheCatalog = static_cast<uint32_t>(metacommandKinds().size());

TEST(Parameters, DescribeTheWholeCreationStructure) {
    for (uint32_t index = 0; index < metacommandKinds().size(); ++index) {
        const ParameterTables *tables = parameterTables(index);
        // Command 16 has tables too, but they don't follow this rule, so it gets its own number
        // after the loop.
        if (!tables || index == 16)
            continue;
        // Command 19's tables describe four bytes fewer than the catalog, 1112 against 1116.
        // create(19, 1112) in RefusesWhatItCannotCreate depends on this.
        EXPECT_EQ(tables->creationSize, metacommandKinds()[index].creationSize - (index == 19 ? 4 : 0))
            << index;
    }
    EXPECT_EQ(parameterTables(16)->creationSize, 792u);
}

// The counts stand in the order of the stages: creation, initialization, execution. Command 2 has
// parameters for execution alone, and its 130 agree with the 1040-byte block, 8 bytes each, in
// PassesAGraphNodesBlockOn.
TEST(Parameters, AreListedForEachStage) {
    struct {
        uint32_t index, counts[3];
    } const expected[] = {{2, {0, 0, 130}},    {4, {96, 4, 5}},  {5, {96, 4, 5}},   {6, {69, 3, 4}},
                          {7, {127, 5, 6}},    {8, {127, 5, 6}}, {9, {153, 5, 6}},  {10, {136, 5, 6}},
                          {11, {72, 3, 4}},    {12, {79, 3, 4}}, {13, {78, 3, 4}},  {15, {98, 4, 5}},
                          {17, {67, 3, 4}},    {18, {67, 3, 4}}, {19, {141, 5, 6}}, {20, {160, 6, 7}},
                          {22, {331, 11, 12}}, {23, {127, 3, 6}}};
    for (const auto &row : expected)
        for (uint32_t stage = 0; stage < 3; ++stage) {
            uint32_t count = 99;
            const VpuGuid id = commandId(row.index);
            EXPECT_EQ(VpuEnumerateMetaCommandParameters(&id, stage, &count, nullptr), 0);
            EXPECT_EQ(count, row.counts[stage]) << row.index << " stage " << stage;
        }
}

// Asks twice, first without a list to learn the count and then with one of that size. The function
// returns a value, so it can use EXPECT but not ASSERT.
std::vector<VpuMetaCommandParameter> parameters(uint32_t index, uint32_t stage) {
    const VpuGuid id = commandId(index);
    uint32_t count = 0;
    EXPECT_EQ(VpuEnumerateMetaCommandParameters(&id, stage, &count, nullptr), 0);
    std::vector<VpuMetaCommandParameter> list(count);
    EXPECT_EQ(VpuEnumerateMetaCommandParameters(&id, stage, &count, list.data()), 0);
    return list;
}

TEST(Parameters, HaveTheirNamesAndKinds) {
    struct {
        uint32_t index, stage, record;
        const char16_t *name;
        uint32_t type, flags, state;
    } const expected[] = {
        {2, 2, 0, u"NodeID", 1, 1, 0},
        {2, 2, 129, u"SyncAfterNodeIDs[127]", 1, 1, 0},
        {4, 0, 3, u"ATensor.Size[0]", 1, 1, 0},
        {4, 0, 26, u"ATensor.Layout.MemoryTileCount", 1, 1, 0},
        {4, 0, 95, u"ExecutionFlags", 1, 1, 0},
        {6, 0, 63, u"Attributes.ScaleBias.Scale", 0, 1, 0},
        {6, 2, 1, u"OutputTensorResource", 4, 3, 8},
        {9, 0, 62, u"BiasTensor.IsNull", 1, 1, 0},
        {9, 0, 125, u"Attributes.Mode", 1, 1, 0},
        {19, 0, 32, u"ScaleTensor.DataType", 1, 1, 0},
        {19, 2, 3, u"OutputTensor", 4, 2, 0},
        {19, 2, 4, u"PersistentResource", 4, 1, 0},
        {22, 0, 30, u"InputTensor.ByteOffset", 1, 1, 0},
        {22, 2, 9, u"OutputTensor", 4, 3, 8},
        {23, 1, 2, u"TemporaryResource", 4, 1, 0},
    };
    for (const auto &row : expected) {
        const auto list = parameters(row.index, row.stage);
        ASSERT_LT(row.record, list.size());
        const VpuMetaCommandParameter &found = list[row.record];
        EXPECT_EQ(std::u16string_view(found.Name), row.name);
        EXPECT_EQ(std::tie(found.Type, found.Flags, found.RequiredResourceState),
                  std::tie(row.type, row.flags, row.state));
    }
}

TEST(Parameters, RefuseAWrongStageCountOrCommand) {
    VpuGuid id = commandId(4);
    // Command 4 has five parameters at stage 2, so a count of six is refused even though the list
    // has room for them all. Neither the count nor the list may change.
    uint32_t count = 6;
    VpuMetaCommandParameter untouched[6] = {};
    EXPECT_EQ(VpuEnumerateMetaCommandParameters(&id, 2, &count, untouched), invalid);
    EXPECT_EQ(VpuEnumerateMetaCommandParameters(&id, 3, &count, nullptr), invalid);
    EXPECT_EQ(count, 6u);
    EXPECT_FALSE(untouched[0].Name);
    // These have no list to give, whether or not they can be created: 14 and 36 are created in
    // Binding's rows, and 16 has tables but is refused all the same.
    for (uint32_t unlisted : {0u, 14u, 16u, 36u, behindTheCatalog}) {
        id = commandId(unlisted);
        EXPECT_EQ(VpuEnumerateMetaCommandParameters(&id, 0, &count, nullptr), notSupported) << unlisted;
    }
}

// One device with at most one metacommand at a time. The device is null until open is called, so
// that comes before create.
class Metacommand : public testing::Test {
protected:
    // The metacommand goes before its device. The plan cache and the allocations are set for a
    // generation rather than a device, so they are taken back separately, lest they reach into the
    // next test.
    ~Metacommand() override {
        destroy();
        VpuCloseDevice(device);
        VpuSetPlanCache(VPU_JRP, nullptr, nullptr, 0);
        for (uint64_t handle : registered)
            VpuUnregisterAllocation(VPU_JRP, handle);
    }

    void open(VpuGeneration generation = VPU_JRP) {
        const VpuDeviceCallbacks callbacks = runtime.callbacks();
        ASSERT_EQ(VpuOpenDevice(generation, &callbacks, &device), 0);
        VpuSetPlanCache(generation, Runtime::findPlan, Runtime::storePlan, 0);
    }

    int32_t create(uint32_t index) { return create(index, metacommandKinds()[index].creationSize); }
    // The new metacommand goes into the same handle, so the old one is destroyed first. A size of
    // zero passes null for the data, and a size over the 2648 bytes of creation would let the
    // driver read past its end.
    int32_t create(uint32_t index, uint64_t size) {
        destroy();
        const VpuGuid id = commandId(index);
        const void *data = size ? creation.data() : nullptr;
        const int32_t result = VpuCreateMetaCommand(device, &id, data, size, handle);
        exists = result == 0;
        return result;
    }

    void destroy() {
        if (std::exchange(exists, false))
            VpuDestroyMetaCommand(handle);
    }

    // Reads the driver's object where it lies in the handle, so it needs a create that succeeded.
    // The reference holds until the next create or destroy; copy the plan to compare it with a
    // later one.
    const std::vector<std::byte> &plan() { return reinterpret_cast<metacommand *>(handle)->plan; }

    // The handle is kept for the destructor. The returned copy can be changed and added again
    // under the same handle, as tests of Binding do to give an allocation another CPU base.
    VpuAllocation add(VpuAllocation allocation) {
        VpuRegisterAllocation(VPU_JRP, &allocation);
        registered.push_back(allocation.Handle);
        return allocation;
    }

    Runtime runtime;
    VpuDevice *device = nullptr;
    std::vector<std::byte> creation = std::vector<std::byte>(2648, std::byte{7});
    alignas(8) std::byte handle[VPU_METACOMMAND_SIZE];
    bool exists = false;
    std::vector<uint64_t> registered;
};

// The structure and the command's index both decide whether a plan is reused: the same pair is
// found in the cache, while another index or another last byte makes and stores a new plan. The
// stores therefore go 1, 1, 2, 3.
TEST_F(Metacommand, IsMadeOnceForEachCreationStructure) {
    open();
    ASSERT_EQ(create(4), 0);
    EXPECT_EQ(runtime.stores, 1);
    const auto made = plan();
    ASSERT_EQ(made.size(), sizeof(standins::PlanHeader) + 768);
    EXPECT_TRUE(std::equal(made.begin() + sizeof(standins::PlanHeader), made.end(), creation.begin()));

    ASSERT_EQ(create(4), 0); // a hit leaves the buffer at its first size
    EXPECT_EQ(runtime.stores, 1);
    ASSERT_EQ(plan().size(), 4096u);
    EXPECT_TRUE(std::equal(made.begin(), made.end(), plan().begin()));

    ASSERT_EQ(create(5), 0); // the same structure for another command
    constexpr size_t id = offsetof(standins::PlanHeader, id);
    EXPECT_NE(std::memcmp(&made[id], &plan()[id], 8), 0);
    creation[767] = std::byte{8};
    ASSERT_EQ(create(4), 0);
    EXPECT_EQ(runtime.stores, 3);
}

// A key is the index in 4 bytes, the structure and an 8-byte hash, packed: 4 + 768 + 8 = 780 for
// command 4 and 4 + 1116 + 8 = 1128 for command 19. A graph node's key has 16 bytes, with the
// index filling the first 8.
TEST_F(Metacommand, KeyHoldsIndexStructureAndHashWithoutGaps) {
    open();
    for (uint32_t index : {2u, 4u, 19u})
        ASSERT_EQ(create(index), 0);
    ASSERT_EQ(create(2, 8), 0); // a graph node has no structure, whatever is passed
    EXPECT_EQ(runtime.cache.size(), 3u);
    std::map<size_t, Runtime::Bytes> keys;
    for (const auto &[key, value] : runtime.cache)
        keys[key.size()] = key;
    ASSERT_TRUE(keys.contains(16) && keys.contains(780) && keys.contains(1128));
    auto word = [](const Runtime::Bytes &key, size_t at) {
        uint64_t value;
        std::memcpy(&value, key.data() + at, 8);
        return value;
    };
    EXPECT_EQ(word(keys[16], 0), 2u);
    EXPECT_EQ(word(keys[16], 8), 11907675004413066317u);
    // Read as little-endian, the low half is the index 4 and the high half is the first four
    // sevens of the structure, with no padding between them. The hash then starts at 4 + 768 =
    // 772. Its value is fixed here, so a change to the hashing fails the test.
    EXPECT_EQ(word(keys[780], 0), 0x0707070700000004u);
    EXPECT_EQ(word(keys[780], 772), 3566525555766138918u);
}

TEST_F(Metacommand, TakesPlansOfAnySizeFromTheCache) {
    open();
    // The first search offers 4096 bytes. A plan of 100 or 4096 bytes fits and leaves the buffer
    // at 4096, while one of 10000 needs a second search with a larger buffer.
    for (auto [size, finds] : {std::pair{100u, 1}, {4096u, 1}, {10000u, 2}}) {
        runtime.cache.clear();
        ASSERT_EQ(create(4), 0);
        const Runtime::Bytes value(size, std::byte{0xAB});
        runtime.cache.begin()->second = value;
        runtime.finds = 0;
        ASSERT_EQ(create(4), 0);
        EXPECT_EQ(runtime.finds, finds);
        EXPECT_EQ(plan().size(), std::max(size, 4096u));
        EXPECT_TRUE(std::equal(value.begin(), value.end(), plan().begin()));
    }
}

TEST_F(Metacommand, IsMadeAnewWhenTheSearchFails) {
    open();
    // Being told that there is more data leads to one more search, and if that gets the same
    // answer the plan is made anew. E_FAIL isn't tried again.
    for (auto [answer, finds] : {std::pair{TORVEN::E_FAIL, 1}, {TORVEN::DXGI_ERROR_MORE_DATA, 2}}) {
        runtime.findAnswer = answer;
        runtime.finds = runtime.stores = 0;
        ASSERT_EQ(create(4), 0);
        EXPECT_EQ(runtime.finds, finds);
        EXPECT_EQ(runtime.stores, 1);
        EXPECT_EQ(plan().size(), sizeof(standins::PlanHeader) + 768);
    }
    runtime.findAnswer = 0;
    runtime.cache.begin()->second.clear(); // no bytes are no plan
    ASSERT_EQ(create(4), 0);
    EXPECT_EQ(plan().size(), sizeof(standins::PlanHeader) + 768);
}

TEST_F(Metacommand, WithoutAPlanStoresAndComposesNothing) {
    open();
    ASSERT_EQ(create(14), 0); // a cast between equal types
    EXPECT_TRUE(plan().empty());
    EXPECT_EQ(runtime.stores, 0);
    standins::CommandList list(device);
    // Command 14 reads records 0 to 3, so four of them pass the check of the block's size and the
    // missing plan alone is why nothing is composed.
    const uint64_t block[4] = {};
    EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), 0);
    EXPECT_TRUE(list.composer.executions.empty());
}

TEST_F(Metacommand, CachesOnlyWhenAllowed) {
    open();
    // The variable switches caching off when it is empty as well as when it is 0. It is removed
    // before the next cases, so that they test the cache's own settings.
    for (const char *off : {"", "0"}) {
        setenv("VPU_DYNAMIC_CACHING", off, 1);
        ASSERT_EQ(create(4), 0);
    }
    unsetenv("VPU_DYNAMIC_CACHING");
    VpuSetPlanCache(VPU_JRP, Runtime::findPlan, Runtime::storePlan, 1);
    ASSERT_EQ(create(4), 0);
    VpuSetPlanCache(VPU_JRP, nullptr, nullptr, 0);
    ASSERT_EQ(create(4), 0);
    EXPECT_EQ(runtime.finds + runtime.stores, 0);
    EXPECT_FALSE(plan().empty());
}

TEST_F(Metacommand, RefusesWhatItCannotCreate) {
    open();
    EXPECT_EQ(create(4, 767), invalid);
    EXPECT_EQ(create(19, 1112), 0); // the listed parameters are enough
    EXPECT_EQ(create(19, 1111), invalid);
    EXPECT_EQ(create(16), notSupported);
    runtime.stores = 0;
    std::fill(creation.begin(), creation.end(), std::byte{0xFF});
    EXPECT_EQ(create(4), TORVEN::E_FAIL); // the compiler knows no such type
    // It can tell a plan's size, and then fail to make it.
    const auto createPlan =
        std::exchange(device->library.createPlan,
                      [](uint32_t, uint64_t, const void *, uint32_t, void *plan, uint64_t *size) -> uint32_t {
                          *size = 16;
                          // Answers zero, a success, while plan is null and only the size is
                          // asked, and one when the plan itself is wanted.
                          return plan != nullptr;
                      });
    EXPECT_EQ(create(4), TORVEN::E_FAIL);
    device->library.createPlan = createPlan;
    EXPECT_EQ(runtime.stores, 0);

    const VpuDeviceCallbacks callbacks = runtime.callbacks();
    for (VpuGeneration generation : {VPU_HDW, VPU_QMX}) {
        VpuDevice *withoutCompiler;
        ASSERT_EQ(VpuOpenDevice(generation, &callbacks, &withoutCompiler), 0);
        VpuSetPlanCache(generation, Runtime::findPlan, Runtime::storePlan, 0);
        // create works on the fixture's device, so the one without a compiler takes its place for
        // a moment. It is swapped back before closing, or the destructor would close a device that
        // is already gone.
        std::swap(device, withoutCompiler);
        EXPECT_EQ(create(4), notSupported);
        std::swap(device, withoutCompiler);
        VpuSetPlanCache(generation, nullptr, nullptr, 0);
        VpuCloseDevice(withoutCompiler);
    }
}

TEST_F(Metacommand, NamesTheClassInItsExceptions) {
    open();
    try {
        // The constructor is called directly, since the exported functions answer with a result
        // and the exception's text would be lost.
        metacommand(*device, 34);
        ADD_FAILURE();
    } catch (const TORVEN::Exception &failure) {
        EXPECT_EQ(failure.result(), notSupported);
        EXPECT_STREQ(failure.what(),
                     "    File: Source/Umd/d3d12/DDI/Objects/metacommands/D3D12MetaCommandConvolution1\n"
                     "    Function: D3D12::metacommand_convolution1<struct D3D12::JRP::AdapterTraits>::"
                     "metacommand_convolution1\n    Line: 59\n    Error: E_NOT_SUPPORTED\n");
    }
    try {
        D3D12::reinterpret(device->generation, nullptr);
        ADD_FAILURE();
    } catch (const TORVEN::Exception &failure) {
        EXPECT_EQ(failure.result(), invalid);
        EXPECT_NE(std::string(failure.what())
                      .find("D3D12::DdiObject<struct D3D12::JRP::AdapterTraits,struct "
                            "D3D12::metacommand<struct "
                            "D3D12::JRP::AdapterTraits>,struct D3D12DDI_HMETACOMMAND_0052>::Reinterpret"),
                  std::string::npos);
    }
}

// One heap whose descriptor n describes the 0x100 bytes at n * 0x100 of one buffer.
class Binding : public Metacommand {
protected:
    static constexpr uint64_t heapGpu = 0x10000, bufferGpu = 0x4000000;

    void SetUp() override {
        open();
        heap = runtime.allocate(heapGpu, 13 * 64);
        // With a CPU base the driver can find a descriptor without mapping the heap.
        // ReleasesItsMappingsWhenSomethingFails sets it to zero to force the mapping.
        heap.CpuBase = reinterpret_cast<uint64_t>(runtime.memory(heapGpu));
        add(heap);
        add(runtime.allocate(bufferGpu, 13 * 0x100));
        for (uint64_t n = 0; n < 13; ++n) {
            // A descriptor begins with the GPU address and the size of its view. Record n of the
            // block then holds the descriptor's own GPU address: for n = 3 that is 0x100C0, and
            // the view there starts at 0x4000300.
            const uint64_t view[2] = {bufferGpu + n * 0x100, 0x100};
            std::memcpy(runtime.memory(heapGpu) + 64 * n, view, sizeof view);
            block[n] = heapGpu + 64 * n;
        }
    }

    uint64_t descriptor(uint64_t record) { return heap.CpuBase + 64 * record; }
    metacommand_bindings::resource_slot slot(uint64_t record) {
        return {reinterpret_cast<uint64_t>(runtime.memory(bufferGpu)) + record * 0x100,
                bufferGpu + record * 0x100, 0x100};
    }

    VpuAllocation heap;
    uint64_t block[13];
};

// The numbers are places in the block. A slot takes the record of its own number, and temporary is
// the highest record that an execution reads, which gives the smallest block.
struct ExpectedBinding {
    uint32_t index, creationSize;
    std::vector<uint64_t> inputs, outputs;
    uint64_t persistent, temporary;
    std::vector<uint64_t> slots;
};

TEST_F(Binding, GivesTheComposerEachLayoutsRecords) {
    // In the first row, command 4 executes with inputs 0 and 1, output 2, persistent 3 and
    // temporary 4, so its block needs 5 * 8 = 40 bytes. Its initialization reads up to record 2
    // and needs 24.
    const ExpectedBinding expected[] = {
        {4, 768, {0, 1}, {2}, 3, 4, {1, 2}},
        {5, 768, {0, 1}, {2}, 3, 4, {1, 2}},
        {6, 540, {0, 2}, {1}, 2, 3, {1}},
        {7, 1016, {0}, {3}, 4, 5, {1, 2, 3}},
        {8, 1016, {0}, {3}, 4, 5, {1, 2, 3}},
        {9, 1216, {0}, {3}, 4, 5, {1, 2, 3}},
        {10, 1072, {0, 1}, {3}, 4, 5, {1, 2, 3}},
        {11, 576, {0}, {1}, 2, 3, {1}},
        {12, 632, {0}, {1}, 2, 3, {1}},
        {13, 624, {0}, {1}, 2, 3, {1}},
        {14, 520, {0}, {1}, 2, 3, {}},
        {15, 784, {0, 3}, {2}, 3, 4, {1, 2}},
        {17, 536, {0}, {1}, 2, 3, {}},
        {18, 536, {0}, {1}, 2, 3, {}},
        {19, 1112, {0}, {3}, 4, 5, {0, 1, 2, 3, 4}},
        {20, 1280, {0, 2}, {4}, 5, 6, {1, 2, 3, 4}},
        {21, 2280, {0}, {8}, 9, 10, {1, 2, 3, 4, 5, 6, 7, 8}},
        {22, 2648, {0}, {9}, 10, 11, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
        {23, 1016, {0}, {1, 2, 3}, 4, 5, {}},
        {24, 2280, {0, 3}, {8}, 9, 10, {1, 2, 4, 5, 6, 7, 8}},
        {25, 604, {0}, {1}, 2, 3, {}},
        {26, 520, {0}, {1}, 2, 3, {}},
        {27, 568, {0}, {1}, 2, 3, {}},
        {28, 520, {0}, {1}, 2, 3, {}},
        {29, 520, {0}, {1}, 2, 3, {}},
        {30, 2280, {0, 3}, {8}, 9, 10, {1, 2, 4, 5}},
        {31, 1640, {0}, {5}, 6, 7, {1, 2, 3, 4, 6}},
        {32, 520, {0}, {1}, 2, 3, {1}},
        {33, 2288, {0, 3}, {8}, 9, 10, {1, 2, 4, 5, 6, 7, 8}},
        {36, 1528, {0, 2}, {5}, 6, 7, {0, 1, 2, 3, 4, 5, 6}},
    };
    creation[248] = std::byte{8}; // another type of tensor, so that the cast needs a plan
    for (const ExpectedBinding &row : expected) {
        SCOPED_TRACE(row.index);
        EXPECT_EQ(create(row.index, row.creationSize - 1), invalid);
        ASSERT_EQ(create(row.index, row.creationSize), 0);
        standins::CommandList list(device);
        // A block that ends with the last record read is enough, and one byte less isn't.
        const uint64_t size = 8 * (row.temporary + 1);
        EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, block, size - 1), invalid);
        ASSERT_EQ(VpuExecuteMetaCommand(&list, handle, block, size), 0);
        ASSERT_EQ(list.composer.executions.size(), 1u);
        const standins::Execution &execution = list.composer.executions[0];
        auto addresses = [&](std::vector<uint64_t> records) {
            for (uint64_t &record : records)
                record = descriptor(record);
            return records;
        };
        EXPECT_EQ(execution.inputs, addresses(row.inputs));
        EXPECT_EQ(execution.outputs, addresses(row.outputs));
        EXPECT_EQ(execution.persistent, descriptor(row.persistent));
        EXPECT_EQ(execution.temporary, descriptor(row.temporary));

        // With no slots to fill, an initialization succeeds even without a block and composes
        // nothing.
        if (row.slots.empty()) {
            EXPECT_EQ(VpuInitializeMetaCommand(&list, handle, nullptr, 0), 0);
            EXPECT_TRUE(list.composer.initializations.empty());
            continue;
        }
        // The slots are in rising order, so the last one decides the size. It can be less than an
        // execution needs: 56 bytes against 64 for command 31.
        const uint64_t initializationSize = 8 * (row.slots.back() + 1);
        EXPECT_EQ(VpuInitializeMetaCommand(&list, handle, block, initializationSize - 1), invalid);
        ASSERT_EQ(VpuInitializeMetaCommand(&list, handle, block, initializationSize), 0);
        ASSERT_EQ(list.composer.initializations.size(), 1u);
        metacommand_bindings::initialize_record record{};
        for (uint64_t number : row.slots)
            record.slots[number] = slot(number);
        // The whole record is compared, so slots that the row doesn't name must be zero.
        EXPECT_EQ(std::memcmp(&record, &list.composer.initializations[0].record, sizeof record), 0);
        // The execution opened the buffer and the initialization goes on in it.
        EXPECT_EQ(list.buffers, 1);
    }
    EXPECT_EQ(runtime.openMappings, 0);
}

TEST_F(Binding, PassesAGraphNodesBlockOn) {
    for (auto [index, size] : {std::pair{2u, 1040u}, {3u, 8u}}) {
        ASSERT_EQ(create(index), 0);
        const std::vector<uint8_t> given(size, 0x5A);
        standins::CommandList list(device);
        EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, given.data(), size - 1), invalid);
        ASSERT_EQ(VpuExecuteMetaCommand(&list, handle, given.data(), size), 0);
        EXPECT_EQ(list.composer.executions.at(0).block, given);
    }
}

TEST_F(Binding, GivesZerosForWhatCannotBeRead) {
    ASSERT_EQ(create(19), 0);
    standins::CommandList list(device);
    // Slot 2 keeps the GPU address and the whole 64-bit size of this view, but no registered
    // allocation holds the address, so its CPU address stays zero.
    const uint64_t unknownMemory[2] = {0x7777000, 0x5'0000'0040}; // more than 4 GiB
    std::memcpy(runtime.memory(heapGpu) + 64 * 2, unknownMemory, 16);
    VpuAllocation unmapped = add(runtime.allocate(0x20000, 64, VPU_ALLOCATION_UNMAPPED));
    block[0] = unmapped.GpuBase;
    std::memcpy(runtime.memory(0x20000), unknownMemory, 16);
    block[1] = 3;             // in no heap, and a small number is no CPU address
    block[3] = descriptor(3); // a CPU address is taken as it is
    block[4] = 0;
    // Only 16 of the descriptor's 64 bytes are left in the heap. Command 19 has no slot 5, so this
    // shows in the execution at the end, where record 5 is the temporary.
    block[5] = heapGpu + 13 * 64 - 16; // the heap ends before the descriptor does
    ASSERT_EQ(VpuInitializeMetaCommand(&list, handle, block, sizeof block), 0);
    metacommand_bindings::initialize_record record{};
    record.slots[2] = {0, 0x7777000, 0x5'0000'0040};
    record.slots[3] = slot(3);
    EXPECT_EQ(std::memcmp(&record, &list.composer.initializations.at(0).record, sizeof record), 0);

    // With a CPU address too, the device's own memory isn't read and an unmapped heap binds no descriptor.
    const uint64_t cpuBase = slot(0).cpuAddress;
    add({0x7777000, 0x7777000, cpuBase, 0x40, VPU_ALLOCATION_DEVICE_ONLY});
    ASSERT_EQ(VpuInitializeMetaCommand(&list, handle, block, sizeof block), 0);
    EXPECT_EQ(std::memcmp(&record, &list.composer.initializations.at(1).record, sizeof record), 0);
    unmapped.CpuBase = cpuBase;
    add(unmapped);
    ASSERT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), 0);
    const standins::Execution &execution = list.composer.executions.at(0);
    EXPECT_EQ(execution.inputs, std::vector<uint64_t>{0});
    EXPECT_EQ(execution.outputs, std::vector<uint64_t>{descriptor(3)});
    EXPECT_EQ(execution.persistent | execution.temporary, 0u);
}

TEST_F(Binding, ReleasesItsMappingsWhenSomethingFails) {
    ASSERT_EQ(create(4), 0);
    standins::CommandList list(device);
    list.composer.answer = 1;
    EXPECT_EQ(VpuInitializeMetaCommand(&list, handle, block, sizeof block), TORVEN::E_FAIL);
    EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), TORVEN::E_FAIL);
    list.composer.answer = 0x0C000006; // nothing to initialise
    EXPECT_EQ(VpuInitializeMetaCommand(&list, handle, block, sizeof block), 0);

    list.composer.initializations.clear();
    heap.CpuBase = 0;
    add(heap);
    // Two views, and the heap is mapped for each.
    for (int locks : {0, 1, 2, 3, 4}) {
        // Command 4 fills slots 1 and 2, and each takes one lock for the heap and one for the
        // buffer, four in all. With fewer the call fails partway, and the mappings made until then
        // must be gone when it returns.
        runtime.locksLeft = locks;
        EXPECT_EQ(VpuInitializeMetaCommand(&list, handle, block, sizeof block),
                  locks < 4 ? Runtime::lockFailure : 0);
        EXPECT_EQ(runtime.openMappings, 0);
    }
    EXPECT_EQ(list.composer.initializations.size(), 1u);
}

TEST_F(Binding, RecordsNothingWithoutItsObjects) {
    ASSERT_EQ(create(4), 0);
    standins::CommandList list(device);
    EXPECT_EQ(VpuExecuteMetaCommand(nullptr, handle, block, sizeof block), invalid);
    EXPECT_EQ(VpuExecuteMetaCommand(&list, nullptr, block, sizeof block), invalid);
    EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, nullptr, sizeof block), invalid);
    // Points the driver's object at an entry that doesn't exist. The index is set back to 4 below,
    // so that the later cases fail for their own reasons.
    uint32_t &index = reinterpret_cast<metacommand *>(handle)->catalogIndex;
    index = behindTheCatalog;
    EXPECT_EQ(VpuInitializeMetaCommand(&list, handle, block, sizeof block), notSupported);
    EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), notSupported);
    index = 4;
    list.openAnswer = -6;
    EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), -6);
    list.OpenBuffer = nullptr;
    EXPECT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), invalid);
    EXPECT_TRUE(list.composer.executions.empty());
}

TEST_F(Binding, RecordsInABufferOfTheRightEngine) {
    ASSERT_EQ(create(4), 0);
    standins::CommandList list(device);
    struct {
        uint32_t hasBuffer, mask;
        int opened;
    } const cases[] = {{0, 0, 1}, {1, 0, 0}, {1, 2, 1}, {1, 6, 0}};
    // An execution needs the 4 in the mask. An open buffer is used if its mask is 0 or includes 4,
    // as 6 does, while a mask of 2 or no buffer at all opens a new one.
    for (const auto &row : cases) {
        list.HasBuffer = row.hasBuffer;
        list.EngineMask = row.mask;
        list.buffers = 0;
        ASSERT_EQ(VpuExecuteMetaCommand(&list, handle, block, sizeof block), 0);
        EXPECT_EQ(list.buffers, row.opened);
        EXPECT_TRUE(list.EngineMask & 4);
    }

    // Initialisation needs a buffer of any engine, and opens it for a command without a plan too.
    standins::CommandList fresh(device);
    reinterpret_cast<metacommand *>(handle)->plan.clear();
    EXPECT_EQ(VpuInitializeMetaCommand(&fresh, handle, block, sizeof block), 0);
    EXPECT_EQ(fresh.buffers, 1);
    EXPECT_TRUE(fresh.composer.initializations.empty());
}

TEST(Allocations, AreFoundWhereTheyOverlap) {
    AllocationRegistry registry;
    auto at = [&](uint64_t address) {
        const auto place = registry.findByGpuAddress(address);
        return place ? place->allocation.Handle : 0;
    };
    // Allocation 1 spans 0x1000 to 0x1FFF, and the two others lie within it. An address goes to
    // the narrower one that holds it, and otherwise to 1: 0x14FF is the last byte of 3, 0x1500 the
    // first behind it.
    registry.add({1, 0x1000, 0, 0x1000, 2});
    registry.add({2, 0x1000, 0, 0x100, 2});
    registry.add({3, 0x1400, 0, 0x100, 2});
    EXPECT_EQ(at(0x1050), 2u);
    EXPECT_EQ(at(0x14FF), 3u);
    EXPECT_EQ(at(0x1500), 1u);
    EXPECT_EQ(at(0x2000), 0u);
    registry.remove(2);
    EXPECT_EQ(at(0x1050), 1u);
}

TEST(Allocations, AreFoundWhileTheyAreRegisteredAgain) {
    AllocationRegistry registry;
    const VpuAllocation heap{1, 0x1000, 0, 0x1000, 2};
    registry.add(heap);
    std::atomic<bool> done = false;
    std::thread writer([&] {
        for (uint64_t other = 0; other < 5000; ++other) {
            // Registering the same handle again must replace it in one step. If it were removed
            // and then added, the reader could look in between and miss it.
            registry.add(heap);
            // The handles 2 to 51 come round again at new addresses, so other entries keep moving,
            // none of them over 0x1800.
            registry.add({2 + other % 50, 0x10000 + other, 0, 1, 2});
        }
        done = true;
    });
    int missed = 0;
    while (!done)
        missed += !registry.findByGpuAddress(0x1800);
    writer.join();
    EXPECT_EQ(missed, 0);
}

// A host's own statics may go after the driver's.
TEST(Allocations, AreUnregisteredWhileTheProgramEnds) {
    // Static objects are destroyed in reverse order of construction. Host is made before this
    // function calls the driver, so its destructor unregisters after any static that the call
    // creates is already gone.
    auto run = [] {
        static struct Host {
            ~Host() { VpuUnregisterAllocation(VPU_JRP, 1); }
        } host;
        const VpuAllocation heap{1, 0x1000, 0, 0x1000, 2};
        // The result of the registration becomes the exit code, so 0 says that it worked and that
        // the program also ended without a crash.
        std::exit(VpuRegisterAllocation(VPU_JRP, &heap));
    };
    // The death test runs this in a child process, so the exit doesn't end the other tests.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(Driver, IsLoadedAgain) {
    Runtime runtime;
    const VpuDeviceCallbacks callbacks = runtime.callbacks();
    const VpuGuid id = commandId(4);
    const std::byte creation[768] = {};
    alignas(8) std::byte handle[VPU_METACOMMAND_SIZE];
    // Two rounds, so that whatever the first load leaves behind meets the second. The metacommand
    // and the device are gone before driver leaves its scope, as their code lies in the library.
    for (int load = 0; load < 2; ++load) {
        platform::Library driver(platform::ownFolder() / "zqv12umd64.so");
        ASSERT_TRUE(driver) << driver.error();
        VpuDevice *device = nullptr;
        ASSERT_EQ(driver.entry<decltype(VpuOpenDevice)>("VpuOpenDevice")(VPU_JRP, &callbacks, &device), 0);
        EXPECT_EQ(driver.entry<decltype(VpuCreateMetaCommand)>("VpuCreateMetaCommand")(
                      device, &id, creation, sizeof creation, handle),
                  0);
        driver.entry<decltype(VpuDestroyMetaCommand)>("VpuDestroyMetaCommand")(handle);
        driver.entry<decltype(VpuCloseDevice)>("VpuCloseDevice")(device);
    }
}

TEST(Driver, IsLoadedByName) {
    platform::Library driver(platform::ownFolder() / "zqv12umd64.so");
    ASSERT_TRUE(driver) << driver.error();
    auto *enumerate = driver.entry<decltype(VpuEnumerateMetaCommands)>("VpuEnumerateMetaCommands");
    ASSERT_TRUE(enumerate);
    uint32_t count = 0;
    ASSERT_EQ(enumerate(&count, nullptr), 0);
    std::vector<VpuMetaCommand> commands(count);
    ASSERT_EQ(enumerate(&count, commands.data()), 0);
    auto command = commands.begin();
    // The driver lists the named kinds in the catalog's order. A kind without a name is passed
    // over here and must be missing from the list, or the next name would be compared with the
    // wrong entry.
    for (const MetacommandKind &kind : metacommandKinds())
        if (kind.name) {
            ASSERT_NE(command, commands.end());
            EXPECT_EQ(std::u16string_view(command++->Name), kind.name);
        }
    EXPECT_EQ(command, commands.end());
}

} // namespace
