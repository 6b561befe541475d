#include "engine/modeller/rigging/bone_weights.h"

#include <algorithm>
#include <cassert>
#include <limits>
#include <numeric>
#include <span>

#include "engine/animation/animation_claims.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/posed_vertices.h"
#include "engine/math/segments.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/vertex_places.h"
#include "platform/basics/text_numbers.h"
#include "platform/jobs/jobs.h"

namespace {

void NormalizeWeights(ObjectVertex& vertex) {
    for (float& weight : vertex.weights) {
        weight = std::max(weight, 0.0f);
    }
    const float sum = std::accumulate(vertex.weights.begin(), vertex.weights.end(), 0.0f);
    for (float& weight : vertex.weights) {
        weight = sum > 0 ? weight / sum : 0;
    }
    vertex.weights[0] = sum > 0 ? vertex.weights[0] : 1;
}

void SetTwoBones(ObjectVertex& vertex, int first, int second, float firstWeight) {
    assert(!(firstWeight < 0 || firstWeight > 1));
    vertex.bones = {static_cast<uint16_t>(first), static_cast<uint16_t>(second), 0, 0};
    vertex.weights = {firstWeight, 1 - firstWeight, 0, 0};
}

std::vector<char> TakeScope(Object3D& object, WeightScope scope) {
    std::vector<char> isInScope(object.vertices.size(), true);
    if (scope == WeightScope::SelectedVertices) {
        isInScope = SelectedVertices(object, PartKind::Vertices);
    } else {
        for (ObjectVertex& vertex : object.vertices) {
            vertex.keyFlag = 0;
        }
    }
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
    return isInScope;
}

// ---- Joints

// Where vertices and pivots are while the weights are found.
struct JointPlaces {
    std::vector<Vec3> vertices, pivots;
};

int ParentOf(const Skeleton& skeleton, int bone) {
    int parent = -1;
    for (int i = 0; i < CountBones(skeleton); i++) {
        parent = FindChildBoneIndex(skeleton.bones[i], bone) >= 0 ? i : parent;
    }
    return parent >= 0 ? parent : skeleton.bones[bone].parent;
}

int OnlyChildOf(const Skeleton& skeleton, int bone) {
    const std::vector<int>& children = skeleton.bones[bone].children;
    return children.size() == 1 ? children[0] : -1;
}

void BlendJoints(Object3D& object, const Skeleton& skeleton, const JointPlaces& places,
                 const std::vector<char>& isInScope) {
    assert(places.vertices.size() == object.vertices.size() &&
           isInScope.size() == object.vertices.size());
    constexpr float atPivot = 0.25f;
    for (int bone = 0; bone < CountBones(skeleton); bone++) {
        const int parent = ParentOf(skeleton, bone), child = OnlyChildOf(skeleton, bone);
        if (parent < 0 || child < 0) {
            continue;
        }
        const Vec3& pivot = places.pivots[bone];
        const float reach = Vec3Length(places.pivots[child] - pivot) / 2;
        ParallelFor(VertexCount(object), 4096, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                ObjectVertex& vertex = object.vertices[i];
                const int first = vertex.bones[0];
                if (!isInScope[i] || (first != bone && first != parent)) {
                    continue;
                }
                const float distance = Vec3Length(places.vertices[i] - pivot);
                if (distance < reach) {
                    const float near = 1 - distance / reach;
                    SetTwoBones(vertex, first, first == bone ? parent : bone,
                                atPivot + (1 - atPivot) * (1 - near * near * near));
                }
            }
        });
    }
    object.changed = true;
}

JointPlaces PlacesAtRest(const Object3D& object, const Skeleton& skeleton) {
    JointPlaces places;
    for (const ObjectVertex& vertex : object.vertices) {
        places.vertices.push_back(Position(vertex));
    }
    for (const Bone& bone : skeleton.bones) {
        places.pivots.push_back(bone.pivot);
    }
    return places;
}

// 0 in the middle between both pivots, 1 at either.
float NearnessToEnd(const Vec3& point, const Vec3& pivot, const Vec3& otherPivot) {
    const float half = Vec3Length(pivot - otherPivot) / 2;
    const float distance = Vec3Length(point - (pivot + otherPivot) * 0.5f);
    return distance < half ? distance / half : 0;
}

// ---- Bones as lines

