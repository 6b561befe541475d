#include "editor/panels/texture_strip.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/dialogs/texture_dialogs.h"
#include "editor/panel_kit/gliding.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/state/chosen_texture.h"
#include "editor/state/editor_program.h"
#include "editor/tools/click_pickers.h"
#include "engine/render/batch_2d.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_use.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr float cellHeight = 96, cellGap = 16, topGap = 10; // points

struct StripCell {
    int slot = 0;
    PixelBox box;
};

std::vector<StripCell> PlaceCells(EditorProgram& program, float scale) {
    const SceneRecord& scene = CurrentScene(program);
    float x = cellGap * scale + program.shares.Get<TextureStrip>().textureStripOffset;
    const float y = static_cast<float>(program.layout.viewportHeight) + topGap * scale;
    std::vector<StripCell> cells;
    for (int slot = 0; slot < textureSlotCount; slot++) {
        const PictureShape picture = *scene.textureSlots[slot].picture;
        if (scene.textureSlots[slot].used && picture.height > 0) {
            const float width = cellHeight * scale * static_cast<float>(picture.width) /
                                static_cast<float>(picture.height);
            cells.push_back({slot, {x, y, std::round(width), std::round(cellHeight * scale)}});
            x += std::round(width) + cellGap * scale;
        }
    }
    return cells;
}

// The number of the marked texture.
int FollowMark(EditorProgram& program, float scale) {
    TextureChoice& choice = CurrentEditor(program).shares.Get<TextureChoice>();
    const int current = CurrentEditor(program).modes.currentTexture;
    if (std::exchange(choice.currentTexture, current) != current) {
        choice.markedTexture = current;
    }
    if (std::exchange(choice.isSought, false)) {
        const std::vector<StripCell> cells = PlaceCells(program, scale);
        const auto sought = std::ranges::find(cells, choice.markedTexture, &StripCell::slot);
        if (sought != cells.end()) {
            const auto place = static_cast<float>(program.layout.viewportWidth / 3);
            float& offset = program.shares.Get<TextureStrip>().textureStripOffset;
            offset = std::min(offset + place - sought->box.x, 0.0f);
        }
    }
    return choice.markedTexture;
}

std::string DescribeTexture(SceneRecord& scene, int slot) {
    const PictureShape picture = *scene.textureSlots[slot].picture;
    std::string text = Joined("TEXTURE ", slot, ":(", picture.width, ",", picture.height, ")");
    if (scene.bumpSlots[slot].used) {
        const PictureShape heights = *scene.bumpSlots[slot].picture;
        text += Joined("\nBUMP:(", heights.width, ",", heights.height, ")");
    }
    return text + (FindShownTextures(scene)[slot] ? "\nUSED" : "");
}

void ClickTexture(EditorProgram& program, int slot) {
    constexpr int texturesCommand = 40083;
    CurrentEditor(program).modes.currentTexture = slot;
    CurrentEditor(program).shares.Get<TextureChoice>().markedTexture = slot;
    if (Keys(program).keyStates[Key::Ctrl] != 0) {
        SelectObjectByTexture(program, slot);
    } else if (std::exchange(program.input.doubleClicked, false)) {
        TexturesDialog(program, texturesCommand, slot);
    } else {
        ShowStatusText(program, DescribeTexture(CurrentScene(program), slot));
    }
}

void DrawCell(EditorProgram& program, Canvas& canvas, const StripCell& cell, bool isChosen,
              float scale) {
    const PixelBox& box = cell.box;
    if (isChosen) {
        FillBox(canvas, Inset(box, -5 * scale, -5 * scale), AccentColour());
    }
    FillBox(canvas, Inset(box, -1, -1), {255, 255, 255});
    SetCurrentTexture(program.device, transparencyTexture);
    DrawQuad2D(program.device, box.x, box.y, box.width, box.height, 0, 0,
               4 * box.width / box.height, 4, 1, 1, 1);
    SetCurrentTexture(program.device, cell.slot);
    DrawQuad2DAlpha(program.device, box.x, box.y, box.width, box.height, 0, 0, 1, 1, 1, 1, 1, 1);
}

} // namespace

void ToggleTextureStrip(EditorProgram& program) {
    program.layout.textureStripShown = !program.layout.textureStripShown;
    RequestFrame(program);
}

