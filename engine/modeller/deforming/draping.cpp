#include "engine/modeller/deforming/draping.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_grid.h"
#include "platform/basics/convert.h"

namespace {

enum class Landing { Missed, Landed, Dense }; // Dense: where the group has much

struct DrapedVertex {
    Landing landing = Landing::Missed;
    int face = -1; // of the surface
    Vec3 ground;   // where it met the surface, in the world
    Vec3 place;
    float height = 0; // its own y before; y grows downwards
};

struct Drape {
    std::vector<DrapedVertex> vertices;
    Vec3 away;                  // of unit length
    float lowest = 0, size = 0; // the largest y, and how much there is between it and the least
    bool allLanded = true, someLanded = false;
};

// The hit nearest to the point on a line through it.
class SurfaceProbe {
public:
    SurfaceProbe(const DrapeSurface& surface, const Vec3& away, const Vec3& centre, float reach)
        : surface(surface),
          centre(centre),
          reach(reach),
          toWorld(StandingPlacement(surface.object)) {
        constexpr float wayOfDirection = 100;
        Mat4Inverse(toSurface, toWorld);
        way = away * (wayOfDirection * std::max(Vec3Length(away), 1.0f) / Vec3Length(away));
        Mat4RotationPart(toWorld, turn);
    }

    std::optional<RayHit> NearestHitAlongAxis(const Vec3& point) const {
        const Vec3 start = point + way;
        std::optional<RayHit> nearest;
        for (const FaceMeeting& meeting :
             FindFacesOnSegment(surface.object, Transformed(start, toSurface),
                                Transformed(point - way, toSurface))) {
            const Vec3 hit = start - way * (meeting.distance / Vec3Length(way));
            const float distance = Vec3Length(hit - point);
            if ((!nearest || distance < nearest->distance) && IsTurnedHere(meeting.face) &&
                IsNear(meeting.face, hit)) {
                nearest = RayHit{.face = meeting.face, .point = hit, .distance = distance};
            }
        }
        return nearest;
    }

private:
    bool IsTurnedHere(int face) const {
        const Vec3 normal = Transformed(surface.object.faces[face].normal, turn);
        return surface.side * Vec3Dot(normal, way) > 0;
    }
    bool IsNear(int face, const Vec3& hit) const {
        const auto isInReach = [this](const Vec3& point) {
            return Vec3Length(point - centre) < reach;
        };
        return surface.whole || isInReach(hit) ||
               std::ranges::any_of(
                   FaceCorners(surface.object, surface.object.faces[face]),
                   [&](const Vec3& corner) { return isInReach(Transformed(corner, toWorld)); });
    }

