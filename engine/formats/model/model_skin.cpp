#include "engine/formats/model/model_skin.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <set>
#include <utility>

#include "engine/animation/bone_pose.h"
#include "engine/animation/keyframe_track.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_files.h"
#include "engine/formats/model/model_text.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/text_numbers.h"

namespace {

bool Counts(float weight) {
    return weight > 0 && std::isfinite(weight);
}

// What rounding leaves of a scale of 1.
float Unscaled(float scale) {
    return std::fabs(scale - 1) < 1e-5f ? 1 : scale;
}

} // namespace

Skeleton BuildModelSkeleton(std::span<const ModelJoint> joints) {
    assert(joints.size() < maximumBones);
    Skeleton skeleton;
    std::vector<int> parents;
    for (const ModelJoint& joint : joints) {
        Bone& bone = InitBone(skeleton, -1, static_cast<int>(parents.size()));
        bone.pivot = joint.pivot;
        if (!joint.name.empty()) {
            bone.name = ModelName(joint.name);
        }
        parents.push_back(joint.parent);
    }
    const std::vector<int> order = OrderParentsFirst(parents);
    if (std::count(parents.begin(), parents.end(), -1) == 1) {
        skeleton.root = order[0];
    } else {
        skeleton.root = CountBones(skeleton);
        InitBone(skeleton, -1, skeleton.root).name = "root";
    }
    for (const int id : order) {
        if (id == skeleton.root) {
            continue;
        }
        int parent = parents[id] < 0 ? skeleton.root : parents[id];
        while (!AddChildBone(skeleton.bones[parent], id)) {
            parent = skeleton.bones[parent].children.back();
        }
        skeleton.bones[id].parent = parent;
    }
    return skeleton;
}

void GiveModelSkeleton(ModelNode& node, Skeleton skeleton) {
    for (Bone& bone : skeleton.bones) {
        bone.pivot -= PlaceOf(*node.object).position;
    }
    node.skeleton = std::make_unique<Skeleton>(std::move(skeleton));
}

void StoreSkinMatrices(Skeleton& skeleton, int key, std::span<const Mat4> matrices) {
    // Each bone is fitted to what its parent really does, so that lost shear doesn't add up.
    std::vector<Mat4> posed(skeleton.bones.size());
    WalkBones(skeleton, skeleton.root, [&](int id, int parent) {
        const Mat4 above = parent < 0 ? Mat4() : posed[parent];
        const Mat4 wanted = static_cast<size_t>(id) < matrices.size() ? matrices[id] : Mat4();
        const Mat4 own = wanted * InverseOrIdentity(above);
        const MatrixParts parts = DecomposeMatrix(own);
        const Vec3& pivot = skeleton.bones[id].pivot;
        BonePose& pose = EditKeyPose(skeleton, key, id);
        pose = {
            .translation = Transformed(pivot, own) - pivot,
            .scale = {Unscaled(parts.scale.x), Unscaled(parts.scale.y), Unscaled(parts.scale.z)},
            .orientation = parts.rotation};
        posed[id] = BonePoseMatrix(pose, pivot) * above;
    });
}

void RemarkOnTakes(std::span<const AnimationTake> takes, ModelResult& result) {
    if (takes.size() < 2) {
        return;
    }
    std::string text = "Animations:";
    for (const AnimationTake& take : takes) {
        text += (&take == &takes.front() ? " " : ", ") + take.name +
                (take.name.empty() ? "" : " ") + "from key " + std::to_string(take.firstKey) +
                " (" + FormatFixed(take.seconds, 2) + " s)";
    }
    AddRemark(result, text + ".");
}

void DropLightestEnds(std::span<const int> parents, std::vector<float> weights, int count,
                      std::vector<char>& isInTree) {
    std::vector<int> childCounts(parents.size());
    for (size_t bone = 0; bone < parents.size(); bone++) {
        if (isInTree[bone] && parents[bone] >= 0) {
            childCounts[parents[bone]]++;
        }
    }
    std::set<std::pair<float, int>> ends;
    for (int bone = 0; bone < std::ssize(parents); bone++) {
        if (isInTree[bone] && childCounts[bone] == 0) {
            ends.emplace(weights[bone], bone);
        }
    }
    for (; count > 0; count--) {
        const int bone = ends.extract(ends.begin()).value().second;
        isInTree[bone] = false;
        if (const int parent = parents[bone]; parent >= 0) {
            weights[parent] += weights[bone];
            if (--childCounts[parent] == 0) {
                ends.emplace(weights[parent], parent);
            }
        }
    }
}

void LimitBones(Object3D& object, Skeleton& skeleton, ModelResult& result) {
    std::vector<int> parents(skeleton.bones.size(), -1);
    std::vector<char> stays(skeleton.bones.size());
    WalkBones(skeleton, skeleton.root, [&](int bone, int parent) {
        parents[bone] = parent;
        stays[bone] = true;
    });
    const auto excess = std::ranges::count(stays, true) - maximumModelBones;
    if (excess <= 0) {
        return;
    }
    std::vector<float> weights(skeleton.bones.size());
    for (const ObjectVertex& vertex : object.vertices) {
        for (size_t i = 0; i < vertex.bones.size(); i++) {
            if (vertex.bones[i] < weights.size() && Counts(vertex.weights[i])) {
                weights[vertex.bones[i]] += vertex.weights[i];
            }
        }
    }
    DropLightestEnds(parents, std::move(weights), static_cast<int>(excess), stays);

    std::vector<int> order;
    for (int bone = 0; bone < CountBones(skeleton); bone++) {
        if (stays[bone]) {
            order.push_back(bone);
        }
    }
    const std::vector<int> newIds = ReorderBones(skeleton, order);
    for (ObjectVertex& vertex : object.vertices) {
        for (uint16_t& bone : vertex.bones) {
            int heir = bone < newIds.size() ? bone : -1;
            while (heir >= 0 && !stays[heir]) {
                heir = parents[heir];
            }
            bone = static_cast<uint16_t>(heir < 0 ? skeleton.root : newIds[heir]);
        }
    }
    AddRemark(result,
              "The skeleton was reduced to " + std::to_string(maximumModelBones) + " bones.");
}

void AddJoint(SkinBlend& blend, const ObjectVertex& bound, const Mat4& matrix, float weight) {
    if (Counts(weight)) {
        blend.place += Transformed(Position(bound), matrix) * weight;
        blend.normal += TransformedNormal(bound.normal, matrix) * weight;
        blend.weight += weight;
    }
}

void PlaceVertex(ObjectVertex& vertex, const SkinBlend& blend) {
    if (blend.weight > 0) {
        SetPosition(vertex, blend.place * (1 / blend.weight));
        vertex.normal = blend.normal;
        Vec3Normalize(vertex.normal);
    }
}
