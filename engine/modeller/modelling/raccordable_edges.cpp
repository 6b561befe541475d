#include "engine/modeller/modelling/raccordable_edges.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <vector>

#include "engine/math/axes.h"
#include "engine/math/joined_items.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/vertex_places.h"

namespace {

constexpr const char* otherMesh = "Cannot make raccordable other sort of grid mesh.";
constexpr int axisX = 0, axisZ = 2;

// Lines from above to below meet it wherever they should.
bool CoversItsBox(const Object3D& object, const ObjectBounds& bounds) {
    constexpr int parts = 12;
    const Vec3 size = bounds.max - bounds.min;
    const auto meets = [&](int x, int z) {
        const Vec3 top = {bounds.min.x + size.x * static_cast<float>(x) / parts,
                          bounds.min.y - size.y - 2,
                          bounds.min.z + size.z * static_cast<float>(z) / parts};
        return !FindFacesOnSegment(object, top, {top.x, bounds.max.y + size.y + 2, top.z}).empty();
    };
    for (int i = 1; i < parts; i++) {
        for (const int line : {2, 10}) {
            if (!meets(i, line) || !meets(line, i)) {
                return false;
            }
        }
    }
    return true;
}

struct BorderEdge {
    int a, b; // the first vertices at its ends
};

// Leaves those that hang together with the one farthest in -x: holes and cracks stay as they are.
void KeepOuterBorder(const Object3D& object, std::vector<BorderEdge>& border) {
    JoinedItems places(object.vertices.size());
    for (const BorderEdge& edge : border) {
        places.Join(edge.a, edge.b);
    }
    const auto farthest = std::ranges::min_element(
        border, {}, [&](const BorderEdge& edge) { return object.vertices[edge.a].x; });
    const int outer = places.FirstOf(farthest->a);
    std::erase_if(border, [&](const BorderEdge& edge) { return places.FirstOf(edge.a) != outer; });
}

// A side of the terrain: the places at its border, in the order along it.
struct Side {
    int across = axisZ; // the axis on which the side has one coordinate
    bool isHigh = false;
    std::vector<int> places; // the first vertex at each
    std::vector<Vec3> points;
    float level = 0; // its one coordinate

    int Along() const { return axisX + axisZ - across; }
};

void Straighten(const Object3D& object, Side& side) {
    std::ranges::sort(side.places);
    side.places.erase(std::ranges::unique(side.places).begin(), side.places.end());
    double sum = 0;
    for (const int place : side.places) {
        side.points.push_back(Position(object.vertices[place]));
        sum += AxisValue(side.points.back(), side.across);
    }
    side.level = static_cast<float>(sum / static_cast<double>(side.places.size()));
    for (Vec3& point : side.points) {
        AxisValue(point, side.across) = side.level;
    }
    std::ranges::sort(side.points, {},
                      [&](const Vec3& point) { return AxisValue(point, side.Along()); });
}

class Bands {
public:
    explicit Bands(const Object3D& terrain) : texture(terrain.faces.front().nt) {
        double up = 0;
        for (const ObjectFace& face : terrain.faces) {
            up += face.normal.y;
        }
        facesDown = up > 0;
    }

    // Joins the inner side to the outer one, which has the profile of the opposite side.
    void Join(const std::vector<Vec3>& inner, const std::vector<Vec3>& outer, int along) {
        int last = -1;
        const auto fan = [&](const Vec3& anchor, int end) {
            for (; last >= 0 && last < end; last++) {
                Add(anchor, outer[last], outer[last + 1]);
            }
        };
        const auto count = static_cast<int>(outer.size());
        for (size_t i = 0; i + 1 < inner.size(); i++) {
            const float wanted = AxisValue(inner[i + 1], along);
            int match = std::max(last, 0);
            while (i > 0 && match + 1 < count &&
                   std::abs(AxisValue(outer[match + 1], along) - wanted) <
                       std::abs(AxisValue(outer[match], along) - wanted)) {
                match++;
            }
            fan(inner[i], match);
            last = match;
            Add(inner[i], inner[i + 1], outer[match]);
        }
        last = std::max(last, 0);
        fan(inner.back(), count - 1);
    }

    void Add(const Vec3& a, const Vec3& b, const Vec3& c) {
        const float turn = Cross(c - a, b - a).y;
        if (turn == 0) {
            return;
        }
        const int first = VertexCount(mesh);
        for (const Vec3& corner :
             {a, (turn > 0) == facesDown ? b : c, (turn > 0) == facesDown ? c : b}) {
            SetPosition(mesh.vertices.emplace_back(), corner);
        }
        ObjectFace& face = mesh.faces.emplace_back();
        SetFaceIndices(face, first, first + 1, first + 2);
        face.nt = texture;
    }

