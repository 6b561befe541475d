// The tools of the 3D view, in the order in which they get the mouse. Keys that one of them reads
// stand in editor/shell/tool_keys.cpp, or else they also do what they do without it.

#include "editor/tools/alpha_lasso.h"
#include "editor/tools/artist_mesh_tool.h"
#include "editor/tools/bend_tool.h"
#include "editor/tools/click_pickers.h"
#include "editor/tools/face_building.h"
#include "editor/tools/face_creation_tool.h"
#include "editor/tools/free_rotation.h"
#include "editor/tools/map_point_picking.h"
#include "editor/tools/mapping_marks.h"
#include "editor/tools/mouse_tools.h"
#include "editor/tools/object_clicks.h"
#include "editor/tools/object_lasso.h"
#include "editor/tools/part_selection.h"
#include "editor/tools/path_selection.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/replicate_tools.h"
#include "editor/tools/sculpting_tool.h"
#include "editor/tools/spray_tool.h"
#include "editor/tools/surface_placing_tool.h"
#include "editor/tools/texture_patch_tools.h"
#include "editor/tools/vertex_brush.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/instances.h"
#include "engine/scene/scene_record.h"

namespace {

bool Always(const MousePass&) {
    return true;
}

PassGoes EndPass(MousePass&) {
    return PassGoes::NoFurther;
}

// Nothing may be changed or selected then.
bool IsSceneTaken(const MousePass& pass) {
    return IsGameShown(pass.program) || !pass.program.workerDone;
}

// Its right button takes the place of the camera's.
bool IsBendingNow(const MousePass& pass) {
    return IsBending(pass) && !IsSceneTaken(pass);
}

bool IsVegetalClick(const MousePass& pass) {
    return IsClick(pass) && pass.scene.vegetalEditMode;
}

// For tools that work on the faces or vertices of the current object. An instance only shows those
// of its source.
template <PassGoes (*apply)(MousePass&)>
PassGoes OnOwnMesh(MousePass& pass) {
    const Outcome checked = CheckOwnMeshes(pass.scene, CurrentTarget(pass.scene));
    if (IsDone(checked) || !CurrentObject(pass.scene)) {
        return apply(pass);
    }
    const bool isClick = IsClick(pass);
    if (isClick || (IsPress(pass) && IsKeyDown(pass, Key::Space))) {
        ShowStatusText(pass.program, checked.message);
    }
    if (isClick) { // selecting the object again would say something else
        ConsumeClick(pass);
        return PassGoes::NoFurther;
    }
    return PassGoes::On;
}

constexpr MouseTool mouseTools[] = {
    {IsBendingNow, ApplyBendStretchTool},
    {Always, ApplyRightDragOrbit},
    {IsSceneTaken, EndPass},
    {IsDrawingArtistMesh, DrawArtistMesh},
    {IsBuildingFaces, ApplySculptTool},
    {IsBrushing, OnOwnMesh<ApplySculptBrush>},
    {IsSpraying, ApplySprayTool},
    {IsAlphaLassoOn, ApplyAlphaPaintLasso},
    {IsMarkingByMapping, OnOwnMesh<ApplyMappingMarks>},
    {IsFreeRotationOn, RotateObjectWithMouse},

    // Also while faces or vertices are selected, which the node is to have.
    {IsNodeClick, EditNodeLinks},

    // Tools that drag.
    {IsObjectLassoOn, ApplyObjectLasso},
    {IsSelectingPaths, ApplyPathSelectTool},
    {IsVertexBrushOn, OnOwnMesh<ApplyVertexBrush>},
    {IsSelectingVertices, OnOwnMesh<ApplyVertexSelectTool>},
    {IsPickingMapPoints, OnOwnMesh<PickMapPoints>},
    {IsSelectingFaces, OnOwnMesh<ApplyFaceSelectTool>},
    {Always, ApplyLeftDragOrbit},

    // Tools that take a click; the last one gets what is left.
    {IsCreatingFaces, OnOwnMesh<ApplyCreateFacesTool>},
    {IsLightClick, ApplyLightClick},
    {IsBoneClick, ApplyBonesEditTool},
    {IsPullingThorns, OnOwnMesh<ApplyThornClick>},
    {IsPosingSegments, ApplySegmentClick},
    {IsPlacingClick, ApplyPlacingClick},
    {IsSurfacePlacingClick, ApplySurfacePlacingClick},
    {IsTexturePatchClick, OnOwnMesh<ApplyTexturePatchClick>},
    {IsVegetalClick, ApplyVegetalClick},
    {IsObjectClick, ApplyObjectClick},
};

} // namespace

std::span<const MouseTool> MouseToolList() {
    return mouseTools;
}
