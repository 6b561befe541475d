#include "engine/image/dds.h"

#include "engine/image/tests/reader_checks.h"

TEST(Dds, FilesOfOtherPrograms) {
    struct Case {
        const char* compression;
        bool hasAlpha;
        int difference;
    };
    for (const Case& c : {Case{"none", false, 0}, Case{"none", true, 0}, Case{"dxt1", false, 40},
                          Case{"dxt5", true, 40}}) {
        const ImageBuffer original = MakeTestPicture(13, 7, c.hasAlpha);
        const Bytes file = ConvertPicture(
            original, "dds",
            std::string("-define dds:mipmaps=0 -define dds:compression=") + c.compression);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeDds(file, picture)) << c.compression;
        EXPECT_LE(LargestDifference(picture, original), c.difference) << c.compression;
        EXPECT_TRUE(picture.hasAlpha) << c.compression;
        CheckDamagedCopies(DecodeDds, file);
    }
}
