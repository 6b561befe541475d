#include "engine/edit/remodelling/orienting_objects.h"

#include <optional>

#include "engine/edit/core/instances.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/remodelling/surface_edits.h"
#include "engine/math/near_angles.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/deforming/orienting.h"
#include "engine/modeller/modelling/unseen_faces.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr std::string_view orientedTip = "APPLY INVERSE ORIENTATION";
constexpr std::string_view viewTip = "APPLY MAPPING ORIENTATION";

std::optional<FittedPlane> PlaneOf(const Object3D& mesh) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    TagWorkingSet(*copy);
    return FitPlane(*copy);
}

// With what is linked to the object.
void TurnTo(Edit& edit, ObjectRef object, const Mat4& turn) {
    const ObjectPlace old = PlaceOf(ObjectOf(edit.scene, object));
    PlaceObjects(edit, {{object, {old.position, EulerDegreesNear(turn, old.rotation)}}});
}

// Nothing: there is no object, or none of which anything is seen.
std::optional<ObjectRef> FindTurned(const SceneRecord& scene) {
    const std::vector<ObjectRef> target = SingleTarget(scene);
    return target.empty() || MeshOf(scene, target.front()).vertices.empty()
               ? std::nullopt
               : std::optional(target.front());
}

} // namespace

Outcome BackToOrientationPlanar(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const std::optional<FittedPlane> plane = PlaneOf(MeshOf(edit.scene, target.front()));
    if (!plane) {
        return NothingToDo();
    }
    JournalLine(edit, "ORIENTATION PLANE");
    TurnTo(edit, target.front(), TurnTowardsY(plane->normal));
    return Done(orientedTip);
}

Outcome AddFittedPlaneObject(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D> shown = CopyOfShown(edit.scene, target.front());
    const Object3D& mesh = *shown;
    const std::optional<FittedPlane> plane = PlaneOf(mesh);
    if (!plane) {
        return NothingToDo();
    }
    JournalLine(edit, "PLANE APPROX");
    auto quad = std::make_unique<Object3D>();
    const float r = ObjectRadius(mesh);
    CreateQuadMesh(*quad, {-r, 0, -r}, {r, 0, -r}, {r, 0, r}, {-r, 0, r});
    quad->name = "PLANE";
    quad->status = 2;
    const Mat4 placement = StandingPlacement(mesh);
    const Vec3 place = Transformed(plane->centre, placement);
    quad->x = place.x;
    quad->y = place.y;
    quad->z = place.z;
    SetObjectRotationFromMatrix(
        *quad, Chained(Inverted(TurnTowardsY(plane->normal)), TurnMatrix(StandingRotation(mesh))));
    return AddNewObject(edit.scene, false, std::move(quad)) ? Done() : TooManyObjects(false);
}

Outcome StraightenToBox(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(ObjectOf(edit.scene, target.front()));
    TagWorkingSet(*copy);
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*copy, 1);
    const Vec3 &x = box->axes[0], &y = box->axes[1], z = Cross(x, y); // mirrors nothing
    const Mat4 axes = {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1}};
    TransformShape(edit, target.front(), AboutPoint(Inverted(axes), box->centre));
    return Done(orientedTip);
}

Outcome OrientGroupsInside(Edit& edit, bool fromMenu) {
    if (!fromMenu && !edit.scene.faceSelectMode) {
        return NothingToDo();
    }
    JournalLine(edit, "ORIENTATION VERTICAL" + WordIf(fromMenu, menuWord));
    return ChangeMeshes(edit, SingleTarget(edit.scene), InsideOrientationVertical,
                        "INSIDE VERTICAL ORIENTATION");
}

Outcome OrientToView(Edit& edit, const Vec3& direction) {
    const std::optional<ObjectRef> object = FindTurned(edit.scene);
    if (!object) {
        return NothingToDo();
    }
    TurnTo(edit, *object, TurnIntoView(direction));
    return Done(viewTip);
}

Outcome OrientToLeastOverlapView(Edit& edit) {
    const std::optional<ObjectRef> object = FindTurned(edit.scene);
    if (!object) {
        return NothingToDo();
    }
    struct Search {
        std::unique_ptr<Object3D> shown;
        Mat4 turn;
    };
    return Later(
        "Orientation...", Search{CopyOfShown(edit.scene, *object), {}},
        [](Search& search, JobControl& control) {
            search.turn = FindLeastOverlapTurn(*search.shown, &control);
        },
        [object = *object](Edit& then, const Search& search) {
            TurnTo(then, object, search.turn);
            return Done(viewTip);
        });
}

Outcome DeleteUnseenFromBoxSide(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const Vec3 direction =
        ThinnestDirection(ObjectOf(edit.scene, target.front()), CullSignOf(edit.scene));
    Mat4 towards;
    Mat4OrientYAlong(towards, {}, direction);
    return DeleteUnseen(edit, ViewsAround(Inverted(towards)), true, "ORIENTATION UPPER UNSEEN");
}
