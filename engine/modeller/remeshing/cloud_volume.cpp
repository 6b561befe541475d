#include "engine/modeller/remeshing/cloud_volume.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "engine/geometry/iso_surface.h"
#include "engine/geometry/point_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"

namespace {

// ---- The points, in steps of the grid

// Those of a cell are one, which makes them even and takes away noise. Where a cell has two sides
// of a thin part, each side is one.
struct OrientedPoints {
    std::vector<Vec3> places, normals;
};

struct CloudGrid {
    int n = 0;
    Vec3 min;
    float cell = 1;
};

bool IsUsable(const ObjectVertex& vertex) {
    const Vec3 place = Position(vertex);
    const float normal = Vec3LengthSquared(vertex.normal);
    return std::isfinite(Vec3LengthSquared(place)) && std::isfinite(normal) && normal > 0;
}

std::optional<CloudGrid> GridAroundCloud(const Object3D& cloud, int cells) {
    constexpr int room = 5; // cells on each side
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : cloud.vertices) {
        if (IsUsable(vertex)) {
            places.push_back(Position(vertex));
        }
    }
    const auto [low, high] = FindPositionBox(places);
    const Vec3 size = high - low;
    const float cell = std::max({size.x, size.y, size.z}) / static_cast<float>(cells);
    if (!(cell > 0) || !std::isfinite(cell)) {
        return std::nullopt;
    }
    const float half = cell * static_cast<float>(cells + 2 * room) / 2;
    return CloudGrid{cells + 2 * room + 1, (low + high) * 0.5f - Vec3{half, half, half}, cell};
}

OrientedPoints MergeByCells(const Object3D& cloud, const CloudGrid& grid) {
    struct Sorted {
        int64_t cell;
        int vertex;
    };
    std::vector<Sorted> sorted;
    for (int i = 0; i < VertexCount(cloud); i++) {
        if (IsUsable(cloud.vertices[i])) {
            const Vec3 p = (Position(cloud.vertices[i]) - grid.min) * (1 / grid.cell);
            const auto at = [&](float place) { return TruncateToRange(place, 0, grid.n - 1); };
            sorted.push_back(
                {at(p.x) + int64_t{grid.n} * (at(p.y) + int64_t{grid.n} * at(p.z)), i});
        }
    }
    std::ranges::stable_sort(sorted, {}, &Sorted::cell);

    OrientedPoints points;
    for (size_t begin = 0, end = 0; begin < sorted.size(); begin = end) {
        while (end < sorted.size() && sorted[end].cell == sorted[begin].cell) {
            end++;
        }
        const Vec3 side = cloud.vertices[sorted[begin].vertex].normal;
        for (const bool isOther : {false, true}) {
            Vec3 place, normal;
            int count = 0;
            for (size_t i = begin; i < end; i++) {
                const ObjectVertex& vertex = cloud.vertices[sorted[i].vertex];
                if ((Vec3Dot(vertex.normal, side) < 0) == isOther) {
                    Vec3 own = vertex.normal;
                    Vec3Normalize(own);
                    place += (Position(vertex) - grid.min) * (1 / grid.cell);
                    normal += own;
                    count++;
                }
            }
            Vec3Normalize(normal);
            if (count > 0 && Vec3LengthSquared(normal) > 0) {
                points.places.push_back(place * (1 / static_cast<float>(count)));
                points.normals.push_back(normal);
            }
        }
    }
    return points;
}

// How far apart neighbours are, as a rule.
float SpacingOf(const OrientedPoints& points, const NearestPointTree& tree) {
    constexpr int neighbours = 6;
    std::vector<float> distances(points.places.size());
    ParallelFor(static_cast<int>(distances.size()), 1024, [&](int begin, int end) {
        std::vector<NearPoint> near;
        for (int i = begin; i < end; i++) {
            tree.Nearest(points.places[i], neighbours + 1, near);
            distances[i] = std::sqrt(near.back().distanceSquared);
        }
    });
    const auto middle = distances.begin() + static_cast<ptrdiff_t>(distances.size() / 2);
    std::ranges::nth_element(distances, middle);
    return *middle;
}

