#include "engine/edit/shaping/part_boxes.h"

#include <algorithm>
#include <iterator>

#include "engine/animation/keyframe_track.h"
#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/normals.h"
#include "engine/shapes/primitives.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

bool IsThin(const BoundingTreeNode& node) {
    for (int axis = 0; axis < 3; axis++) {
        if (node.maxExtent[axis] - node.minExtent[axis] < 2 * SMALL_EPSILON) {
            return true;
        }
    }
    return false;
}

bool IsThick(const std::unique_ptr<BoundingTreeNode>& node) {
    return node != nullptr && !IsThin(*node);
}

using Nodes = std::vector<const BoundingTreeNode*>;

// Both halves where they have a volume, else the whole.
void TakeHalves(const BoundingTreeNode& node, Nodes& taken) {
    if (IsThick(node.front) && IsThick(node.back)) {
        taken.push_back(node.front.get());
        taken.push_back(node.back.get());
    } else {
        taken.push_back(&node);
    }
}

Nodes ChooseBoxes(const BoundingTreeNode& root, bool isDeep) {
    Nodes parts;
    TakeHalves(root, parts);
    if (parts.size() < 2) {
        return parts;
    }
    Nodes quarters;
    for (const BoundingTreeNode* part : parts) {
        if (!IsThick(part->front) || !IsThick(part->back)) {
            return parts;
        }
        quarters.push_back(part->front.get());
        quarters.push_back(part->back.get());
    }
    if (!isDeep) {
        return quarters;
    }
    Nodes taken;
    for (const BoundingTreeNode* quarter : quarters) {
        if (quarter->front == nullptr && quarter->back == nullptr) {
            taken.push_back(quarter);
        }
        for (const auto* half : {&quarter->front, &quarter->back}) {
            if (*half != nullptr) {
                TakeHalves(**half, taken);
            }
        }
    }
    return taken;
}

float VolumeOf(const BoundingTreeNode& box) {
    float volume = 1;
    for (int axis = 0; axis < 3; axis++) {
        volume *= box.maxExtent[axis] - box.minExtent[axis] + SMALL_EPSILON;
    }
    return volume;
}

// Between the points that stand for a surface.
float PointStep(const Object3D& mesh) {
    constexpr float stepsOfDiagonal = 60;
    const ObjectBounds bounds = VertexBounds(mesh);
    return std::max(Vec3Length(bounds.max - bounds.min) / stepsOfDiagonal, 1e-6f);
}

// Points all over the faces, about as dense everywhere, so that parts have a volume.
std::vector<Vec3> PointsOfSurface(const Object3D& mesh) {
    constexpr int mostSteps = 64;
    const bool hasSelection =
        std::ranges::any_of(mesh.faces, [](const ObjectFace& face) { return face.mark != 0; });
    const float step = PointStep(mesh);
    std::vector<Vec3> points;
    for (const ObjectFace& face : mesh.faces) {
        if (hasSelection && face.mark == 0) {
            continue;
        }
        const auto [a, b, c] = FaceCorners(mesh, face);
        const float longest = std::max({Vec3Length(b - a), Vec3Length(c - a), Vec3Length(c - b)});
        const int steps = std::clamp(static_cast<int>(longest / step) + 1, 1, mostSteps);
        const float share = 1 / static_cast<float>(steps);
        for (int u = 0; u <= steps; u++) {
            for (int v = 0; u + v <= steps; v++) {
                points.push_back(a + (b - a) * (static_cast<float>(u) * share) +
                                 (c - a) * (static_cast<float>(v) * share));
            }
        }
    }
    return points;
}

std::unique_ptr<BoundingTreeNode> BuildPartsTree(std::span<Vec3> points, int levels) {
    std::unique_ptr<BoundingTreeNode> node = FitSmallestBox(points);
    if (levels == 0) {
        return node;
    }
    const int axis = LongestAxis(*node);
    const float middle = (node->maxExtent[axis] + node->minExtent[axis]) / 2;
    const auto second = std::ranges::partition(points, [&](const Vec3& point) {
        return Vec3Dot(point - node->centre, node->axes[axis]) > middle;
    });
    const size_t count = points.size() - second.size();
    if (count > 0 && !second.empty()) {
        node->isLeaf = false;
        node->front = BuildPartsTree(points.first(count), levels - 1);
        node->back = BuildPartsTree(points.subspan(count), levels - 1);
    }
    return node;
}

