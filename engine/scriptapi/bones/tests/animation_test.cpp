// What needs keys or effects that the scene of the test scripts doesn't have.

#include "engine/animation/keyframe_track.h"
#include "engine/game/draw_sequence.h"
#include "engine/game/run_shares.h"
#include "engine/game/thread_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/render/effect_object.h"
#include "engine/render/effect_sources.h"
#include "engine/scriptapi/testing/tests/test_game.h"

namespace {

using testing::ElementsAre;

// Keys 0 to 10, in which added object 1 goes along x from 0 to 10.
void GiveAnimation(SceneRecord& scene) {
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 10));
    for (float x = 0; AddedObjectKey & key : scene.keyframeTrack.addedObjects[1].keys) {
        key.position.x = x++;
    }
}

// Key n has all vertices of added object 0 at (n, 0, 0).
void GiveVertexKeys(SceneRecord& scene) {
    Object3D& box = *scene.addedObjects[0];
    for (const float x : {0.0f, 1.0f, 2.0f}) {
        box.keys.push_back(
            {"", std::vector<KeyVertex>(box.vertices.size(), {{x, 0, 0}, {1, 0, 0}})});
    }
}

TEST(KeyframeFunctions, InterpolateUntilAWrittenKeyHolds) {
    TestGame game;
    GiveAnimation(game.scene);
    EXPECT_THAT(game.Run(R"(
        vector v;
        globalAnimationCoo(0, 2, 0);
        interpolationAnimWorldObjectAdded(1, 3, 4, 0.5); getPositionAnimAdded(1, v); LOGall(v);
        setAnimPositionsAdded(3, 1, 7, 0, 0);
        interpolationAnimWorldObjectAdded(1, 3, 4, 0.5); getPositionAnimAdded(1, v); LOGall(v);
        positionAnimWorldObjectAdded(1, 4, v); LOGall(v, getAnimNb());
        LOGerror(getAnimCamera(11, v));)"),
                ElementsAre("3.5 2 0", "7 2 0", "4 0 0 10",
                            "-1: Overbounds (getAnimCamera in OPEN) 11 of [0..11]"));
    game.Stop();
    EXPECT_EQ(game.scene.keyframeTrack.addedObjects[1].keys[3].position.x, 3);
    EXPECT_EQ(StaticKeyFlag(game.scene.keyframeTrack, 3), 0);
}

TEST(KeyframeFunctions, LoopChoosesTheMomentOfItsFrame) {
    TestGame game;
    GiveAnimation(game.scene);
    game.session.game->fixedFrameStep = 1;
    game.Compile("void OPEN() { } void LOOP() { setDT(5); } void CLOSE() { }");
    game.Start();
    game.Frames(1);
    EXPECT_NEAR(game.scene.addedObjects[1]->x, 5.01f, 0.001f);
}

TEST(KeyframeFunctions, LeaveAloneWhatLoopHasChosen) {
    TestGame game;
    GiveAnimation(game.scene);
    GiveVertexKeys(game.scene);
    game.Compile(
        "matrix m; void OPEN() { toggleAddedAnim(2, 0); m.Id(); m.a41 = 7; }"
        "void LOOP() { setAddedMorph(0, 0, 2, 0.5);"
        "setAddedMatrix(2, m); toggleAddedMatrices(2, 1); }");
    game.Start();
    game.Frames(2);
    EXPECT_EQ(game.scene.addedStates[0].morphKey2, 2);
    EXPECT_EQ(game.scene.addedObjects[2]->placementMatrix[12], 7);
}

TEST(KeyframeFunctions, GoOnInPlayersAfterAnError) {
    TestGame game;
    GiveAnimation(game.scene);
    game.host.isPlayer = true;
    game.Compile("vector v; void LOOP() { getAnimCamera(99, v); }");
    game.Start();
    game.Frames(3);
    EXPECT_NEAR(game.scene.addedObjects[1]->x, 0.03f, 0.001f);
}

TEST(BoneNames, MeetTheTextsOfScripts) {
    TestGame game;
    game.scene.worldSkeletons[1]->bones[1].name = "t\u00eate";
    EXPECT_THAT(game.Run("LOGi(getWOTreeIndexBoneByName(1, \"t\xEAte\"));"), ElementsAre("1"));
}

