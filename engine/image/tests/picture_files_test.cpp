#include "engine/image/picture_files.h"

#include <filesystem>

#include "engine/image/png.h"
#include "engine/image/tests/reader_checks.h"
#include "platform/files/files.h"

namespace {

// A folder with a dot in its name, emptied after the test.
class PictureFiles : public testing::Test {
protected:
    PictureFiles() {
        std::string name = (std::filesystem::temp_directory_path() / "pictures.XXXXXX").string();
        EXPECT_NE(mkdtemp(name.data()), nullptr);
        folder = name + "/";
    }
    ~PictureFiles() override { std::filesystem::remove_all(folder); }

    // The pictures differ in width.
    void Save(const std::string& name, const std::string& format, int width) {
        EXPECT_TRUE(
            SaveWholeFile(folder + name, ConvertPicture(MakeTestPicture(width, 2), format)));
    }

    std::string folder;
};

} // namespace

TEST_F(PictureFiles, ExtensionChoosesTheReader) {
    const std::vector<std::pair<std::string, std::string>> files = {
        {"a.png", "png"},   {"a.JP2", "jp2"}, {"a.j2k", "j2k"}, {"a.Tif", "tiff"},
        {"a.tiff", "tiff"}, {"a.tga", "tga"}, {"a.jpg", "jpg"}, {"a.jpeg", "jpg"},
        {"a.pcx", "pcx"},   {"a.bmp", "bmp"}, {"a.dds", "dds"}, {"a.gif", "gif"},
    };
    int width = 8;
    for (const auto& [name, format] : files) {
        Save(name, format, ++width);
        ImageBuffer picture;
        EXPECT_TRUE(LoadImageByExtension(folder + name, picture)) << name;
        EXPECT_EQ(picture.width, width) << name;
    }
    Save("a.tga.bak", "tga", 3);
    ImageBuffer picture;
    EXPECT_FALSE(LoadImageByExtension(folder + "a.tga.bak", picture));
    EXPECT_TRUE(picture.pixels.empty());
}

TEST_F(PictureFiles, ContentDecidesWhenTheNameIsWrong) {
    for (const auto& [name, format] : {std::pair{"photo.png", "jpg"}, {"leaf.TGA", "png"}}) {
        Save(name, format, 7);
        ImageBuffer picture;
        EXPECT_TRUE(LoadImageByExtension(folder + name, picture)) << name;
        EXPECT_EQ(picture.width, 7) << name;
    }
    ASSERT_TRUE(SaveTextFile(folder + "notes.png", std::string(100, 'a'), Durability::Scratch));
    ImageBuffer picture;
    EXPECT_FALSE(LoadImageByExtension(folder + "notes.png", picture));
    EXPECT_TRUE(picture.pixels.empty());
}

TEST_F(PictureFiles, AnyFormat) {
    Save("stone.PNG", "png", 5);
    Save("stone.jpg", "jpg", 6);
    Save("moss.jpg", "jpg", 7);
    struct Case {
        const char* name;
        int width; // 0: not found
    };
    for (const Case& c :
         {Case{"stone.jpg", 5}, Case{"stone", 5}, Case{"MOSS.png", 7}, Case{"sand", 0}}) {
        ImageBuffer picture;
        EXPECT_EQ(LoadImageAnyFormat(folder + c.name, picture), c.width > 0) << c.name;
        EXPECT_EQ(picture.width, c.width) << c.name;
    }
}

TEST_F(PictureFiles, TransparentColourOfGifIsAlpha) {
    for (const bool isCutOut : {false, true}) {
        ImageBuffer picture = {.pixels = {9, 9, 9, 255, 0, 0, 0, 255}, .width = 2, .height = 1};
        picture.pixels[7] = isCutOut ? 0 : 255;
        picture.hasAlpha = true;
        ASSERT_TRUE(SaveWholeFile(folder + "leaf.gif", ConvertPicture(picture, "gif")));
        ASSERT_TRUE(LoadImageByExtension(folder + "leaf.gif", picture));
        EXPECT_EQ(picture.hasAlpha, isCutOut);
    }
}
