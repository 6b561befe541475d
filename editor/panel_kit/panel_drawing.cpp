#include "editor/panel_kit/panel_drawing.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr RgbColour white = {255, 255, 255};
constexpr RgbColour pressedFace = {255, 153, 153};
constexpr RgbColour hoveredFace = {255, 255, 153};
constexpr RgbColour disabledFace = {166, 166, 166};
constexpr RgbColour trackFrame = {170, 180, 200};
constexpr RgbColour knobAtRest = {0, 160, 30}, knobHovered = {0, 130, 30};
constexpr RgbColour bubble = {255, 204, 0};
constexpr float bodyAlpha = 0.3f;
constexpr float cornerRadius = 3; // at the scale 1

RgbColour Scaled(RgbColour colour, float factor) {
    const auto level = [factor](int part) {
        return std::clamp(static_cast<int>(static_cast<float>(part) * factor), 0, 255);
    };
    return {level(colour.red), level(colour.green), level(colour.blue)};
}

// What follows from the colour of the settings.
struct PanelPalette {
    RgbColour base, shadow, veil;
    RgbColour ink, quotedInk; // on the body
};

PanelPalette PaletteOf(RgbColour colour) {
    PanelPalette palette = {
        colour, Scaled(colour, 255.0f / 306), MixColours(colour, white, 0.5f), {}, {}};
    RgbColour body = Look::frame;
    for (const RgbColour layer : {palette.shadow, palette.veil, palette.veil}) {
        body = MixColours(body, layer, bodyAlpha);
    }
    palette.ink = ReadableOn(body);
    palette.quotedInk = palette.ink == white ? Look::menuChosenText : Look::link;
    return palette;
}

struct Painter {
    Canvas& canvas;
    const PanelScene& scene;
    PanelPalette palette;
    float scale;
};

void DrawTitleBar(const Painter& painter, const EditorPanel& panel, const PanelLayout& layout) {
    const float scale = painter.scale;
    const PixelBox& bar = layout.titleBar;
    const bool moves = panel.openProgress >= 0;
    const RgbColour colour = moves ? ColoursOfSkin(CurrentSkin()).movingTitle : Look::titleBar;
    FillBox(painter.canvas, bar, colour, 5 * scale);
    if (!layout.rows.empty()) {
        FillBox(painter.canvas, {bar.x, bar.y + bar.height / 2, bar.width, bar.height / 2}, colour);
    }
    const PixelBox inside = Inset(bar, 9 * scale, 0);
    const float arrow = std::round(14 * scale);
    const TextStyle style = {static_cast<int>(std::lround(12 * scale)), Typeface::Bold};
    DrawLabel(painter.canvas, {inside.x, bar.y, inside.width - arrow, bar.height}, panel.title,
              style, Look::text);
    DrawCanvasIcon(painter.canvas, {inside.x + inside.width - arrow, bar.y, arrow, bar.height},
                   panel.open ? "opened" : "closed", {.ink = Look::muted});
}

void DrawRule(const Painter& painter, const PixelBox& row, float y, float inset) {
    const float thickness = std::floor(painter.scale);
    const PixelBox line = {row.x + inset, std::floor(y), row.width - 2 * inset, thickness};
    FillBox(painter.canvas, line, Scaled(painter.palette.base, 0.6f));
    FillBox(painter.canvas, {line.x, line.y + thickness, line.width, thickness},
            MixColours(painter.palette.base, white, 0.75f), 0, 0.5f);
}

