// The popup "Set Tags" of the vertex operations, which selects vertices of the current object.

#include "editor/commands/selecting.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/meshes/face_tagging.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/selecting/vertex_rules.h"
#include "engine/scene/scene_record.h"

namespace {

template <typename Select>
Outcome SelectIn(Edit& edit, Select select, std::string_view tip = {}) {
    return ChangeMeshes(edit, CurrentTarget(edit.scene), select, tip);
}

// The same for those after which vertices are selected.
template <typename Select>
Outcome SwitchAndSelectIn(Edit& edit, Select select, std::string_view tip = {}) {
    const Outcome outcome = SelectIn(edit, select, tip);
    if (IsDone(outcome)) {
        edit.scene.vertexSelectMode = true;
        edit.scene.faceSelectMode = false;
    }
    return outcome;
}

Outcome TagCloseVertices(Edit& edit) {
    return edit.scene.vertexSelectMode ? SelectIn(edit, SelectCoincidingVertices)
                                       : Refused(selectVerticesMessage);
}

Outcome Unclosed(Edit& edit) {
    return SwitchAndSelectIn(edit, [](Object3D& mesh) { SelectUnclosed(mesh); });
}

Outcome OnEdges(Edit& edit, const CommandCall& call) {
    const OpenEdgeOptions options = {.ofSelectedFaces = edit.scene.faceSelectMode,
                                     .strict = call.keys.shift};
    return SwitchAndSelectIn(
        edit, [&](Object3D& mesh) { SelectUnclosed(mesh, options); }, "ON EDGES VERTICES");
}

Outcome JustClose(Edit& edit) {
    return SelectIn(edit, SelectJustCloseVertices, "JUST CLOSE VERTICES");
}

Outcome OnlyClose(Edit& edit) {
    return SelectIn(edit, SelectOnlyCloseVertices, "JUST ONLY CLOSE VERTICES");
}

// Within the size of the selection or, without one, within a hundredth of the radius.
Outcome SameFrom(Edit& edit, const CommandCall& call) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current) {
        return NothingToDo();
    }
    constexpr float partOfRadius = 0.01f;
    Object3D& mesh = ObjectOf(edit.scene, *current);
    const bool bySelection = edit.scene.vertexSelectMode && HasSelectedVertices(mesh);
    const float distance =
        bySelection ? SelectedVerticesExtent(mesh) : partOfRadius * ObjectRadius(mesh);
    SelectSameFromSelected(mesh, distance, call.level == 1);
    return bySelection ? Done("Select Same Scale")
                       : DoneWithMessage("Object Radius x 0.01 Select Vertices");
}

Outcome OnlyEdges(Edit& edit) {
    return SelectIn(edit, KeepOnlyBorderEdgeVertices);
}

Outcome CloseFaces(Edit& edit, const CommandCall& call) {
    const float factor = call.keys.shift ? 4 : 2;
    return SelectIn(edit, [&](Object3D& mesh) { CloseSelectedFaces(mesh, factor); });
}

Outcome ByMapping(Edit& edit, const CommandCall& call) {
    return SwitchAndSelectIn(
        edit, [&](Object3D& mesh) { SelectVerticesByMapV(mesh, call.level == 1, call.keys.shift); },
        "MAP COORD VERTICES");
}

Outcome Volume(Edit& edit, const CommandCall& call) {
    return SetVertexTagVolume(edit, call.level == 1);
}

Outcome Symmetric(Edit& edit, const CommandCall& call) {
    return SelectIn(
        edit, [&](Object3D& mesh) { SelectSymmetricVertices(mesh, call.level); },
        call.level == 0 ? "SYMETRIC /X VERTICES" : "SYMETRIC /Z VERTICES");
}

Outcome Invert(Edit& edit) {
    if (!edit.scene.vertexSelectMode) {
        return Refused(selectVerticesMessage);
    }
    return SelectIn(edit, [](Object3D& mesh) {
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.keyFlag = (vertex.keyFlag & 1) ^ 1;
        }
    });
}

Outcome Reset(Edit& edit) {
    return SelectIn(edit, [](Object3D& mesh) {
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.tag = vertex.keyFlag = vertex.group = 0;
        }
    });
}

constexpr unsigned ofOne = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {15694, "Tag Close Vertices", Needs::Object, Selects<TagCloseVertices>},
    {15768, "Select Unclosed", ofOne, SelectsForClicks<Unclosed>},
    {16012, "Select on Edges", ofOne, SelectsForClicks<OnEdges>},
    {16013, "Select Just Close", ofOne, Selects<JustClose>},
    {16248, "Select Only Close", ofOne, Selects<OnlyClose>},
    {15862, "Same from Selected", Needs::Object, Selects<SameFrom>, 0},
    {15863, "Same from Selected Full", Needs::Object, Selects<SameFrom>, 1},
    {16214, "Only Edges from Selected", ofOne, Selects<OnlyEdges>},
    {16229, "Close Selected Faces", ofOne, Selects<CloseFaces>},
    {16429, "Select Mapping Coord. Up", ofOne, SelectsForClicks<ByMapping>, 1},
    {16430, "Select Mapping Coord. Down", ofOne, SelectsForClicks<ByMapping>, 0},
    {16230, "Set Tag Volum Interior", ofOne, SelectsForClicks<Volume>, 0},
    {16231, "Set Tag Volum Exterior", ofOne, SelectsForClicks<Volume>, 1},
    {16478, "Select /X symetrics", ofOne, Selects<Symmetric>, 0},
    {16479, "Select /Z symetrics", ofOne, Selects<Symmetric>, 2},
    {16025, "Invert Tags", Needs::Object, Selects<Invert>},
    {16227, "Reset Tags", ofOne, Selects<Reset>},
};

} // namespace

std::span<const Command> VertexTagCommands() {
    return rows;
}
