#include "engine/edit/remodelling/separating.h"

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/objects/naming.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_belongings.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

struct Parts {
    ObjectRef object;
    std::unique_ptr<Object3D> selected, rest; // null: they would have no faces
};

std::optional<Parts> SplitCurrentObject(const SceneRecord& scene) {
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    if (objects.empty() || !HasSelectedFaces(ObjectOf(scene, objects.front()))) {
        return std::nullopt;
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(ObjectOf(scene, objects.front()));
    for (ObjectFace& face : copy->faces) {
        face.tag = face.mark != 0 ? 1 : 0;
    }
    Parts parts = {objects.front(), ExtractTaggedFaces(*copy, 1), ExtractTaggedFaces(*copy, 0)};
    for (const std::unique_ptr<Object3D>& part : {std::ref(parts.selected), std::ref(parts.rest)}) {
        if (part != nullptr) {
            CopyObjectHeader(*part, ObjectOf(scene, parts.object));
            ClearMeshSelection(*part);
        }
    }
    return parts;
}

void KeepRest(SceneRecord& scene, Parts& parts) {
    ReplaceMesh(scene, parts.object, std::move(parts.rest), ShapeIs::Other);
    CheckPlanesRole(ObjectOf(scene, parts.object));
}

// Where the object is. A part of a figure stays one, and so keeps its pose.
Outcome AddPart(Edit& edit, Parts& parts, bool added, const char* line) {
    const int group = ObjectOf(edit.scene, parts.object).sceneId;
    CheckPlanesRole(*parts.selected);
    LeaveMetaballs(*parts.selected);
    const std::optional<ObjectRef> part =
        AddNewObject(edit.scene, added, std::move(parts.selected));
    if (!part) {
        return TooManyObjects(added);
    }
    ObjectOf(edit.scene, *part).sceneId = group;
    if (added == parts.object.added) {
        GiveBelongings(edit.scene, *part, CopyBelongings(edit.scene, parts.object));
    }
    CopyKeyframes(edit.scene, parts.object, *part);
    if (part->added) {
        KeepSourcesOfInstances(edit.scene); // the part has the object's name
    }
    return Done(line);
}

} // namespace

Outcome ExtractSelectedFaces(Edit& edit) {
    if (Outcome checked = CheckOwnMeshes(edit.scene, SingleTarget(edit.scene)); !IsDone(checked)) {
        return checked;
    }
    std::optional<Parts> parts = SplitCurrentObject(edit.scene);
    if (!parts) {
        return Refused(selectFacesMessage);
    }
    JournalLine(edit, "EXTRACT");
    return AddPart(edit, *parts, parts->object.added, "EXTRACT");
}

namespace {

Outcome Detach(Edit& edit, bool intoWorld) {
    std::optional<Parts> parts = SplitCurrentObject(edit.scene);
    if (!parts) {
        return Refused(selectFacesMessage);
    }
    if (parts->rest == nullptr) {
        return NothingToDo(); // all faces are selected
    }
    const bool staysAdded = parts->object.added && !intoWorld;
    const char* const line = staysAdded ? "DETACH ADDED" : "DETACH";
    JournalLine(edit, line);
    if (parts->object.added && intoWorld) {
        parts->selected->status = roomStatus;
    }
    Outcome outcome = AddPart(edit, *parts, staysAdded, line);
    if (IsDone(outcome)) { // otherwise the object keeps its faces
        KeepRest(edit.scene, *parts);
    }
    return outcome;
}

} // namespace

Outcome DetachSelectedFaces(Edit& edit) {
    return Detach(edit, false);
}

Outcome DetachIntoWorld(Edit& edit) {
    return Detach(edit, true);
}

Outcome DeleteSelectedFaces(Edit& edit) {
    std::optional<Parts> parts = SplitCurrentObject(edit.scene);
    if (!parts) {
        return Refused(selectFacesMessage);
    }
    if (parts->rest == nullptr) {
        return Refused("Too much faces selected.");
    }
    JournalLine(edit, "FACES DEL");
    KeepRest(edit.scene, *parts);
    return Done("DELETE FACE(S)");
}
