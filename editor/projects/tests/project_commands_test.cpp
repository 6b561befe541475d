#include "editor/projects/project_commands.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>

#include "editor/dialog_kit/file_browser.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/project_reports.h"
#include "editor/projects/project_saving.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_camera.h"
#include "editor/state/editor_program.h"
#include "editor/tools/face_building.h"
#include "editor/tools/sculpt_object.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/session/game_run.h"
#include "engine/session/lightning.h"
#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/ui/application.h"
#include "platform/ui/dialog.h"

namespace {

class ProjectOpeningTest : public ::testing::Test {
protected:
    void SetUp() override {
        program.folders = FindProgramFolders();
        // The user's own settings and backups stay as they are.
        program.folders.settings = program.folders.data = cache.Path();
        program.folders.backups = JoinPath(cache.Path(), "backups");
        program.device.options = {.programFolder = program.folders.program,
                                  .cacheFolder = cache.Path(),
                                  .gpu = {.validation = true, .softwareDriver = true},
                                  .onMessage = [this](std::string_view text) { messages += text; }};
        ASSERT_TRUE(CreateOrResizeDevice(program.device, 64, 64)) << program.device.error;
        program.layout = {
            .screenWidth = 64, .screenHeight = 64, .viewportWidth = 64, .viewportHeight = 64};
        ASSERT_TRUE(CreateScene(program));
    }
    SceneRecord& Scene() { return *CurrentSession(program).scenes->mainScene; }
    bool Show(Project project, const ProjectOpenOptions& options = {}) {
        std::string error;
        return ShowProjectNow(program, std::move(project), "/games/level.ovq", options, error);
    }

    const TemporaryFolder cache{testing::TempDir()};
    std::string messages;
    EditorProgram program;
};

Project MakeProject(std::initializer_list<const char*> addedNames) {
    Project project;
    AddInwardBox(*project.scene, {0, 0, 0}, {20, 20, 20}, 0);
    for (const char* name : addedNames) {
        auto object = std::make_unique<Object3D>();
        CreateBoxMesh(*object, 1, 1, 1);
        object->name = name;
        AddAddedObject(*project.scene, std::move(object));
    }
    for (const auto& object : project.scene->addedObjects) {
        SetAllFaceTextures(*object, noTexture);
    }
    SetAllFaceTextures(*project.scene->worldObjects[0], noTexture);
    return project;
}

} // namespace

TEST_F(ProjectOpeningTest, ShowsTheProjectAndNamesIt) {
    ASSERT_TRUE(Show(MakeProject({"table", "NAV0", "TAG"})));
    EXPECT_EQ(messages, "");
    EXPECT_EQ(ProjectFolder(CurrentSession(program).project), "/games");
    EXPECT_EQ(CurrentTab(program).title, "level.ovq");
    EXPECT_TRUE(Scene().addedStates[0].visible);
    EXPECT_TRUE(Scene().addedStates[1].visible); // only games hide markers
    EXPECT_TRUE(Scene().addedStates[2].visible);
    EXPECT_NE(Scene().worldStates[0].buffer, nullptr);
    EXPECT_NE(Scene().addedStates[0].buffer, nullptr);
}

TEST_F(ProjectOpeningTest, ReadsWhatNamesAndTheDescriptionSay) {
    Project project =
        MakeProject({"NAVADD2", "NAV0", "Cube.001 (Bär)", "NAV0", "", "NAV.1", "\xff\xfe"});
    project.scene->worldObjects[0]->name = "a\x01";
    project.scene->description = "For two: SPLITPAD";
    ASSERT_TRUE(Show(std::move(project)));
    EXPECT_EQ(Scene().worldObjects[0]->collisionSource, 1);
    EXPECT_EQ(Scene().addedObjects[2]->collisionSource, 0);
    EXPECT_EQ(Scene().addedObjects[0]->collisionSource, -1);
    EXPECT_EQ(Scene().worldObjects[0]->name, "WORLD");
    EXPECT_EQ(Scene().addedObjects[2]->name, "Cube.001 (Bär)");
    EXPECT_EQ(Scene().addedObjects[4]->name, "ADDED");
    EXPECT_EQ(Scene().addedObjects[5]->name, "NAV.1");
    EXPECT_EQ(Scene().addedObjects[6]->name, "ADDED");
    EXPECT_TRUE(CurrentSession(program).project.splitViewPadMode);
    EXPECT_FALSE(CurrentSession(program).project.specialPadMode);
}

