#include "editor/tools/group_tabs.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "editor/tools/selection_regions.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/measures.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float thicknessPoints = 32;

float PixelsPerPoint(const EditorProgram& program) {
    return program.layout.pixelsPerPoint * ((program.settings.rightPanelScale - 1) * 0.35f + 1);
}

int ShownGroup(const SceneRecord& scene) {
    return scene.currentGroup >= 0 && scene.currentGroup < groupCount ? scene.currentGroup : 0;
}

// With the keys held that drag a region, the pointer belongs to the view up to its edge.
bool CanReachTabs(EditorProgram& program) {
    const EditorInput& input = program.input;
    return input.cursorRegion == CursorRegion::Viewport && !input.panelMouseCapture &&
           !RegionShapeOfKeys(Keys(program));
}

void SlideStrip(EditorProgram& program, float& offset) {
    constexpr float pointsOfFrame = 1.5f;
    const EditorInput& input = program.input;
    const float scale = PixelsPerPoint(program), thickness = thicknessPoints * scale;
    const bool isNear = CanReachTabs(program) && static_cast<float>(input.mouseX) < thickness;
    const float step = (isNear ? 1.0f : -1.0f) * pointsOfFrame * scale * input.frameStepFactor;
    const float old = offset;
    offset = std::clamp(std::clamp(offset, -thickness, 0.0f) + step, -thickness, 0.0f);
    if (offset != old) {
        RequestFrame(program);
    }
}

void DrawTab(Canvas& canvas, const SceneRecord& scene, const GroupTab& tab, int group,
             bool isHovered, std::string_view label) {
    const bool isShown = group == ShownGroup(scene);
    const float gap = std::max(std::round(tab.box.width / 16), 1.0f);
    // The others are narrower.
    PixelBox face = Inset(tab.box, gap / 2, gap / 2);
    face.width *= isShown ? 1 : 0.7f;
    const RgbColour colour = isHovered ? AccentColour() : Look::frameRaised;
    FillFramedBox(canvas, face, colour, isShown ? Look::frameMuted : Look::frame, 2 * gap);
    const int pixels = static_cast<int>(std::lround(tab.box.width * 0.4f));
    DrawUprightLabel(canvas, Inset(face, 0, 2 * gap), label, {pixels}, ReadableOn(colour));
    for (int other = 0; other < groupCount && isShown; other++) {
        const PixelBox& cell = tab.cells[other];
        constexpr RgbColour light = {255, 255, 255}, dark = {0, 0, 0}, chosen = {230, 40, 30};
        FillFramedBox(canvas, cell, dark, light, 0, gap / 2);
        if ((scene.partitionCells[group] >> other & 1) != 0) {
            FillBox(canvas, Inset(cell, cell.width / 4, cell.height / 4), chosen);
        }
    }
}

// A press on a cell or a tab is used up.
void ClickTabs(EditorProgram& program, const std::array<GroupTab, groupCount>& tabs, int hovered) {
    EditorInput& input = program.input;
    if (hovered < 0 || !std::exchange(input.pressed[leftButton], false)) {
        return;
    }
    input.mouseButtons[leftButton] = false;
    RequestFrame(program);
    SceneRecord& scene = CurrentScene(program);
    const int shown = ShownGroup(scene);
    for (int other = 0; other < groupCount && hovered == shown; other++) {
        if (Contains(tabs[shown].cells[other], static_cast<float>(input.mouseX),
                     static_cast<float>(input.mouseY))) {
            RunEdit(program, CommandId::PanelStep, [shown, other](Edit& edit) {
                edit.scene.partitionCells[shown] ^= 1 << other;
                return Done();
            });
        }
    }
    ShowGroup(scene, hovered);
    LeaveHiddenObject(program);
}

} // namespace

std::array<GroupTab, groupCount> LayOutGroupTabs(EditorProgram& program) {
    constexpr float shownPart = 137.0f / 437, otherPart = 100.0f / 437;
    constexpr float cellPoints = 12, cellStep = 14, cellMargin = 3;
    const EditorLayout& layout = program.layout;
    const float scale = PixelsPerPoint(program);
    const auto top = static_cast<float>(layout.viewTop);
    const float length = std::max(static_cast<float>(layout.viewportHeight) - top, 0.0f);
    const int shown = ShownGroup(CurrentScene(program));
    std::array<GroupTab, groupCount> tabs;
    float y = top;
    for (int i = 0; i < groupCount; i++) {
        const float height = std::round(length * (i == shown ? shownPart : otherPart));
        tabs[i].box = {0, y, std::round(thicknessPoints * scale), height};
        for (int cell = 0; cell < groupCount; cell++) {
            const auto placeOf = [&](int step) {
                return std::round((cellMargin + cellStep * static_cast<float>(step)) * scale);
            };
            tabs[i].cells[cell] = {placeOf(cell % 2), y + placeOf(cell / 2),
                                   std::round(cellPoints * scale), std::round(cellPoints * scale)};
        }
        y += height;
    }
    return tabs;
}

void DrawGroupTabs(EditorProgram& program) {
    constexpr float shortestForLabel = 110; // points
    if (InAnyMode(program, Mode::Game | Mode::CodeEditor | Mode::Module)) {
        return;
    }
    float& offset = program.shares.Get<GroupStrip>().groupStripOffset;
    SlideStrip(program, offset);
    const std::array<GroupTab, groupCount> tabs = LayOutGroupTabs(program);
    if (offset <= -tabs[0].box.width) {
        return;
    }
    const EditorInput& input = program.input;
    int hovered = -1;
    for (int i = 0; i < groupCount && CanReachTabs(program) && program.workerDone; i++) {
        const bool isIn = Contains(tabs[i].box, static_cast<float>(input.mouseX),
                                   static_cast<float>(input.mouseY));
        hovered = isIn ? i : hovered;
    }
    ClickTabs(program, tabs, hovered);

    const SceneRecord& scene = CurrentScene(program);
    const bool hasRoom = tabs[ShownGroup(scene) == 0 ? 1 : 0].box.height >=
                         shortestForLabel * PixelsPerPoint(program);
    constexpr std::string_view labels[] = {"First Group", "Second Group", "Third Group",
                                           "Fourth Group"};
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    for (int i = 0; i < groupCount; i++) {
        GroupTab tab = tabs[i];
        tab.box.x += offset;
        for (PixelBox& cell : tab.cells) {
            cell.x += offset;
        }
        const std::string_view label = labels[i];
        DrawTab(canvas, scene, tab, i, i == hovered,
                hasRoom ? label : label.substr(0, label.find(' ')));
    }
    EndCanvas(canvas);
}

void ShowGroup(SceneRecord& scene, int group) {
    const int shown = ShownGroup(scene);
    if (group == shown || group < 0 || group >= groupCount) {
        return;
    }
    scene.groupSelections[shown] = {scene.selectedObjectIndex[0], scene.editTargetAdded};
    scene.currentGroup = group;
    scene.editTargetAdded = scene.groupSelections[group].isAdded;
    scene.selectedObjectIndex.fill(scene.groupSelections[group].object);
    if (const std::optional<ObjectRef> current = CurrentObject(scene)) {
        const float radius = ObjectRadius(MeshOf(scene, *current));
        scene.orbitAngles.distance = radius > 0 ? 2 * radius : scene.orbitAngles.distance;
    }
}
