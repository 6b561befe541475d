#include "platform/ui/text_pictures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "platform/ui/application.h"

TEST(TextPictures, FitTheirWidth) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    const Application application("test");
    const RgbaPicture whole = MakeTextPicture("level one.ovq", 19, 500);
    EXPECT_EQ(whole.height, 19);
    ASSERT_GT(whole.width, 40);
    ASSERT_LT(whole.width, 200);
    int covered = 0;
    for (size_t i = 3; i < whole.pixels.size(); i += 4) {
        covered += whole.pixels[i] > 128 ? 1 : 0;
    }
    EXPECT_GT(covered, 100);

    const RgbaPicture cut = MakeTextPicture("level one.ovq", 19, whole.width / 2);
    EXPECT_LE(cut.width, whole.width / 2);
    EXPECT_GT(cut.width, 10);
    EXPECT_EQ(MakeTextPicture("", 19, 500).width, 0);
    EXPECT_EQ(MakeTextPicture("level", 19, 0).width, 0);

    constexpr TextStyle end = {.keepsEnd = true};
    EXPECT_NE(MakeTextPicture("the northern wall 1", end, 90).pixels,
              MakeTextPicture("the northern wall 2", end, 90).pixels);
}

TEST(TextPictures, EditedLinesBeginWhereTheirCursorIsSeen) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    const Application application("test");
    constexpr TextStyle style;
    std::string text;
    for (int i = 0; i < 60; i++) {
        text += "\u00e9t";
    }
    const float whole = MeasureText(text, style);
    EXPECT_EQ(FirstSeenByte(text, text.size(), style, whole + 2 * style.pixels), 0u);
    EXPECT_EQ(FirstSeenByte(text, 6, style, whole / 3), 0u);
    const size_t first = FirstSeenByte(text, text.size(), style, whole / 3);
    EXPECT_NE(text[first] & 0xC0, 0x80) << "in the middle of a character";
    const float seen = MeasureText(std::string_view(text).substr(first), style);
    EXPECT_LT(seen, whole / 3);
    EXPECT_GT(seen, whole / 3 - 3 * style.pixels);
}
