#include "engine/image/picture_limits.h"

#include <gtest/gtest.h>

TEST(PictureLimits, Sizes) {
    struct Case {
        int width, height;
        unsigned flags;
        int newWidth, newHeight;
    };
    for (const Case& c : {
             Case{3000, 3000, limitPicturesTo512, 1024, 1024},
             Case{1000, 400, limitPicturesTo512, 1000, 400}, // not both sides are above it
             Case{600, 300, limitPicturesTo128 | limitPicturesTo256, 256, 256},
             Case{600, 300, halvePictures | limitPicturesTo128, 300, 150},
             Case{200, 200, halvePictures | limitPicturesTo256, 200, 200},
             Case{600, 300, 0, 600, 300},
         }) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, c.width, c.height, true));
        DownscaleImage(picture, c.flags);
        EXPECT_EQ(picture.width, c.newWidth) << c.width << " x " << c.height;
        EXPECT_EQ(picture.height, c.newHeight) << c.width << " x " << c.height;
        EXPECT_EQ(picture.pixels.size(), size_t{1} * c.newWidth * c.newHeight);
    }
}

// Column x has the colour (x / 2, 0, 0), with its own alpha.
TEST(PictureLimits, Pixels) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 512, 300));
    picture.hasAlpha = true;
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        picture.pixels[i] = static_cast<uint8_t>(i / 4 % 512 / 2);
        picture.pixels[i + 3] = 77;
    }
    DownscaleImage(picture, halvePictures);
    ASSERT_EQ(picture.width, 256);
    EXPECT_TRUE(picture.hasAlpha);
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        EXPECT_NEAR(picture.pixels[i], i / 4 % 256, 1);
        EXPECT_EQ(picture.pixels[i + 1], 0);
        EXPECT_EQ(picture.pixels[i + 3], 77);
    }
}
