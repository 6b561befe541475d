#include "engine/edit/remodelling/cleaning_objects.h"

#include <algorithm>

#include "engine/edit/core/losses.h"
#include "engine/edit/objects/line_words.h"
#include "engine/edit/remodelling/remodelled_meshes.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/mesh_cleaning.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

struct Cleaning {
    ObjectRef object;
    std::unique_ptr<Object3D> mesh; // null afterwards: no face is left
};

Outcome PlaceCleaned(Edit& edit, std::vector<Cleaning>& cleanings, bool deletesEmptied) {
    if (!deletesEmptied && cleanings.front().mesh == nullptr) {
        return NothingToDo();
    }
    std::vector<ObjectRef> emptied;
    for (Cleaning& cleaning : cleanings) {
        if (cleaning.mesh != nullptr) {
            ReplaceMesh(edit.scene, cleaning.object, std::move(cleaning.mesh), ShapeIs::Same);
        } else if (!cleaning.object.added) {
            emptied.push_back(cleaning.object);
        }
    }
    return DeleteEmptied(edit.scene, emptied, Done("D.E.F."));
}

} // namespace

Outcome EpurateObjects(Edit& edit, int scale) {
    if (scale <= 0) {
        return Refused("OEF needs a scale above 0.");
    }
    JournalCommandInt(edit, "OEF", scale);
    const Remodel clean = [scale](Object3D& copy) {
        return CleanFacesAtScale(copy, static_cast<float>(scale));
    };
    return RemodelObjects(edit, Targets(edit.scene), ShapeIs::Other, clean, {"O.E.F."});
}

Outcome EliminateDegeneratedFaces(Edit& edit, bool fromMenu) {
    const SceneRecord& scene = edit.scene;
    const bool isSingle = fromMenu && !scene.multiSelectMode; // then the object stays in any case
    std::vector<Cleaning> cleanings;
    for (const ObjectRef object : fromMenu ? Targets(scene) : AllObjects(scene, false)) {
        const Object3D& mesh = ObjectOf(scene, object);
        if (!mesh.faces.empty()) { // clouds of points stay
            cleanings.push_back({object, DuplicateObject3D(mesh)});
        }
    }
    if (cleanings.empty()) {
        return NothingToDo();
    }
    JournalLine(edit, "DEGEN" + WordIf(fromMenu, menuWord));
    return Later(
        "D.E.F...", std::move(cleanings),
        [fromMenu](std::vector<Cleaning>& all, JobControl& control) {
            for (size_t i = 0; i < all.size() && !control.cancelled; i++) {
                all[i].mesh = RemoveBadFaces(*all[i].mesh, fromMenu);
                control.progress = static_cast<float>(i + 1) / static_cast<float>(all.size());
            }
        },
        [isSingle](Edit& then, std::vector<Cleaning>& all) {
            return PlaceCleaned(then, all, !isSingle);
        });
}

Outcome CleanInvalidVertices(Edit& edit, const std::vector<ObjectRef>& objects) {
    bool found = false;
    for (const ObjectRef object : objects) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        if (RemoveInvalidGeometry(mesh)) {
            mesh.changed = found = true;
        }
    }
    return found ? DoneWithMessage("Found incorrect vertices.(Nan)") : Done();
}

Outcome CleanInvalidVerticesOfAll(Edit& edit) {
    JournalLine(edit, "CLEANNAN");
    std::vector<ObjectRef> objects = AllObjects(edit.scene, false);
    std::ranges::copy(AllObjects(edit.scene, true), std::back_inserter(objects));
    return CleanInvalidVertices(edit, objects);
}

Outcome CleanBuggyFacesOfSelection(Edit& edit) {
    const Remodel clean = [](Object3D& copy) {
        std::unique_ptr<Object3D> cleaned = CleanBuggyFaces(copy);
        const bool lostAny = cleaned != nullptr && FaceCount(*cleaned) < FaceCount(copy);
        return lostAny ? std::move(cleaned) : nullptr;
    };
    return RemodelObjects(edit, Targets(edit.scene), ShapeIs::Same, clean, {"BUGGY FACES DEGEN"});
}

Outcome RemoveDegenerateFaceArtefacts(Edit& edit) {
    const std::vector<ObjectRef> objects = SingleTarget(edit.scene);
    return !objects.empty() && RemoveDoubleFaceArtefacts(ObjectOf(edit.scene, objects.front()))
               ? Done("DELETE DEGEN NORMALS")
               : NothingToDo();
}

Outcome RebuildObject(Edit& edit, bool fromMenu) {
    JournalLine(edit, "REMESH" + WordIf(fromMenu, menuWord));
    const Remodel rebuild = [fromMenu](Object3D& copy) -> std::unique_ptr<Object3D> {
        if (copy.faces.empty()) {
            return nullptr;
        }
        ClearMeshSelection(copy);
        if (fromMenu) {
            RemoveFacesWithMissingVertices(copy);
            return DuplicateObject3D(copy);
        }
        const auto welded = MergeCloseVerticesDefault(copy);
        // Faces on both sides of a break in the map stay apart.
        return welded != nullptr ? CleanFaces(*SplitPlanarMapRegions(*welded)) : nullptr;
    };
    return RemodelObjects(edit, CurrentTarget(edit.scene), ShapeIs::Same, rebuild, {"RE-BUILD"});
}
