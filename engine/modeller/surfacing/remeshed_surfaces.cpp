#include "engine/modeller/surfacing/remeshed_surfaces.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/geometry/surface.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/remeshing/cloud_volume.h"
#include "engine/modeller/surfacing/ball_pivoting.h"
#include "engine/modeller/surfacing/front_growth.h"

namespace {

// Nine tenths of the faces are larger: thin legs and fingers have small ones, or narrow ones.
float SizeOfSmallFaces(const Object3D& object) {
    std::vector<float> sizes;
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        const float longest = std::max({Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)});
        const float width = Vec3Length(Cross(b - a, c - a)) / longest;
        const Vec3 middle = (a + b + c) * (1.0f / 3);
        const float radius =
            std::max({Vec3Length(a - middle), Vec3Length(b - middle), Vec3Length(c - middle)});
        if (width > 0 && std::isfinite(radius)) {
            sizes.push_back(std::min(width, radius));
        }
    }
    const auto small = sizes.begin() + static_cast<ptrdiff_t>(sizes.size() / 10);
    std::ranges::nth_element(sizes, small);
    return sizes.empty() ? 0 : *small;
}

// The cells are no smaller than a quarter of the small faces, which have no more to tell. What has
// only large ones, such as a box, would lose its corners in cells of that size.
CellGrid GridOverFaces(const Object3D& object, const CloudBounds& bounds, int cells) {
    constexpr float fewestAlong = 16, fewestInFace = 4;
    const float most = GridOver(bounds, 1).cellSize / SizeOfSmallFaces(object) * fewestInFace + 1;
    const CellGrid finest = GridOver(bounds, cells);
    CellGrid grid =
        most < static_cast<float>(cells) ? GridOver(bounds, static_cast<int>(most)) : finest;
    const Vec3 size = bounds.max - bounds.min;
    const float largest = std::max({size.x, size.y, size.z}) / fewestAlong;
    grid.cellSize = std::max(std::min(grid.cellSize, largest), finest.cellSize);
    return grid;
}

// The ball doesn't fall through between neighbours, but into what is wider.
std::vector<Triangle> PivotOver(std::span<const SurfacePoint> points, float spacing,
                                const CloudSurface& surface, bool isMesh) {
    constexpr float ofSpacing = 1.3f, longestOfSpacing = 3;
    const PivotRules rules = surface.trustsNormals ? PivotRules{true, false, 0.1f}
                             : isMesh              ? PivotRules{true, false, -0.5f}
                                                   : PivotRules{false, true, -0.5f};
    SurfaceTriangles grown;
    for (const Triangle& triangle :
         BallPivotSurface(points, ofSpacing * spacing, rules, surface.control)) {
        grown.Add(triangle);
    }
    FillHoles(points, grown, {.longestEdge = longestOfSpacing * spacing});
    return std::move(grown.triangles);
}

// Points with fewer than three neighbours go, and the others come closer to the middle of their
// cells, within the surface.
void EvenOut(CellPoints& points) {
    constexpr int fewestNeighbours = 3;
    constexpr float towardMiddle = 0.25f;
    CellPoints kept = {points.grid, {}, {}, {}, NumberTable()};
    for (size_t i = 0; i < points.points.size(); i++) {
        const Cell& cell = points.cells[i];
        int neighbours = -1; // without itself
        for (int x = -1; x <= 1; x++) {
            for (int y = -1; y <= 1; y++) {
                for (int z = -1; z <= 1; z++) {
                    const Cell near = {cell[0] + x, cell[1] + y, cell[2] + z};
                    neighbours += points.firstOfCell.Find(CellKey(near)) >= 0 ? 1 : 0;
                }
            }
        }
        if (neighbours < fewestNeighbours) {
            continue;
        }
        SurfacePoint point = points.points[i];
        const Vec3 middle = points.grid.MiddleOf(cell) - point.position;
        point.position += (middle - point.normal * Vec3Dot(middle, point.normal)) * towardMiddle;
        kept.points.push_back(point);
        kept.cells.push_back(cell);
        kept.counts.push_back(points.counts[i]);
    }
    SortByCells(kept);
    points = std::move(kept);
}

