#include "editor/viewport/picking.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "editor/viewport/view_space.h"
#include "engine/image/slot_pictures.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/face_probe.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr float anyDistance = std::numeric_limits<float>::infinity();

// ---- One object

// An object as it stands in the way of rays.
struct PickTarget {
    const Object3D* mesh = nullptr;
    Mat4 placement;
    bool isPosed = false; // its calculated vertices hold, not the stored ones in their placement
    float side = 1;       // -1: faces are seen from behind; 0: from both sides
    std::unique_ptr<Object3D> posedCopy; // what `mesh` points to, if it is posed
};

struct FaceHit {
    int face = -1;
    Vec3 point, normal;
    float distance = 0; // from the eye
};

// All faces that are met, in the order of their numbers.
std::vector<FaceHit> FindFaceHits(const PickTarget& target, const PickRay& ray) {
    // Moving the ray into the object's space is less work than moving the object, and leaves it the
    // tree that it has of its faces.
    const Object3D& mesh = *target.mesh;
    Mat4 toObject, turn;
    if (!target.isPosed) {
        Mat4Inverse(toObject, target.placement);
        Mat4RotationPart(target.placement, turn);
    }
    const Vec3 from = Transformed(ray.eye, toObject);
    const Vec3 to = Transformed(ray.end, toObject);
    const std::vector<FaceMeeting> meetings =
        target.isPosed ? FindAllFaces(mesh, MakeFaceProbe(from, to), FacePositions::Calculated)
                       : FindFacesOnSegment(mesh, from, to);

    const Vec3 way = ray.end - ray.eye;
    const float wayLength = Vec3Length(way), lengthInObject = Vec3Length(to - from);
    std::vector<FaceHit> hits;
    for (const FaceMeeting& meeting : meetings) {
        const ObjectFace& face = mesh.faces[meeting.face];
        const Vec3 normal = target.isPosed ? face.calcNormal : Transformed(face.normal, turn);
        if (target.side == 0 || Vec3Dot(normal, way) * target.side < 0) {
            const float fraction = meeting.distance / lengthInObject;
            hits.push_back({.face = meeting.face,
                            .point = ray.eye + way * fraction,
                            .normal = normal,
                            .distance = wayLength * fraction});
        }
    }
    return hits;
}

void KeepNearest(std::vector<FaceHit>& hits) {
    const auto nearest = std::ranges::min_element(hits, {}, &FaceHit::distance);
    if (nearest != hits.end()) {
        hits = {*nearest};
    }
}

float DistanceToRay(const PickRay& ray, const Vec3& point) {
    const Vec3 way = ray.end - ray.eye;
    const float along = Vec3Dot(way, point - ray.eye) / Vec3LengthSquared(way);
    return Vec3Length(point - (ray.eye + way * along));
}

float RadiusOf(Object3D& object) {
    if (object.radius >= 0) {
        return object.radius;
    }
    EnsureObjectLoaded(object);
    return ObjectRadius(object);
}

// isPosed: with calculated vertices, whatever the object is.
PickTarget TargetOf(SceneRecord& scene, int object, bool isAdded, bool isPosed = false) {
    const int source = isAdded ? SourceOfInstance(scene, object) : -1;
    Object3D& own = *(isAdded ? scene.addedObjects : scene.worldObjects)[object];
    Object3D& mesh = source >= 0 ? *scene.addedObjects[source] : own;
    EnsureObjectLoaded(mesh);
    const Skeleton* const skeleton = BendingSkeleton(scene, {isAdded, object});
    const bool isSeenFromBehind = IsStoredInsideOut(scene, {isAdded, object});
    PickTarget target = {.mesh = &mesh,
                         .placement = StandingPlacement(own),
                         .isPosed = isPosed || skeleton != nullptr,
                         .side = isSeenFromBehind ? -1.0f : 1.0f};
    if (!target.isPosed) {
        return target;
    }
    target.posedCopy = std::make_unique<Object3D>();
    Object3D& posed = *target.posedCopy;
    CopyObjectHeader(posed, mesh);
    posed.envMapped = mesh.envMapped;
    posed.vertices = mesh.vertices;
    posed.faces = mesh.faces;
    if (skeleton != nullptr) {
        Skeleton bones = *skeleton;
        ApplySkeletonPoseToObject(posed, bones);
    } else {
        TransformObjectByMatrices(posed, target.placement, target.placement);
    }
    target.mesh = &posed;
    return target;
}

Vec2 MapAtHit(const PickTarget& target, const FaceHit& hit) {
    const Object3D& mesh = *target.mesh;
    const ObjectFace& face = mesh.faces[hit.face];
    std::array<Vec3, 3> corners;
    for (int corner = 0; corner < 3; corner++) {
        const ObjectVertex& vertex = mesh.vertices[Corner(face, corner)];
        corners[corner] =
            target.isPosed ? vertex.calcPosition : Transformed(Position(vertex), target.placement);
    }
    return FaceMapAtPoint(mesh, face, corners, hit.point);
}

