#include "engine/runtime/toolkit/toolkit_drawing.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "platform/basics/utf8.h"

namespace {

Vec3 Darker(const Vec3& colour) {
    constexpr float shade = 0.35f;
    return colour * shade;
}

void DrawEdge(Toolkit& toolkit, float x1, float y1, float x2, float y2, const Vec3& colour) {
    DrawLine2D(*toolkit.device, x1, y1, x2, y2, colour.x, colour.y, colour.z);
}

} // namespace

void FillArea(Toolkit& toolkit, const WidgetArea& area, const Vec4& colour, const Vec4& map) {
    DrawQuad2DAlpha(*toolkit.device, area.x, area.y, area.w, area.h, map.x, map.y, map.z, map.w,
                    colour.x, colour.y, colour.z, colour.w);
}

void FillTriangle(Toolkit& toolkit, Vec2 a, Vec2 b, Vec2 c, const Vec3& colour) {
    const Vec2 origin = toolkit.device->batch2D.origin2D; // triangles are drawn without it
    a += origin;
    b += origin;
    c += origin;
    DrawTriangle2D(*toolkit.device, a.x, a.y, b.x, b.y, c.x, c.y, 0, 0, 1, 0, 1, 1, colour.x,
                   colour.y, colour.z, 1);
}

void DrawItemFrame(Toolkit& toolkit, const WidgetArea& area, const Vec3& colour) {
    const WindowingContext& windowing = toolkit.windowing;
    if (!windowing.frameLines) {
        return;
    }
    const float right = area.x + area.w, bottom = area.y + area.h;
    SetCurrentTexture(*toolkit.device, whiteTexture);
    const bool hasRelief = windowing.reliefSize > 0;
    const Vec3 light = !hasRelief && windowing.frameBlack ? Vec3() : colour;
    const Vec3 dark = hasRelief ? Darker(colour) : light;
    constexpr int widestRelief = 64;
    for (int k = 0; k < std::clamp(windowing.reliefSize, 1, widestRelief); k++) {
        const auto inset = static_cast<float>(k);
        DrawEdge(toolkit, area.x + inset, area.y + inset, right - inset, area.y + inset, light);
        DrawEdge(toolkit, area.x + inset, area.y + inset, area.x + inset, bottom - inset, light);
        DrawEdge(toolkit, right - inset, area.y + inset, right - inset, bottom - inset, dark);
        DrawEdge(toolkit, area.x + inset, bottom - inset, right - inset, bottom - inset, dark);
    }
}

void ClipToArea(Toolkit& toolkit, const WidgetArea& area) {
    const auto inside = [](float value, int size) {
        return std::clamp(static_cast<int>(value), 0, std::max(size, 0));
    };
    const int width = toolkit.windowing.viewWidth, height = toolkit.windowing.viewHeight;
    RenderDevice& device = *toolkit.device;
    const Vec2 origin = device.batch2D.origin2D; // moves what is drawn, also for a headset's eyes
    const float x = area.x + origin.x, y = area.y + origin.y;
    const int left = inside(x, width - 1), top = inside(y, height - 1);
    Flush2DBatch(device);
    SetViewport(device, left, top, std::max(inside(x + area.w, width), left + 1),
                std::max(inside(y + area.h, height), top + 1));
    // The test of what lies outside is made without the origin.
    ScreenRect& clip = device.clipRect;
    const int moveX = static_cast<int>(origin.x), moveY = static_cast<int>(origin.y);
    clip = {clip.left - moveX, clip.top - moveY, clip.right - moveX, clip.bottom - moveY};
}

void ClipToView(Toolkit& toolkit) {
    const WindowingContext& windowing = toolkit.windowing;
    const float top =
        windowing.menuBarShown ? std::floor(LineHeight(toolkit, windowing.textScale)) : 0;
    ClipToArea(toolkit, {0, top, static_cast<float>(windowing.viewWidth),
                         static_cast<float>(windowing.viewHeight) - top});
}

// ---- Texts

float LineHeight(const Toolkit& toolkit, float scale) {
    return std::max(static_cast<float>(toolkit.windowing.mainFont.glyphHeight) * scale, 1.0f);
}

float ToolkitTextWidth(const Toolkit& toolkit, std::string_view text, float scale) {
    return MeasureFontTextScaled(toolkit.windowing.mainFont, ToFontText(text), scale);
}

void DrawToolkitText(Toolkit& toolkit, float x, float y, std::string_view text, float scale,
                     const Vec3& colour) {
    DrawFontText(toolkit.windowing.mainFont, std::floor(x), std::floor(y), ToFontText(text), scale,
                 colour.x, colour.y, colour.z);
}

void DrawToolkitTextCentered(Toolkit& toolkit, float x, float y, std::string_view text, float scale,
                             const Vec3& colour) {
    DrawFontTextCentered(toolkit.windowing.mainFont, std::floor(x), std::floor(y), ToFontText(text),
                         scale, colour.x, colour.y, colour.z);
}

