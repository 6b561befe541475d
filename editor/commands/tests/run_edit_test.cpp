#include <cmath>
#include <new>
#include <thread>

#include "editor/commands/tests/command_fixture.h"
#include "editor/history/undo_history.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/scene_tabs.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/scene_textures.h"
#include "engine/session/game_run.h"
#include "platform/ui/dialog.h"
#include "platform/ui/main_window.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using RunEditTest = CommandTest;

Outcome MoveBall(Edit& edit) {
    ObjectOf(edit.scene, Sample::ball).x += 1;
    JournalLine(edit, "MOVED");
    return Done();
}

// It forgets to set `changed`.
Outcome MoveVertex(Edit& edit) {
    ObjectOf(edit.scene, Sample::ball).vertices[0].x += 1;
    return Done();
}

Outcome PaintPixel(Edit& edit) {
    EditSlotPixels(edit.scene.textureSlots[1]).pixels[0] ^= 255;
    return Done();
}

} // namespace

TEST_F(RunEditTest, UndoBringsBackWhateverAnEditChanged) {
    struct Case {
        const char* name;
        void (*change)(SceneRecord&);
    };
    const Case cases[] = {
        {"a figure goes",
         [](SceneRecord& scene) { DeleteWorldObject(scene, Sample::figure.index); }},
        {"the source of an instance and a link goes",
         [](SceneRecord& scene) { DeleteAddedObject(scene, Sample::crate.index); }},
        {"all objects go",
         [](SceneRecord& scene) {
             DeleteAllAddedObjects(scene);
             DeleteAllWorldObjects(scene);
         }},
        {"an object changes its table",
         [](SceneRecord& scene) { ConvertObject(scene, Sample::morph); }},
        {"another order", [](SceneRecord& scene) { MoveObjectInTable(scene, Sample::tag, 0); }},
        {"another mesh",
         [](SceneRecord& scene) {
             ReplaceMesh(scene, Sample::crate, DuplicateObject3D(ObjectOf(scene, Sample::ground)),
                         ShapeIs::Other);
         }},
        {"a pose",
         [](SceneRecord& scene) {
             EditKeyPose(*scene.worldSkeletons[Sample::figure.index], 7, 2).euler.x = 5;
         }},
        {"a lamp goes", [](SceneRecord& scene) { DeleteSceneLight(scene, 0); }},
        {"a texture goes", [](SceneRecord& scene) { FreeSceneTextureAndBump(scene, 0); }},
        {"a script", [](SceneRecord& scene) { scene.scripts[0] = "void OPEN() {}"; }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        StartWithSample();
        const std::vector<uint8_t> before = SavedBytes();
        RunEdit(program, CommandId::Delete, [&](Edit& edit) {
            c.change(edit.scene);
            return Done();
        });
        EXPECT_TRUE(CurrentSession(program).project.hasChanges);
        EXPECT_TRUE(SavedBytes() != before);
        EXPECT_TRUE(UndoLastStep(program));
        EXPECT_TRUE(SavedBytes() == before);
        EXPECT_EQ(FindSceneFaults(Scene()), "");
    }
}

TEST_F(RunEditTest, AChangedMeshGetsNewBuffersUnasked) {
    const uint64_t stamp = Mesh(Sample::ball).changed.Stamp();
    const uint64_t otherStamp = Mesh(Sample::block).changed.Stamp();
    RunEdit(program, 1, MoveVertex);
    EXPECT_NE(Mesh(Sample::ball).changed.Stamp(), stamp);
    EXPECT_EQ(Mesh(Sample::block).changed.Stamp(), otherStamp);
}

TEST_F(RunEditTest, FullNormalsTellTheirTimeOnce) {
    constexpr int setFullNormals = 57218;
    std::string& information = CurrentEditor(program).infoStatusText;
    MakeCurrent(Scene(), Sample::crate);
    RunCommand(setFullNormals);
    EXPECT_THAT(information, testing::MatchesRegex("Normals calculated in [0-9]+[.][0-9]+s"));
    information.clear();
    RunCommand(setFullNormals);
    EXPECT_EQ(information, "");
}

TEST_F(RunEditTest, WhatIsNotDoneLeavesNothing) {
    for (const Outcome& outcome : {Refused("No."), Cancelled()}) {
        const std::vector<uint8_t> before = SavedBytes();
        RunEdit(program, 1, [&](Edit& edit) {
            static_cast<void>(MoveBall(edit));
            DeleteWorldObject(edit.scene, 0);
            return outcome;
        });
        EXPECT_EQ(TakeMessages(), outcome.message);
        EXPECT_TRUE(SavedBytes() == before);
        EXPECT_THAT(Journal(), IsEmpty());
        EXPECT_THAT(UndoStepIds(program), IsEmpty());
        EXPECT_FALSE(CurrentSession(program).project.hasChanges);
    }
}

TEST_F(RunEditTest, SelectingMakesNoStepAndItsLineGoesWithTheStepBefore) {
    RunEdit(program, 1, MoveBall);
    RunEdit(program, 2, [](Edit& edit) {
        MakeCurrent(edit.scene, Sample::ground);
        ObjectOf(edit.scene, Sample::ground).faces[5].mark = 1;
        JournalCommandInt(edit, "SELECTED", Sample::ground.index);
        return Done();
    });
    EXPECT_THAT(UndoStepIds(program), ElementsAre(1));
    Scene().orbitAngles.yaw = 77;
    Scene().scripts[0] = "typed meanwhile";
    UndoLastStep(program);
    EXPECT_THAT(Journal(), IsEmpty());
    EXPECT_EQ(CurrentObject(Scene()), Sample::ball);
    EXPECT_EQ(Scene().orbitAngles.yaw, 77);
    EXPECT_EQ(Scene().scripts[0], "typed meanwhile");
}

TEST_F(RunEditTest, KeepsTheLastStepsOfEachTab) {
    const float start = Mesh(Sample::ball).x;
    for (int i = 0; i < maximumUndoDepth + 2; i++) {
        RunEdit(program, i, MoveBall);
    }
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    EXPECT_FALSE(UndoLastStep(program));
    ShowSceneTab(program, 0);
    while (UndoLastStep(program)) {
    }
    EXPECT_EQ(Mesh(Sample::ball).x, start + 2);
    EXPECT_EQ(Journal().size(), 2u);
}

TEST_F(RunEditTest, EightMovesOfVerticesAreOneStep) {
    Scene().vertexSelectMode = true;
    const float start = Mesh(Sample::ball).vertices[0].x;
    for (int i = 0; i < 10; i++) {
        RunEdit(program, CommandId::MoveXPlus, MoveVertex);
    }
    RunEdit(program, CommandId::RotateXPlus, MoveVertex);
    RunEdit(program, CommandId::MoveZMinus, MoveVertex);
    EXPECT_THAT(UndoStepIds(program), ElementsAre(CommandId::MoveZMinus, CommandId::RotateXPlus,
                                                  CommandId::MoveXPlus, CommandId::MoveXPlus));
    for (int i = 0; i < 3; i++) {
        UndoLastStep(program);
    }
    EXPECT_NEAR(Mesh(Sample::ball).vertices[0].x, start + 8, 1e-4);
}

TEST_F(RunEditTest, AQuestionRunsTheOperationAgainFromTheSameScene) {
    const float start = Mesh(Sample::ball).x;
    RunEdit(program, 1, [](Edit& edit) {
        static_cast<void>(MoveBall(edit));
        const bool isAnswered = TakeAnswer(edit) && TakeAnswer(edit);
        return isAnswered ? Done() : Question("Sure ?", {"Sure", "Forget"});
    });
    EXPECT_EQ(Mesh(Sample::ball).x, start + 1);
    EXPECT_THAT(Journal(), ElementsAre("MOVED"));
}

TEST_F(RunEditTest, LongWorkIsOneStepAndCancellingFreesTheEditorAtOnce) {
    const auto released = std::make_shared<std::atomic<bool>>(false);
    const Operation halve = [released](Edit& edit) {
        JournalLine(edit, "HALVED");
        const auto build = [released](Object3D& copy, JobControl&) {
            while (!*released) {
                std::this_thread::yield(); // deaf to its control, as a library's call is
            }
            copy.faces.resize(copy.faces.size() / 2);
            return DuplicateObject3D(copy);
        };
        return RebuildMeshesLater(edit, Targets(edit.scene), ShapeIs::Same, build, "Halving...");
    };
    const int faces = FaceCount(Mesh(Sample::ball));
    std::vector<OutcomeKind> ends;
    const EditOptions options = {.ended = [&](const Outcome& end) { ends.push_back(end.kind); }};

    RunEdit(program, 1, halve, options);
    RunEdit(program, 2, MoveBall, options);
    EXPECT_FALSE(UndoLastStep(program));
    CancelLongEdit(program);
    EXPECT_TRUE(program.workerDone);
    EXPECT_THAT(Journal(), IsEmpty());

    RunEdit(program, 3, halve, options);
    Scene().scripts[0] = "written meanwhile";
    *released = true;
    WaitForLongEdit(program);
    EXPECT_THAT(ends, ElementsAre(OutcomeKind::Refused, OutcomeKind::Cancelled, OutcomeKind::Done));
    EXPECT_EQ(FaceCount(Mesh(Sample::ball)), faces / 2);
    EXPECT_THAT(UndoStepIds(program), ElementsAre(3));
    EXPECT_THAT(Journal(), ElementsAre("HALVED"));

    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(FaceCount(Mesh(Sample::ball)), faces);
    EXPECT_EQ(Scene().scripts[0], "written meanwhile");
}

TEST_F(RunEditTest, TheUserAnswersQuestionsAndStopsLongWork) {
    MainWindow window({});
    program.window = &window;
    const Operation askThenWait = [](Edit& edit) {
        static_cast<void>(MoveBall(edit));
        const std::optional<int> answer = TakeAnswer(edit);
        if (answer != 0) {
            return answer ? Cancelled() : Question("Sure ?", {"Sure", "Forget"});
        }
        const auto wait = [](JobControl& control) {
            while (!control.cancelled) {
                std::this_thread::yield();
            }
        };
        return Later("Waiting...", {wait, MoveBall});
    };
    const float start = Mesh(Sample::ball).x;
    const auto answer = [&](int button) {
        RunEdit(program, 1, askThenWait);
        EXPECT_EQ(Mesh(Sample::ball).x, start); // while the question is open
        TopDialog()->Press(button);
        HandleWaitingEvents();
    };

    answer(2);
    EXPECT_TRUE(program.workerDone);

    answer(1);
    ASSERT_FALSE(program.workerDone);
    EXPECT_EQ(TopDialog(), nullptr); // work that is soon done leaves the keyboard to the user
    while (TopDialog() == nullptr) {
        HandleWaitingEvents();
    }
    EXPECT_EQ(TopDialog()->Title(), "Waiting...");
    TopDialog()->PressEscape();
    EXPECT_TRUE(program.workerDone);

    EXPECT_EQ(TopDialog(), nullptr);
    EXPECT_EQ(Mesh(Sample::ball).x, start);
    EXPECT_THAT(UndoStepIds(program), IsEmpty());
    program.window = nullptr;
}

TEST_F(RunEditTest, LongWorkWithoutMemoryIsRefused) {
    const float start = Mesh(Sample::ball).x;
    RunEdit(program, 1, [](Edit&) {
        return Later("Trying...", {[](JobControl&) { throw std::bad_alloc(); }, MoveBall});
    });
    WaitForLongEdit(program);
    EXPECT_THAT(TakeMessages(), testing::HasSubstr("not enough memory"));
    EXPECT_EQ(Mesh(Sample::ball).x, start);
}

// The key of the last three is held. Its second move takes back all that the step has changed.
TEST_F(RunEditTest, MovesOfVerticesGoOnFromWhereTheyBegan) {
    struct Move {
        int id, press;
        float way; // from the start
    };
    Scene().vertexSelectMode = true;
    const float start = Mesh(Sample::ball).vertices[0].x;
    for (const Move& move : {Move{CommandId::MoveXMinus, 1, -1}, Move{CommandId::MoveXPlus, 2, 2},
                             Move{CommandId::MoveXMinus, 3, 1}, Move{CommandId::MoveXMinus, 3, 0},
                             Move{CommandId::MoveXMinus, 3, -1}}) {
        program.input.press = move.press;
        RunEdit(program, move.id, [x = start + move.way](Edit& edit) {
            ObjectOf(edit.scene, Sample::ball).vertices[0].x = x;
            return Done();
        });
    }
    EXPECT_THAT(UndoStepIds(program), ElementsAre(CommandId::MoveXMinus));
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Mesh(Sample::ball).vertices[0].x, start);
}