    Object3D mesh;

private:
    int16_t texture;
    bool facesDown = false;
};

// The opposite side, moved to where the band ends.
std::vector<Vec3> OuterLine(const Side& opposite, float level) {
    std::vector<Vec3> outer = opposite.points;
    for (Vec3& point : outer) {
        AxisValue(point, opposite.across) = level;
    }
    return outer;
}

const Vec3& EndTowards(const std::vector<Vec3>& points, bool high) {
    return high ? points.back() : points.front();
}

} // namespace

const char* MakeEdgesRaccordable(Object3D& object) {
    assert(IsSoundMesh(object));
    const ObjectBounds bounds = VertexBounds(object);
    if (object.faces.empty() || !CoversItsBox(object, bounds)) {
        return otherMesh;
    }
    BuildFaceNeighboursWelded(object);
    const std::vector<int> places = FindVertexPlaces(object);

    // Each border edge belongs to the side along which it runs.
    std::vector<BorderEdge> border;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] < 0) {
                border.push_back(
                    {places[Corner(face, edge)], places[Corner(face, (edge + 1) % 3)]});
            }
        }
    }
    if (border.empty()) {
        return "nb==0";
    }
    KeepOuterBorder(object, border);
    Vec3 middle;
    double length = 0;
    for (const auto& [a, b] : border) {
        const Vec3 start = Position(object.vertices[a]), end = Position(object.vertices[b]);
        middle += (start + end) * 0.5f;
        length += Vec3Length(end - start);
    }
    middle *= 1 / static_cast<float>(border.size());
    const auto width = static_cast<float>(length / static_cast<double>(border.size()));
    std::array<Side, 4> sides = {Side{axisZ, false}, Side{axisZ, true}, Side{axisX, false},
                                 Side{axisX, true}};
    for (const auto& [a, b] : border) {
        const Vec3 start = Position(object.vertices[a]);
        const Vec3 way = Position(object.vertices[b]) - start;
        if (std::abs(way.x) == std::abs(way.z)) {
            continue; // it cuts a corner off
        }
        const int across = std::abs(way.x) > std::abs(way.z) ? axisZ : axisX;
        const bool isHigh = AxisValue(start, across) > AxisValue(middle, across);
        std::vector<int>& side = sides[(across == axisZ ? 0 : 2) + (isHigh ? 1 : 0)].places;
        side.insert(side.end(), {a, b});
    }
    if (std::ranges::any_of(sides, [](const Side& side) { return side.places.size() < 2; })) {
        return "nd==0";
    }

    // The sides come to lie straight.
    for (Side& side : sides) {
        Straighten(object, side);
    }
    std::vector<Vec3> shifts(object.vertices.size());
    for (const Side& side : sides) {
        for (const int place : side.places) {
            AxisValue(shifts[place], side.across) =
                side.level - AxisValue(Position(object.vertices[place]), side.across);
        }
    }
    for (Side& side : sides) { // corners belong to two
        for (Vec3& point : side.points) {
            const bool atLow = &point == &side.points.front(),
                       atHigh = &point == &side.points.back();
            if (atLow || atHigh) {
                AxisValue(point, side.Along()) =
                    sides[(side.across == axisZ ? 2 : 0) + (atHigh ? 1 : 0)].level;
            }
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        const Vec3& shift = shifts[places[i]];
        SetPosition(object.vertices[i], Position(object.vertices[i]) + shift);
        for (VertexKey& key : object.keys) {
            key.vertices[i].position += shift;
        }
    }

    // A band at one of each two sides, and the corner between them.
    Bands bands(object);
    std::array<std::vector<Vec3>, 2> inner, outer;
    std::array<bool, 2> isHigh;
    for (int i = 0; i < 2; i++) {
        const Side &low = sides[i * 2], &high = sides[i * 2 + 1];
        isHigh[i] = high.points.size() > low.points.size();
        const Side &near = isHigh[i] ? high : low, &opposite = isHigh[i] ? low : high;
        inner[i] = near.points;
        outer[i] = OuterLine(opposite, near.level + (isHigh[i] ? width : -width));
        bands.Join(inner[i], outer[i], near.Along());
    }
    const Vec3 corner = EndTowards(inner[0], isHigh[1]), endZ = EndTowards(outer[0], isHigh[1]),
               endX = EndTowards(outer[1], isHigh[0]);
    const Vec3 farCorner = {endX.x, EndTowards(outer[1], !isHigh[0]).y, endZ.z};
    bands.Add(corner, endX, endZ);
    bands.Add(endZ, endX, farCorner);
    ComputeVertexNormals(bands.mesh);
    MergeObjectInto(object, &bands.mesh);
    ComputeVertexNormals(object);
    object.changed = true;
    return nullptr;
}