struct BoneLine {
    int bone;
    Vec3 from, to;
};

// To each child; the ends go on as far as half the bone before them.
std::vector<BoneLine> BoneLines(const Skeleton& skeleton, const std::vector<int>& tree,
                                const std::vector<int>& parents) {
    std::vector<BoneLine> lines;
    for (const int bone : tree) {
        const Vec3& pivot = skeleton.bones[bone].pivot;
        for (const int child : skeleton.bones[bone].children) {
            lines.push_back({bone, pivot, skeleton.bones[child].pivot});
        }
        if (skeleton.bones[bone].children.empty()) {
            const Vec3& before = parents[bone] >= 0 ? skeleton.bones[parents[bone]].pivot : pivot;
            lines.push_back({bone, pivot, pivot + (pivot - before) * 0.5f});
        }
    }
    return lines;
}

// ---- Surfaces

// A mesh whose vertices at the same place are one.
struct WeldedSurface {
    std::vector<int> placeOf; // of each vertex: the vertex that stands for it
    std::vector<std::array<int, 3>> corners;

    explicit WeldedSurface(const Object3D& object) {
        placeOf = FindVertexPlaces(object);
        for (const ObjectFace& face : object.faces) {
            corners.push_back({placeOf[face.n0], placeOf[face.n1], placeOf[face.n2]});
        }
    }
};

// For each place the corners of its faces, and those of the faces behind its edges.
GroupedItems<int> BuildVertexNeighbourTable(const WeldedSurface& surface) {
    std::vector<int> places, neighbours;
    const auto add = [&](int place, int neighbour) {
        places.push_back(place);
        neighbours.push_back(neighbour);
    };
    for (const auto& [a, b, c] : surface.corners) {
        add(a, b), add(b, c), add(c, a);
        add(a, c), add(b, a), add(c, b);
    }
    const auto addThirdCorner = [&](int face, int a, int b) {
        for (const int corner : surface.corners[face]) {
            if (corner != a && corner != b) {
                add(a, corner);
                add(b, corner);
            }
        }
    };
    const int count = static_cast<int>(surface.placeOf.size());
    for (const auto& [face, edge, otherFace] : FindSharedEdges(surface.corners, count)) {
        if (otherFace >= 0) {
            const int a = surface.corners[face][edge], b = surface.corners[face][(edge + 1) % 3];
            addThirdCorner(otherFace, a, b);
            addThirdCorner(face, a, b);
        }
    }
    return GroupItems(places, count, [&](int i) { return neighbours[i]; });
}

struct PlaceBones {
    uint16_t first = 0, second = 0;
    float firstWeight = 1, secondWeight = 0;
};

// The faces count only when all that they touch may change.
void SmoothPlaces(const WeldedSurface& surface, std::vector<PlaceBones>& bones,
                  const std::vector<char>& isInScope, const std::vector<char>& isFaceInScope) {
    constexpr int passes = 4;
    for (size_t face = 0; face < surface.corners.size(); face++) {
        const std::array<int, 3>& corners = surface.corners[face];
        for (const auto [i, j] : {std::pair{0, 1}, {0, 2}, {2, 1}}) {
            PlaceBones &a = bones[corners[i]], &b = bones[corners[j]];
            if (isFaceInScope[face] && a.first != b.first) {
                a.second = b.first;
                b.second = a.first;
                a.firstWeight = a.secondWeight = b.firstWeight = b.secondWeight = 0.5f;
            }
        }
    }
    const GroupedItems<int> neighbours = BuildVertexNeighbourTable(surface);
    for (int pass = 0; pass < passes; pass++) {
        for (int place = 0; place < static_cast<int>(bones.size()); place++) {
            PlaceBones& own = bones[place];
            for (const int neighbour : neighbours[place]) {
                const PlaceBones& other = bones[neighbour];
                if (isInScope[place] && other.first != own.first) {
                    own.second = other.first;
                    own.secondWeight = (other.secondWeight + own.firstWeight) / 2;
                }
            }
        }
    }
}

