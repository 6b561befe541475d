#include <cstdlib>

#include "editor/history/run_edit.h"
#include "editor/tools/tests/view_fixture.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/shaping/impostors.h"
#include "engine/game/scene_render.h"
#include "engine/image/png.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/clouds/view_frustum.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/session/game_run.h"

namespace {

class ViewportTest : public ViewTest {
protected:
    std::array<int, 3> ColourAt(const Vec3& point) {
        const ScreenPoint seen = FindScreenPoint(program.device, point, {});
        return Pixel(static_cast<int>(seen.x), static_cast<int>(seen.y));
    }
};

} // namespace

TEST_F(ViewportTest, LinesCoverPixelsByTheirWidth) {
    BeginFrame(program.device);
    SetEditorView(program);
    ClearTarget(program.device, 0, 0, 0, 1);
    DrawScreenLines(program, Lines{{{10, 20.5f, 0}, {90, 20.5f, 0}},
                                   {{10, 40, 0}, {90, 40, 0}},
                                   {{50.5f, 90, 0}, {50.5f, 60, 0}, {.width = 3}}});
    ASSERT_TRUE(ReadBackBuffer(program.device, picture));
    for (const auto& [x, y, level] : {std::array{30, 19, 0},
                                      {30, 20, 255},
                                      {30, 21, 0},
                                      {30, 39, 128},
                                      {30, 40, 128},
                                      {48, 70, 0},
                                      {49, 70, 255},
                                      {51, 70, 255},
                                      {52, 70, 0}}) {
        EXPECT_NEAR(Pixel(x, y)[0], level, 3) << x << ' ' << y;
    }
}

TEST_F(ViewportTest, SurfacesFollowEditsAndMarks) {
    StartWithBoxes();
    const Vec3 onRight = {-3.4f, 0.4f, 1};
    Scene().lightDirection = {0, 0, -1};
    Frame();
    EXPECT_EQ(ColourAt(onRight), (std::array{255, 255, 255}));
    Scene().worldStates[right.index].boneList = std::make_unique<Skeleton>(); // poses nothing yet
    Frame();
    EXPECT_EQ(ColourAt(onRight), (std::array{255, 255, 255}));
    Mesh(right).ry = 180; // the same shape, but another side is lit
    Frame();
    EXPECT_GE(ColourAt(onRight)[0], 254);
    Scene().lightDirection = {0, 1, 0};
    Frame();
    EXPECT_NEAR(ColourAt(onRight)[0], 121, 2);
    Scene().multiSelectMode = StateOf(Scene(), right).selected = true;
    Frame();
    EXPECT_EQ(ColourAt(onRight)[0], 0);

    for (ObjectVertex& vertex : Mesh(right).vertices) {
        vertex.y -= 3;
    }
    Mesh(right).changed = true;
    Frame();
    EXPECT_GT(ColourAt(onRight)[0], 0);
}

// Copies that are grouped under one mesh stay as they were.
TEST_F(ViewportTest, InstancesLookLikeTheObjectsThatTheyReplace) {
    constexpr int brown = 7;
    struct Case {
        const char* name;
        float turn;
        int opacity;
        bool reflects = false, navigates = false;
    };
    for (const Case& c :
         {Case{"plain", 0, 100}, Case{"turned", 90, 100}, Case{"pane", 0, 50},
          Case{"reflecting", 90, 100, true}, Case{"navigation mesh", 0, 100, false, true}}) {
        SCOPED_TRACE(c.name);
        StartWithBoxes();
        ImageBuffer colour;
        ASSERT_TRUE(CreateImage(colour, 8, 8));
        for (size_t i = 0; i < colour.pixels.size(); i += 4) {
            std::ranges::copy(std::array<uint8_t, 4>{170, 110, 60, 255}, &colour.pixels[i]);
        }
        ASSERT_TRUE(TextureImageSet(Scene(), brown, colour, {.opacity = c.opacity}));
        Scene().lightDirection = {0.8f, 0, -0.6f};
        SetAllFaceTextures(Mesh(crate), brown);
        Mesh(crate).name = c.navigates ? "NAV" : "crate";
        for (ObjectFace& face : Mesh(crate).faces) {
            face.ref = c.opacity < 100 ? 1 : 0;
        }
        Mesh(crate).envMapped = c.reflects;
        Mesh(crate).changed = true;
        Mesh(right).x = 50;
        std::unique_ptr<Object3D> copy = DuplicateObject3D(Mesh(crate));
        copy->x = -3;
        copy->ry = c.turn;
        ASSERT_TRUE(AddNewObject(Scene(), true, std::move(copy)));
        MakeCurrent(Scene(), left);
        const Vec3 besideTheHandle = {-3.8f, 0.8f, 1};
        Frame();
        const std::array<int, 3> before = ColourAt(besideTheHandle);
        Edit edit = CurrentEdit(program);
        if (c.navigates) { // others would take its name away
            MakeCurrent(Scene(), crate);
            ASSERT_TRUE(IsDone(GroupSelectedForImpostors(edit)));
            MakeCurrent(Scene(), left);
        } else {
            ASSERT_TRUE(IsDone(GroupAllForImpostors(edit)));
        }
        for (const float size : {1.0f, 1.5f}) { // scripts scale them
            Object3D& instance = Mesh({true, 1});
            instance.placementMatrix = StandingPlacement(instance);
            for (int i = 0; i < 12; i++) {
                instance.placementMatrix[i] *= size;
            }
            instance.placedByMatrix = size != 1;
            Frame();
            const std::array<int, 3> after = ColourAt(besideTheHandle);
            for (int i = 0; i < 3; i++) {
                EXPECT_NEAR(after[i], before[i], 2) << i << " at size " << size;
            }
        }
    }
}