std::vector<std::string> WrapText(const Toolkit& toolkit, std::string_view text, float width,
                                  float scale) {
    std::vector<std::string> lines = {""};
    const std::string shown = ToFontText(text);
    for (size_t i = 0; i < shown.size();) {
        if (shown[i] == '\n' || shown[i] == '\r') {
            if (shown[i++] == '\n') {
                lines.emplace_back();
            }
            continue;
        }
        const size_t blank = std::min(shown.find_first_of(" \t\n\r", i), shown.size());
        const bool hasBlank = blank < shown.size() && (shown[blank] == ' ' || shown[blank] == '\t');
        const std::string word = shown.substr(i, blank - i) + (hasBlank ? " " : "");
        const float end =
            MeasureFontTextScaled(toolkit.windowing.mainFont, lines.back() + word, scale);
        if (!lines.back().empty() && end > width) {
            lines.emplace_back();
        }
        lines.back() += word;
        i = blank + (hasBlank ? 1 : 0);
    }
    return lines;
}

void DrawWrappedText(Toolkit& toolkit, const WidgetArea& area, std::string_view text, float scale) {
    constexpr float smaller = 0.9f;
    const BitmapFont& font = toolkit.windowing.mainFont;
    const float s = scale * smaller;
    float y = area.y;
    for (const std::string& line : WrapText(toolkit, text, area.w, s)) {
        if (y > area.y + area.h) {
            return;
        }
        DrawFontText(font, area.x, std::floor(y), line, s, 1, 1, 1);
        y += LineHeight(toolkit, s);
    }
}

std::string ShortenWithEllipsis(const Toolkit& toolkit, std::string_view text, float scale,
                                float maxWidth, KeptPart kept) {
    const std::string shown = ToFontText(text);
    const BitmapFont& font = toolkit.windowing.mainFont;
    if (MeasureFontTextScaled(font, shown, scale) <=
        std::max(maxWidth, MeasureFontTextScaled(font, "...", scale))) {
        return shown;
    }
    const auto without = [&](size_t count) {
        const size_t rest = shown.size() - count;
        const size_t before = kept == KeptPart::End         ? 0
                              : kept == KeptPart::Beginning ? rest
                                                            : (rest + 1) / 2;
        return shown.substr(0, before) + "..." + shown.substr(before + count);
    };
    size_t fewest = 0, most = shown.size(); // characters to leave out, so that the rest fits
    while (fewest < most) {
        const size_t middle = (fewest + most) / 2;
        const bool fits = MeasureFontTextScaled(font, without(middle), scale) <= maxWidth;
        (fits ? most : fewest) = fits ? middle : middle + 1;
    }
    return without(fewest);
}

// ---- The mouse

bool PointerInside(const Toolkit& toolkit, const WidgetArea& area) {
    const Vec2& p = toolkit.pointer;
    return p.x > area.x && p.x < area.x + area.w && p.y > area.y && p.y < area.y + area.h;
}

bool IsHovered(const Toolkit& toolkit, const WidgetArea& area) {
    return !toolkit.windowing.inactive && PointerInside(toolkit, area);
}

bool ClickTaken(const Toolkit& toolkit) {
    return !toolkit.windowing.inactive && toolkit.input->mouseButtons[0] == 1;
}

bool ClickInside(const Toolkit& toolkit, const WidgetArea& area) {
    return ClickTaken(toolkit) && PointerInside(toolkit, area);
}

void ConsumeToolkitClick(Toolkit& toolkit) {
    constexpr float framesUntilNext = 25;
    if (!toolkit.windowing.inactive) {
        toolkit.windowing.clickDelay = framesUntilNext;
        toolkit.input->mouseButtons[0] = 0;
    }
}

int RunScrollBar(Toolkit& toolkit, const WidgetArea& track, const ScrollRange& range) {
    constexpr float shortestThumb = 12;
    constexpr int rowsOfNotch = 3;
    const int last = std::max(range.last, 0);
    int first = std::clamp(range.first, 0, last);
    if (IsHovered(toolkit, range.scrolled)) {
        const int notches = std::exchange(toolkit.input->wheelValue, 0);
        first = std::clamp(first + notches * (range.isHorizontal ? 1 : rowsOfNotch), 0, last);
    }
    const float start = range.isHorizontal ? track.x : track.y;
    const float length = range.isHorizontal ? track.w : track.h;
    if (length <= 0) {
        return first;
    }
    const float thumb =
        std::min(std::max(length / static_cast<float>(last + 1), shortestThumb), length);
    if (ClickInside(toolkit, track)) {
        ConsumeToolkitClick(toolkit);
        // The thumb's middle goes to the mouse, so that both ends are reached however long it is.
        const float pointer = range.isHorizontal ? toolkit.pointer.x : toolkit.pointer.y;
        const float part = (pointer - start - thumb / 2) / std::max(length - thumb, 1.0f);
        first = std::clamp(static_cast<int>(std::lround(part * static_cast<float>(last))), 0, last);
    }
    const float place =
        last > 0 ? (length - thumb) * static_cast<float>(first) / static_cast<float>(last) : 0;
    FillArea(toolkit, track, range.trackColour);
    const WidgetArea inside = range.isHorizontal
                                  ? WidgetArea{start + place, track.y + 1, thumb, track.h - 2}
                                  : WidgetArea{track.x + 1, start + place, track.w - 2, thumb};
    FillArea(toolkit, inside, range.thumbColour);
    return first;
}
