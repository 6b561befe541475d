#include "engine/modeller/mapping/map_points.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <unordered_map>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

namespace {

Vec2 MapOf(const ObjectVertex& vertex) {
    return {vertex.u, vertex.v};
}

template <typename Function>
void ForEachPoint(Object3D& object, Function change) {
    for (size_t i = 0; i < object.vertices.size(); i++) {
        ObjectVertex& vertex = object.vertices[i];
        if (vertex.keyFlag != 0) {
            const Vec2 map = change(i, MapOf(vertex));
            vertex.u = map.x;
            vertex.v = map.y;
        }
    }
    object.changed = true;
}

// The places of the selected points in the box around them, 0 to 1.
struct PointBox {
    Vec3 least, size;

    Vec3 Place(const ObjectVertex& vertex) const {
        const Vec3 way = Position(vertex) - least;
        const auto part = [](float value, float whole) { return whole > 0 ? value / whole : 0; };
        return {part(way.x, size.x), part(way.y, size.y), part(way.z, size.z)};
    }
};

PointBox BoxOfPoints(const Object3D& object) {
    PointBox box;
    Vec3 most;
    bool isFirst = true;
    for (const ObjectVertex& vertex : object.vertices) {
        if (vertex.keyFlag == 0) {
            continue;
        }
        const Vec3 place = Position(vertex);
        if (std::exchange(isFirst, false)) {
            box.least = most = place;
        }
        box.least = {std::min(box.least.x, place.x), std::min(box.least.y, place.y),
                     std::min(box.least.z, place.z)};
        most = {std::max(most.x, place.x), std::max(most.y, place.y), std::max(most.z, place.z)};
    }
    box.size = most - box.least;
    return box;
}

Vec2 SeenAlong(const Vec3& place, const Vec3& direction) {
    const float x = std::abs(direction.x), y = std::abs(direction.y), z = std::abs(direction.z);
    if (x >= y && x >= z) {
        return {place.z, place.y};
    }
    return y >= z ? Vec2{place.z, place.x} : Vec2{place.x, place.y};
}

} // namespace

std::vector<bool> ShownMapPoints(const Object3D& object) {
    std::vector<bool> isShown(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        if (face.mark != 0) {
            isShown[face.n0] = isShown[face.n1] = isShown[face.n2] = true;
        }
    }
    return isShown;
}

std::optional<MapBox> BoxOfMapPoints(const Object3D& object) {
    std::optional<MapBox> box;
    for (const ObjectVertex& vertex : object.vertices) {
        if (vertex.keyFlag != 0) {
            const Vec2 map = MapOf(vertex);
            box = box ? MapBox{{std::min(box->least.x, map.x), std::min(box->least.y, map.y)},
                               {std::max(box->most.x, map.x), std::max(box->most.y, map.y)}}
                      : MapBox{map, map};
        }
    }
    return box;
}

std::optional<Vec2> MeanOfMapPoints(const Object3D& object) {
    Vec2 sum;
    int count = 0;
    for (const ObjectVertex& vertex : object.vertices) {
        if (vertex.keyFlag != 0) {
            sum = sum + MapOf(vertex);
            count++;
        }
    }
    return count > 0 ? std::optional(sum * (1 / static_cast<float>(count))) : std::nullopt;
}

std::vector<Vec2> SaveMap(const Object3D& object) {
    std::vector<Vec2> saved;
    saved.reserve(object.vertices.size());
    std::ranges::transform(object.vertices, std::back_inserter(saved), MapOf);
    return saved;
}

void MoveMapPoints(Object3D& object, const std::vector<Vec2>& saved, Vec2 way) {
    assert(saved.size() == object.vertices.size());
    ForEachPoint(object, [&](size_t i, Vec2) { return saved[i] + way; });
}

void ScaleMapPoints(Object3D& object, const std::vector<Vec2>& saved, Vec2 fixed, Vec2 factors) {
    assert(saved.size() == object.vertices.size());
    ForEachPoint(object, [&](size_t i, Vec2) {
        const Vec2 way = saved[i] - fixed;
        return fixed + Vec2{way.x * factors.x, way.y * factors.y};
    });
}

void RotateMapPoints(Object3D& object, const std::vector<Vec2>& saved, Vec2 centre, float radians) {
    assert(saved.size() == object.vertices.size());
    const float cosine = std::cos(radians), sine = std::sin(radians);
    ForEachPoint(object, [&](size_t i, Vec2) {
        const Vec2 way = saved[i] - centre;
        return centre + Vec2{way.x * cosine - way.y * sine, way.x * sine + way.y * cosine};
    });
}

