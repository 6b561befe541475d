#include "editor/tools/replicate_tools.h"

#include <utility>

#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/object_thumbnails.h"
#include "editor/tools/placing_tools.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/banks/replicate_patches.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/bank_objects.h"

namespace {

// A tab's share.
struct SegmentStart {
    std::optional<Vec3> point; // of the first click
    ThumbnailBuffer preview;
};

std::optional<Vec3> PointUnderCursor(EditorProgram& program) {
    return PickObjectForPlacing(CurrentScene(program), CursorRay(program), PlacingFilter(program))
        .pickedPoint;
}

SegmentPose PoseTo(EditorProgram& program, const Vec3& from, const Vec3& to) {
    return {.from = from, .to = to, .stretches = HeldKeysOf(Keys(program)).shift};
}

} // namespace

bool IsPullingThorns(const MousePass& pass) {
    const ImpostorModes& modes = pass.program.shares.Get<ImpostorModes>();
    return IsClick(pass) && modes.pigneBosseMode != 0 && modes.segmentPoseMode == 0;
}

PassGoes ApplyThornClick(MousePass& pass) {
    constexpr int dent = 1;
    const Picked picked = PickCurrentObjectHits(pass.scene, CursorRay(pass.program));
    if (picked.object >= 0 && picked.pickedFaceIndex >= 0) {
        ImpostorModes& modes = pass.program.shares.Get<ImpostorModes>();
        const ThornOptions options = {picked.pickedFaceIndex, picked.grabPoint,
                                      modes.pigneBosseMode == dent};
        modes.pigneBosseUsed = true;
        RunEdit(pass.program, CommandId::PanelStep,
                [options](Edit& edit) { return PullThorn(edit, options); });
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

bool IsPosingSegments(const MousePass& pass) {
    return IsClick(pass) && pass.modes.poseAddedMode &&
           pass.program.shares.Get<ImpostorModes>().segmentPoseMode != 0;
}

PassGoes ApplySegmentClick(MousePass& pass) {
    std::optional<Vec3>& start = CurrentEditor(pass.program).shares.Get<SegmentStart>().point;
    if (const std::optional<Vec3> point = PointUnderCursor(pass.program)) {
        if (start) {
            const SegmentPose pose = PoseTo(pass.program, *std::exchange(start, {}), *point);
            RunEdit(pass.program, CommandId::AddAddedStep,
                    [pose](Edit& edit) { return PlaceOnSegment(edit, pose); },
                    {.refusalAsTip = true});
        } else {
            start = point;
        }
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void DrawReplicateTools(EditorProgram& program) {
    SegmentStart& segment = CurrentEditor(program).shares.Get<SegmentStart>();
    const ImpostorModes& modes = program.shares.Get<ImpostorModes>();
    const bool posesSegments =
        CurrentEditor(program).modes.poseAddedMode && modes.segmentPoseMode != 0;
    if (!posesSegments || program.input.mouseButtons[rightButton]) {
        segment = {};
    }
    if (InAnyMode(program, Mode::Locked) || program.input.cursorRegion != CursorRegion::Viewport ||
        program.input.panelMouseCapture) {
        return;
    }
    if (!posesSegments) {
        const Picked picked = modes.pigneBosseMode != 0
                                  ? PickCurrentObjectHits(CurrentScene(program), CursorRay(program))
                                  : Picked();
        if (picked.object >= 0) {
            DrawCursorRing(program, picked.grabPoint);
        }
        return;
    }
    const std::optional<Vec3> point = PointUnderCursor(program);
    if (!point) {
        return;
    }
    const Object3D* shape = FindStock(CurrentEdit(program), Stock::Replicate);
    if (segment.point && shape != nullptr) {
        RefreshThumbnail(program, segment.preview, *shape, true);
        ResetViewStates(program.device);
        SetWorldMatrix(program.device,
                       SegmentPlace(*shape, PoseTo(program, *segment.point, *point)));
        SetRenderState(program.device, renderBlend, blendAlpha);
        DrawViewBuffer(program, segment.preview.buffer.get());
        ResetViewStates(program.device);
    }
    DrawCursorRing(program, *point);
}
