#include "engine/modeller/rigging/cloth_keys.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <vector>

#include "engine/animation/bone_pose.h"
#include "engine/animation/key_edits.h"
#include "engine/animation/posed_vertices.h"
#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

constexpr int subSteps = 17, relaxations = 8;

struct ClothCollider {
    Vec3 rest, posed;
    float radius = 0;
    int bone = 0;
};

bool FollowsBone(const ObjectVertex& vertex, int bone) {
    return vertex.bones[0] == bone;
}

// Five spheres in a row fill a limb.
void AddLimbColliders(Object3D& body, int bone, std::vector<ClothCollider>& colliders) {
    bool isAny = false;
    for (ObjectFace& face : body.faces) {
        face.tag = FollowsBone(body.vertices[face.n0], bone) ||
                   FollowsBone(body.vertices[face.n1], bone) ||
                   FollowsBone(body.vertices[face.n2], bone);
        isAny |= face.tag != 0;
    }
    if (!isAny) {
        return;
    }
    const auto box = ComputeTaggedFacesBox(body, 1);
    const int longest = LongestAxis(*box);
    float widthSquared = 0;
    for (int axis = 0; axis < 3; axis++) {
        const float reach = axis == longest ? 0 : box->maxExtent[axis];
        widthSquared += reach * reach;
    }
    const float side = box->axes[longest].y < 0 ? -1.0f : 1.0f;
    for (const float place : {-1.0f, -0.6f, -0.2f, 0.2f, 0.6f}) {
        const Vec3 centre =
            box->centre + box->axes[longest] * (side * place * box->maxExtent[longest]);
        colliders.push_back({centre, {}, 0.5f * std::sqrt(widthSquared), bone});
    }
}

// A sphere for a joint or an end.
void AddJointCollider(const Object3D& body, int bone, bool isEnd,
                      std::vector<ClothCollider>& colliders) {
    constexpr float far = std::numeric_limits<float>::max();
    Vec3 low = {far, far, far}, high = {-far, -far, -far};
    for (const ObjectVertex& vertex : body.vertices) {
        for (int axis = 0; axis < 3 && FollowsBone(vertex, bone); axis++) {
            const float value = AxisValue(Position(vertex), axis);
            AxisValue(low, axis) = std::min(AxisValue(low, axis), value);
            AxisValue(high, axis) = std::max(AxisValue(high, axis), value);
        }
    }
    if (low.x <= high.x) {
        colliders.push_back(
            {(low + high) * 0.5f, {}, Vec3Length(high - low) * (isEnd ? 1.0f / 3 : 0.5f), bone});
    }
}

std::vector<ClothCollider> FindColliders(const Object3D& source, const Skeleton& tree) {
    const std::unique_ptr<Object3D> body = DuplicateObject3D(source);
    std::vector<ClothCollider> colliders;
    for (int bone = 0; bone < CountBones(tree); bone++) {
        const size_t children = tree.bones[bone].children.size();
        if (children == 1) {
            AddLimbColliders(*body, bone, colliders);
        } else {
            AddJointCollider(*body, bone, children == 0, colliders);
        }
    }
    return colliders;
}

Vec3 Largest(const Vec3& a, const Vec3& b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}

class ClothRun {
public:
    ClothRun(const Object3D& figure, Skeleton& skeleton, const Object3D& cloth,
             const ClothOptions& wanted)
        : body(figure),
          tree(skeleton),
          options(wanted),
          colliders(FindColliders(figure, skeleton)),
          share(1 / static_cast<float>(wanted.passes)) {
        float held = 0;
        for (const ObjectVertex& vertex : cloth.vertices) {
            rest.push_back(Position(vertex));
            isHeld.push_back(vertex.keyFlag != 0);
            middle += isHeld.back() != 0 ? rest.back() : Vec3();
            held += isHeld.back() != 0 ? 1 : 0;
        }
        middle *= 1 / held;
        for (size_t i = 0; i < rest.size(); i++) {
            reach = std::max(reach, isHeld[i] != 0 ? 0 : Vec3Length(rest[i] - middle) / 2);
        }
        for (size_t i = 0; i < rest.size(); i++) {
            const float distance = isHeld[i] != 0 ? 0 : Vec3Length(rest[i] - middle);
            freedom.push_back(reach > 0 ? std::min(1.0f, distance / reach) : 0);
        }
        for (const ObjectFace& face : cloth.faces) {
            for (int corner = 0; corner < 3; corner++) {
                const int a = Corner(face, corner), b = Corner(face, (corner + 1) % 3);
                edges.push_back({a, b, Vec3Length(rest[a] - rest[b])});
            }
        }
        const Bone& bone = tree.bones[options.node];
        if (const Bone* parent = FindBoneById(tree, bone.parent)) {
            slide = bone.pivot - parent->pivot;
            slide.y = 0;
            Vec3Normalize(slide);
        }
        bodyMaxima = PosedMaxima(false);
    }

    // Where the cloth's vertices are at the end of this pass into the pose, seen from its holder.
    std::vector<Vec3> Hang(int pose, int pass) {
        places = rest;
        for (int step = 0; step < subSteps; step++) {
            const float t = static_cast<float>(step + (subSteps - 1) * pass) /
                            static_cast<float>((subSteps - 1) * options.passes);
            PoseBody(pose, t);
            Vec3 motion = PosedMaxima(true) - bodyMaxima;
            for (int i = 0; i < relaxations; i++) {
                MoveVertices(motion);
                motion *= 0.9f;
                PullEdges();
            }
        }
        std::vector<Vec3> hanging = places;
        for (Vec3& place : hanging) {
            place -= holder;
        }
        return hanging;
    }