// The hit lists stay with the caller.
Picked MakePicked(const PickTarget& target, int object, bool isAdded, const FaceHit& hit,
                  const Vec3& place) {
    constexpr float flattestWall = 0.1f; // y of its normal
    const ObjectFace& face = target.mesh->faces[hit.face];
    const bool isWall = std::abs(hit.normal.y) < flattestWall;
    Picked picked = {.object = object,
                     .pickedTableAdded = isAdded,
                     .pickedFaceIndex = hit.face,
                     .grabPoint = hit.point,
                     .grabOffset = hit.point - place,
                     .pickedMap = MapAtHit(target, hit),
                     .pickedTexture = face.nt,
                     .pickedTexture2 = target.mesh->envMapped ? face.nt2 : -1,
                     .pickedFaceTexture2 = face.nt2};
    if (isWall == (isAdded || target.mesh->status == roomStatus)) {
        picked.pickedPoint = hit.point;
    }
    return picked;
}

// ---- Tools on a single object

struct FaceRules {
    float reach = anyDistance;
    std::optional<int> exceptTexture;
    const SceneTextures* opaqueIn = nullptr; // textures whose transparent pixels don't count; the
                                             // object is posed
};

bool IsOpaqueAt(const SceneTextures& textures, const Object3D& posed, const FaceHit& hit) {
    constexpr int lowestAlpha = 17;
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(textures, posed.faces[hit.face].nt);
    return picture->pixels.empty() ||
           TexelAt(*picture, FaceMapAtPoint(posed, hit.face, hit.point))[3] >= lowestAlpha;
}

Picked PickTargetFaces(const PickTarget& target, int object, bool isAdded, const PickRay& ray,
                       const FaceRules& rules, const Vec3& place) {
    std::vector<FaceHit> hits = FindFaceHits(target, ray);
    std::vector<PickHit> list;
    for (const FaceHit& hit : hits) {
        list.push_back({hit.point, ray.eye});
    }
    std::erase_if(hits, [&](const FaceHit& hit) {
        return !(hit.distance < rules.reach) ||
               target.mesh->faces[hit.face].nt == rules.exceptTexture ||
               (rules.opaqueIn != nullptr && !IsOpaqueAt(*rules.opaqueIn, *target.mesh, hit));
    });
    KeepNearest(hits);
    Picked picked;
    if (!hits.empty()) {
        picked = MakePicked(target, object, isAdded, hits[0], place);
        picked.pickedPoint = hits[0].point; // any face is right for them
    }
    picked.pickHitList = std::move(list);
    return picked;
}

bool IsObject(const SceneRecord& scene, int object, bool isAdded) {
    return isAdded ? IsAddedObject(scene, object) : IsWorldObject(scene, object);
}

Picked PickFaces(SceneRecord& scene, int object, bool isAdded, const PickRay& ray,
                 const FaceRules& rules) {
    if (!IsObject(scene, object, isAdded)) {
        return {};
    }
    const Object3D& mesh = *(isAdded ? scene.addedObjects : scene.worldObjects)[object];
    return PickTargetFaces(TargetOf(scene, object, isAdded, rules.opaqueIn != nullptr), object,
                           isAdded, ray, rules, StandingPosition(mesh));
}

Picked PickCurrentFaces(SceneRecord& scene, const PickRay& ray, const FaceRules& rules) {
    return PickFaces(scene, scene.selectedObjectIndex[0], scene.editTargetAdded, ray, rules);
}

// ---- All objects

// By its kind and its group.
bool IsShown(const SceneRecord& scene, const PickFilter& filter, ObjectRef object) {
    const Object3D& mesh = ObjectOf(scene, object);
    if (object.added) {
        return IsShownInGroup(scene, mesh) &&
               !(filter.hideAddedInstances && SourceOfInstance(scene, object.index) >= 0);
    }
    return (mesh.status == exteriorStatus ? filter.drawPlainObjects : filter.drawEmptyObjects) &&
           (IsMetaball(mesh) || IsShownInGroup(scene, mesh));
}

bool IsLeftOut(const PickFilter& filter, ObjectRef object) {
    return filter.isLeftOut && filter.isLeftOut(object);
}

enum class PickRule { Selection, Hover, Placing };

struct ScenePick {
    SceneRecord& scene;
    const PickRay& ray;
    PickRule rule;
    Picked best;
    float bestDistance = anyDistance;
    std::vector<PickHit> hits;
};