    const DrapeSurface& surface;
    Vec3 centre, way;
    float reach;
    Mat4 toWorld, toSurface, turn;
};

Drape FindDrape(const Object3D& object, const Mat4& placement, const Vec3& away,
                const DrapeSurface& surface) {
    assert(object.keys.empty() && IsSoundMesh(object));
    assert(std::fabs(surface.side) == 1);
    constexpr float sizesInBand = 12;
    const float reachOfRadius = std::sqrt(1.7f);
    Drape drape = {.away = away};
    Vec3Normalize(drape.away);
    float least = std::numeric_limits<float>::infinity();
    drape.lowest = -least;
    for (const ObjectVertex& vertex : object.vertices) {
        least = std::min(least, vertex.y);
        drape.lowest = std::max(drape.lowest, vertex.y);
    }
    drape.size = drape.lowest - least;

    const Vec3 centre = TranslationOf(placement);
    const SurfaceProbe probe(surface, away, centre, reachOfRadius * ObjectRadius(object));
    for (const ObjectVertex& vertex : object.vertices) {
        DrapedVertex draped = {.place = Transformed(Position(vertex), placement),
                               .height = vertex.y};
        if (const std::optional<RayHit> hit = probe.NearestHitAlongAxis(draped.place)) {
            draped.face = hit->face;
            draped.ground = hit->point;
            draped.place = hit->point + drape.away * (drape.lowest - vertex.y);
            // A flat object has no height that could bound it.
            const float fromCentre = std::abs(Vec3Dot(drape.away, draped.place - centre));
            const bool isInBand = drape.size == 0 || fromCentre < sizesInBand * drape.size;
            draped.landing = isInBand ? Landing::Landed : Landing::Missed;
        }
        drape.allLanded &= draped.face >= 0;
        drape.someLanded |= draped.landing != Landing::Missed;
        drape.vertices.push_back(draped);
    }
    // Then none is cut away, however far they went.
    drape.someLanded |= drape.allLanded && !drape.vertices.empty();
    return drape;
}

void PlaceVertices(Object3D& object, const Mat4& placement, const Drape& drape) {
    Mat4 toObject;
    Mat4Inverse(toObject, placement);
    for (int i = 0; i < VertexCount(object); i++) {
        if (drape.vertices[i].face >= 0) {
            SetPosition(object.vertices[i], Transformed(drape.vertices[i].place, toObject));
        }
    }
}

template <typename Keeps>
bool KeepFaces(Object3D& object, Keeps keeps) {
    for (ObjectFace& face : object.faces) {
        face.tag = keeps(face) ? 1 : 0;
    }
    const std::unique_ptr<Object3D> kept = ExtractTaggedFaces(object, 1);
    if (kept == nullptr) {
        return false;
    }
    object.vertices = std::move(kept->vertices);
    object.faces = std::move(kept->faces);
    return true;
}

bool Finish(Object3D& object, std::unique_ptr<Object3D> draped) {
    object.vertices = std::move(draped->vertices);
    object.faces = std::move(draped->faces);
    object.keys.clear();
    object.hasNeighbours = false;
    object.sortWindow = -1;
    ComputeVertexNormals(object);
    object.changed = true;
    return true;
}

// ---- How dense the group is

// Over the box of what has landed; the longest side has 128 cells.
class DensityGrid {
public:
    DensityGrid(const Drape& drape, const Object3D& group) {
        constexpr float cellsOnLongest = 128, margin = 1.0f / 12;
        Vec3 high;
        low = {100000, 100000, 100000};
        high = -low;
        for (const DrapedVertex& vertex : drape.vertices) {
            if (vertex.landing != Landing::Missed) {
                const Vec3& p = vertex.place;
                low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
                high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
            }
        }
        const Vec3 room = (high - low) * margin;
        low -= room;
        const Vec3 extent = high + room - low;
        const float longest = std::max({extent.x, extent.y, extent.z, TINY_EPSILON});
        cellsOfUnit = cellsOnLongest / longest;
        const auto cells = [this](float length) {
            return std::max(static_cast<int>(cellsOfUnit * length), 1);
        };
        nx = cells(extent.x);
        ny = cells(extent.y);
        nz = cells(extent.z);
        values.assign(static_cast<size_t>(nx) * ny * nz, 0);
        Stamp(group);
        for (int i = 0; i < smoothings; i++) {
            Smooth();
        }
    }

    int At(const Vec3& point) const {
        const std::optional<size_t> cell = CellOf(point);
        return cell ? values[*cell] : 0;
    }

private:
    static constexpr int smoothings = 5;

    std::optional<size_t> CellOf(const Vec3& point) const {
        const Vec3 place = (point - low) * cellsOfUnit;
        const auto isInside = [](float at, int count) {
            return at >= 0 && at < static_cast<float>(count);
        };
        if (!isInside(place.x, nx) || !isInside(place.y, ny) || !isInside(place.z, nz)) {
            return std::nullopt;
        }
        return static_cast<size_t>(place.x) +
               nx * (static_cast<size_t>(place.y) + ny * static_cast<size_t>(place.z));
    }

