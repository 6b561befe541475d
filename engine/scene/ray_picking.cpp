#include "engine/scene/ray_picking.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/animation/posed_vertices.h"
#include "engine/mesh/face_probe.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/posed_balls.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

namespace {

// A sleeping object stays asleep if it knows its radius.
float RadiusOf(SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = MeshOf(std::as_const(scene), object);
    return mesh.radius >= 0 && !mesh.changed ? mesh.radius : ObjectRadius(MeshOf(scene, object));
}

// What an eye looks along.
struct Sight {
    Vec3 place;    // near the eye: at map coordinates floats are half a unit apart
    Vec3 eye, end; // counted from there
};

// The plain light moves the vertices of added objects themselves between their keys.
bool IsPosedByDraws(const SceneRecord& scene, ObjectRef object) {
    return HasPoses(scene, object) && (!object.added || scene.superRender);
}

Object3D CopyFaces(const Object3D& mesh) {
    Object3D copy;
    copy.vertices = mesh.vertices;
    copy.faces = mesh.faces;
    return copy;
}

// The two keys between which the added object is drawn.
std::vector<VertexKey> ShownKeys(const SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = MeshOf(scene, object);
    const AddedObjectState& state = scene.addedStates[object.index];
    const int last = KeyCount(mesh) - 1;
    return {mesh.keys[std::clamp(state.morphKey1, 0, last)],
            mesh.keys[std::clamp(state.morphKey2, 0, last)]};
}

// A copy of a mesh that bones or vertex keys bend, with its calculated vertices as the pose carries
// them. They are counted from the sight's place, as the placement is.
Object3D PosedCopy(const SceneRecord& scene, ObjectRef object, const Mat4& placement,
                   const Sight& sight) {
    Object3D posed = CopyFaces(MeshOf(scene, object));
    if (const Skeleton* skeleton = BendingSkeleton(scene, object)) {
        Mat4 toSight;
        Mat4TranslateVec(toSight, -sight.place);
        const bool isInWorld = skeleton->poseCursor >= 0; // bodies carry the bones
        std::vector<Mat4> matrices = skeleton->boneMatrices;
        for (Mat4& matrix : matrices) {
            Mat4PostMultiply(matrix, isInWorld ? toSight : placement);
        }
        ApplyBoneMatrices(posed, matrices);
        return posed;
    }
    posed.keys = ShownKeys(scene, object);
    CalculateMorphedVertices(posed, 0, 1, scene.addedStates[object.index].morphBlend, placement);
    ComputeFaceCalcNormals(posed);
    return posed;
}

std::optional<PickedFace> PickPosedFace(SceneRecord& scene, ObjectRef object, const Mat4& placement,
                                        const Sight& sight) {
    const PosedBall ball = StandingBall(scene, object);
    if (!LineHitsSphere(sight.eye, sight.end, ball.centre - sight.place, ball.radius)) {
        return std::nullopt;
    }
    (void)MeshOf(scene, object); // wakes it
    const Object3D posed = PosedCopy(scene, object, placement, sight);
    const float side = IsStoredInsideOut(scene, object) ? -1 : 1;
    Vec3 direction = sight.end - sight.eye;
    Vec3Normalize(direction);
    std::vector<FaceMeeting> meetings =
        FindAllFaces(posed, MakeFaceProbe(sight.eye, sight.end), FacePositions::Calculated);
    std::erase_if(meetings, [&](const FaceMeeting& meeting) {
        return !(side * Vec3Dot(direction, posed.faces[meeting.face].calcNormal) < 0);
    });
    if (meetings.empty()) {
        return std::nullopt;
    }
    const FaceMeeting nearest = std::ranges::min(meetings, {}, &FaceMeeting::distance);
    return PickedFace{object, nearest.face, sight.eye + direction * nearest.distance};
}

// The sight is taken into the object's own space, where its tree of faces lasts while it moves. The
// point, too, is counted from the sight's place.
std::optional<PickedFace> PickObjectFace(SceneRecord& scene, ObjectRef object, const Sight& sight) {
    Mat4 placement = StandingPlacement(ObjectOf(std::as_const(scene), object));
    placement[12] -= sight.place.x;
    placement[13] -= sight.place.y;
    placement[14] -= sight.place.z;
    if (IsPosedByDraws(scene, object)) {
        return PickPosedFace(scene, object, placement, sight);
    }
    Mat4 inverse;
    Mat4Inverse(inverse, placement);
    const Vec3 from = Transformed(sight.eye, inverse), to = Transformed(sight.end, inverse);
    if (!LineHitsSphere(from, to, {}, RadiusOf(scene, object))) {
        return std::nullopt;
    }
    const Object3D& mesh = MeshOf(scene, object);
    const float side = IsStoredInsideOut(scene, object) ? -1 : 1;
    Vec3 direction = to - from;
    Vec3Normalize(direction);
    std::vector<FaceMeeting> meetings = FindFacesOnSegment(mesh, from, to);
    std::erase_if(meetings, [&](const FaceMeeting& meeting) {
        return !(side * Vec3Dot(direction, mesh.faces[meeting.face].normal) < 0);
    });
    if (meetings.empty()) {
        return std::nullopt;
    }
    const FaceMeeting nearest = std::ranges::min(meetings, {}, &FaceMeeting::distance);
    return PickedFace{object, nearest.face,
                      Transformed(from + direction * nearest.distance, placement)};
}

// Of a point in the eye's space.
Vec2 PixelOfSeenPoint(const RenderDevice& device, const Vec3& seen) {
    const Mat4& projection = device.projectionMatrix;
    const float w =
        seen.x * projection[3] + seen.y * projection[7] + seen.z * projection[11] + projection[15];
    const Vec3 pixel = Transformed(Transformed(seen, projection) * (1 / w), device.viewportMatrix);
    return {pixel.x, pixel.y};
}

} // namespace