TEST_F(ViewportTest, RightShiftShowsFromWhereAScanWasSeen) {
    StartWithBoxes();
    Mesh(left).faces.resize(2); // else it looks to all sides
    Mesh(left).changed = true;
    Frame();
    Keys(program).keyStates[Key::RightShift] = 1;
    Frame();
    const std::array<Vec3, 5> pyramid = ObjectViewFrustum(Mesh(left));
    for (int i = 1; i <= 4; i++) {
        const std::array<int, 3> colour = ColourAt((pyramid[0] + pyramid[i]) * 0.5f);
        EXPECT_GT(colour[2], colour[0] + 100) << i; // blue
    }
}

TEST_F(ViewportTest, HeightCutHidesFromEyeAndPointer) {
    StartWithBoxes();
    Mesh(right).y = -2.5f;
    Mesh(crate).y = 0.5f;
    PointAt({-3, -2.5f, 0});
    Frame();
    EXPECT_EQ(ViewOf(program).hover.object, 1);
    EXPECT_EQ(GroundLevel(Scene()), 1);
    struct Case {
        HeightCut cut;
        float level;
        std::array<bool, 3> shown;
    };
    ViewOptions& options = CurrentEditor(program).viewOptions;
    options.heightCutObject = 0;
    for (const Case& c : {Case{HeightCut::Above, -1.5f, {true, true, true}},
                          Case{HeightCut::Above, -1, {true, false, true}},
                          Case{HeightCut::Above, 9, {true, false, false}},
                          Case{HeightCut::Behind, 0, {true, true, false}},
                          Case{HeightCut::Behind, -4, {true, false, false}}}) {
        options.heightCut = c.cut;
        options.heightCutValue = c.level;
        Frame();
        EXPECT_EQ((std::array{IsShownInView(program, left), IsShownInView(program, right),
                              IsShownInView(program, crate)}),
                  c.shown)
            << c.level;
        EXPECT_EQ(ViewOf(program).hover.object, c.shown[1] ? 1 : -1) << c.level;
    }

    Scene().superRender = true;
    options.heightCut = HeightCut::None;
    Frame();
    const std::vector<uint8_t> whole = picture.pixels;
    options.heightCut = HeightCut::Behind;
    options.heightCutValue = 0;
    Frame();
    EXPECT_FALSE(picture.pixels == whole) << "the crate is hidden";
    EXPECT_TRUE(StateOf(Scene(), crate).visible);

    // Scripts draw the scene without the editor's view.
    const auto drawByScript = [this] {
        BeginFrame(program.device);
        SetEditorView(program);
        ClearTarget(program.device, 0, 0, 0, 1);
        DrawSceneToTarget(CurrentSession(program), true);
        EXPECT_TRUE(ReadBackBuffer(program.device, picture));
        return picture.pixels;
    };
    const std::vector<uint8_t> cut = drawByScript();
    options.heightCut = HeightCut::None;
    EXPECT_FALSE(drawByScript() == cut);

    // Their pictures of what surrounds an object ask for nothing.
    Scene().superRender = false;
    for (const HeightCut plainCut : {HeightCut::Behind, HeightCut::None}) {
        options.heightCut = plainCut;
        Frame();
        EXPECT_EQ(StateOf(Scene(), crate).leftOut, plainCut == HeightCut::Behind);
    }
}

