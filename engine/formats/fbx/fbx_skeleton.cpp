#include "engine/formats/fbx/fbx_skeleton.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "engine/formats/fbx/fbx_transforms.h"
#include "engine/formats/model/model_axes.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/shapes/primitives.h"

namespace {

// ---- Choosing the bones

// Of each slot, all weights of its clusters.
std::vector<float> SumBoneWeights(const FbxImportState& state,
                                  std::span<const FbxShownMesh> skinned) {
    std::vector<float> sums(state.slots.size());
    for (const FbxShownMesh& mesh : skinned) {
        for (const FbxInfluence& influence : mesh.geometry->influences) {
            sums[state.clusters[influence.cluster].model] += influence.weight;
        }
    }
    return sums;
}

// Marks all ancestors of marked slots that pass the test.
template <typename Test>
void MarkAncestors(const FbxImportState& state, std::vector<char>& marks, Test test) {
    for (auto slot = state.parentsFirst.rbegin(); slot != state.parentsFirst.rend(); ++slot) {
        const int parent = state.slots[*slot].parent;
        if (marks[*slot] && parent >= 0 && test(state.slots[parent])) {
            marks[parent] = true;
        }
    }
}

std::vector<char> FindBones(const FbxImportState& state, const std::vector<float>& weights,
                            bool lean) {
    std::vector<char> isBone(state.slots.size());
    for (const int index : state.parentsFirst) {
        const FbxModelSlot& slot = state.slots[index];
        const bool hangsOnBone = slot.meshIndex < 0 && slot.parent >= 0 && isBone[slot.parent];
        isBone[index] = weights[index] > 0 || (!lean && (slot.isLimb || hangsOnBone));
    }
    // In a lean rig the object that only holds the limbs is no bone.
    MarkAncestors(state, isBone, [&](const FbxModelSlot& slot) {
        return slot.meshIndex < 0 && !(lean && slot.name == "Armature");
    });
    return isBone;
}

// Of each slot, the nearest ancestor that is a bone; -1: none.
std::vector<int> FindBonesAbove(const FbxImportState& state, const std::vector<char>& isBone) {
    std::vector<int> above(state.slots.size(), -1);
    for (const int slot : state.parentsFirst) {
        if (const int parent = state.slots[slot].parent; parent >= 0) {
            above[slot] = isBone[parent] ? parent : above[parent];
        }
    }
    return above;
}

// The bone that can be the root; -1: one has to be added.
int FindRoot(const FbxImportState& state, const std::vector<char>& isBone, bool lean) {
    const std::vector<int> above = FindBonesAbove(state, isBone);
    std::vector<int> tops;
    for (int slot = 0; slot < std::ssize(isBone); slot++) {
        if (isBone[slot] && above[slot] < 0) {
            tops.push_back(slot);
        }
    }
    return (lean || state.isOurs) && tops.size() == 1 ? tops[0] : -1;
}

void NumberBones(const FbxImportState& state, const std::vector<char>& isBone, bool lean,
                 FbxRig& rig) {
    const std::vector<int> above = FindBonesAbove(state, isBone);
    rig.slotOfBone = {FindRoot(state, isBone, lean)};
    rig.boneOfSlot.assign(isBone.size(), 0);
    for (int slot = 0; slot < std::ssize(isBone); slot++) {
        if (isBone[slot] && slot != rig.slotOfBone[0]) {
            rig.boneOfSlot[slot] = static_cast<int>(rig.slotOfBone.size());
            rig.slotOfBone.push_back(slot);
        }
    }
    for (size_t slot = 0; slot < isBone.size(); slot++) {
        if (!isBone[slot] && above[slot] >= 0) {
            rig.boneOfSlot[slot] = rig.boneOfSlot[above[slot]];
        }
    }
}

// ---- The pose at rest

// Models without a cluster keep their place on their parents.
std::vector<Mat4> BindPose(const FbxImportState& state, std::span<const FbxShownMesh> skinned,
                           const std::vector<Mat4>& saved) {
    std::vector<Mat4> pose = saved;
    std::vector<char> isMoved(state.slots.size());
    for (const FbxShownMesh& mesh : skinned) {
        for (const FbxInfluence& influence : mesh.geometry->influences) {
            const FbxCluster& cluster = state.clusters[influence.cluster];
            if (!std::exchange(isMoved[cluster.model], true)) {
                pose[cluster.model] = cluster.transformLink;
            }
        }
    }
    for (const int slot : state.parentsFirst) {
        const int parent = state.slots[slot].parent;
        if (!isMoved[slot] && parent >= 0 && isMoved[parent]) {
            pose[slot] = saved[slot] * InverseOrIdentity(saved[parent]) * pose[parent];
            isMoved[slot] = true;
        }
    }
    return pose;
}

bool Shears(const Mat4& m) {
    constexpr float largestCosine = 0.02f;
    std::array<Vec3, 3> rows = {{{m[0], m[1], m[2]}, {m[4], m[5], m[6]}, {m[8], m[9], m[10]}}};
    std::ranges::for_each(rows, Vec3Normalize);
    return std::max({std::abs(Vec3Dot(rows[0], rows[1])), std::abs(Vec3Dot(rows[1], rows[2])),
                     std::abs(Vec3Dot(rows[2], rows[0]))}) > largestCosine;
}

// The end of a long name tells more than its start, which is often the figure's.
std::string BoneName(const std::string& name) {
    constexpr size_t keptLength = 17;
    size_t start = name.size() > keptLength ? name.size() - keptLength : 0;
    while (start < name.size() && (name[start] & 0xC0) == 0x80) { // within a character
        start++;
    }
    return name.substr(start);
}

} // namespace

