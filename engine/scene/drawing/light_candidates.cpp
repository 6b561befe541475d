#include "engine/scene/drawing/light_candidates.h"

#include <limits>

#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/point_clouds.h"
#include "engine/scene/posed_balls.h"

void LightCandidates::ListThings(const SceneRecord& scene) {
    auto& [world, added, clones] = tables;
    for (Table& table : tables) {
        table.things.clear();
    }
    pointClouds.clear();
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& mesh = *scene.worldObjects[i];
        const ObjectFrame& frame = scene.worldStates[i];
        if (IsPointCloud(mesh)) {
            pointClouds.push_back(i);
        } else if (frame.inView || ThrowsShadowsUnseen(scene, i)) {
            const auto [place, radius] = BallOfObject(scene, {false, i}, frame.matrix);
            world.things.push_back({place, radius, frame.lights, i});
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const ObjectFrame& frame = scene.addedStates[i];
        if (frame.inView || frame.inRange) {
            const auto [place, radius] = BallOfObject(scene, {true, i}, frame.matrix);
            added.things.push_back({place, radius, frame.lights, i});
        }
    }
    for (int i = 0; i < static_cast<int>(scene.clones.size()); i++) {
        const Clone& clone = scene.clones[i];
        const bool isSeen = clone.visible || clone.shadowVisible;
        if (isSeen && SourceOfClone(scene, clone) != nullptr) {
            const auto [place, radius] = BallOfClone(scene, clone, clone.matrix);
            clones.things.push_back({place, radius, clone.lights, i});
        }
    }
}

void LightCandidates::ChooseFor(const ScenePass& pass) {
    if (pass.light == nullptr || pass.light->kind == LightKind::Daylight) {
        chosenFor.reset();
        return;
    }
    // Once for each lamp, also if scripts run in all of its loops: listing costs as much as they
    // do.
    const Lamp lamp = {pass.reach, pass.light->number, pass.light->position, pass.light->range};
    if (chosenFor == lamp) {
        return;
    }
    chosenFor = lamp;
    if (listedAt != pass.state.scriptRunCount) {
        listedAt = pass.state.scriptRunCount;
        ListThings(pass.scene);
    }

    // At least all for which IsReached holds.
    const auto mayReach = [&lamp](const Thing& thing) {
        const auto [first, second, third] = thing.lights;
        return lamp.reach == LightReach::ChosenLights
                   ? first == lamp.number || second == lamp.number || third == lamp.number
                   : Vec3Length(thing.place - lamp.position) < lamp.range + thing.radius;
    };
    for (Table& table : tables) {
        table.chosen.clear();
        for (const Thing& thing : table.things) {
            if (mayReach(thing)) {
                table.chosen.push_back(thing.number);
            }
        }
    }
    std::vector<int>& world = tables[static_cast<size_t>(SceneTable::World)].chosen;
    world.insert(world.end(), pointClouds.begin(), pointClouds.end());
    std::ranges::inplace_merge(world, world.end() - std::ssize(pointClouds));
}

int LightCandidates::Next(const ScenePass& pass, SceneTable table, int previous) const {
    if (!chosenFor || listedAt != pass.state.scriptRunCount) {
        return previous + 1;
    }
    const std::vector<int>& chosen = tables[static_cast<size_t>(table)].chosen;
    const auto next = std::ranges::upper_bound(chosen, previous);
    return next != chosen.end() ? *next : std::numeric_limits<int>::max();
}
