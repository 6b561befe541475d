#include "editor/tools/object_clicks.h"

#include "editor/history/run_edit.h"
#include "editor/history/selection_lines.h"
#include "editor/state/chosen_texture.h"
#include "editor/state/command_ids.h"
#include "editor/state/editor_camera.h"
#include "editor/tools/measuring.h"
#include "editor/viewport/object_label.h"
#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/hash.h"

namespace {

// A tab's share: what the pointer was on when its textures were last looked at.
struct TextureCheck {
    uint64_t object = 0;
};

ObjectRef ObjectOf(const Picked& picked) {
    return {picked.pickedTableAdded, picked.object};
}

// It counts if it lies before what else was hit.
bool IsCursorOnShapePoint(const MousePass& pass, const Picked& picked) {
    const EditorInput& input = pass.program.input;
    const float reach = 10 * pass.program.layout.pixelsPerPoint;
    const Vec3 eye = CurrentEditor(pass.program).camera.cameraEye;
    const Projector project(pass.program.device);
    for (const Vec3& point : CurrentSession(pass.program).workbench->shapePath) {
        const ScreenPoint seen = project(point);
        if (seen.distance > 0 && std::abs(seen.x - static_cast<float>(input.mouseX)) < reach &&
            std::abs(seen.y - static_cast<float>(input.mouseY)) < reach) {
            return picked.object < 0 ||
                   Vec3Length(point - eye) < Vec3Length(picked.grabPoint - eye);
        }
    }
    return false;
}

// The objects keep their places to each other.
void SliceToPoint(MousePass& pass, const Vec3& point) {
    const float stepsInUnit = 20 / CloseUpScale(pass.scene);
    const std::vector<ObjectRef> objects = Targets(pass.scene);
    if (objects.empty()) {
        return;
    }
    OpenToolStep(pass, CommandId::QuickTransformStep);
    Vec3 middle;
    for (const ObjectRef object : objects) {
        middle += StandingPosition(ObjectOf(pass.scene, object)) *
                  (1 / static_cast<float>(objects.size()));
    }
    const auto snapped = [stepsInUnit](float value) {
        return std::trunc(value * stepsInUnit) / stepsInUnit;
    };
    std::vector<ObjectMove> moves;
    for (const ObjectRef object : objects) {
        const Object3D& mesh = ObjectOf(pass.scene, object);
        const Vec3 place = point + (StandingPosition(mesh) - middle);
        moves.push_back(
            {object,
             {{snapped(place.x), snapped(place.y), snapped(place.z)}, PlaceOf(mesh).rotation}});
    }
    Edit edit = CurrentEdit(pass.program);
    PlaceObjects(edit, moves);
    pass.modes.shapeEditState = -1;
    CurrentEditor(pass.program).animationPlayState = animationKeysMoved;
    ShowStatusText(pass.program, "SLICE TO SELECTED");
}

void Select(MousePass& pass, ObjectRef object) {
    ChooseObject(pass.program, object);
    if (pass.scene.multiSelectMode) {
        ToggleMark(pass.program, object);
    }
    ViewOf(pass.program).infoTextRequest = !pass.scene.multiSelectMode;
}

void ClickObject(MousePass& pass, const Picked& picked) {
    ObjectRef object = ObjectOf(picked);
    if (IsKeyDown(pass, Key::Shift)) {
        CurrentEditor(pass.program).camera.cameraFocusOffset =
            CurrentObject(pass.scene) == object ? picked.grabOffset : Vec3();
    }
    TakeMeasurePoint(pass.program, picked.grabPoint);
    // The marks of a multiple selection belong to one table.
    const bool mayBeAdded = pass.scene.editTargetAdded || !pass.scene.multiSelectMode;
    if (const std::optional<int> marker = MarkerUnderCursor(pass.program); marker && mayBeAdded) {
        object = {true, *marker};
    }
    ViewOf(pass.program).hover = picked;
    Select(pass, object);
    if (IsKeyDown(pass, Key::RightCtrl) && IsSlotUsed(pass.scene, {picked.pickedTexture})) {
        pass.modes.currentTexture = picked.pickedTexture;
        MarkInTextureStrip(pass.program, picked.pickedTexture);
    }
}

} // namespace

