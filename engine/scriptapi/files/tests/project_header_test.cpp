#include "engine/game/run_shares.h"
#include "engine/game/script_images.h"
#include "engine/image/png.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

TEST(ProjectHeaders, GiveDescriptionAndThumbnail) {
    TestGame game;
    const std::string plain = game.folder.Path() + "/plain.ovq";
    const std::string cave = game.folder.Path() + "/cave.ovq";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(game.scene, plain, {}, error)) << error;
    game.scene.description = "The dark cave";
    game.scene.thumbnailPng = EncodePngRgb({{9, 8, 7, 255, 1, 2, 3, 255}, 2, 1}, 0);
    ASSERT_TRUE(SaveProjectFile(game.scene, cave, {}, error)) << error;
    game.scene.packedFiles.push_back({"inside.ovq", *ReadWholeFile(cave)});

    EXPECT_THAT(game.Run(R"(mkdir("sub"); chdir("sub");
                            LOGall(ovqLoadHeader("Cave.ovq", 1, "text"), text);
                            LOGall(ovqLoadHeaderFullPath("inside.ovq", 2, "small"), small);
                            LOGall(ovqLoadHeader("packed.txt", 1, "text"), text);
                            LOGall(ovqLoadHeader("none.ovq", 1, "text"));
                            LOGall(ovqLoadHeader("plain.ovq", 1, "number"));
                            LOGall(ovqLoadHeader("plain.ovq", 3, "text"), strlen(text));)",
                         "char text[64], small[4]; int number;"),
                ElementsAre("1 The dark cave", "1 The", "0 The dark cave", "0", "0", "1 0"));
    const auto& images = RunShare<ScriptImages>(game.session).scriptImages;
    EXPECT_THAT(images[1].pixels, ElementsAre(9, 8, 7, 255, 1, 2, 3, 255));
    EXPECT_EQ(images[2].pixels, images[1].pixels);
    EXPECT_EQ(images[3].pixels, std::vector<uint8_t>(16 * 16 * 4));
}
