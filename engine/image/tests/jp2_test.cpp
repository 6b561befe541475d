#include "engine/image/jp2.h"

#include <filesystem>

#include "engine/image/tests/reader_checks.h"

namespace {

bool Load(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    return LoadJp2Memory(bytes, picture);
}

} // namespace

TEST(Jp2, FilesOfOtherPrograms) {
    struct Case {
        const char* format;
        const char* options;
        bool hasAlpha;
    };
    for (const Case& c : {Case{"jp2", "", false}, Case{"jp2", "", true}, Case{"j2k", "", false},
                          Case{"jp2", "-depth 16", false}}) {
        const std::string name = std::string(c.format) + " " + c.options;
        const ImageBuffer original = MakeTestPicture(13, 7, c.hasAlpha);
        const Bytes file =
            ConvertPicture(original, c.format, std::string(c.options) + " -quality 100");
        ImageBuffer picture;
        ASSERT_TRUE(Load(file, picture)) << name;
        EXPECT_LE(LargestDifference(picture, original), 1) << name;
        EXPECT_EQ(picture.hasAlpha, c.hasAlpha) << name;
        CheckDamagedCopies(Load, file);
    }
}

// Both are stored as two components.
TEST(Jp2, GreyWithAlpha) {
    ImageBuffer original = MakeTestPicture(9, 4, true);
    for (size_t i = 0; i < original.pixels.size(); i += 4) {
        original.pixels[i + 1] = original.pixels[i + 2] = original.pixels[i];
    }
    const Bytes file = ConvertPicture(original, "jp2", "-colorspace gray -quality 100");
    ImageBuffer picture;
    ASSERT_TRUE(Load(file, picture));
    EXPECT_LE(LargestDifference(picture, original), 1);
    EXPECT_TRUE(picture.hasAlpha);
}

TEST(Jp2, OwnPicturesComeBack) {
    ImageBuffer grey;
    ASSERT_TRUE(CreateImage(grey, 40, 30, true));
    for (size_t i = 0; i < grey.pixels.size(); i++) {
        grey.pixels[i] = static_cast<uint8_t>(i / 5);
    }
    for (const ImageBuffer& original :
         {grey, MakeTestPicture(1, 1), MakeTestPicture(64, 64, true), MakeTestPicture(3, 200)}) {
        for (const int quality : {5, 50, 100}) {
            const Bytes file = EncodeJp2Memory(original, quality);
            ImageBuffer picture;
            ASSERT_TRUE(Load(file, picture)) << original.width << " " << quality;
            EXPECT_EQ(picture.grey, original.grey);
            EXPECT_EQ(picture.hasAlpha, original.hasAlpha);
            EXPECT_LE(LargestDifference(picture, original), quality == 100 ? 0 : 255);
        }
    }
    EXPECT_TRUE(EncodeJp2Memory({}, 50).empty());
}

TEST(Jp2, CodestreamBehindOtherData) {
    Bytes file = ConvertPicture(MakeTestPicture(5, 5), "j2k");
    file.insert(file.begin(), 20, 0xFF);
    ImageBuffer picture;
    EXPECT_TRUE(Load(file, picture));
    EXPECT_FALSE(Load(Bytes(100, 0xFF), picture));
}

TEST(Jp2, AlphaModes) {
    ImageBuffer original;
    ASSERT_TRUE(CreateImage(original, 3, 1));
    original.pixels = {0, 0, 0, 9, 3, 3, 3, 9, 200, 200, 200, 9};
    const Bytes file = EncodeJp2Memory(original, 100);
    struct Case {
        int mode;
        Bytes alpha;
    };
    for (const Case& c :
         {Case{0, {255, 255, 255}}, Case{1, {0, 0, 255}}, Case{3, {128, 128, 128}},
          Case{4, {70, 70, 70}}, Case{5, {150, 150, 150}}, Case{7, {0, 255, 255}}}) {
        ImageBuffer picture;
        ASSERT_TRUE(LoadJp2Memory(file, picture, c.mode));
        EXPECT_EQ((Bytes{picture.pixels[3], picture.pixels[7], picture.pixels[11]}), c.alpha)
            << c.mode;
    }
    ImageBuffer picture;
    ASSERT_TRUE(LoadJp2Stored(file, picture, 33));
    EXPECT_EQ(picture.pixels[3], 33);
}

TEST(Jp2, StoredFrames) {
    std::string folder = (std::filesystem::temp_directory_path() / "framesXXXXXX").string();
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    FileWriter writer(folder + "/movie");
    for (const int width : {10, 20}) {
        EXPECT_TRUE(SaveJp2(writer, MakeTestPicture(width, 10), 25));
    }
    EXPECT_FALSE(SaveJp2(writer, {}, 25));
    ASSERT_TRUE(writer.Commit());
    const Bytes file = ReadWholeFile(folder + "/movie").value();
    std::filesystem::remove_all(folder);

    std::span<const uint8_t> left = file;
    for (const int width : {10, 20}) {
        ImageBuffer picture;
        ASSERT_TRUE(LoadJp2VideoFrame(left, picture));
        EXPECT_EQ(picture.width, width);
        left = left.subspan(4 + left[0] + left[1] * 256);
    }
    EXPECT_TRUE(left.empty());
    ImageBuffer picture;
    EXPECT_FALSE(LoadJp2VideoFrame(std::span(file).first(50), picture));
}
