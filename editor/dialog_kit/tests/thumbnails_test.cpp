#include "editor/dialog_kit/thumbnails.h"

#include <gtest/gtest.h>

#include "engine/image/png.h"
#include "engine/io/memory_stream.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

namespace {

class ThumbnailsTest : public testing::Test {
protected:
    void Save(const char* name, uint8_t colour, int width = 400) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, width, 100));
        std::ranges::fill(picture.pixels, colour);
        ASSERT_TRUE(SavePngRgb(Path(name), picture, 0));
    }
    std::string Path(const std::string& name) { return folder.Path() + "/" + name; }
    int64_t Records() { return FileSize(Path("thumbnails.db")).value_or(0) / 15568; }

    const TemporaryFolder folder{testing::TempDir()};
};

TEST_F(ThumbnailsTest, AreReadFromTheFolderUntilTheFileChanges) {
    Save("a.png", 50);
    Save("b.png", 60);
    {
        ThumbnailDatabase database(folder.Path());
        EXPECT_EQ(database.Find(Path("a.png")).rgb[0], 50);
        EXPECT_EQ(database.Find(Path("b.png")).sourceWidth, 400);
        EXPECT_TRUE(database.Find(Path("none.png")).rgb.empty());
        database.SaveThumbnailIndex();
    }
    EXPECT_EQ(Records(), 2) << "none of the file that can't be read";
    ThumbnailDatabase database(folder.Path());
    EXPECT_EQ(database.Find(Path("b.png")).rgb.back(), 60);
    EXPECT_EQ(Records(), 2);
    Save("a.png", 70); // as large as before
    EXPECT_EQ(database.Find(Path("a.png")).rgb[0], 70);
    EXPECT_EQ(Records(), 3);

    // What is damaged is made anew.
    ASSERT_TRUE(SaveWholeFile(Path("thumbnails.db"), std::vector<uint8_t>(15568)));
    EXPECT_EQ(database.Find(Path("b.png")).rgb[0], 60);
    for (const char* name : {"roots.nb", "roots.list", "roots.stamps"}) {
        const std::vector<uint8_t> whole = *ReadWholeFile(Path(name));
        ASSERT_TRUE(SaveWholeFile(Path(name), std::span(whole).first(whole.size() / 2)));
        EXPECT_EQ(ThumbnailDatabase(folder.Path()).Find(Path("b.png")).rgb[0], 60) << name;
        ASSERT_TRUE(SaveWholeFile(Path(name), whole));
    }
}

// A grey TIFF file of two places, 900 and 100 metres high.
std::vector<uint8_t> MapInMetres(int numberFormat) {
    // Width, height, bits, black is 0, where the numbers begin, their bytes, their format.
    const int tags[][2] = {{256, 2},  {257, 1}, {258, 16},          {262, 1},
                           {273, 98}, {279, 4}, {339, numberFormat}};
    MemoryWriteStream file;
    const auto write = [&](std::initializer_list<int> numbers) {
        std::ranges::for_each(numbers, [&](int number) { WriteInt16(file, number); });
    };
    write({0x4949, 42, 8, 0, 7});
    for (const auto& [tag, value] : tags) {
        write({tag, 3, 1, 0, value, 0});
    }
    write({0, 0, 900, 100});
    return file.bytes;
}

TEST_F(ThumbnailsTest, MapsInMetresAreSeen) {
    const struct {
        const char* name;
        int numberFormat, colour;
    } cases[] = {{"unsigned numbers may be a dark photo", 1, 3},
                 {"signed ones are heights", 2, 255}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string path = Path("map.tif");
        ASSERT_TRUE(SaveWholeFile(path, MapInMetres(c.numberFormat)));
        EXPECT_EQ(ThumbnailDatabase(folder.Path()).Find(path).rgb[0], c.colour);
        EXPECT_EQ(ThumbnailDatabase(folder.Path(), true).Find(path).rgb[0], 255);
    }
}

TEST_F(ThumbnailsTest, ClearPixelsShowTheCheckerBehindThem) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 72, 72));
    picture.hasAlpha = true;
    const Thumbnail thumbnail = MakeThumbnail(picture);
    EXPECT_EQ(thumbnail.rgb[0], 80);
    EXPECT_EQ(thumbnail.rgb[3 * 4], 160);
}

} // namespace