constexpr float leastReach = 3, farthestReach = 4; // in cells

struct PointsOnGrid {
    CloudGrid grid;
    OrientedPoints points;
    NearestPointTree tree;
    float reach = leastReach; // how far the points tell where the surface is
};

std::optional<PointsOnGrid> PutOnGrid(const Object3D& cloud, int cellsAlong) {
    constexpr size_t fewest = 4;
    const std::optional<CloudGrid> grid = GridAroundCloud(cloud, cellsAlong);
    OrientedPoints points = grid ? MergeByCells(cloud, *grid) : OrientedPoints();
    if (points.places.size() < fewest) {
        return std::nullopt;
    }
    NearestPointTree tree(points.places);
    const float reach = std::max(leastReach, 1.5f * SpacingOf(points, tree));
    return PointsOnGrid{*grid, std::move(points), std::move(tree), reach};
}

// ---- How far in front of the surface each point of the grid lies

enum class CellState : uint8_t { Unknown, NearPoints, Filled };

struct DistanceField {
    int n;
    std::vector<uint8_t> values; // above `surfaceValue`: behind the surface
    std::vector<CellState> states;
};
constexpr int surfaceValue = 128;

// Those around the points that are at most `reach` away.
void MarkKnown(const OrientedPoints& points, float reach, DistanceField& field) {
    const int n = field.n;
    std::vector<std::vector<int>> ofLayers(n);
    for (int i = 0; i < static_cast<int>(points.places.size()); i++) {
        const float z = points.places[i].z;
        for (int layer = TruncateToRange(std::ceil(z - reach), 0, n - 1);
             layer <= TruncateToRange(z + reach, 0, n - 1); layer++) {
            ofLayers[layer].push_back(i);
        }
    }
    ParallelFor(n, 1, [&](int z, int) {
        CellState* layer = &field.states[static_cast<size_t>(z) * n * n];
        for (const int i : ofLayers[z]) {
            const Vec3& p = points.places[i];
            const float dz = p.z - static_cast<float>(z);
            const float wide = std::sqrt(std::max(reach * reach - dz * dz, 0.0f));
            for (int y = TruncateToRange(std::ceil(p.y - wide), 0, n - 1);
                 y <= TruncateToRange(p.y + wide, 0, n - 1); y++) {
                const float dy = p.y - static_cast<float>(y);
                const float narrow = std::sqrt(std::max(wide * wide - dy * dy, 0.0f));
                const int from = TruncateToRange(std::ceil(p.x - narrow), 0, n - 1);
                const int to = TruncateToRange(p.x + narrow, 0, n - 1);
                if (to >= from) {
                    std::fill(layer + y * n + from, layer + y * n + to + 1, CellState::NearPoints);
                }
            }
        }
    });
}

// From the planes of the nearest points, without those of the other side of thin parts.
float SignedDistance(const OrientedPoints& points, std::span<const NearPoint> near,
                     const Vec3& place) {
    const float scale = near.back().distanceSquared * 0.3f + 1e-6f;
    const Vec3& facing = points.normals[near[0].number];
    float sum = 0, total = 0;
    for (const NearPoint& point : near) {
        const Vec3& normal = points.normals[point.number];
        constexpr float acrossSharpEdge = 0.7f;
        const float agreement = std::min(Vec3Dot(normal, facing) + acrossSharpEdge, 1.0f);
        if (agreement > 0) {
            const float weight =
                agreement * std::exp(-(point.distanceSquared - near[0].distanceSquared) / scale);
            sum += weight * Vec3Dot(place - points.places[point.number], normal);
            total += weight;
        }
    }
    return sum / total;
}

