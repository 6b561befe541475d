#include "engine/mesh/mapping.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

// ---- The faces and vertices to map

// Tags the faces to map with their mark, or all with 1 when none is marked; the others get 0.
void TagWorkingFaces(Object3D& object) {
    assert(IsSoundMesh(object));
    const bool anyMarked = std::any_of(object.faces.begin(), object.faces.end(),
                                       [](const ObjectFace& face) { return face.mark != 0; });
    for (ObjectFace& face : object.faces) {
        face.tag = anyMarked ? face.mark : 1;
    }
}

// Tags their vertices with 1 too, and the other vertices with 0.
void TagWorkingVertices(Object3D& object) {
    assert(IsSoundMesh(object));
    TagWorkingFaces(object);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
    }
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && face.tag != 0; corner++) {
            object.vertices[Corner(face, corner)].tag = 1;
        }
    }
}

template <typename Change>
void ChangeTaggedVertices(Object3D& object, Change change) {
    for (ObjectVertex& vertex : object.vertices) {
        if (vertex.tag != 0) {
            change(vertex);
        }
    }
}

// For projections: the faces that don't work keep their map where they share vertices with others.
template <typename Change>
void ProjectTaggedVertices(Object3D& object, Change change) {
    CornerMaps maps = MapsOfCorners(object);
    ChangeTaggedVertices(object, change);
    const CornerMaps projected = MapsOfCorners(object);
    for (int i = 0; i < FaceCount(object); i++) {
        maps[i] = object.faces[i].tag != 0 ? projected[i] : maps[i];
    }
    ShareVerticesByMaps(object, maps);
}

template <typename Change>
void ChangeWorkingVertices(Object3D& object, Change change) {
    TagWorkingVertices(object);
    ChangeTaggedVertices(object, change);
}

void ClearTags(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
    }
}

void ClearKeyFlags(Object3D& object) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.keyFlag = 0;
    }
}

// ---- Ranges

struct Range {
    float low = std::numeric_limits<float>::infinity();
    float high = -std::numeric_limits<float>::infinity();

    float Length() const { return high - low; }
    // 0 at the low end and 1 at the high one.
    float Relative(float value) const { return high != low ? (value - low) / (high - low) : 0; }
};

void Widen(Range& range, float value) {
    range.low = std::min(range.low, value);
    range.high = std::max(range.high, value);
}

// What a number of each tagged vertex comes to.
template <typename ValueOf>
Range RangeOfTagged(Object3D& object, ValueOf valueOf) {
    Range range;
    ChangeTaggedVertices(object,
                         [&](const ObjectVertex& vertex) { Widen(range, valueOf(vertex)); });
    return range;
}

struct Box {
    Range x, y, z;
};

Box BoxOfTagged(Object3D& object) {
    return {RangeOfTagged(object, [](const ObjectVertex& vertex) { return vertex.x; }),
            RangeOfTagged(object, [](const ObjectVertex& vertex) { return vertex.y; }),
            RangeOfTagged(object, [](const ObjectVertex& vertex) { return vertex.z; })};
}

Vec3 RelativePosition(const Box& box, const Vec3& p) {
    return {box.x.Relative(p.x), box.y.Relative(p.y), box.z.Relative(p.z)};
}

// Along the axis that the normal is closest to. Both faces of a slanting side take the same one.
Vec2 SeenAlongAxis(const Box& box, const Vec3& position, const Vec3& normal) {
    constexpr float asLarge = 0.999f;
    const Vec3 place = RelativePosition(box, position);
    const float nx = std::fabs(normal.x), ny = std::fabs(normal.y), nz = std::fabs(normal.z);
    if (nx >= asLarge * ny && nx >= asLarge * nz) {
        return {place.z, place.y};
    }
    return ny >= asLarge * nz ? Vec2{place.z, place.x} : Vec2{place.x, place.y};
}

void SetMap(ObjectVertex& vertex, Vec2 map) {
    vertex.u = map.x;
    vertex.v = map.y;
}

