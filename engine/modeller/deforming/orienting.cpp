#include "engine/modeller/deforming/orienting.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bitset>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/math/axes.h"
#include "engine/math/unit_length.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/smooth_seams.h"
#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

// In a box's own order; of equal sides the last.
int ThinnestAxis(const BoundingTreeNode& box) {
    int thinnest = 0;
    for (int axis = 1; axis < 3; axis++) {
        thinnest = box.maxExtent[axis] <= box.maxExtent[thinnest] ? axis : thinnest;
    }
    return thinnest;
}

Mat4 FromRows(const Vec3& x, const Vec3& y, const Vec3& z) {
    return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1}};
}

// ---- The view in which the fewest faces lie behind each other

constexpr int gridSize = 256;
using OverlapGrid = std::bitset<gridSize * gridSize>;

// Covers the cells whose middle lies in the triangle, and returns how many were covered before.
int CoverTriangle(OverlapGrid& grid, Vec2 a, Vec2 b, Vec2 c) {
    const auto side = [](Vec2 from, Vec2 to, Vec2 p) {
        return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
    };
    const float turn = side(a, b, c) < 0 ? -1.0f : 1.0f;
    const auto cell = [](float value) {
        return TruncateToRange(value, 0, gridSize - 1); // 0 for no number
    };
    const auto [left, right] = std::minmax({a.x, b.x, c.x});
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    int covered = 0;
    for (int y = cell(top); y <= cell(bottom); y++) {
        for (int x = cell(left); x <= cell(right); x++) {
            const Vec2 middle = {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
            if (side(a, b, middle) * turn > 0 && side(b, c, middle) * turn > 0 &&
                side(c, a, middle) * turn > 0) {
                covered += grid[y * gridSize + x] ? 1 : 0;
                grid[y * gridSize + x] = true;
            }
        }
    }
    return covered;
}

int CountOverlaps(const Object3D& object, const std::vector<int>& faces, float radius,
                  const Mat4& turn) {
    const float scale = 0.5f * gridSize / radius;
    std::vector<Vec2> places;
    places.reserve(object.vertices.size());
    for (const ObjectVertex& vertex : object.vertices) {
        const Vec3 seen = Transformed(Position(vertex), turn);
        places.push_back({seen.x * scale + gridSize / 2.0f, seen.y * scale + gridSize / 2.0f});
    }
    OverlapGrid grid;
    int overlaps = 0;
    for (const int index : faces) {
        const ObjectFace& face = object.faces[index];
        overlaps += CoverTriangle(grid, places[face.n0], places[face.n1], places[face.n2]);
    }
    return overlaps;
}

// All round, each from 120 degrees below to 120 above.
std::vector<Vec3> SampledDirections() {
    constexpr int headings = 48, tilts = 10;
    constexpr float headingStep = 7.5f, tiltStep = 12;
    std::vector<Vec3> directions;
    for (int heading = 0; heading < headings; heading++) {
        for (int tilt = -tilts; tilt <= tilts; tilt++) {
            const float a = static_cast<float>(heading) * headingStep * degreesToRadians;
            const float b = static_cast<float>(tilt) * tiltStep * degreesToRadians;
            directions.push_back(
                {std::cos(a) * std::cos(b), std::sin(b), -std::sin(a) * std::cos(b)});
        }
    }
    return directions;
}

// Turns the outline, as it is seen, so that its longest side is level.
Mat4 SquareOutline(const Object3D& object, const Mat4& turn) {
    const std::unique_ptr<Object3D> flat = DuplicateObject3D(object);
    for (ObjectVertex& vertex : flat->vertices) {
        const Vec3 seen = Transformed(Position(vertex), turn);
        SetPosition(vertex, {seen.x, seen.y, 0});
    }
    for (ObjectFace& face : flat->faces) {
        face.tag = 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*flat, 0);
    const Vec3& side = box->axes[LongestAxis(*box)];
    Mat4 level, result;
    if (std::abs(side.z) < std::hypot(side.x, side.y)) {
        level = FromRows({side.x, -side.y, 0}, {side.y, side.x, 0}, {0, 0, 1});
    }
    return Mat4Multiply(result, turn, level);
}

// ---- Groups

struct GroupTurn {
    Mat4 turn;
    Vec3 centre;
    float count = 0;
};

// Lays the longest axis of the box level; what points straight up or down stays.
Mat4 TurnLevel(const BoundingTreeNode& box) {
    constexpr float leastAngle = 0.001f;
    Vec3 along = box.axes[LongestAxis(box)];
    if (along.y > 0) {
        along = -along;
    }
    Vec3 across = {-along.z, 0, along.x};
    Vec3Normalize(across);
    const float angle = std::acos(std::clamp(-along.y, -1.0f, 1.0f));
    Mat4 turn;
    if (angle > leastAngle) {
        Mat4RotateAxisRadians(turn, across, rightAngleRadians - angle);
    }
    return turn;
}

} // namespace

