#include "engine/modeller/deforming/tile_borders.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <vector>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"

namespace {

using Coordinate = float KeptVertex::*;

// ---- Mean heights

struct BorderStrip {
    std::vector<int> low, high; // the first vertex at each place near the lower and the upper side
};

BorderStrip FindStrip(const Object3D& object, const std::vector<int>& places, Coordinate across,
                      float low, float high) {
    // A small tile isn't all border.
    constexpr float usualWidth = 0.15f, largestPart = 0.25f;
    const float width = std::min(usualWidth, (high - low) * largestPart);
    BorderStrip strip;
    for (int i = 0; i < VertexCount(object); i++) {
        if (places[i] != i) {
            continue;
        }
        if (object.vertices[i].*across < low + width) {
            strip.low.push_back(i);
        }
        if (object.vertices[i].*across > high - width) {
            strip.high.push_back(i);
        }
    }
    return strip;
}

// The vertex counts twice beside the nearest ones of the other side.
void ShareHeight(Object3D& object, int vertex, std::vector<int>& others, Coordinate along) {
    constexpr size_t shared = 4;
    const size_t count = std::min(shared, others.size());
    const float place = object.vertices[vertex].*along;
    const auto isNearer = [&](int a, int b) {
        const float wayA = std::abs(object.vertices[a].*along - place);
        const float wayB = std::abs(object.vertices[b].*along - place);
        return wayA != wayB ? wayA < wayB : a < b;
    };
    std::partial_sort(others.begin(), others.begin() + count, others.end(), isNearer);
    float sum = 2 * object.vertices[vertex].y;
    for (size_t i = 0; i < count; i++) {
        sum += object.vertices[others[i]].y;
    }
    const float mean = sum / static_cast<float>(2 + count);
    object.vertices[vertex].y = mean;
    for (size_t i = 0; i < count; i++) {
        object.vertices[others[i]].y = mean;
    }
}

// ---- Straight borders

struct BorderPlace {
    float along = 0, height = 0;
};

std::vector<BorderPlace> SortedPlaces(const Object3D& object, Coordinate across, float side,
                                      Coordinate along) {
    std::vector<BorderPlace> places;
    for (const ObjectVertex& vertex : object.vertices) {
        if (vertex.*across >= side - TINY_EPSILON) {
            places.push_back({vertex.*along, vertex.y});
        }
    }
    std::ranges::stable_sort(places, {}, &BorderPlace::along);
    return places;
}

// Half way between two it is the later one.
const BorderPlace& NearestPlace(const std::vector<BorderPlace>& places, float along) {
    const auto next = std::ranges::lower_bound(places, along, {}, &BorderPlace::along);
    if (next == places.begin()) {
        return *next;
    }
    const auto previous = std::prev(next);
    return next == places.end() || along - previous->along < next->along - along ? *previous
                                                                                 : *next;
}

// Seen from above: on steep ground the rows next to the border would count as part of it.
float LongestLevelEdge(const Object3D& object) {
    float longest = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        for (const Vec3& edge : {b - a, c - b, a - c}) {
            longest = std::max(longest, std::hypot(edge.x, edge.z));
        }
    }
    return longest;
}

// The vertices at open edges, and whatever else lies close to a side.
std::vector<char> FindBorderVertices(const Object3D& object, const std::vector<int>& places,
                                     const ObjectBounds& box, float reach) {
    const auto isNearSide = [&](const ObjectVertex& vertex, float distance) {
        return vertex.x < box.min.x + distance || vertex.x > box.max.x - distance ||
               vertex.z < box.min.z + distance || vertex.z > box.max.z - distance;
    };
    std::vector<char> isOpenPlace(object.vertices.size()), isBorder(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        const auto openEdges = std::ranges::count_if(face.neighbour, [](int n) { return n < 0; });
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] < 0 || openEdges == 1) {
                isOpenPlace[places[Corner(face, edge)]] = 1;
                isOpenPlace[places[Corner(face, (edge + 1) % 3)]] = 1;
            }
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        isBorder[i] = (isOpenPlace[places[i]] != 0 && isNearSide(vertex, reach)) ||
                      isNearSide(vertex, reach / 2);
    }
    return isBorder;
}

