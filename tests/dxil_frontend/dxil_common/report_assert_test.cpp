// Reports of broken conditions: where they go, and what the user may answer.

#include "dxil_common/Knobs.h"
#include "dxil_common/ReportAssert.h"
#include "platform/process.h"

#include <gtest/gtest.h>

namespace {

// Feeds conditions to ReportAssert and watches where the reports surface. The fixture takes the
// place of the debugger and of the dialog: its handlers collect what they are sent in debugger and
// dialog, and reply with answer, which a test sets before the call. Printed text is caught from
// stderr, so a capture has to begin before the reports and be fetched after them.
struct Reports : testing::Test {
    Reports() {
        platform::setDebuggerSink([this](std::string_view text) { debugger += text; });
        platform::setDialogHandler([this](const std::string &caption, const std::string &text) {
            dialog = caption + "|" + text;
            return answer;
        });
    }
    // The handlers hold a pointer to this object and must be gone before it is. The knob is
    // global, and one test turns it off.
    ~Reports() override {
        platform::setDebuggerSink({});
        platform::setDialogHandler({});
        PlexJit::GlobalKnobs.KNOB_ENABLE_ASSERT_DIALOGS = true;
    }

    std::string debugger;
    std::string dialog;
    platform::DialogAnswer answer = platform::DialogAnswer::none;
};

TEST_F(Reports, GoToTheConsoleAndTheDebugger) {
    bool enabled = true;
    testing::internal::CaptureStderr();
    EXPECT_TRUE(
        ReportAssert(false, enabled, "", "Source/Lowering", 12, "Pass::Emit", "%s op %d", "Unary", 7));
    EXPECT_TRUE(ReportAssert(false, enabled, "size == 1", "Source/Lowering", 13, "Pass::Emit"));
    const std::string expected = "Source/Lowering(12): ASSERT: \n\tPass::Emit\n\tUnary op 7\n"
                                 "Source/Lowering(13): ASSERT: size == 1\n\tPass::Emit\n";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), expected);
    EXPECT_EQ(debugger, expected);
    EXPECT_EQ(dialog, "");
}

TEST_F(Reports, CutALongMessage) {
    bool enabled = true;
    testing::internal::CaptureStderr();
    // Of 5000 characters 2047 are kept, while the file, the function and the line end stay whole.
    ReportAssert(false, enabled, "", "file", 1, "f", "%s", std::string(5000, 'x').c_str());
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "file(1): ASSERT: \n\tf\n\t" + std::string(2047, 'x') + "\n");
}

TEST_F(Reports, AskTheUserOnlyWhenTheyMay) {
    using platform::DialogAnswer;
    testing::internal::CaptureStderr();
    // The dialog's answer, what ReportAssert returns and whether the site stays enabled. Cancel
    // disables the site through the reference, so it has to come last, or the next case wouldn't
    // ask.
    struct {
        DialogAnswer answer;
        bool result, staysEnabled;
    } const cases[] = {{DialogAnswer::tryAgain, true, true},
                       {DialogAnswer::proceed, false, true},
                       {DialogAnswer::none, true, true},
                       {DialogAnswer::cancel, false, false}};
    bool enabled = true;
    for (const auto &c : cases) {
        answer = c.answer;
        EXPECT_EQ(ReportAssert(true, enabled, "a > b", "file", 3, "f", "Odd"), c.result);
        EXPECT_EQ(enabled, c.staysEnabled);
    }
    EXPECT_TRUE(
        dialog.starts_with("Assert Failed|Odd\n\nFile: file\nLine: 3\n\nExpression: a > b\n\nCancel: "))
        << dialog;
    EXPECT_TRUE(dialog.ends_with("Pressing \"Try Again\" will cause a program crash!"));

    dialog.clear();
    EXPECT_FALSE(ReportAssert(true, enabled, "", "file", 3, "f")) << "the site was disabled";
    // Enabled again, so that the knob alone keeps the dialog away.
    enabled = true;
    PlexJit::GlobalKnobs.KNOB_ENABLE_ASSERT_DIALOGS = false;
    EXPECT_FALSE(ReportAssert(true, enabled, "", "file", 3, "f")) << "no debugger is attached";
    EXPECT_EQ(dialog, "");
    // Ends the capture; the text itself is not checked.
    testing::internal::GetCapturedStderr();
}

} // namespace