void MeasureKnown(const OrientedPoints& points, const NearestPointTree& tree, float reach,
                  DistanceField& field, JobControl* control) {
    constexpr int planes = 12;
    const int n = field.n;
    ParallelFor(n, 1, [&](int z, int) {
        std::vector<NearPoint> near;
        for (int i = 0; i < n * n && !IsCancelled(control); i++) {
            const size_t cell = static_cast<size_t>(z) * n * n + i;
            if (field.states[cell] == CellState::NearPoints) {
                const Vec3 place = {static_cast<float>(i % n), static_cast<float>(i / n),
                                    static_cast<float>(z)};
                tree.Nearest(place, planes, near);
                const float distance = SignedDistance(points, near, place) / reach;
                field.values[cell] = static_cast<uint8_t>(
                    TruncateToRange(surfaceValue + 0.5f - 126 * distance, 1, 255));
            }
        }
    });
}

// What the points tell nothing about is wholly in front or behind, as most of its border is. What
// reaches the border of the grid lies in front.
void FillUnknown(DistanceField& field, JobControl* control) {
    const int n = field.n;
    const std::array<int, 6> steps = {1, -1, n, -n, n * n, -n * n};
    std::vector<int> region;
    for (int first = 0; first < n * n * n && !IsCancelled(control); first++) {
        if (field.states[first] != CellState::Unknown) {
            continue;
        }
        region = {first};
        field.states[first] = CellState::Filled;
        bool isOutside = false;
        int64_t behind = 0;
        for (size_t next = 0; next < region.size(); next++) {
            const int cell = region[next];
            const int x = cell % n, y = cell / n % n, z = cell / n / n;
            const std::array<bool, 6> exists = {x<n - 1, x> 0, y<n - 1, y> 0, z<n - 1, z> 0};
            for (int side = 0; side < 6; side++) {
                if (!exists[side]) {
                    isOutside = true;
                    continue;
                }
                const int other = cell + steps[side];
                if (field.states[other] == CellState::Unknown) {
                    field.states[other] = CellState::Filled;
                    region.push_back(other);
                } else if (field.states[other] == CellState::NearPoints) {
                    behind += field.values[other] > surfaceValue ? 1 : -1;
                }
            }
        }
        const uint8_t value = !isOutside && behind > 0 ? 255 : 0;
        for (const int cell : region) {
            field.values[cell] = value;
        }
    }
}

// Calls use(part) with the faces of each connected part, as numbers. Those with the tag 0 belong to
// none.
template <typename Function>
void ForEachPart(const Object3D& surface, Function use) {
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(surface);
    std::vector<char> isSeen(surface.faces.size());
    std::vector<int> part;
    for (int first = 0; first < FaceCount(surface); first++) {
        if (surface.faces[first].tag == 0 || isSeen[first] != 0) {
            continue;
        }
        part = {first};
        isSeen[first] = 1;
        for (size_t next = 0; next < part.size(); next++) {
            for (const int other : neighbours[part[next]]) {
                if (other >= 0 && surface.faces[other].tag != 0 && isSeen[other] == 0) {
                    isSeen[other] = 1;
                    part.push_back(other);
                }
            }
        }
        use(part);
    }
}

// The parts of the faces with tags 1 and 2 that look away from the points, as tag 2 says. Other
// parts only span the gaps between points.
void DropFarParts(Object3D& surface) {
    constexpr size_t leastShare = 5; // one face in so many looks away
    ForEachPart(surface, [&](std::span<const int> part) {
        const auto backs = static_cast<size_t>(
            std::ranges::count_if(part, [&](int face) { return surface.faces[face].tag == 2; }));
        for (const int face : part) {
            surface.faces[face].tag = backs * leastShare > part.size() ? 2 : 0;
        }
    });
    std::erase_if(surface.faces, [](const ObjectFace& face) { return face.tag == 2; });
}

