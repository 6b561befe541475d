#include "editor/shell/tool_keys.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "editor/panels/mapping_window.h"
#include "editor/state/active_modes.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/mouse_tools.h"
#include "editor/tools/vertex_brush.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"

namespace {

// ---- With Ctrl, or the space bar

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

// ---- Without Ctrl

template <unsigned modes>
bool In(EditorProgram& program) {
    return !HeldKeysOf(Keys(program)).ctrl && InAnyMode(program, modes);
}

struct ToolKeys {
    bool (*areRead)(EditorProgram&);
    std::string_view characters; // letters and digits
    std::span<const int> others = {};
};

constexpr int onlySpace[] = {Key::Space};
constexpr int weightKeys[] = {Key::PadAdd, Key::PadSubtract};
constexpr int copyKeys[] = {Key::Left,   Key::Right,    Key::Up,   Key::Down,
                            Key::PageUp, Key::PageDown, Key::Space};
constexpr int buildingKeys[] = {Key::Left,     Key::Right,  Key::Up,       Key::Down,
                                Key::PageUp,   Key::Space,  Key::Return,   Key::Tab,
                                Key::PageDown, Key::Delete, Key::Backspace};
constexpr int brushKeys[] = {Key::PadAdd,    Key::PadSubtract, Key::PadMultiply,
                             Key::PadDivide, Key::Plus,        Key::Minus,
                             Key::Slash,     Key::Tab,         Key::Space};

constexpr ToolKeys toolKeys[] = {{IsSelectingRegion, "CDFS"},
                                 {IsBrushingVertices, "CQWX"},
                                 {IsClickingFaces, "CDFX"},
                                 {IsPlacingImpostors, "CD"},

                                 {In<Mode::Sculpt>, "ILMOPUXYZ", buildingKeys},
                                 {In<Mode::Brush>, "WXYZ", brushKeys},
                                 {In<Mode::Spray>, "CWX", onlySpace},
                                 {In<Mode::Deforming>, "X", onlySpace},
                                 {In<Mode::PasteAdded>, "234CLWXYZ", copyKeys},
                                 {IsPaintingWeights, "CQWX", weightKeys}};

} // namespace

bool IsKeyOfTool(EditorProgram& program, int key) {
    if (InAnyMode(program, Mode::Locked | Mode::Typing | Mode::Covering)) {
        return false;
    }
    const bool isCharacter = (key >= 'A' && key <= 'Z') || (key >= '0' && key <= '9');
    const auto names = [&](const ToolKeys& tool) {
        return isCharacter ? tool.characters.find(static_cast<char>(key)) != tool.characters.npos
                           : std::ranges::find(tool.others, key) != tool.others.end();
    };
    return IsKeyOfMap(program, key) || std::ranges::any_of(toolKeys, [&](const ToolKeys& tool) {
               return names(tool) && tool.areRead(program);
           });
}
