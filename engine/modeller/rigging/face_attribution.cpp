#include "engine/modeller/rigging/face_attribution.h"

#include <algorithm>
#include <cassert>

#include "engine/animation/animation_claims.h"
#include "engine/animation/bone_attribution.h"
#include "engine/math/directions.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/bone_set.h"
#include "engine/modeller/rigging/bone_weights.h"

namespace {

Vec3 CentreOf(const Object3D& object, const ObjectFace& face) {
    const std::array<Vec3, 3> corners = FaceCorners(object, face);
    return (corners[0] + corners[1] + corners[2]) * (1 / 3.0f);
}

int NearestBone(const Skeleton& bones, const Vec3& point) {
    const auto distance = [&](const Bone& bone) { return Vec3LengthSquared(bone.pivot - point); };
    return static_cast<int>(std::ranges::min_element(bones.bones, {}, distance) -
                            bones.bones.begin());
}

struct BoneShare {
    int bone = 0, other = 0;
    float weight = 1; // of the first one
};

// Which child of a bone a face belongs to that came from the bone, or what it shares with the
// parent.
class BoneChoice {
public:
    BoneChoice(const Skeleton& skeleton, int bone, const Vec3& centre, const Vec3& normal)
        : skeleton(skeleton), bone(bone), centre(centre), normal(normal) {}

    BoneShare Choose() {
        for (const int child : skeleton.bones[bone].children) {
            TryChild(child);
        }
        return best > 0 ? choice : ShareWithParent();
    }

private:
    const Vec3& Pivot(int id) const { return skeleton.bones[id].pivot; }

    void TryChild(int child) {
        constexpr float across = 0.3f;
        const bool branches = skeleton.bones[bone].children.size() > 1;
        const std::vector<int>& grandChildren = skeleton.bones[child].children;
        const Vec3 way = DirectionBetween(Pivot(bone), Pivot(child));
        Vec3 axis = way;
        if (grandChildren.size() == 1 && branches) {
            const Vec3 next = DirectionBetween(Pivot(child), Pivot(grandChildren[0]));
            if (std::abs(Vec3Dot(Cross(way, next), normal)) < across) {
                axis += next;
                Vec3Normalize(axis);
            }
        }
        const Vec3 middle = (Pivot(child) * 4 + Pivot(bone)) * 0.2f;
        const float cosine = Vec3Dot(way, DirectionBetween(Pivot(bone), centre));
        if (Vec3Dot(centre - middle, axis) <= 0 || cosine <= best) {
            return;
        }
        if (branches && grandChildren.size() == 1) {
            axis += DirectionBetween(Pivot(bone), Pivot(grandChildren[0])) * 0.5f;
            Vec3Normalize(axis);
        }
        const float length = Vec3Length(Pivot(child) - Pivot(bone));
        if (Vec3Dot(centre - Pivot(child), axis) > -0.01f * length) {
            choice = {child, bone, 1};
        } else if (NearestBone(skeleton, centre) != child) {
            const float share =
                1 - Vec3Length(centre - Pivot(child)) / Vec3Length(middle - Pivot(child));
            choice = {child, bone, std::clamp(share, 0.0f, 1.0f)};
        } else {
            return;
        }
        best = cosine;
    }

    BoneShare ShareWithParent() const {
        const int parent = skeleton.bones[bone].parent;
        if (parent < 0 ||
            Vec3Dot(centre - Pivot(bone), DirectionBetween(Pivot(parent), Pivot(bone))) > 0) {
            return {bone, bone, 1};
        }
        const Vec3 fifth = (Pivot(bone) * 4 + Pivot(parent)) * 0.2f;
        const float length = Vec3Length(fifth - Pivot(bone));
        const float own =
            length > 0 ? std::clamp(1 - Vec3Length(centre - Pivot(bone)) / length, 0.0f, 1.0f) : 1;
        return own > 0.5f ? BoneShare{bone, parent, own} : BoneShare{parent, bone, 1 - own};
    }

