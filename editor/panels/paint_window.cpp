// The window "Spray Colors": a field of colours, a bar from dark to light, and what the brush does.

#include <algorithm>
#include <cmath>

#include "editor/panel_kit/panel_column.h"
#include "editor/panels/floating_windows.h"
#include "editor/state/editor_program.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/render/batch_2d.h"
#include "engine/render/builtin_textures.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

// Points.
constexpr float margin = 10, fieldWidth = 190, fieldHeight = 150, barHeight = 24, columnWidth = 130;
constexpr float lineHeight = 17, swatchSide = 44, brushSide = 52;
constexpr float windowWidth = 3 * margin + fieldWidth + columnWidth;

// A part of the view stays free for painting.
float ScaleOfWindow(const EditorProgram& program) {
    constexpr float mostOfView = 0.9f;
    return ScaleWithin(program, windowWidth,
                       mostOfView * static_cast<float>(program.layout.viewportWidth));
}

struct PaintBoxes {
    PixelBox bar, field, column;
};

PaintBoxes PlacePaintBoxes(const PixelBox& body, float scale) {
    PaintBoxes boxes;
    boxes.bar = {body.x + margin * scale, body.y + margin * scale, fieldWidth * scale,
                 barHeight * scale};
    boxes.field = {boxes.bar.x, boxes.bar.y + (barHeight + margin) * scale, fieldWidth * scale,
                   fieldHeight * scale};
    boxes.column = {boxes.bar.x + (fieldWidth + margin) * scale, boxes.bar.y, columnWidth * scale,
                    body.height - 2 * margin * scale};
    return boxes;
}

RgbColour BytesOf(const Vec3& colour) {
    const auto byte = [](float part) {
        return static_cast<int>(std::clamp(part, 0.0f, 1.0f) * 255);
    };
    return {byte(colour.x), byte(colour.y), byte(colour.z)};
}

void DrawGradient(EditorProgram& program, const PixelBox& box, const Vec3& from, const Vec3& to) {
    DrawQuad2DColors(program.device, box.x, box.y, box.width, box.height, 0, 0, 1, 1, from.x,
                     from.y, from.z, 1, to.x, to.y, to.z, 1, true);
}

// The colours change evenly along each row between four places.
void DrawField(EditorProgram& program, const PixelBox& field) {
    SetCurrentTexture(program.device, whiteTexture);
    constexpr float rowHeight = 2;
    for (float row = 0; row < field.height; row += rowHeight) {
        const float y = row / field.height;
        const float places[] = {0, y / 2, 1 - y / 2, 1};
        for (int i = 0; i < 3; i++) {
            const float width = places[i + 1] - places[i];
            if (width > 0) {
                DrawGradient(program,
                             {field.x + places[i] * field.width, field.y + row, width * field.width,
                              std::min(rowHeight, field.height - row)},
                             FieldColour({places[i], y}), FieldColour({places[i + 1], y}));
            }
        }
    }
}

void DrawBar(EditorProgram& program, const PixelBox& bar, const SpraySettings& spray) {
    SetCurrentTexture(program.device, whiteTexture);
    const Vec3 colour =
        spray.paintOnBumpMap ? Vec3{0.5f, 0.5f, 0.5f} : FieldColour(spray.pickerCursor);
    const PixelBox half = {bar.x, bar.y, bar.width / 2, bar.height};
    DrawGradient(program, half, {}, colour);
    DrawGradient(program, {bar.x + half.width, bar.y, half.width, bar.height}, colour, {1, 1, 1});
}

void DrawMarks(Canvas& canvas, const PaintBoxes& boxes, const SpraySettings& spray, float scale) {
    constexpr RgbColour white{255, 255, 255}, black{};
    const float thick = std::max(std::round(scale), 1.0f);
    const float x = boxes.bar.x + spray.brightnessPos * (boxes.bar.width - thick);
    FillBox(canvas, {x - thick, boxes.bar.y, 3 * thick, boxes.bar.height}, black);
    FillBox(canvas, {x, boxes.bar.y, thick, boxes.bar.height}, white);
    if (!spray.paintOnBumpMap) {
        const float arm = 5 * thick;
        const Vec2 middle = {boxes.field.x + spray.pickerCursor.x * boxes.field.width,
                             boxes.field.y + spray.pickerCursor.y * boxes.field.height};
        for (const auto& [colour, rim] : {std::pair(black, thick), {white, 0.0f}}) {
            FillBox(
                canvas,
                {middle.x - arm - rim, middle.y - rim, 2 * arm + thick + 2 * rim, thick + 2 * rim},
                colour);
            FillBox(
                canvas,
                {middle.x - rim, middle.y - arm - rim, thick + 2 * rim, 2 * arm + thick + 2 * rim},
                colour);
        }
    }
}

