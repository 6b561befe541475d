#include "engine/image/gif.h"

#include "engine/image/tests/reader_checks.h"

namespace {

struct Frame {
    uint8_t left, top, width, height;
    Bytes indices;
    uint8_t disposal = 1; // 1: it stays, 2: its area is cleared, 3: it is taken back
    uint8_t delay = 0;
};

constexpr uint8_t transparent = 0;

// A picture of 2 x 2 pixels. Index i has the colour (i, 0, 0). With 128 colours every code has
// eight bits, so the pixels stand in the file as they are.
Bytes MakeGif(const std::vector<Frame>& frames) {
    Bytes file = {'G', 'I', 'F', '8', '9', 'a', 2, 0, 2, 0, 0xF6, 0, 0};
    for (uint8_t i = 0; i < 128; i++) {
        file.insert(file.end(), {i, 0, 0});
    }
    for (const Frame& frame : frames) {
        const auto flags = static_cast<uint8_t>(frame.disposal << 2 | 1);
        file.insert(file.end(), {0x21, 0xF9, 4, flags, frame.delay, 0, transparent, 0});
        file.insert(file.end(), {0x2C, frame.left, 0, frame.top, 0, frame.width, 0, frame.height, 0,
                                 0, 7, static_cast<uint8_t>(frame.indices.size() + 2), 0x80});
        file.insert(file.end(), frame.indices.begin(), frame.indices.end());
        file.insert(file.end(), {0x81, 0});
    }
    file.push_back(0x3B);
    return file;
}

// The indices that the red bytes tell; 0 for pixels without colour.
Bytes IndicesOf(const Bytes& pixels) {
    Bytes indices;
    for (size_t i = 0; i < pixels.size(); i += 4) {
        EXPECT_EQ(pixels[i + 3], pixels[i] == 0 ? 0 : 255);
        indices.push_back(pixels[i]);
    }
    return indices;
}

} // namespace

TEST(Gif, FilesOfOtherPrograms) {
    for (const char* options : {"", "-interlace GIF"}) {
        const ImageBuffer original = MakeTestPicture(13, 11);
        const Bytes file = ConvertPicture(original, "gif", options);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeGif(file, picture));
        EXPECT_EQ(LargestDifference(picture, original), 0) << options;
        EXPECT_FALSE(picture.hasAlpha);
        CheckDamagedCopies(DecodeGif, file);
    }
}

TEST(Gif, FramesAreWholePictures) {
    const Bytes file = MakeGif({
        {0, 0, 2, 2, {1, 2, 3, transparent}},
        {1, 0, 1, 2, {4, 4}, 3},
        {0, 0, 1, 1, {5}, 2},
        {1, 1, 1, 1, {6}},
    });
    const auto gif = LoadAnimatedGif(file);
    ASSERT_TRUE(gif);
    ASSERT_EQ(gif->frames.size(), 4);
    EXPECT_EQ(IndicesOf(gif->frames[0]), (Bytes{1, 2, 3, 0}));
    EXPECT_EQ(IndicesOf(gif->frames[1]), (Bytes{1, 4, 3, 4}));
    EXPECT_EQ(IndicesOf(gif->frames[2]), (Bytes{5, 2, 3, 0}));
    EXPECT_EQ(IndicesOf(gif->frames[3]), (Bytes{0, 2, 3, 6}));

    for (size_t length = 0; length < file.size(); length++) {
        EXPECT_FALSE(LoadAnimatedGif(Bytes(file.begin(), file.begin() + length))) << length;
    }
    CheckDamagedCopies(
        [](std::span<const uint8_t> bytes, ImageBuffer& picture) {
            const auto gif = LoadAnimatedGif(bytes);
            if (gif) {
                picture.width = gif->width;
                picture.height = gif->height;
                picture.pixels = gif->frames.back();
            }
            return gif != nullptr;
        },
        file);
}

TEST(Gif, Delays) {
    struct Case {
        uint8_t first, second;
        std::vector<int> delays;
        int longest;
    };
    for (const Case& c : {Case{0, 0, {10, 10}, 10}, Case{0, 5, {0, 5}, 5}}) {
        const auto gif = LoadAnimatedGif(
            MakeGif({{0, 0, 1, 1, {1}, 1, c.first}, {0, 0, 1, 1, {1}, 1, c.second}}));
        ASSERT_TRUE(gif);
        EXPECT_EQ(gif->delays, c.delays);
        EXPECT_EQ(gif->maxDelay, c.longest);
        EXPECT_EQ(gif->totalDelay, c.delays[0] + c.delays[1]);
    }
}
