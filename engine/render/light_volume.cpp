#include "engine/render/light_volume.h"

#include <algorithm>

namespace {

// Of the way from the light to the face: where things stand that can throw something onto it.
constexpr float nearestPart = 0.001f;
constexpr float farthestPart = 1 / 0.9f;

// The part of the polygon before the plane.
void CutByPlane(std::vector<CasterVertex>& polygon, const Vec4& plane,
                std::vector<CasterVertex>& kept) {
    kept.clear();
    bool isInside = false; // by more than rounding
    for (size_t i = 0; i < polygon.size(); i++) {
        const CasterVertex& a = polygon[i];
        const CasterVertex& b = polygon[(i + 1) % polygon.size()];
        const float distanceA = PlaneDistance(plane, a.position);
        const float distanceB = PlaneDistance(plane, b.position);
        isInside |= distanceA > TINY_EPSILON * Vec3Length(a.position);
        if (distanceA >= 0) {
            kept.push_back(a);
        }
        if ((distanceA > 0 && distanceB < 0) || (distanceA < 0 && distanceB > 0)) {
            const float along = distanceA / (distanceA - distanceB);
            kept.push_back(
                {a.position + (b.position - a.position) * along, a.map + (b.map - a.map) * along});
        }
    }
    polygon.swap(kept);
    if (!isInside) {
        polygon.clear();
    }
}

} // namespace

std::optional<LightVolume> MakeLightVolume(const std::array<Vec3, 3>& corners, const Vec3& normal) {
    LightVolume volume;
    volume.normal = normal;
    volume.distance = -Vec3Dot(normal, corners[0]);
    if (!(volume.distance > TINY_EPSILON * Vec3Length(corners[0]))) {
        return std::nullopt;
    }
    for (int edge = 0; edge < 3; edge++) {
        Vec3 side = Cross(corners[edge], corners[(edge + 1) % 3]);
        Vec3Normalize(side);
        const float height = Vec3Dot(side, corners[(edge + 2) % 3]);
        if (height == 0) {
            return std::nullopt;
        }
        side = height < 0 ? -side : side;
        volume.planes[edge] = {side.x, side.y, side.z, 0};
    }
    volume.planes[3] = {normal.x, normal.y, normal.z, volume.distance * farthestPart};
    volume.planes[4] = {-normal.x, -normal.y, -normal.z, -volume.distance * nearestPart};
    return volume;
}

bool IsBeforeFace(const LightVolume& volume, const Vec3& point) {
    return PlaneDistance(volume.planes[3], point) > 0 && PlaneDistance(volume.planes[4], point) > 0;
}

bool MayReachBall(const LightVolume& volume, const Vec3& centre, float radius) {
    return std::ranges::all_of(
        volume.planes, [&](const Vec4& plane) { return PlaneDistance(plane, centre) > -radius; });
}

void CutToVolume(std::vector<CasterVertex>& polygon, const LightVolume& volume,
                 std::vector<CasterVertex>& scratch) {
    for (const Vec4& plane : volume.planes) {
        CutByPlane(polygon, plane, scratch);
    }
}

Vec3 ProjectOntoFace(const LightVolume& volume, const Vec3& point) {
    return point * (volume.distance / -Vec3Dot(volume.normal, point));
}