bool IsObjectClick(const MousePass& pass) {
    constexpr float groupTabsPoints = 32; // along the left edge
    const EditorModes& modes = pass.modes;
    const bool isPlacing = modes.poseVegetalMode || modes.poseAddedMode;
    const bool isEditingParts = pass.scene.vertexSelectMode || pass.scene.faceSelectMode ||
                                modes.faceCreationMode || modes.mapperEditMode || modes.sprayMode;
    return IsClick(pass) && pass.mouse.pickSuppressFrames >= 0 && !isPlacing && !isEditingParts &&
           !pass.scene.lightEditMode && !IsKeyDown(pass, Key::Space) &&
           static_cast<float>(pass.program.input.mouseX) >
               groupTabsPoints * pass.program.layout.pixelsPerPoint;
}

PassGoes ApplyObjectClick(MousePass& pass) {
    EditorProgram& program = pass.program;
    const Picked picked =
        ToggleAddedUnderCursor(pass.scene, CursorRay(program), ShownObjectsFilter(program), false,
                               CurrentEditor(program).operationJournal);
    const bool isHit = picked.object >= 0;
    ConsumeClick(pass);
    const bool comesNear = std::exchange(Keys(program).keyStates['W'], 0) != 0 && isHit;
    if (pass.modes.shapeEditState < 0 && IsCursorOnShapePoint(pass, picked)) {
        pass.modes.shapeEditState = 1;
    } else if (isHit && !IsKeyDown(pass, Key::LeftCtrl)) {
        ClickObject(pass, picked);
        if (comesNear) {
            constexpr float radii = 1.6f;
            pass.scene.orbitAngles.distance = radii * LookAtShown(program, ObjectOf(picked));
        }
    } else if (isHit && IsKeyDown(pass, Key::Shift)) {
        SliceToPoint(pass, picked.grabPoint);
    } else if (isHit && IsSlotUsed(pass.scene, {picked.pickedTexture})) {
        MarkInTextureStrip(program, picked.pickedTexture);
    }
    return PassGoes::NoFurther;
}

PassGoes ApplyVegetalClick(MousePass& pass) {
    std::array<int, 2>& selected = pass.scene.selectedObjectIndex;
    const int plant = PickVegetalUnderCursor(pass.scene, CursorRay(pass.program)).object;
    selected = {plant >= 0 ? plant : selected[0], selected[0]};
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void CheckHoveredTextures(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const ObjectRef object = ObjectOf(ViewOf(program).hover);
    const uint64_t hovered =
        ObjectExists(scene, object) && scene.textureLoading == nullptr
            ? HashNumbers(StateOf(scene, object).id, MeshOf(scene, object).changed.Stamp())
            : 0;
    uint64_t& checked = CurrentEditor(program).shares.Get<TextureCheck>().object;
    if (std::exchange(checked, hovered) != hovered && hovered != 0 &&
        HasTextureProblem(program.device, MeshOf(scene, object))) {
        ShowStatusText(program, "Error: This Object contains invalid texture indices.");
    }
}

void ChooseObject(EditorProgram& program, ObjectRef object) {
    WriteObjectSelection(program);
    SceneRecord& scene = CurrentScene(program);
    if (object.added != scene.editTargetAdded && scene.multiSelectMode) {
        ClearObjectMarks(scene);
        scene.multiSelectMode = false;
    }
    if (CurrentObject(scene) != object) {
        ViewportState& view = ViewOf(program);
        view.previousBoneId = std::exchange(view.selectedBoneId, -1);
    }
    MakeCurrent(scene, object);
    WriteObjectSelection(program);
    CurrentEditor(program).modes.shapeEditState = -1;
}

void ToggleMark(EditorProgram& program, ObjectRef object) {
    WriteObjectSelection(program);
    bool& isMarked = StateOf(CurrentScene(program), object).selected;
    isMarked = !isMarked;
    WriteObjectSelection(program);
}