TEST_F(ProjectOpeningTest, NothingOfTheLastGameStays) {
    Session& session = CurrentSession(program);
    session.project.splitViewPadMode = true;
    session.lightning->currentThunderBank = 3;
    session.lightning->thunderBanks[0].push_back({});
    Scene().dayLightGlowOn = Scene().reflectionMode = true;
    ASSERT_TRUE(Show(MakeProject({})));
    EXPECT_FALSE(session.project.splitViewPadMode);
    EXPECT_EQ(session.lightning->currentThunderBank, 0);
    EXPECT_TRUE(session.lightning->thunderBanks[0].empty());
    EXPECT_FALSE(Scene().dayLightGlowOn || Scene().reflectionMode);
}

TEST_F(ProjectOpeningTest, TheFirstTabDropsItsCopyOfWhatIsOpenedInAnother) {
    Scenes& scenes = *CurrentSession(program).scenes;
    for (const char* path : {"/games/level.ovq", "/games/other.ovq"}) {
        AddSecondaryScene(scenes)->path = path;
    }
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    ASSERT_TRUE(Show(MakeProject({})));
    EXPECT_EQ(FindSecondaryScene(scenes, 0), nullptr);
    EXPECT_NE(FindSecondaryScene(scenes, 1), nullptr);
}

TEST_F(ProjectOpeningTest, MergedObjectsStandBesideTheCurrentOne) {
    ASSERT_TRUE(Show(MakeProject({"table"})));
    Scene().editTargetAdded = true;
    Scene().selectedObjectIndex[0] = 0;
    Scene().addedObjects[0]->x = 10;
    ASSERT_TRUE(Show(MakeProject({"chair", "lamp"}), {.merge = true}));
    ASSERT_EQ(AddedObjectCount(Scene()), 3);
    EXPECT_EQ(Scene().addedObjects[2]->x, 10);
    EXPECT_EQ(Scene().worldObjects[1]->x, 10);
    EXPECT_EQ(Scene().selectedObjectIndex[0], 1);
    EXPECT_TRUE(Scene().multiSelectMode);
    EXPECT_EQ(MarkedObjects(Scene()), (std::vector<ObjectRef>{{true, 1}, {true, 2}}));
}

TEST_F(ProjectOpeningTest, MergedObjectsMoveBesideTheCurrentOne) {
    ASSERT_TRUE(Show(MakeProject({"table"})));
    Scene().selectedObjectIndex[0] = 0;
    Scene().worldObjects[0]->x = 10;
    Project project = MakeProject({"bird"});
    KeyframeTrack& track = project.scene->keyframeTrack;
    ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(*project.scene), 1));
    track.addedObjects[0].keys[1].position.x = 3;
    ASSERT_TRUE(Show(std::move(project), {.merge = true}));
    EXPECT_EQ(Scene().keyframeTrack.addedObjects[1].keys[1].position.x, 13);
}

// Nothing was drawn yet, but there is work to lose.
TEST_F(ProjectOpeningTest, MergesKeepWhatANewProjectHas) {
    Scene().scripts[0] = "void OPEN() {}";
    ASSERT_TRUE(Show(MakeProject({"chair"}), {.merge = true}));
    EXPECT_EQ(Scene().scripts[0], "void OPEN() {}");
    EXPECT_EQ(CurrentSession(program).project.path, "");
}

// Without a current object they stay where their file has them, and are joined to the rooms there.
TEST_F(ProjectOpeningTest, MergedRoomsAreJoinedToThoseBesideThem) {
    const auto projectAt = [](float x) {
        Project project = MakeProject({});
        project.scene->worldObjects[0]->x = x;
        return project;
    };
    ASSERT_TRUE(Show(projectAt(3)));
    Scene().selectedObjectIndex[0] = -1;
    ASSERT_TRUE(Show(projectAt(23), {.merge = true}));
    EXPECT_EQ(Scene().worldObjects[1]->x, 23);
    EXPECT_EQ(Scene().worldStates[1].neighbours, std::vector<int>{0});

    Scene().selectedObjectIndex[0] = 1;
    ASSERT_TRUE(Show(projectAt(20), {.merge = true}));
    EXPECT_EQ(Scene().worldObjects[2]->x, 43);
    EXPECT_EQ(Scene().worldStates[2].neighbours, std::vector<int>{1});
}

