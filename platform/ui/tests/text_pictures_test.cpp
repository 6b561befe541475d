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
}
