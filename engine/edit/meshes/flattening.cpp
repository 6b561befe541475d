#include "engine/edit/meshes/flattening.h"

#include <algorithm>

#include "engine/math/axes.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/selecting/selection_queries.h"

namespace {

// -1: no extent is smaller than both others.
int ThinnestAxis(const Vec3& extents) {
    for (int axis = 0; axis < 3; axis++) {
        if (AxisValue(extents, axis) <
            std::min(AxisValue(extents, (axis + 1) % 3), AxisValue(extents, (axis + 2) % 3))) {
            return axis;
        }
    }
    return -1;
}

std::vector<char> MarkBorderVertices(const Object3D& mesh, bool strict) {
    std::vector<char> isBorder(mesh.vertices.size());
    for (int index = 0; const ObjectFace& face : mesh.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int a = Corner(face, edge), b = Corner(face, (edge + 1) % 3);
            if (face.neighbour[edge] < 0 &&
                (!strict || IsBorderEdge(mesh, Position(mesh.vertices[a]),
                                         Position(mesh.vertices[b]), index))) {
                isBorder[a] = isBorder[b] = 1;
            }
        }
        index++;
    }
    return isBorder;
}

} // namespace

void FlattenEdgesToAxis(Object3D& object, float radiusScale, bool strict) {
    constexpr float anyMapDistance = 100, zoneOfDiagonal = 0.015f;
    const ObjectBounds bounds = VertexBounds(object);
    const int axis = ThinnestAxis(bounds.max - bounds.min);
    CopyVertexMapsToFaces(object);
    const std::unique_ptr<Object3D> welded =
        MergeCloseVertices(object, TINY_EPSILON, anyMapDistance, true);
    if (welded == nullptr || axis < 0) {
        return;
    }
    BuildFaceNeighbours(*welded);
    const std::vector<char> isBorder = MarkBorderVertices(*welded, strict);

    // The border goes to the side that the faces turn their backs to.
    float facing = 0;
    for (const ObjectFace& face : welded->faces) {
        facing += AxisValue(face.normal, axis);
    }
    const float level = AxisValue(facing > 0 ? bounds.min : bounds.max, axis);
    std::vector<Vec3> border;
    for (size_t i = 0; i < isBorder.size(); i++) {
        if (isBorder[i] != 0) {
            border.push_back(Position(welded->vertices[i]));
            AxisValue(border.back(), axis) = level;
        }
    }

    const float zone = Vec3Length(bounds.max - bounds.min) * radiusScale * zoneOfDiagonal;
    for (size_t i = 0; ObjectVertex & vertex : welded->vertices) {
        Vec3 position = Position(vertex), flat = position;
        AxisValue(flat, axis) = level;
        float nearest = zone;
        for (const Vec3& point : border) {
            nearest = std::min(nearest, Vec3Length(point - flat));
        }
        if ((vertex.keyFlag = isBorder[i++]) != 0) {
            position = flat;
        } else if (nearest < zone) {
            position = position + (flat - position) * (1 - nearest / zone);
        }
        SetPosition(vertex, position);
    }

    SplitVerticesByFaceMaps(*welded);
    object.vertices = std::move(welded->vertices);
    object.faces = std::move(welded->faces);
    object.keys = std::move(welded->keys);
    object.changed = true;
}

std::optional<float> HighestHitOnVerticalSegment(const Object3D& object, const Vec3& point,
                                                 float halfLength) {
    const Vec3 half = {0, halfLength, 0};
    std::optional<float> highest;
    for (const FaceMeeting& meeting : FindFacesOnSegment(object, point - half, point + half)) {
        const float y = point.y - halfLength + meeting.distance;
        highest = std::max(highest.value_or(y), y);
    }
    return highest;
}

void FlattenVertical(Object3D& object) {
    const float halfLength = ObjectRadius(object) / 10;
    std::vector<float> heights;
    for (const ObjectVertex& vertex : object.vertices) {
        heights.push_back(
            HighestHitOnVerticalSegment(object, Position(vertex), halfLength).value_or(vertex.y));
    }
    for (size_t i = 0; i < heights.size(); i++) {
        object.vertices[i].y = heights[i];
    }
    object.changed = true;
}
