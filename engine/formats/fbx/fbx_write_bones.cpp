#include "engine/formats/fbx/fbx_write_bones.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/animation/bone_pose.h"
#include "engine/formats/fbx/fbx_write_meshes.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/math/near_angles.h"
#include "engine/mesh/measures.h"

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
        BindVertex(vertex, given, given[0].bone);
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

// ---- Parts of one figure

// Where each bone takes a point of the file's world at rest.
std::vector<Mat4> WaysOfBones(const FbxExportMesh& mesh, const ClipFrame& frame) {
    const Skeleton& skeleton = *mesh.node->skeleton;
    const Mat4 fromWorld = InverseOrIdentity(mesh.toFile);
    const Mat4 toWorld = frame.placement * SystemToFile(FileAxes::ZUp);
    std::vector<Mat4> inObject(skeleton.bones.size()), ways(skeleton.bones.size());
    WalkBones(skeleton, skeleton.root, [&](int bone, int parent) {
        const Mat4 own =
            BonePoseMatrix(PoseInFrame(skeleton, frame, bone), skeleton.bones[bone].pivot);
        inObject[bone] = parent < 0 ? own : own * inObject[parent];
        ways[bone] = fromWorld * inObject[bone] * toWorld;
    });
    return ways;
}

constexpr float limbTolerance = 0.001f; // lengths count by the figure's size

bool AreNear(const Mat4& a, const Mat4& b, float size) {
    for (int i = 0; i < 12; i++) {
        if (!(std::abs(a[i] - b[i]) <= limbTolerance)) {
            return false;
        }
    }
    return Vec3Length(TranslationOf(a) - TranslationOf(b)) <= limbTolerance * size;
}

} // namespace

bool HaveFbxMeshesTheSameLimbs(const FbxExportTables& tables, const FbxExportMesh& a,
                               const FbxExportMesh& b) {
    const auto isSame = [&](const FbxExportBone& x, const FbxExportBone& y) {
        return x.id == y.id && x.parent == y.parent && BoneOf(a, x.id).name == BoneOf(b, y.id).name;
    };
    if (a.bones.empty() || !std::ranges::equal(a.bones, b.bones, isSame)) {
        return false;
    }
    const PivotExtents extents = ComputePivotExtents(*a.node->skeleton, a.node->skeleton->root);
    const float size = ObjectRadius(*a.shown) + Vec3Length(extents.largest - extents.smallest);
    // Joints that move no vertex of a part may stand elsewhere in it, but for the ends.
    const auto isAtSamePlace = [&](const FbxExportBone& bone) {
        const Vec3 way = TranslationOf(LimbToWorld(a, bone)) - TranslationOf(LimbToWorld(b, bone));
        return !BoneOf(a, bone.id).children.empty() || Vec3Length(way) <= limbTolerance * size;
    };
    if (!std::ranges::all_of(a.bones, isAtSamePlace)) {
        return false;
    }
    return std::ranges::all_of(tables.clips, [&](const FbxExportClip& clip) {
        const auto ofA = clip.tracks.find(a.number), ofB = clip.tracks.find(b.number);
        if (ofA == clip.tracks.end() || ofB == clip.tracks.end()) {
            return ofA == ofB;
        }
        return std::ranges::equal(
            ofA->second.frames, ofB->second.frames, [&](const ClipFrame& x, const ClipFrame& y) {
                const std::vector<Mat4> waysOfA = WaysOfBones(a, x), waysOfB = WaysOfBones(b, y);
                return x.seconds == y.seconds &&
                       std::ranges::all_of(a.bones, [&](const FbxExportBone& bone) {
                           const Mat4 limb = LimbToWorld(a, bone);
                           return AreNear(limb * waysOfA[bone.id], limb * waysOfB[bone.id], size);
                       });
            });
    });
}

Vec3 FbxEulerAngles(const Mat4& m, const Vec3& before) {
    constexpr float locked = 1e-4f; // x and z turn about one axis
    const float level = std::hypot(m[0], m[1]);
    Vec3 angles = {std::atan2(m[6], m[10]), std::atan2(-m[2], level), std::atan2(m[1], m[0])};
    if (level < locked) {
        angles = {std::atan2(-m[9], m[5]), angles.y, 0};
    }
    return SameAnglesNear(angles * radiansToDegrees, before);
}

FbxPlaceValues FbxValuesOfPose(const FbxExportMesh& mesh, const FbxExportBone& bone, BonePose pose,
                               const Mat4& toFile, const Vec3& rotationBefore) {
    const Vec3 scale = std::exchange(pose.scale, {1, 1, 1});
    const Vec3& pivot = BoneOf(mesh, bone.id).pivot;
    const Mat4 toParent = bone.parent < 0 ? toFile
                                          : ComposeMatrix(-BoneOf(mesh, bone.parent).pivot) *
                                                SystemToFile(FileAxes::ZUp);
    const Mat4 local = LimbToObject(pivot) * BonePoseMatrix(pose, pivot) * toParent;
    return {
        TranslationOf(local), FbxEulerAngles(local, rotationBefore), {scale.x, scale.z, scale.y}};
}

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
    const FbxPlaceValues rest = FbxValuesOfPose(mesh, bone, {}, mesh.toFile);
    AddFbxRow(rows, "RotationActive", fbxBoolRow, 1);
    AddFbxRow(rows, "MaxHandle", {"int", "Integer", "UH"}, 32);
    AddFbxOwnRow(rows, fbxPlaceProperties[0], "A+", rest[0]);
    AddFbxOwnRow(rows, fbxPlaceProperties[1], "A+", rest[1]);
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
        addPlace(bone.model, LimbToWorld(LimbsOf(tables, mesh), bone));
    }
}

void WriteFbxSkin(FbxWriteNode& objects, FbxExportTables& tables, FbxExportMesh& mesh) {
    mesh.skin = DrawFbxId(tables);
    FbxWriteNode& skin =
        AddFbxNode(objects, "Deformer", mesh.skin, FbxObjectName("", "Deformer"), "Skin");
    AddFbxNode(skin, "Version", 101);
    AddFbxNode(skin, "Link_DeformAcuracy", 50.0);
    const std::vector<ClusterWeights> clusters = CollectWeights(mesh);
    const FbxExportMesh& limbs = LimbsOf(tables, mesh);
    for (FbxExportBone& bone : mesh.bones) {
        const ClusterWeights& weights = clusters[bone.id];
        if (weights.vertices.empty()) {
            continue;
        }
        bone.cluster = DrawFbxId(tables);
        const Mat4 link = LimbToWorld(limbs, bone);
        FbxWriteNode& cluster = AddFbxNode(objects, "Deformer", bone.cluster,
                                           FbxObjectName("", "SubDeformer"), "Cluster");
        AddFbxNode(cluster, "Version", 100);
        AddFbxNode(cluster, "Indexes", weights.vertices);
        AddFbxNode(cluster, "Weights", weights.weights);
        // Without the place that both have, which may be too far away for floats.
        Mat4 toMesh;
        Mat4RotationPart(limbs.toFile, toMesh);
        toMesh = toMesh * ComposeMatrix(TranslationOf(limbs.toFile) - TranslationOf(mesh.toFile));
        const Mat4 fromMesh = LimbToObject(BoneOf(limbs, bone.id).pivot) * toMesh;
        AddFbxNode(cluster, "Transform", Numbers(InverseOrIdentity(fromMesh)));
        AddFbxNode(cluster, "TransformLink", Numbers(link));
    }
}
