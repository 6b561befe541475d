#include "engine/modeller/modelling/raised_vertices.h"

#include <cassert>
#include <cmath>
#include <vector>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"

std::optional<Vec3> RiseAlongAll(std::span<const Vec3> normals) {
    constexpr float opposed = 0.01f, tolerance = 0.001f;
    constexpr float farthest = 1.75f; // a box's corner goes by the root of 3
    constexpr int mostRounds = 24;
    Vec3 sum;
    for (const Vec3& normal : normals) {
        sum += normal;
    }
    const auto count = static_cast<float>(normals.size());
    const float agreement = Vec3LengthSquared(sum) / (count * count);
    if (!(agreement >= opposed)) {
        return std::nullopt;
    }
    Vec3 way = sum * (1 / (count * agreement)), missing;
    int round = 0;
    do {
        missing = {};
        for (const Vec3& normal : normals) {
            missing += normal * (1 - Vec3Dot(normal, way));
        }
        way += missing * (1.5f / count);
    } while (++round < mostRounds && Vec3Length(missing) > tolerance * count);
    const float length = Vec3Length(way);
    return length > farthest ? way * (farthest / length) : way;
}

void MoveAlongNormals(Object3D& object, std::span<const std::optional<float>> heights) {
    assert(heights.size() == object.vertices.size());
    const GroupedNumbers places = GroupNumbers(FindVertexPlaces(object), VertexCount(object));
    std::vector<Vec3> normals;
    for (int place = 0; place < VertexCount(object); place++) {
        // Each face there rises by their mean height, however many vertices it has.
        normals.clear();
        float height = 0;
        for (const int i : places[place]) {
            if (heights[i]) {
                normals.push_back(object.vertices[i].normal);
                height += *heights[i];
            }
        }
        if (normals.empty()) {
            continue;
        }
        height /= static_cast<float>(normals.size());
        const std::optional<Vec3> rise = RiseAlongAll(normals);
        for (const int i : places[place]) {
            ObjectVertex& vertex = object.vertices[i];
            const Vec3 way = rise ? *rise * height : vertex.normal * heights[i].value_or(0);
            SetPosition(vertex, Position(vertex) + way);
            for (VertexKey& key : object.keys) {
                key.vertices[i].position += way;
            }
        }
    }
    object.changed = true;
}