// ---- Round projections

constexpr float pi = 3.1415927f;

// Gives the corners of the working faces the turn beside the axis in u and the height in v.
template <typename BesideAxis, typename HeightAt>
void MapAround(Object3D& object, BesideAxis besideAxis, HeightAt heightAt) {
    TagWorkingFaces(object);
    CornerMaps maps = MapsOfCorners(object);
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].tag == 0) {
            continue;
        }
        const auto [a, b, c] = FaceCorners(object, object.faces[i]);
        const auto [turnA, turnB, turnC] =
            TurnsAround({besideAxis(a), besideAxis(b), besideAxis(c)});
        maps[i] = {Vec2{turnA, heightAt(a)}, {turnB, heightAt(b)}, {turnC, heightAt(c)}};
    }
    ShareVerticesByMaps(object, maps);
    ClearTags(object);
    ClearKeyFlags(object);
}

using Axis = float Vec3::*;

struct Cylinder {
    Axis aside, ahead, along;
};
constexpr Cylinder aroundX = {&Vec3::z, &Vec3::y, &Vec3::x};
constexpr Cylinder aroundY = {&Vec3::x, &Vec3::z, &Vec3::y};
constexpr Cylinder aroundZ = {&Vec3::y, &Vec3::x, &Vec3::z};

void MapAroundCylinder(Object3D& object, const Cylinder& cylinder, const Vec3& centre) {
    const ObjectBounds bounds = VertexBounds(object);
    const Range height = {bounds.min.*cylinder.along, bounds.max.*cylinder.along};
    MapAround(
        object,
        [&](const Vec3& p) {
            const Vec3 offset = p - centre;
            return Vec2{offset.*cylinder.ahead, offset.*cylinder.aside};
        },
        [&](const Vec3& p) { return height.Relative(p.*cylinder.along); });
}

// ---- The rectangle that the tagged vertices take on the map

struct MapRectangle {
    Range u, v;
};

MapRectangle RectangleOfTagged(Object3D& object) {
    return {RangeOfTagged(object, [](const ObjectVertex& vertex) { return vertex.u; }),
            RangeOfTagged(object, [](const ObjectVertex& vertex) { return vertex.v; })};
}

// turned(place) gives the new place in the rectangle, whose sides run from 0 to 1.
template <typename Turned>
void TurnInRectangle(Object3D& object, Turned turned) {
    TagWorkingVertices(object);
    const MapRectangle rectangle = RectangleOfTagged(object);
    const Range& u = rectangle.u;
    const Range& v = rectangle.v;
    ChangeTaggedVertices(object, [&](ObjectVertex& vertex) {
        const Vec2 place = turned(Vec2{u.Relative(vertex.u), v.Relative(vertex.v)});
        SetMap(vertex, {u.low + place.x * u.Length(), v.low + place.y * v.Length()});
    });
}

} // namespace

std::array<float, 3> TurnsAround(const std::array<Vec2, 3>& besideAxis) {
    constexpr float nearAxis = 1e-4f;        // beside the farthest corner
    constexpr float halfTurn = 0.5f + 1e-4f; // corners that lie opposite keep their turns
    const float farthest =
        std::max({Vec2Length(besideAxis[0]), Vec2Length(besideAxis[1]), Vec2Length(besideAxis[2])});
    std::array<float, 3> turns = {};
    std::array<bool, 3> isOnAxis = {};
    float highest = 0;
    for (int i = 0; i < 3; i++) {
        isOnAxis[i] = !(Vec2Length(besideAxis[i]) > nearAxis * farthest);
        if (!isOnAxis[i]) {
            const float turn = std::atan2(besideAxis[i].y, besideAxis[i].x) / (2 * pi);
            turns[i] = turn < 0 ? turn + 1 : turn;
            highest = std::max(highest, turns[i]);
        }
    }
    float sum = 0, count = 0;
    for (int i = 0; i < 3; i++) {
        if (!isOnAxis[i]) {
            turns[i] += highest - turns[i] > halfTurn ? 1 : 0;
            sum += turns[i];
            count++;
        }
    }
    for (int i = 0; i < 3; i++) {
        turns[i] = isOnAxis[i] && count > 0 ? sum / count : turns[i];
    }
    return turns;
}

