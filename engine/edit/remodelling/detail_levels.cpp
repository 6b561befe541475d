#include "engine/edit/remodelling/detail_levels.h"

#include <algorithm>
#include <set>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/reducing.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

bool MayHaveLevel(const Object3D& mesh) {
    return mesh.keys.empty() && mesh.impostorIndex < 0;
}

std::vector<ObjectRef> AllOrMarked(const SceneRecord& scene) {
    if (!scene.multiSelectMode) {
        return AllObjects(scene, true);
    }
    return scene.editTargetAdded ? MarkedObjects(scene) : std::vector<ObjectRef>();
}

struct NewLevel {
    ObjectRef object;
    std::unique_ptr<Object3D> mesh; // to reduce; then the level. Null: the object loses its own.
};

struct Levels {
    std::vector<NewLevel> all;
    int percent = 0;
    ReduceProfile profile = ReduceProfile::WithBorders;
    WeldedMaps maps = WeldedMaps::Same;
    bool onlySelected = false;
    float mapDistance = SMALL_EPSILON; // of map coordinates that count as the same
    std::string tip;
};

void ReduceLevels(Levels& levels, JobControl& control) {
    for (size_t i = 0; i < levels.all.size() && !control.cancelled; i++) {
        std::unique_ptr<Object3D>& mesh = levels.all[i].mesh;
        if (mesh != nullptr) {
            const bool hasSelected = levels.onlySelected && HasSelectedFaces(*mesh);
            mesh = hasSelected
                       ? ReduceFacesInSelection(*mesh, levels.percent, levels.profile, levels.maps)
                       : ReduceFaces(*mesh, levels.percent, levels.profile, levels.maps);
            if (mesh != nullptr) {
                mesh = MergeCloseVertices(*mesh, WeldDistance(*mesh), levels.mapDistance, true);
            }
        }
        control.progress = static_cast<float>(i + 1) / static_cast<float>(levels.all.size());
    }
}

Outcome PlaceLevels(Edit& edit, Levels& levels) {
    for (NewLevel& level : levels.all) {
        Object3D& mesh = ObjectOf(edit.scene, level.object);
        mesh.lod = std::move(level.mesh);
        mesh.changed = true;
    }
    return Done(levels.tip);
}

Outcome MakeLevels(Levels levels) {
    return levels.all.empty() ? NothingToDo()
                              : Later("LOD...", std::move(levels), ReduceLevels, PlaceLevels);
}

std::string TipOf(const DetailOptions& options) {
    constexpr std::pair<int, const char*> depths[] = {
        {50, "HALF"}, {35, "THIRD"}, {20, "FOURTH"}, {10, "SIXTH"}};
    const auto* const depth =
        std::ranges::find(depths, options.percent, &std::pair<int, const char*>::first);
    return options.fromActual || depth == std::end(depths)
               ? "CREATE REDUCE HALF"
               : "CREATE LOD " + std::string(depth->second);
}

} // namespace

Outcome CreateDetailLevels(Edit& edit, const DetailOptions& options) {
    SceneRecord& scene = edit.scene;
    if (!scene.editTargetAdded) {
        return NothingToDo();
    }
    if (Outcome checked = CheckOwnMeshes(scene, Targets(scene)); !IsDone(checked)) {
        return checked;
    }
    const bool onlySelected = scene.faceSelectMode && !scene.multiSelectMode;
    Levels levels = {
        .percent = options.percent,
        .profile = options.keepsBorders ? ReduceProfile::Aggressive : ReduceProfile::WithBorders,
        .maps = options.weldsNearMaps ? WeldedMaps::Near : WeldedMaps::Same,
        .onlySelected = onlySelected,
        .mapDistance = options.fromActual ? SMALL_EPSILON : COARSE_EPSILON,
        .tip = TipOf(options)};
    for (const ObjectRef object : Targets(scene)) {
        const Object3D& mesh = ObjectOf(scene, object);
        const bool takesActual = options.fromActual && mesh.lod != nullptr;
        if (!mesh.keys.empty() || (options.fromActual && !MayHaveLevel(mesh))) {
            continue;
        }
        if (onlySelected && !takesActual && !HasSelectedFaces(mesh)) {
            return Refused("You must select faces in this edition mode.");
        }
        levels.all.push_back({object, MayHaveLevel(mesh)
                                          ? DuplicateObject3D(takesActual ? *mesh.lod : mesh)
                                          : nullptr});
    }
    return MakeLevels(std::move(levels));
}

Outcome SetDetailLevelFromBank(Edit& edit, int bank) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!scene.editTargetAdded || scene.multiSelectMode || !current ||
        !MayHaveLevel(ObjectOf(scene, *current))) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D>& source = edit.bench.banks->bankObjects[bank];
    if (source == nullptr) {
        return NoBankObjects();
    }
    Object3D& mesh = ObjectOf(scene, *current);
    mesh.lod = DuplicateObject3D(*source);
    mesh.changed = true;
    return Done("LOD FROM BANK " + std::to_string(bank + 1));
}

namespace {

Outcome DeleteLevelsOf(Edit& edit, const std::vector<ObjectRef>& objects, const char* tip) {
    bool found = false;
    for (const ObjectRef object : objects) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        if (mesh.lod != nullptr) {
            mesh.lod.reset();
            mesh.changed = found = true;
        }
    }
    return found ? Done(tip) : NothingToDo();
}

} // namespace

Outcome DeleteDetailLevels(Edit& edit) {
    return DeleteLevelsOf(
        edit, edit.scene.editTargetAdded ? Targets(edit.scene) : std::vector<ObjectRef>(),
        "DELETE LOD");
}

Outcome DeleteAllDetailLevels(Edit& edit) {
    return DeleteLevelsOf(edit, AllOrMarked(edit.scene), "DELETE LOD");
}

Outcome ReplaceByDetailLevels(Edit& edit, const ReplaceByDetailOptions& options) {
    SceneRecord& scene = edit.scene;
    if (!scene.editTargetAdded) {
        return NothingToDo();
    }
    Levels levels = {.percent = options.newPercent, .tip = "CREATE REDUCE HALF"};
    bool replacedAny = false;
    for (const ObjectRef object : AllOrMarked(scene)) {
        Object3D& mesh = ObjectOf(scene, object);
        if (!MayHaveLevel(mesh) || mesh.lod == nullptr) {
            continue;
        }
        ReplaceMesh(scene, object, std::move(mesh.lod), ShapeIs::Other);
        replacedAny = true;
        const Object3D& replaced = ObjectOf(scene, object);
        if (options.newPercent > 0 &&
            !(options.spareAlpha && ObjectUsesTransparentTexture(scene, replaced))) {
            levels.all.push_back({object, DuplicateObject3D(replaced)});
        }
    }
    return replacedAny && levels.all.empty() ? Done(levels.tip) : MakeLevels(std::move(levels));
}

bool ObjectUsesTransparentTexture(const SceneRecord& scene, const Object3D& object) {
    constexpr uint8_t opaque = 250;
    std::set<int> textures;
    for (const ObjectFace& face : object.faces) {
        textures.insert(face.nt);
    }
    SlotPictures pictures(scene);
    return std::ranges::any_of(textures, [&](int texture) {
        const ImageBuffer& picture = pictures[texture];
        for (size_t i = 3; i < picture.pixels.size() && !picture.grey; i += 4) {
            if (picture.pixels[i] < opaque) {
                return true;
            }
        }
        return false;
    });
}