TEST_F(ViewportTest, ClonesShowTheirPosesAndLeaveTheirSources) {
    Mesh(Sample::room).status = dynamicStatus; // never drawn
    Scene().orbitAngles = {0, 0, 9};
    CurrentSession(program).game->gameRunActive = true;
    const std::vector<ObjectVertex> before = Mesh(Sample::morph).vertices;
    Frame();
    const std::vector<uint8_t> without = picture.pixels;
    for (const auto& [kind, source] : {std::pair{CloneKind::SkinnedWorldObject, Sample::figure},
                                       {CloneKind::KeyedWorldObject, Sample::morph},
                                       {CloneKind::AddedObject, Sample::crate},
                                       {CloneKind::KeyedAddedObject, Sample::flag}}) {
        Scene().clones = {
            {.source = source.index, .kind = kind, .position = {0, -1, 5}, .keyB = 1, .t = 0.5f}};
        Frame();
        EXPECT_FALSE(picture.pixels == without) << static_cast<int>(kind);
        const std::vector<uint8_t> usual = picture.pixels;
        Scene().clones[0].scale = {2, 2, 2};
        Frame();
        EXPECT_FALSE(picture.pixels == usual) << static_cast<int>(kind);
        Scene().clones[0].forceDraw = -1; // hidden
        Frame();
        EXPECT_TRUE(picture.pixels == without) << static_cast<int>(kind);
    }
    EXPECT_EQ(Position(Mesh(Sample::morph).vertices[3]), Position(before[3]));
    CurrentSession(program).game->gameRunActive = false;
}

TEST_F(ViewportTest, ScaledFiguresAreAsBrightAsOthers) {
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(Scene(), added)) {
            StateOf(Scene(), object).visible = false;
        }
    }
    SetAllFaceTextures(Mesh(Sample::figure), whiteTexture);
    Mesh(Sample::figure).changed = true;
    Scene().orbitAngles = {0, 0, 9};
    CurrentSession(program).game->gameRunActive = true;
    Frame();
    const std::vector<uint8_t> without = picture.pixels;
    const auto brightness = [&](float scale) {
        Scene().clones = {{.source = Sample::figure.index,
                           .kind = CloneKind::SkinnedWorldObject,
                           .position = {0, 0, 5},
                           .scale = {scale, scale, scale}}};
        Frame();
        int sum = 0, count = 0;
        for (size_t i = 0; i < without.size(); i += 4) {
            const bool isClone = picture.pixels[i] != without[i];
            sum += isClone ? picture.pixels[i] : 0;
            count += isClone;
        }
        EXPECT_GT(count, 0);
        return sum / std::max(count, 1);
    };
    const int usual = brightness(1);
    EXPECT_NEAR(brightness(0.5f), usual, 12);
    EXPECT_NEAR(brightness(2), usual, 12);
    CurrentSession(program).game->gameRunActive = false;
}

TEST_F(ViewportTest, ReflectingObjectsAreShaded) {
    StartWithBoxes();
    Mesh(right).x = 50;
    Mesh(crate).envMapped = true;
    Mesh(crate).changed = true;
    const auto seen = [&](const Vec3& light) {
        Scene().lightDirection = light;
        Frame();
        return ColourAt(StandingPosition(Mesh(crate)))[0];
    };
    const int lit = seen({0, 0, -1}), turnedAway = seen({0, 0, 1});
    EXPECT_GT(lit, turnedAway + 40);
    EXPECT_GT(turnedAway, 20);
}

TEST_F(ViewportTest, GamesHideTheLinksOfObjects) {
    StartWithSample();
    CurrentSession(program).game->gameRunActive = true;
    Frame();
    const std::vector<uint8_t> without = picture.pixels;
    Scene().addedLinks.push_back({.parent = 0, .child = 1, .offset = {0, -1, 0}});
    Frame();
    EXPECT_TRUE(picture.pixels == without);
    CurrentSession(program).game->gameRunActive = false;
    Frame();
    EXPECT_FALSE(picture.pixels == without);
}

