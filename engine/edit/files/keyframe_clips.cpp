#include "engine/edit/files/keyframe_clips.h"

#include <algorithm>
#include <cmath>

#include "engine/animation/key_turns.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

// Formats blend turns the short way, so a long one gets frames between its keys.
constexpr float longestTurnDegrees = 30;
constexpr int mostFramesOfKey = 360;
constexpr float justBeforeNextKey = 0.999f;

float SecondsOfKey(const KeyframeTrack& track) {
    constexpr float framesOfSpeed = 1000, framesPerSecond = 60;
    return framesOfSpeed / framesPerSecond / static_cast<float>(std::max(track.animationSpeed, 1));
}

int FramesOfTurn(const Vec3& turn) {
    const float largest = std::max({std::abs(turn.x), std::abs(turn.y), std::abs(turn.z)});
    return TruncateToRange(std::ceil(largest / longestTurnDegrees), 1, mostFramesOfKey);
}

// A skeleton goes through neighbouring keys, and stays in one that is far from the next.
bool IsNextPose(const WorldObjectKey& from, const WorldObjectKey& to) {
    return std::abs(static_cast<int>(from.bonesKey) - static_cast<int>(to.bonesKey)) <= 1;
}

void SetPose(ClipFrame& frame, const WorldObjectKey& from, const WorldObjectKey& to, float t) {
    const float pose =
        IsNextPose(from, to) ? from.bonesKey + (to.bonesKey - from.bonesKey) * t : from.bonesKey;
    frame.boneKey = std::clamp(pose, 0.0f, boneKeyCount - 1.0f);
}

void SetPose(ClipFrame& frame, const AddedObjectKey& from, const AddedObjectKey& to, float t) {
    frame.vertexKey1 = static_cast<int>(from.morphKey);
    frame.vertexKey2 = static_cast<int>(to.morphKey);
    frame.vertexShare2 = t;
}

bool JumpsToNext(const WorldObjectKey& from, const WorldObjectKey& to) {
    return !IsNextPose(from, to);
}

bool JumpsToNext(const AddedObjectKey&, const AddedObjectKey&) {
    return false;
}

template <typename Key>
std::vector<ClipFrame> FramesOf(const KeyframeTrack& track, const std::vector<Key>& keys) {
    const float secondsOfKey = SecondsOfKey(track);
    std::vector<ClipFrame> frames;
    for (size_t i = 0; i < keys.size(); i++) {
        const Key &from = keys[i], &to = keys[std::min(i + 1, keys.size() - 1)];
        const bool isStatic = StaticKeyFlag(track, static_cast<int>(i)) != 0;
        const auto add = [&](float t) {
            ClipFrame& frame = frames.emplace_back();
            frame.seconds = secondsOfKey * (static_cast<float>(i) + t);
            frame.placement = PlacementOf(isStatic ? from : MixKeys(from, to, t));
            SetPose(frame, from, isStatic ? from : to, t);
        };
        const int count = isStatic ? 1 : FramesOfTurn(to.rotation - from.rotation);
        for (int step = 0; step < count; step++) {
            add(static_cast<float>(step) / static_cast<float>(count));
        }
        if (i + 1 < keys.size() && (isStatic || JumpsToNext(from, to))) {
            add(justBeforeNextKey);
        }
    }
    return frames;
}

bool SamePlace(const Mat4& a, const Mat4& b) {
    return std::ranges::equal(a.m, b.m);
}

} // namespace

void AddKeyframeTrack(std::vector<ModelClip>& clips, const SceneRecord& scene, ObjectRef object,
                      const ModelScene& model, int node) {
    const KeyframeTrack& track = scene.keyframeTrack;
    const auto number = static_cast<size_t>(object.index);
    if (number >= (object.added ? track.addedObjects.size() : track.worldObjects.size())) {
        return;
    }
    ClipTrack moves;
    moves.frames = object.added ? FramesOf(track, track.addedObjects[number].keys)
                                : FramesOf(track, track.worldObjects[number].keys);
    const auto changes = [&](auto differs) {
        return std::ranges::any_of(moves.frames, [&](const ClipFrame& frame) {
            return differs(frame, moves.frames.front());
        });
    };
    const ModelNode& shown = model.nodes[node];
    moves.placed = changes([](const ClipFrame& a, const ClipFrame& b) {
        return !SamePlace(a.placement, b.placement);
    });
    const int vertexKeys = KeyCount(ShownMesh(model, shown));
    moves.morphed = vertexKeys > 1 && changes([](const ClipFrame& a, const ClipFrame& b) {
                        return a.vertexKey1 != b.vertexKey1 || a.vertexKey2 != b.vertexKey2;
                    });
    moves.posed = shown.skeleton != nullptr &&
                  (moves.placed || changes([](const ClipFrame& a, const ClipFrame& b) {
                       return a.boneKey != b.boneKey;
                   }));
    if (moves.placed || moves.morphed || moves.posed) {
        AddClipTrack(clips, keyframesClipName, node, std::move(moves));
    }
}