FbxRig BuildFbxRig(const FbxImportState& state, std::span<const FbxShownMesh> skinned, bool lean) {
    const std::vector<float> weights = SumBoneWeights(state, skinned);
    std::vector<char> isBone = FindBones(state, weights, lean);
    FbxRig rig;
    rig.wantedBones = static_cast<int>(std::ranges::count(isBone, true)) +
                      (FindRoot(state, isBone, lean) < 0 ? 1 : 0);
    if (rig.wantedBones > maximumModelBones) {
        DropLightestEnds(FindBonesAbove(state, isBone), weights,
                         rig.wantedBones - maximumModelBones, isBone);
    }
    NumberBones(state, isBone, lean, rig);

    std::vector<char> moves = isBone;
    MarkAncestors(state, moves, [](const FbxModelSlot&) { return true; });
    rig.baking = PlanFbxBaking(state, moves);
    rig.rest = ComputeFbxWorldMatrices(state);
    if (!rig.baking.keys.empty()) {
        rig.rest = BindPose(state, skinned, rig.rest);
    }
    return rig;
}

void ApplyFbxClusterWeights(const FbxImportState& state, const FbxRig& rig,
                            const FbxGeometry& geometry, PolygonObject& built) {
    std::vector<BoneWeight> weights;
    for (size_t i = 0; i < built.sources.size(); i++) {
        weights.clear();
        const std::vector<FbxInfluence>& all = geometry.influences;
        auto next = std::ranges::lower_bound(all, built.sources[i], {}, &FbxInfluence::point);
        while (next != all.end() && next->point == built.sources[i]) {
            const FbxInfluence& influence = *next++;
            const int bone = rig.boneOfSlot[state.clusters[influence.cluster].model];
            const auto same = std::ranges::find(weights, bone, &BoneWeight::bone);
            if (same == weights.end()) {
                weights.push_back({bone, influence.weight});
            } else {
                same->weight += influence.weight;
            }
        }
        if (!weights.empty()) {
            BindVertex(built.object.vertices[i], weights, 0);
        }
    }
}

Skeleton BuildFbxSkeleton(const FbxImportState& state, const FbxRig& rig, const Mat4& toObject) {
    std::vector<ModelJoint> joints;
    std::set<std::string> names;
    for (const int slot : rig.slotOfBone) {
        if (slot < 0) {
            joints.push_back({"Root", -1, {}});
            continue;
        }
        const std::string& whole = state.slots[slot].name;
        const std::string name = BoneName(whole);
        const int above = state.slots[slot].parent;
        const int parent = joints.empty() ? -1 : above < 0 ? 0 : rig.boneOfSlot[above];
        joints.push_back({names.insert(name).second ? name : whole, parent,
                          Transformed(TranslationOf(rig.rest[slot]), toObject)});
    }
    Skeleton skeleton = BuildModelSkeleton(joints);
    if (Bone& root = skeleton.bones[0]; rig.slotOfBone[0] < 0) {
        for (const int child : root.children) {
            root.pivot += skeleton.bones[child].pivot * (1.0f / std::ssize(root.children));
        }
    }
    return skeleton;
}

bool BakeLimbTakes(const FbxImportState& state, const FbxRig& rig, const Mat4& toObject,
                   Skeleton& skeleton) {
    const size_t count = rig.slotOfBone.size();
    const size_t first = rig.slotOfBone[0] < 0 ? 1 : 0;
    std::vector<Mat4> fromRest(count), matrices(count);
    for (size_t bone = first; bone < count; bone++) {
        fromRest[bone] = InverseOrIdentity(rig.rest[rig.slotOfBone[bone]] * toObject);
    }
    std::optional<Vec3> start;
    bool isExact = true;
    for (int key = 0; key < std::ssize(rig.baking.keys); key++) {
        const FbxBakedKey& moment = rig.baking.keys[key];
        if (moment.take == nullptr) {
            continue;
        }
        const std::vector<Mat4> world = ComputeFbxWorldMatrices(state, moment.take, moment.time);
        for (size_t bone = first; bone < count; bone++) {
            matrices[bone] = fromRest[bone] * world[rig.slotOfBone[bone]] * toObject;
        }
        if (first == 1) {
            const Vec3 place = Transformed(skeleton.bones[1].pivot, matrices[1]);
            start = start.value_or(place);
            matrices[0] = ComposeMatrix(place - *start);
        }
        StoreSkinMatrices(skeleton, key, matrices);
        for (size_t bone = first; bone < count && isExact; bone++) {
            const int parent = skeleton.bones[bone].parent;
            isExact = !Shears(matrices[bone] *
                              (parent < 0 ? Mat4() : InverseOrIdentity(matrices[parent])));
        }
    }
    return isExact;
}

Object3D BuildBoneMeshObject(const Skeleton& skeleton, float boneSize, float shortestLink) {
    constexpr float slenderness = 0.2f;
    MeshMerger merger;
    WalkBones(skeleton, skeleton.root, [&](int child, int bone) {
        const Vec3& end = skeleton.bones[child].pivot;
        const Vec3& start = bone < 0 ? end : skeleton.bones[bone].pivot;
        Vec3 direction = end - start;
        const float distance = Vec3NormalizeReturnLength(direction);
        if (!(distance > shortestLink) || !std::isfinite(distance)) {
            return;
        }
        const float length = std::max(distance, boneSize);
        const float width = std::max(boneSize, slenderness * length);
        Object3D box;
        CreateBoxMeshShared(box, width, length, width);
        for (ObjectVertex& vertex : box.vertices) {
            BindVertex(vertex, {}, bone);
        }
        Mat4 place;
        Mat4OrientYAlong(place, (start + end) * 0.5f, direction);
        TransformModelObject(box, place);
        MeshMergerAddObject(merger, box);
    });
    return std::move(*MeshMergerToObject(merger));
}
