#include "engine/image/image_buffer.h"

#include "engine/image/tests/reader_checks.h"

TEST(ImageBuffer, ResizeTakesTheNearestPixel) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 4, 2, true));
    picture.pixels = {1, 2, 3, 4, 5, 6, 7, 8};
    ImageBuffer half = picture;
    ImageResizeNearest(half, 2, 1);
    EXPECT_EQ(half.pixels, (Bytes{1, 3}));
    ImageBuffer wider = picture;
    ImageResizeNearest(wider, 6, 2);
    EXPECT_EQ(wider.pixels, (Bytes{1, 1, 2, 3, 3, 4, 5, 5, 6, 7, 7, 8}));

    ExpandGreyImage(half);
    EXPECT_EQ(half.pixels, (Bytes{1, 1, 1, 1, 3, 3, 3, 3}));
    ImageResizeNearest(half, 1, 2);
    EXPECT_EQ(half.pixels, (Bytes{1, 1, 1, 1, 1, 1, 1, 1}));
}

TEST(ImageBuffer, TextureSizes) {
    struct Case {
        int width, height, newWidth, newHeight;
    };
    for (const Case& c :
         {Case{1, 1, 128, 128}, Case{128, 256, 128, 256}, Case{130, 50, 256, 128}}) {
        ImageBuffer picture = MakeTestPicture(c.width, c.height);
        ImageResizeToMultipleOf128(picture);
        EXPECT_EQ(picture.width, c.newWidth);
        EXPECT_EQ(picture.height, c.newHeight);
        EXPECT_EQ(std::ssize(picture.pixels), c.newWidth * c.newHeight * 4);
    }
    ImageBuffer empty;
    ImageResizeToMultipleOf128(empty);
    EXPECT_TRUE(empty.pixels.empty());
}

TEST(ImageBuffer, ImpossibleSizes) {
    ImageBuffer picture = MakeTestPicture(2, 2);
    for (const int64_t size : {int64_t{0}, int64_t{-1}, int64_t{1} << 31, int64_t{1} << 62}) {
        EXPECT_FALSE(CreateImage(picture, size, size));
        EXPECT_FALSE(CreateImage(picture, 4, size));
    }
    EXPECT_EQ(picture.pixels.size(), 16);
}