TEST_F(RunEditTest, RepairsAPlaceThatIsNoNumber) {
    RunEdit(program, 1, [](Edit& edit) {
        Object3D& mesh = ObjectOf(edit.scene, Sample::morph);
        mesh.ry = mesh.vertices[2].x = std::nanf("");
        return Done();
    });
    EXPECT_THAT(TakeMessages(), testing::HasSubstr("(NaN)"));
    EXPECT_EQ(Mesh(Sample::morph).ry, 0);
    EXPECT_EQ(VertexCount(Mesh(Sample::morph)), 23);
    EXPECT_EQ(FindSceneFaults(Scene()), "");
}

TEST_F(RunEditTest, NothingIsEditedWhileAGameRuns) {
    RunEdit(program, 1, MoveBall);
    CurrentSession(program).game->gameRunActive = true;
    RunEdit(program, 2, MoveBall);
    EXPECT_EQ(TakeMessages(), animationPlayingMessage);
    EXPECT_FALSE(UndoLastStep(program));
    CurrentSession(program).game->gameRunActive = false;
    EXPECT_THAT(UndoStepIds(program), ElementsAre(1));
}

TEST_F(RunEditTest, OpeningForgetsTheStepsAndAddingAProjectIsOne) {
    const std::string path = JoinPath(folder.Path(), "sample.ovq");
    std::string error;
    ASSERT_TRUE(SaveProjectFile(Scene(), path, {}, error)) << error;
    RunEdit(program, 1, MoveBall);
    ASSERT_TRUE(OpenProjectNow(program, path, error)) << error;
    EXPECT_THAT(UndoStepIds(program), IsEmpty());

    const std::vector<uint8_t> before = SavedBytes();
    std::optional<Project> other = ReadProjectFile(path, {}, error);
    ASSERT_TRUE(other) << error;
    ASSERT_TRUE(ShowProjectNow(program, std::move(*other), path, {.merge = true}, error)) << error;
    EXPECT_EQ(AddedObjectCount(Scene()), 10);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(SavedBytes() == before);
}

TEST_F(RunEditTest, UndoBringsBackPixels) {
    const std::vector<uint8_t> before = Scene().textureSlots[1].picture.Held()->pixels;
    RunEdit(program, 1, PaintPixel);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(Scene().textureSlots[1].picture.Held()->pixels == before);
}

TEST(UndoLabels, NameTheSteps) {
    EXPECT_EQ(UndoLabelForCommand(CommandId::Delete), "delete");
    EXPECT_EQ(UndoLabelForCommand(1517), "add element");
    EXPECT_EQ(UndoLabelForCommand(40034), "do boolean add");
    EXPECT_EQ(UndoLabelForCommand(CommandId::DeleteLightStep), "delete light");
    EXPECT_EQ(UndoLabelForCommand(16382), "");
}