void SmoothVertices(Object3D& object, const std::vector<char>& isSelected,
                    const std::vector<char>& isFaceInScope) {
    assert(isSelected.size() == object.vertices.size() &&
           isFaceInScope.size() == object.faces.size());
    const WeldedSurface surface(object);
    std::vector<char> isInScope(object.vertices.size());
    std::vector<PlaceBones> bones(object.vertices.size());
    for (int i = 0; i < VertexCount(object); i++) {
        const int place = surface.placeOf[i];
        isInScope[place] |= isSelected[i];
        bones[i].first = bones[i].second = object.vertices[i].bones[0];
    }
    SmoothPlaces(surface, bones, isInScope, isFaceInScope);
    for (int i = 0; i < VertexCount(object); i++) {
        const int place = surface.placeOf[i];
        const PlaceBones& found = bones[place];
        if (!isInScope[place]) {
            continue;
        }
        if (found.second == found.first) {
            BindVertexToBone(object.vertices[i], found.first);
        } else {
            SetTwoBones(object.vertices[i], found.first, found.second,
                        found.firstWeight / (found.firstWeight + found.secondWeight));
        }
    }
    object.changed = true;
}

template <typename Change>
void ChangeSelectedVertices(Object3D& object, PartKind kind, Change change) {
    const std::vector<char> isSelected = SelectedVertices(object, kind);
    for (int i = 0; i < VertexCount(object); i++) {
        if (isSelected[i]) {
            change(object.vertices[i]);
        }
    }
    object.changed = true;
}

} // namespace

std::vector<char> SelectedVertices(const Object3D& object, PartKind kind) {
    std::vector<char> isSelected(object.vertices.size());
    if (kind == PartKind::Vertices) {
        std::ranges::transform(object.vertices, isSelected.begin(),
                               [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; });
        return isSelected;
    }
    for (const ObjectFace& face : object.faces) {
        if (face.mark != 0) {
            isSelected[face.n0] = isSelected[face.n1] = isSelected[face.n2] = true;
        }
    }
    return isSelected;
}

// ---- To one bone

void BindVertexToBone(ObjectVertex& vertex, int bone) {
    assert(bone >= 0 && bone <= std::numeric_limits<uint16_t>::max());
    vertex.bones = {static_cast<uint16_t>(bone), 0, 0, 0};
    vertex.weights = {1, 0, 0, 0};
}

void BindAllVertices(Object3D& object, int bone) {
    for (ObjectVertex& vertex : object.vertices) {
        BindVertexToBone(vertex, bone);
    }
    object.changed = true;
}

void BindSelection(Object3D& object, int bone, PartKind kind) {
    ChangeSelectedVertices(object, kind,
                           [=](ObjectVertex& vertex) { BindVertexToBone(vertex, bone); });
}

void BindTaggedFacesToBone(Object3D& object, int bone) {
    // The flood works on tags, which the user may have set.
    const std::unique_ptr<Object3D> work = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*work);
    for (ObjectFace& face : work->faces) {
        face.tag = 0;
    }
    for (int face = 0; face < FaceCount(object); face++) {
        if (object.faces[face].mark != 0 && work->faces[face].tag == 0) {
            FloodTagMapConnected(*work, face, face, 1);
        }
    }
    for (const ObjectFace& face : work->faces) {
        for (int corner = 0; corner < 3 && face.tag != 0; corner++) {
            BindVertexToBone(object.vertices[Corner(face, corner)], bone);
        }
    }
    object.changed = true;
}

void KeepFirstBone(Object3D& object) {
    std::vector<char> isChosen = SelectedVertices(object, PartKind::Faces);
    if (std::ranges::count(isChosen, true) == 0) {
        isChosen = SelectedVertices(object, PartKind::Vertices);
    }
    const bool takesAll = std::ranges::count(isChosen, true) == 0;
    for (int i = 0; i < VertexCount(object); i++) {
        if (takesAll || isChosen[i]) {
            BindVertexToBone(object.vertices[i], object.vertices[i].bones[0]);
        }
    }
    object.changed = true;
}

// ---- By the bones' places

void BindVerticesToNearestNodes(Object3D& object, const Skeleton& bones) {
    constexpr float nearestWeight = 0.9f;
    if (bones.bones.empty()) {
        return;
    }
    ParallelFor(VertexCount(object), 1024, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ObjectVertex& vertex = object.vertices[i];
            const auto nearestBut = [&](int left) {
                int nearest = -1;
                float best = std::numeric_limits<float>::infinity();
                for (int bone = 0; bone < CountBones(bones); bone++) {
                    const float distance =
                        Vec3LengthSquared(bones.bones[bone].pivot - Position(vertex));
                    if (bone != left && distance < best) {
                        best = distance;
                        nearest = bone;
                    }
                }
                return nearest;
            };
            const int first = std::max(nearestBut(-1), 0), second = nearestBut(first);
            if (second < 0) {
                BindVertexToBone(vertex, first);
            } else {
                SetTwoBones(vertex, first, second, nearestWeight);
            }
        }
    });
    object.changed = true;
}

