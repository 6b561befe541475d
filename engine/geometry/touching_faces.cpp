#include "engine/geometry/touching_faces.h"

#include "engine/geometry/box_tree.h"

namespace {

constexpr float roughFactor = 2;

PositionBox ScaledBox(const std::array<Vec3, 3>& corners, float factor) {
    const PositionBox box = FindPositionBox(corners);
    const Vec3 middle = (box.min + box.max) * 0.5f;
    return {middle + (box.min - middle) * factor, middle + (box.max - middle) * factor};
}

// In the order of an object's faces.
std::array<Vec3, 3> CornersOf(const Surface& surface, const FaceVertices& face) {
    return {surface.positions[face[0]], surface.positions[face[2]], surface.positions[face[1]]};
}

} // namespace

bool FaceEdgesPierceFace(const std::array<Vec3, 3>& face, const std::array<Vec3, 3>& pierced) {
    Vec3 normal = Cross(pierced[2] - pierced[0], pierced[1] - pierced[0]);
    Vec3Normalize(normal);
    const auto isWithin = [&](const Vec3& point) {
        for (int edge = 0; edge < 3; edge++) {
            const Vec3& a = pierced[edge];
            Vec3 side = Cross(point - a, pierced[(edge + 1) % 3] - a);
            Vec3Normalize(side);
            if (!(Vec3Dot(normal, side) > -SMALL_EPSILON)) {
                return false;
            }
        }
        return true;
    };
    for (int edge = 0; edge < 3; edge++) {
        const Vec3 &start = face[edge], &end = face[(edge + 1) % 3];
        const float before = Vec3Dot(start - pierced[0], normal);
        const float after = Vec3Dot(end - pierced[0], normal);
        const float along = before / (before - after);
        if (along > -SMALL_EPSILON && along < 1 + SMALL_EPSILON &&
            isWithin(start + (end - start) * along)) {
            return true;
        }
    }
    return false;
}

TouchTags FindTouchingFaces(const Surface& first, const Surface& second, bool exact) {
    constexpr float exactFactor = 1.01f; // FaceEdgesPierceFace lengthens the edges
    const float factor = exact ? exactFactor : roughFactor;
    TouchTags tags = {std::vector<int>(first.faces.size(), untouchedTag),
                      std::vector<int>(second.faces.size(), untouchedTag)};
    std::vector<PositionBox> boxes;
    for (const FaceVertices& face : second.faces) {
        boxes.push_back(ScaledBox(CornersOf(second, face), factor));
    }
    const BoxTree tree = BuildBoxTree(boxes);
    for (size_t i = 0; i < first.faces.size(); i++) {
        const std::array<Vec3, 3> corners = CornersOf(first, first.faces[i]);
        ForEachFaceInBounds(tree, ScaledBox(corners, factor), [&](int other) {
            const std::array<Vec3, 3> otherCorners = CornersOf(second, second.faces[other]);
            if (!exact || FaceEdgesPierceFace(corners, otherCorners) ||
                FaceEdgesPierceFace(otherCorners, corners)) {
                tags.first[i] = tags.second[other] = touchedTag;
                tags.anyTouch = true;
            }
        });
    }
    return tags;
}
