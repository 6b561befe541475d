#include "engine/formats/gltf/gltf_rig.h"

#include <algorithm>

#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/model_takes.h"
#include "platform/basics/convert.h"

namespace {

constexpr int keysOfLongestAnimation = 64, mostKeysOfAnimation = 256;
constexpr size_t mostNodesAsBones = 128; // of more, only those that are animated become bones
constexpr float farFromChildren = 0.4f;  // of the object's radius

std::vector<FarMatrix> ToWorld(const GltfDocument& document, const std::vector<FarMatrix>& locals) {
    const FarMatrix toSystem = {FileToSystem(FileAxes::YUp), {}};
    std::vector<FarMatrix> worlds(locals.size());
    for (const int i : document.nodeOrder) {
        const int parent = document.nodes[i].parent;
        worlds[i] = locals[i] * (parent < 0 ? toSystem : worlds[parent]);
    }
    return worlds;
}

std::vector<FarMatrix> LocalMatrices(const GltfDocument& document) {
    std::vector<FarMatrix> locals;
    for (const GltfNode& node : document.nodes) {
        locals.push_back(node.local);
    }
    return locals;
}

std::vector<bool> AnimatedNodes(const GltfDocument& document) {
    std::vector<bool> animated(document.nodes.size());
    for (const GltfAnimation& animation : document.animations) {
        for (const GltfChannel& channel : animation.channels) {
            animated[channel.node] = true;
        }
    }
    return animated;
}

// ---- Rigs

GltfRig RigOfJoints(const GltfDocument& document, const Vec3& place, std::vector<int> joints) {
    GltfRig rig = {place, std::move(joints), std::vector<int>(document.nodes.size(), -1)};
    rig.joints.resize(std::min<size_t>(rig.joints.size(), maximumGltfJoints));
    for (size_t bone = 0; bone < rig.joints.size(); bone++) {
        rig.boneOfNode[rig.joints[bone]] = static_cast<int>(bone);
    }
    for (const int i : document.nodeOrder) {
        if (const int parent = document.nodes[i].parent; rig.boneOfNode[i] < 0 && parent >= 0) {
            rig.boneOfNode[i] = rig.boneOfNode[parent];
        }
    }
    return rig;
}

int ParentBone(const GltfDocument& document, const GltfRig& rig, int bone) {
    const int parent = document.nodes[rig.joints[bone]].parent;
    return parent < 0 ? -1 : rig.boneOfNode[parent];
}

// True when many joints are bound at their parent's place: the vertices are then stored in their
// joints' own spaces, and give no shape without a pose.
bool JointsCoincide(const GltfDocument& document, const GltfRig& rig, std::span<const Mat4> binds) {
    size_t coinciding = 0;
    for (int bone = 0; bone < std::ssize(binds); bone++) {
        const int parent = ParentBone(document, rig, bone);
        coinciding += parent >= 0 &&
                      Vec3Length(TranslationOf(binds[bone]) - TranslationOf(binds[parent])) < 1e-5f;
    }
    return coinciding > binds.size() / 4;
}

// ---- Animations

Quat Weighted(const Quat& sum, const Quat& q, float weight) {
    return {sum.w + q.w * weight, sum.x + q.x * weight, sum.y + q.y * weight, sum.z + q.z * weight};
}

// Also for vectors, which stand in x, y and z.
Quat Sample(const GltfChannel& channel, float time) {
    const bool cubic = channel.interpolation == GltfInterpolation::Cubic;
    // A cubic key has a tangent before its value and one behind it.
    const auto value = [&](int key, int part = 0) {
        const int element = cubic ? 3 * key + 1 + part : key;
        const Vec3 v = channel.values.Vector(element);
        return Quat{channel.values.Float(element, 3), v.x, v.y, v.z};
    };
    int key = 0; // the last that is not after the time
    for (int end = channel.times.count; end - key > 1;) {
        const int middle = key + (end - key) / 2;
        (channel.times.Float(middle) <= time ? key : end) = middle;
    }
    const float start = channel.times.Float(key);
    if (key + 1 == channel.times.count || time <= start ||
        channel.interpolation == GltfInterpolation::Step) {
        return value(key);
    }
    const float span = channel.times.Float(key + 1) - start, t = (time - start) / span;
    const float share = cubic ? t * t * (3 - 2 * t) : t;
    Quat mixed = Weighted(Weighted({0}, value(key), 1 - share), value(key + 1), share);
    if (cubic) {
        mixed = Weighted(mixed, value(key, 1), span * t * (1 - t) * (1 - t));
        mixed = Weighted(mixed, value(key + 1, -1), span * t * t * (t - 1));
    } else if (channel.path == GltfPath::Rotation) {
        QuatSlerp(mixed, value(key), value(key + 1), t);
    }
    return mixed;
}

std::vector<FarMatrix> PosedWorlds(const GltfDocument& document,
                                   const std::vector<GltfChannel>& animation, float time) {
    std::vector<FarMatrix> locals = LocalMatrices(document);
    std::vector<MatrixParts> poses;
    for (const GltfNode& node : document.nodes) {
        poses.push_back(node.transform);
    }
    for (const GltfChannel& channel : animation) {
        Quat value = Sample(channel, time);
        MatrixParts& pose = poses[channel.node];
        if (channel.path == GltfPath::Rotation) {
            QuatNormalize(value);
            pose.rotation = value;
        } else {
            (channel.path == GltfPath::Scale ? pose.scale : pose.translation) = {value.x, value.y,
                                                                                 value.z};
        }
        locals[channel.node] = {ComposeMatrix(pose.translation, pose.rotation, pose.scale), {}};
    }
    return ToWorld(document, locals);
}

// With more than two animations, each has keys by its length. They all fit into a skeleton, with
// fewer keys if they must.
void ShareKeys(std::vector<ModelTake>& takes, float longest) {
    int keyCount = boneKeyCount + 1;
    for (int most = keysOfLongestAnimation; most > 0 && keyCount > boneKeyCount; most--) {
        keyCount = 0;
        for (ModelTake& take : takes) {
            take.keyCount =
                TruncateToRange(take.span * static_cast<float>(most) / longest, 1, most);
            keyCount += take.keyCount;
        }
    }
}

std::vector<ModelTake> TakesOf(const GltfDocument& document) {
    std::vector<ModelTake> takes;
    float longest = 0;
    for (int i = 0; i < std::ssize(document.animations); i++) {
        const GltfAnimation& animation = document.animations[i];
        if (animation.channels.empty()) {
            continue;
        }
        ModelTake take = {animation.name, i, animation.channels[0].times.Float(0)};
        float end = take.start;
        for (const GltfChannel& channel : animation.channels) {
            take.start = std::min(take.start, channel.times.Float(0));
            end = std::max(end, channel.times.Float(channel.times.count - 1));
            take.longestCurve = std::max(take.longestCurve, channel.times.count);
        }
        take.span = end - take.start;
        take.keyCount = std::min(take.longestCurve, mostKeysOfAnimation);
        longest = std::max(longest, take.span);
        take.poseEffort = std::ssize(document.nodes) + std::ssize(animation.channels);
        takes.push_back(take);
    }
    if (takes.size() > 2) {
        ShareKeys(takes, longest);
    }
    return takes;
}

// A bone that moves no vertex, such as a root on the floor, is not left far outside the object.
void MoveIdleBones(Skeleton& skeleton, const Object3D& object) {
    std::vector<bool> used(skeleton.bones.size());
    float radius = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        radius = std::max(radius, Vec3Length(Position(vertex)));
        for (size_t i = 0; i < vertex.bones.size(); i++) {
            used[vertex.bones[i]] = used[vertex.bones[i]] || vertex.weights[i] > 0;
        }
    }
    for (int id = 0; id < CountBones(skeleton); id++) {
        Bone& bone = skeleton.bones[id];
        Vec3 middle;
        for (const int child : bone.children) {
            middle +=
                skeleton.bones[child].pivot * (1.0f / static_cast<float>(bone.children.size()));
        }
        if (!used[id] && !bone.children.empty() &&
            Vec3Length(bone.pivot - middle) > farFromChildren * radius) {
            bone.pivot = middle;
        }
    }
}

} // namespace