void SetMapPoints(Object3D& object, Vec2 map) {
    ForEachPoint(object, [&](size_t, Vec2) { return map; });
}

void SetMapPointsU(Object3D& object, float u) {
    ForEachPoint(object, [&](size_t, Vec2 map) { return Vec2{u, map.y}; });
}

void SetMapPointsV(Object3D& object, float v) {
    ForEachPoint(object, [&](size_t, Vec2 map) { return Vec2{map.x, v}; });
}

void MapPointsPlanar(Object3D& object) {
    const PointBox box = BoxOfPoints(object);
    std::vector<Vec2> maps = SaveMap(object);
    for (const ObjectFace& face : object.faces) {
        for (const int corner : {face.n0, face.n1, face.n2}) {
            if (face.mark != 0) {
                maps[corner] = SeenAlong(box.Place(object.vertices[corner]), face.normal);
            }
        }
    }
    ForEachPoint(object, [&](size_t i, Vec2) { return maps[i]; });
}

void MapPointsPlanarAlong(Object3D& object, const Vec3& direction) {
    const PointBox box = BoxOfPoints(object);
    ForEachPoint(object, [&](size_t i, Vec2) {
        return SeenAlong(box.Place(object.vertices[i]), direction);
    });
}

void MapPointsCylindrical(Object3D& object, const Vec3& direction) {
    const PointBox box = BoxOfPoints(object);
    const bool isFromAbove = std::abs(direction.y) > std::abs(direction.x) &&
                             std::abs(direction.y) > std::abs(direction.z);
    ForEachPoint(object, [&](size_t i, Vec2) {
        const Vec3 place = box.Place(object.vertices[i]);
        const float across = (isFromAbove ? place.y : place.z) - 0.5f;
        const float turn = std::atan2(across, place.x - 0.5f) / std::numbers::pi_v<float>;
        return Vec2{turn / 2 + 0.5f, isFromAbove ? place.z : place.y};
    });
}

void AlignMapPoints(Object3D& object, int width, int height, int texels) {
    assert(width > 0 && height > 0 && texels > 0);
    const auto aligned = [texels](float value, int size) {
        const int texel = TruncateToInt((value - std::floor(value)) * static_cast<float>(size));
        return value - static_cast<float>(texel % texels) / static_cast<float>(size);
    };
    ForEachPoint(object, [&](size_t, Vec2 map) {
        return Vec2{aligned(map.x, width), aligned(map.y, height)};
    });
}

void DetachMapPoints(Object3D& object) {
    assert(IsSoundMesh(object));
    std::vector<bool> isShared(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (const int corner : {face.n0, face.n1, face.n2}) {
            isShared[corner] = isShared[corner] || face.mark == 0;
        }
    }
    std::unordered_map<int, int> copies;
    for (ObjectFace& face : object.faces) {
        for (int* corner : {&face.n0, &face.n1, &face.n2}) {
            const int vertex = *corner;
            if (face.mark == 0 || vertex >= std::ssize(isShared) || !isShared[vertex] ||
                object.vertices[vertex].keyFlag == 0) {
                continue;
            }
            const auto [copy, isNew] = copies.try_emplace(vertex, 0);
            if (isNew) {
                copy->second = AppendVertexCopy(object, vertex);
            }
            *corner = copy->second;
        }
    }
    for (const auto& [vertex, copy] : copies) {
        object.vertices[vertex].keyFlag = 0;
        object.vertices[copy].keyFlag = 1;
    }
    object.changed = true;
}

void GatherFaceMaps(Object3D& object, Vec2 point) {
    constexpr float size = 0.05f;
    constexpr std::array<Vec2, 3> corners = {{{0, -size}, {size, size}, {-size, size}}};
    for (ObjectFace& face : object.faces) {
        for (int i = 0; i < 3 && face.mark != 0; i++) {
            ObjectVertex& vertex = object.vertices[Corner(face, i)];
            vertex.u = point.x + corners[i].x;
            vertex.v = point.y + corners[i].y;
        }
    }
    CopyVertexMapsToFaces(object);
}

void SelectPointsOfFaces(Object3D& object, const std::vector<int>& faces) {
    for (const int number : faces) {
        const ObjectFace& face = object.faces[number];
        for (const int corner : {face.n0, face.n1, face.n2}) {
            object.vertices[corner].keyFlag = 1;
        }
    }
}
