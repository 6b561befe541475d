#include "engine/formats/fbx/fbx_takes.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <numeric>

#include "engine/animation/skeleton.h"
#include "engine/formats/model/model_text.h"
#include "platform/basics/convert.h"

namespace {

constexpr int keysOfTextTake = 24;
constexpr int lowestKeyLimit = 96, highestKeyLimit = 128; // of one take of a binary file

// The curves of one take that move bones.
struct TakeCurves {
    const FbxTake* take = nullptr;
    std::vector<const FbxKeyList*> curves, rotations;
    double start = INFINITY, stop = -INFINITY;
    int longest = 0;
};

TakeCurves CollectCurves(const FbxImportState& state, const FbxTake& take,
                         std::span<const char> moves) {
    TakeCurves found;
    found.take = &take;
    for (const auto& [slot, track] : take.tracks) {
        for (int channel = 0; channel < fbxChannelCount; channel++) {
            const int curve = track[channel].curve;
            if (!moves[slot] || curve < 0 || state.curves[curve].empty()) {
                continue;
            }
            const FbxKeyList& keys = state.curves[curve];
            found.curves.push_back(&keys);
            if (channel / 3 == 1) {
                found.rotations.push_back(&keys);
            }
            found.start = std::min(found.start, keys.front().time);
            found.stop = std::max(found.stop, keys.back().time);
            found.longest = std::max(found.longest, static_cast<int>(keys.size()));
        }
    }
    return found;
}

// Whether as many evenly spread moments as the longest curve has keys show the take. They don't
// when they miss keys, or when a bone turns so far between two that it would take the short way.
bool ShownByItsKeys(const TakeCurves& take) {
    constexpr double tolerance = 0.01;
    constexpr float largestTurnDegrees = 120;
    if (take.longest < 2 || take.stop <= take.start) {
        return true;
    }
    const double step = (take.stop - take.start) / (take.longest - 1);
    const auto isMissed = [&](const FbxKey& key) {
        return std::abs(std::remainder(key.time - take.start, step)) > tolerance * step;
    };
    const auto turnsFar = [](const FbxKey& a, const FbxKey& b) {
        return std::abs(a.value - b.value) > largestTurnDegrees;
    };
    return std::ranges::none_of(
               take.curves,
               [&](const FbxKeyList* keys) { return std::ranges::any_of(*keys, isMissed); }) &&
           std::ranges::all_of(take.rotations, [&](const FbxKeyList* keys) {
               return std::ranges::adjacent_find(*keys, turnsFar) == keys->end();
           });
}

void AddTake(FbxBaking& baking, const FbxTake& take, double start, double stop, int count) {
    const int firstKey = static_cast<int>(baking.keys.size());
    const int fitting = std::min(count, boneKeyCount - firstKey);
    baking.isCut = baking.isCut || fitting < count;
    const double step = (stop - start) / std::max(count - 1, 1);
    for (int i = 0; i < fitting; i++) {
        baking.keys.push_back({&take, start + step * i});
    }
    if (fitting > 0) {
        baking.takes.push_back(
            {ModelName(take.name), firstKey, fitting, static_cast<float>(step * (fitting - 1))});
    }
}

FbxBaking PlanTextTakes(const std::vector<TakeCurves>& takes) {
    const int count = std::clamp(boneKeyCount / static_cast<int>(takes.size()), 1, keysOfTextTake);
    FbxBaking baking;
    for (const TakeCurves& curves : takes) {
        const FbxTake& take = *curves.take;
        baking.isThinned = baking.isThinned || curves.longest > count;
        if (take.stop > take.start || curves.longest == 0) {
            AddTake(baking, take, take.start, take.stop, count);
        } else {
            AddTake(baking, take, curves.start, curves.stop, count);
        }
    }
    return baking;
}

int SumOf(const std::vector<int>& counts) {
    return std::accumulate(counts.begin(), counts.end(), 0);
}

// From the numbers of keys that show the takes well. The last take may lose its last key to the
// pose at rest.
std::vector<int> KeysOfBinaryTakes(const std::vector<int>& wanted) {
    int limit =
        std::clamp(boneKeyCount / static_cast<int>(wanted.size()), lowestKeyLimit, highestKeyLimit);
    std::vector<int> counts;
    for (const int count : wanted) {
        counts.push_back(std::clamp(count, counts.empty() ? 0 : counts.back(), limit));
    }
    if (SumOf(counts) > boneKeyCount) { // later takes would be lost
        for (limit = highestKeyLimit; limit > 0 && SumOf(counts) >= boneKeyCount; limit--) {
            std::ranges::transform(wanted, counts.begin(),
                                   [&](int count) { return std::min(count, limit); });
        }
    }
    return counts;
}

FbxBaking PlanBinaryTakes(std::vector<TakeCurves> takes, double framesPerSecond) {
    std::erase_if(takes, [](const TakeCurves& take) { return take.longest == 0; });
    std::vector<int> wanted;
    for (const TakeCurves& take : takes) {
        const double frames = std::round((take.stop - take.start) * framesPerSecond) + 1;
        wanted.push_back(ShownByItsKeys(take) ? take.longest
                                              : TruncateToRange(frames, take.longest, INT_MAX));
    }
    const std::vector<int> counts = KeysOfBinaryTakes(wanted);
    FbxBaking baking;
    baking.keys.emplace_back();
    for (size_t i = 0; i < takes.size(); i++) {
        const TakeCurves& take = takes[i];
        baking.isThinned = baking.isThinned || take.longest > counts[i];
        AddTake(baking, *take.take, take.start, take.stop, counts[i]);
    }
    return baking;
}

} // namespace

FbxBaking PlanFbxBaking(const FbxImportState& state, std::span<const char> moves) {
    std::vector<TakeCurves> takes;
    for (const FbxTake& take : state.takes) {
        takes.push_back(CollectCurves(state, take, moves));
    }
    if (std::ranges::all_of(takes, [](const TakeCurves& take) { return take.longest == 0; })) {
        return {};
    }
    return state.isText ? PlanTextTakes(takes)
                        : PlanBinaryTakes(std::move(takes), state.framesPerSecond);
}
