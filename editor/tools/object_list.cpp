#include "editor/tools/object_list.h"

#include <algorithm>
#include <cmath>

#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_camera.h"
#include "editor/tools/object_clicks.h"
#include "editor/viewport/object_label.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float rowPoints = 20, widthInRows = 10, barPoints = 16;

ObjectList& ListOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<ObjectList>();
}

int CountOf(const SceneRecord& scene, bool added) {
    return added ? AddedObjectCount(scene) : WorldObjectCount(scene);
}

bool IsPointerIn(const EditorInput& input, const PixelBox& box) {
    return input.cursorRegion == CursorRegion::Viewport &&
           Contains(box, static_cast<float>(input.mouseX), static_cast<float>(input.mouseY));
}

// ---- The mouse

void Slide(EditorProgram& program, ObjectList& list) {
    constexpr float stepOfFrame = 0.2f;
    bool& isOpen = CurrentEditor(program).modes.worldTreeShown;
    isOpen = isOpen && !InAnyMode(program, Mode::CodeEditor | Mode::Sculpt);
    const float goal = isOpen ? 1 : 0, step = stepOfFrame * program.input.frameStepFactor;
    list.shownPart = std::clamp(goal, list.shownPart - step, list.shownPart + step);
    if (list.shownPart != goal) {
        RequestFrame(program);
    }
}

void StartMultiSelection(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    ClearObjectMarks(scene);
    scene.multiSelectMode = true;
    if (const std::optional<ObjectRef> current = CurrentObject(scene)) {
        ToggleMark(program, *current);
    }
}

void ClickRow(EditorProgram& program, ObjectRef object) {
    constexpr float beyondRadius = 2, radiiBeyondSmall = 8;
    SceneRecord& scene = CurrentScene(program);
    if (HeldKeysOf(Keys(program)).ctrl && !scene.multiSelectMode &&
        object.added == scene.editTargetAdded) {
        StartMultiSelection(program);
    }
    ChooseObject(program, object);
    if (scene.multiSelectMode) {
        ToggleMark(program, object);
    } else if (program.input.doubleClicked) {
        const float radius = LookAtShown(program, object);
        const float beyond = std::min(radiiBeyondSmall * radius, beyondRadius);
        scene.orbitAngles.distance = radius + (radius > 0 ? beyond : beyondRadius);
    }
}

void UseMouse(EditorProgram& program, ObjectList& list, bool added) {
    EditorInput& input = program.input;
    const ObjectListHalf half = LayOutObjectList(program, added);
    const int count = CountOf(CurrentScene(program), added);
    int& scroll = list.objectListScroll[added];
    const bool isOnBar = IsPointerIn(input, half.bar), isOnRows = IsPointerIn(input, half.box);
    const float y = static_cast<float>(input.mouseY) - half.box.y - half.rowHeight;
    if (isOnBar || isOnRows) {
        input.panelMouseCapture = true;
        scroll += TakeWheelSteps(input);
    }
    if (input.pressed[leftButton] && isOnBar) {
        list.draggedBar = added;
    }
    if (list.draggedBar == added) {
        const float way = static_cast<float>(half.rows) * half.rowHeight;
        scroll = static_cast<int>(y / way * static_cast<float>(count)) - half.rows / 2;
        input.panelMouseCapture = true;
    }
    // The title stands for the row above the first one.
    if (input.pressed[leftButton] && isOnRows && count > 0 &&
        !InAnyMode(program, Mode::Working | Mode::Vegetals)) {
        const int row = std::min(static_cast<int>(std::floor(y / half.rowHeight)), half.rows - 1);
        ClickRow(program, {added, std::clamp(scroll + row, 0, count - 1)});
    }
}

void KeepCurrentInSight(EditorProgram& program, ObjectList& list) {
    const SceneRecord& scene = CurrentScene(program);
    const ObjectRef current = {scene.editTargetAdded, scene.selectedObjectIndex[0]};
    const int rows = LayOutObjectList(program, current.added).rows;
    int& scroll = list.objectListScroll[current.added];
    if (std::exchange(list.lastSelection, current) != current &&
        (current.index < scroll || current.index >= scroll + rows)) {
        scroll = current.index - 1;
    }
    for (const bool added : {false, true}) {
        list.objectListScroll[added] =
            std::clamp(list.objectListScroll[added], 0, std::max(CountOf(scene, added) - rows, 0));
    }
}

// ---- Drawing

TextStyle StyleOf(const EditorProgram& program, float points, Typeface face = Typeface::Regular) {
    return {static_cast<int>(std::lround(points * program.layout.pixelsPerPoint)), face};
}

std::string TagsOf(const SceneRecord& scene, ObjectRef object) {
    if (object.added) {
        const Object3D& mesh = ObjectOf(scene, object);
        return std::string(mesh.lod != nullptr ? " LOD" : "") +
               (mesh.impostorIndex >= 0 ? " IMPOSTOR" : "");
    }
    return std::string(scene.worldSkeletons[object.index] != nullptr ? " TREE" : "") +
           (scene.worldStates[object.index].boneList != nullptr ? " NODES" : "");
}

