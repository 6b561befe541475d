// The tools of the 3D view, in the order in which they get the mouse.

#include "editor/tools/click_pickers.h"
#include "editor/tools/free_rotation.h"
#include "editor/tools/mapping_marks.h"
#include "editor/tools/mouse_tools.h"
#include "editor/tools/object_clicks.h"
#include "editor/tools/object_lasso.h"
#include "editor/tools/part_selection.h"
#include "editor/tools/path_selection.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/sculpting_tool.h"
#include "editor/viewport/view_state.h"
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

// It works with the left button by itself, while its overlays are drawn.
bool HasOwnBrush(const MousePass& pass) {
    return pass.modes.sculptMode;
}

bool IsVegetalClick(const MousePass& pass) {
    return IsClick(pass) && pass.scene.vegetalEditMode && !pass.modes.placingSuppressed;
}

constexpr MouseTool mouseTools[] = {
    {Always, ApplyRightDragOrbit},
    {IsSceneTaken, EndPass},
    {HasOwnBrush, EndPass},
    {IsBrushing, ApplySculptBrush},
    {IsMarkingByMapping, ApplyMappingMarks},
    {IsFreeRotationOn, RotateObjectWithMouse},

    // Tools that drag.
    {IsObjectLassoOn, ApplyObjectLasso},
    {IsSelectingPaths, ApplyPathSelectTool},
    {IsSelectingVertices, ApplyVertexSelectTool},
    {IsSelectingFaces, ApplyFaceSelectTool},
    {Always, ApplyLeftDragOrbit},

    // Tools that take a click; the last one gets what is left.
    {IsLightClick, ApplyLightClick},
    {IsBoneClick, ApplyBonesEditTool},
    {IsPlacingClick, ApplyPlacingClick},
    {IsVegetalClick, ApplyVegetalClick},
    {IsObjectClick, ApplyObjectClick},
};

} // namespace

std::span<const MouseTool> MouseToolList() {
    return mouseTools;
}