std::optional<PickedFace> PickAlongRay(SceneRecord& scene, const Vec3& direction) {
    constexpr float rayLengths = 1000, farthest = 50000;
    const Vec3 eye = scene.device != nullptr
                         ? OffsetOfEye(*scene.device, scene.viewMatrix, scene.camera)
                         : Vec3();
    const Sight sight = {scene.camera, eye, eye + direction * rayLengths};
    std::optional<PickedFace> nearest;
    float best = farthest;
    for (const bool added : {false, true}) {
        const int count = added ? AddedObjectCount(scene) : WorldObjectCount(scene);
        for (int i = 0; i < count; i++) {
            const std::optional<PickedFace> hit = PickObjectFace(scene, {added, i}, sight);
            if (hit && Vec3Length(hit->point - eye) < best) {
                best = Vec3Length(hit->point - eye);
                nearest = hit;
            }
        }
    }
    if (nearest) {
        nearest->point = scene.camera + nearest->point;
    }
    return nearest;
}

bool LineHitsClone(SceneRecord& scene, const Vec3& a, const Vec3& b, const Clone& clone) {
    const ObjectRef source = {ShowsAddedObject(clone.kind), clone.source};
    const float scale =
        std::max({std::abs(clone.scale.x), std::abs(clone.scale.y), std::abs(clone.scale.z)});
    return ObjectExists(scene, source) &&
           LineHitsSphere(a, b, PlaceOf(clone).position, RadiusOf(scene, source) * scale);
}

int PickClone(SceneRecord& scene, const Vec3& a, const Vec3& b, const Vec3& eye,
              float farthestSquared) {
    int nearest = -1;
    for (int i = 0; i < std::ssize(scene.clones); i++) {
        const float squared = Vec3LengthSquared(PlaceOf(scene.clones[i]).position - eye);
        if (squared < farthestSquared && LineHitsClone(scene, a, b, scene.clones[i])) {
            farthestSquared = squared;
            nearest = i;
        }
    }
    return nearest;
}

bool IsInScreenRectangle(const RenderDevice& device, const SceneRecord& scene, int added,
                         Vec2 pixel) {
    const ObjectRef object = {true, added};
    const Mat4 toEye = PlaceInView(device, StandingPlacement(ObjectOf(scene, object)));
    Object3D posed;
    const bool isPosed = IsPosedByDraws(scene, object);
    if (isPosed) {
        posed = CopyFaces(MeshOf(scene, object));
        posed.keys = ShownKeys(scene, object);
        MorphVertexPositions(posed, 0, 1, scene.addedStates[added].morphBlend);
    }
    const Object3D& mesh = isPosed ? posed : MeshOf(scene, object);
    Vec2 least = {INFINITY, INFINITY}, most = {-INFINITY, -INFINITY};
    const auto take = [&](const Vec3& seen) {
        const Vec2 shown = PixelOfSeenPoint(device, seen);
        least = {std::min(least.x, shown.x), std::min(least.y, shown.y)};
        most = {std::max(most.x, shown.x), std::max(most.y, shown.y)};
    };
    // What lies behind the eye would be mirrored onto the screen: edges end at the near plane.
    const float nearPlane = device.nearPlane;
    for (const ObjectFace& face : mesh.faces) {
        std::array<Vec3, 3> corners = FaceCorners(mesh, face);
        for (Vec3& corner : corners) {
            corner = Transformed(corner, toEye);
        }
        for (int i = 0; i < 3; i++) {
            const Vec3 &start = corners[i], &end = corners[(i + 1) % 3];
            if (start.z >= nearPlane) {
                take(start);
            }
            if ((start.z < nearPlane) != (end.z < nearPlane)) {
                take(start + (end - start) * ((nearPlane - start.z) / (end.z - start.z)));
            }
        }
    }
    return pixel.x > least.x && pixel.x < most.x && pixel.y > least.y && pixel.y < most.y;
}
