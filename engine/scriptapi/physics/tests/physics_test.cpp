#include "engine/mesh/transforms.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/testing/tests/test_game.h"

// The accessory has bones of its own, which take the figure's pose in each frame.
TEST(Accessories, FollowTheirFigure) {
    TestGame game;
    game.scene.worldSkeletons[0] = std::make_unique<Skeleton>();
    game.scene.worldSkeletons[0]->root = 0;
    InitBone(*game.scene.worldSkeletons[0], -1, 0);
    game.Run("createPropNodeBonesTree(0, 1, 2);");
    game.scene.worldSkeletons[1]->bones[2].euler.z = 40;
    game.Frames();
    EXPECT_EQ(game.scene.worldSkeletons[0]->bones[2].euler.z, 40);
    game.Stop();
    EXPECT_EQ(CountBones(*game.scene.worldSkeletons[0]), 1);
}

TEST(Environments, EndWithTheGame) {
    TestGame game;
    game.Compile(
        "void OPEN() { createEnvPhysicVoid(0); addProp(0, 1); addPropClone(0, 0, 0);"
        "propDynamic(1); setWOtoDeformable(0, 1); }"
        "void LOOP() { calculateThreadedEnvPhysic(0, 1); waitThreadedEnvPhysic(0);"
        "calculateThreadedEnvPhysic(0, 1); }");
    game.Start();
    game.Frames(3);
    EXPECT_GE(game.scene.worldSkeletons[1]->poseCursor, 0); // the figure follows its parts
    EXPECT_TRUE(game.scene.addedObjects[1]->placedByMatrix);
    EXPECT_GT(game.scene.addedObjects[1]->placementMatrix[13], 0.5f);
    game.Stop();
    EXPECT_EQ(AddedObjectCount(game.scene), 3);
    EXPECT_FALSE(game.scene.addedObjects[1]->placedByMatrix);
    EXPECT_EQ(game.scene.addedProps[1], nullptr);
    EXPECT_TRUE(game.scene.clones.empty());
    EXPECT_LT(game.scene.worldSkeletons[1]->poseCursor, 0);
}

// From key 0 to key 1 in 100 steps.
TEST(Environments, GroundFollowsKeyframes) {
    TestGame game;
    SceneRecord& scene = game.scene;
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 2));
    scene.keyframeTrack.worldObjects[1].keys[1].position = {0, -10, 0};
    game.Compile(
        "void OPEN() { createEnvPhysicWOParams(0, 1, 0, 0); setEnvTransformationWO(0, 1); }"
        "void LOOP() { calculateEnvPhysic(0, 1); }");
    game.Start();
    game.Frames(50);
    const float seen = scene.worldObjects[1]->y; // in the next LOOP
    EXPECT_NEAR(seen, -3, 0.1f);                 // from y = 4
    game.Frames(1);
    const Object3D& ground = *SceneRunShare<ScenePhysics>(scene).environments[0]->meshes[0];
    EXPECT_NEAR(ground.y, seen, 1e-4f);

    // Backwards it comes round to the last key.
    scene.keyframeTrack.animationSpeed = -1300;
    game.Frames(3);
    EXPECT_GE(ground.y, -10);
    EXPECT_LE(ground.y, 4);
}

// As fast as the scene's own animation, which goes by time.
TEST(Environments, GroundFollowsKeyframesAtAnyFrameRate) {
    TestGame game;
    SceneRecord& scene = game.scene;
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 2));
    scene.keyframeTrack.worldObjects[1].keys[1].position = {0, -10, 0};
    game.Compile(
        "void OPEN() { createEnvPhysicWOParams(0, 1, 0, 0); setEnvTransformationWO(0, 1); }"
        "void LOOP() { calculateEnvPhysic(0, 0.5); }");
    game.Start();
    game.Frames(100);
    const Object3D& ground = *SceneRunShare<ScenePhysics>(scene).environments[0]->meshes[0];
    EXPECT_NEAR(ground.y, -3, 0.2f); // half of the way, from y = 4
}

