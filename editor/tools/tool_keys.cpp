#include "editor/tools/tool_keys.h"

#include <algorithm>
#include <string_view>

#include "editor/state/active_modes.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/mouse_tools.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"

namespace {

// They keep the shortcut while the pointer is beside all objects.
Picked PickUnderPointer(EditorProgram& program) {
    if (program.input.cursorRegion != CursorRegion::Viewport) {
        return {};
    }
    SetEditorView(program);
    return PickPointUnderCursor(CurrentScene(program), CursorRay(program));
}

bool IsOverCurrentObject(EditorProgram& program) {
    const std::optional<ObjectRef> object = CurrentObject(CurrentScene(program));
    const Picked picked = PickUnderPointer(program);
    return object && object == ObjectRef{picked.pickedTableAdded, picked.object};
}

// Of parts, before it begins and while it is dragged.
bool IsSelectingRegion(EditorProgram& program) {
    return InAnyMode(program, Mode::Vertices | Mode::Faces) &&
           (HeldKeysOf(Keys(program)).space ||
            program.shares.Get<MouseToolState>().selectionDragActive);
}

bool IsBrushingVertices(EditorProgram& program) {
    return Keys(program).keyStates[Key::LeftCtrl] != 0 && !HeldKeysOf(Keys(program)).shift &&
           InAnyMode(program, Mode::Vertices) && !InAnyMode(program, Mode::Multiple) &&
           IsOverCurrentObject(program);
}

bool IsClickingFaces(EditorProgram& program) {
    const HeldKeys held = HeldKeysOf(Keys(program));
    return held.ctrl && !held.shift && InAnyMode(program, Mode::Faces) &&
           !InAnyMode(program, Mode::Multiple) && IsOverCurrentObject(program);
}

bool IsPlacingImpostors(EditorProgram& program) {
    const EditorModes& modes = CurrentEditor(program).modes;
    return HeldKeysOf(Keys(program)).ctrl && modes.poseAddedMode &&
           modes.placingMode == static_cast<int>(ImpostorMode::SillyImpostors) &&
           PickUnderPointer(program).object >= 0;
}

struct ToolKeys {
    std::string_view keys;
    bool (*areRead)(EditorProgram&);
};

constexpr ToolKeys toolKeys[] = {{"CDFS", IsSelectingRegion},
                                 {"CQWX", IsBrushingVertices},
                                 {"CDFX", IsClickingFaces},
                                 {"CD", IsPlacingImpostors}};

} // namespace

bool IsKeyOfTool(EditorProgram& program, int key) {
    const bool isLetter = key >= 'A' && key <= 'Z';
    return isLetter && !InAnyMode(program, Mode::Locked | Mode::Typing) &&
           std::ranges::any_of(toolKeys, [&](const ToolKeys& tool) {
               return tool.keys.find(static_cast<char>(key)) != tool.keys.npos &&
                      tool.areRead(program);
           });
}
