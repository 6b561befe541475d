#include "engine/modeller/modelling/raised_vertices.h"

#include <algorithm>
#include <cassert>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"

namespace {

// What the vertices at one place have in common.
struct Place {
    Vec3 normals; // their sum
    float heights = 0;
    int count = 0;

    // Nothing: the normals cancel out.
    std::optional<Vec3> Way() const {
        constexpr float opposed = 0.01f, squareCorner = 1 / 3.0f; // sharper ones go no farther
        const auto part = 1 / static_cast<float>(count);
        const Vec3 mean = normals * part;
        const float agreement = Vec3LengthSquared(mean);
        if (agreement < opposed) {
            return std::nullopt;
        }
        return mean * (heights * part / std::max(agreement, squareCorner));
    }
};

} // namespace

void MoveAlongNormals(Object3D& object, std::span<const std::optional<float>> heights) {
    assert(heights.size() == object.vertices.size());
    const std::vector<int> placeOf = FindVertexPlaces(object);
    std::vector<Place> places(heights.size());
    for (size_t i = 0; i < heights.size(); i++) {
        if (heights[i]) {
            Place& place = places[placeOf[i]];
            place.normals += object.vertices[i].normal;
            place.heights += *heights[i];
            place.count++;
        }
    }
    for (size_t i = 0; i < heights.size(); i++) {
        const Place& place = places[placeOf[i]];
        if (place.count == 0) {
            continue;
        }
        ObjectVertex& vertex = object.vertices[i];
        const Vec3 way = place.Way().value_or(vertex.normal * heights[i].value_or(0));
        SetPosition(vertex, Position(vertex) + way);
        for (VertexKey& key : object.keys) {
            key.vertices[i].position += way;
        }
    }
    object.changed = true;
}
