#include "engine/edit/remodelling/thickening.h"

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/part_tags.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/remodelling/surface_edits.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/modelling/extrusion.h"
#include "engine/modeller/modelling/thickness.h"
#include "engine/scene/scene_record.h"

Outcome ExtrudeSelectedFaces(Edit& edit, bool fromMenu) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current) {
        return NothingToDo();
    }
    if (fromMenu && !HasSelectedFaces(ObjectOf(scene, *current))) {
        return Refused(selectFacesMessage);
    }
    JournalLine(edit, "EXTRUSION");
    scene.faceSelectMode = false;
    scene.vertexSelectMode = true;
    edit.bench.shares.Get<ExtrudedFaces>().areMoved = true;
    return ChangeMeshes(edit, {*current}, ExtrudeFaces, "EXTRUDE FACES");
}

Outcome ExtrudeSelectedVertices(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!edit.scene.vertexSelectMode || !current || !ExtrudeEdges(ObjectOf(edit.scene, *current))) {
        return NothingToDo();
    }
    JournalLine(edit, "EXTRUSION VERTICES");
    return Done("EXTRUDE VERTICES");
}

Outcome AddThicknessToObject(Edit& edit, float factor) {
    constexpr int exterior = 2;
    const std::vector<ObjectRef> objects = SingleTarget(edit.scene);
    const bool isInsideOut = !objects.empty() && IsStoredInsideOut(edit.scene, objects.front());
    const auto thicken = [&](Object3D& copy) {
        const bool isAdded = edit.scene.editTargetAdded;
        if (!isAdded && !isInsideOut) {
            InvertFaceOrientationAndNormals(copy);
        }
        std::unique_ptr<Object3D> body = AddThickness(copy, factor);
        if (body != nullptr && isAdded) {
            InvertFaceOrientationAndNormals(*body); // world objects are stored inside out
        }
        return body;
    };
    Outcome outcome = RebuildMeshes(edit, objects, ShapeIs::Other, thicken);
    if (IsDone(outcome)) {
        Object3D& mesh = ObjectOf(edit.scene, objects.front());
        mesh.status = exterior;
        mesh.sceneId = edit.scene.currentGroup;
    }
    return outcome;
}

Outcome ThickenAlongAxis(Edit& edit, const ThicknessOptions& options) {
    const auto thicken = [&](Object3D& mesh) {
        return VolumThickness(mesh, {options.axis, options.alongAxis, options.atBorder});
    };
    return ChangeMeshAsSeen(edit.scene, thicken)
               ? Done(std::string("THICKNESS /") + "XYZ"[options.axis])
               : NothingToDo();
}