// A game's hero is one, and the game moves him. Physics gives the bones their places in the world.
TEST_F(ViewportTest, GamesShowFiguresAlsoWithoutBakedLight) {
    Mesh(Sample::room).status = dynamicStatus; // never drawn
    Scene().orbitAngles = {0, 0, 9};
    CurrentSession(program).game->gameRunActive = true;
    const auto show = [this] {
        Frame();
        return picture.pixels;
    };
    for (const ObjectRef object : {Sample::figure, Sample::morph}) {
        PutObject(Mesh(object), {{0, 0, 4}, {}});
        const std::vector<uint8_t> seen = show();
        StateOf(Scene(), object).visible = false;
        EXPECT_FALSE(show() == seen) << object.index;
    }
    StateOf(Scene(), Sample::figure).visible = true;
    Skeleton& skeleton = *Scene().worldSkeletons[Sample::figure.index];
    skeleton.skinned = 1;
    const std::vector<uint8_t> upright = show();
    skeleton.boneMatrices = PoseInWorld(Scene(), Sample::figure);
    skeleton.poseCursor = 0;
    EXPECT_TRUE(show() == upright);
    for (Mat4& matrix : skeleton.boneMatrices) {
        Mat4Translate(matrix, 1, 0, 0);
    }
    EXPECT_FALSE(show() == upright);
    skeleton.poseCursor = -1;
    CurrentSession(program).game->gameRunActive = false;
}

// Animations and physics place it by a matrix.
TEST_F(ViewportTest, TheSelectionsBoxFollowsWhatAGameMoves) {
    StartWithBoxes();
    CurrentSession(program).game->gameRunActive = true;
    CurrentSession(program).game->options.showObjectInfo = true;
    Object3D& moved = Mesh(left);
    moved.placedByMatrix = true;
    for (const float x : {-2.0f, 2.0f}) {
        Mat4Translate(moved.placementMatrix = {}, x, 0, 0);
        Frame();
        EXPECT_NEAR(MiddleOfYellow(), FindScreenPoint(program.device, {x, 0, 0}, {}).x, 5);
    }
    CurrentSession(program).game->gameRunActive = false;
}

// A game that makes and deletes objects all the time needs no more and more memory.
TEST_F(ViewportTest, WhatGamesDeleteFreesItsBuffers) {
    StartWithBoxes();
    CurrentSession(program).game->gameRunActive = true;
    auto part = std::make_shared<VertexBuffer>();
    const std::weak_ptr<VertexBuffer> life = part;
    ViewBufferOf(program, crate)->linkedBuffer = std::move(part);
    DeleteObjects(Scene(), {&crate, 1});
    Frame();
    EXPECT_TRUE(life.expired());
    CurrentSession(program).game->gameRunActive = false;
}

// Also in a large scan, far from its middle, wherever they fall between the pixels.
TEST_F(ViewportTest, PointsOfCloudsAreSeenNearAndFar) {
    StartEmpty();
    std::vector<Vec3> points = {{0, -1, 496}};
    for (int i = -9; i <= 9; i++) {
        points.push_back({40.3f * static_cast<float>(i), 20.7f * static_cast<float>(i), -300});
    }
    auto cloud = std::make_unique<Object3D>();
    for (const Vec3& point : points) {
        SetPosition(cloud->vertices.emplace_back(), point);
        SetVertexColour(cloud->vertices.back(), {1, 0, 0, 1});
    }
    ASSERT_TRUE(AddNewObject(Scene(), false, std::move(cloud)));
    Scene().orbitAngles = {0, 0, 500};
    Frame();
    for (const Vec3& point : points) {
        const ScreenPoint seen = FindScreenPoint(program.device, point, {});
        int count = 0;
        for (int y = -3; y <= 3; y++) {
            for (int x = -3; x <= 3; x++) {
                count += Pixel(static_cast<int>(seen.x) + x, static_cast<int>(seen.y) + y) ==
                         std::array{255, 0, 0};
            }
        }
        EXPECT_GE(count, 1);
        EXPECT_LE(count, 25);
    }
}