TEST_F(ProjectOpeningTest, TellsOfScriptsAndTexturesThatDontWork) {
    Project project = MakeProject({"a", "b", "c"});
    project.scene->worldObjects[0]->faces[1].nt = 40;
    project.scene->addedObjects[2]->faces[0].nt = 7;
    project.scene->scripts[0] = "void OPEN() { nonsense( }";
    ASSERT_TRUE(Show(std::move(project)));
    EXPECT_EQ(messages,
              "Pseudo-C Script is corrupted or unworking.\n\nIn line 1, In function OPEN, \"}\" -> "
              "[unknown operand or variable not defined...]"
              "(!!!) ERROR TEXTURES World: 0 - Added: 2");
}

TEST_F(ProjectOpeningTest, WhatCantBeReadLeavesTheSceneOpen) {
    ASSERT_TRUE(Show(MakeProject({"table"})));
    std::string error;
    EXPECT_FALSE(OpenProjectNow(program, "/games/missing.ovq", error));
    EXPECT_NE(error, "");
    EXPECT_EQ(AddedObjectCount(Scene()), 1);
    EXPECT_EQ(ProjectName(CurrentSession(program).project), "level.ovq");
}

TEST_F(ProjectOpeningTest, NothingGoesOnInTheNextProject) {
    ASSERT_TRUE(Show(MakeProject({"table"})));
    EditorState& editor = CurrentEditor(program);
    editor.modes.freeRotationMode = editor.modes.brushingMode = true;
    editor.viewOptions.heightCut = HeightCut::Above;
    editor.animationPlayState = animationKeysMoved;
    editor.camera.cameraFocusOffset = {1, 2, 3};
    ViewOf(program).selectedBoneId = 1;
    ASSERT_TRUE(Show(MakeProject({"chair"})));
    EXPECT_FALSE(editor.modes.freeRotationMode || editor.modes.brushingMode);
    EXPECT_EQ(editor.viewOptions.heightCut, HeightCut::None);
    EXPECT_EQ(editor.animationPlayState, animationStopped);
    EXPECT_EQ(editor.camera.cameraFocusOffset, Vec3());
    EXPECT_EQ(ViewOf(program).selectedBoneId, -1);
}

TEST_F(ProjectOpeningTest, SavedProjectsOpenAgain) {
    Project project = MakeProject({"table", "chair"});
    const std::string script = "void OPEN() {} void LOOP() {} void CLOSE() {}";
    project.scene->scripts[0] = script;
    project.scene->legacyBuffer = "first\nsecond";
    ASSERT_TRUE(Show(std::move(project)));
    EXPECT_EQ(CurrentSession(program).editor->operationJournal.size(), 2u);
    Scene().orbitAngles = {100, -200, 30};
    MakeCurrent(Scene(), {true, 1});
    LookBeside(program, {1, 2, 3});
    Scene().addedObjects[1]->x = 5;
    Scene().pointCloudSize = 400;
    SetCurrentLightColour(Scene(), {0, 0.5f, 1});
    int& shadows = SessionShare<ViewSwitches>(CurrentSession(program)).shadowsEnabled;
    shadows = 2;

    const std::string path = JoinPath(cache.Path(), "saved.ovq");
    std::string error;
    ASSERT_TRUE(SaveProjectNow(program, path, {}, error)) << error;
    EXPECT_EQ(ProjectName(CurrentSession(program).project), "saved.ovq");
    EXPECT_FALSE(SaveProjectNow(program, "/nowhere/saved.ovq", {}, error));
    EXPECT_EQ(ProjectName(CurrentSession(program).project), "saved.ovq");

    ASSERT_TRUE(Show(MakeProject({})));
    EXPECT_EQ(shadows, 0);
    Scene().pointCloudSize = 100;
    SetCurrentLightColour(Scene(), {1, 1, 1});
    ASSERT_TRUE(OpenProjectNow(program, path, error)) << error;
    EXPECT_EQ(messages, "");
    EXPECT_EQ(CurrentLightColour(Scene()), (Vec3{0, 0.5f, 1}));
    EXPECT_EQ(CurrentEditor(program).viewOptions.pointCloudRadius, 400);
    EXPECT_EQ(shadows, 2);
    ASSERT_EQ(AddedObjectCount(Scene()), 2);
    EXPECT_EQ(Scene().addedObjects[1]->name, "chair");
    EXPECT_EQ(Scene().scripts[0], script);
    EXPECT_EQ(Scene().orbitAngles.distance, 30);
    LookAtNewCurrentObject(program);
    EXPECT_EQ(CurrentEditor(program).camera.cameraFocusOffset, (Vec3{1, 2, 3}));
    EXPECT_FALSE(Scene().thumbnailPng.empty());
}