std::string_view ModifierText(const KeyTable& keys) {
    return keys.keyStates[Key::Space] != 0   ? "Flood Coplanars"
           : keys.keyStates[Key::Ctrl] != 0  ? "Only Alpha Channel"
           : keys.keyStates[Key::Shift] != 0 ? "Only Coplanars"
                                             : "";
}

void DrawColumn(EditorProgram& program, Canvas& canvas, const PixelBox& column,
                const SpraySettings& spray, float scale) {
    const TextStyle style = PanelTextStyle({.interfaceScale = scale});
    const float side = brushSide * scale;
    FillBox(canvas, {column.x, column.y, side, side}, {});
    SetCurrentTexture(program.device, discTexture);
    DrawQuad2D(program.device, column.x, column.y, side, side, 0, 0, 1, 1, spray.sprayOpacity,
               spray.sprayOpacity, spray.sprayOpacity);

    PixelBox line = {column.x, column.y + side + 6 * scale, column.width, lineHeight * scale};
    const auto write = [&](const std::string& text) {
        DrawLabel(canvas, line, text, style, Look::muted);
        line.y += line.height;
    };
    const RgbColour bytes = BytesOf(spray.sprayColor);
    const KeyTable& keys = Keys(program);
    write(Joined("RGB: ", bytes.red, " ", bytes.green, " ", bytes.blue));
    write(Joined("Size: ", spray.spraySize));
    write(keys.keyStates[Key::Ctrl] != 0
              ? Joined("Opacity Alpha: ", FormatFixed((spray.sprayOpacity - 0.5f) * 2, 3))
              : Joined("Opacity: ", FormatFixed(spray.sprayOpacity, 3)));
    write(std::string(ModifierText(keys)));
    if (spray.paintOnBumpMap) {
        return;
    }
    float x = column.x;
    for (const auto& [name, colour] :
         {std::pair("Color", spray.sprayColor), {"Pick", spray.pickedColor}}) {
        const PixelBox swatch = {x, line.y + 2 * scale, swatchSide * scale, swatchSide * scale / 2};
        FillFramedBox(canvas, swatch, BytesOf(colour), Look::border, 0);
        DrawLabel(canvas, {x, swatch.y + swatch.height, swatch.width, line.height}, name, style,
                  Look::muted, TextAlign::Centre);
        x += (swatchSide + margin) * scale;
    }
}

void ChooseColour(SpraySettings& spray, const PaintBoxes& boxes, const WindowMouse& mouse,
                  bool& dragsBar) {
    const auto placeIn = [&](const PixelBox& box) {
        return Vec2{(mouse.pointer.x - box.x) / box.width, (mouse.pointer.y - box.y) / box.height};
    };
    const auto isOn = [&](const PixelBox& box) {
        return Contains(box, mouse.pointer.x, mouse.pointer.y);
    };
    if (mouse.pressed) {
        dragsBar = isOn(boxes.bar);
    }
    const bool isDrag = mouse.held || mouse.pressed;
    if (isDrag && dragsBar) {
        ChooseBrightness(spray, placeIn(boxes.bar).x);
    } else if (isDrag && !spray.paintOnBumpMap && isOn(boxes.field)) {
        ChooseFieldColour(spray, placeIn(boxes.field));
    }
    if (spray.paintOnBumpMap) {
        spray.sprayColor = Vec3{1, 1, 1} * spray.brightnessPos;
    }
}

// The program's share.
struct PaintWindow {
    bool dragsBar = false;
};

} // namespace

Vec2 PaintWindowSize(EditorProgram& program) {
    return Vec2{windowWidth, 3 * margin + barHeight + fieldHeight} * ScaleOfWindow(program);
}

void DrawPaintWindow(EditorProgram& program, Canvas& canvas, const PixelBox& body,
                     const WindowMouse& mouse) {
    const float scale = ScaleOfWindow(program);
    const PaintBoxes boxes = PlacePaintBoxes(body, scale);
    SpraySettings& spray = program.shares.Get<SpraySettings>();
    ChooseColour(spray, boxes, mouse, program.shares.Get<PaintWindow>().dragsBar);
    FillFramedBox(canvas, Inset(boxes.bar, -1, -1), Look::border, Look::border, 0);
    DrawBar(program, boxes.bar, spray);
    if (!spray.paintOnBumpMap) {
        FillFramedBox(canvas, Inset(boxes.field, -1, -1), Look::border, Look::border, 0);
        DrawField(program, boxes.field);
    }
    DrawMarks(canvas, boxes, spray, scale);
    DrawColumn(program, canvas, boxes.column, spray, scale);
}
