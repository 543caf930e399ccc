// What is read of a shader from the metadata of its module.

#include "dxil_frontend/dxil/DxilMetadata.h"
#include "standins/dxil/program.h"

#include <gtest/gtest.h>

#include <llvm/IR/LLVMContext.h>

namespace {

// Parses a module whose named metadata hold a shader model, a version and two entry points, lets
// one reader for each fill plain records, and compares their fields with the numbers in the text.
// Most operands are found by their place in a node and the rest by a tag in front of them, so a
// change in the text moves what the checks below must expect.
TEST(Metadata, EveryRecordOfAShader) {
    llvm::LLVMContext context;
    const auto module = dxil::parseShader(R"(
define void @main() {
  ret void
}
declare void @patch()
!dx.shaderModel = !{!0}
!dx.version = !{!1}
!dx.entryPoints = !{!2, !3}
!0 = !{!"cs", i32 6, i32 2}
!1 = !{i32 1, i32 3}
!2 = !{null, !"empty"}
!3 = !{void ()* @main, !"main", !{!{!4, null}, null, null}, !{!{null, !5}, !{!6}, !{!7}, !{!8}}, !9}
!4 = !{i32 1, !"POSITION", i8 9, i8 3, !{i32 0, i32 2}, i8 2, i32 2, i8 4, i32 1, i8 3, !{i32 3, i32 15}}
!5 = !{i32 1, i8* undef, !"t", i32 2, i32 4, i32 -1, i32 12, i32 1, !{i32 3, i32 77, i32 0, i32 265, i32 1, i32 16, i32 1}}
!6 = !{i32 0, i8* undef, !"u", i32 0, i32 1, i32 1, i32 11, i1 true, i1 false, i1 true, null}
!7 = !{i32 0, i8* undef, !"b", i32 0, i32 0, i32 1, i32 256, null}
!8 = !{i32 0, i8* undef, !"s", i32 0, i32 0, i32 1, i32 1, null}
!9 = !{i32 0, i64 4294967312, i32 99, i32 1, i32 4, !{i32 8, i32 4, i32 1}, i32 3, !{void ()* @patch, i32 1, i32 2, i32 3, i32 4, i32 5, float 6.5}, i32 1, null}
)",
                                          "shader", context);
    ShaderModel model;
    DxilVersion version;
    // Five stale records go in and two must come out, so the reader has to replace what the vector
    // held.
    std::vector<EntryPointRecord> entries(5);
    ReadShaderModel(*module, model);
    ReadDxilVersion(*module, version);
    ReadEntryPoints(*module, entries);
    EXPECT_EQ(model.kind.str() + std::to_string(model.major) + std::to_string(model.minor), "cs62");
    EXPECT_EQ(version.minor, 3u);
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_FALSE(entries[0].function);

    const EntryPointRecord &entry = entries[1];
    EXPECT_EQ(entry.function, module->getFunction("main"));
    ASSERT_EQ(entry.inputSignature.size(), 2u) << "null entries keep the others' places";
    EXPECT_EQ(entry.inputSignature[0].semanticIndices, (std::vector<uint32_t>{0, 2}));
    EXPECT_EQ(entry.inputSignature[0].startColumn, 3);
    EXPECT_EQ(entry.inputSignature[0].extendedValue, 15);
    EXPECT_EQ(entry.inputSignature[1].rows, 0);
    ASSERT_EQ(entry.shaderResourceViews.size(), 2u);
    const ShaderResource &view = entry.shaderResourceViews[1];
    // The -1 in the metadata, a range without an end, is read as unsigned.
    EXPECT_EQ(view.rangeSize, 0xFFFFFFFF);
    // Of the pairs, tag 3 is dropped, 265 (0x109) keeps just its low byte 9, and the last 1 has no
    // partner and is ignored.
    EXPECT_EQ(view.tags, (std::vector<std::pair<int32_t, uint32_t>>{{0, 9}, {1, 16}}));
    EXPECT_TRUE(entry.unorderedAccessViews.at(0).globallyCoherent);
    EXPECT_TRUE(entry.unorderedAccessViews[0].rasterizerOrdered);
    EXPECT_EQ(entry.constantBuffers.at(0).bufferSize, 256);
    EXPECT_EQ(entry.samplers.at(0).samplerKind, 1);

    // Five pairs stand in the list, and the one with tag 99 is left out. The 64-bit 4294967312 is
    // 2^32 + 16 and is cut to 16.
    ASSERT_EQ(entry.properties.size(), 4u);
    using Values = std::array<int32_t, 5>;
    EXPECT_EQ(entry.properties[0].values[0], 16);
    EXPECT_EQ(entry.properties[1].values, (Values{8, 4, 1}));
    EXPECT_EQ(entry.properties[2].values, (Values{1, 2, 3, 4, 5}));
    EXPECT_EQ(entry.properties[2].maxTessellationFactor, 6.5f);
    // Tag 1 has null for its numbers and still gives a property, with zeros.
    EXPECT_EQ(entry.properties[3].values, Values{});
}

} // namespace
