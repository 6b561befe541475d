#include <algorithm>
#include <cmath>

#include "editor/canvas/canvas.h"
#include "editor/history/typed_lines.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "editor/tools/command_line.h"
#include "engine/edit/lines/operation_syntax.h"

namespace {

constexpr RgbColour stripColour = {0, 0, 128}, typedColour = {0, 255, 255};

struct Strip {
    Canvas& canvas;
    PixelBox box;
    TextStyle style;
    float alpha = 1;
};

PixelBox TextBox(const PixelBox& row, float indent) {
    return {row.x + indent, row.y, row.width - indent - row.height, row.height};
}

// The cursor blinks for a while after each key and then stays, so that the editor can rest.
bool IsCursorShown(EditorProgram& program, const CommandLine& line) {
    constexpr double periodSeconds = 12.5 / 60, blinkingSeconds = 10 * periodSeconds;
    const double age = program.input.seconds - line.lastKeySeconds;
    if (age > blinkingSeconds) {
        return true;
    }
    RequestFrame(program);
    return std::fmod(age, periodSeconds) < periodSeconds / 2;
}

// The strip itself shows the first one.
void DrawCompletionList(const Strip& strip, std::string_view text, const EditorLayout& layout) {
    constexpr RgbColour listColour = {255, 204, 77};
    constexpr float fadeOfView = 0.87f, groundAlpha = 0.6f;
    float above = 0;
    for (const std::string_view syntax : OperationSyntaxTable()) {
        if (!syntax.starts_with(text)) {
            continue;
        }
        PixelBox row = TextBox(strip.box, strip.box.height);
        row.y -= above;
        const float alpha =
            strip.alpha - above / static_cast<float>(layout.viewportHeight) * fadeOfView;
        if (above > 0 && alpha > 0 && row.y >= static_cast<float>(layout.viewTop)) {
            const float width = TextWidth(strip.canvas, syntax, strip.style);
            FillBox(strip.canvas, Inset({row.x, row.y, width, row.height}, -row.height / 4, 0), {},
                    0, groundAlpha * alpha);
            DrawLabel(strip.canvas, row, syntax, strip.style, listColour, TextAlign::Left, alpha);
        }
        above += strip.box.height;
    }
}

void DrawTypedText(EditorProgram& program, const Strip& strip, const CommandLine& line) {
    constexpr RgbColour completionColour = {0, 150, 150}, markColour = {255, 0, 255};
    const PixelBox box = TextBox(strip.box, strip.box.height);
    const std::string_view whole = line.commandLineText;
    const size_t first = FirstSeenByte(whole, line.commandLineCursor, strip.style, box.width);
    const std::string_view text = whole.substr(first);
    const auto draw = [&](float x, std::string_view part, RgbColour colour) {
        if (!part.empty() && x < box.width) {
            DrawLabel(strip.canvas, {box.x + x, box.y, box.width - x, box.height}, part,
                      strip.style, colour, TextAlign::Left, strip.alpha);
        }
    };
    if (line.isTextMarked) {
        const float width = std::min(TextWidth(strip.canvas, text, strip.style), box.width);
        FillBox(strip.canvas, {box.x, box.y, width, box.height}, markColour, 0, strip.alpha / 2);
    }
    draw(0, text, typedColour);
    if (const std::string_view syntax = FindOperationCompletion(whole); !syntax.empty()) {
        draw(TextWidth(strip.canvas, text, strip.style), syntax.substr(whole.size()),
             completionColour);
    }
    const float x =
        TextWidth(strip.canvas, text.substr(0, line.commandLineCursor - first), strip.style);
    if (IsCursorShown(program, line) && x < box.width) {
        const PixelBox bar = {box.x + x, box.y, std::ceil(program.layout.pixelsPerPoint),
                              box.height};
        FillBox(strip.canvas, Inset(bar, 0, box.height / 6), typedColour, 0, strip.alpha);
    }
}

void DrawHistoryLine(EditorProgram& program, const Strip& strip, int row, float& fade) {
    constexpr float faintest = 0.01f, fadeOfFrame = 0.02f, gap = 2;
    if (fade < faintest) {
        return;
    }
    const TypedLines& typed = program.shares.Get<TypedLines>();
    const int number = typed.commandHistoryCursor - row;
    if (number >= 0 && number < std::ssize(typed.commandHistory)) {
        PixelBox box = strip.box;
        box.y -= static_cast<float>(row + 1) * (box.height + gap) - 1;
        FillBox(strip.canvas, box, stripColour, 0, fade * fade / 2);
        DrawLabel(strip.canvas, TextBox(box, box.height), typed.commandHistory[number], strip.style,
                  typedColour, TextAlign::Left, fade * fade);
    }
    fade -= program.input.frameStepFactor * fadeOfFrame;
    RequestFrame(program);
}

void Fade(EditorProgram& program, float& alpha) {
    constexpr float stepOfFrame = 0.125f;
    const float step = stepOfFrame * program.input.frameStepFactor;
    const float goal = InAnyMode(program, Mode::CommandLine) ? 1 : 0;
    alpha = std::clamp(goal, alpha - step, alpha + step);
    if (alpha != goal) {
        RequestFrame(program);
    }
}

} // namespace

void DrawCommandLine(EditorProgram& program) {
    constexpr RgbColour readyColour = {0, 128, 179}, failedColour = {230, 77, 51};
    constexpr float textPoints = 14, heightPoints = 24, promptOfHeight = 0.7f;
    constexpr float fadeThatHidesList = 0.1f;
    CommandLine& line = program.shares.Get<CommandLine>();
    Fade(program, line.commandLineAlpha);
    if (line.commandLineAlpha == 0 || InAnyMode(program, Mode::Mapper)) {
        return;
    }
    const EditorLayout& layout = program.layout;
    const float scale = layout.pixelsPerPoint * program.settings.codeEditorScale;
    const float height = std::round(heightPoints * scale);
    const Strip strip = {program.shares.Get<Canvas>(),
                         {0, static_cast<float>(layout.viewportHeight) - height,
                          static_cast<float>(layout.viewportWidth), height},
                         {static_cast<int>(std::lround(textPoints * scale)), Typeface::Code},
                         line.commandLineAlpha};
    const bool hasFailed = program.shares.Get<TypedLines>().commandLineError;

    BeginCanvas(strip.canvas, program.device);
    FillBox(strip.canvas, strip.box, stripColour, 0, strip.alpha);
    FillBox(strip.canvas, {0, strip.box.y, promptOfHeight * height, height},
            hasFailed ? failedColour : readyColour, 0, strip.alpha);
    DrawTypedText(program, strip, line);
    if (!line.commandLineText.empty() && std::ranges::max(line.historyFade) <= fadeThatHidesList) {
        DrawCompletionList(strip, line.commandLineText, layout);
    }
    for (int row = 0; float& fade : line.historyFade) {
        DrawHistoryLine(program, strip, row++, fade);
    }
    EndCanvas(strip.canvas);
}
