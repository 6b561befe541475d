#include "engine/formats/all/model_import.h"
#include "engine/scriptapi/testing/tests/test_game.h"

TEST(GenerateFbx, WritesWhatIsShownAndChosen) {
    constexpr char functions[] = R"(
        int never(int clone) { return 0; }
        int always(int clone) { return generatingFBX(); }
        int none(int n, vector own, vector world) { return 0; }
        int all(int n, vector own, vector world) { return world.z > 3; })";
    struct Case {
        const char* statements;
        size_t meshes;
    };
    for (const Case& c :
         {Case{"", 8}, Case{"radiusFBX(1); positionFBX(3, 0, 0);", 1},
          Case{R"(setCloneGenerate(0, "never"); setCloneGenerateFBX(1, "always");)", 7},
          Case{R"(setCloneGenerate(0, "always"); functionCloneFBX("none");)", 7},
          Case{R"(setCloneGenerate(0, "always"); functionCloneFBX("all");)", 8}}) {
        TestGame game;
        game.Run(std::string(c.statements) + R"(generateFBX("out/deep", "scene", 0);)", functions);
        const ModelImport model =
            ImportModelFile(JoinPath(game.folder.Path(), "out/deep/scene.fbx"));
        EXPECT_EQ(model.names.size(), c.meshes) << c.statements;
    }
}

TEST(GenerateFbx, StaysInTheWorkFolder) {
    TestGame game;
    EXPECT_THAT(game.Run(R"(LOGi(generateFBX("..", "scene", 0));)"), testing::ElementsAre("-1"));
}
