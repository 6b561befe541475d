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
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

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
            !HasSelectedFaces(ObjectOf(edit.scene, target.front()))) {
            return NothingToDo();
        }
        Object3D& mesh = ObjectOf(edit.scene, target.front());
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
    {40208, "Merge Vertices to Single", Needs::Object | Needs::NoModule | Does::ChangeObjects,
     Merge, 0, "merge single"},
    {16366, "Close Vertices", Needs::Object, CloseVertices},
    {266, "Split Edges", Needs::Object | Needs::NoModule, SplitSelectedEdges, 0, "split edges"},
    {15773, "Double Vertices", Needs::Object | Needs::NoModule, DoubleVertices, 0,
     "double vertices"},
    {57287, "Dispatch Vertices", ofOne | Needs::NoModule, DispatchVertices, 0, "dispatch Vertices"},
    {268, "Duplicate", Needs::Object | Needs::NoModule, DuplicateVertices, 0, "duplicate vertices"},

    {40152, "Delete Faces", ofOne | Needs::NoModule, DeleteSelectedFaces, 0, "delete faces"},
    {57009, "Tesselate Faces", ofFaces | Needs::NoModule, Tesselate},
    {15695, "Duplicate Faces", ofFaces, DuplicateFaces},
    {57000, "Alpha Tess Faces", ofFaces | Needs::Textures | Needs::NoModule, AlphaTess, 0},
    {57001, "Alpha Tess(hi) Faces", ofFaces | Needs::Textures | Needs::NoModule, AlphaTess, 1},
    {57204, "Dissociate Group", ofOne | Needs::NoModule, DissociateGroup},
    {16357, "Merge Group", ofOne, MergeGroup},
    {15000, "Double Faces", ofOne | Needs::NoModule, DoubleFaces, 0, "double faces"},
    {230, "Set Transparency", Needs::Object | Needs::NoModule, SetTransparencyOfFaces},

    {16245, "Sorting Faces from Selected", ofOne, SortFaces<FaceOrder::Nearest>},
    {16246, "Sorting Faces from Selected (variations XZ)", ofOne, SortFaces<FaceOrder::Wavy>},
    {16247, "Sorting Faces from Selected (recursive)", ofOne, SortFaces<FaceOrder::Rings>},
    {16010, "Stretch Up from Selected", Needs::Object | Needs::NoModule, Stretch, 1, "stretch up"},
    {16011, "Stretch Down from Selected", Needs::Object | Needs::NoModule, Stretch, 0,
     "stretch down"},
    {16342, "Fit Selected", ofOne | Needs::SecondObject, Fit, 0, "fit selected vertices"},
    {15657, "Select Grouping for Similars", ofOne | Needs::AddedObject, SelectGroupingForSimilars},

    {15111, "Reflection Texture", ofFaces | Needs::Textures, ReflectionTexture},

    {16041, "Single Iteration", ofOne | Needs::NoModule, CutEdges, 0, "extatic edges"},
    {16042, "Until None", ofOne | Needs::NoModule, CutEdges, 1, "extatic edges"},
};

} // namespace

std::span<const Command> PartCommands() {
    return rows;
}