void WeightVerticesByDistance(Object3D& object, const Skeleton& skeleton) {
    assert(IsSoundSkeleton(skeleton));
    constexpr float leastShare = 0.02f;
    const std::vector<int> tree = CollectSkeletonBones(skeleton, skeleton.root);
    if (tree.empty()) {
        return;
    }
    std::vector<int> parents(skeleton.bones.size(), -1);
    WalkBones(skeleton, skeleton.root, [&](int bone, int parent) { parents[bone] = parent; });
    const std::vector<BoneLine> lines = BoneLines(skeleton, tree, parents);
    ParallelFor(VertexCount(object), 256, [&](int begin, int end) {
        std::vector<float> distances(skeleton.bones.size());
        for (int i = begin; i < end; i++) {
            ObjectVertex& vertex = object.vertices[i];
            std::ranges::fill(distances, std::numeric_limits<float>::infinity());
            for (const BoneLine& line : lines) {
                float& distance = distances[line.bone];
                distance =
                    std::min(distance, DistanceToSegment(Position(vertex), line.from, line.to));
            }
            const int nearest =
                static_cast<int>(std::ranges::min_element(distances) - distances.begin());
            BindVertexToBone(vertex, nearest);
            std::vector<int> neighbours = skeleton.bones[nearest].children;
            if (parents[nearest] >= 0) {
                neighbours.push_back(parents[nearest]);
            }
            std::ranges::sort(neighbours, {}, [&](int bone) { return distances[bone]; });
            for (size_t slot = 1; slot < 4 && slot <= neighbours.size(); slot++) {
                const int bone = neighbours[slot - 1];
                const float near = distances[nearest] / distances[bone];
                const float share = near * near * near * near;
                if (share > leastShare) {
                    vertex.bones[slot] = static_cast<uint16_t>(bone);
                    vertex.weights[slot] = share;
                }
            }
            NormalizeWeights(vertex);
        }
    });
    object.changed = true;
}

void BlendJointWeights(Object3D& object, const Skeleton& bones, WeightScope scope) {
    BlendJoints(object, bones, PlacesAtRest(object, bones), TakeScope(object, scope));
}

void BlendPosedJointWeights(Object3D& object, Skeleton& skeleton, WeightScope scope) {
    ComputeRestPose(skeleton);
    JointPlaces places = PlacesAtRest(object, skeleton);
    for (int i = 0; i < VertexCount(object); i++) {
        places.vertices[i] = Transformed(
            places.vertices[i], BlendedBoneMatrix(object.vertices[i], skeleton.boneMatrices));
    }
    for (int bone = 0; bone < CountBones(skeleton); bone++) {
        places.pivots[bone] = Transformed(places.pivots[bone], skeleton.boneMatrices[bone]);
    }
    BlendJoints(object, skeleton, places, TakeScope(object, scope));
}

void WeightVerticesBySkeleton(Object3D& object, const Skeleton& skeleton, WeightScope scope) {
    assert(IsSoundSkeleton(skeleton));
    constexpr float ownShare = 5, parentShare = 3;
    const std::vector<char> isInScope = TakeScope(object, scope);
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        const int bone = vertex.bones[0] < CountBones(skeleton) ? vertex.bones[0] : 0;
        if (!isInScope[i] || skeleton.bones.empty()) {
            continue;
        }
        BindVertexToBone(vertex, bone);
        size_t slot = 1;
        const auto share = [&](int other, float factor) {
            const Vec3 &pivot = skeleton.bones[bone].pivot, &end = skeleton.bones[other].pivot;
            const float weight = factor * NearnessToEnd(Position(vertex), pivot, end) / ownShare;
            if (weight > 0) {
                vertex.bones[slot] = static_cast<uint16_t>(other);
                vertex.weights[slot++] = weight;
            }
        };
        if (const int parent = skeleton.bones[bone].parent; parent >= 0) {
            share(parent, parentShare);
        }
        if (const int child = OnlyChildOf(skeleton, bone); child >= 0) {
            share(child, 1);
        }
        NormalizeWeights(vertex);
    }
    object.changed = true;
}