TEST_F(ProjectOpeningTest, CameraKeysPlayAfterARestart) {
    for (const bool moves : {true, false}) {
        Project project = MakeProject({"table"});
        KeyframeTrack& track = project.scene->keyframeTrack;
        ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(*project.scene), 4));
        track.cameraKeys[3].eye.x += moves ? 5 : 0;
        ASSERT_TRUE(Show(std::move(project)));
        EXPECT_EQ(CurrentSession(program).game->options.cameraAnimation, moves);
    }
}

// The Sculpt mode goes on, and can still take them back.
TEST_F(ProjectOpeningTest, FacesThatAreBeingBuiltAreSaved) {
    ASSERT_TRUE(Show(MakeProject({})));
    StartFaceBuilding(program, -1);
    SculptTool& tool = CurrentEditor(program).shares.Get<SculptTool>();
    const std::string path = JoinPath(cache.Path(), "built.ovq");
    std::string error;
    for (const int faces : {1, 2}) {
        tool.sculptPoints = {{0, 0, 0}, {1, 0, 0}, {1, static_cast<float>(faces), 0}};
        AddSculptFaces(tool, {0, 0, 1}, [](const Vec3&) { return -1; });
        ASSERT_TRUE(SaveProjectNow(program, path, {}, error)) << error;
        ASSERT_EQ(WorldObjectCount(Scene()), 2);
        EXPECT_EQ(FaceCount(*Scene().worldObjects[1]), faces);
    }
    UndoSculptStep(tool);
    EndFaceBuilding(program);
    ASSERT_EQ(WorldObjectCount(Scene()), 2);
    EXPECT_EQ(FaceCount(*Scene().worldObjects[1]), 1);

    // The object is what the mode shows at its end, whatever was saved or undone before.
    for (const bool isTakenBack : {false, true}) {
        StartFaceBuilding(program, isTakenBack ? -1 : 1);
        tool.sculptPoints = {{5, 0, 0}, {6, 0, 0}, {6, 1, 0}};
        AddSculptFaces(tool, {0, 0, 1}, [](const Vec3&) { return -1; });
        ASSERT_TRUE(SaveProjectNow(program, path, {}, error)) << error;
        if (isTakenBack) {
            UndoSculptStep(tool);
        } else {
            ASSERT_TRUE(UndoLastStep(program));
        }
        EndFaceBuilding(program);
        ASSERT_EQ(WorldObjectCount(Scene()), 2);
        EXPECT_EQ(FaceCount(*Scene().worldObjects[1]), 2);
    }
}

TEST_F(ProjectOpeningTest, ThumbnailsHaveNothingOfTheLastFrame) {
    ASSERT_TRUE(Show(MakeProject({"table"})));
    const auto capture = [this](float distance) {
        Scene().orbitAngles = {100, -200, distance};
        return CaptureViewThumbnail(program);
    };
    const std::vector<uint8_t> far = capture(30);
    EXPECT_NE(capture(4), far);
    EXPECT_EQ(capture(30), far);
    MakeCurrent(Scene(), {false, 0});
    const std::vector<uint8_t> room = capture(30);
    CurrentEditor(program).modes.sculptMode = true; // which hides it in the view
    EXPECT_EQ(capture(30), room);
}

