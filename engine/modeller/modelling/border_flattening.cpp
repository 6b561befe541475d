#include "engine/modeller/modelling/border_flattening.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <vector>

#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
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

bool IsCut(const Object3D& object, const ObjectFace& face) {
    constexpr float whole = 0.9f;
    return std::min({object.vertices[face.n0].weights[0], object.vertices[face.n1].weights[0],
                     object.vertices[face.n2].weights[0]}) > whole;
}

// Points of a border as seen along an axis, in square cells as wide as the zone.
class BorderMap {
public:
    BorderMap(const std::vector<Vec3>& points, int axis, float zone)
        : axis(axis), zone(zone), points(points) {
        std::ranges::sort(this->points, {}, [&](const Vec3& p) { return Cell(p); });
    }

    // The nearest point within the zone, and how near it is: 1 at the point, 0 at the zone's end.
    std::pair<const Vec3*, float> Nearest(const Vec3& place) const {
        const Vec3* nearest = nullptr;
        float least = zone * zone;
        const auto [column, row] = Cell(place);
        // Far from the origin the next cell may have the same number: don't count up to it.
        for (const float i : {column - 1, column, column + 1}) {
            const auto first = std::ranges::lower_bound(points, std::pair(i, row - 1), {},
                                                        [&](const Vec3& p) { return Cell(p); });
            for (auto p = first; p != points.end() && Cell(*p) <= std::pair(i, row + 1); ++p) {
                const Vec3 way = *p - place;
                const float distance =
                    Vec3LengthSquared(way) - AxisValue(way, axis) * AxisValue(way, axis);
                if (distance < least) {
                    least = distance;
                    nearest = &*p;
                }
            }
        }
        return {nearest, 1 - std::sqrt(std::max(least, 0.0f)) / zone};
    }

private:
    std::pair<float, float> Cell(const Vec3& p) const {
        return {std::floor(AxisValue(p, (axis + 1) % 3) / zone),
                std::floor(AxisValue(p, (axis + 2) % 3) / zone)};
    }

    int axis;
    float zone;
    std::vector<Vec3> points;
};

} // namespace

bool FlattenEdges(Object3D& object, const FlattenOptions& options) {
    assert(IsSoundMesh(object) && options.fraction >= 0 && options.fraction <= 1);
    const ObjectBounds bounds = VertexBounds(object);
    const int axis = ThinnestAxis(bounds.max - bounds.min);
    const float zone = Vec3Length(bounds.max - bounds.min) * options.zone;
    if (!(zone > 0)) {
        return false;
    }

    // Vertices at one place move as one.
    BuildFaceNeighboursWelded(object);
    const FacesAtPlaces faces(object, WeldDistance(object));
    const std::vector<int>& places = faces.places;
    std::vector<char> isBorder(object.vertices.size());
    double facing = 0;
    for (int index = 0; const ObjectFace& face : object.faces) {
        const bool counts = !options.onlyCut || IsCut(object, face);
        for (int edge = 0; edge < 3 && counts; edge++) {
            const int a = Corner(face, edge), b = Corner(face, (edge + 1) % 3);
            if (face.neighbour[edge] < 0 &&
                (!options.strict ||
                 IsBorderEdge(object, Position(object.vertices[a]), Position(object.vertices[b]),
                              index, faces.AtEither(a, b)))) {
                isBorder[places[a]] = isBorder[places[b]] = 1;
            }
        }
        facing += counts && axis >= 0 ? AxisValue(face.normal, axis) : 0;
        index++;
    }
    if (std::ranges::find(isBorder, 1) == isBorder.end()) {
        return false;
    }
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag = isBorder[places[i]];
    }
    if (axis < 0) {
        return true;
    }

    const float middle = AxisValue(bounds.min + bounds.max, axis) / 2;
    const float level =
        options.toMiddle ? middle : AxisValue(facing > 0 ? bounds.min : bounds.max, axis);
    std::vector<Vec3> border;
    for (int i = 0; i < VertexCount(object); i++) {
        if (isBorder[i] != 0) {
            border.push_back(Position(object.vertices[i]));
            float& height = AxisValue(border.back(), axis);
            height += (level - height) * options.fraction;
        }
    }

    const BorderMap map(border, axis, zone);
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        Vec3 position = Position(vertex);
        float& height = AxisValue(position, axis);
        const float before = height;
        if (vertex.keyFlag != 0) {
            height += (level - height) * options.fraction;
        } else if (const auto [nearest, nearness] = map.Nearest(position); nearest != nullptr) {
            height += (AxisValue(*nearest, axis) - height) * nearness;
        }
        SetPosition(vertex, position);
        for (VertexKey& key : object.keys) {
            AxisValue(key.vertices[i].position, axis) += height - before;
        }
    }
    ComputeNormalsKeepingSeams(object);
    object.changed = true;
    return true;
}

bool FlattenEdgesOriented(Object3D& object, const FlattenOptions& options) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(object, 0);
    Mat4 toBox, fromBox;
    for (int axis = 0; axis < 3; axis++) {
        for (int i = 0; i < 3; i++) {
            toBox[i * 4 + axis] = fromBox[axis * 4 + i] = AxisValue(box->axes[axis], i);
        }
    }
    BakeMatricesIntoObject(object, toBox, toBox);
    const bool flattened = FlattenEdges(object, options);
    BakeMatricesIntoObject(object, fromBox, fromBox);
    return flattened;
}
