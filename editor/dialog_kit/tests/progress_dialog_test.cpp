#include "editor/dialog_kit/progress_dialog.h"

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/pictures.h"
#include "platform/ui/dialog.h"
#include "platform/ui/tests/window_test.h"

namespace {

using ProgressTest = WindowTest;

TEST_F(ProgressTest, NeverMovesBackAndOnlyTheUserCancels) {
    constexpr int bar = 1029;
    int cancelled = 0;
    ProgressDialog progress;
    SetProgress(progress, 1);
    OpenProgressDialog(progress);
    SetProgress(progress, 0.5f);
    SetProgress(progress, 0.3f);
    EXPECT_EQ(TopDialog()->Value(bar), 500);
    TopDialog()->PressEscape();
    EXPECT_NE(TopDialog(), nullptr) << "this work can't be stopped";

    const ImageBuffer picture;
    const ProgressOptions loading = {"Loading...", true, &picture, [&] { cancelled++; }};
    OpenProgressDialog(progress, loading);
    CloseProgressDialog(progress);
    EXPECT_EQ(TopDialog(), nullptr);
    EXPECT_EQ(cancelled, 0);
    OpenProgressDialog(progress, loading);
    SetProgressWithText(progress, "Textures", 0.4f);
    EXPECT_EQ(LeaveDialogs(LeaveBy::Forget), "");
    EXPECT_EQ(cancelled, 1);
}

TEST(SmoothedPreview, SpreadsAPixelOverElevenAndKeepsASeventhOfIt) {
    ImageBuffer dot;
    ASSERT_TRUE(CreateImage(dot, 32, 32, true));
    dot.pixels[15 * 32 + 15] = 140;
    const RgbaPicture picture = PaintSmoothedPreview(dot, 30, 30);
    const auto red = [&](int x, int y) { return picture.pixels[4 * (y * 30 + x)]; };
    EXPECT_THAT((std::array{red(15, 15), red(20, 10), red(21, 15)}),
                testing::ElementsAre(20, 1, 0));
}

} // namespace