// The scene isn't baked. The figure's own position stays (-4, 4, 0).
TEST(JointFunctions, FollowTheMatrixThatAScriptHasSet) {
    TestGame game;
    EXPECT_THAT(game.Run(R"(
        matrix m; vector local; vector v;
        getAddedMatrix(2, m); setWorldMatrix(1, m);
        getLocalXYZPivotBonesTree(1, 1, local);
        getXYZPivotBonesTree(1, 1, v); LOGf(v.x - local.x);
        drawTreeSetWO(1); drawTreeAnimMatrix(1);
        drawTreeGetPositionPivotBone(1, v); LOGf(v.x - local.x);)"),
                ElementsAre("6", "6"));
}

TEST(TextSlotFunctions, SequencesFollowTheWrappedClock) {
    TestGame game;
    GiveAnimation(game.scene);
    GiveVertexKeys(game.scene);
    EXPECT_THAT(game.Run(R"(
        vector v;
        v.z = 40; setEulersKeyBonesTree(1, 2, 1, v);
        setDT(23);
        resetBonesAnim(0, "FIG", 1); setBonesAnim(0, 0, 10, 0, 5, 0); playAnim(0, 1);
        getWorldBonesEulers(1, 1, v); LOGall(v);
        resetMorphAnim(1, "X0", 1); setMorphAnim(1, 0, 10, 0, 5, 0); playAnim(1, 1);
        LOGf(getObjectWAddnX(0, 0));)"),
                ElementsAre("0 0 20", "1.5"));
}

TEST(TextSlotFunctions, TextIsDrawnWhereItsMoveHasIt) {
    TestGame game({.picture = true, .fonts = true, .width = 256, .height = 128});
    GiveAnimation(game.scene);
    game.Run(R"(
        setColor(0, 1, 0); addText(0, "H"); setTextOffPos(0, -0.5, -1);
        setTextAnim(0, -100, -101, 0, -1, 1, -1);
        setDT(5); playAnim(0, 1);)");
    int sum = 0, count = 0;
    for (int x = 0; x < 256; x += 2) {
        for (const int y : {20, 35}) {
            const std::array<int, 4> pixel = game.PixelAt(x, y);
            if (pixel[1] > 200 && pixel[0] < 50) {
                sum += x;
                count++;
            }
        }
    }
    ASSERT_GT(count, 0);
    EXPECT_NEAR(sum / count, 192, 8);
}

TEST(MorphFunctions, CalculateVerticesWithoutMovingThem) {
    TestGame game;
    GiveVertexKeys(game.scene);
    EXPECT_THAT(game.Run(R"(
        vector p; vector r; vector v;
        p.y = 3; r.z = 90;
        addedCalculateTreeMorphMatrix(0, p, r, 1, 2, 0.5); getAddedVertexCalc(0, 0, v); LOGall(v);
        LOGf(getObjectWAddnX(0, 0) * getObjectWAddnX(0, 0));
        setAddedMorph(0, -1, 9, 0.375); LOGf(getObjectWAddnX(0, 0));)"),
                ElementsAre("0 1.5 0", "0.25", "0.75"));
}

// Every way to pose must put the figure into the world once, and bone 1 has a translation too.
TEST(DrawTreeFunctions, PaletteHoldsTheBonesInTheWorld) {
    for (const std::string pose : {"drawTreeSetTranslate(1, v);", "drawTreeOwnerMatrix(\"Keep\");",
                                   "setWOTreeStoreKey(1, 3); drawTreeInterpolateKeys(3, 3, 0);"}) {
        SCOPED_TRACE(pose);
        TestGame game;
        game.Compile(
            "vector v; void Keep(int depth, int bone, matrix m) {} "
            "void OPEN() { v.x = 100; setWorldBonesTranslate(1, 1, v); drawTreeSetWO(1); } "
            "void LOOP() { " +
            pose + " }");
        game.Start();
        const auto effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, game.device);
        ASSERT_FALSE(
            SetEffectSource(*effect,
                            "[VERTEXFORMAT] XYZ [DEFINES] MATRIX PALETTE[2]; [TECHNIQUE] A "
                            "[PASS0] [POSITION] oPos = iPos *4 PALETTE[1]; "
                            "[SHADER] Out = vec4(1,0,0,1); [END]",
                            0));
        game.scene.scriptShaders[5].buffer = effect;
        DrawSequence& draw = ThreadShare<DrawSequence>(game.session);
        draw.drawShaderSlot = 5;
        Mat4Translate(draw.drawMatrix, 7, 0, 0);
        game.Frames();
        EXPECT_THAT(game.logged, ElementsAre());
        EXPECT_THAT(effect->effect->vertex.constants, testing::IsSupersetOf({7.0f, 107.0f}));
    }
}

} // namespace
