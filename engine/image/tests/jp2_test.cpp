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