TEST_F(ProjectOpeningTest, BakedLightIsSavedUntilAMergeEndsIt) {
    const std::string path = JoinPath(cache.Path(), "baked.ovq");
    Project project = MakeProject({});
    project.scene->superRender = true;
    project.scene->lightmapSize = 32;
    std::string error;
    ASSERT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
    ASSERT_TRUE(OpenProjectNow(program, path, error)) << error;
    for (const char* before :
         {"in its light", "in the working view", "without lightmaps", "merged"}) {
        SCOPED_TRACE(before);
        const bool isMerged = before == std::string("merged");
        const bool withLightmaps = before != std::string("without lightmaps");
        Scene().superRender = before == std::string("in its light");
        ASSERT_TRUE(!isMerged || Show(MakeProject({"chair"}), {.merge = true}));
        ASSERT_TRUE(SaveProjectNow(program, path, {.lightmaps = withLightmaps}, error)) << error;
        EXPECT_EQ(ReadProjectSummary(path, error).value().header.worldPrecalcVersion == 0,
                  isMerged);
        ASSERT_TRUE(OpenProjectNow(program, path, error)) << error;
        EXPECT_EQ(Scene().superRender, !isMerged);
        EXPECT_EQ(Scene().lightmapSize, 32);
    }
}

// A castle may be built of added objects alone.
TEST_F(ProjectOpeningTest, LitProjectsOpenLitWithoutWorldObjects) {
    const std::string path = JoinPath(cache.Path(), "castle.ovq");
    Project project;
    auto wall = std::make_unique<Object3D>();
    CreateBoxMesh(*wall, 4, 3, 0.3f);
    SetAllFaceTextures(*wall, noTexture);
    AddAddedObject(*project.scene, std::move(wall));
    project.scene->superRender = true;
    std::string error;
    ASSERT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
    ASSERT_TRUE(OpenProjectNow(program, path, error)) << error;
    EXPECT_TRUE(Scene().superRender);
}

// A bank keeps the script of the project that it was made of, which may not compile here.
TEST_F(ProjectOpeningTest, DroppedBankComesBeforeTheFirstProject) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    Application application("test");
    std::vector<std::string> paths;
    for (const std::string name : {"first.ovq", "pictures.bank", "second.ovq"}) {
        const bool isBank = name.ends_with("bank");
        Project project = MakeProject({});
        project.scene->scripts[0] = isBank ? "nonsense(" : "";
        paths.push_back(JoinPath(cache.Path(), name));
        std::string error;
        ASSERT_TRUE(SaveProjectFile(project, paths.back(), {.textureBank = isBank}, error));
    }
    DoOpenDroppedFiles(program, paths);
    while (program.opening != nullptr) {
        HandleWaitingEvents();
    }
    EXPECT_EQ(CurrentSession(program).project.previousName, "pictures.bank");
    EXPECT_EQ(ProjectName(CurrentSession(program).project), "first.ovq");
}

TEST_F(ProjectOpeningTest, GamesTakeTheirFilesToAnotherFolder) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    Application application("test");
    constexpr int saveWithFiles = 1;
    const TemporaryFolder other{testing::TempDir()};
    const std::string rules = "#define LIVES 3";
    ASSERT_TRUE(SaveTextFile(JoinPath(cache.Path(), "rules.txt"), rules));
    ASSERT_TRUE(SaveTextFile(JoinPath(other.Path(), "rules.txt"), "of an older game"));
    CurrentSession(program).project.path = JoinPath(cache.Path(), "game.ovq");
    ASSERT_TRUE(SaveTextFile(JoinPath(cache.Path(), "game.ovq"), "as it was saved last"));
    Scene().scripts[0] = "#include \"rules.txt\"\n// \"game.ovq\" starts it anew.";
    RunEdit(program, CommandId::PanelStep, [](Edit& edit) {
        edit.scene.description = "Three lives";
        return Done();
    });
    ShowSaveDialog(program);
    ASSERT_TRUE(AnswerFileQuestion({JoinPath(other.Path(), "game.ovq")}, saveWithFiles));
    EXPECT_EQ(ProjectFolder(CurrentSession(program).project), other.Path());
    ASSERT_EQ(Scene().packedFiles.size(), 1);
    EXPECT_EQ(Scene().packedFiles[0].path, "rules.txt");
    EXPECT_EQ(Scene().packedFiles[0].data.size(), rules.size());
    // They were packed after the step.
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().description, "");
    EXPECT_EQ(Scene().packedFiles.size(), 1);
}