void TagWorkingSet(Object3D& object) {
    assert(IsSoundMesh(object));
    const auto isSelected = [](const ObjectVertex& vertex) { return vertex.keyFlag != 0; };
    const bool byVertices = std::ranges::any_of(object.vertices, isSelected);
    const bool byFaces = !byVertices && std::ranges::any_of(object.faces, [](const ObjectFace& f) {
        return f.mark != 0;
    });
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = byFaces || (byVertices && !isSelected(vertex)) ? 0 : 1;
    }
    for (ObjectFace& face : object.faces) {
        const bool touches = object.vertices[face.n0].tag != 0 ||
                             object.vertices[face.n1].tag != 0 || object.vertices[face.n2].tag != 0;
        face.tag = (byFaces ? face.mark != 0 : touches) ? 1 : 0;
    }
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && byFaces && face.tag != 0; corner++) {
            object.vertices[Corner(face, corner)].tag = 1;
        }
    }
}

std::optional<FittedPlane> FitPlane(const Object3D& object) {
    double sum[3] = {}, count = 0;
    const auto forEach = [&](auto use) {
        for (const ObjectVertex& vertex : object.vertices) {
            if (vertex.tag != 0) {
                use(vertex);
            }
        }
    };
    forEach([&](const ObjectVertex& vertex) {
        sum[0] += vertex.x;
        sum[1] += vertex.y;
        sum[2] += vertex.z;
        count++;
    });
    if (count < 3) {
        return std::nullopt;
    }
    const Vec3 centre = {static_cast<float>(sum[0] / count), static_cast<float>(sum[1] / count),
                         static_cast<float>(sum[2] / count)};
    double spread[3][3] = {};
    forEach([&](const ObjectVertex& vertex) {
        const Vec3 way = Position(vertex) - centre;
        for (int row = 0; row < 3; row++) {
            for (int column = 0; column < 3; column++) {
                spread[row][column] += double{AxisValue(way, row)} * AxisValue(way, column);
            }
        }
    });
    Mat4 covariance, vectors;
    for (int row = 0; row < 3; row++) {
        for (int column = 0; column < 3; column++) {
            covariance[row * 4 + column] = static_cast<float>(spread[row][column] / count);
        }
    }
    Mat4SymmetricEigenvectors(vectors, covariance);
    std::array<Vec3, 3> axes;
    std::array<float, 3> widths;
    for (int row = 0; row < 3; row++) {
        axes[row] = {vectors[row * 4], vectors[row * 4 + 1], vectors[row * 4 + 2]};
        Vec3Normalize(axes[row]);
        widths[row] = Vec3Dot(Transformed(axes[row], covariance), axes[row]);
    }
    const auto thinnest = std::ranges::min_element(widths) - widths.begin();
    constexpr float leastPart = 1e-6f; // of the widest: below it the others are a line
    const float widest = std::ranges::max(widths);
    const float middle = widths[0] + widths[1] + widths[2] - widest - widths[thinnest];
    if (!(middle > widest * leastPart)) {
        return std::nullopt;
    }
    Vec3 normal = axes[thinnest];
    const bool isLevel = std::abs(normal.z) < SMALL_EPSILON;
    if (isLevel ? normal.y < 0 : normal.z > 0) {
        normal = -normal;
    }
    return FittedPlane{centre, normal};
}

