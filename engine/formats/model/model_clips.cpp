#include "engine/formats/model/model_clips.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/animation/key_edits.h"

namespace {

constexpr float secondsOfVertexKey = 0.1f; // as the games play them whose models have these keys

ClipTrack TrackOfBones(const ModelNode& node, int firstKey, int keyCount, float secondsOfKey) {
    ClipTrack track = {.posed = true};
    for (int i = 0; i < keyCount; i++) {
        track.frames.push_back({.seconds = secondsOfKey * static_cast<float>(i),
                                .boneKey = static_cast<float>(firstKey + i),
                                .placement = ModelNodePlacement(node)});
    }
    return track;
}

bool Moves(const Skeleton& skeleton, int firstKey, int keyCount) {
    for (int key = firstKey + 1; key < firstKey + keyCount; key++) {
        for (int bone = 0; bone < CountBones(skeleton); bone++) {
            if (KeyPose(skeleton, key, bone) != KeyPose(skeleton, firstKey, bone)) {
                return true;
            }
        }
    }
    return false;
}

void AddBoneClips(std::vector<ModelClip>& clips, const ModelNode& node, int number,
                  const ClipOptions& options) {
    const Skeleton& skeleton = *node.skeleton;
    int next = 0;
    // What the user has made between the imported animations.
    const auto addOwnKeys = [&](int end) {
        if (Moves(skeleton, next, end - next)) {
            AddClipTrack(clips, options.name, number,
                         TrackOfBones(node, next, end - next, options.secondsOfKey));
        }
    };
    for (const AnimationTake& take : skeleton.takes) {
        const int count = std::min(take.keyCount, boneKeyCount - take.firstKey);
        if (count > 0) {
            addOwnKeys(take.firstKey);
            const float step = take.seconds / static_cast<float>(std::max(count - 1, 1));
            const bool isKnown = std::isfinite(step) && step > 0;
            AddClipTrack(
                clips, take.name.empty() ? options.name : take.name, number,
                TrackOfBones(node, take.firstKey, count, isKnown ? step : options.secondsOfKey));
            next = std::max(next, take.firstKey + count);
        }
    }
    const int last = std::min(LastShownKey(skeleton), boneKeyCount - 1);
    if (last > 0 && last >= next) {
        AddClipTrack(clips, options.name, number,
                     TrackOfBones(node, next, last - next + 1, options.secondsOfKey));
    }
}

void AddMorphClip(std::vector<ModelClip>& clips, const ModelNode& node, int number, int keyCount,
                  const ClipOptions& options) {
    ClipTrack track = {.morphed = true};
    for (int key = 0; key < keyCount; key++) {
        track.frames.push_back({.seconds = secondsOfVertexKey * static_cast<float>(key),
                                .vertexKey1 = key,
                                .placement = ModelNodePlacement(node)});
    }
    AddClipTrack(clips, options.name, number, std::move(track));
}

} // namespace

float SecondsOf(const ModelClip& clip) {
    float seconds = 0;
    for (const auto& [node, track] : clip.tracks) {
        seconds = std::max(seconds, track.frames.back().seconds);
    }
    return seconds;
}

void AddClipTrack(std::vector<ModelClip>& clips, const std::string& name, int node,
                  ClipTrack track) {
    assert(!track.frames.empty());
    std::string free = name;
    for (int number = 2;; number++) {
        const auto clip = std::ranges::find(clips, free, &ModelClip::name);
        if (clip == clips.end()) {
            clips.push_back({free, {{node, std::move(track)}}});
            return;
        }
        if (!clip->tracks.contains(node)) {
            clip->tracks[node] = std::move(track);
            return;
        }
        free = name + " " + std::to_string(number);
    }
}

std::vector<ModelClip> ClipsOfKeys(const ModelScene& scene, const ClipOptions& options) {
    std::vector<ModelClip> clips;
    for (int i = 0; i < std::ssize(scene.nodes); i++) {
        const ModelNode& node = scene.nodes[i];
        if (node.skeleton != nullptr) {
            AddBoneClips(clips, node, i, options);
        }
        if (node.object != nullptr) {
            const int keyCount = KeyCount(ShownMesh(scene, node));
            if (keyCount > 1) {
                AddMorphClip(clips, node, i, keyCount, options);
            }
        }
    }
    return clips;
}

BonePose PoseInFrame(const Skeleton& skeleton, const ClipFrame& frame, int bone) {
    if (frame.boneKey < 0) {
        return skeleton.bones[bone];
    }
    const float whole = std::floor(frame.boneKey), t = frame.boneKey - whole;
    const int key = static_cast<int>(whole);
    const BonePose& pose = KeyPose(skeleton, key, bone);
    return t == 0 ? pose : MixPoses(pose, KeyPose(skeleton, key + 1, bone), t);
}

float ShareOfVertexKey(const ClipFrame& frame, int key) {
    return (frame.vertexKey1 == key ? 1 - frame.vertexShare2 : 0) +
           (frame.vertexKey2 == key ? frame.vertexShare2 : 0);
}
