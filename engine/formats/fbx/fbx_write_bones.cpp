#include "engine/formats/fbx/fbx_write_bones.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "engine/animation/bone_pose.h"
#include "engine/formats/fbx/fbx_write_meshes.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/math/near_angles.h"

namespace {

// A limb's own space has its origin at the pivot, and at rest the object's axes as the file names
// them.
Mat4 LimbToObject(const Vec3& pivot) {
    return FileToSystem(FileAxes::ZUp) * ComposeMatrix(pivot);
}

const Bone& BoneOf(const FbxExportMesh& mesh, int id) {
    return mesh.node->skeleton->bones[id];
}

Mat4 LimbToWorld(const FbxExportMesh& mesh, const FbxExportBone& bone) {
    return LimbToObject(BoneOf(mesh, bone.id).pivot) * mesh.toFile;
}

Mat4 MeshToWorld(const FbxExportMesh& mesh) {
    return ComposeMatrix(TranslationOf(mesh.toFile));
}

std::vector<double> Numbers(const Mat4& matrix) {
    return {std::begin(matrix.m), std::end(matrix.m)};
}

// Of all angles about x, y and z that give the rotation, those nearest to the ones before: readers
// blend the angles, not the rotations.
Vec3 EulerAngles(const Mat4& m, const Vec3& before) {
    constexpr float locked = 1e-4f; // x and z turn about one axis
    const float level = std::hypot(m[0], m[1]);
    Vec3 angles = {std::atan2(m[6], m[10]), std::atan2(-m[2], level), std::atan2(m[1], m[0])};
    if (level < locked) {
        angles = {std::atan2(-m[9], m[5]), angles.y, 0};
    }
    return SameAnglesNear(angles * radiansToDegrees, before);
}

// Translation, rotation and scaling, relative to the parent.
using LimbValues = std::array<Vec3, 3>;
constexpr std::array<std::string_view, 3> limbProperties = {"Lcl Translation", "Lcl Rotation",
                                                            "Lcl Scaling"};
constexpr std::array<std::string_view, 3> curveNodeNames = {"T", "R", "S"};

LimbValues ValuesOfPose(const FbxExportMesh& mesh, const FbxExportBone& bone, BonePose pose,
                        const Vec3& rotationBefore = {}) {
    const Vec3 scale = std::exchange(pose.scale, {1, 1, 1});
    const Vec3& pivot = BoneOf(mesh, bone.id).pivot;
    const Mat4 toParent = bone.parent < 0 ? mesh.toFile
                                          : ComposeMatrix(-BoneOf(mesh, bone.parent).pivot) *
                                                SystemToFile(FileAxes::ZUp);
    const Mat4 local = LimbToObject(pivot) * BonePoseMatrix(pose, pivot) * toParent;
    return {TranslationOf(local), EulerAngles(local, rotationBefore), {scale.x, scale.z, scale.y}};
}

// ---- Skin

struct ClusterWeights {
    std::vector<int32_t> vertices;
    std::vector<double> weights;
};

// By the bones' ids. Weights for bones outside the tree go to its root, and those of a vertex add
// up to 1.
std::vector<ClusterWeights> CollectWeights(const FbxExportMesh& mesh) {
    const Skeleton& skeleton = *mesh.node->skeleton;
    std::vector<char> inTree(skeleton.bones.size());
    for (const FbxExportBone& bone : mesh.bones) {
        inTree[bone.id] = true;
    }
    std::vector<ClusterWeights> clusters(skeleton.bones.size());
    for (int i = 0; i < VertexCount(*mesh.node->object); i++) {
        ObjectVertex vertex = mesh.node->object->vertices[i];
        std::array<BoneWeight, 4> given;
        for (size_t slot = 0; slot < given.size(); slot++) {
            const size_t bone = vertex.bones[slot];
            given[slot] = {bone < inTree.size() && inTree[bone] ? int(bone) : skeleton.root,
                           vertex.weights[slot]};
        }
        BindModelVertex(vertex, given, given[0].bone);
        for (size_t slot = 0; slot < given.size() && vertex.weights[slot] > 0; slot++) {
            ClusterWeights& cluster = clusters[vertex.bones[slot]];
            if (cluster.vertices.empty() || cluster.vertices.back() != i) {
                cluster.vertices.push_back(i);
                cluster.weights.push_back(0);
            }
            cluster.weights.back() += vertex.weights[slot];
        }
    }
    return clusters;
}

// ---- Animation

void WriteCurve(FbxWriteNode& objects, int64_t id, double defaultValue,
                const std::vector<float>& values) {
    // Cubic, with slopes that readers compute; the third number packs their usual weights.
    constexpr std::array<int32_t, 1> flags = {8456};
    constexpr std::array<float, 4> tangents = {0, 0, std::bit_cast<float>(218434821), 0};
    std::vector<int64_t> times;
    for (int64_t key = 0; key < std::ssize(values); key++) {
        times.push_back(key * fbxKeyStep);
    }
    FbxWriteNode& curve =
        AddFbxNode(objects, "AnimationCurve", id, FbxObjectName("", "AnimCurve"), "");
    AddFbxNode(curve, "Default", defaultValue);
    AddFbxNode(curve, "KeyVer", 4008);
    AddFbxNode(curve, "KeyTime", times);
    AddFbxNode(curve, "KeyValueFloat", values);
    AddFbxNode(curve, "KeyAttrFlags", flags);
    AddFbxNode(curve, "KeyAttrDataFloat", tangents);
    AddFbxNode(curve, "KeyAttrRefCount", std::array{static_cast<int32_t>(values.size())});
}

// Without further keys than the first, the take shows the current pose.
void WriteBoneCurves(FbxWriteNode& objects, FbxWriteNode& curves, FbxExportTables& tables,
                     const FbxExportMesh& mesh, FbxExportBone& bone) {
    const LimbValues current = ValuesOfPose(mesh, bone, BoneOf(mesh, bone.id));
    std::vector<LimbValues> keys;
    for (int key = 0; key <= tables.lastKey; key++) {
        const BonePose& pose = KeyPose(*mesh.node->skeleton, key, bone.id);
        keys.push_back(tables.lastKey == 0
                           ? current
                           : ValuesOfPose(mesh, bone, pose, key > 0 ? keys.back()[1] : Vec3()));
    }
    const bool scales = std::ranges::any_of(keys, [](const LimbValues& key) {
        return key[2] != Vec3{1, 1, 1};
    });
    for (size_t vector = 0; vector < (scales ? 3 : 2); vector++) {
        FbxCurveNodeIds& ids = bone.curveNodes.emplace_back();
        ids.node = DrawFbxId(tables);
        ids.property = limbProperties[vector];
        FbxWriteNode& node = AddFbxNode(objects, "AnimationCurveNode", ids.node,
                                        FbxObjectName(curveNodeNames[vector], "AnimCurveNode"), "");
        FbxWriteNode& rows = AddFbxNode(node, "Properties70");
        constexpr std::array components = {&Vec3::x, &Vec3::y, &Vec3::z};
        for (size_t axis = 0; axis < components.size(); axis++) {
            const double defaultValue = current[vector].*components[axis];
            std::vector<float> values;
            for (const LimbValues& key : keys) {
                values.push_back(key[vector].*components[axis]);
            }
            AddFbxRow(rows, fbxAxisProperties[axis], fbxNumberRow, defaultValue);
            WriteCurve(curves, ids.curves[axis] = DrawFbxId(tables), defaultValue, values);
        }
    }
}

} // namespace