void DrawTextureStrip(EditorProgram& program) {
    constexpr float labelHeight = 18;
    const EditorLayout& layout = program.layout;
    if (!layout.textureStripShown) {
        return;
    }
    TextureStrip& strip = program.shares.Get<TextureStrip>();
    const PanelMetrics metrics = CurrentPanelMetrics(program);
    const float scale = metrics.interfaceScale;
    const float width = static_cast<float>(layout.viewportWidth);
    const int marked = FollowMark(program, scale);
    const std::vector<StripCell> cells = PlaceCells(program, scale);
    if (!cells.empty()) { // the last one stays in sight
        const float end = cells.back().box.x + cells.back().box.width - strip.textureStripOffset;
        const float least = std::min(width - end - cellGap * scale, 0.0f);
        strip.textureStripOffset = std::max(strip.textureStripOffset, least);
    }

    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas,
            {0, static_cast<float>(layout.viewportHeight), width,
             static_cast<float>(layout.screenHeight - layout.viewportHeight)},
            Look::frame);
    EditorInput& input = program.input;
    const bool isInStrip = input.cursorRegion == CursorRegion::TextureStrip;
    // A command of the menu over the strip works on the texture that the menu was opened on.
    const bool mayChoose = isInStrip && program.postedCommands.empty();
    if (mayChoose) {
        ChosenTexture(program) = -1; // between the textures: "Paste" makes a new one
    }
    for (const StripCell& cell : cells) {
        if (cell.box.x + cell.box.width < 0 || cell.box.x > width) {
            continue;
        }
        DrawCell(program, canvas, cell, cell.slot == marked, scale);
        DrawLabel(canvas,
                  {cell.box.x, cell.box.y + cell.box.height + 4 * scale, cell.box.width,
                   labelHeight * scale},
                  std::to_string(cell.slot), PanelTextStyle(metrics), Look::frameMuted,
                  TextAlign::Centre);
        const bool isHovered = isInStrip && Contains(cell.box, static_cast<float>(input.mouseX),
                                                     static_cast<float>(input.mouseY));
        if (isHovered && mayChoose) {
            ChosenTexture(program) = cell.slot;
        }
        if (isHovered && program.workerDone && std::exchange(input.pressed[leftButton], false)) {
            ClickTexture(program, cell.slot);
            RequestFrame(program);
        }
    }
    EndCanvas(canvas);
}

void ScrollTextureStrip(EditorProgram& program) {
    constexpr float speedOfNotch = -15, speedOfPixel = 0.5f, keptSpeed = 0.9f;
    constexpr float tremblePoints = 3;
    if (!program.layout.textureStripShown || !program.workerDone) {
        return;
    }
    TextureStrip& strip = program.shares.Get<TextureStrip>();
    EditorInput& input = program.input;
    const int moved = input.mouseX - std::exchange(strip.pointerX, input.mouseX);
    if (input.cursorRegion == CursorRegion::TextureStrip) {
        strip.textureStripVelocity += speedOfNotch * std::exchange(input.wheelStep, 0.0f);
        if (input.mouseButtons[rightButton] && !input.pressed[rightButton]) {
            strip.draggedPixels += std::abs(moved);
            strip.textureStripVelocity += speedOfPixel * static_cast<float>(moved);
        }
        const auto take = [&](int key) { return TakeKeyStep(input, key) ? 1 : 0; };
        const int step = (take(Key::Left) - take(Key::Right)) * (program.layout.viewportWidth / 3);
        strip.textureStripOffset += static_cast<float>(step);
    }
    // Its release opens the context menu only after a click.
    if (!input.mouseButtons[rightButton] &&
        static_cast<float>(std::exchange(strip.draggedPixels, 0)) >
            tremblePoints * program.layout.pixelsPerPoint) {
        input.released[rightButton] = false;
    }
    strip.textureStripOffset += Glide(strip.textureStripVelocity, keptSpeed, input.frameStepFactor);
    if (strip.textureStripOffset > 0) {
        strip.textureStripOffset = strip.textureStripVelocity = 0;
    }
    if (strip.textureStripVelocity != 0) {
        RequestFrame(program);
    }
}