// Each onto the side of the tile whose quarter it lies in: the diagonals divide them.
void MoveOntoSides(Object3D& object, const ObjectBounds& box, const std::vector<char>& isBorder) {
    const Vec3 centre = (box.min + box.max) * 0.5f, size = box.max - box.min;
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        if (isBorder[i] == 0) {
            continue;
        }
        const float x = (vertex.x - centre.x) * size.z, z = (vertex.z - centre.z) * size.x;
        const bool isFirst = x + z > 0, isSecond = x - z > 0;
        if (isFirst == isSecond) {
            vertex.x = isFirst ? box.max.x : box.min.x;
        } else {
            vertex.z = isFirst ? box.max.z : box.min.z;
        }
    }
}

// Returns which vertices went there.
std::vector<char> LevelCorners(Object3D& object, const ObjectBounds& box, float reach) {
    const std::array<Vec2, 4> corners = {{{box.min.x, box.min.z},
                                          {box.max.x, box.min.z},
                                          {box.min.x, box.max.z},
                                          {box.max.x, box.max.z}}};
    const auto isAt = [&](const ObjectVertex& vertex, Vec2 corner) {
        return Vec2Length(Vec2{vertex.x, vertex.z} - corner) < reach;
    };
    float sum = 0, count = 0;
    for (const Vec2 corner : corners) {
        for (const ObjectVertex& vertex : object.vertices) {
            if (isAt(vertex, corner)) {
                sum += vertex.y;
                count++;
            }
        }
    }
    std::vector<char> isCorner(object.vertices.size());
    for (const Vec2 corner : corners) {
        for (int i = 0; i < VertexCount(object); i++) {
            ObjectVertex& vertex = object.vertices[i];
            if (isAt(vertex, corner)) {
                SetPosition(vertex, {corner.x, sum / count, corner.y});
                isCorner[i] = 1;
            }
        }
    }
    return isCorner;
}

void FitBordersToBoundsPass(Object3D& object, const std::vector<int>& places, bool keepEdges) {
    constexpr float partOfEdge = 0.25f;
    const float reach = LongestLevelEdge(object) * partOfEdge;
    if (!keepEdges) {
        const ObjectBounds box = VertexBounds(object);
        MoveOntoSides(object, box, FindBorderVertices(object, places, box, reach));
    }

    const ObjectBounds box = VertexBounds(object);
    const auto upperX = SortedPlaces(object, &KeptVertex::x, box.max.x, &KeptVertex::z);
    const auto upperZ = SortedPlaces(object, &KeptVertex::z, box.max.z, &KeptVertex::x);
    const std::vector<char> isCorner = LevelCorners(object, box, reach);
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        if (isCorner[i] != 0) {
            continue;
        }
        const Vec3 before = Position(vertex);
        if (before.x <= box.min.x + TINY_EPSILON) {
            const BorderPlace& place = NearestPlace(upperX, before.z);
            vertex.y = place.height;
            vertex.z = place.along;
        }
        if (before.z <= box.min.z + TINY_EPSILON) {
            const BorderPlace& place = NearestPlace(upperZ, before.x);
            vertex.y = place.height;
            vertex.x = place.along;
        }
    }
}

} // namespace

void MakeBordersFit(Object3D& object) {
    assert(IsSoundMesh(object));
    const ObjectBounds box = VertexBounds(object);
    const std::vector<int> places = FindVertexPlaces(object);
    const BorderStrip inX = FindStrip(object, places, &KeptVertex::x, box.min.x, box.max.x);
    const BorderStrip inZ = FindStrip(object, places, &KeptVertex::z, box.min.z, box.max.z);
    const auto share = [&](const std::vector<int>& vertices, std::vector<int> others,
                           Coordinate along) {
        for (const int vertex : vertices) {
            ShareHeight(object, vertex, others, along);
        }
    };
    share(inX.high, inX.low, &KeptVertex::z);
    share(inZ.high, inZ.low, &KeptVertex::x);
    share(inX.low, inX.high, &KeptVertex::z);
    share(inZ.low, inZ.high, &KeptVertex::x);
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].y = object.vertices[places[i]].y;
    }
    object.changed = true;
}

void FitBordersToBounds(Object3D& object, bool keepEdges) {
    constexpr int passes = 8; // each finds the border that the one before has left
    if (object.faces.empty()) {
        return;
    }
    BuildFaceNeighboursWelded(object);
    const std::vector<int> seams = FindVertexPlaces(object);
    for (int i = 0; i < passes; i++) {
        FitBordersToBoundsPass(object, seams, keepEdges);
    }
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
    object.changed = true;
}
