#include "editor/shell/window_layout.h"

#include <algorithm>
#include <utility>

#include "editor/panel_kit/panel_column.h"
#include "editor/state/active_modes.h"
#include "engine/image/picture_files.h"
#include "platform/ui/look.h"

namespace {

constexpr float textureStripPoints = 140;

// The program's share. Each tab needs a texture of its own.
struct PanelSkin {
    bool isRead = false;
    ImageBuffer picture; // empty: there is none
};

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

void CreatePanelTextures(EditorProgram& program) {
    PanelSkin& skin = program.shares.Get<PanelSkin>();
    ImageBuffer& picture = skin.picture;
    if (!std::exchange(skin.isRead, true) &&
        LoadImageByExtension(JoinPath(program.folders.settings, "panels.png"), picture)) {
        ExpandGreyImage(picture);
    }
    if (!picture.pixels.empty() && !TextureExists(program.device, panelSkinTexture)) {
        CreateTexture(program.device, panelSkinTexture, picture.width, picture.height,
                      picture.pixels, picture.width, picture.height, 0);
    }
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