// With Shift it shows the object's number, with Ctrl how many textures it has.
void DrawRow(EditorProgram& program, const PixelBox& row, ObjectRef object, HeldKeys keys) {
    constexpr RgbColour white = {255, 255, 255}, numberColour = {160, 160, 255};
    constexpr RgbColour countColour = {153, 204, 204}, tagColour = {235, 120, 120};
    constexpr float smallPoints = 10, numberPoints = 30, currentAlpha = 0.12f, markedTint = 0.6f;
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = ObjectOf(scene, object);
    Canvas& canvas = program.shares.Get<Canvas>();
    const bool isCurrent = IsCurrentInView(scene, object);
    const bool isMarked = IsMarkedInView(program, object);
    if (isCurrent) {
        FillBox(canvas, row, white, 0, currentAlpha);
    }

    PixelBox rest = Inset(row, row.height / 4, 0);
    const TextStyle small = StyleOf(program, smallPoints);
    if (keys.shift) {
        DrawLabel(canvas, rest, std::to_string(object.index), small, numberColour);
        rest.x += numberPoints * program.layout.pixelsPerPoint;
        rest.width -= numberPoints * program.layout.pixelsPerPoint;
    }
    const auto drawAtEnd = [&](const std::string& text, RgbColour colour) {
        if (!text.empty()) {
            DrawLabel(canvas, rest, text, small, colour, TextAlign::Right);
            rest.width -= TextWidth(canvas, text, small);
        }
    };
    drawAtEnd(keys.ctrl ? " [" + std::to_string(CountObjectTextures(mesh)) + "]" : "", countColour);
    drawAtEnd(TagsOf(scene, object), tagColour);
    const RgbColour colour =
        isCurrent ? MixColours(AccentColour(), white, 0.4f) : RgbColour{180, 180, 180};
    TextStyle nameStyle = StyleOf(program, Look::fontPoints);
    nameStyle.keepsEnd = true;
    DrawLabel(canvas, rest, (isMarked ? "*" : "") + mesh.name, nameStyle,
              MixColours(colour, white, isMarked ? markedTint : 0));
}

void DrawHalf(EditorProgram& program, const ObjectList& list, bool added) {
    constexpr RgbColour ground = {51, 51, 51};
    constexpr float rowAlphas[] = {0.88f, 0.95f}, titlePoints = 11;
    Canvas& canvas = program.shares.Get<Canvas>();
    ObjectListHalf half = LayOutObjectList(program, added);
    const HeldKeys keys =
        IsPointerIn(program.input, half.box) ? HeldKeysOf(Keys(program)) : HeldKeys();
    const float slid = (1 - list.shownPart) * (half.box.width + half.bar.width);
    half.box.x += slid;
    half.bar.x += slid;
    const int count = CountOf(CurrentScene(program), added), first = list.objectListScroll[added];
    const float height = half.rowHeight, bottom = half.box.y + half.box.height;

    PixelBox row = {half.box.x, half.box.y, half.box.width, height};
    FillBox(canvas, row, {20, 20, 20});
    DrawLabel(canvas, Inset(row, height / 4, 0), added ? "ADDITIONNALS" : "WORLD OBJECTS",
              StyleOf(program, titlePoints, Typeface::Bold), AccentColour());
    for (int i = 0; (row.y += height) < bottom; i++) {
        row.height = std::min(height, bottom - row.y);
        FillBox(canvas, row, ground, 0, rowAlphas[i % 2]);
        if (i < half.rows && first + i < count) {
            DrawRow(program, row, {added, first + i}, keys);
        }
    }

    FillBox(canvas, half.bar, {}, 0, 0.45f);
    if (count > 0) {
        const float way = half.bar.height - height, all = static_cast<float>(count);
        const float length = std::clamp(way * static_cast<float>(half.rows) / all, height, way);
        const float top = std::min(way * static_cast<float>(first) / all, way - length);
        const PixelBox thumb = {half.bar.x, half.bar.y + height + top, half.bar.width, length};
        FillBox(canvas, Inset(thumb, thumb.width / 4, 2), AccentColour(), thumb.width / 4, 0.6f);
    }
}

} // namespace

ObjectListHalf LayOutObjectList(const EditorProgram& program, bool added) {
    const EditorLayout& layout = program.layout;
    const float row = std::round(rowPoints * layout.pixelsPerPoint);
    const float bar = std::round(barPoints * layout.pixelsPerPoint);
    const float height = std::max(
        std::ceil(static_cast<float>(layout.viewportHeight - layout.viewTop) / 2), 2 * row);
    const float x = static_cast<float>(layout.viewportWidth) - widthInRows * row;
    const float y = static_cast<float>(layout.viewTop) + (added ? height : 0);
    return {{x, y, widthInRows * row, height},
            {x - bar, y, bar, height},
            row,
            static_cast<int>(height / row) - 1};
}

void ToggleObjectList(EditorProgram& program) {
    bool& isOpen = CurrentEditor(program).modes.worldTreeShown;
    isOpen = !isOpen;
}

void UpdateObjectList(EditorProgram& program) {
    ObjectList& list = ListOf(program);
    if (InAnyMode(program, Mode::Game | Mode::Module)) {
        return;
    }
    Slide(program, list);
    if (list.shownPart == 0) {
        return;
    }
    UseMouse(program, list, false);
    UseMouse(program, list, true);
    if (!program.input.mouseButtons[leftButton]) {
        list.draggedBar.reset();
    }
    KeepCurrentInSight(program, list);
}

void DrawObjectListPanel(EditorProgram& program) {
    const ObjectList& list = ListOf(program);
    if (list.shownPart == 0 || InAnyMode(program, Mode::Game | Mode::Module)) {
        return;
    }
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    DrawHalf(program, list, false);
    DrawHalf(program, list, true);
    EndCanvas(canvas);
}