// A cloud may hold some faces by chance.
bool IsSurface(const Object3D& object) {
    constexpr size_t mostVerticesPerFace = 4;
    return !object.faces.empty() &&
           object.vertices.size() <= mostVerticesPerFace * object.faces.size();
}

// Where a cloud has fewer points than cells, the cells would keep its noise and leave gaps.
CellPoints SampleCloud(const Object3D& source, CellGrid grid) {
    constexpr size_t fewestToJoin = 2000;
    constexpr size_t pointsPerCell = 3;
    constexpr float growth = 1.25f;
    CellPoints points = SampleVertices(source, grid);
    while (points.points.size() > fewestToJoin &&
           points.points.size() * pointsPerCell > source.vertices.size()) {
        grid.cellSize *= growth;
        points = SampleVertices(source, grid);
    }
    return points;
}

// Between the vertices of a coarse mesh there would be nothing to go on from.
CellPoints SampleSurface(const Object3D& source, const CellGrid& grid, JobControl* control) {
    const std::unique_ptr<Object3D> normals = DuplicateObject3D(source);
    ComputeVertexNormalsNoKeys(*normals);
    return SampleFaces(*normals, grid, {}, control);
}

bool IsRoom(const Object3D& object) {
    const Surface surface = MakeSurface(object);
    return surface.isClosed && EnclosedVolume(surface) < 0;
}

// The ball rolls around a room as well: inside of a thin one it would have no space.
std::vector<Triangle> PivotAroundRoom(std::span<SurfacePoint> points, float spacing,
                                      const CloudSurface& surface) {
    const auto turnRound = [&] {
        for (SurfacePoint& point : points) {
            point.normal = -point.normal;
        }
    };
    turnRound();
    std::vector<Triangle> triangles = PivotOver(points, spacing, surface, true);
    turnRound();
    for (auto& [a, b, c] : triangles) {
        std::swap(b, c);
    }
    return triangles;
}

// Without the triangles that hang on others by one edge, or by their corners only: what closes a
// hole would lie behind them.
SurfaceTriangles WithoutFlaps(const SurfaceTriangles& surface) {
    SurfaceTriangles kept;
    for (const Triangle& triangle : surface.triangles) {
        const auto [a, b, c] = triangle;
        const int neighbours =
            surface.HasEdge(b, a) + surface.HasEdge(c, b) + surface.HasEdge(a, c);
        if (neighbours > 1) {
            kept.Add(triangle);
        }
    }
    return kept;
}

// Along sharp edges the normals of both sides agree with no triangle between them.
void CloseSurface(std::vector<SurfacePoint>& points, SurfaceTriangles& surface, float cellSize) {
    constexpr int passes = 2; // holes that touch are seen as one at first
    constexpr float longestOfCell = 6;
    for (int pass = 0; pass < passes; pass++) {
        surface = WithoutFlaps(surface);
        std::vector<SurfacePoint> middles;
        FillHoles(points, surface,
                  {.longestEdge = longestOfCell * cellSize,
                   .mostEdges = 2000, // the time grows by the square
                   .followsNormals = false,
                   .middles = &middles});
        points.insert(points.end(), middles.begin(), middles.end());
    }
}

} // namespace

std::unique_ptr<Object3D> RemodelizeDelaunay(const Object3D& source, const DelaunayRemesh& remesh) {
    if (source.faces.empty()) {
        return nullptr;
    }
    std::unique_ptr<Object3D> normals = DuplicateObject3D(source);
    ComputeVertexNormalsNoKeys(*normals);
    const CloudBounds bounds = BoundsOf(source);
    const CellGrid grid = GridOverFaces(source, bounds, remesh.cells);
    SurfaceTriangles surface;
    CellPoints points = {grid, {}, {}, {}, NumberTable()};
    if (bounds.radius > 0) {
        const ColourOfFace white = [](const ObjectFace&, Vec2) { return Vec4{1, 1, 1, 1}; };
        points = JoinStackedCells(
            SampleFaces(*normals, grid, remesh.colourOf ? remesh.colourOf : white, remesh.control));
        constexpr float longestOfCell = 3;
        surface = GrowFront(points, {.longestEdge = longestOfCell}, remesh.control);
        if (!IsCancelled(remesh.control) && MakeSurface(source).isClosed) {
            CloseSurface(points.points, surface, points.grid.cellSize);
        }
    }
    constexpr float samePlace = 1e-5f, anyMap = 100;
    std::unique_ptr<Object3D> result = surface.triangles.empty()
                                           ? MergeCloseVertices(source, samePlace, anyMap, true)
                                           : ObjectOfSurface(points.points, surface.triangles);
    if (result != nullptr && !surface.triangles.empty()) {
        for (ObjectFace& face : result->faces) {
            face.nt = source.faces[0].nt;
        }
    }
    return result;
}