Mat4 TurnTowardsY(const Vec3& direction) {
    assert(HasUnitLength(direction));
    Vec3 side;
    Vec3PerpendicularBasis(side, direction, 1);
    Mat4 turn;
    Mat4Inverse(turn, FromRows(side, direction, Cross(side, direction)));
    return turn;
}

Mat4 TurnIntoView(const Vec3& direction) {
    Mat4 look, turn;
    Mat4LookAlong(look, {}, direction, 0);
    Mat4NormalMatrix(turn, look);
    return turn;
}

Mat4 FindLeastOverlapTurn(const Object3D& object, JobControl* control) {
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(object);
    std::vector<int> closed;
    for (int i = 0; i < FaceCount(object); i++) {
        if (std::ranges::min(neighbours[i]) >= 0) {
            closed.push_back(i);
        }
    }
    const std::vector<Vec3> directions = SampledDirections();
    std::vector<int> overlaps(directions.size());
    const float radius = ObjectRadius(object);
    std::atomic<int> counted = 0;
    if (radius > 0) {
        ParallelFor(static_cast<int>(directions.size()), 1, [&](int begin, int end) {
            for (int i = begin; i < end && !IsCancelled(control); i++) {
                overlaps[i] = CountOverlaps(object, closed, radius, TurnIntoView(directions[i]));
                ReportProgress(
                    control, static_cast<float>(++counted) / static_cast<float>(directions.size()));
            }
        });
    }
    const auto best = std::ranges::min_element(overlaps) - overlaps.begin();
    return SquareOutline(object, TurnIntoView(directions[best]));
}

Vec3 ThinnestDirection(const Object3D& object, float sign) {
    assert(std::fabs(sign) == 1);
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    for (ObjectFace& face : copy->faces) {
        face.tag = 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*copy, 0);
    const Vec3 direction = box->axes[ThinnestAxis(*box)];
    int votes = 0;
    for (const ObjectFace& face : object.faces) {
        votes += Vec3Dot(face.normal, direction) * sign > 0 ? 1 : -1;
    }
    return votes > 0 ? -direction : direction;
}

void InsideOrientationVertical(Object3D& object) {
    const bool takesAll =
        std::ranges::none_of(object.faces, [](const ObjectFace& face) { return face.mark != 0; });
    BuildFaceNeighboursWelded(object); // the sides of boxes share no vertices
    for (ObjectFace& face : object.faces) {
        face.tag = takesAll || face.mark != 0 ? 0 : -1;
    }
    const int groupCount =
        TagGroups(object, [&](int face, int tag) { TagFacesRecursive(object, face, face, tag); });

    // A vertex of two groups turns with the last.
    const std::vector<BoundingTreeNode> boxes = PrincipalBoxesOfGroups(object, groupCount);
    std::vector<int> groups(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && face.tag > 0; corner++) {
            groups[Corner(face, corner)] = face.tag;
        }
    }
    std::vector<GroupTurn> turns(groupCount);
    for (int group = 1; group < groupCount; group++) {
        turns[group].turn = TurnLevel(boxes[group]);
    }
    for (int i = 0; i < VertexCount(object); i++) {
        turns[groups[i]].centre += Position(object.vertices[i]);
        turns[groups[i]].count++;
    }
    const auto turned = [&](const Vec3& point, const GroupTurn& by) {
        const Vec3 centre = by.centre * (1 / by.count);
        return Transformed(point - centre, by.turn) + centre;
    };
    for (int i = 0; i < VertexCount(object); i++) {
        if (groups[i] == 0) {
            continue;
        }
        const GroupTurn& by = turns[groups[i]];
        SetPosition(object.vertices[i], turned(Position(object.vertices[i]), by));
        for (VertexKey& key : object.keys) {
            key.vertices[i].position = turned(key.vertices[i].position, by);
        }
    }
    ComputeNormalsKeepingSeams(object);
    object.changed = true;
}
