#include "engine/image/glow.h"

#include "engine/image/tests/reader_checks.h"

TEST(Glow, Modes) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 2, 1));
    picture.pixels = {255, 128, 7, 9, 100, 200, 50, 10};
    struct Case {
        uint16_t param;
        uint8_t mode;
        Bytes pixels;
    };
    for (const Case& c : {
             Case{0x048, 0, {}},
             Case{0x048, 1, {253, 32, 0, 9, 15, 122, 1, 10}},
             Case{0x048, 2, {254, 64, 0, 9, 39, 156, 9, 10}},
             Case{0x048, 3, {255, 128, 0, 9, 200, 200, 0, 10}},
         }) {
        EXPECT_EQ(ConvertImageGamma(picture, c.param, c.mode), c.pixels) << int{c.mode};
    }
}
