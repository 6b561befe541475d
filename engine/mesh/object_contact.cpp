#include "engine/mesh/object_contact.h"

#include <algorithm>
#include <array>
#include <vector>

#include "engine/mesh/object3d.h"

namespace {

constexpr float reach = 0.1f;

using Point = std::array<float, 3>;

// The vertices within reach of the box.
std::vector<Point> PointsNear(const Object3D& object, const std::array<float, 6>& box) {
    std::vector<Point> points;
    for (const ObjectVertex& vertex : object.vertices) {
        const Point p = {vertex.calcPosition.x, vertex.calcPosition.y, vertex.calcPosition.z};
        bool near = true;
        for (int axis = 0; axis < 3; axis++) {
            near &= p[axis] - box[2 * axis + 1] < reach && box[2 * axis] - p[axis] < reach;
        }
        if (near) {
            points.push_back(p);
        }
    }
    return points;
}

float DistanceSquared(const Point& p, const Point& q) {
    return Vec3LengthSquared({p[0] - q[0], p[1] - q[1], p[2] - q[2]});
}

} // namespace

bool ObjectsInContact(const Object3D& a, const Object3D& b) {
    // The axis on which the boxes share most spreads the vertices best.
    int sweepAxis = 0;
    float mostShared = -reach;
    for (int axis = 0; axis < 3; axis++) {
        const float shared = std::min(a.calcBox[2 * axis + 1], b.calcBox[2 * axis + 1]) -
                             std::max(a.calcBox[2 * axis], b.calcBox[2 * axis]);
        if (shared <= -reach) {
            return false;
        }
        if (shared > mostShared) {
            mostShared = shared;
            sweepAxis = axis;
        }
    }

    const std::vector<Point> near = PointsNear(a, b.calcBox);
    std::vector<Point> others = PointsNear(b, a.calcBox);
    const auto before = [=](const Point& p, const Point& q) { return p[sweepAxis] < q[sweepAxis]; };
    std::sort(others.begin(), others.end(), before);
    for (Point p : near) {
        Point lowest = p;
        lowest[sweepAxis] -= 1.01f * reach; // a little more, for rounding
        for (auto other = std::lower_bound(others.begin(), others.end(), lowest, before);
             other != others.end() && (*other)[sweepAxis] - p[sweepAxis] < reach; ++other) {
            if (DistanceSquared(p, *other) < reach * reach) {
                return true;
            }
        }
    }
    return false;
}