TEST_F(ProjectOpeningTest, GamesAreGivenAwayAsTheyWerePlayed) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    Application application("test");
    constexpr int saveWithFiles = 1;
    const std::string level = JoinPath(cache.Path(), "level.ovq");
    const std::string path = JoinPath(cache.Path(), "game.ovq");
    std::string error;
    ASSERT_TRUE(SaveProjectNow(program, level, {}, error)) << error;
    CurrentSession(program).project.hasChanges = true; // F3 plays them
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    Scene().scripts[0] = "void OPEN() { secondarySceneLoad(1, \"level.ovq\"); }";
    CurrentSession(program).project.path = path;
    const auto press = [](const char* button) {
        ASSERT_NE(TopDialog(), nullptr) << button;
        TopDialog()->Press(TopDialog()->IdOf(button));
    };
    const auto save = [&](const char* answer) {
        ShowSaveDialog(program);
        ASSERT_TRUE(AnswerFileQuestion({path}, saveWithFiles));
        if (FileExists(path)) {
            press("Ok");
        }
        press(answer);
    };
    save("Forget");
    EXPECT_FALSE(FileExists(path));
    save("Save anyway");
    ASSERT_EQ(Scene().packedFiles.size(), 1);

    program.tabs.tabs[0]->session->project.hasChanges = false;
    const auto saveOldLevel = [&](const char* text) {
        Scene().packedFiles.at(0).checksumBeside = {}; // as an earlier version has saved it
        using Time = std::filesystem::file_time_type;
        ASSERT_TRUE(SaveTextFile(level, text));
        std::filesystem::last_write_time(level, Time::clock::now() - std::chrono::hours(1));
    };
    saveOldLevel("old");
    for (const auto& [answer, isPacked] :
         {std::pair("Keep", false), std::pair("Pack them", true)}) {
        save(answer);
        EXPECT_EQ(Scene().packedFiles.at(0).data.size() == 3, isPacked) << answer;
    }

    // All that speaks against it, one after the other.
    program.tabs.tabs[0]->session->project.hasChanges = true;
    Scene().scripts[0] += "\n#include \"missing.txt\"";
    saveOldLevel("older");
    ASSERT_TRUE(SaveTextFile(path, "theirs"));
    save("Save");
    for (const char* answer : {"Save anyway", "Pack them"}) {
        press(answer);
    }
    EXPECT_EQ(ReadTextFile(path), "theirs");
    press("Replace");
    EXPECT_NE(ReadTextFile(path), "theirs");
    EXPECT_EQ(Scene().packedFiles.at(0).data.size(), 5);
}

TEST_F(ProjectOpeningTest, UnsavedLevelsAreNamedWithTheirFolders) {
    const std::vector<std::string> levels = {"/games/town/level.ovq", "/games/cave/level.ovq"};
    for (const std::string& level : levels) {
        CurrentSession(program).project.path = level;
        CurrentSession(program).project.hasChanges = true;
        ASSERT_TRUE(CreateScene(program));
        ShowSceneTab(program, program.tabs.current + 1);
    }
    CurrentSession(program).project.path = "/games/game.ovq";
    const std::string question =
        UnsavedLevelsQuestion(program, {levels[0], levels[1], levels[0], "/games/saved.ovq"});
    EXPECT_THAT(question, testing::EndsWith("\n\ntown/level.ovq\ncave/level.ovq"));
}

TEST_F(ProjectOpeningTest, WorkOfAnotherEditorIsCopiedBeforeItIsReplaced) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    Application application("test");
    const std::string path = JoinPath(cache.Path(), "shared.ovq");
    std::string error;
    ASSERT_TRUE(SaveProjectNow(program, path, {}, error)) << error;
    ASSERT_TRUE(SaveTextFile(path, "theirs"));
    for (const char* answer : {"Forget", "Replace"}) {
        SaveShownProject(program);
        ASSERT_NE(TopDialog(), nullptr);
        TopDialog()->Press(TopDialog()->IdOf(answer));
        EXPECT_EQ(ReadTextFile(path) == "theirs", answer == std::string("Forget"));
    }
    SaveShownProject(program);
    SaveShownProject(program);
    EXPECT_EQ(TopDialog(), nullptr);
    int copies = 0;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(program.folders.backups)) {
        copies += entry.is_regular_file() && ReadTextFile(entry.path().string()) == "theirs";
    }
    EXPECT_EQ(copies, 1);

    // In two tabs it would replace its own.
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    OpenProjectFiles(program, {path});
    EXPECT_EQ(program.opening, nullptr);
    EXPECT_EQ(program.tabs.current, 0);

    ShowSceneTab(program, 1);
    ASSERT_TRUE(SaveProjectNow(program, path, {}, error)) << error;
    EXPECT_TRUE(HasFileChanged(*program.tabs.tabs[0]->session)) << "no file has its work";
    EXPECT_FALSE(HasFileChanged(*program.tabs.tabs[1]->session));

    // The next saves replace what lies among the backups, so work on one gets another place.
    const std::string backup = JoinPath(program.folders.backups, "1_shared.ovq");
    ASSERT_TRUE(SaveProjectNow(program, backup, {}, error)) << error;
    SaveShownProject(program);
    ASSERT_NE(TopDialog(), nullptr);
    EXPECT_EQ(TopDialog()->Title(), "Save OVQ");
    TopDialog()->Press(TopDialog()->IdOf("Forget"));
}