    const Skeleton& skeleton;
    int bone;
    Vec3 centre, normal;
    BoneShare choice;
    float best = 0;
};

void BindFace(Object3D& object, const ObjectFace& face, const BoneShare& share) {
    for (int corner = 0; corner < 3; corner++) {
        ObjectVertex& vertex = object.vertices[Corner(face, corner)];
        BindVertexToBone(vertex, share.bone);
        if (share.weight < 1 && share.other != share.bone) {
            vertex.bones[1] = static_cast<uint16_t>(share.other);
            vertex.weights = {share.weight, 1 - share.weight, 0, 0};
        }
    }
}

// From face to face, deeper before wider. The rings are numbered in the faces' tags.
void SpreadBoneWeights(Object3D& object, const Object3D& rings, const Skeleton& bones, int start,
                       std::vector<char>& isBound) {
    struct Step {
        int face, depth, bone;
        int nextEdge = 0;
    };
    std::vector<Step> steps;
    const auto enter = [&](int face, int depth, int bone) {
        if (isBound[face]) {
            return;
        }
        isBound[face] = true;
        const ObjectFace& entered = object.faces[face];
        const BoneShare share =
            BoneChoice(bones, bone, CentreOf(object, entered), entered.normal).Choose();
        BindFace(object, entered, share);
        // The walk goes on from a child that was chosen, else from the same bone.
        const bool isChild = FindChildBoneIndex(bones.bones[bone], share.bone) >= 0;
        steps.push_back({face, depth, isChild ? share.bone : bone});
    };
    enter(start, 2, 0);
    while (!steps.empty()) {
        Step& step = steps.back();
        if (step.nextEdge == 3) {
            steps.pop_back();
            continue;
        }
        const int neighbour = rings.faces[step.face].neighbour[step.nextEdge++];
        if (neighbour >= 0 && step.depth < rings.faces[neighbour].tag) {
            enter(neighbour, step.depth + 1, step.bone);
        }
    }
}

} // namespace

void AttributeFacesToBones(Object3D& object, Skeleton& bones) {
    assert(IsSoundMesh(object) && IsSoundSkeleton(bones));
    if (bones.bones.empty() || object.faces.empty()) {
        return;
    }
    RebuildBoneParents(bones);
    const std::unique_ptr<Object3D> rings = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*rings);
    std::vector<char> isBound(object.faces.size());
    for (size_t i = 0; i < isBound.size(); i++) {
        isBound[i] = object.faces[i].mark != 0;
        rings->faces[i].tag = isBound[i];
    }
    PropagateTagRings(*rings);
    BindAllVertices(object, 0);

    // What lies beyond the ends.
    for (int face = 0; face < FaceCount(object); face++) {
        const Vec3 centre = CentreOf(object, object.faces[face]);
        const int nearest = NearestBone(bones, centre);
        const Bone& bone = bones.bones[nearest];
        if (!isBound[face] && bone.children.empty() && bone.parent >= 0 &&
            Vec3Dot(DirectionBetween(bones.bones[bone.parent].pivot, bone.pivot),
                    centre - bone.pivot) > 0) {
            BindFace(object, object.faces[face], {nearest, nearest, 1});
            isBound[face] = true;
        }
    }
    for (int face = 0; face < FaceCount(object); face++) {
        for (const int neighbour : rings->faces[face].neighbour) {
            if (object.faces[face].mark != 0 && neighbour >= 0 && !isBound[neighbour]) {
                SpreadBoneWeights(object, *rings, bones, neighbour, isBound);
            }
        }
    }
    for (int face = 0; face < FaceCount(object); face++) {
        if (!isBound[face]) {
            const int nearest = NearestBone(bones, CentreOf(object, object.faces[face]));
            BindFace(object, object.faces[face], {nearest, nearest, 1});
        }
    }
}

bool AttachSpouseToBonesObject(Object3D& object, const Skeleton& bones, const Object3D& other) {
    assert(IsSoundMesh(object) && IsSoundMesh(other));
    const int boneCount = CountBones(bones);
    const auto hasBone = [&](const ObjectVertex& vertex) { return vertex.bones[0] < boneCount; };
    if (std::ranges::none_of(object.vertices, hasBone)) {
        return false;
    }
    const std::unique_ptr<Object3D> added = DuplicateObject3D(other);
    Mat4 back, motion, turn;
    Mat4Inverse(back, StandingPlacement(object));
    Mat4Multiply(motion, StandingPlacement(other), back);
    Mat4RotationPart(motion, turn);
    for (ObjectVertex& vertex : added->vertices) {
        SetPosition(vertex, Transformed(Position(vertex), motion));
        vertex.normal = Transformed(vertex.normal, turn);
        BindVertexToBone(vertex, unattributedBone);
    }
    for (VertexKey& key : added->keys) {
        for (KeyVertex& vertex : key.vertices) {
            vertex = {Transformed(vertex.position, motion), Transformed(vertex.normal, turn)};
        }
    }
    for (ObjectFace& face : added->faces) {
        face.normal = Transformed(face.normal, turn);
    }
    MergeObjectInto(object, added.get());

    const std::unique_ptr<Object3D> connected = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*connected);
    std::vector<uint16_t> boneOf;
    for (const ObjectVertex& vertex : object.vertices) {
        boneOf.push_back(hasBone(vertex) ? vertex.bones[0] : unattributedBone);
    }
    PropagateBoneAttribution(*connected, boneOf);
    // The figure's own surface stays as it is.
    for (int i = 0; i < VertexCount(object); i++) {
        if (!hasBone(object.vertices[i])) {
            object.vertices[i].bones[0] = boneOf[i] < boneCount ? boneOf[i] : 0;
        }
    }
    object.changed = true;
    return true;
}
