#include "engine/physics/box_overlap.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

#include "engine/math/unit_length.h"

namespace {

// ---- The way along which they overlap least

struct Parting {
    float depth = std::numeric_limits<float>::max();
    Vec3 normal;    // towards the first box
    int axisA = -1; // one alone: across a face of that box; both: across these two edges
    int axisB = -1;
};

float ReachAlong(const WorldBox& box, const Vec3& way) {
    return std::abs(Vec3Dot(box.axes[0], way)) * box.halfSize[0] +
           std::abs(Vec3Dot(box.axes[1], way)) * box.halfSize[1] +
           std::abs(Vec3Dot(box.axes[2], way)) * box.halfSize[2];
}

// False: a face of the box parts the two, or the other lies inside it.
bool PartByFaces(const WorldBox& box, const WorldBox& other, bool isFirst, Parting& best) {
    // Of two equally good faces the choice must not change from one sub-step to the next.
    const float better = isFirst ? 1 : 0.95f;
    bool holdsOther = true;
    for (int axis = 0; axis < 3; axis++) {
        const float distance = Vec3Dot(box.centre - other.centre, box.axes[axis]);
        const float reach = ReachAlong(other, box.axes[axis]);
        const float depth = box.halfSize[axis] + reach - std::abs(distance);
        if (!(depth > 0)) {
            return false;
        }
        holdsOther &= std::abs(distance) + reach < box.halfSize[axis];
        if (depth < best.depth * better) {
            const Vec3 normal = (distance >= 0) == isFirst ? box.axes[axis] : -box.axes[axis];
            best = {depth, normal, isFirst ? axis : -1, isFirst ? -1 : axis};
        }
    }
    return !holdsOther;
}

bool PartByEdges(const WorldBox& a, const WorldBox& b, Parting& best) {
    constexpr float nearlyParallel = 1e-4f;
    constexpr float alongFace = 0.995f; // then the face is better: it gives more than one point
    const Parting byFace = best;
    for (int i = 0; i < 3; i++) {
        for (int k = 0; k < 3; k++) {
            Vec3 way = Cross(a.axes[i], b.axes[k]);
            const float squaredLength = Vec3LengthSquared(way);
            if (squaredLength < nearlyParallel) {
                continue;
            }
            way *= 1 / std::sqrt(squaredLength);
            const float distance = Vec3Dot(a.centre - b.centre, way);
            const float depth = ReachAlong(a, way) + ReachAlong(b, way) - std::abs(distance);
            if (!(depth > 0)) {
                return false;
            }
            if (depth < best.depth * 0.95f && std::abs(Vec3Dot(way, byFace.normal)) < alongFace) {
                best = {depth, distance >= 0 ? way : -way, i, k};
            }
        }
    }
    return true;
}

// ---- The points

// The middle of the edge along this axis that lies farthest in a direction.
Vec3 OutermostEdge(const WorldBox& box, int along, const Vec3& direction) {
    Vec3 middle = box.centre;
    for (const int axis : {(along + 1) % 3, (along + 2) % 3}) {
        middle +=
            box.axes[axis] * std::copysign(box.halfSize[axis], Vec3Dot(box.axes[axis], direction));
    }
    return middle;
}

Vec3 EdgeCrossing(const WorldBox& a, const WorldBox& b, const Parting& parting) {
    const Vec3 middleA = OutermostEdge(a, parting.axisA, -parting.normal);
    const Vec3 way = OutermostEdge(b, parting.axisB, parting.normal) - middleA;
    const Vec3 &alongA = a.axes[parting.axisA], &alongB = b.axes[parting.axisB];
    const float cosine = Vec3Dot(alongA, alongB);
    const float nearest =
        (Vec3Dot(way, alongA) - cosine * Vec3Dot(way, alongB)) / (1 - cosine * cosine);
    const float half = a.halfSize[parting.axisA];
    return middleA + alongA * std::clamp(nearest, -half, half);
}

// Corners in the coordinates of a face: x and y along it, z the depth behind it.
struct Outline {
    std::array<Vec3, 8> corners;
    int count = 0;
};

Outline Clipped(const Outline& outline, float Vec3::*axis, float sign, float limit) {
    Outline inside;
    const auto add = [&](const Vec3& corner) {
        if (inside.count < static_cast<int>(inside.corners.size())) {
            inside.corners[inside.count++] = corner;
        }
    };
    for (int i = 0; i < outline.count; i++) {
        const Vec3 &from = outline.corners[i],
                   &to = outline.corners[i + 1 < outline.count ? i + 1 : 0];
        const float outFrom = sign * from.*axis - limit, outTo = sign * to.*axis - limit;
        if (outFrom <= 0) {
            add(from);
        }
        if (outFrom * outTo < 0) {
            add(from + (to - from) * (outFrom / (outFrom - outTo)));
        }
    }
    return inside;
}

// Cuts the other's face that looks at this face of the box to its size.
void AddFacePoints(const WorldBox& box, int axis, const Vec3& outwards, const WorldBox& other,
                   BoxOverlap& overlap) {
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    const Vec3 middle = box.centre + outwards * box.halfSize[axis];
    const auto onFace = [&](const Vec3& way) {
        return Vec3{Vec3Dot(way, box.axes[u]), Vec3Dot(way, box.axes[v]), -Vec3Dot(way, outwards)};
    };
    const std::array<Vec3, 3> axes = {onFace(other.axes[0]), onFace(other.axes[1]),
                                      onFace(other.axes[2])};
    int facing = 0;
    for (const int i : {1, 2}) {
        facing = std::abs(axes[i].z) > std::abs(axes[facing].z) ? i : facing;
    }
    const Vec3 centre = onFace(other.centre - middle) +
                        axes[facing] * std::copysign(other.halfSize[facing], axes[facing].z);
    const Vec3 x = axes[(facing + 1) % 3] * other.halfSize[(facing + 1) % 3];
    const Vec3 y = axes[(facing + 2) % 3] * other.halfSize[(facing + 2) % 3];

    Outline outline = {{centre + x + y, centre - x + y, centre - x - y, centre + x - y}, 4};
    for (const float sign : {1.0f, -1.0f}) {
        outline = Clipped(outline, &Vec3::x, sign, box.halfSize[u]);
        outline = Clipped(outline, &Vec3::y, sign, box.halfSize[v]);
    }
    for (int i = 0; i < outline.count; i++) {
        const Vec3& corner = outline.corners[i];
        if (corner.z > 0) {
            overlap.points[overlap.pointCount++] = {
                middle + box.axes[u] * corner.x + box.axes[v] * corner.y, corner.z};
        }
    }
}

[[maybe_unused]] bool HasUnitAxes(const WorldBox& box) {
    return std::ranges::all_of(box.axes, [](const Vec3& axis) { return HasUnitLength(axis); });
}

} // namespace

bool FindBoxOverlap(const WorldBox& a, const WorldBox& b, BoxOverlap* overlap) {
    assert(HasUnitAxes(a) && HasUnitAxes(b));
    Parting parting;
    if (!PartByFaces(a, b, true, parting) || !PartByFaces(b, a, false, parting) ||
        !PartByEdges(a, b, parting)) {
        return false;
    }
    if (overlap == nullptr) {
        return true;
    }
    overlap->normal = parting.normal;
    overlap->depth = parting.depth;
    overlap->pointCount = 0;
    if (parting.axisB < 0) {
        AddFacePoints(a, parting.axisA, -parting.normal, b, *overlap);
    } else if (parting.axisA < 0) {
        AddFacePoints(b, parting.axisB, parting.normal, a, *overlap);
    } else {
        overlap->points[overlap->pointCount++] = {EdgeCrossing(a, b, parting), parting.depth};
    }
    return true;
}