std::vector<FarMatrix> GltfWorldMatrices(const GltfDocument& document) {
    return ToWorld(document, LocalMatrices(document));
}

std::vector<bool> GltfMovedNodes(const GltfDocument& document) {
    std::vector<bool> moved = AnimatedNodes(document);
    for (const int i : document.nodeOrder) {
        moved[i] = moved[i] || (document.nodes[i].parent >= 0 && moved[document.nodes[i].parent]);
    }
    return moved;
}

GltfRig GltfRigOfSkin(const GltfDocument& document, const GltfSkin& skin,
                      const GltfWorlds& worlds) {
    GltfRig rig = RigOfJoints(document, worlds.place, skin.joints);
    const int count = static_cast<int>(rig.joints.size());
    std::vector<Mat4> binds;
    int root = 0;
    for (int bone = 0; bone < count; bone++) {
        Mat4 inverse;
        for (int i = 0; i < 16 && bone < skin.inverseBindMatrices.count; i++) {
            inverse[i] = skin.inverseBindMatrices.Float(bone, i);
        }
        binds.push_back(InverseOrIdentity(inverse));
        rig.meshToRest.push_back(inverse * worlds.matrices[rig.joints[bone]]);
        root = ParentBone(document, rig, root) < 0 ? root : bone;
    }
    // Only from the shape in which the skin was bound do all poses come out as in the file.
    // Without poses, the shape is the one that the document shows.
    if (count > 0 && !TakesOf(document).empty() && !JointsCoincide(document, rig, binds)) {
        rig.meshToRest.assign(count, Mat4(rig.meshToRest[root]));
    }
    for (int bone = 0; bone < count; bone++) {
        rig.jointToRest.push_back(binds[bone] * rig.meshToRest[bone]);
    }
    return rig;
}