TEST_F(ViewportTest, GlowAndMetaballsLieAroundTheirObjects) {
    StartWithBoxes();
    program.highlights->selectionPulseAngle = rightAngleRadians;
    Frame();
    const std::array<int, 3> glow = ColourAt({1.04f, -0.5f, 1});
    EXPECT_GT(glow[1], glow[2] + 30); // green

    const auto countBlue = [this] {
        int count = 0;
        for (size_t i = 0; i < picture.pixels.size() / 2; i += 4) {
            count += picture.pixels[i + 2] > picture.pixels[i] + 100 ? 1 : 0;
        }
        return count;
    };
    const int before = countBlue();
    Mesh(right).status = addingBallStatus;
    Frame();
    EXPECT_GT(countBlue(), before + 100);
}

// Both are selected then, and either may be nearer to the eye.
TEST_F(ViewportTest, CopiesOnTheirOriginalsAreNoBrighter) {
    StartWithBoxes();
    Scene().lightDirection = {0, 0, -0.3f};
    Scene().orbitAngles = {300, 0, 6}; // faces have a slope
    for (const float x : {-0.2f, 0.2f}) {
        Mesh(right).x = x;
        Scene().selectedObjectIndex[1] = -1;
        Frame();
        const std::array<int, 3> alone = ColourAt({0, 0, 1});
        Scene().selectedObjectIndex[1] = right.index;
        Frame();
        EXPECT_LT(alone[0], 200);
        EXPECT_NEAR(ColourAt({0, 0, 1})[0], alone[0], 2) << x;
    }
}

TEST_F(ViewportTest, EdgesShowOnBakedScenesAndDenseMeshes) {
    StartWithBoxes();
    Scene().superRender = true;
    Frame();
    const std::vector<uint8_t> plain = picture.pixels;
    CurrentEditor(program).viewOptions.detailsOverlay = true;
    Frame();
    EXPECT_FALSE(picture.pixels == plain);

    Scene().superRender = false;
    CreateGridMesh(Mesh(left), 4, 4, 280);
    SetAllFaceTextures(Mesh(left), whiteTexture);
    Mesh(left).status = exteriorStatus;
    Mesh(left).changed = true;
    Scene().orbitAngles.pitch = -700;
    Frame();
    EXPECT_GT(ColourAt({-1, 0, 1})[1], 120);
    Scene().faceSelectMode = true;
    Frame();
    EXPECT_LT(ColourAt({-1, 0, 1})[1], 20);
}

TEST_F(ViewportTest, SmoothPreviewsAreSeenThroughTheirObjects) {
    StartWithBoxes();
    const auto countDark = [this](float y) {
        int count = 0;
        for (float x = -0.8f; x < 0.8f; x += 0.02f) {
            count += ColourAt({x, y, 1})[1] < 60 ? 1 : 0;
        }
        return count;
    };
    EXPECT_EQ(countDark(0.1f), 0);
    Mesh(left).derivedMode = 1;
    Mesh(left).changed = true;
    Frame();
    EXPECT_GT(countDark(0.1f), 3);

    // They go along with the pose of a figure.
    auto skeleton = std::make_unique<Skeleton>();
    skeleton->skinned = 1;
    skeleton->root = 0;
    skeleton->bones.emplace_back().translation = {0, 1.2f, 0};
    skeleton->boneMatrices.resize(1);
    Scene().worldSkeletons[left.index] = std::move(skeleton);
    MakeCurrent(Scene(), right);
    Frame();
    EXPECT_GT(countDark(1.3f), 3);
    Mesh(left).derivedMode = 0;
    Frame();
    EXPECT_EQ(countDark(1.3f), 0);
}

// With BRACKFEN_PICTURES set to a folder, the pictures are saved there.
TEST_F(ViewportTest, DrawingLeavesTheProjectAsItIs) {
    const char* pictures = std::getenv("BRACKFEN_PICTURES");
    if (pictures != nullptr) {
        Resize(1100, 700);
    }
    EditorState& editor = CurrentEditor(program);
    editor.viewOptions.informationsOn = true;
    for (const SampleSelection& selection : SampleSelections()) {
        selection.select(Scene());
        Scene().orbitAngles = {400, -300, 9};
        editor.viewOptions.wireframeMode = !editor.viewOptions.wireframeMode;
        SyncSceneObjectsAfterEdit(program);
        const std::vector<uint8_t> before = SavedBytes();
        Frame();
        PointAt(StandingPosition(Mesh(Sample::block)));
        Frame();
        EXPECT_TRUE(SavedBytes() == before) << selection.name;
        if (pictures != nullptr) {
            EXPECT_TRUE(SavePngRgb(JoinPath(pictures, selection.name) + ".png", picture, 1));
        }
    }
}
