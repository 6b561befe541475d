#pragma once

// Boxes, texts and icons for the interface that is drawn with the GPU: panels, floating windows,
// labels. Texts (UTF-8) and icons are drawn for their real size and land on whole pixels, so they
// are sharp at every scale. All comes from one texture, which fills as things are first drawn.
// Needs the Application. The editor's is program.shares.Get<Canvas>().
//
//     BeginCanvas(canvas, device);
//     FillBox(canvas, box, Look::button, 4);
//     DrawLabel(canvas, box, "Reset", {.pixels = 12}, Look::text, TextAlign::Centre);
//     EndCanvas(canvas);

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/ui/icons.h"
#include "platform/ui/text_pictures.h"

struct GpuTexture;
struct RenderDevice;
struct VertexBuffer;

// Pixels.
struct PixelBox {
    float x = 0, y = 0;
    float width = 0, height = 0;
};

inline bool Contains(const PixelBox& box, float x, float y) {
    return x >= box.x && x < box.x + box.width && y >= box.y && y < box.y + box.height;
}
inline PixelBox Inset(const PixelBox& box, float across, float down) {
    return {box.x + across, box.y + down, box.width - 2 * across, box.height - 2 * down};
}

constexpr int canvasTexture = 2010;

struct Canvas {
    // Between BeginCanvas and EndCanvas.
    RenderDevice* device = nullptr;
    std::shared_ptr<VertexBuffer> scriptEffect; // that a script has chosen for its own quads

    std::weak_ptr<GpuTexture> texture; // another one in its slot means that all must be drawn anew
    std::unordered_map<std::string, PixelBox> pictures; // their places in it
    int nextX = 0, shelfY = 0, shelfHeight = 0;         // it fills row by row
    std::unordered_map<std::string, float> widths;      // of texts
};

// Switches depth and culling off and blending on, and leaves them so. Other quads may be drawn in
// between.
void BeginCanvas(Canvas& canvas, RenderDevice& device);
void EndCanvas(Canvas& canvas);

void FillBox(Canvas& canvas, const PixelBox& box, RgbColour colour, float radius = 0,
             float alpha = 1);
// A face with a frame inside the box.
void FillFramedBox(Canvas& canvas, const PixelBox& box, RgbColour face, RgbColour frame,
                   float radius, float frameWidth = 1);

enum class TextAlign { Left, Centre, Right };

// One line in the middle of the box's height. What is wider than the box ends in dots.
void DrawLabel(Canvas& canvas, const PixelBox& box, std::string_view text, TextStyle style,
               RgbColour colour, TextAlign align = TextAlign::Left, float alpha = 1);
// In the middle of the box, from the bottom up.
void DrawUprightLabel(Canvas& canvas, const PixelBox& box, std::string_view text, TextStyle style,
                      RgbColour colour);
// MeasureText, remembered. Also outside of BeginCanvas.
float TextWidth(Canvas& canvas, std::string_view text, TextStyle style);

// The largest square in the middle of the box; see icons.h.
void DrawCanvasIcon(Canvas& canvas, const PixelBox& box, std::string_view name,
                    const IconColours& colours = {}, float alpha = 1);