void BlendAlongBones(Object3D& object, const Skeleton& bones) {
    constexpr float ownQuarter = 0.25f;
    for (ObjectVertex& vertex : object.vertices) {
        const Bone* bone = FindBoneById(bones, vertex.bones[0]);
        if (bone == nullptr || bone->children.size() != 1) {
            continue;
        }
        Vec3 direction = bones.bones[bone->children[0]].pivot - bone->pivot;
        const float length = Vec3NormalizeReturnLength(direction);
        const float along = Vec3Dot(Position(vertex) - bone->pivot, direction);
        if (along >= length * ownQuarter && along > 0) {
            const float over = (along / length - ownQuarter) / (1 - ownQuarter);
            SetTwoBones(vertex, vertex.bones[0], bone->children[0], 1 - std::min(over, 1.0f));
        } else if (along > 0) {
            BindVertexToBone(vertex, vertex.bones[0]);
        }
    }
    object.changed = true;
}

// ---- Over the mesh

void SmoothBoneWeights(Object3D& object) {
    const std::vector<char> isInScope = TakeScope(object, WeightScope::All);
    SmoothVertices(object, isInScope, std::vector<char>(object.faces.size(), true));
}

void SmoothSelectedBoneWeights(Object3D& object, PartKind kind) {
    const std::vector<char> isSelected = SelectedVertices(object, kind);
    std::vector<char> isFaceInScope;
    for (const ObjectFace& face : object.faces) {
        isFaceInScope.push_back(kind == PartKind::Faces
                                    ? face.mark != 0
                                    : isSelected[face.n0] || isSelected[face.n1] ||
                                          isSelected[face.n2]);
    }
    SmoothVertices(object, isSelected, isFaceInScope);
}

// ---- Numbers and weights as they are

void HalveWeights(Object3D& object, PartKind kind) {
    ChangeSelectedVertices(object, kind, [](ObjectVertex& vertex) {
        SetTwoBones(vertex, vertex.bones[0], vertex.bones[1], 0.5f);
    });
}

void ExchangeFirstBones(Object3D& object, PartKind kind) {
    ChangeSelectedVertices(
        object, kind, [](ObjectVertex& vertex) { std::swap(vertex.bones[0], vertex.bones[1]); });
}

void KeepTwoStrongestBones(Object3D& object) {
    for (ObjectVertex& vertex : object.vertices) {
        NormalizeWeights(vertex);
        std::array<int, 4> order = {0, 1, 2, 3};
        std::ranges::stable_sort(order, std::greater(),
                                 [&](int slot) { return vertex.weights[slot]; });
        SetTwoBones(vertex, vertex.bones[order[0]], vertex.bones[order[1]],
                    vertex.weights[order[0]]);
    }
    object.changed = true;
}

void SelectFacesOfBone(Object3D& object, int bone, bool adds) {
    for (ObjectFace& face : object.faces) {
        const auto follows = [&](int corner) { return object.vertices[corner].bones[0] == bone; };
        const bool isOfBone = follows(face.n0) || follows(face.n1) || follows(face.n2);
        face.mark = isOfBone || (adds && face.mark != 0) ? 1 : 0;
    }
}

void SelectVerticesOfBone(Object3D& object, int bone, bool adds) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.keyFlag = vertex.bones[0] == bone || (adds && vertex.keyFlag != 0) ? 1 : 0;
    }
}

std::string DescribeBoneWeights(const Object3D& object, int boneCount) {
    constexpr int decimals = 6;
    std::string text = "Bones: " + std::to_string(boneCount) + "\n";
    for (int i = 0; i < VertexCount(object); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        std::string bones, weights;
        for (size_t slot = 0; slot < vertex.bones.size(); slot++) {
            bones += (slot > 0 ? "," : "") + std::to_string(vertex.bones[slot]);
            weights += (slot > 0 ? "," : "") + FormatFixed(vertex.weights[slot], decimals);
        }
        text += "Vertices [" + std::to_string(i) + "]: indices(x4(" + bones + ")) weights(" +
                weights + ")\n";
    }
    return text;
}
