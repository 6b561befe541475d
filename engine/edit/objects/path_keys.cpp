#include "engine/edit/objects/path_keys.h"

#include "engine/animation/keyframe_playback.h"
#include "engine/edit/core/workbench.h"
#include "engine/scene/scene_record.h"

namespace {

template <typename Tracks>
void NudgeObjectKeys(SceneRecord& scene, Tracks& tracks, const std::set<int>& keys,
                     const ObjectPlace& change) {
    const int object = scene.selectedObjectIndex[0];
    for (const int number : keys) {
        if (auto* key = FindObjectKey(tracks, object, number)) {
            key->position += change.position;
            key->rotation += change.rotation;
            if (number == scene.keyframeTrack.currentKey) {
                PutInCurrentKey(scene.keyframeTrack, AnimatedSceneOf(scene), scene.editTargetAdded,
                                object);
            }
        }
    }
}

ObjectPlace ChangeOf(const KeyNudgeOptions& options) {
    constexpr Vec3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    constexpr float step = 0.05f, stepDegrees = 1;
    if (options.direction < 0 || options.direction > 11) {
        return {};
    }
    const float factor = (options.isCoarse ? 10.0f : 1.0f) * (options.direction % 2 == 0 ? -1 : 1);
    const Vec3 way = axes[options.direction / 2 % 3] * factor;
    return options.direction < 6 ? ObjectPlace{way * (step * options.length), {}}
                                 : ObjectPlace{{}, way * stepDegrees};
}

} // namespace

Outcome NudgeSelectedAnimationKeys(Edit& edit, const KeyNudgeOptions& options) {
    const PathKeySelection& selected = edit.bench.shares.Get<PathKeySelection>();
    KeyframeTrack& track = edit.scene.keyframeTrack;
    const ObjectPlace change = ChangeOf(options);
    for (int i = 0; i < std::ssize(track.cameraKeys); i++) {
        track.cameraKeys[i].eye += selected.eyes.contains(i) ? change.position : Vec3();
        track.cameraKeys[i].target += selected.targets.contains(i) ? change.position : Vec3();
    }
    if (edit.scene.editTargetAdded) {
        NudgeObjectKeys(edit.scene, track.addedObjects, selected.addedKeys, change);
    } else {
        NudgeObjectKeys(edit.scene, track.worldObjects, selected.worldKeys, change);
    }
    return Done();
}
