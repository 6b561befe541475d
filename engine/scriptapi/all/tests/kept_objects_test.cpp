#include "engine/edit/core/workbench.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_claims.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/basics/joined_text.h"

namespace {

int32_t IsSceneSound(ScriptCall& call) {
    return CheckScene(CurrentScene(call));
}

} // namespace

// They are brought back, or into another scene, without those that they name.
TEST(KeptObjects, NameNoMissingOnes) {
    struct Case {
        const char* name;
        const char* statements;
        const char* logged;
    };
    for (const Case& c :
         {Case{"clones of a bank",
               "bankClonesSet(3); SceneClean(1, 0, 1, 1, 1); bankClonesGet(3); "
               "LOGall(getNumClones(), getCloneWO(0), isSceneSound());",
               "4 -1 1"},
          Case{"clones beyond the count",
               "setNBClones(0); SceneClean(1, 0, 1, 1, 1); setNBClones(4); "
               "LOGall(getCloneWO(0), isSceneSound());",
               "-1 1"},
          Case{"an object of a bank",
               "setObjectBank3(1); SceneClean(0, 1, 1, 1, 1); "
               "LOGall(newObjectBank3(), isSceneSound());",
               "3 1"},
          Case{"all objects",
               "backupSceneData(); SceneClean(0, 0, 1, 1, 1); newObjectWorld(3, 1); "
               "restoreSceneData(); LOGall(nbWO(), nbWOADD(), isSceneSound());",
               "2 3 1"},
          Case{"an object for another scene",
               "secondarySceneClassFromString(0, \"void OPEN() { "
               "LOGall(downloadWorldToScene(0), isSceneSound()); } void LOOP() {} "
               "void CLOSE() {}\");",
               "0 1"}}) {
        SCOPED_TRACE(c.name);
        TestGame game({.bind = BindScriptFunctions});
        static constexpr ScriptApiEntry isSceneSound[] = {{"int isSceneSound()", IsSceneSound}};
        AddScriptFunctions(game.session.script->api, isSceneSound);
        game.Compile(Joined("void OPEN() {} void LOOP() { ", c.statements, " } void CLOSE() {}"));
        game.Start();
        for (const auto* table : {&game.scene.worldObjects, &game.scene.addedObjects}) {
            for (const auto& object : *table) {
                object->worldIndex = 1;
                object->collisionSource = 2;
            }
        }
        game.Frames(1);
        EXPECT_THAT(game.logged, testing::ElementsAre(c.logged));
    }
}

// The editor places copies of what the game keeps, not further instances.
TEST(KeptObjects, AreNoInstanceOfWhatTheReplicateWas) {
    TestGame game({.bind = BindScriptFunctions});
    ObjectBanks& banks = *game.session.workbench->banks;
    banks.replicateSources.front() = game.scene.addedStates[0].id;
    game.Run("setObjectReplicate(1);");
    ASSERT_NE(banks.replicateObject, nullptr);
    EXPECT_EQ(banks.replicateSources.front(), 0u);
}

// Copies of an instance shine as it does, not as its source.
TEST(KeptObjects, ShineInTheirCopies) {
    TestGame game({.bind = BindScriptFunctions});
    game.scene.addedObjects[0]->objectText = "INIT: LIGHT 1 1 1 RANGE 5";
    game.scene.addedObjects[1]->objectText = "IMPOSTOR 0\nINIT: LIGHT 1 1 1 RANGE 7";
    ParseAllNameTags(game.scene);
    game.Run(
        "int i; for (i = 0; i < 2; i++) { "
        "setObjectBank1(i); newDuplicate(i); duplicateAdded(i, 6); newObjectBank1(); }");
    ASSERT_EQ(AddedObjectCount(game.scene), 9);
    for (int copy = 3; copy < 9; copy++) {
        EXPECT_EQ(game.scene.addedStates[copy].attachedLights[0].range, copy < 6 ? 5 : 7) << copy;
    }
}