void WidenToPoints(BoundingTreeNode& box, std::span<const Vec3> points) {
    box.minExtent.fill(points.empty() ? 0 : 1e30f);
    box.maxExtent.fill(points.empty() ? 0 : -1e30f);
    for (const Vec3& point : points) {
        for (int axis = 0; axis < 3; axis++) {
            const float along = Vec3Dot(point - box.centre, box.axes[axis]);
            box.minExtent[axis] = std::min(box.minExtent[axis], along);
            box.maxExtent[axis] = std::max(box.maxExtent[axis], along);
        }
    }
}

PartBox PlaceOfNode(const BoundingTreeNode& node) {
    PartBox place = {node.centre, {}};
    for (int axis = 0; axis < 3; axis++) {
        Vec3 direction = node.axes[axis];
        Vec3Normalize(direction);
        place.centre += direction * ((node.maxExtent[axis] + node.minExtent[axis]) / 2);
        place.halves[axis] = direction * ((node.maxExtent[axis] - node.minExtent[axis]) / 2);
    }
    return place;
}

// Twice, so that it is seen from both sides. The picture stands upright, and up is -y.
template <class PointAt>
void AddCard(Object3D& cards, PointAt pointAt) {
    for (int side = 0; side < 2; side++) {
        const int first = VertexCount(cards);
        for (int corner = 0; corner < 4; corner++) {
            const float along = corner == 0 || corner == 3 ? 1.f : -1.f;
            const float height = corner >= 2 ? 1.f : -1.f;
            ObjectVertex& vertex = cards.vertices.emplace_back();
            SetPosition(vertex, pointAt(along, height));
            vertex.u = along > 0 ? 1 : 0;
            vertex.v = height > 0 ? 1 : 0;
        }
        const int second = side == 0 ? first + 1 : first + 3;
        const int last = side == 0 ? first + 3 : first + 1;
        SetFaceIndices(cards.faces.emplace_back(), first, second, first + 2);
        SetFaceIndices(cards.faces.emplace_back(), first, first + 2, last);
    }
}

} // namespace

std::unique_ptr<BoundingTreeNode> FitSmallestBox(std::span<const Vec3> points) {
    auto upright = std::make_unique<BoundingTreeNode>();
    auto principal = std::make_unique<BoundingTreeNode>();
    for (const Vec3& point : points) {
        upright->centre += point * (1 / static_cast<float>(points.size()));
    }
    principal->centre = upright->centre;
    Mat4 spread = {};
    for (const Vec3& point : points) {
        const Vec3 way = point - upright->centre;
        for (int i = 0; i < 9; i++) {
            spread[4 * (i / 3) + i % 3] += AxisValue(way, i / 3) * AxisValue(way, i % 3);
        }
    }
    Mat4 directions;
    Mat4SymmetricEigenvectors(directions, spread);
    for (int axis = 0; axis < 3; axis++) {
        Vec3& direction = principal->axes[axis];
        direction = {directions[4 * axis], directions[4 * axis + 1], directions[4 * axis + 2]};
        Vec3Normalize(direction);
    }
    WidenToPoints(*upright, points);
    WidenToPoints(*principal, points);
    // Equal ones differ by rounding: the upright box goes before.
    constexpr float clearlyLess = 0.98f;
    return VolumeOf(*principal) < clearlyLess * VolumeOf(*upright) ? std::move(principal)
                                                                   : std::move(upright);
}