GltfRig GltfRigOfNodes(const GltfDocument& document, const GltfWorlds& worlds) {
    const std::vector<bool> animated = AnimatedNodes(document);
    std::vector<int> joints;
    for (int i = 0; i < std::ssize(document.nodes); i++) {
        if (document.nodes[i].inScene &&
            (animated[i] || document.nodes.size() <= mostNodesAsBones)) {
            joints.push_back(i);
        }
    }
    GltfRig rig = RigOfJoints(document, worlds.place, std::move(joints));
    for (const int node : rig.joints) {
        rig.jointToRest.push_back(worlds.matrices[node]);
    }
    return rig;
}

std::optional<Skeleton> GltfBuildSkeleton(const GltfDocument& document, const GltfRig& rig,
                                          const Object3D& object, ModelBudget& budget,
                                          ModelResult& result) {
    std::vector<ModelJoint> joints;
    std::vector<Mat4> restToJoint;
    for (int bone = 0; bone < std::ssize(rig.joints); bone++) {
        joints.push_back({document.nodes[rig.joints[bone]].name, ParentBone(document, rig, bone),
                          TranslationOf(rig.jointToRest[bone])});
        restToJoint.push_back(InverseOrIdentity(rig.jointToRest[bone]));
    }
    // What no joint moves is bound to the bone behind them.
    const auto standsStill = [&](const ObjectVertex& vertex) {
        return vertex.bones[0] == joints.size();
    };
    if (std::any_of(object.vertices.begin(), object.vertices.end(), standsStill)) {
        for (ModelJoint& joint : joints) {
            joint.parent = joint.parent < 0 ? static_cast<int>(joints.size()) : joint.parent;
        }
        joints.push_back({"root"});
    }
    Skeleton skeleton = BuildModelSkeleton(joints);
    MoveIdleBones(skeleton, object);

    const auto pose = [&](const ModelTake& take, float time, std::vector<Mat4>& matrices) {
        const std::vector<FarMatrix> worlds =
            PosedWorlds(document, document.animations[take.animation].channels, time);
        matrices.clear();
        for (size_t bone = 0; bone < rig.joints.size(); bone++) {
            matrices.push_back(restToJoint[bone] * MatrixFrom(worlds[rig.joints[bone]], rig.place));
        }
    };
    if (!StoreTakes(skeleton, TakesOf(document), pose, budget, result)) {
        return std::nullopt;
    }
    return skeleton;
}