void MapCylindrical(Object3D& object) {
    MapAroundCylinder(object, aroundY, {});
}

void MapCylindricalCentred(Object3D& object) {
    Vec3 centroid;
    ObjectVertexCentroid(object, centroid);
    MapAroundCylinder(object, aroundY, centroid);
    object.changed = true;
}

void MapCylindricalOrtho(Object3D& object) {
    const ObjectBounds bounds = VertexBounds(object);
    const Vec3 size = bounds.max - bounds.min;
    const bool isZLongest = size.z > size.x && size.z > size.y;
    const bool isYLongest = size.y > size.x && size.y > size.z;
    MapAroundCylinder(object, isZLongest ? aroundZ : isYLongest ? aroundY : aroundX, {});
}

void MapSpherical(Object3D& object) {
    MapAround(
        object,
        [](const Vec3& p) {
            return Vec2{p.z, p.x};
        },
        [](const Vec3& p) {
            const float distance = Vec3Length(p);
            const float sine = distance > 0 ? std::clamp(p.y / distance, -1.0f, 1.0f) : 0;
            return std::asin(sine) / pi + 0.5f;
        });
}

void MapPlanarBounds(Object3D& object) {
    TagWorkingVertices(object);
    const Box box = BoxOfTagged(object);
    CornerMaps maps = MapsOfCorners(object);
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].tag == 0) {
            continue;
        }
        const auto [a, b, c] = FaceCorners(object, object.faces[i]);
        const Vec3 normal = Cross(c - a, b - a);
        maps[i] = {SeenAlongAxis(box, a, normal), SeenAlongAxis(box, b, normal),
                   SeenAlongAxis(box, c, normal)};
    }
    ShareVerticesByMaps(object, maps);
    ClearTags(object);
}

void MapPlanarBoundsByVertices(Object3D& object) {
    TagWorkingVertices(object);
    const Box box = BoxOfTagged(object);
    ChangeTaggedVertices(object, [&](ObjectVertex& vertex) {
        SetMap(vertex, SeenAlongAxis(box, Position(vertex), vertex.normal));
    });
    ClearTags(object);
}

void MapPlanarBoundsOrtho(Object3D& object) {
    TagWorkingVertices(object);
    const std::array<Vec3, 3> axes = ComputeTaggedFacesBox(object, 1)->axes;
    const bool isSecondUpright = axes[1].y > axes[2].y;
    const std::array<Vec3, 3> directions = {axes[0], axes[isSecondUpright ? 1 : 2],
                                            axes[isSecondUpright ? 2 : 1]};
    std::array<Range, 3> ranges;
    for (int i = 0; i < 3; i++) {
        ranges[i] = RangeOfTagged(object, [&](const ObjectVertex& vertex) {
            return Vec3Dot(Position(vertex), directions[i]);
        });
    }

    // The first two directions make the map. A flat object has no extent in one of the three.
    const float longest = std::max({ranges[0].Length(), ranges[1].Length(), ranges[2].Length()});
    const auto isFlat = [&](int i) { return ranges[i].Length() < 1e-4f * longest; };
    const int across = isFlat(0) ? 2 : 0;
    const int upright = isFlat(1) ? 2 : 1;
    ProjectTaggedVertices(object, [&](ObjectVertex& vertex) {
        const Vec3 p = Position(vertex);
        SetMap(vertex, {ranges[across].Relative(Vec3Dot(p, directions[across])),
                        ranges[upright].Relative(Vec3Dot(p, directions[upright]))});
    });
    ClearTags(object);
}

