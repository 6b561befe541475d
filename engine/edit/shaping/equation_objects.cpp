#include "engine/edit/shaping/equation_objects.h"

#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

struct EquationWork {
    EquationSurface surface;
    SceneTextures textures;
    std::unique_ptr<SceneRecord> objects; // null: the equation asks for none
    std::unique_ptr<Object3D> mesh;
};

Outcome Place(Edit& edit, EquationWork& work) {
    constexpr float orbitDistance = 10;
    if (work.mesh == nullptr) {
        return Refused("The equation can't be computed, or its surface has too many faces.");
    }
    if (work.mesh->faces.empty()) {
        return Refused("The equation has no such value within 16 units of the origin.");
    }
    work.mesh->status = roomStatus;
    edit.scene.orbitAngles.distance = orbitDistance;
    return AddNewObject(edit.scene, false, std::move(work.mesh)) ? Done() : TooManyObjects(false);
}

} // namespace

Outcome CreateEquationSurface(Edit& edit, const EquationSurface& surface) {
    if (const std::vector<std::string> errors = FindFormulaErrors(surface); !errors.empty()) {
        return Refused(errors[0]);
    }
    EquationWork work = {.surface = surface, .textures = edit.scene};
    work.objects = CopyFormulaObjects(edit.scene, surface.equation + surface.declarations);
    return Later(
        "Processing...", std::move(work),
        [](EquationWork& data, JobControl& control) {
            SlotPictures pictures(data.textures);
            data.mesh = BuildEquationSurface(
                data.surface, {.pictures = &pictures, .objects = data.objects.get()}, &control);
        },
        Place);
}
