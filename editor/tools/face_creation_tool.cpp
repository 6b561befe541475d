#include "editor/tools/face_creation_tool.h"

#include "editor/history/run_edit.h"
#include "editor/tools/click_pickers.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/meshes/face_creation.h"
#include "engine/scene/scene_record.h"

namespace {

std::optional<int> VertexUnderCursor(EditorProgram& program) {
    constexpr float reachPoints = 10;
    const EditorInput& input = program.input;
    if (input.cursorRegion != CursorRegion::Viewport || input.panelMouseCapture) {
        return std::nullopt;
    }
    const Vec2 pointer = {static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)};
    const float reach = reachPoints * program.layout.pixelsPerPoint;
    const Vec2 way = {reach, reach};
    return PickVertexNearBoxCentre(program, pointer - way, pointer + way);
}

void CreatePickedFace(MousePass& pass, const std::vector<int>& picks) {
    const NewFace face = {.vertices = {picks[0], picks[1], picks[2]},
                          .texture = pass.modes.currentTexture,
                          .isAdded = pass.scene.editTargetAdded};
    RunEdit(pass.program, CommandId::CreateFaces,
            [face](Edit& edit) { return CreateFace(edit, face); }, {.refusalAsTip = true});
}

} // namespace

bool IsCreatingFaces(const MousePass& pass) {
    return pass.modes.faceCreationMode && CurrentObject(pass.scene);
}

PassGoes ApplyCreateFacesTool(MousePass& pass) {
    constexpr size_t cornerCount = 3;
    ViewportState& view = ViewOf(pass.program);
    if (pass.program.input.pressed[rightButton] && !view.facePickList.empty()) {
        view.facePickList.clear();
        RequestFrame(pass.program);
    }
    const std::optional<int> hovered =
        pass.mouse.buttonHeld ? std::nullopt : VertexUnderCursor(pass.program);
    if (std::exchange(view.faceHoverVertex, hovered) != hovered) {
        RequestFrame(pass.program);
    }
    if (!IsClick(pass)) {
        return PassGoes::On;
    }
    if (hovered) {
        view.facePickList.push_back(*hovered);
    }
    if (view.facePickList.size() >= cornerCount) {
        CreatePickedFace(pass, std::exchange(view.facePickList, {}));
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}
