#include "engine/animation/node_motion.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>

#include "engine/animation/bone_pose.h"
#include "engine/animation/key_adaptation.h"
#include "engine/math/axes.h"
#include "engine/math/directions.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;

Quat Product(const Quat& a, const Quat& b) {
    Quat product;
    QuatMultiply(a, product, b);
    QuatNormalize(product);
    return product;
}

float AngleBetween(const Vec3& a, const Vec3& b) {
    return std::acos(std::clamp(Vec3Dot(a, b), -1.0f, 1.0f));
}

// ---- Hair

struct HairChain {
    Skeleton& tree;
    std::vector<int> bones;
    std::vector<Vec3> rest; // where they are at first
    int parent = -1;

    Vec3 Place(int bone) const {
        return Transformed(tree.bones[bone].pivot, tree.boneMatrices[bone]);
    }
};

Vec3 PlaceInKey(const HairChain& chain, int key) {
    ReadBonesKey(chain.tree, key);
    ComputeRestPose(chain.tree);
    return chain.Place(chain.bones.front());
}

// How the chain's bones turn in this key when its base came from where it was in the other one.
std::vector<Quat> SwingIntoKey(const HairChain& chain, int key, int previousKey) {
    constexpr float drag = -0.3f, spring = -0.5f, step = 0.25f, damping = 0.5f;
    const Vec3 before = PlaceInKey(chain, previousKey);
    const Vec3 motion = PlaceInKey(chain, key) - before;
    const Vec3 way = DirectionBetween({}, motion);
    for (const int bone : chain.bones) {
        chain.tree.bones[bone].orientation = {};
    }
    ComputeRestPose(chain.tree);

    std::vector<Quat> turns;
    const auto count = static_cast<float>(chain.bones.size());
    Vec3 above = chain.Place(chain.parent);
    for (size_t i = 0; i < chain.bones.size(); i++) {
        const Vec3 place = chain.Place(chain.bones[i]);
        const Vec3 along = DirectionBetween(above, place),
                   back = DirectionBetween(chain.rest[i], place);
        const float weight = (count - static_cast<float>(i)) / count;
        const Vec3 velocity =
            DirectionBetween({}, Cross(along, way)) *
                (weight * Vec3Length(motion) * AngleBetween(along, way) * drag) +
            DirectionBetween({}, Cross(along, back)) * (spring * AngleBetween(along, back));
        Quat turned = {1, velocity.x * step, velocity.y * step, velocity.z * step};
        QuatNormalize(turned);
        QuatSlerp(turns.emplace_back(), Quat(), turned, damping);
        above = place;
    }
    return turns;
}

} // namespace

void TwistNode(Skeleton& tree, int node, const Vec3& degrees, int firstKey) {
    if (FindBoneById(tree, node) == nullptr) {
        return;
    }
    const auto turn = [&](int bone, const Vec3& by) {
        Quat q;
        QuatFromEulerDegrees(q, by.x, by.y, by.z);
        const auto twist = [&](BonePose& pose) { pose.orientation = Product(pose.orientation, q); };
        if (Bone* found = FindBoneById(tree, bone)) {
            twist(*found);
            ChangeNodeKeys(tree, bone, {firstKey, boneKeyCount}, twist);
        }
    };
    turn(node, degrees);
    for (const int child : tree.bones[node].children) {
        turn(child, -degrees);
    }
    turn(node == tree.root ? -1 : tree.bones[node].parent, -degrees);
}

void SwingChain(Skeleton& tree, int node, const SwingOptions& options) {
    assert(options.axis >= 0 && options.axis <= 2 && options.period >= 0);
    const std::vector<int> chain = FirstChildChain(tree, node);
    const int count = static_cast<int>(chain.size());
    const bool isLong = options.swing == Swing::Delay || options.swing == Swing::Second;
    const int keys = options.period * (isLong ? count : 1);
    const auto n = static_cast<float>(count), length = static_cast<float>(keys);
    for (int i = 0; i < count; i++) {
        const auto place = static_cast<float>(i);
        const float share = options.swing == Swing::Wing
                                ? (n - place) / static_cast<float>(std::max(count / 2, 1))
                                : (place + 1) / n;
        const float waves = !isLong ? 2 : options.swing == Swing::Delay ? place : n - place;
        int k = 0;
        ChangeNodeKeys(tree, chain[i], {options.firstKey, options.firstKey + keys},
                       [&](BonePose& pose) {
                           AxisValue(pose.euler, options.axis) =
                               options.amplitude * share *
                               std::sin(pi * waves * static_cast<float>(k++) / length);
                       });
    }
}

void SwingTranslation(Skeleton& tree, int node, const SwingOptions& options) {
    assert(options.axis >= 0 && options.axis <= 2 && options.period >= 0);
    int k = 0;
    ChangeNodeKeys(
        tree, node, {options.firstKey, options.firstKey + options.period}, [&](BonePose& pose) {
            AxisValue(pose.translation, options.axis) =
                options.amplitude *
                std::sin(2 * pi * static_cast<float>(k++) / static_cast<float>(options.period));
        });
}

void RandomizePose(Skeleton& tree, int node, int degrees, RandomGenerator& random) {
    assert(degrees > 0);
    if (FindBoneById(tree, node) == nullptr) {
        return;
    }
    const auto angle = [&] {
        return static_cast<float>(NextRandom(random) % (2 * degrees) - degrees);
    };
    for (int bone = node; bone < CountBones(tree); bone++) {
        Vec3& euler = tree.bones[bone].euler;
        euler.z = angle();
        euler.y = angle();
        euler.x = angle();
    }
}

bool AnimateLikeHair(Skeleton& tree, int node, int startKey, int endKey) {
    const Bone* base = FindBoneById(tree, node);
    const KeySpan keys = ExistingKeys({startKey, endKey});
    if (base == nullptr || node == tree.root || FindBoneById(tree, base->parent) == nullptr ||
        keys.start >= keys.end) {
        return false;
    }
    HairChain chain = {tree, FirstChildChain(tree, node), {}, base->parent};
    ComputeRestPose(tree);
    for (const int bone : chain.bones) {
        chain.rest.push_back(chain.Place(bone));
    }
    const auto write = [&](int key, int previousKey, float share) {
        const std::vector<Quat> turns = SwingIntoKey(chain, key, previousKey);
        for (size_t i = 0; i < turns.size(); i++) {
            Quat& stored = EditKeyPose(tree, key, chain.bones[i]).orientation;
            const Quat before = stored;
            QuatSlerp(stored, before, turns[i], share);
        }
    };
    // To and fro, so that the chain neither leads nor lags.
    for (int key = keys.start; key < keys.end; key++) {
        write(key, key == keys.start ? keys.end - 1 : key - 1, 1);
    }
    for (int key = keys.end - 1; key >= keys.start; key--) {
        write(key, key == keys.end - 1 ? keys.start : key + 1, 0.5f);
    }
    for (const int bone : chain.bones) {
        tree.bones[bone].orientation = {};
    }
    return true;
}
