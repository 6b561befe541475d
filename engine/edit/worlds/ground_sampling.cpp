#include "engine/edit/worlds/ground_sampling.h"

#include <algorithm>

#include "engine/edit/core/posed_copies.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/near_copies.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"
#include "platform/basics/joined_text.h"

namespace {

// A share of the workbench.
struct LastGround {
    ObjectId id = 0;
};

float AreaOf(const Object3D& ground, const ObjectFace& face) {
    const auto [a, b, c] = FaceCalcCorners(ground, face);
    return Vec3Length(Cross(b - a, c - a)) / 2;
}

} // namespace

std::optional<ObjectRef> FindGround(Edit& edit) {
    const SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> ground =
        scene.editTargetAdded ? FindObjectById(scene, edit.bench.shares.Get<LastGround>().id)
                              : ObjectRef{false, scene.selectedObjectIndex[0]};
    return ground && !ground->added && ObjectExists(scene, *ground) ? ground : std::nullopt;
}

Ground CurrentGround(Edit& edit) {
    const std::optional<ObjectRef> object = FindGround(edit);
    if (!object || ObjectOf(edit.scene, *object).faces.empty()) {
        return {};
    }
    edit.bench.shares.Get<LastGround>().id = StateOf(edit.scene, *object).id;
    return GroundOf(edit.scene, *object);
}

Ground GroundOf(SceneRecord& scene, ObjectRef object) {
    const Vec3 point = PointNear(ObjectOf(scene, object));
    return {CopyAsSeenFrom(scene, object, point), point};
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

std::vector<ObjectBounds> BoxesOfAddedObjects(SceneRecord& scene, const Vec3& point) {
    std::vector<ObjectBounds> boxes;
    for (const ObjectRef object : AllObjects(scene, true)) {
        const std::string& name = ObjectOf(scene, object).name;
        if (!name.starts_with("NAV") && !name.starts_with("TAG")) {
            boxes.push_back(BoundsInWorld(scene, object, point));
        }
    }
    return boxes;
}

bool IsCovered(const std::vector<ObjectBounds>& boxes, const Vec3& point) {
    return std::ranges::any_of(boxes, [&](const ObjectBounds& box) {
        return box.min.x < point.x && point.x < box.max.x && box.min.z < point.z &&
               point.z < box.max.z;
    });
}

void SkipTableRandom(RandomCursor& cursor, int count) {
    cursor.position = static_cast<uint16_t>(cursor.position + std::max(count, 0));
}

Outcome TooMuchToGenerate(std::string_view things, int limit) {
    return Refused(Joined("This would make more than ", limit, " ", things,
                          ". Choose a lower density or a smaller ground."));
}