// The environment has no mesh of its own: its first ground is the lift, which follows no keyframes.
TEST(Environments, LiftsArriveWhileAnObjectPlaysKeyframes) {
    TestGame game;
    SceneRecord& scene = game.scene;
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 2));
    game.Compile(
        "void OPEN() { createEnvPhysicVoid(0); setFullProcessingPhysic(1);"
        "setAddedXYZ(2, 0, 0, 0); addAddedToEnvPhysic(0, 2); setEnvAddPosition(0, 2, 0, -3, 0);"
        "setEnvTransformationWO(0, 1); }"
        "void LOOP() { calculateEnvPhysic(0, 2.5); }");
    game.Start();
    game.Frames(3);
    const Object3D& lift = *SceneRunShare<ScenePhysics>(scene).environments[0]->meshes[0];
    EXPECT_NEAR(lift.y, -3, 1e-4f);
}

// Their faces are stored inside out: a hollow one would let the body in.
TEST(Environments, WorldObjectsAreSolidGround) {
    TestGame game;
    TurnFacesRound(*game.scene.worldObjects[1]);
    game.Compile(
        "void OPEN() { createEnvPhysicWOParams(0, 1, 0, 0); setAddedXYZ(0, 0 - 4, 1, 0);"
        "setAddedTag(0, 0); addProp(0, 0); propDynamic(0); }"
        "void LOOP() { calculateEnvPhysic(0, 1); }");
    game.Start();
    game.Frames(120);
    EXPECT_NEAR(game.scene.addedProps[0]->position.y, 2.5f, 0.05f);
}

// Ground, and bodies of the whole mesh, are solid also where a clone is mirrored.
TEST(Environments, MirroredClonesAreSolid) {
    TestGame game;
    game.Compile(
        "void OPEN() { int i; createEnvPhysicVoid(0); addPlane(0, 0, -1, 0, 5);"
        "for (i = 0; i < 2; i++) { setCloneWOAsAdditionnal(i, 2);"
        "setCloneScale(i, -4, 1, 4); setClonePosition(i, 10 * i, 4.5, 0);"
        "setAddedXYZ(i, 10 * i, 3, 0); setAddedTag(i, 6); addProp(0, i); propDynamic(i); }"
        "addCloneToEnvPhysic(0, 0); addPropClone(0, 1, 3); cloneDynamic(1); }"
        "void LOOP() { calculateEnvPhysic(0, 1); }");
    game.Start();
    game.Frames(120);
    EXPECT_NEAR(game.scene.addedProps[0]->position.y, 3.5f, 0.02f);
    EXPECT_NEAR(game.scene.addedProps[1]->position.y, 3.5f, 0.02f);
}

TEST(Environments, MovedGroundKeepsItsScale) {
    TestGame game;
    Object3D& lift = *game.scene.addedObjects[2];
    lift.placementMatrix[0] = lift.placementMatrix[10] = 5;
    lift.placementRotation = lift.placementMatrix;
    lift.placedByMatrix = true;
    game.Compile(
        "float y; void OPEN() { createEnvPhysicVoid(0); addAddedToEnvPhysic(0, 2);"
        "setAddedXYZ(0, 2, -1.1, 2); setAddedTag(0, 0); addProp(0, 0); propDynamic(0); }"
        "void LOOP() { if (y < 1) { y += 0.01; } setEnvAddPosition(0, 2, 0, y, 0);"
        "calculateEnvPhysic(0, 1); }");
    game.Start();
    game.Frames(150);
    EXPECT_NEAR(game.scene.addedProps[0]->position.y, 0, 0.02f);
    EXPECT_EQ(StandingPlacement(lift)[0], 5); // as it is seen
}