std::vector<PartBox> FindPartBoxes(const Object3D& object, bool isDeep) {
    std::vector<Vec3> points = PointsOfSurface(object);
    const std::unique_ptr<BoundingTreeNode> tree = BuildPartsTree(points, isDeep ? 4 : 2);
    std::vector<PartBox> boxes;
    for (const BoundingTreeNode* node : ChooseBoxes(*tree, isDeep)) {
        PartBox& box = boxes.emplace_back(PlaceOfNode(*node));
        // Neighbours meet between their points.
        for (Vec3& half : box.halves) {
            const float length = Vec3Length(half);
            half *= length > 0 ? 1 + PointStep(object) / (2 * length) : 1;
        }
    }
    return boxes;
}

std::unique_ptr<Object3D> BuildPartBoxes(const std::vector<PartBox>& boxes, float scale) {
    MeshMerger merger;
    for (const PartBox& place : boxes) {
        Object3D box;
        CreateBoxMesh(box, 2 * scale, 2 * scale, 2 * scale);
        for (ObjectVertex& vertex : box.vertices) {
            const Vec3 p = Position(vertex);
            SetPosition(vertex, place.centre + place.halves[0] * p.x + place.halves[1] * p.y +
                                    place.halves[2] * p.z);
        }
        if (Vec3Dot(Cross(place.halves[0], place.halves[1]), place.halves[2]) < 0) {
            InvertFaceOrientation(box, false);
        }
        MeshMergerAddObject(merger, box);
    }
    Mesh mesh = MeshMergerToObject(merger);
    ComputeVertexNormals(*mesh);
    return mesh;
}

std::unique_ptr<Object3D> BuildStarCards(const Object3D& object) {
    constexpr float diagonal = 0.70710678f;
    constexpr Vec2 directions[] = {{0, 1}, {1, 0}, {-diagonal, diagonal}, {diagonal, diagonal}};
    const ObjectBounds bounds = VertexBounds(object);
    const auto reach = [](float part, float min, float max) {
        return part >= 0 ? part * max : -part * min;
    };
    auto star = std::make_unique<Object3D>();
    for (const Vec2 direction : directions) {
        AddCard(*star, [&](float along, float height) {
            return Vec3{reach(along * direction.x, bounds.min.x, bounds.max.x),
                        reach(height, bounds.min.y, bounds.max.y),
                        reach(along * direction.y, bounds.min.z, bounds.max.z)};
        });
    }
    ComputeVertexNormals(*star);
    PutObject(*star, PlaceOf(object));
    return star;
}

std::unique_ptr<Object3D> BuildCarrierBoxes(const Object3D& object) {
    Mesh boxes = BuildPartBoxes(FindPartBoxes(object, true), 1);
    PutObject(*boxes, PlaceOf(object));
    return boxes;
}

std::unique_ptr<Object3D> CreateStarImpostorCards(bool axisAligned, const Object3D& object) {
    const Mesh tagged = DuplicateObject3D(object);
    std::vector<Vec3> corners;
    for (ObjectFace& face : tagged->faces) {
        face.tag = face.tag != 0 ? 1 : 0;
        if (face.tag != 0) {
            std::ranges::copy(FaceCorners(*tagged, face), std::back_inserter(corners));
        }
    }
    if (corners.empty()) {
        return nullptr;
    }
    PartBox box = PlaceOfNode(*ComputeTaggedFacesBox(*tagged, 1));
    if (axisAligned) {
        Vec3 min = corners[0], max = corners[0];
        for (const Vec3& p : corners) {
            min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
            max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
        }
        const Vec3 half = (max - min) * 0.5f;
        box = {(min + max) * 0.5f, {Vec3{half.x, 0, 0}, Vec3{0, half.y, 0}, Vec3{0, 0, half.z}}};
    }
    auto cards = std::make_unique<Object3D>();
    for (const int side : {2, 0}) {
        AddCard(*cards, [&](float along, float height) {
            return box.centre + box.halves[side] * along + box.halves[1] * height;
        });
    }
    for (ObjectVertex& vertex : cards->vertices) {
        vertex.weights = {1, 0, 0, 0};
    }
    ComputeVertexNormals(*cards);
    return cards;
}
