#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

TEST(Breaking, BodyBreaksIntoPieces) {
    TestGame game;
    game.Compile(
        "void LOOP() { destroyAddedSetType(4);"
        "LOGall(destroyAdded(0, 1), destroyAdded3Parts(0, 2), nbWOADD()); }");
    game.Start();
    SceneRecord& scene = game.scene;
    ScenePhysics& physics = SceneRunShare<ScenePhysics>(scene);
    const PhysicsEnvironment& environment = MakeEnvironment(physics, 0);
    for (const int box : {1, 2}) {
        AddPropFromAdded(scene, physics, 0, box, {});
        scene.addedProps[box]->velocity = {0, 0, 7};
    }
    game.Frames();
    EXPECT_THAT(game.logged, ElementsAre("0 0 8"));
    EXPECT_EQ(environment.bodies.size(), 5u); // without the two that broke
    EXPECT_EQ(scene.addedProps[7]->velocity.z, 7);
    EXPECT_FALSE(scene.addedStates[1].visible);
    EXPECT_EQ(scene.addedStates[7].scriptTag, 4);
    EXPECT_NEAR(scene.addedObjects[7]->x, 6, 0.5);
    EXPECT_NE(scene.addedStates[7].buffer, nullptr);
}

TEST(Breaking, StopBringsTheMeshesBack) {
    TestGame game;
    const int faces = FaceCount(*game.scene.addedObjects[0]);
    game.Run(
        "selectObject(0); tesselate(); modifyObject(1, 3, 1); newObjectWorld(3, 1);"
        "splitAdded(2, p, n, 1);",
        "vector p, n;");
    game.Stop();
    EXPECT_EQ(AddedObjectCount(game.scene), 3);
    EXPECT_EQ(WorldObjectCount(game.scene), 2);
    EXPECT_EQ(FaceCount(*game.scene.addedObjects[0]), faces);
    EXPECT_EQ(FaceCount(*game.scene.addedObjects[1]), faces);
}

TEST(Breaking, PiecesAreDrawnAtOnce) {
    TestGame game({.picture = true});
    game.Run("");
    game.Frames();
    const std::array<int, 4> box = game.PixelAt(32, 32);
    // Objects that have no buffers yet stand beside them.
    game.Run(
        "newCube(1, 1, 1); newObject(3, 1); newObjectWorld(3, 1);"
        "n.y = 1; p.y = -0.4; splitAdded(0, p, n, 1); setAddedXYZ(0, 0, 99, 0);",
        "vector p, n;");
    game.Frames();
    EXPECT_GT(box[0], box[1]);
    EXPECT_GT(game.PixelAt(32, 32)[0], game.PixelAt(32, 32)[1]);
}

TEST(CameraLinks, LookAlongAxisAndCopy) {
    TestGame game;
    game.Run("camerAddedZ(1); addedCopyToClipboard(1);");
    DrawGameView(game.session);
    EXPECT_EQ(game.scene.camera, (Vec3{3, 0, -1}));
    EXPECT_THAT(game.clipboard, testing::StartsWith("BRACKFENCOPY"));
}

TEST(TextLines, AreChosenByNumber) {
    TestGame game;
    game.scene.addedObjects[0]->objectText = "one\ntwo\tthree\nfour\n";
    EXPECT_THAT(game.Run("LOGi(setLine(0)); setScriptAdded(0);"
                         "LOGall(setLine(1), testString(\"two three\"));"
                         "LOGall(setLine(3), testString(\"two\"));"),
                ElementsAre("0", "2 1", "0 0"));
}

TEST(ObjectNames, LongOnesEndAtWholeCharacters) {
    TestGame game;
    std::string name;
    for (int i = 0; i < 63; i++) {
        name += "ж";
    }
    game.Run("selectObject(0); setName(\"" + name + "жж\");");
    EXPECT_EQ(game.scene.addedObjects[0]->name, name);
    game.Run("selectObject(0); setName(\"" + std::string(200, '\xe9') + "\");");
    EXPECT_EQ(game.scene.addedObjects[0]->name.size(), 126u);
}
