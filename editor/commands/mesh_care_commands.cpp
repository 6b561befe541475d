// Small commands of several menus that tidy the current mesh or widen its selection.

#include "editor/commands/selecting.h"
#include "editor/dialogs/object_dialogs.h"
#include "engine/edit/core/edit.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/scene/scene_record.h"

namespace {

template <class Change>
Outcome ChangeCurrentMesh(Edit& edit, Change change, std::string_view tip = {}) {
    return ChangeMeshes(edit, CurrentTarget(edit.scene), change, tip);
}

Outcome SuppressUnusedVertices(Edit& edit) {
    return edit.scene.multiSelectMode ? TooManyFaces()
                                      : ChangeCurrentMesh(edit, RemoveUnusedVertices);
}

Outcome ClampMapping(Edit& edit) {
    return ChangeCurrentMesh(edit, ClampMappingCoordinates, "CLAMP MAPPING COORD");
}

Outcome GrowByOneRing(Edit& edit) {
    return edit.scene.faceSelectMode ? ChangeCurrentMesh(edit, GrowSelectionOneRing)
                                     : NothingToDo();
}

// With Shift it also crosses seams, where faces touch without sharing vertices.
template <void (*grow)(Object3D&, bool welded)>
Outcome Flood(Edit& edit, const CommandCall& call) {
    if (!edit.scene.faceSelectMode) {
        return NothingToDo();
    }
    return ChangeCurrentMesh(edit, [&](Object3D& mesh) { grow(mesh, call.keys.shift); });
}

void Poke(EditorProgram& program, const CommandCall& call) {
    PokeIndicesDialog(program, call.id);
}

void MergeCloserVertices(EditorProgram& program, const CommandCall& call) {
    MergeVerticesDialog(program, call.id);
}

constexpr Command rows[] = {
    {284, "Poke", Needs::WorldObject | Needs::NoModule, Poke},
    {351, "Merge Closer Vertices", Needs::Object | Needs::NoModule, MergeCloserVertices, 0,
     "merge closer vertices"},
    {15775, "(CLEAN) Suppress unused Vertices", Needs::Object, SuppressUnusedVertices},
    {16044, "Clamp to 0..1", Needs::Object | Needs::SingleSelection, ClampMapping},
    {15766, "Set Tag Closing Faces", Needs::Object, Selects<GrowByOneRing>},
    {16425, "Set Tag Closing Groups", Needs::Object, Selects<Flood<SelectWholeGroups>>},
    {16597, "Set Tag Closing Forms", Needs::Object, Selects<Flood<GrowSelectionBySmoothness>>},
};

} // namespace

std::span<const Command> MeshCareCommands() {
    return rows;
}
