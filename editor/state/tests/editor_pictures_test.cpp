#include "editor/state/brushes.h"
#include "editor/state/wallpaper.h"
#include "engine/image/png.h"
#include "engine/render/tests/device_test.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

struct EditorPictures : DeviceTest {
    void SavePicture(const std::string& name, uint8_t red) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, 2, 1));
        picture.pixels = {red, 100, 50, 255, 0, 0, 0, 255};
        ASSERT_TRUE(MakeFolder(JoinPath(folder.Path(), "Brushes")));
        ASSERT_TRUE(SaveWholeFile(JoinPath(folder.Path(), name), EncodePngRgb(picture, 2)));
    }

    const TemporaryFolder folder{testing::TempDir()};
};

} // namespace

TEST_F(EditorPictures, Brushes) {
    BrushList list;
    LoadBrushList(list, device, folder.Path());
    EXPECT_TRUE(list.brushes.empty());
    for (const char* name : {"Brushes/b.png", "Brushes/aa.PNG", "Brushes/Ac.png"}) {
        SavePicture(name, 200);
    }
    ASSERT_TRUE(SaveTextFile(folder.Path() + "/Brushes/c.txt", "no picture"));
    LoadBrushList(list, device, folder.Path());
    ASSERT_EQ(list.brushes.size(), 3u);
    EXPECT_EQ(FileNameOfPath(list.brushes[0].path), "Ac.png");
    EXPECT_EQ(FileNameOfPath(list.brushes[1].path), "aa.PNG");
    EXPECT_EQ(list.brushes[0].grey, (std::vector<uint8_t>{125, 0}));
    EXPECT_TRUE(list.brushes[1].picture.pixels.empty()) << "it isn't used yet";
    EXPECT_TRUE(TextureExists(device, paintBrushTexture));
}

TEST_F(EditorPictures, WallpaperStaysWhenTheNextOneIsMissing) {
    Wallpaper wallpaper;
    wallpaper.wallpaperPath = folder.Path() + "/wall.png";
    ReloadBackgroundPicture(wallpaper, device);
    EXPECT_FALSE(wallpaper.wallpaperLoaded);
    SavePicture("wall.png", 10);
    ReloadBackgroundPicture(wallpaper, device);
    EXPECT_TRUE(wallpaper.wallpaperLoaded);
    EXPECT_TRUE(TextureExists(device, wallpaperTexture));

    const auto red = [&] { return (*device.textures->slots[wallpaperTexture].pixels)[0][0]; };
    const int before = red();
    SavePicture("wall.png", 90);
    ReloadBackgroundPicture(wallpaper, device);
    EXPECT_EQ(red(), before);
    LoadWallpaper(wallpaper, device);
    EXPECT_NE(red(), before);

    // One of the same name in another format.
    SavePicture("wall.bmp", 10);
    wallpaper.wallpaperPath = folder.Path() + "/wall.bmp";
    ReloadBackgroundPicture(wallpaper, device);
    EXPECT_EQ(red(), before);

    wallpaper.wallpaperPath = folder.Path() + "/other.png";
    ReloadBackgroundPicture(wallpaper, device);
    EXPECT_TRUE(wallpaper.wallpaperLoaded);
    FreeWallpaperTexture(wallpaper, device);
    EXPECT_FALSE(TextureExists(device, wallpaperTexture));
}
