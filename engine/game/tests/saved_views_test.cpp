#include "engine/game/saved_views.h"

#include <gmock/gmock.h>

#include "engine/image/png.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/scene_textures.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

TEST(SavedViews, FilesAndSlots) {
    TestGame game({.picture = true});
    const std::string folder = game.folder.Path();
    const auto load = [&folder](std::string_view name) {
        ImageBuffer picture;
        EXPECT_TRUE(LoadPngFile(JoinPath(folder, name), picture)) << name;
        return picture;
    };

    // The red box is in the middle, and nothing around it.
    const ObjectShot shot = {
        .objects = {{true, 0}}, .eye = {0, 0, 10}, .shade = ShotShade::None, .fits = true};
    EXPECT_EQ(SaveDirectionShot(game.session, shot, folder), 2);
    const ImageBuffer box = load("shot(0_0_-255).png");
    const auto pixel = [](const ImageBuffer& picture, int x, int y) {
        const uint8_t* found = &picture.pixels[size_t{4} * (size_t(y) * picture.width + x)];
        return std::vector<int>(found, found + 4);
    };
    EXPECT_THAT(pixel(box, box.width / 2, box.height / 2), testing::ElementsAre(255, 0, 0, 255));
    EXPECT_EQ(pixel(box, 1, 1)[3], 0);

    // An instance shows its source.
    ImageBuffer instance;
    ObjectShot shotOfInstance = shot;
    shotOfInstance.objects = {{true, 2}};
    SetAllFaceTextures(*game.scene.addedObjects[2], 0);
    game.scene.addedObjects[2]->impostorIndex = 0;
    ASSERT_TRUE(RenderObjectShot(game.session, shotOfInstance, instance));
    EXPECT_TRUE(instance.pixels == box.pixels);

    // With W, half clear texels are seen by the alpha alone.
    game.keys.keyStates['W'] = 1;
    for (const auto& [alpha, red] : {std::pair(uint8_t{255}, 255), std::pair(uint8_t{120}, 0)}) {
        ImageBuffer picture;
        std::vector<uint8_t> pixels;
        for (int i = 0; i < 128 * 128; i++) {
            pixels.insert(pixels.end(), {255, 0, 0, alpha});
        }
        ASSERT_TRUE(TextureImageFromPixels(game.scene, 1, pixels, 128, 128, {}));
        ASSERT_TRUE(RenderObjectShot(game.session, shot, picture));
        EXPECT_THAT(pixel(picture, picture.width / 2, picture.height / 2),
                    testing::ElementsAre(red, 0, 0, 255));
    }
    game.keys.keyStates['W'] = 0;

    EXPECT_EQ(SaveProbe(game.session, {0, 0, 4}, folder), 3);
    EXPECT_EQ(load("probe_polaris.png").width, 2048);
    const ImageBuffer cross = load("probe_crux.png");
    EXPECT_EQ(cross.width, 3 * box.width);
    EXPECT_EQ(cross.height, 4 * box.width);

    EXPECT_EQ(SaveReflection(game.session, {0, 0, 4}, {0, 0, -1}, folder), 4);
    EXPECT_EQ(load("probe_relfection.png").width, box.width);
    EXPECT_EQ(SaveReflection(game.session, {}, {}, folder), -1); // looks nowhere
    EXPECT_EQ(game.messages, "");
}
