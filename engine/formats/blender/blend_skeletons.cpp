#include "engine/formats/blender/blend_skeletons.h"

#include <algorithm>
#include <set>

#include "engine/formats/blender/blend_meshes.h"
#include "engine/formats/model/model_axes.h"
#include "platform/basics/text_numbers.h"

namespace {

bool IsArmature(const BlendRecord& object) {
    return object.Follow("data").Type() == "bArmature";
}

// With the numbers of their parents; each before its children.
std::vector<std::pair<BlendRecord, int>> BonesOf(const BlendRecord& armatureObject) {
    std::vector<std::pair<BlendRecord, int>> found, waiting; // the next one last
    std::set<int> seen;
    const auto await = [&](const std::vector<BlendRecord>& bones, int parent) {
        for (auto bone = bones.rbegin(); bone != bones.rend(); ++bone) {
            if (seen.insert(bone->Block()).second) {
                waiting.emplace_back(*bone, parent);
            }
        }
    };
    await(armatureObject.Follow("data").List("bonebase"), -1);
    while (!waiting.empty()) {
        found.push_back(waiting.back());
        waiting.pop_back();
        await(found.back().first.List("childbase"), static_cast<int>(found.size()) - 1);
    }
    return found;
}

// By its name, else by its number; -1: there is none.
int FindBlendBone(std::span<const ModelJoint> joints, std::string_view text) {
    const auto named = std::ranges::find(joints, text, &ModelJoint::name);
    if (named != joints.end()) {
        return static_cast<int>(named - joints.begin());
    }
    const bool isNumber = text.find_first_not_of("0123456789") == text.npos;
    const int number = isNumber ? ParseInt(text, -1) : -1;
    return number < std::ssize(joints) ? number : -1;
}

} // namespace

BlendRecord FindBlendArmature(const BlendRecord& object) {
    for (const BlendRecord& modifier : object.List("modifiers")) {
        if (modifier.Type() == "ArmatureModifierData" && IsArmature(modifier.Follow("object"))) {
            return modifier.Follow("object");
        }
    }
    return IsArmature(object.Follow("parent")) ? object.Follow("parent") : BlendRecord();
}

void AddBlendRests(const BlendRecord& armatureObject, BlendRests& rests) {
    const auto [found, isNew] = rests.try_emplace(armatureObject.Block());
    if (!isNew) {
        return;
    }
    const Mat4 place = armatureObject.Matrix("obmat");
    std::map<std::string_view, Mat4> poses;
    for (const BlendRecord& posed : armatureObject.Follow("pose").List("chanbase")) {
        poses[posed.Text("name")] = posed.Matrix("pose_mat");
    }
    for (const auto& [bone, parent] : BonesOf(armatureObject)) {
        if (const auto pose = poses.find(bone.Text("name")); pose != poses.end()) {
            found->second[pose->first] =
                InverseOrIdentity(pose->second * place) * bone.Matrix("arm_mat") * place;
        }
    }
}

Mat4 BlendPlaceAtRest(const BlendRecord& object, const BlendRests& rests) {
    constexpr int maximumDepth = 256, parentKinds = 15, onBone = 7;
    Mat4 place = object.Matrix("obmat");
    BlendRecord child = object;
    for (int depth = 0; child && depth < maximumDepth; depth++) {
        const BlendRecord parent = child.Follow("parent");
        const auto armature = rests.find(parent.Block());
        if (armature != rests.end() && (child.Int("partype") & parentKinds) == onBone) {
            const auto bone = armature->second.find(child.Text("parsubstr"));
            place = bone != armature->second.end() ? place * bone->second : place;
        }
        child = parent;
    }
    return place;
}

std::vector<ModelJoint> ReadBlendJoints(const BlendRecord& armatureObject, const Mat4& matrix) {
    std::vector<ModelJoint> joints;
    for (const auto& [bone, parent] : BonesOf(armatureObject)) {
        joints.push_back(
            {std::string(bone.Text("name")), parent, Transformed(bone.Vector("arm_head"), matrix)});
    }
    return joints;
}

void BindBlendVertices(const BlendRecord& object, std::span<const ModelJoint> joints,
                       int boneIfNone, PolygonObject& built) {
    // Version 3 moved the groups' names from the object to its mesh.
    const BlendRecord mesh = object.Follow("data");
    const std::vector<BlendRecord> ofMesh = mesh.List("vertex_group_names");
    std::vector<int> boneOfGroup;
    for (const BlendRecord& group : ofMesh.empty() ? object.List("defbase") : ofMesh) {
        boneOfGroup.push_back(FindBlendBone(joints, group.Text("name")));
    }

    const BlendRecord vertices = FindBlendWeights(mesh);
    std::vector<BoneWeight> weights;
    for (size_t i = 0; i < built.sources.size(); i++) {
        weights.clear();
        const BlendRecord given = vertices[built.sources[i]].Follow("dw");
        for (size_t j = 0; j < std::min(given.Count(), boneOfGroup.size()); j++) {
            const size_t group = given[j].Int("def_nr");
            if (group < boneOfGroup.size() && boneOfGroup[group] >= 0) {
                weights.push_back({boneOfGroup[group], given[j].Float("weight")});
            }
        }
        BindVertex(built.object.vertices[i], weights, boneIfNone);
    }
}
