// The popups "Vertex ops" and "Face ops": edits of the selected vertices and faces.

#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/meshes/face_sorting.h"
#include "engine/edit/meshes/part_edits.h"
#include "engine/edit/meshes/selection_shapes.h"
#include "engine/edit/remodelling/separating.h"
#include "engine/edit/remodelling/tesselations.h"
#include "engine/game/saved_views.h"
#include "engine/mesh/transforms.h"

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
    return TesselateObjects(edit, {.tip = "TESSELATE FACES"});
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

Outcome Fit(Edit& edit) {
    return edit.scene.vertexSelectMode ? FitSelected(edit) : NothingToDo();
}

// What the plane of the selected faces mirrors becomes a new texture, and a file.
void ReflectionTexture(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [&program](Edit& edit) {
        const std::vector<ObjectRef> target = SingleTarget(edit.scene);
        if (!edit.scene.faceSelectMode || target.empty() ||
            !HasSelectedFaces(MeshOf(edit.scene, target.front()))) {
            return NothingToDo();
        }
        Object3D& mesh = MeshOf(edit.scene, target.front());
        TransformObjectVertices(mesh);
        Vec3 sum, normal;
        float corners = 0;
        for (const ObjectFace& face : mesh.faces) {
            if (face.mark != 0) {
                const auto [a, b, c] = FaceCalcCorners(mesh, face);
                sum += a + b + c;
                corners += 3;
                normal = face.calcNormal;
            }
        }
        const int slot = SaveReflection(CurrentSession(program), sum * (1 / corners), normal,
                                        program.folders.captures);
        return slot >= 0 ? Done() : Refused(cannotApplyMessage);
    });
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
    {16342, "Fit Selected", ofOne | Needs::SecondObject, Fit},
    {15657, "Select Grouping for Similars", ofOne | Needs::AddedObject, SelectGroupingForSimilars},

    {15111, "Reflection Texture", ofFaces, ReflectionTexture},

    {16041, "Single Iteration", ofOne, CutEdges, 0},
    {16042, "Until None", ofOne, CutEdges, 1},
};

} // namespace

std::span<const Command> PartCommands() {
    return rows;
}