TEST_F(ProjectOpeningTest, OnlyTheNewestCopiesOfOthersWorkStay) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    Application application("test");
    const std::string backups = program.folders.backups;
    const auto keepOld = [&](const std::string& path) {
        return MakeFolder(FolderOfPath(path)) && SaveTextFile(path, "theirs");
    };
    const std::string oldEffect = JoinPath(backups, "replaced 2019-12-31/sea.shd");
    ASSERT_TRUE(keepOld(oldEffect));
    for (int day = 10; day < 25; day++) { // a wrong clock has dated them ahead
        ASSERT_TRUE(keepOld(JoinPath(backups, Joined("replaced 2999-01-", day, "/a.ovq"))));
    }
    const auto save = [&](const char* name) {
        ShowSaveDialog(program);
        const std::string path = JoinPath(cache.Path(), name);
        const bool isOld = FileExists(path);
        ASSERT_TRUE(AnswerFileQuestion({path}));
        if (isOld) {
            TopDialog()->Press(TopDialog()->IdOf("Ok"));
        }
        EXPECT_EQ(TopDialog(), nullptr);
    };
    ASSERT_TRUE(SaveTextFile(JoinPath(cache.Path(), "a.ovq"), "theirs"));
    save("a.ovq");
    EXPECT_EQ(ListFolder(backups)->size(), 11u);
    EXPECT_TRUE(FileExists(oldEffect)) << "projects have pushed it out";
    EXPECT_TRUE(FolderExists(JoinPath(backups, "replaced 2999-01-16")));
    EXPECT_FALSE(FolderExists(JoinPath(backups, "replaced 2999-01-15"))) << "not the new one";

    // Those that the tab has written itself get no folders.
    for (const char* name : {"b.ovq", "a.ovq", "b.ovq"}) {
        save(name);
    }
    EXPECT_TRUE(FolderExists(JoinPath(backups, "replaced 2999-01-16")));
}

// The window goes on while the file is read; a second load waits for the first one's end, and the
// user can stop it.
TEST_F(ProjectOpeningTest, OpensFilesBehindADialog) {
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    Application application("test");
    const std::string path = JoinPath(cache.Path(), "empty.ovq");
    ASSERT_TRUE(SaveWholeFile(path, WriteProjectHeader({})));
    for (const bool isStopped : {false, true}) {
        ASSERT_TRUE(Show(MakeProject({"table"})));
        OpenProjectFiles(program, {path});
        const std::shared_ptr<Dialog> dialog = TopDialog();
        ASSERT_NE(dialog, nullptr);
        EXPECT_EQ(dialog->Title(), "Loading...");
        OpenProjectFiles(program, {path});
        EXPECT_EQ(TopDialog(), dialog);
        if (isStopped) {
            dialog->PressEscape();
        }
        while (program.opening != nullptr) {
            HandleWaitingEvents();
        }
        EXPECT_EQ(TopDialog(), nullptr);
        EXPECT_EQ(AddedObjectCount(Scene()), isStopped ? 1 : 0);
        EXPECT_EQ(ProjectName(CurrentSession(program).project),
                  isStopped ? "level.ovq" : "empty.ovq");
    }

    CurrentSession(program).project.hasChanges = true;
    OpenProjectFiles(program, {JoinPath(cache.Path(), "missing.ovq")});
    ASSERT_NE(TopDialog(), nullptr);
    TopDialog()->Press(TopDialog()->IdOf("Load without saving"));
    ASSERT_NE(TopDialog(), nullptr);
    EXPECT_EQ(TopDialog()->Title(), "Attention");
    EXPECT_EQ(program.opening, nullptr);
}
