#include "engine/animation/keyframe_retiming.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "engine/animation/animation_claims.h"
#include "engine/animation/key_turns.h"
#include "engine/animation/standing_objects.h"

namespace {

// How a new key is made of old ones.
struct KeySample {
    std::array<int, 3> keys = {};
    std::array<float, 3> weights = {1, 0, 0}; // of their places
    float turn = 0;  // its orientation lies between those of the first two keys,
    float pose = 0;  // and so does the pose of its skeleton or its vertex key
    int origin = -1; // whose static flag it has; -1: none
};
using KeySamples = std::vector<KeySample>;

KeySample CopyOf(int key) {
    return {.keys = {key, key, key}, .origin = key};
}

KeySample Between(int a, int b, float t) {
    return {.keys = {a, b, b}, .weights = {1 - t, t, 0}, .turn = t};
}

// The key on the way from a to b, near a or near b, when the corner at the one it is near to is
// cut.
KeySample CornerOf(int a, int b, bool nearB, int origin) {
    KeySample sample = Between(a, b, nearB ? 0.75f : 0.25f);
    sample.pose = origin == b ? 1.0f : 0.0f;
    sample.origin = origin;
    return sample;
}

// ---- Taking samples

// Of one field of the keys.
template <typename Key, typename Owner, typename Value>
Value WeightedSum(const std::vector<Key>& keys, const KeySample& sample, Value Owner::*field) {
    return keys[sample.keys[0]].*field * sample.weights[0] +
           keys[sample.keys[1]].*field * sample.weights[1] +
           keys[sample.keys[2]].*field * sample.weights[2];
}

template <typename Key>
ObjectPlace SamplePlace(const std::vector<Key>& keys, const KeySample& sample) {
    return {WeightedSum(keys, sample, &ObjectPlace::position),
            WeightedSum(keys, sample, &ObjectPlace::rotation)};
}

template <typename Key>
float SamplePose(const std::vector<Key>& keys, const KeySample& sample, float Key::*pose) {
    const float first = keys[sample.keys[0]].*pose;
    const float second = keys[sample.keys[1]].*pose;
    return first * (1 - sample.pose) + second * sample.pose;
}

CameraKey SampleKey(const std::vector<CameraKey>& keys, const KeySample& sample) {
    return {
        WeightedSum(keys, sample, &CameraKey::eye), WeightedSum(keys, sample, &CameraKey::target),
        WeightedSum(keys, sample, &CameraKey::decal), WeightedSum(keys, sample, &CameraKey::zoom)};
}

WorldObjectKey SampleKey(const std::vector<WorldObjectKey>& keys, const KeySample& sample) {
    return {SamplePlace(keys, sample), SamplePose(keys, sample, &WorldObjectKey::bonesKey)};
}

AddedObjectKey SampleKey(const std::vector<AddedObjectKey>& keys, const KeySample& sample) {
    const auto& [a, b, c] = sample.keys;
    if (TurnInTwoWays(keys[a], keys[b]) || TurnInTwoWays(keys[b], keys[c]) ||
        TurnInTwoWays(keys[c], keys[a])) {
        KeySample ofThese = sample;
        ofThese.keys = {0, 1, 2};
        return SampleKey({WithWholeOrientation(keys[a]), WithWholeOrientation(keys[b]),
                          WithWholeOrientation(keys[c])},
                         ofThese);
    }
    AddedObjectKey key = {
        SamplePlace(keys, sample), {}, SamplePose(keys, sample, &AddedObjectKey::morphKey)};
    QuatSlerp(key.orientation, keys[sample.keys[0]].orientation, keys[sample.keys[1]].orientation,
              sample.turn);
    return key;
}

template <typename Key>
void Resample(std::vector<Key>& keys, const KeySamples& samples) {
    std::vector<Key> sampled;
    sampled.reserve(samples.size());
    for (const KeySample& sample : samples) {
        sampled.push_back(SampleKey(keys, sample));
    }
    keys = std::move(sampled);
}

// Both lists are equally long.
bool ResampleTrack(KeyframeTrack& track, const KeySamples& objectSamples,
                   const KeySamples& cameraSamples) {
    assert(objectSamples.size() == cameraSamples.size() && HasKeysForAll(track));
    if (objectSamples.size() > maximumAnimationKeys) {
        return false;
    }
    Resample(track.cameraKeys, cameraSamples);
    // What stands still stays where it is. The weights don't add up to exactly 1.
    KeySamples standing = objectSamples;
    for (KeySample& sample : standing) {
        sample.weights = {1, 0, 0};
        sample.turn = 0;
    }
    for (int i = 0; i < std::ssize(track.worldObjects); i++) {
        Resample(track.worldObjects[i].keys,
                 StandsStill(track, false, i) ? standing : objectSamples);
    }
    for (int i = 0; i < std::ssize(track.addedObjects); i++) {
        Resample(track.addedObjects[i].keys,
                 StandsStill(track, true, i) ? standing : objectSamples);
    }
    const std::array<uint8_t, 8192> oldFlags = std::exchange(track.staticKeyFlags, {});
    for (size_t i = 0; i < std::min(objectSamples.size(), oldFlags.size()); i++) {
        const int origin = objectSamples[i].origin;
        if (origin >= 0 && static_cast<size_t>(origin) < oldFlags.size()) {
            track.staticKeyFlags[i] = oldFlags[origin];
        }
    }
    track.currentKey = std::min(track.currentKey, AnimationKeyCount(track));
    track.previousKey = std::min(track.previousKey, AnimationKeyCount(track));
    return true;
}

// ---- Smoothing

// The camera returns to its first key in place of its last one.
KeySamples SmoothCameraSamples(int last) {
    KeySamples samples = {CopyOf(0)};
    for (int i = 0; i < last; i++) {
        const int next = (i + 1) % last;
        samples.push_back(CornerOf(i, next, false, i));
        samples.push_back(CornerOf(i, next, true, i));
    }
    return samples;
}

// ---- Linearizing

constexpr float smallestMotion = 0.001f;

// The longest way of any added object from each key to the next, but for the last one.
std::vector<float> MeasureMotion(const KeyframeTrack& track) {
    std::vector<float> motion(AnimationKeyCount(track) - 1);
    for (const ObjectTrack<AddedObjectKey>& object : track.addedObjects) {
        for (size_t i = 0; i < motion.size(); i++) {
            const Vec3 way = object.keys[i + 1].position - object.keys[i].position;
            motion[i] = std::max(motion[i], Vec3Length(way));
        }
    }
    return motion;
}

// How many keys to put between each two: they grow with the square root of the motion.
std::vector<int> CountKeysBetween(const std::vector<float>& motion) {
    float smallest = 10000;
    for (const float way : motion) {
        if (way > smallestMotion) {
            smallest = std::min(smallest, way);
        }
    }
    std::vector<float> wanted;
    float sum = 0;
    for (const float way : motion) {
        wanted.push_back(way > smallestMotion ? std::sqrt(way / smallest) + 0.1f : 0);
        sum += wanted.back();
    }
    const float room = static_cast<float>(maximumAnimationKeys - 1 - motion.size());
    const float scale = std::min(1.0f, room / std::max(sum, 1.0f));
    std::vector<int> counts;
    for (const float count : wanted) {
        counts.push_back(static_cast<int>(count * scale));
    }
    return counts;
}

// On the curve that turns at this key.
KeySample OnCurve(int key, float t) {
    constexpr float near = 0.666f, far = 0.333f;
    const float start = (1 - t) * (1 - t), middle = 2 * t * (1 - t), end = t * t;
    return {.keys = {key, key - 1, key + 1},
            .weights = {far * start + near * middle + near * end, near * start + far * middle,
                        far * end},
            .origin = key};
}

} // namespace