    void Stamp(const Object3D& group) {
        constexpr int steps = 12;
        constexpr uint16_t full = 12288;
        const Mat4 toWorld = StandingPlacement(group);
        for (const ObjectFace& face : group.faces) {
            const std::array<Vec3, 3> corners = FaceCorners(group, face);
            const Vec3 a = Transformed(corners[0], toWorld);
            const Vec3 ab = Transformed(corners[1], toWorld) - a;
            const Vec3 ac = Transformed(corners[2], toWorld) - a;
            for (int l = 0; l <= steps; l++) {
                for (int m = 0; m <= steps; m++) {
                    const float out = static_cast<float>(l) / steps;
                    const Vec3 from = a + ab * out, to = a + ac * out;
                    if (const auto cell =
                            CellOf(from + (to - from) * (static_cast<float>(m) / steps))) {
                        values[*cell] = full;
                    }
                }
            }
        }
    }

    // The sum of each cell and its 26 neighbours, of 27.
    void Smooth() {
        std::vector<int> sums(values.begin(), values.end());
        const auto addNeighbours = [&sums](size_t step, int count) {
            const std::vector<int> before = sums;
            for (size_t i = 0; i < sums.size(); i++) {
                const int at = static_cast<int>(i / step % count);
                sums[i] +=
                    (at > 0 ? before[i - step] : 0) + (at + 1 < count ? before[i + step] : 0);
            }
        };
        addNeighbours(1, nx);
        addNeighbours(nx, ny);
        addNeighbours(static_cast<size_t>(nx) * ny, nz);
        std::ranges::transform(sums, values.begin(),
                               [](int sum) { return static_cast<uint16_t>(sum / 27); });
    }

    Vec3 low;
    float cellsOfUnit = 1;
    int nx = 1, ny = 1, nz = 1;
    std::vector<uint16_t> values;
};

// The first vertex that has simply landed closer to the point than the radius; -1: none.
class LandedNearby {
public:
    LandedNearby(const std::vector<DrapedVertex>& vertices, float radius)
        : vertices(vertices), radius(radius) {
        for (const DrapedVertex& vertex : vertices) {
            places.push_back(vertex.place);
        }
        BuildPointGrid(grid, places, radius);
    }

    int First(const Vec3& point) const {
        const auto range = [this](float at, float low, int count) {
            const auto cell = [&](float place) {
                return TruncateToRange((place - low) / grid.cellSize, 0, count - 1);
            };
            return std::pair(cell(at - radius), cell(at + radius));
        };
        const auto [x0, x1] = range(point.x, grid.min.x, grid.nx);
        const auto [y0, y1] = range(point.y, grid.min.y, grid.ny);
        const auto [z0, z1] = range(point.z, grid.min.z, grid.nz);
        int first = -1;
        for (int z = z0; z <= z1; z++) {
            for (int y = y0; y <= y1; y++) {
                for (int x = x0; x <= x1; x++) {
                    for (const int i : grid.cells[x + grid.nx * (y + grid.ny * z)]) {
                        const bool isFirst = first < 0 || i < first;
                        if (isFirst && vertices[i].landing == Landing::Landed &&
                            Vec3Length(places[i] - point) < radius) {
                            first = i;
                        }
                    }
                }
            }
        }
        return first;
    }

private:
    const std::vector<DrapedVertex>& vertices;
    float radius;
    std::vector<Vec3> places;
    PointGrid grid;
};

// Those in dense places go to other heights, by how far it is to one that lies beside them.
void SetDenseHeights(const Object3D& object, Drape& drape) {
    constexpr float reachOfSize = 6, weightAtReach = 64, unmoved = 24, slope = 0.025f;
    const float radius = reachOfSize * drape.size * std::sqrt(0.5f);
    if (!(radius > 0)) {
        return;
    }
    const LandedNearby nearby(drape.vertices, radius);
    std::vector<int> weights(drape.vertices.size());
    for (const ObjectFace& face : object.faces) {
        const bool hasLanded = drape.vertices[face.n0].landing != Landing::Missed &&
                               drape.vertices[face.n1].landing != Landing::Missed &&
                               drape.vertices[face.n2].landing != Landing::Missed;
        for (int i = 0; i < 3 && hasLanded; i++) {
            const int corner = Corner(face, i);
            const DrapedVertex& vertex = drape.vertices[corner];
            if (vertex.landing != Landing::Dense || weights[corner] != 0) {
                continue;
            }
            if (const int other = nearby.First(vertex.place); other >= 0) {
                const float part = Vec3Length(drape.vertices[other].place - vertex.place) / radius;
                weights[corner] = static_cast<int>(weightAtReach * part * part + 1);
            }
        }
    }
    for (size_t i = 0; i < weights.size(); i++) {
        if (weights[i] == 0) {
            continue;
        }
        DrapedVertex& vertex = drape.vertices[i];
        vertex.landing = Landing::Landed;
        const float part = (static_cast<float>(weights[i]) - unmoved) * slope;
        if (part > 0) {
            const float offset = drape.lowest - (1 - std::min(part, 1.0f)) * vertex.height;
            vertex.place = vertex.ground + drape.away * offset;
        }
    }
}

// The corners have come down on one face, or on faces that lie side by side.
bool LiesOnConnectedGround(const std::vector<FaceNeighbours>& neighbours,
                           const std::array<int, 3>& ground) {
    if (ground[0] == ground[1] || ground[1] == ground[2] || ground[2] == ground[0]) {
        return true;
    }
    for (int i = 0; i < 3; i++) {
        if (ground[i] >= 0) {
            const FaceNeighbours& around = neighbours[ground[i]];
            if (std::ranges::find(around, ground[(i + 1) % 3]) != around.end() &&
                std::ranges::find(around, ground[(i + 2) % 3]) != around.end()) {
                return true;
            }
        }
    }
    return false;
}

} // namespace

