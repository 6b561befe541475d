#include "engine/edit/worlds/ground_sampling.h"

#include <algorithm>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"

namespace {

float AreaOf(const Object3D& ground, const ObjectFace& face) {
    const auto [a, b, c] = FaceCalcCorners(ground, face);
    return Vec3Length(Cross(b - a, c - a)) / 2;
}

} // namespace

Object3D* CurrentGround(SceneRecord& scene) {
    const int index = scene.selectedObjectIndex[0];
    if (index < 0 || index >= WorldObjectCount(scene) ||
        ObjectOf(scene, {false, index}).faces.empty()) {
        return nullptr;
    }
    Object3D& ground = ObjectOf(scene, {false, index});
    TransformObjectVertices(ground);
    return &ground;
}

GroundPoint PointOnFace(const Object3D& ground, const ObjectFace& face, int first, int second) {
    const float s = static_cast<float>(first % 10000) * 0.0001f;
    const float t = static_cast<float>(second % 10000) * 0.0001f * (1 - s);
    const ObjectVertex& a = ground.vertices[face.n0];
    const ObjectVertex& b = ground.vertices[face.n1];
    const ObjectVertex& c = ground.vertices[face.n2];
    GroundPoint point = {
        a.calcPosition + (b.calcPosition - a.calcPosition) * s +
            (c.calcPosition - a.calcPosition) * t,
        a.calcNormal + (b.calcNormal - a.calcNormal) * s + (c.calcNormal - a.calcNormal) * t};
    Vec3Normalize(point.normal);
    return point;
}

std::optional<std::vector<int>> CountPerFace(const Object3D& ground, float perArea, int limit) {
    double expected = 0;
    for (const ObjectFace& face : ground.faces) {
        expected += AreaOf(ground, face) * perArea;
    }
    if (!(expected <= limit)) {
        return std::nullopt;
    }
    std::vector<int> counts;
    counts.reserve(ground.faces.size());
    float due = 0;
    for (const ObjectFace& face : ground.faces) {
        due += AreaOf(ground, face) * perArea;
        int count = 0;
        while (due > 1) {
            due -= 1;
            count++;
        }
        counts.push_back(count);
    }
    return counts;
}

std::vector<Footprint> FootprintsOfAddedObjects(SceneRecord& scene) {
    constexpr float far = 10'000'000;
    std::vector<Footprint> footprints;
    for (const ObjectRef object : AllObjects(scene, true)) {
        const Object3D& mesh = ObjectOf(scene, object);
        if (mesh.name.starts_with("NAV") || mesh.name.starts_with("TAG")) {
            continue;
        }
        const Object3D& shown =
            mesh.impostorIndex >= 0 ? ObjectOf(scene, {true, mesh.impostorIndex}) : mesh;
        const Mat4 placement = StandingPlacement(mesh);
        Footprint footprint = {far, -far, far, -far};
        for (const ObjectVertex& vertex : shown.vertices) {
            const Vec3 place = Transformed(Position(vertex), placement);
            footprint = {std::min(footprint.minX, place.x), std::max(footprint.maxX, place.x),
                         std::min(footprint.minZ, place.z), std::max(footprint.maxZ, place.z)};
        }
        footprints.push_back(footprint);
    }
    return footprints;
}

bool IsCovered(const std::vector<Footprint>& footprints, const Vec3& point) {
    return std::ranges::any_of(footprints, [&](const Footprint& footprint) {
        return footprint.minX < point.x && point.x < footprint.maxX && footprint.minZ < point.z &&
               point.z < footprint.maxZ;
    });
}

void SkipTableRandom(RandomCursor& cursor, int count) {
    cursor.position = static_cast<uint16_t>(cursor.position + std::max(count, 0));
}

Outcome TooMuchToGenerate(std::string_view things, int limit) {
    return Refused(Joined("This would make more than ", limit, " ", things,
                          ". Choose a lower density or a smaller ground."));
}
