#include "engine/image/png.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/files/path_names.h"

using testing::ElementsAre;

namespace {

// Two white glyphs, 8 and 16 wide and 10 high, in 50 columns.
void SaveGlyphs(const std::string& path) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 50, 10));
    picture.hasAlpha = true;
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        const size_t x = i / 4 % 50;
        picture.pixels[i] = x < 8 || (x >= 20 && x < 36) ? 255 : 0;
    }
    ASSERT_TRUE(SavePngRgba(path, picture, 0));
}

} // namespace

TEST(FontFunctions, TextsBlendOrGlow) {
    TestGame game({.scene = TestScene::Empty, .picture = true});
    SaveGlyphs(JoinPath(WorkFolder(game.session.project), "glyphs.png"));
    game.Compile(R"(void OPEN() {
        createFontFromImage(15, "GLYPHS.PNG", "aé"); setFont(15);
        LOGall(lenString("a é", 2), heightFont(2));
    }
    void LOOP() {
        drawString(0, 0, "a", 1, 0, 0, 1);
        drawString(0, 0, "a", 1, 2, 1, 0);
        setAlphaFont(0.2);
        drawStringCenter(40, 20, "é", 1, 0, 1, 0);
        freeFont(15);
        drawString(0, 40, "a", 1, 1, 1, 1);
        LOGpixel(4, 5); LOGpixel(29, 25); LOGpixel(32, 25); LOGpixel(4, 45);
    })");
    game.Start();
    ClearTargetBlack(game.device);
    game.Frames();
    EXPECT_THAT(game.logged, ElementsAre("76 20", "255 0 255", "0 0 0", "0 51 0", "0 0 0"));
}

TEST(FontFunctions, AFileThatIsNoFontChangesNothing) {
    TestGame game;
    EXPECT_THAT(game.Run(R"(createFont(0, "arial.ttf", 9, 9, 9, 0, 0, 0, 100, 0, 0, 0); setFont(0);
        createFont(0, "packed.txt", 9, 9, 9, 0, 0, 0, 10, 0, 0, 0);
        LOGall(lenString(" ", 1), heightFont(1) > 60, heightFont(1) < 100);
        LOGerror(createFontFromImage(0, "none.png", "a"));
        createFont(16, "arial.ttf", 9, 9, 9, 0, 0, 0, 10, 0, 0, 0);
        LOGerror(createFont(16, "arial.ttf", 9, 9, 9, 0, 0, 0, 10, 0, 0, 0));)"),
                ElementsAre("50 1 1", "-1: Error file none.png not found.", "0: no error"));
    EXPECT_THAT(game.debugLines, ElementsAre("createFont: packed.txt is no font with outlines.",
                                             "createFont: there is no font 16, only 0 to 15."));
}
