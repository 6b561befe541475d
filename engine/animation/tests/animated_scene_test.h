#pragma once

// A small scene for the tests of keyframe animation.

#include <gtest/gtest.h>

#include <memory>
#include <utility>
#include <vector>

#include "engine/animation/animated_scene.h"
#include "engine/animation/keyframe_track.h"
#include "engine/mesh/object3d.h"

struct SceneFixture {
    std::vector<std::unique_ptr<Object3D>> worldObjects, addedObjects;
    std::vector<std::unique_ptr<Skeleton>> worldSkeletons;
    std::vector<ObjectLink> links;

    // Object i of either table stands at x = i + 1.
    SceneFixture(int worldCount, int addedCount) {
        for (auto [table, count] :
             {std::pair(&worldObjects, worldCount), {&addedObjects, addedCount}}) {
            for (int i = 0; i < count; i++) {
                Add(*table, {static_cast<float>(i + 1), 0, 0});
            }
        }
    }
    static void Add(std::vector<std::unique_ptr<Object3D>>& table, const Vec3& position) {
        table.push_back(std::make_unique<Object3D>());
        PutObject(*table.back(), {position, {}});
    }
    AnimatedScene View() const {
        AnimatedScene scene;
        scene.worldObjects = worldObjects;
        scene.addedObjects = addedObjects;
        scene.worldSkeletons = worldSkeletons;
        scene.addedLinks = links;
        return scene;
    }
};

// Key k of every object has its x at 10 * k.
inline KeyframeTrack MakeNumberedTrack(const AnimatedScene& scene, int count) {
    KeyframeTrack track;
    EXPECT_TRUE(ResizeAnimationKeys(track, scene, count));
    for (int k = 0; k <= count; k++) {
        const float x = 10 * static_cast<float>(k);
        track.cameraKeys[k].eye.x = x;
        for (ObjectTrack<WorldObjectKey>& object : track.worldObjects) {
            object.keys[k].position.x = x;
        }
        for (ObjectTrack<AddedObjectKey>& object : track.addedObjects) {
            object.keys[k].position.x = x;
        }
    }
    return track;
}

// The x of all keys.
template <typename Key>
std::vector<float> KeyPlaces(const ObjectTrack<Key>& object) {
    std::vector<float> places;
    for (const Key& key : object.keys) {
        places.push_back(key.position.x);
    }
    return places;
}