void WriteFbxBoneAttribute(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh&,
                           FbxExportBone& bone) {
    bone.attribute = DrawFbxId(tables);
    FbxWriteNode& node = AddFbxNode(objects, "NodeAttribute", bone.attribute,
                                    FbxObjectName(bone.name, "NodeAttribute"), "LimbNode");
    AddFbxRow(AddFbxNode(node, "Properties70"), "Size", fbxDoubleRow, 6.6666);
    AddFbxNode(node, "TypeFlags", "Skeleton");
}

void WriteFbxBoneModel(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh& mesh,
                       FbxExportBone& bone) {
    bone.model = DrawFbxId(tables);
    FbxWriteNode& rows = AddFbxModel(objects, bone.model, bone.name, "LimbNode");
    const LimbValues rest = ValuesOfPose(mesh, bone, {});
    AddFbxRow(rows, "RotationActive", fbxBoolRow, 1);
    AddFbxRow(rows, "MaxHandle", {"int", "Integer", "UH"}, 32);
    AddFbxOwnRow(rows, limbProperties[0], "A+", rest[0]);
    AddFbxOwnRow(rows, limbProperties[1], "A+", rest[1]);
}

void WriteFbxBindPose(FbxWriteNode& objects, FbxExportTables& tables, const FbxExportMesh& mesh) {
    FbxWriteNode& pose = AddFbxNode(objects, "Pose", DrawFbxId(tables),
                                    FbxObjectName("skin tree", "Pose"), "BindPose");
    AddFbxNode(pose, "Type", "BindPose");
    AddFbxNode(pose, "Version", 100);
    AddFbxNode(pose, "NbPoseNodes", static_cast<int32_t>(mesh.bones.size()) + 1);
    const auto addPlace = [&](int64_t model, const Mat4& world) {
        FbxWriteNode& node = AddFbxNode(pose, "PoseNode");
        AddFbxNode(node, "Node", model);
        AddFbxNode(node, "Matrix", Numbers(world));
    };
    addPlace(mesh.model, MeshToWorld(mesh));
    for (const FbxExportBone& bone : mesh.bones) {
        addPlace(bone.model, LimbToWorld(mesh, bone));
    }
}

