#include "editor/dialogs/texture_dialogs.h"

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/image/png.h"
#include "platform/ui/dialog.h"

namespace {

class TextureDialogsTest : public EditorTest {
protected:
    void SetUp() override {
        EditorTest::SetUp();
        StartWithSample();
        program.settings.textureDirectory = folder.Path();
        MakeCurrent(Scene(), Sample::block);
    }
    static void Press(const char* control) { TopDialog()->Press(TopDialog()->IdOf(control)); }
    std::string SavePicture(uint8_t colour) {
        ImageBuffer picture;
        EXPECT_TRUE(CreateImage(picture, 128, 128));
        std::ranges::fill(picture.pixels, colour);
        const std::string path = folder.Path() + "/picture.png";
        EXPECT_TRUE(SavePngRgb(path, picture, 0));
        return path;
    }
    uint8_t ColourOf(int slot) { return Scene().textureSlots[slot].picture.Held()->pixels[0]; }
};

TEST_F(TextureDialogsTest, AllOpenAndCanBeLeft) {
    SavePicture(5);
    EXPECT_EQ(CheckDialog([&] { TexturesDialog(program, 1, 0); }), "");
    EXPECT_EQ(CheckDialog([&] { TextureSetDialog(program, 1, {}); }), "");
    EXPECT_EQ(CheckDialog([&] { TextureLoadDialog(program, 1); }), "");
    EXPECT_EQ(CheckDialog([&] { BumpLoadDialog(program, 1); }), "");
    for (const char* button : {"Assign texture to new number", "Replace", "Bump to object"}) {
        const auto open = [&] {
            TexturesDialog(program, 1, 0);
            Press(button);
        };
        EXPECT_EQ(CheckDialog(open), "") << button;
    }
    EXPECT_EQ(UndoStepIds(program).size(), 1U) << "only the object made of the heights";
}

TEST_F(TextureDialogsTest, ButtonsActAtOnceAndForgetTakesThemBack) {
    for (const bool forgets : {true, false}) {
        SCOPED_TRACE(forgets ? "Forget" : "Ok");
        TexturesDialog(program, 1, 1);
        Press("Assign texture to new number");
        TopDialog()->Enter(TopDialog()->IdOf("Texture number :"), "7");
        TopDialog()->Press(1);
        EXPECT_EQ(Mesh(Sample::ball).faces[0].nt, 7);
        TopDialog()->Drag(TopDialog()->IdOf("Opacity"), 40);
        Press("Apply");
        TakeMessages();
        EXPECT_EQ(Scene().textureSlots[7].opacity, 40);
        TopDialog()->Press(forgets ? 2 : 1);
        EXPECT_EQ(Mesh(Sample::ball).faces[0].nt, forgets ? 1 : 7);
        EXPECT_EQ(Scene().textureSlots[1].used, forgets);
    }
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Mesh(Sample::ball).faces[0].nt, 1);
    EXPECT_EQ(Scene().textureSlots[1].opacity, 100);
}

TEST_F(TextureDialogsTest, FilesReplaceTheTextureOfTheNumber) {
    const std::string path = SavePicture(90);
    TextureLoadDialog(program, 1);
    TopDialog()->Enter(TopDialog()->IdOf("Texture number:"), "4");
    AnswerFileQuestion({path});
    WaitForLongEdit(program);
    EXPECT_EQ(ColourOf(4), 90);

    TexturesDialog(program, 1, 4);
    SavePicture(91);
    Press("Reload Texture");
    AnswerFileQuestion({path});
    EXPECT_EQ(ColourOf(4), 91);
    TopDialog()->Press(2);
    EXPECT_EQ(ColourOf(4), 90);

    ASSERT_TRUE(SaveTextFile(path, "no picture"));
    TextureLoadDialog(program, 1);
    AnswerFileQuestion({path});
    WaitForLongEdit(program);
    EXPECT_THAT(TakeMessages(), testing::HasSubstr("picture.png"));
    EXPECT_EQ(ColourOf(4), 90);
}

TEST_F(TextureDialogsTest, SetGivesTheChosenTexture) {
    TextureSetDialog(program, 1, {.target = TextureTarget::Faces, .fromMenu = true});
    TopDialog()->Press(1);
    EXPECT_EQ(Mesh(Sample::block).faces[0].nt, 0) << "it starts with what they have";
    TextureSetDialog(program, 1, {.target = TextureTarget::Faces, .fromMenu = true});
    Press("Create New");
    EXPECT_EQ(Mesh(Sample::block).faces[0].nt, 2);
    EXPECT_EQ(Mesh(Sample::block).faces[2].nt, 0);
    EXPECT_TRUE(Scene().textureSlots[2].used);
}

TEST_F(TextureDialogsTest, OneUndoBringsBackTheWholeWorld) {
    const std::vector<uint8_t> before = SavedBytes();
    for (const char* button : {"Set", "Create New"}) {
        SCOPED_TRACE(button);
        TextureSetDialog(program, 441, {.target = TextureTarget::AllWorldObjects});
        Press(button);
        EXPECT_TRUE(SavedBytes() != before);
        EXPECT_TRUE(UndoLastStep(program));
        EXPECT_TRUE(SavedBytes() == before);
    }
}

// The sample's relief gets brighter to the right.
TEST_F(TextureDialogsTest, BrightHeightsStandUp) {
    TextureSetDialog(program, 1, {});
    Press("Bump to object");
    TakeMessages();
    TopDialog()->Press(2); // what was made stays
    const Object3D& relief = Mesh(*CurrentObject(Scene()));
    ASSERT_EQ(VertexCount(relief), 128 * 128);
    EXPECT_LT(relief.vertices[127].y, relief.vertices[0].y - 10);
}

} // namespace
