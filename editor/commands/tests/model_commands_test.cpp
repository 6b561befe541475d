#include "editor/commands/tests/command_fixture.h"
#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/model_textures.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/game/project_scripts.h"
#include "engine/image/slot_pictures.h"
#include "engine/session/game_run.h"

namespace {

class ModelCommand : public CommandTest {
protected:
    void RunWithFile(int id, std::string_view name) {
        RunCommand(id);
        ASSERT_TRUE(AnswerFileQuestion({JoinPath(folder.Path(), name)}));
        FinishCommands();
    }
};

} // namespace

TEST_F(ModelCommand, ObjectsOfAProjectAreImportedUndoneAndReplayed) {
    const int objectCount = WorldObjectCount(Scene()) + AddedObjectCount(Scene());
    const ImageBuffer ballPicture = *TexturePixels(Scene(), 1);
    ASSERT_TRUE(SaveWholeFile(JoinPath(folder.Path(), "sample.ovq"), SavedBytes()));
    StartEmpty();
    const std::vector<uint8_t> empty = SavedBytes();

    RunWithFile(importCommandId, "sample.ovq");
    EXPECT_EQ(TakeMessages(), "");
    ASSERT_EQ(WorldObjectCount(Scene()), objectCount);
    EXPECT_EQ(Mesh(Sample::ball).status, solidStatus);
    EXPECT_NE(Scene().worldSkeletons[Sample::figure.index], nullptr);
    const ImageBuffer& picture =
        *Scene().textureSlots[Mesh(Sample::ball).faces[0].nt].picture.Held();
    EXPECT_EQ(picture.pixels.at(3), ballPicture.pixels.at(3));

    const std::vector<uint8_t> imported = SavedBytes();
    const OperationJournal lines = Journal();
    ASSERT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(SavedBytes() == empty);
    RunEdit(program, CommandId::TypedLineStep, [&](Edit& edit) {
        EXPECT_THAT(RunOperationLines(edit, lines), testing::IsEmpty());
        return Done();
    });
    EXPECT_TRUE(SavedBytes() == imported);
}

TEST_F(ModelCommand, ExportedModelGoesIntoABank) {
    MakeCurrent(Scene(), Sample::block);
    RunWithFile(57008, "block");
    RunWithFile(40174, "block.stl");
    const ObjectBanks& banks = *CurrentSession(program).workbench->banks;
    EXPECT_EQ(banks.bankChoice, 2);
    EXPECT_EQ(banks.bankObjects[2]->vertices.size(), Mesh(Sample::block).faces.size() * 3);
    EXPECT_THAT(UndoStepIds(program), testing::IsEmpty());
}

TEST_F(ModelCommand, NoFileIsReplacedUnasked) {
    struct Case {
        int command;
        const char* typed;
        const char* existing;
    };
    MakeCurrent(Scene(), Sample::ball);
    for (const Case& c :
         {Case{524, "level.v2", "level.v2.obj"}, Case{508, "a.b", "a.b.tri"},
          Case{16498, "room", "room.obj_tex_1.png"}, Case{15565, "dump", "dump.agam.raw"},
          Case{15770, "g.gltf", "g/scene.bin"}}) {
        SCOPED_TRACE(c.existing);
        const std::string path = JoinPath(folder.Path(), c.existing);
        ASSERT_TRUE(MakeFolder(FolderOfPath(path)) && SaveTextFile(path, "mine"));
        for (const LeaveBy button : {LeaveBy::Forget, LeaveBy::Ok}) {
            RunCommand(c.command);
            ASSERT_TRUE(AnswerFileQuestion({JoinPath(folder.Path(), c.typed)}));
            WaitForLongEdit(program);
            EXPECT_EQ(LeaveDialogs(button), "");
            WaitForLongEdit(program);
            EXPECT_EQ(ReadTextFile(path) == "mine", button == LeaveBy::Forget);
        }
    }
}

// These ask for no name.
TEST_F(ModelCommand, DumpedPicturesReplaceNone) {
    struct Case {
        int command;
        const char* file;
        const char* newFolder;
    };
    MakeCurrent(Scene(), Sample::ball);
    const std::string projectFolder = CurrentSession(program).project.startFolder;
    for (const Case& c : {Case{15860, "img0.png", "impostors"},
                          Case{249, "mapping_edges_1.png", "mapping edges"}}) {
        SCOPED_TRACE(c.file);
        const std::string path = JoinPath(projectFolder, c.file);
        RunCommand(c.command);
        EXPECT_TRUE(FileExists(path));
        ASSERT_TRUE(SaveTextFile(path, "painted"));
        for (const char* number : {"", " 2"}) {
            RunCommand(c.command);
            EXPECT_EQ(ReadTextFile(path), "painted");
            const std::string newFolder = c.newFolder + std::string(number);
            EXPECT_TRUE(FileExists(JoinPath(JoinPath(projectFolder, newFolder), c.file)));
        }
    }
    EXPECT_EQ(TakeMessages(), "");
}

TEST_F(ModelCommand, VectorFilesPlayTheGameAndLeaveTheScene) {
    RunWithFile(508, "still");
    Scene().scripts[0] =
        "void OPEN() {}\nvoid LOOP() { setAddedXYZ(0, 9, 9, 9); }\nvoid CLOSE() {}\n";
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileAllScripts));
    const std::vector<uint8_t> before = SavedBytes();
    RunWithFile(510, "played");
    EXPECT_EQ(TakeMessages(), "");
    EXPECT_TRUE(FileExists(JoinPath(folder.Path(), "still.tri")));
    EXPECT_TRUE(FileExists(JoinPath(folder.Path(), "played.swf")));
    EXPECT_FALSE(CurrentSession(program).game->gameRunActive);
    EXPECT_TRUE(SavedBytes() == before);
}

TEST_F(CommandTest, FiguresKeepToTheirBones) {
    for (const int id : {448 /* radial scale */, 629 /* flatten */, 15720 /* scale inside */,
                         15797 /* twist */, 16381 /* cylindrical */, 57132 /* shaper */}) {
        SCOPED_TRACE(id);
        StartWithSample();
        MakeCurrent(Scene(), Sample::block);
        MakeCurrent(Scene(), Sample::figure);
        ClearMeshSelection(Mesh(Sample::figure)); // parts that are selected may move
        const std::vector<uint8_t> before = SavedBytes();
        RunCommand(id);
        while (TopDialog() != nullptr) {
            EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
            FinishCommands();
        }
        EXPECT_THAT(TakeMessages(), testing::HasSubstr("an object with bones."));
        EXPECT_TRUE(SavedBytes() == before);
    }
}
