// The popups "Vertex ops" and "Face ops": edits of the selected vertices and faces.

#include "editor/commands/command.h"
#include "engine/edit/meshes/face_sorting.h"
#include "engine/edit/meshes/part_edits.h"
#include "engine/edit/meshes/selection_shapes.h"
#include "engine/edit/remodelling/separating.h"
#include "engine/edit/remodelling/tesselations.h"

namespace {

Outcome Merge(Edit& edit, const CommandCall& call) {
    return MergeVerticesToSingle(edit, {.keepsMap = call.keys.shift, .bridges = call.keys.ctrl});
}

Outcome CloseVertices(Edit& edit, const CommandCall& call) {
    return CloseSelectedVertices(edit, call.keys.shift);
}

Outcome AlphaTess(Edit& edit, const CommandCall& call) {
    return AlphaTessellateFaces(edit, call.level == 1);
}

Outcome Tesselate(Edit& edit) {
    return TesselateObjects(edit, {});
}

Outcome CutEdges(Edit& edit, const CommandCall& call) {
    return RemoveDanglingFaces(edit, call.level == 1);
}

template <FaceOrder order>
Outcome SortFaces(Edit& edit) {
    return SortFacesFromSelected(edit, order);
}

Outcome Stretch(Edit& edit, const CommandCall& call) {
    return StretchFromSelected(edit, call.level == 1);
}

constexpr unsigned ofOne = Needs::Object | Needs::SingleSelection;
constexpr unsigned ofFaces = ofOne | Needs::Faces;

constexpr Command rows[] = {
    {40208, "Merge Vertices to Single", Needs::Object, Merge},
    {16366, "Close Vertices", Needs::Object, CloseVertices},
    {266, "Split Edges", Needs::Object, SplitSelectedEdges},
    {15773, "Double Vertices", Needs::Object, DoubleVertices},
    {57287, "Dispatch Vertices", ofOne, DispatchVertices},
    {268, "Duplicate", Needs::Object, DuplicateVertices},

    {40152, "Delete Faces", ofOne, DeleteSelectedFaces},
    {57009, "Tesselate Faces", ofFaces, Tesselate},
    {15695, "Duplicate Faces", ofFaces, DuplicateFaces},
    {57000, "Alpha Tess Faces", ofFaces | Needs::Textures, AlphaTess, 0},
    {57001, "Alpha Tess(hi) Faces", ofFaces | Needs::Textures, AlphaTess, 1},
    {57204, "Dissociate Group", ofOne, DissociateGroup},
    {16357, "Merge Group", ofOne, MergeGroup},
    {15000, "Double Faces", ofOne, DoubleFaces},
    {230, "Set Transparency", Needs::Object, SetTransparencyOfFaces},

    {16245, "Sorting Faces from Selected", ofOne, SortFaces<FaceOrder::Nearest>},
    {16246, "Sorting Faces from Selected (variations XZ)", ofOne, SortFaces<FaceOrder::Wavy>},
    {16247, "Sorting Faces from Selected (recursive)", ofOne, SortFaces<FaceOrder::Rings>},
    {16010, "Stretch Up from Selected", Needs::Object, Stretch, 1},
    {16011, "Stretch Down from Selected", Needs::Object, Stretch, 0},
    {16342, "Fit Selected", ofOne | Needs::SecondObject, FitSelected},
    {15657, "Select Grouping for Similars", ofOne | Needs::AddedObject, SelectGroupingForSimilars},

    {16041, "Single Iteration", ofOne, CutEdges, 0},
    {16042, "Until None", ofOne, CutEdges, 1},
};

} // namespace

std::span<const Command> PartCommands() {
    return rows;
}
