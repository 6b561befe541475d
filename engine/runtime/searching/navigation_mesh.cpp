#include "engine/runtime/searching/navigation_mesh.h"

#include <bit>

#include "engine/mesh/ray_tests.h"

namespace {

constexpr float farthest = 1000000;

// A face that some steps from the start lead to.
struct ReachedFace {
    int face = 0;
    int steps = 0;
};

// Visits the faces around the start, nearest first, until visit(reached, sides) gives true. The
// sides of the start through which equally short ways lead to a face are bits.
template <typename Visit>
void VisitFaces(const Object3D& mesh, const NavMeshWay& way, Visit visit) {
    const auto isAvoided = [&](int face) {
        return face < static_cast<int>(way.avoided.size()) && way.avoided[face] != 0;
    };
    std::vector<int> stepsTo(mesh.faces.size(), -1);
    std::vector<uint8_t> sidesTo(mesh.faces.size());
    std::vector<ReachedFace> reached = {{way.start, 0}};
    stepsTo[way.start] = 0;
    for (size_t i = 0; i < reached.size(); i++) {
        const auto [face, steps] = reached[i];
        if (steps > 0 && visit(reached[i], sidesTo[face])) {
            return;
        }
        if (steps >= way.maximumSteps) {
            continue;
        }
        for (int side = 0; side < 3; side++) {
            const int next = mesh.faces[face].neighbour[side];
            if (next < 0 || next >= FaceCount(mesh)) {
                continue;
            }
            // The target itself may be avoided only on the way to others.
            const bool isLast = next == way.target && steps + 1 == way.maximumSteps;
            if (stepsTo[next] < 0 && (isLast || !isAvoided(next))) {
                stepsTo[next] = steps + 1;
                reached.push_back({next, steps + 1});
            }
            if (stepsTo[next] == steps + 1) {
                sidesTo[next] |= steps == 0 ? 1 << side : sidesTo[face];
            }
        }
    }
}

int FirstSide(unsigned sides) {
    return std::countr_zero(sides);
}
int LastSide(unsigned sides) {
    return std::bit_width(sides) - 1;
}

} // namespace

Vec3 NavMeshCentre(const Object3D& mesh, int face) {
    const auto [a, b, c] = FaceCorners(mesh, mesh.faces[face]);
    return (a + b + c) * 0.33333334f;
}

Vec3 NavMeshSideMiddle(const Object3D& mesh, int face, int side) {
    const std::array<Vec3, 3> corners = FaceCorners(mesh, mesh.faces[face]);
    return (corners[side] + corners[(side + 1) % 3]) * 0.5f;
}

int FindNavMeshFace(const Object3D& mesh, const Vec3& point) {
    constexpr float tolerance = -0.001f;
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        const std::array<Vec3, 3> corners = FaceCorners(mesh, face);
        bool isOver = true;
        for (int side = 0; side < 3; side++) {
            const Vec3 &from = corners[side], &to = corners[(side + 1) % 3];
            isOver &= Vec3Dot(face.normal, Cross(point - from, to - from)) >= tolerance;
        }
        if (isOver) {
            return i;
        }
    }
    return -1;
}

int FindNavMeshFaceOnSegment(const Object3D& mesh, const Vec3& from, const Vec3& to) {
    Vec3 slack = to - from;
    if (Vec3Normalize(slack) == 0) {
        return -1;
    }
    slack *= SMALL_EPSILON; // who stands right on a face is on it
    const std::vector<FaceMeeting> met = FindFacesOnSegment(mesh, from - slack, to + slack);
    return met.empty() ? -1 : met.front().face;
}

int FindNearestNavMeshFace(const Object3D& mesh, const Vec3& point) {
    int nearest = -1;
    float best = farthest;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (const float distance = Vec3Length(NavMeshCentre(mesh, i) - point); distance < best) {
            best = distance;
            nearest = i;
        }
    }
    return nearest;
}

Vec3 NextNavMeshPoint(const Object3D& mesh, int face, const Vec3& position,
                      const Vec3& destination) {
    constexpr float thereAlready = 0.01f;
    Vec3 next = NavMeshCentre(mesh, face);
    float best = farthest;
    for (int side = 0; side < 3; side++) {
        const Vec3 middle = NavMeshSideMiddle(mesh, face, side);
        const float distance = Vec3Length(middle - destination);
        if (mesh.faces[face].neighbour[side] >= 0 && distance < best &&
            Vec3Length(middle - position) > thereAlready) {
            best = distance;
            next = middle;
        }
    }
    return next;
}

int NavMeshReachSearch(const Object3D& mesh, const NavMeshWay& way) {
    int direction = -1;
    if (way.start == way.target) {
        return direction;
    }
    VisitFaces(mesh, way, [&](const ReachedFace& reached, unsigned sides) {
        if (reached.face != way.target) {
            return false;
        }
        // Of equally short ways the first, and with the last step the last: finished games have
        // learnt to live with it.
        direction = reached.steps < way.maximumSteps ? FirstSide(sides) : LastSide(sides);
        return true;
    });
    return direction;
}

int NavMeshFirstStepSearch(const Object3D& mesh, const NavMeshWay& way) {
    const Vec3 target = NavMeshCentre(mesh, way.target);
    int direction = -1;
    float best = farthest;
    VisitFaces(mesh, way, [&](const ReachedFace& reached, unsigned sides) {
        if (reached.steps == way.maximumSteps) {
            const float distance = Vec3Length(NavMeshCentre(mesh, reached.face) - target);
            if (distance <= best) {
                best = distance;
                direction = FirstSide(sides);
            }
        }
        return false;
    });
    return direction;
}