void MapPlanarBoundsBox(Object3D& object, const Vec3& mini, const Vec3& maxi) {
    const Box box = {{mini.x, maxi.x}, {mini.y, maxi.y}, {mini.z, maxi.z}};
    const float sizeX = std::fabs(box.x.Length()), sizeY = std::fabs(box.y.Length()),
                sizeZ = std::fabs(box.z.Length());
    TagWorkingVertices(object);
    ProjectTaggedVertices(object, [&](ObjectVertex& vertex) {
        const Vec3 place = RelativePosition(box, vertex.calcPosition);
        if (sizeX < sizeY && sizeX < sizeZ) {
            SetMap(vertex, {place.z, place.y});
        } else if (sizeY < sizeX && sizeY < sizeZ) {
            SetMap(vertex, {place.x, 1 - place.z});
        } else if (sizeZ < sizeX && sizeZ < sizeY) {
            SetMap(vertex, {place.x, place.y});
        } else {
            SetMap(vertex, {place.x, place.z});
        }
    });
    ClearTags(object);
    ClearKeyFlags(object);
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
}

void MapPlanarAxis(Object3D& object, int kind) {
    assert(kind >= 0 && kind <= 2);
    TagWorkingVertices(object);
    const Box box = BoxOfTagged(object);
    ProjectTaggedVertices(object, [&](ObjectVertex& vertex) {
        const Vec3 place = RelativePosition(box, Position(vertex));
        switch (kind) {
            case 0:
                SetMap(vertex, {place.x, place.z});
                break;
            case 1:
                SetMap(vertex, {place.y, place.z});
                break;
            case 2:
                SetMap(vertex, {place.x, place.y});
                break;
            default:
                break;
        }
    });
}

void MapInvertU(Object3D& object) {
    ChangeWorkingVertices(object, [](ObjectVertex& vertex) { vertex.u = 1 - vertex.u; });
}

void MapInvertV(Object3D& object) {
    ChangeWorkingVertices(object, [](ObjectVertex& vertex) { vertex.v = 1 - vertex.v; });
}

void MapInvertLocalU(Object3D& object) {
    TagWorkingVertices(object);
    const float highest = RectangleOfTagged(object).u.high;
    ChangeTaggedVertices(object, [&](ObjectVertex& vertex) { vertex.u = highest - vertex.u; });
}

void MapInvertLocalV(Object3D& object) {
    TagWorkingVertices(object);
    const float highest = RectangleOfTagged(object).v.high;
    ChangeTaggedVertices(object, [&](ObjectVertex& vertex) { vertex.v = highest - vertex.v; });
}

void MapScaleTagged(Object3D& object, float su, float sv) {
    ChangeWorkingVertices(object, [&](ObjectVertex& vertex) {
        SetMap(vertex, {vertex.u * su, vertex.v * sv});
    });
}

void MapRotateTagged90(Object3D& object) {
    ChangeWorkingVertices(object, [](ObjectVertex& vertex) {
        SetMap(vertex, {vertex.v, 1 - vertex.u});
    });
}

void MapRotateTagged270(Object3D& object) {
    ChangeWorkingVertices(object, [](ObjectVertex& vertex) {
        SetMap(vertex, {1 - vertex.v, vertex.u});
    });
}

void MapRotateLocal90(Object3D& object) {
    TurnInRectangle(object, [](Vec2 place) { return Vec2{place.y, 1 - place.x}; });
}

void MapRotateLocal270(Object3D& object) {
    TurnInRectangle(object, [](Vec2 place) { return Vec2{1 - place.y, place.x}; });
}

void MapRotateAngle(Object3D& object, float degrees) {
    const float cosine = std::cos(degrees * degreesToRadians) * 0.70710677f;
    const float sine = std::sin(degrees * degreesToRadians) * 0.70710677f;
    TurnInRectangle(object, [&](Vec2 place) {
        const Vec2 offset = place - Vec2{0.5f, 0.5f};
        return Vec2{0.5f + offset.x * cosine + offset.y * sine,
                    0.5f + offset.y * cosine - offset.x * sine};
    });
}