void DrawButton(const Painter& painter, const PanelItem& item, const PanelRow& row,
                const PanelPart& part, bool isEnabled) {
    const float scale = painter.scale;
    const int state = item.kind == PROP_SWITCH ? -item.param1 : ButtonState(item, part.part);
    const bool isLit = isEnabled && state != buttonReleased;
    const RgbColour face = !isEnabled  ? disabledFace
                           : !isLit    ? white
                           : state < 0 ? pressedFace
                                       : hoveredFace;
    const RgbColour frame = Scaled(painter.palette.base, isLit ? 255.0f / 355 : 1);
    FillFramedBox(painter.canvas, part.box, face, frame, (cornerRadius + 1) * scale, scale);

    const float alpha = isEnabled ? 1 : 0.55f;
    PixelBox text = Inset(part.box, scale, 0);
    if (!part.icon.empty()) {
        const float size = std::round(32 * painter.scene.metrics.desktopScale);
        const float top = std::round(3 * scale);
        DrawCanvasIcon(painter.canvas, {text.x, text.y + top, text.width, size}, part.icon,
                       {.ink = Look::muted, .accent = isEnabled ? AccentColour() : Look::faint},
                       alpha);
        text.y += top + size - scale;
        text.height -= top + size;
    }
    DrawLabel(painter.canvas, text, part.text, row.style, Look::text, TextAlign::Centre, alpha);
}

// The value that the pointer stands for, above it.
void DrawSliderBubble(const Painter& painter, const PanelItem& item, const PixelBox& track) {
    const PanelScene& scene = painter.scene;
    const bool isGripped = scene.grip.item == &item;
    if (!isGripped && !(scene.mouse.isOver && Contains(track, scene.mouse.x, scene.mouse.y))) {
        return;
    }
    const bool showsValue = isGripped || Contains(SliderKnob(item, track), scene.mouse.x, track.y);
    const std::string text =
        std::to_string(showsValue ? item.value : SliderValueAt(item, track, scene.mouse.x));
    const TextStyle style = {PanelTextStyle(scene.metrics).pixels, Typeface::Bold};
    const float width = TextWidth(painter.canvas, text, style) + 12 * painter.scale;
    const float x =
        std::max(std::min(scene.mouse.x - width / 2, track.x + track.width - width), track.x);
    const float height = std::round(17 * painter.scale);
    const PixelBox box = {x, track.y - height - painter.scale, width, height};
    FillFramedBox(painter.canvas, box, bubble, white, cornerRadius * painter.scale, painter.scale);
    DrawLabel(painter.canvas, box, text, style, Look::text, TextAlign::Centre);
}

void DrawSlider(const Painter& painter, const PanelItem& item, const PanelRow& row,
                bool isEnabled) {
    Canvas& canvas = painter.canvas;
    const float scale = painter.scale;
    const PixelBox& track = row.parts.front().box;
    const PixelBox knob = SliderKnob(item, track);
    const RgbColour colour = !isEnabled ? Look::faint : item.param3 == 1 ? knobHovered : knobAtRest;
    const RgbColour face =
        isEnabled ? MixColours(painter.palette.base, white, 0.75f) : disabledFace;
    DrawLabel(canvas, {row.box.x, track.y, track.x - row.box.x, track.height}, item.label.Text(),
              row.style, painter.palette.ink, TextAlign::Left, isEnabled ? 1 : 0.6f);
    FillFramedBox(canvas, track, face, isEnabled ? trackFrame : painter.palette.base,
                  (cornerRadius + 1) * scale, scale);

    // The value stands at the end that the knob is far from.
    const std::string value = std::to_string(item.value);
    const bool atRight = knob.x + knob.width / 2 < track.x + track.width * 0.7f;
    const TextStyle style = PanelTextStyle(painter.scene.metrics);
    const float valueRoom = TextWidth(canvas, value, style) + 4 * scale;
    PixelBox groove = Inset(track, knob.width / 2, 0);
    DrawLabel(canvas, groove, value, style, Look::muted,
              atRight ? TextAlign::Right : TextAlign::Left);
    groove = {groove.x + (atRight ? 0 : valueRoom), std::round(track.y + track.height / 2 - scale),
              groove.width - valueRoom, std::round(2 * scale)};
    FillBox(canvas, groove, isEnabled ? trackFrame : Look::faint, scale);

    FillBox(canvas, Inset(knob, 2 * scale, 2 * scale), colour, cornerRadius * scale);
    FillBox(canvas, Inset(knob, knob.width / 2 - 1.5f * scale, knob.height / 2 - 1.5f * scale),
            item.param3 == 1 ? bubble : white, scale);
    if (isEnabled) {
        DrawSliderBubble(painter, item, track);
    }
}