    const Vec3& Middle() const { return middle; }
    float WaveOf(size_t vertex) const { return 0.01f * reach * freedom[vertex]; }

private:
    struct Edge {
        int a, b;
        float length;
    };

    void PoseBody(int pose, float t) {
        for (int bone = 0; bone < CountBones(tree); bone++) {
            static_cast<BonePose&>(tree.bones[bone]) =
                MixPoses(BonePose(), KeyPose(tree, pose, bone), t);
        }
        ComputeRestPose(tree);
        for (ClothCollider& collider : colliders) {
            collider.posed = Transformed(collider.rest, tree.boneMatrices[collider.bone]);
        }
        holder = Transformed(tree.bones[options.node].pivot, tree.boneMatrices[options.node]);
    }

    Vec3 PosedMaxima(bool isPosed) {
        constexpr float low = std::numeric_limits<float>::lowest();
        Vec3 maxima = {low, low, low};
        for (const ObjectVertex& vertex : body.vertices) {
            const Vec3 place = Position(vertex);
            maxima = Largest(
                maxima,
                isPosed ? Transformed(place, BlendedBoneMatrix(vertex, tree.boneMatrices)) : place);
        }
        lowest = maxima.y;
        return body.vertices.empty() ? Vec3() : maxima;
    }

    void MoveVertices(const Vec3& motion) {
        for (size_t i = 0; i < places.size(); i++) {
            Vec3& place = places[i];
            if (isHeld[i] != 0) {
                place = holder + rest[i] - middle;
                continue;
            }
            place.y += 0.004f * share;
            for (const ClothCollider& collider : colliders) {
                const float radius = (1.2f * freedom[i] + 0.8f) * collider.radius;
                Vec3 outwards = place - collider.posed;
                const float distanceSquared = Vec3LengthSquared(outwards);
                if (distanceSquared < radius * radius && distanceSquared > 0) {
                    const float distance = std::sqrt(distanceSquared);
                    place += outwards * ((radius - distance) / distance);
                }
            }
            place -= motion * (0.1f * share);
            if (const float excess = place.y - lowest; excess > 0) {
                place.y -= excess;
                place += slide * excess;
            }
        }
    }

    void PullEdges() {
        for (const Edge& edge : edges) {
            Vec3 &a = places[edge.a], &b = places[edge.b];
            const float length = Vec3Length(a - b);
            if (length > edge.length / 2 && length > 0) {
                const Vec3 way = (a - b) * (1 / length);
                a = (a + (a + b) * 0.5f + way * (edge.length / 2)) * 0.5f;
                b = a - way * edge.length;
            }
        }
    }

    const Object3D& body;
    Skeleton& tree;
    const ClothOptions& options;
    std::vector<ClothCollider> colliders;
    float share; // of a pass in the way to a pose
    std::vector<Vec3> rest, places;
    std::vector<char> isHeld;
    std::vector<float> freedom; // 0 beside the held vertices, 1 at the far ones
    std::vector<Edge> edges;
    Vec3 middle, slide, bodyMaxima, holder;
    float reach = 0, lowest = 0;
};

void AddWaves(Object3D& cloth, const ClothRun& run) {
    const bool alongZ = ObjectExtentAlongAxis(cloth, 0) > ObjectExtentAlongAxis(cloth, 2);
    const auto count = static_cast<float>(VertexCount(cloth));
    for (int key = 0; key < KeyCount(cloth); key++) {
        for (int i = 0; i < VertexCount(cloth); i++) {
            const float phase =
                static_cast<float>(i) / count * 0.7228443f + static_cast<float>(key) * 0.005560341f;
            AxisValue(cloth.keys[key].vertices[i].position, alongZ ? 2 : 0) +=
                std::sin(phase) * run.WaveOf(i);
        }
    }
}

} // namespace

std::unique_ptr<Object3D> AnimateCloth(const Object3D& body, Skeleton tree, const Object3D& cloth,
                                       const ClothOptions& options, JobControl* control) {
    assert(options.poseCount > 0 && options.passes > 0 && IsSoundMesh(body) && IsSoundMesh(cloth));
    if (FindBoneById(tree, options.node) == nullptr ||
        std::ranges::none_of(cloth.vertices, [](const auto& v) { return v.keyFlag != 0; })) {
        return nullptr;
    }
    ClothRun run(body, tree, cloth, options);
    std::unique_ptr<Object3D> animated = DuplicateObject3D(cloth);
    animated->keys.clear();
    for (int pose = 0; pose < options.poseCount; pose++) {
        for (int pass = 0; pass < options.passes; pass++) {
            if (IsCancelled(control)) {
                return nullptr;
            }
            VertexKey& key = animated->keys.emplace_back();
            for (const Vec3& place : run.Hang(pose, pass)) {
                key.vertices.push_back({place, {}});
            }
        }
        ReportProgress(control,
                       static_cast<float>(pose + 1) / static_cast<float>(options.poseCount));
    }
    for (ObjectVertex& vertex : animated->vertices) {
        SetPosition(vertex, Position(vertex) - run.Middle());
    }
    if (options.waves) {
        AddWaves(*animated, run);
    }
    ComputeVertexNormals(*animated);
    animated->changed = true;
    assert(HasWholeKeys(*animated));
    return animated;
}
