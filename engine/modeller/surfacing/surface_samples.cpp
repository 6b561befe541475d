#include "engine/modeller/surfacing/surface_samples.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "engine/geometry/point_tree.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"

namespace {

constexpr double mostSurfaceCells = 8'000'000;

bool IsPlace(const Vec3& place) {
    return std::isfinite(Vec3LengthSquared(place));
}

// A face by its longest side and the corner across from it.
struct FaceShape {
    std::array<int, 3> corners; // the side runs from the first to the second
    float side = 0, height = 0;
};

FaceShape ShapeOf(const std::array<Vec3, 3>& places) {
    FaceShape shape;
    for (int corner = 0; corner < 3; corner++) {
        const int next = (corner + 1) % 3;
        const float length = Vec3Length(places[next] - places[corner]);
        if (length > shape.side) {
            shape.side = length;
            shape.corners = {corner, next, (corner + 2) % 3};
        }
    }
    const float area = Vec3Length(Cross(places[1] - places[0], places[2] - places[0]));
    shape.height = shape.side > 0 ? area / shape.side : 0;
    return shape;
}

class FaceSampler {
public:
    FaceSampler(const Object3D& object, const CellGrid& grid, const ColourOfFace& colourOf)
        : object(object),
          step(grid.cellSize / samplesPerCell),
          colourOf(colourOf),
          sampler(grid, object.faces.size()) {}

    // Rows along the longest side, that get shorter toward the corner.
    void Add(const ObjectFace& face) {
        const std::array<Vec3, 3> places = FaceCorners(object, face);
        const FaceShape shape = ShapeOf(places);
        if (!(shape.height > 0) || !std::isfinite(shape.side + shape.height)) {
            return;
        }
        const auto stepsOver = [&](float length) {
            return std::max(1, static_cast<int>(std::ceil(length / step)));
        };
        const int rows = stepsOver(shape.height);
        for (int row = 0; row < rows; row++) {
            const float up = (static_cast<float>(row) + 0.5f) / static_cast<float>(rows);
            const float length = shape.side * (1 - up);
            const int columns = stepsOver(length);
            const float weight = length * shape.height / static_cast<float>(rows * columns);
            for (int column = 0; column < columns; column++) {
                const float along =
                    (1 - up) * (static_cast<float>(column) + 0.5f) / static_cast<float>(columns);
                AddSample(face, places, shape.corners, {1 - up - along, along, up}, weight);
            }
        }
    }

    CellPoints Points() const { return sampler.Points(); }

private:
    static constexpr float samplesPerCell = 3; // along each axis

    void AddSample(const ObjectFace& face, const std::array<Vec3, 3>& places,
                   const std::array<int, 3>& corners, const std::array<float, 3>& parts,
                   float weight) {
        SurfaceSample sample = {{.normal = face.normal}, weight};
        Vec4 colour = {0, 0, 0, 0};
        for (int i = 0; i < 3; i++) {
            const ObjectVertex& vertex = object.vertices[Corner(face, corners[i])];
            sample.point.position += places[corners[i]] * parts[i];
            sample.point.map += Vec2{vertex.u, vertex.v} * parts[i];
            const Vec4 part = VertexColour(vertex);
            colour = {colour.x + part.x * parts[i], colour.y + part.y * parts[i],
                      colour.z + part.z * parts[i], colour.w + part.w * parts[i]};
        }
        sample.point.colour = colourOf ? colourOf(face, sample.point.map) : colour;
        sampler.Add(sample);
    }

    const Object3D& object;
    float step;
    const ColourOfFace& colourOf;
    CellSampler sampler;
};

} // namespace

CloudBounds BoundsOf(const Object3D& object) {
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : object.vertices) {
        if (IsPlace(Position(vertex))) {
            places.push_back(Position(vertex));
        }
    }
    if (places.empty()) {
        return {};
    }
    const auto [min, max] = FindPositionBox(places);
    const Vec3 middle = (min + max) * 0.5f;
    float radius = 0;
    for (const Vec3& place : places) {
        radius = std::max(radius, Vec3Length(place - middle));
    }
    return {min, max, radius};
}

CellGrid GridOver(const CloudBounds& bounds, int cells) {
    constexpr float margin = 0.1f, thinnest = 0.125f;
    const Vec3 border = Vec3{1, 1, 1} * (margin * bounds.radius);
    const Vec3 min = bounds.min - border, size = bounds.max + border - min;
    std::array<float, 3> sides = {size.x, size.y, size.z};
    std::ranges::sort(sides);
    return {min, std::max(sides[0], sides[1] * thinnest) / static_cast<float>(std::max(cells, 1))};
}

CellPoints SampleFaces(const Object3D& object, CellGrid grid, const ColourOfFace& colourOf,
                       JobControl* control) {
    assert(grid.cellSize > 0 && AllCornersExist(object));
    constexpr size_t facesBetweenLooks = 256;
    double area = 0;
    for (const ObjectFace& face : object.faces) {
        const std::array<Vec3, 3> places = FaceCorners(object, face);
        const float twice = Vec3Length(Cross(places[1] - places[0], places[2] - places[0]));
        area += std::isfinite(twice) ? twice / 2 : 0;
    }
    const double cells = area / (static_cast<double>(grid.cellSize) * grid.cellSize);
    grid.cellSize *= static_cast<float>(std::sqrt(std::max(1.0, cells / mostSurfaceCells)));

    FaceSampler sampler(object, grid, colourOf);
    for (size_t i = 0; i < object.faces.size(); i++) {
        if (i % facesBetweenLooks == 0 && IsCancelled(control)) {
            break;
        }
        sampler.Add(object.faces[i]);
    }
    return sampler.Points();
}

CellPoints SampleVertices(const Object3D& object, const CellGrid& grid) {
    CellSampler sampler(grid, object.vertices.size());
    for (const ObjectVertex& vertex : object.vertices) {
        const bool hasNormal = std::isfinite(Vec3LengthSquared(vertex.normal));
        if (IsPlace(Position(vertex))) {
            sampler.Add({{Position(vertex),
                          hasNormal ? vertex.normal : Vec3(),
                          VertexColour(vertex),
                          {vertex.u, vertex.v}},
                         1});
        }
    }
    return sampler.Points();
}

float SpacingOf(const CellPoints& points) {
    constexpr int neighbours = 6;
    constexpr size_t mostAsked = 4096;
    // In a square lattice the fifth to the eighth neighbours lie at this distance.
    constexpr float ofLattice = 1.41421356f;
    std::vector<Vec3> places;
    for (const SurfacePoint& point : points.points) {
        places.push_back(point.position);
    }
    if (places.size() <= neighbours) {
        return points.grid.cellSize;
    }
    const NearestPointTree tree(places);
    std::vector<NearPoint> found;
    std::vector<float> distances;
    const size_t step = places.size() / mostAsked + 1;
    for (size_t i = 0; i < places.size(); i += step) {
        tree.Nearest(places[i], neighbours + 1, found); // with itself
        distances.push_back(std::sqrt(found.back().distanceSquared));
    }
    const auto most = distances.begin() + static_cast<ptrdiff_t>(distances.size() * 9 / 10);
    std::ranges::nth_element(distances, most);
    return std::max(points.grid.cellSize, *most / ofLattice);
}

CellPoints RegridPoints(const CellPoints& points, float cellSize) {
    assert(cellSize > 0);
    CellPoints moved = points;
    moved.grid.cellSize = cellSize;
    for (size_t i = 0; i < moved.points.size(); i++) {
        moved.cells[i] = moved.grid.CellOf(moved.points[i].position);
    }
    SortByCells(moved);
    return moved;
}
