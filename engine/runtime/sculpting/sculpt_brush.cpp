#include "engine/runtime/sculpting/sculpt_brush.h"

#include <algorithm>

#include "engine/mesh/measures.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/runtime/sculpting/edge_relaxation.h"

namespace {

bool PushVertices(Object3D& object, const std::vector<int>& places, const BrushStroke& stroke) {
    const Vec3 axis = object.faces[stroke.face].calcNormal;
    std::vector<Vec3> normals(places.size());
    for (size_t i = 0; i < places.size(); i++) {
        normals[places[i]] += object.vertices[i].normal;
    }
    constexpr float leastCommon = 0.01f;
    for (Vec3& normal : normals) {
        if (Vec3Length(normal) > leastCommon) {
            Vec3Normalize(normal);
        } else {
            normal = {}; // of two sides back to back: each goes its own way
        }
    }
    bool hasMoved = false;
    for (size_t i = 0; i < places.size(); i++) {
        ObjectVertex& vertex = object.vertices[i];
        const Vec3 way = stroke.point - vertex.calcPosition;
        if (stroke.radius > 0 && Vec3Length(way) <= stroke.radius) {
            const float aside = Vec3Length(way - axis * Vec3Dot(way, axis)) / stroke.radius;
            const float height = stroke.force * (1 - std::min(aside, 1.0f));
            const Vec3& common = normals[places[i]];
            SetPosition(vertex,
                        Position(vertex) + (common == Vec3() ? vertex.normal : common) * height);
            hasMoved = true;
        }
    }
    return hasMoved;
}

bool TagVerticesOfLargeFaces(Object3D& object, const std::vector<int>& places,
                             float largestPerimeter) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
    }
    bool hasLarge = false;
    const std::vector<EdgeLengths> lengths = MeasureEdges(object);
    for (int i = 0; i < FaceCount(object); i++) {
        if (lengths[i][0] + lengths[i][1] + lengths[i][2] > largestPerimeter) {
            for (int corner = 0; corner < 3; corner++) {
                object.vertices[places[Corner(object.faces[i], corner)]].tag = 1;
            }
            hasLarge = true;
        }
    }
    for (size_t i = 0; i < places.size(); i++) {
        object.vertices[i].tag = object.vertices[places[i]].tag;
    }
    return hasLarge;
}

} // namespace

StrokeResult ApplySculptBrush(Object3D& object, const BrushStroke& stroke) {
    constexpr float mostStretch = 1.51f, smallestDivided = 0.01f; // of perimeters
    TransformObjectVertices(object);
    const float meanPerimeter = 3 * MeanEdgeLength(object);
    StrokeResult result;
    const std::vector<int> places = FindVertexPlaces(object);
    result.hasMoved = PushVertices(object, places, stroke);
    if (!result.hasMoved) {
        return result;
    }
    if (TagVerticesOfLargeFaces(object, places,
                                std::max(mostStretch * meanPerimeter, smallestDivided))) {
        result.divided = TesselateTaggedVertices(object);
    }
    Object3D& sculpted = result.divided != nullptr ? *result.divided : object;
    ComputeNormalsKeepingSeams(sculpted);
    sculpted.changed = true;
    return result;
}
