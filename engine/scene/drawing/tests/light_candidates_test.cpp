#include "engine/scene/drawing/light_candidates.h"

#include "engine/geometry/tests/random_places.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/shadow_maps.h"
#include "engine/scene/drawing/tests/drawing_test.h"

namespace {

class LampsInCrowd : public DrawingTest {
protected:
    static constexpr int lampCount = 6;

    void SetUp() override {
        DrawingTest::SetUp();
        UseMethod(2);
        LookAt({0, -10, -25}, {0, 0, 0});
        for (int i = 0; i < lampCount; i++) {
            AddLamp(random.Place(20), {1, 1, 1}, 0.5f, 9);
        }
        for (int i = 0; i < 30; i++) {
            const int room = AddWorldCube(roomStatus, random.Place(30), 6);
            scene.worldObjects[room]->lightSlots[i % 3] = i % lampCount;
            const int cube = AddAddedCube(random.Place(30), random.Between(1, 4));
            scene.clones.push_back(
                {.source = cube, .kind = CloneKind::AddedObject, .position = random.Place(30)});
        }
        Place();
    }

    void Place() {
        PrepareFrame();
        PlaceClones(scene, scene);
    }

    // For each lamp: how many draws its light takes, and what throws its shadows.
    std::vector<uint64_t> DrawLamps(ScenePass pass) {
        std::vector<uint64_t> results;
        for (int i = 0; i < lampCount; i++) {
            const PassLight lamp = LightOfScene(pass, i);
            pass.light = &lamp;
            pass.purpose = DrawPurpose::Light;
            SetPassStates(pass);
            const auto before = device.statistics.draws;
            DrawSceneContents(pass, {.runsHooks = true});
            results.push_back(device.statistics.draws - before);

            CasterNotes notes;
            ScenePass casting = pass;
            casting.purpose = DrawPurpose::ShadowMap;
            casting.notes = &notes;
            DrawSceneContents(casting);
            results.push_back(notes.contents);
        }
        return results;
    }

    RandomPlaces random;
};

} // namespace

// Also if a script moves things in the middle of a lamp's draws.
TEST_F(LampsInCrowd, CandidatesChangeNoDraw) {
    static const char function = 0; // only its address is used
    const auto scatter = [&](const ScriptFunction&) {
        for (const auto& object : scene.addedObjects) {
            object->x = random.Between(-30, 30);
        }
        Place();
    };
    scene.preShaderAfterClones = reinterpret_cast<const ScriptFunction*>(&function);
    for (const bool hasScript : {false, true}) {
        for (const LightReach reach : {LightReach::ChosenLights, LightReach::Distance}) {
            ScenePass pass(state, scene);
            pass.reach = reach;
            DrawLamps(pass); // uploads
            state.runScript = hasScript ? scatter : decltype(state.runScript)();
            random = {};
            const std::vector<uint64_t> plain = DrawLamps(pass);
            EXPECT_GT(plain[0], 0u);
            random = {};
            LightCandidates candidates(pass);
            EXPECT_EQ(DrawLamps(pass), plain) << hasScript << static_cast<int>(reach);
        }
    }
}
