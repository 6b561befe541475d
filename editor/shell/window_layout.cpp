#include "editor/shell/window_layout.h"

#include <algorithm>

#include "editor/panel_kit/panel_column.h"
#include "editor/state/active_modes.h"
#include "platform/ui/look.h"

namespace {

constexpr float textureStripPoints = 140;

bool& PanelColumnSwitch(EditorProgram& program) {
    return InAnyMode(program, Mode::Game) ? program.shares.Get<PanelColumn>().panelsDuringPlay
                                          : program.layout.panelColumnShown;
}

} // namespace

void RelayoutWindows(EditorProgram& program, int width, int height) {
    EditorLayout& layout = program.layout;
    layout.screenWidth = width;
    layout.screenHeight = height;
    layout.pixelsPerPoint = DesktopScale();
    if (!InAnyMode(program, Mode::Game)) {
        program.shares.Get<PanelColumn>().panelsDuringPlay = false;
    }
    const PanelMetrics metrics = CurrentPanelMetrics(program);
    layout.rightPanelWidth = IsPanelColumnVisible(program) ? metrics.panelColumnWidth : 0;
    const float stripHeight =
        layout.textureStripShown ? textureStripPoints * metrics.interfaceScale : 0;
    layout.viewportWidth = std::max(width - static_cast<int>(layout.rightPanelWidth), 1);
    layout.viewportHeight = std::max(height - static_cast<int>(stripHeight), layout.viewTop + 1);
}

bool IsPanelColumnVisible(EditorProgram& program) {
    return PanelColumnSwitch(program) && !Panels(program).empty();
}

void TogglePanelColumn(EditorProgram& program) {
    bool& isShown = PanelColumnSwitch(program);
    isShown = !isShown;
}

CursorRegion HitTestCursorRegion(const EditorLayout& layout, int x, int y) {
    if (x < 0 || y < 0 || x >= layout.screenWidth || y >= layout.screenHeight) {
        return CursorRegion::Elsewhere;
    }
    if (x >= layout.viewportWidth) {
        return CursorRegion::PanelColumn;
    }
    if (y >= layout.viewportHeight) {
        return CursorRegion::TextureStrip;
    }
    return y >= layout.viewTop ? CursorRegion::Viewport : CursorRegion::Elsewhere;
}

void SetFullViewport(EditorProgram& program) {
    SetViewport(program.device, 0, 0, program.layout.screenWidth, program.layout.screenHeight);
}