// Some frames have no step of the physics, others several: the lift rises evenly in all.
TEST(Environments, StacksStandOnLiftsInStepsOfOneLength) {
    for (const char* frames : {"2 / 3.0", "0.4 + 2.6 * (n % 2)"}) {
        TestGame game;
        game.Compile(
            std::string("int n; float y, time; void OPEN() { int i; createEnvPhysicVoid(0);"
                        "setFullProcessingPhysic(1); setAddedXYZ(2, 0, 0, 0);"
                        "addAddedToEnvPhysic(0, 2); for (i = 0; i < 2; i++) {"
                        "setAddedXYZ(i, 0, 0 - 1.002 * (i + 1), 0); setAddedTag(i, 0);"
                        "addProp(0, i); propDynamicNoGravity(i); } }"
                        "void LOOP() { n++; time = ") +
            frames +
            "; if (n > 100) { y -= 0.05 * time; setEnvAddPosition(0, 2, 0, y, 0); }"
            "calculateEnvPhysic(0, time); }");
        game.Start();
        game.Frames(400);
        const float lift = game.scene.addedObjects[2]->y;
        EXPECT_LT(lift, -9) << frames;
        EXPECT_NEAR(game.scene.addedProps[0]->position.y, lift - 1, 0.06f) << frames;
        EXPECT_NEAR(game.scene.addedProps[1]->position.y, lift - 2, 0.06f) << frames;
    }
}

// A lift goes on, and a crate that has fallen stays where it is.
TEST(Environments, KeyframesMoveWhatLeftThemUnmoved) {
    TestGame game;
    KeyframeTrack& track = game.scene.keyframeTrack;
    ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(game.scene), 3));
    track.addedObjects[2].keys[1].position.y -= 4;
    game.Compile(
        "int n; void OPEN() { createEnvPhysicVoid(0); addProp(0, 0); propDynamic(0); }"
        "void LOOP() { n++; calculateEnvPhysic(0, 1);"
        "if (n == 20) { delProp(0, 0); addProp(0, 2); delProp(0, 2); } }");
    game.Start();
    const auto height = [&](int object) {
        return -StandingPosition(*game.scene.addedObjects[object]).y;
    };
    game.Frames(20);
    const float crate = height(0), lift = height(2);
    EXPECT_LT(crate, -1);
    game.Frames(20);
    EXPECT_NEAR(height(0), crate, 1e-4f);
    EXPECT_GT(height(2), lift + 0.5f);
}

// The lift waits below until the lamp on its spring sleeps.
TEST(Environments, LiftsWakeWhatHangsOnSprings) {
    TestGame game;
    Object3D &lamp = *game.scene.addedObjects[0], &lift = *game.scene.addedObjects[2];
    lamp.objectText = "[2] DSPRING (3.5) (THIS)";
    PutObject(lamp, {{0, -1, 0}, {}});
    PutObject(lift, {{0, -4, 0}, {}});
    game.Compile(
        "int n; void OPEN() { createEnvPhysicVoid(0); addProp(0, 0); propDynamicNoGravity(0);"
        "addProp(0, 2); delProp(0, 2); setLinksAdded(0, 0); }"
        "void LOOP() { n++; if (n > 400 && n <= 500) setAddedXYZ(2, 0, 0 - 4 - 0.05 * (n - 400), "
        "0);"
        "calculateEnvPhysic(0, 1); }");
    game.Start();
    game.Frames(400);
    EXPECT_TRUE(game.scene.addedProps[0]->resting);
    game.Frames(400);
    EXPECT_NEAR(StandingPosition(lamp).y, StandingPosition(lift).y + 3, 0.3f);
}

// A crate that the door never reaches stays where it is.
TEST(Environments, DoorsTurnOnPastAWholeTurn) {
    for (const char* mode : {"", "setFullProcessingPhysic(1);"}) {
        TestGame game;
        game.Compile(std::string("int n; float turn; void OPEN() { createEnvPhysicVoid(0);") +
                     mode +
                     "scaleAdded(2, 6, 2, 0.1); setAddedXYZ(2, 0, 0, 0); addAddedToEnvPhysic(0, 2);"
                     "addPlane(0, 0, -1, 0, 0.5); setAddedXYZ(0, 0.6, 0, 1.5); setAddedTag(0, 0);"
                     "addProp(0, 0); propDynamicNoGravity(0); }"
                     "void LOOP() { n++; turn = 355 + n * 0.3; if (turn >= 360) turn -= 360;"
                     "setEnvAddRotation(0, 2, 0, turn, 0); calculateEnvPhysic(0, 1.3); }");
        game.Start();
        game.Frames(30);
        const Prop& crate = *game.scene.addedProps[0];
        EXPECT_LT(Vec3Length(crate.position - Vec3{0.6f, 0, 1.5f}), 0.01f) << mode;
    }
}
