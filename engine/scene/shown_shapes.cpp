#include "engine/scene/shown_shapes.h"

#include <algorithm>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_objects.h"

namespace {

ObjectBounds BoundsOf(const std::vector<Vec3>& points) {
    ObjectBounds bounds = VertexBounds(Object3D()); // of nothing
    for (const Vec3& p : points) {
        bounds.min = {std::min(bounds.min.x, p.x), std::min(bounds.min.y, p.y),
                      std::min(bounds.min.z, p.z)};
        bounds.max = {std::max(bounds.max.x, p.x), std::max(bounds.max.y, p.y),
                      std::max(bounds.max.z, p.z)};
    }
    return bounds;
}

} // namespace

std::vector<Vec3> PointsInWorld(SceneObjects& scene, ObjectRef object, const Vec3& origin) {
    Mat4 placement = StandingPlacement(ObjectOf(scene, object));
    Mat4TranslateVec(placement, -origin);
    std::vector<Vec3> points;
    for (const ObjectVertex& vertex : MeshOf(scene, object).vertices) {
        points.push_back(Transformed(Position(vertex), placement));
    }
    return points;
}

ObjectBounds BoundsInWorld(SceneObjects& scene, ObjectRef object, const Vec3& origin) {
    return BoundsOf(PointsInWorld(scene, object, origin));
}

ShownBall BallAroundShown(SceneObjects& scene, ObjectRef object) {
    ShownBall ball = {StandingPosition(ObjectOf(scene, object))};
    const std::vector<Vec3> points = PointsInWorld(scene, object);
    if (points.empty()) {
        return ball;
    }
    const ObjectBounds box = BoundsOf(points);
    const Vec3 rounding = (box.max - box.min) * SMALL_EPSILON;
    if (!BoxesOverlap(box.min - rounding, box.max + rounding, ball.centre, ball.centre)) {
        ball.centre = (box.min + box.max) * 0.5f;
    }
    for (const Vec3& point : points) {
        ball.radius = std::max(ball.radius, Vec3Length(point - ball.centre));
    }
    return ball;
}