std::string_view LinearizeAnimation(KeyframeTrack& track) {
    if (AnimationKeyCount(track) < 2) {
        return {};
    }
    const std::vector<float> motion = MeasureMotion(track);
    if (std::ranges::none_of(motion, [](float way) { return way > smallestMotion; })) {
        return {};
    }
    const std::vector<int> counts = CountKeysBetween(motion);
    KeySamples samples = {CopyOf(0)};
    for (int key = 1; key < AnimationKeyCount(track); key++) {
        const int count = counts[key - 1] + 1;
        for (int i = 0; i < count; i++) {
            samples.push_back(OnCurve(key, static_cast<float>(i) / static_cast<float>(count)));
        }
    }
    return ResampleTrack(track, samples, samples) ? "LINEARIZE ANIMATION" : "";
}

std::string_view LoopAnimation(KeyframeTrack& track) {
    const int last = AnimationKeyCount(track);
    const int keyCount = static_cast<int>(static_cast<float>(last) * 1.4f);
    if (keyCount <= last + 1) {
        return {};
    }
    KeySamples samples;
    for (int key = 0; key <= last; key++) {
        samples.push_back(CopyOf(key));
    }
    for (int key = last + 1; key < keyCount; key++) {
        const float t = static_cast<float>(key - last) / static_cast<float>(keyCount - last);
        samples.push_back(Between(last, 0, t));
        samples.back().pose = t;
    }
    return ResampleTrack(track, samples, samples) ? "ANIMATION LOOPED" : "";
}

std::string_view SmoothAnimation(KeyframeTrack& track) {
    const int last = AnimationKeyCount(track);
    if (last == 0) {
        return {};
    }
    KeySamples samples = {CopyOf(0)};
    for (int key = 0; key < last; key++) {
        samples.push_back(CornerOf(key, key + 1, false, key));
        samples.push_back(CornerOf(key, key + 1, true, key));
    }
    return ResampleTrack(track, samples, SmoothCameraSamples(last)) ? "SMOOTH ANIMATION" : "";
}

std::string_view SmoothAnimationLoop(KeyframeTrack& track) {
    const int last = AnimationKeyCount(track);
    if (last == 0) {
        return {};
    }
    const int keyCount = last + 1;
    KeySamples samples;
    for (int key = 0; key < keyCount; key++) {
        samples.push_back(CornerOf((key + last) % keyCount, key, true, key));
        samples.push_back(CornerOf(key, (key + 1) % keyCount, false, key));
    }
    KeySamples cameraSamples = SmoothCameraSamples(last);
    cameraSamples.push_back(Between(last - 1, 0, 0.875f)); // halfway to the first key
    return ResampleTrack(track, samples, cameraSamples) ? "SMOOTH ANIMATION LOOP" : "";
}
