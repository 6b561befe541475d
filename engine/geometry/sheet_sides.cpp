#include "engine/geometry/sheet_sides.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

namespace {

using Corners = std::array<Real3, 3>;

Corners CornersOf(const Surface& sheet, const FaceVertices& face) {
    return {Real3(sheet.positions[face[0]]), Real3(sheet.positions[face[1]]),
            Real3(sheet.positions[face[2]])};
}

// Rounding decides where slivers look.
bool HasClearNormal(const Surface& sheet, const FaceVertices& face) {
    constexpr double leastHeight = 1e-4; // of the longest side
    if (IsCollapsed(face)) {
        return false;
    }
    const auto [a, b, c] = CornersOf(sheet, face);
    const double longest = std::max({Length(b - a), Length(c - b), Length(a - c)});
    return Length(Cross(b - a, c - a)) > leastHeight * longest * longest;
}

uint64_t EdgeKey(int a, int b) {
    return static_cast<uint64_t>(std::min(a, b)) << 32 | static_cast<uint32_t>(std::max(a, b));
}

double SquareDistanceTo(const PositionBox& box, const Real3& point) {
    const auto outside = [](double low, double high, double value) {
        return std::max({low - value, value - high, 0.0});
    };
    const Real3 way = {outside(box.min.x, box.max.x, point.x),
                       outside(box.min.y, box.max.y, point.y),
                       outside(box.min.z, box.max.z, point.z)};
    return Dot(way, way);
}

// The nearest place in a triangle, and the corner or the edge (from this corner) that it lies on.
struct PlaceInTriangle {
    Real3 place;
    int corner = -1, edge = -1;
};
PlaceInTriangle FindNearestPlace(const Corners& corners, const Real3& point) {
    const Real3 normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
    PlaceInTriangle nearest;
    double least = std::numeric_limits<double>::infinity();
    bool isAbove = true;
    for (int i = 0; i < 3; i++) {
        const Real3 &from = corners[i], side = corners[(i + 1) % 3] - from;
        if (Dot(Cross(side, point - from), normal) >= 0) {
            continue;
        }
        isAbove = false;
        const double along = Dot(point - from, side) / Dot(side, side);
        const Real3 place = from + side * std::clamp(along, 0.0, 1.0);
        const double distance = Dot(point - place, point - place);
        if (distance < least) {
            least = distance;
            nearest = {place, along <= 0 ? i : along >= 1 ? (i + 1) % 3 : -1, i};
        }
    }
    if (isAbove) {
        nearest.place = point - normal * (Dot(point - corners[0], normal) / Dot(normal, normal));
    }
    return nearest;
}

} // namespace

struct SheetSides::NearestPlace {
    double squareDistance = std::numeric_limits<double>::infinity();
    int face = -1;
    PlaceInTriangle within;
};

SheetSides::SheetSides(const Surface& sheet) : sheet(sheet), placeNormals(sheet.positions.size()) {
    std::ranges::fill(placeNormals, Real3());
    std::vector<PositionBox> boxes;
    for (int i = 0; i < std::ssize(sheet.faces); i++) {
        const FaceVertices& face = sheet.faces[i];
        if (!HasClearNormal(sheet, face)) {
            boxes.push_back({{1, 1, 1}, {-1, -1, -1}}); // the tree leaves it out
            continue;
        }
        boxes.push_back(BoundsOfFace(sheet, i));
        const Corners corners = CornersOf(sheet, face);
        const Real3 normal = NormalOf(sheet, face);
        for (int corner = 0; corner < 3; corner++) {
            const int next = (corner + 1) % 3;
            const Real3 side = Unit(corners[next] - corners[corner]);
            const Real3 otherSide = Unit(corners[(corner + 2) % 3] - corners[corner]);
            const double angle = std::acos(std::clamp(Dot(side, otherSide), -1.0, 1.0));
            Real3& atPlace = placeNormals[face[corner]];
            atPlace = atPlace + normal * angle;
            Real3& atEdge = edgeNormals[EdgeKey(face[corner], face[next])];
            atEdge = atEdge + normal;
        }
    }
    tree = BuildBoxTree(boxes);
}

double SheetSides::DistanceInFront(const Vec3& point) const {
    if (tree.faces.empty()) {
        return std::numeric_limits<double>::infinity();
    }
    NearestPlace nearest;
    Search(Real3(point), static_cast<int>(tree.levels.size()), 0, nearest);
    return Dot(Real3(point) - nearest.within.place, Unit(NormalAt(nearest)));
}

void SheetSides::Search(const Real3& point, int level, int parent, NearestPlace& nearest) const {
    if (level == 0) {
        const int face = tree.faces[parent];
        const PlaceInTriangle within = FindNearestPlace(CornersOf(sheet, sheet.faces[face]), point);
        const Real3 way = point - within.place;
        if (Dot(way, way) < nearest.squareDistance) {
            nearest = {Dot(way, way), face, within};
        }
        return;
    }
    const PackedArray<PositionBox>& boxes = tree.levels[level - 1];
    const int begin = parent * BoxTree::width;
    const int end = std::min(begin + BoxTree::width, static_cast<int>(boxes.size()));
    std::array<std::pair<double, int>, BoxTree::width> children;
    for (int box = begin; box < end; box++) {
        children[box - begin] = {SquareDistanceTo(boxes[box], point), box};
    }
    std::sort(children.begin(), children.begin() + (end - begin));
    for (int i = 0; i < end - begin && children[i].first < nearest.squareDistance; i++) {
        Search(point, level - 1, children[i].second, nearest);
    }
}

Real3 SheetSides::NormalAt(const NearestPlace& place) const {
    const FaceVertices& face = sheet.faces[place.face];
    if (place.within.corner >= 0) {
        return placeNormals[face[place.within.corner]];
    }
    if (place.within.edge >= 0) {
        const int edge = place.within.edge;
        return edgeNormals.at(EdgeKey(face[edge], face[(edge + 1) % 3]));
    }
    return NormalOf(sheet, face);
}