void TryObject(ScenePick& pick, const PickFilter& filter, int object, bool isAdded) {
    constexpr int tooManyToHover = 524288;
    const Object3D& mesh = *(isAdded ? pick.scene.addedObjects : pick.scene.worldObjects)[object];
    if ((pick.rule == PickRule::Hover && FaceCount(mesh) >= tooManyToHover) ||
        IsLeftOut(filter, {isAdded, object})) {
        return;
    }
    const PickTarget target = TargetOf(pick.scene, object, isAdded);
    std::vector<FaceHit> hits = FindFaceHits(target, pick.ray);
    if (hits.empty()) {
        return;
    }
    KeepNearest(hits);
    const FaceHit& hit = hits[0];
    pick.hits.push_back({hit.point, pick.ray.eye});
    if (!(hit.distance < pick.bestDistance)) {
        return;
    }
    pick.bestDistance = hit.distance;
    pick.best = MakePicked(target, object, isAdded, hit, StandingPosition(mesh));
    if (pick.rule == PickRule::Placing) {
        pick.best.pickedPoint = hit.point;
    }
}

void TryWorldObjects(ScenePick& pick, const PickFilter& filter) {
    const SceneRecord& scene = pick.scene;
    const bool isSelection = pick.rule == PickRule::Selection;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        Object3D& mesh = *scene.worldObjects[i];
        if (!IsShown(scene, filter, {false, i})) {
            continue;
        }
        const Vec3 place = StandingPosition(mesh);
        const float distance = DistanceToRay(pick.ray, place);
        const float radius = RadiusOf(mesh);
        if (mesh.faces.empty() && !mesh.swapped) {
            if (isSelection && distance <= radius / 2 && !IsLeftOut(filter, {false, i})) {
                pick.best = {.object = i, .grabPoint = place};
                pick.bestDistance = Vec3Length(place - pick.ray.eye);
            }
            continue;
        }
        // Bones may move vertices farther away.
        const bool hasBones = scene.worldSkeletons[i] != nullptr;
        if (distance < (hasBones ? 3 * radius : radius)) {
            TryObject(pick, filter, i, false);
        }
    }
}

void TryAddedObjects(ScenePick& pick, const PickFilter& filter) {
    const SceneRecord& scene = pick.scene;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        Object3D& mesh = *scene.addedObjects[i];
        const int source = SourceOfInstance(scene, i);
        if (!IsShown(scene, filter, {true, i})) {
            continue;
        }
        const float radius = RadiusOf(source >= 0 ? *scene.addedObjects[source] : mesh);
        if (DistanceToRay(pick.ray, StandingPosition(mesh)) < radius) {
            TryObject(pick, filter, i, true);
        }
    }
}

Picked PickScene(SceneRecord& scene, const PickRay& ray, const PickFilter& filter, PickRule rule,
                 bool withAdded) {
    ScenePick pick = {.scene = scene, .ray = ray, .rule = rule};
    if (!filter.multiSelectionMode || !scene.editTargetAdded) {
        TryWorldObjects(pick, filter);
    }
    if (withAdded && (!filter.multiSelectionMode || scene.editTargetAdded)) {
        TryAddedObjects(pick, filter);
    }
    pick.best.pickHitList = std::move(pick.hits);
    return std::move(pick.best);
}

} // namespace

Picked PickPointUnderCursor(SceneRecord& scene, const PickRay& ray) {
    return PickCurrentFaces(scene, ray, {});
}

Picked PickPointUnderCursorExceptTexture(SceneRecord& scene, const PickRay& ray, int texture) {
    return PickCurrentFaces(scene, ray, {.exceptTexture = texture});
}

Picked PickObjectUnderCursor(SceneRecord& scene, const PickRay& ray, const PickFilter& filter) {
    const bool isAdded = scene.editTargetAdded;
    const auto& objects = isAdded ? scene.addedObjects : scene.worldObjects;
    Picked nearest;
    float reach = anyDistance;
    for (int i = 0; i < static_cast<int>(objects.size()); i++) {
        if (!IsShown(scene, filter, {isAdded, i})) {
            continue;
        }
        const int source = isAdded ? SourceOfInstance(scene, i) : -1;
        Object3D& mesh = *objects[source >= 0 ? source : i];
        const bool hasBones = !isAdded && scene.worldSkeletons[i] != nullptr;
        // Edited objects may have outgrown the radius that is stored, sleeping ones haven't.
        const float radius = mesh.swapped ? RadiusOf(mesh) : ObjectRadius(mesh);
        const bool isNear = hasBones || DistanceToRay(ray, StandingPosition(*objects[i])) < radius;
        if (!isNear || IsLeftOut(filter, {isAdded, i})) {
            continue;
        }
        Picked picked = PickFaces(scene, i, isAdded, ray, {.reach = reach});
        if (picked.object >= 0) {
            reach = Vec3Length(picked.grabPoint - ray.eye);
            nearest = std::move(picked);
        }
    }
    return nearest;
}

