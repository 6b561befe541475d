#include "engine/modeller/rigging/morph_bones.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <limits>
#include <numeric>
#include <vector>

#include "engine/animation/animation_claims.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr int mostBones = 18, slots = 4;

// The parts are found one after the other. A vertex that joins one gets its bone in the next free
// slot, so that the vertices between two parts name both.
class MorphParts {
public:
    MorphParts(Object3D& source, JobControl* jobControl)
        : object(source),
          control(jobControl),
          filled(source.vertices.size()),
          isIn(source.vertices.size()),
          tolerance(0.005f * ObjectRadius(source)) {}

    // Returns the number of bones, with the root.
    int Find() {
        int bone = 1;
        for (;; bone++) {
            const auto start = std::ranges::find(filled, 0);
            if (start == filled.end() || IsCancelled()) {
                return bone;
            }
            std::ranges::fill(isIn, 0);
            FillRigidRegion(static_cast<int>(start - filled.begin()), bone);
            GrowOverFaces(bone);
        }
    }
    bool IsCancelled() const { return ::IsCancelled(control); }

private:
    bool AreRigid(int a, int b) const {
        const float distance =
            Vec3Length(Position(object.vertices[a]) - Position(object.vertices[b]));
        return std::ranges::all_of(object.keys, [&](const VertexKey& key) {
            const float d = Vec3Length(key.vertices[a].position - key.vertices[b].position);
            return std::abs(d - distance) <= tolerance;
        });
    }

    void Give(int vertex, int bone) {
        if (filled[vertex] < slots) {
            object.vertices[vertex].bones[filled[vertex]++] = static_cast<uint16_t>(bone);
            isIn[vertex] = 1;
        }
    }

    void FillRigidRegion(int start, int bone) {
        std::vector<int> open = {start}, others;
        for (int i = 0; i < VertexCount(object); i++) {
            if (i != start && filled[i] < slots) {
                others.push_back(i);
            }
        }
        Give(start, bone);
        while (!open.empty() && !IsCancelled()) {
            const int from = open.back();
            open.pop_back();
            std::erase_if(others, [&](int vertex) {
                if (!AreRigid(from, vertex)) {
                    return false;
                }
                Give(vertex, bone);
                open.push_back(vertex);
                return true;
            });
        }
    }

    void GrowOverFaces(int bone) {
        for (const ObjectFace& face : object.faces) {
            for (int corner = 0; corner < 3; corner++) {
                const int third = Corner(face, (corner + 2) % 3);
                if (isIn[Corner(face, corner)] != 0 && isIn[Corner(face, (corner + 1) % 3)] != 0) {
                    Give(third, bone);
                }
            }
            for (int corner = 0; corner < 3; corner++) {
                const int a = Corner(face, corner), b = Corner(face, (corner + 1) % 3);
                if (isIn[a] == 0 && isIn[b] != 0 && filled[b] < slots) {
                    Give(a, bone);
                } else if (isIn[a] != 0 && isIn[b] == 0) {
                    Give(b, bone);
                }
            }
        }
    }

    Object3D& object;
    JobControl* control;
    std::vector<int> filled, isIn;
    float tolerance;
};

// In the middle of the vertices that another part shares with the bone.
std::vector<Vec3> FindPivots(const Object3D& object, int boneCount) {
    std::vector<Vec3> pivots(boneCount);
    std::vector<float> counts(boneCount);
    for (const ObjectVertex& vertex : object.vertices) {
        const auto [first, second, third, fourth] = vertex.bones;
        if (second == 0) {
            continue;
        }
        for (const int bone :
             first == second ? std::array{int{first}, 0} : std::array{int{first}, int{second}}) {
            pivots[bone] += Position(vertex);
            counts[bone]++;
        }
    }
    for (int bone = 0; bone < boneCount; bone++) {
        pivots[bone] = bone > 0 && counts[bone] > 0 ? pivots[bone] * (1 / counts[bone]) : Vec3();
    }
    return pivots;
}

void MergeClosestBones(Object3D& object, int boneCount) {
    const std::vector<Vec3> pivots = FindPivots(object, boneCount);
    int kept = 0, dropped = 1;
    float best = std::numeric_limits<float>::infinity();
    for (int p = 0; p < boneCount; p++) {
        for (int q = p + 1; q < boneCount; q++) {
            const float distance = Vec3LengthSquared(pivots[p] - pivots[q]);
            if (distance < best) {
                best = distance;
                kept = p;
                dropped = q;
            }
        }
    }
    for (ObjectVertex& vertex : object.vertices) {
        for (uint16_t& bone : vertex.bones) {
            bone = static_cast<uint16_t>(bone == dropped ? kept : bone > dropped ? bone - 1 : bone);
        }
    }
}

bool Touch(const Object3D& object, int a, int b) {
    return std::ranges::any_of(object.vertices, [&](const ObjectVertex& vertex) {
        return (vertex.bones[0] == a && vertex.bones[1] == b) ||
               (vertex.bones[0] == b && vertex.bones[1] == a);
    });
}

// From the part nearest to the middle to those that touch it, and on.
void LinkBones(const Object3D& object, Skeleton& skeleton) {
    constexpr int deepest = 8;
    std::vector<int> levels(skeleton.bones.size());
    const auto attach = [&](int parent, int child, int level) {
        if (AddChildBone(skeleton.bones[parent], child)) {
            skeleton.bones[child].parent = parent;
            levels[child] = level;
        }
    };
    levels[0] = 1;
    const auto nearest = std::min_element(
        skeleton.bones.begin() + 1, skeleton.bones.end(), [&](const Bone& a, const Bone& b) {
            return Vec3LengthSquared(a.pivot - skeleton.bones[0].pivot) <
                   Vec3LengthSquared(b.pivot - skeleton.bones[0].pivot);
        });
    attach(0, static_cast<int>(nearest - skeleton.bones.begin()), 2);
    for (int level = 2; level < deepest; level++) {
        for (int bone = 1; bone < CountBones(skeleton); bone++) {
            for (int other = 1; other < CountBones(skeleton) && levels[bone] == level; other++) {
                if (levels[other] == 0 && Touch(object, bone, other)) {
                    attach(bone, other, level + 1);
                }
            }
        }
    }
    // Parts that touch no others would be out of the tree, and so never move.
    for (int bone = 1; bone < CountBones(skeleton); bone++) {
        if (levels[bone] == 0) {
            attach(0, bone, 2);
        }
    }
}

} // namespace

std::unique_ptr<Skeleton> ConvertMorphToBones(Object3D& object, JobControl* control) {
    assert(IsSoundMesh(object));
    if (object.keys.empty() || object.vertices.empty()) {
        return nullptr;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.bones = {};
    }
    MorphParts parts(object, control);
    int boneCount = parts.Find();
    if (parts.IsCancelled()) {
        return nullptr;
    }
    for (; boneCount > mostBones; boneCount--) {
        MergeClosestBones(object, boneCount);
    }

    auto skeleton = std::make_unique<Skeleton>();
    std::vector<Vec3> pivots = FindPivots(object, boneCount);
    ObjectVertexCentroid(object, pivots[0]);
    for (int bone = 0; bone < boneCount; bone++) {
        InitBone(*skeleton, -1, bone).pivot = pivots[bone];
    }
    skeleton->root = 0;
    skeleton->origin = StandingPosition(object);
    skeleton->skinned = 1;
    LinkBones(object, *skeleton);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.weights = {1};
    }
    object.changed = true;
    assert(IsSoundSkeleton(*skeleton) && HasOnlyBonesOf(object, *skeleton));
    return skeleton;
}