bool DrapeVerticesOnSurface(Object3D& draped, const Mat4& placement, const Vec3& away,
                            const DrapeSurface& surface) {
    const Drape drape = FindDrape(draped, placement, away, surface);
    if (!drape.someLanded) {
        return false;
    }
    std::unique_ptr<Object3D> result = DuplicateObject3D(draped);
    PlaceVertices(*result, placement, drape);
    const auto hasLanded = [&](int vertex) {
        return drape.vertices[vertex].landing == Landing::Landed;
    };
    if (!drape.allLanded && !KeepFaces(*result, [&](const ObjectFace& face) {
            return hasLanded(face.n0) && hasLanded(face.n1) && hasLanded(face.n2);
        })) {
        return false;
    }
    return Finish(draped, std::move(result));
}

bool DrapeIntoSingleGroup(Object3D& draped, const Mat4& placement, const Vec3& away,
                          const DrapeSurface& surface, const Object3D& group) {
    constexpr int rounds = 2, leastDensity = 16;
    Drape drape = FindDrape(draped, placement, away, surface);
    if (!drape.someLanded) {
        return false;
    }
    std::unique_ptr<Object3D> result = DuplicateObject3D(draped);
    if (drape.allLanded) {
        PlaceVertices(*result, placement, drape);
        return Finish(draped, std::move(result));
    }
    const DensityGrid density(drape, group);
    for (DrapedVertex& vertex : drape.vertices) {
        if (vertex.landing == Landing::Landed && density.At(vertex.place) > leastDensity) {
            vertex.landing = Landing::Dense;
        }
    }
    for (int i = 0; i < rounds; i++) {
        SetDenseHeights(draped, drape);
    }
    PlaceVertices(*result, placement, drape);
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(surface.object);
    const auto hasLanded = [&](int vertex) {
        return drape.vertices[vertex].landing == Landing::Landed;
    };
    const bool hasFaces = KeepFaces(*result, [&](const ObjectFace& face) {
        return hasLanded(face.n0) && hasLanded(face.n1) && hasLanded(face.n2) &&
               LiesOnConnectedGround(neighbours,
                                     {drape.vertices[face.n0].face, drape.vertices[face.n1].face,
                                      drape.vertices[face.n2].face});
    });
    return hasFaces && Finish(draped, std::move(result));
}
