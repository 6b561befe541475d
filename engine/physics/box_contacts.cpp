#include "engine/physics/box_contacts.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/physics/box_corners.h"

namespace {

// ---- A box in the world

// Coordinates along the box's axes, from its centre.
std::array<float, 3> InBox(const WorldBox& box, const Vec3& point) {
    const Vec3 offset = point - box.centre;
    return {Vec3Dot(offset, box.axes[0]), Vec3Dot(offset, box.axes[1]),
            Vec3Dot(offset, box.axes[2])};
}

struct BoxFace {
    int axis = 0;
    float sign = 1;
};

constexpr std::array<BoxFace, 6> faces = {{{1, 1}, {0, 1}, {1, -1}, {0, -1}, {2, -1}, {2, 1}}};

bool IsLeaf(const BoundingTreeNode& node) {
    return !node.front && !node.back;
}

float DiagonalOf(const BoundingTreeNode& node, float margin) {
    const auto& half = node.maxExtent;
    return Vec3Length({half[0] + margin, half[1] + margin, half[2] + margin});
}

// ---- Box against sphere

// Along the axes and the diagonals between them.
bool SphereIsApart(const WorldBox& box, const std::array<float, 3>& centre, float reach) {
    for (int axes = 1; axes < 8; axes++) {
        float length = 0, extent = 0, distance = 0;
        for (int i = 0; i < 3; i++) {
            if ((axes >> i & 1) != 0) {
                length += box.halfSize[i] * box.halfSize[i];
                extent += box.halfSize[i] * box.halfSize[i];
                distance += centre[i] * box.halfSize[i];
            }
        }
        length = std::sqrt(length);
        if (length > 0 && !(reach + (extent - std::abs(distance)) / length >= 0)) {
            return true;
        }
    }
    return false;
}

// Contacts for the box: they push it away from the sphere.
bool CollideTreeBoxWithSphere(const PhysicsWorld& world, int tree, int sphere,
                              const BoundingTreeNode& node, CollisionMode mode,
                              CollisionWorker& worker) {
    const Prop& ball = *world.props[sphere];
    const Prop& body = *world.props[tree];
    const float reach = ball.radius + worker.envelope;
    const float farthest = reach + DiagonalOf(node, worker.envelope);
    const Vec3 way = ball.position - Transformed(node.centre, body.collisionMatrix);
    if (Vec3LengthSquared(way) > farthest * farthest) {
        return false;
    }
    const WorldBox box = PlaceBox(body, node, worker.envelope);
    const std::array<float, 3> centre = InBox(box, ball.position);
    if (SphereIsApart(box, centre, reach)) {
        return false;
    }
    if (mode == CollisionMode::Test) {
        return true;
    }
    const auto append = [&](const Vec3& normal, const Vec3& point) {
        worker.contactPoints.push_back({0, normal, point, ContactKind::Prop, sphere});
    };

    // It rests on a face.
    bool found = false;
    for (const BoxFace& face : faces) {
        const float height = face.sign * centre[face.axis] - box.halfSize[face.axis];
        const int u = (face.axis + 1) % 3, v = (face.axis + 2) % 3;
        if (height > 0 && height < reach && std::abs(centre[u]) <= box.halfSize[u] &&
            std::abs(centre[v]) <= box.halfSize[v]) {
            const Vec3 normal = box.axes[face.axis] * face.sign;
            append(-normal, ball.position - normal * height);
            worker.contactPoints.back().gap = height + worker.envelope - ball.radius;
            found = true;
        }
    }
    if (found) {
        return true;
    }

    // Edges, and the lines between opposite faces, go through it.
    const auto pierce = [&](const Vec3& from, const Vec3& to) {
        const Vec3 way = to - from, offset = from - ball.position;
        const float length = Vec3LengthSquared(way), half = Vec3Dot(offset, way);
        const float root = half * half - (Vec3LengthSquared(offset) - reach * reach) * length;
        if (!(root >= 0) || !(length > 0)) {
            return;
        }
        for (const float share :
             {(std::sqrt(root) - half) / length, (-half - std::sqrt(root)) / length}) {
            if (share >= 0 && share <= 1) {
                const Vec3 point = from + way * share;
                Vec3 normal = point - ball.position;
                if (Vec3Normalize(normal) > 0) {
                    append(normal, point);
                    found = true;
                }
            }
        }
    };
    const std::array<Vec3, 8> corners = BoxCorners(node, worker.envelope, body.collisionMatrix);
    for (const BoxEdge& edge : boxEdges) {
        pierce(corners[edge.from], corners[edge.to]);
    }
    for (const int axis : {2, 0, 1}) {
        const Vec3 half = box.axes[axis] * box.halfSize[axis];
        pierce(box.centre + half, box.centre - half);
    }
    return found;
}

} // namespace