std::unique_ptr<Object3D> ReconstructPointCloudSurface(const Object3D& source,
                                                       const CloudSurface& surface) {
    const CloudBounds bounds = BoundsOf(source);
    if (!(bounds.radius > 0)) {
        return nullptr;
    }
    CellPoints points = JoinStackedCells(
        IsSurface(source)
            ? SampleSurface(source, GridOverFaces(source, bounds, surface.cells), surface.control)
            : SampleCloud(source, GridOver(bounds, surface.cells)));
    if (surface.trustsNormals) {
        EvenOut(points);
    }
    const float spacing = SpacingOf(points);
    std::vector<Triangle> triangles;
    if (surface.growth == SurfaceGrowth::BallPivoting) {
        const bool isMesh = IsSurface(source);
        triangles = isMesh && IsRoom(source) ? PivotAroundRoom(points.points, spacing, surface)
                                             : PivotOver(points.points, spacing, surface, isMesh);
    } else {
        points = RegridPoints(points, spacing);
        triangles = GrowFront(points, {}, surface.control).triangles;
    }
    return triangles.empty() ? nullptr : ObjectOfSurface(points.points, triangles);
}

std::unique_ptr<Object3D> RemeshSurfaceByVolume(const Object3D& source, int quality,
                                                JobControl* control) {
    const CloudBounds bounds = BoundsOf(source);
    if (!IsSurface(source) || !(bounds.radius > 0)) {
        return RemeshByVolume(source, quality, control);
    }
    const Vec3 size = bounds.max - bounds.min;
    const int last = static_cast<int>(cloudVolumeCells.size()) - 1;
    const int cells = cloudVolumeCells[std::clamp(quality, 0, last)];
    CellGrid grid = GridOver(bounds, 1);
    grid.cellSize = std::max({size.x, size.y, size.z}) / static_cast<float>(cells);
    const CellPoints points = SampleSurface(source, grid, control);
    const bool isRoom = IsRoom(source);
    Object3D cloud;
    for (const SurfacePoint& point : points.points) {
        ObjectVertex& vertex = cloud.vertices.emplace_back();
        SetPosition(vertex, point.position);
        vertex.normal = isRoom ? -point.normal : point.normal;
    }
    std::unique_ptr<Object3D> mesh = RemeshByVolume(cloud, quality, control);
    if (mesh != nullptr && isRoom) {
        InvertFaceOrientationAndNormals(*mesh);
    }
    return mesh;
}

void MakeDoubleSided(Object3D& object) {
    assert(object.keys.empty() && AllCornersExist(object)); // they would lack the copies
    const int count = VertexCount(object), faceCount = FaceCount(object);
    object.vertices.reserve(2 * object.vertices.size());
    object.faces.reserve(2 * object.faces.size());
    for (int i = 0; i < count; i++) {
        ObjectVertex vertex = object.vertices[i];
        vertex.normal = -vertex.normal;
        object.vertices.push_back(vertex);
    }
    for (int i = 0; i < faceCount; i++) {
        ObjectFace face = object.faces[i];
        SetFaceIndices(face, face.n0 + count, face.n2 + count, face.n1 + count);
        std::swap(face.map[1], face.map[2]);
        face.normal = -face.normal;
        object.faces.push_back(face);
    }
    object.hasNeighbours = false;
    object.changed = true;
}
