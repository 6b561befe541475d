// What the panel "Metaballs Generation" makes of its balls.

#include <algorithm>

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/metaball_preview.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

std::vector<ObjectRef> FindBalls(SceneRecord& scene) {
    std::vector<ObjectRef> balls = AllObjects(scene, false);
    std::erase_if(balls,
                  [&](ObjectRef object) { return !IsMetaballPart(ObjectOf(scene, object)); });
    return balls;
}

// In the place of the balls and their tubes.
Outcome PlaceSurface(Edit& edit, MetaballField& field) {
    constexpr float orbitDistance = 10;
    SceneRecord& scene = edit.scene;
    std::unique_ptr<Object3D> surface = ClusterVerticesDefault(field.object);
    if (surface == nullptr || surface->faces.empty()) {
        return Refused("The balls have no surface.");
    }
    ComputeVertexNormals(*surface);
    ClearObjectTags(*surface);
    PutObject(*surface, {});
    surface->status = roomStatus;
    const Belongings before = CountBelongings(scene);
    scene.worldLinks.clear();
    DeleteObjects(scene, FindBalls(scene));
    edit.bench.metaballsDirty = true;
    scene.orbitAngles.distance = orbitDistance;
    return AddNewObject(scene, false, std::move(surface))
               // The links are tubes of the surface now.
               ? TellLosses(scene, before, Done(), {.links = before.links})
               : TooManyObjects(false);
}

Outcome CompileBalls(Edit& edit, int iterations) {
    if (edit.scene.editTargetAdded || FindBalls(edit.scene).empty()) {
        return NothingToDo();
    }
    const std::optional<int> answer = TakeAnswer(edit);
    if (!answer) {
        return Question("Metaballs compilation ?", {"Sure, Compile Balls to an Object.", "Forget"});
    }
    if (*answer != 0) {
        return Cancelled();
    }
    MetaballField field = {.centreOnMean = false, .envmap = false};
    FillMetaballField(field, edit.scene, iterations);
    return Later(
        "Metaballs", std::move(field),
        [](MetaballField& balls, JobControl&) { CalculateMetaballs(balls); }, PlaceSurface);
}

void CompileMetaballs(EditorProgram& program, const CommandCall& call) {
    const int iterations = CurrentEditor(program).shares.Get<MetaballOptions>().metaballIterations;
    RunEdit(program, call.id, [iterations](Edit& edit) { return CompileBalls(edit, iterations); });
}

constexpr Command rows[] = {
    {346, "Compile Metaballs", Needs::NoModule | Does::ChangeObjects, CompileMetaballs}};

} // namespace

std::span<const Command> MetaballCommands() {
    return rows;
}