// Around single points that lie off the surface there are bubbles of two cells at most.
void DropSpecks(Object3D& surface) {
    constexpr size_t mostFaces = 100, leastShare = 20; // of the largest part
    for (ObjectFace& face : surface.faces) {
        face.tag = 1;
    }
    std::vector<int> small;
    size_t largest = 0;
    ForEachPart(surface, [&](std::span<const int> part) {
        largest = std::max(largest, part.size());
        if (part.size() < mostFaces) {
            small.insert(small.end(), part.begin(), part.end());
        }
    });
    for (const int face : small) {
        surface.faces[face].tag = largest >= mostFaces * leastShare ? 2 : 1;
    }
    std::erase_if(surface.faces, [](const ObjectFace& face) { return face.tag == 2; });
    for (ObjectFace& face : surface.faces) {
        face.tag = 0;
    }
}

// Behind the points of an open scan there is a second surface, which meets the first one beyond the
// border. Closed clouds have none, and keep the faces over gaps between their points.
void DropBacks(Object3D& surface, const OrientedPoints& points, const NearestPointTree& tree,
               float reach, const JobControl* control) {
    constexpr float farOnGrid = 1.2f; // cells
    const float far = std::max(farOnGrid, reach > leastReach ? reach / 2 : 0);
    ParallelFor(FaceCount(surface), 1024, [&](int begin, int end) {
        std::vector<NearPoint> near;
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            ObjectFace& face = surface.faces[i];
            const auto [a, b, c] = FaceCorners(surface, face);
            tree.Nearest((a + b + c) * (1 / 3.0f), 1, near);
            const bool isBack = Vec3Dot(face.normal, points.normals[near[0].number]) < 0;
            face.tag = near[0].distanceSquared <= far * far ? 0 : isBack ? 2 : 1;
        }
    });
    constexpr int leastShare = 20; // one face in so many: there is a second surface
    const auto backs = std::ranges::count(surface.faces, 2, &ObjectFace::tag);
    if (backs * leastShare > FaceCount(surface)) {
        DropFarParts(surface);
    }
}

} // namespace

std::unique_ptr<Object3D> RemeshByVolume(const Object3D& cloud, int quality, JobControl* control) {
    const int last = static_cast<int>(cloudVolumeCells.size()) - 1;
    const int cellsAlong = cloudVolumeCells[std::clamp(quality, 0, last)];
    std::optional<PointsOnGrid> found = PutOnGrid(cloud, cellsAlong);
    if (found && found->reach > farthestReach) {
        // The points lie too far apart for such small cells.
        const float coarser = static_cast<float>(cellsAlong) * leastReach / found->reach;
        found = PutOnGrid(cloud, std::max(static_cast<int>(coarser), 4));
    }
    if (!found) {
        return nullptr;
    }
    const auto& [grid, points, tree, reach] = *found;

    const size_t cells = static_cast<size_t>(grid.n) * grid.n * grid.n;
    DistanceField field = {grid.n, std::vector<uint8_t>(cells), std::vector<CellState>(cells)};
    MarkKnown(points, reach, field);
    MeasureKnown(points, tree, reach, field, control);
    FillUnknown(field, control);
    if (IsCancelled(control)) {
        return nullptr;
    }
    std::unique_ptr<Object3D> surface =
        PolygonizeIsoSurface({.field = field.values, .n = field.n, .level = surfaceValue}, control);
    if (surface == nullptr) {
        return nullptr;
    }

    DropBacks(*surface, points, tree, reach, control);
    if (IsCancelled(control)) {
        return nullptr;
    }
    DropSpecks(*surface);
    if (surface->faces.empty() || IsCancelled(control)) {
        return nullptr;
    }
    CompactObjectVertices(*surface);
    for (ObjectVertex& vertex : surface->vertices) {
        SetPosition(vertex, grid.min + Position(vertex) * grid.cell);
    }
    ComputeVertexNormals(*surface);
    surface->changed = true;
    return surface;
}
