#include "engine/modeller/modelling/raised_vertices.h"

#include <cassert>
#include <cmath>
#include <vector>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"

namespace {

// Where the vertices at one place go together: each face there rises by their mean height, however
// many vertices it has. Nothing: the normals cancel out.
std::optional<Vec3> SharedWay(const Object3D& object, std::span<const int> vertices,
                              std::span<const std::optional<float>> heights) {
    constexpr float opposed = 0.01f, tolerance = 0.001f;
    constexpr float farthest = 1.75f; // heights; a box's corner goes by the root of 3
    constexpr int mostRounds = 24;
    Vec3 normals;
    float height = 0, count = 0;
    for (const int vertex : vertices) {
        if (heights[vertex]) {
            normals += object.vertices[vertex].normal;
            height += *heights[vertex];
            count++;
        }
    }
    if (count == 0) {
        return Vec3();
    }
    const float agreement = Vec3LengthSquared(normals) / (count * count);
    if (agreement < opposed) {
        return std::nullopt;
    }
    height /= count;
    Vec3 way = normals * (height / (count * agreement)), missing;
    int round = 0;
    do {
        missing = {};
        for (const int vertex : vertices) {
            const Vec3& normal = object.vertices[vertex].normal;
            missing += heights[vertex] ? normal * (height - Vec3Dot(normal, way)) : Vec3();
        }
        way += missing * (1.5f / count);
    } while (++round < mostRounds && Vec3Length(missing) > tolerance * count * std::abs(height));
    const float length = Vec3Length(way), most = farthest * std::abs(height);
    return length > most ? way * (most / length) : way;
}

} // namespace

void MoveAlongNormals(Object3D& object, std::span<const std::optional<float>> heights) {
    assert(heights.size() == object.vertices.size());
    const GroupedNumbers places = GroupNumbers(FindVertexPlaces(object), VertexCount(object));
    for (int place = 0; place < VertexCount(object); place++) {
        const std::optional<Vec3> shared = SharedWay(object, places[place], heights);
        for (const int i : places[place]) {
            ObjectVertex& vertex = object.vertices[i];
            const Vec3 way = shared.value_or(vertex.normal * heights[i].value_or(0));
            SetPosition(vertex, Position(vertex) + way);
            for (VertexKey& key : object.keys) {
                key.vertices[i].position += way;
            }
        }
    }
    object.changed = true;
}