void WriteFbxSkin(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh) {
    mesh.skin = DrawFbxId(tables);
    FbxWriteNode& skin =
        AddFbxNode(objects, "Deformer", mesh.skin, FbxObjectName("", "Deformer"), "Skin");
    AddFbxNode(skin, "Version", 101);
    AddFbxNode(skin, "Link_DeformAcuracy", 50.0);
    const std::vector<ClusterWeights> clusters = CollectWeights(mesh);
    for (FbxExportBone& bone : mesh.bones) {
        const ClusterWeights& weights = clusters[bone.id];
        if (weights.vertices.empty()) {
            continue;
        }
        bone.cluster = DrawFbxId(tables);
        const Mat4 link = LimbToWorld(mesh, bone);
        FbxWriteNode& cluster = AddFbxNode(objects, "Deformer", bone.cluster,
                                           FbxObjectName("", "SubDeformer"), "Cluster");
        AddFbxNode(cluster, "Version", 100);
        AddFbxNode(cluster, "Indexes", weights.vertices);
        AddFbxNode(cluster, "Weights", weights.weights);
        AddFbxNode(cluster, "Transform", Numbers(MeshToWorld(mesh) * InverseOrIdentity(link)));
        AddFbxNode(cluster, "TransformLink", Numbers(link));
    }
}

void WriteFbxAnimation(FbxWriteNode& objects, FbxExportTables& tables) {
    tables.stack = DrawFbxId(tables);
    FbxWriteNode& stack = AddFbxNode(objects, "AnimationStack", tables.stack,
                                     FbxObjectName(fbxTakeName, "AnimStack"), "");
    FbxWriteNode& rows = AddFbxNode(stack, "Properties70");
    for (const std::string span : {"Local", "Reference"}) {
        AddFbxRow(rows, span + "Start", fbxTimeRow, int64_t{0});
        AddFbxRow(rows, span + "Stop", fbxTimeRow, FbxStopTime(tables));
    }
    tables.layer = DrawFbxId(tables);
    AddFbxNode(objects, "AnimationLayer", tables.layer, FbxObjectName("Layer0", "AnimLayer"), "");

    FbxWriteNode curves; // they follow all curve nodes
    for (FbxExportMesh& mesh : tables.meshes) {
        for (FbxExportBone& bone : mesh.bones) {
            WriteBoneCurves(objects, curves, tables, mesh, bone);
        }
    }
    objects.children.splice(objects.children.end(), curves.children);
}
