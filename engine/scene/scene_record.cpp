#include "engine/scene/scene_record.h"

#include "engine/mesh/object3d.h"

SceneRecord::SceneRecord() = default;
SceneRecord::~SceneRecord() = default;

AnimatedScene AnimatedSceneOf(const SceneRecord& scene) {
    AnimatedScene animated;
    animated.worldObjects = scene.worldObjects;
    animated.addedObjects = scene.addedObjects;
    animated.worldSkeletons = scene.worldSkeletons;
    animated.worldAnimated = scene.worldAnimated;
    animated.addedAnimated = scene.addedAnimated;
    animated.addedProps = scene.addedProps;
    animated.addedLinks = scene.addedLinks;
    animated.camera = {scene.camera, scene.target, {}, scene.orbitAngles.distance};
    return animated;
}