// What stands between double quotes has a colour of its own.
void DrawTextBlock(const Painter& painter, const PanelRow& row) {
    PixelBox line = row.box;
    line.height = std::round(painter.scene.metrics.rowHeight);
    bool isQuoted = false;
    for (std::string_view text : row.lines) {
        const bool isSeen = line.y + line.height > 0 && line.y < painter.scene.screenHeight;
        PixelBox rest = line;
        while (!text.empty()) {
            const bool opens = !isQuoted && text.front() == '"';
            const size_t quote = text.find('"', opens ? 1 : 0);
            isQuoted = isQuoted || opens;
            const std::string_view piece =
                text.substr(0, isQuoted && quote != text.npos ? quote + 1 : quote);
            if (isSeen) {
                DrawLabel(painter.canvas, rest, piece, row.style,
                          isQuoted ? painter.palette.quotedInk : painter.palette.ink);
                rest.x += TextWidth(painter.canvas, piece, row.style);
            }
            isQuoted = isQuoted && quote == text.npos;
            text.remove_prefix(piece.size());
        }
        line.y += line.height;
    }
}

void DrawItem(const Painter& painter, const PanelItem& item, const PanelRow& row) {
    const bool isEnabled = (item.contextMask & painter.scene.context) != 0;
    const PixelBox& box = row.box;
    switch (item.kind) {
        case PROP_CSTEXT:
            // Without a text it is a separator.
            DrawRule(painter, box,
                     box.y + (item.label.Text().empty() ? box.height / 2
                                                        : box.height - 2 * painter.scale),
                     40 * painter.scale);
            [[fallthrough]];
        case PROP_TEXT:
        case PROP_CTEXT:
            DrawLabel(painter.canvas, {box.x, box.y, box.width, box.height - 2 * painter.scale},
                      item.label.Text(), row.style, painter.palette.ink,
                      item.kind == PROP_TEXT ? TextAlign::Left : TextAlign::Centre);
            break;
        case PROP_SEPARATOR:
            DrawRule(painter, box, box.y + box.height / 2, 12 * painter.scale);
            break;
        case PROP_TEXTBLOCK:
            DrawTextBlock(painter, row);
            break;
        case PROP_SLIDER:
            DrawSlider(painter, item, row, isEnabled);
            break;
        default:
            for (const PanelPart& part : row.parts) {
                DrawButton(painter, item, row, part, isEnabled);
            }
    }
}

} // namespace

void DrawPanel(Canvas& canvas, const EditorPanel& panel, const PanelLayout& layout,
               const PanelScene& scene) {
    const Painter painter = {canvas, scene, PaletteOf(scene.panelColour),
                             scene.metrics.interfaceScale};
    const float shown = layout.body.height * (panel.openProgress >= 0 ? panel.openProgress : 1);
    if (!layout.rows.empty()) {
        // Its upper corners lie under the title bar.
        const float hidden = layout.titleBar.height / 2;
        const PixelBox body = {layout.body.x, layout.body.y - hidden, layout.body.width,
                               shown + hidden};
        for (const RgbColour layer :
             {painter.palette.shadow, painter.palette.veil, painter.palette.veil}) {
            FillBox(canvas, body, layer, 5 * painter.scale, bodyAlpha);
        }
    }
    DrawTitleBar(painter, panel, layout);
    for (size_t i = 0; i < layout.rows.size(); i++) {
        const PixelBox& box = layout.rows[i].box;
        if (box.y > scene.screenHeight || box.y + box.height > layout.body.y + shown) {
            break;
        }
        if (box.y + box.height > 0) {
            DrawItem(painter, panel.items[i], layout.rows[i]);
        }
    }
}

bool AdvancePanelAnimation(EditorPanel& panel, float frames) {
    constexpr float itemsInAFrame = 25 * 0.15f;
    if (panel.openProgress < 0) {
        return false;
    }
    const float step =
        frames * itemsInAFrame / static_cast<float>(std::max<size_t>(panel.items.size(), 1));
    panel.openProgress += panel.open ? step : -step;
    if (panel.open ? panel.openProgress >= 1 : panel.openProgress <= 0) {
        panel.openProgress = noPanelAnimation;
    }
    return true;
}