Picked PickGivenObjectUnderCursor(int number, Object3D& object, const PickRay& ray, float side) {
    EnsureObjectLoaded(object);
    return PickTargetFaces({.mesh = &object, .placement = StandingPlacement(object), .side = side},
                           number, false, ray, {}, StandingPosition(object));
}

Picked PickObjectFaceUnderCursor(const SceneRecord& scene, Object3D& object, const PickRay& ray,
                                 float side) {
    return PickGivenObjectUnderCursor(scene.selectedObjectIndex[0], object, ray, side);
}

Picked PickCurrentObjectHits(SceneRecord& scene, const PickRay& ray) {
    return PickCurrentFaces(scene, ray, {});
}

Picked PickCurrentObjectOpaqueHits(SceneRecord& scene, const PickRay& ray) {
    return PickCurrentFaces(scene, ray, {.opaqueIn = &scene});
}

Picked PickAddedObjectHits(SceneRecord& scene, const PickRay& ray) {
    return PickFaces(scene, scene.selectedObjectIndex[0], true, ray, {});
}

Picked PickWorldObjectHits(SceneRecord& scene, const PickRay& ray) {
    return PickFaces(scene, scene.selectedObjectIndex[0], false, ray, {});
}

Picked ToggleAddedUnderCursor(SceneRecord& scene, const PickRay& ray, const PickFilter& filter,
                              bool switchTarget, std::vector<std::string>& journal) {
    Picked picked = PickScene(scene, ray, filter, PickRule::Selection, !filter.pasteMode);
    if (switchTarget && picked.object >= 0 && picked.pickedTableAdded != scene.editTargetAdded) {
        scene.editTargetAdded = picked.pickedTableAdded;
        journal.push_back("TOGGLE ADDED");
    }
    return picked;
}

Picked PickHoveredObject(SceneRecord& scene, const PickRay& ray, const PickFilter& filter) {
    return PickScene(scene, ray, filter, PickRule::Hover, !filter.pasteMode);
}

Picked PickObjectForPlacing(SceneRecord& scene, const PickRay& ray, const PickFilter& filter) {
    return PickScene(scene, ray, filter, PickRule::Placing, true);
}

Picked PickWorldObjectForPlacing(SceneRecord& scene, const PickRay& ray, const PickFilter& filter) {
    return PickScene(scene, ray, filter, PickRule::Placing, false);
}

Picked PickVegetalUnderCursor(const SceneRecord& scene, const PickRay& ray) {
    Picked nearest;
    std::vector<PickHit> list;
    float nearestDistance = anyDistance;
    for (int i = 0; i < static_cast<int>(scene.vegetals.size()); i++) {
        const VegetationObject* const plant = scene.vegetals[i].displayed.get();
        if (plant == nullptr) {
            continue;
        }
        PickTarget target;
        Mat4TranslateVec(target.placement, plant->position);
        for (const std::shared_ptr<Object3D>& level : plant->levelMeshes) {
            if (level == nullptr || !(DistanceToRay(ray, plant->position) < ObjectRadius(*level))) {
                continue;
            }
            target.mesh = level.get();
            const std::vector<FaceHit> hits = FindFaceHits(target, ray);
            if (hits.empty()) {
                continue;
            }
            list.push_back({hits[0].point, ray.eye});
            if (hits[0].distance < nearestDistance) {
                nearestDistance = hits[0].distance;
                nearest = MakePicked(target, i, true, hits[0], plant->position);
            }
            break; // the first face of a plant counts
        }
    }
    nearest.pickHitList = std::move(list);
    return nearest;
}

DrawnCopy CopyAsDrawn(SceneRecord& scene, ObjectRef object) {
    constexpr bool isPosed = true;
    PickTarget target = TargetOf(scene, object.index, object.added, isPosed);
    return {std::move(target.posedCopy), target.side};
}

float FarthestHitAlongLine(const Vec3& point, Object3D& object, const Vec3& translation,
                           const Vec3& direction, const Vec3& rotationDegrees, const Vec3& scale) {
    constexpr float reach = 100;
    EnsureObjectLoaded(object);
    PickTarget target = {.mesh = &object, .side = 0};
    Mat4ScaleVec(target.placement, scale);
    Mat4RotateEulerDegreesVec(target.placement, rotationDegrees);
    Mat4TranslateVec(target.placement, translation);
    float farthest = 0;
    for (const FaceHit& hit :
         FindFaceHits(target, {point - direction * reach, point + direction * reach})) {
        farthest = std::max(farthest, hit.distance);
    }
    return farthest;
}

std::optional<RayHit> SegmentHitsFaceSided(const Object3D& object, float side, const Vec3& from,
                                           const Vec3& to, const ObjectFace& face) {
    const bool isFromFront = Vec3Dot(face.calcNormal, to - from) < 0;
    return isFromFront == (side > 0) ? RayHitsFace(object, from, to, face) : std::nullopt;
}