bool CollideTreeBoxes(const PhysicsWorld& world, int a, int b, const BoundingTreeNode& nodeA,
                      const BoundingTreeNode& nodeB, CollisionMode mode, CollisionWorker& worker) {
    const Prop &propA = *world.props[a], &propB = *world.props[b];
    const WorldBox boxA = PlaceBox(propA, nodeA, worker.envelope);
    const WorldBox boxB = PlaceBox(propB, nodeB, worker.envelope);
    if (mode == CollisionMode::Test) {
        return FindBoxOverlap(boxA, boxB, nullptr);
    }
    BoxOverlap overlap;
    if (!FindBoxOverlap(boxA, boxB, &overlap)) {
        return false;
    }
    for (int i = 0; i < overlap.pointCount; i++) {
        const BoxOverlap::Point& point = overlap.points[i];
        worker.contactPoints.push_back({overlap.depth, overlap.normal, point.place,
                                        ContactKind::Prop, b, 2 * worker.envelope - point.depth});
    }
    return true;
}

bool CollideTrees(const PhysicsWorld& world, int a, int b, const BoundingTreeNode& nodeA,
                  const BoundingTreeNode& nodeB, CollisionMode mode, CollisionWorker& worker,
                  int level) {
    if (IsLeaf(nodeA) && IsLeaf(nodeB)) {
        return CollideTreeBoxes(world, a, b, nodeA, nodeB, mode, worker);
    }
    if (!CollideTreeBoxes(world, a, b, nodeA, nodeB, CollisionMode::Test, worker)) {
        return false;
    }
    // The two trees take turns.
    const bool descendA = IsLeaf(nodeB) || (level % 2 == 0 && !IsLeaf(nodeA));
    const BoundingTreeNode& parent = descendA ? nodeA : nodeB;
    bool touches = false;
    for (const BoundingTreeNode* child : {parent.front.get(), parent.back.get()}) {
        if (child != nullptr) {
            touches |= CollideTrees(world, a, b, descendA ? *child : nodeA,
                                    descendA ? nodeB : *child, mode, worker, level + 1);
        }
    }
    return touches;
}

bool CollideTreeWithSphere(const PhysicsWorld& world, int tree, int sphere,
                           const BoundingTreeNode& node, CollisionMode mode,
                           CollisionWorker& worker) {
    if (IsLeaf(node)) {
        return CollideTreeBoxWithSphere(world, tree, sphere, node, mode, worker);
    }
    if (!CollideTreeBoxWithSphere(world, tree, sphere, node, CollisionMode::Test, worker)) {
        return false;
    }
    bool touches = false;
    for (const BoundingTreeNode* child : {node.front.get(), node.back.get()}) {
        touches |=
            child != nullptr && CollideTreeWithSphere(world, tree, sphere, *child, mode, worker);
    }
    return touches;
}

bool CollideSphereWithTree(const PhysicsWorld& world, int sphere, int tree,
                           const BoundingTreeNode& node, CollisionMode mode,
                           CollisionWorker& worker) {
    const size_t before = worker.contactPoints.size();
    const bool touches = CollideTreeWithSphere(world, tree, sphere, node, mode, worker);
    for (size_t i = before; i < worker.contactPoints.size(); i++) {
        worker.contactPoints[i].normal = -worker.contactPoints[i].normal;
        worker.contactPoints[i].other = tree;
    }
    return touches;
}
