#include "tools/viewers/peekwell.h"

#include <utility>

#include "engine/scene/projects/project_reader.h"

namespace {

constexpr RgbColour background = {43, 102, 102};
constexpr double flashSeconds = 10.0 / 60;
constexpr float windowHeight = 800.0f / 1080, widthOfHeight = 1.5f;

} // namespace

Peekwell::Peekwell(std::string path)
    : window(
          {.draw = [this] { Draw(); },
           .key = [this](const KeyEvent& event, const HeldKeys& held) { PressKey(event, held); }}),
      projectPath(std::move(path)) {
    std::string error;
    if (auto scripts = ReadProjectScripts(projectPath, error)) {
        texts = std::move(*scripts);
    } else {
        problems = {{projectPath.empty() ? "Name a project: Peekwell FILE" : error}};
    }
    InitScriptState(script);
    LearnScriptApi(view, script.api, window.folders.program);
    view.shortestHintedWord = 2;
    view.hintless = "{}[]\"'(),.";
    view.showsFunctionType = true;
    editor.rules.shortestFoundWord = 2;
    ShowText(0);
}

bool Peekwell::Open(std::string& error) {
    return window.Open("Brackfen Peekwell : " + projectPath, windowHeight, widthOfHeight, error);
}

void Peekwell::PressKey(const KeyEvent& event, const HeldKeys& held) {
    if (event.key != Key::F1) {
        PressScriptPaneKey(view, outline, editor, event, held.shift, held.ctrl,
                           window.input.seconds);
        return;
    }
    const int next = (shownText + 1) % static_cast<int>(texts.size());
    ShowText(texts[next].empty() ? 0 : next);
    flashStart = window.input.seconds;
}

// All that was typed is gone.
void Peekwell::ShowText(int index) {
    shownText = index;
    outline = {};
    SetEditorText(editor, texts[index]);
    SearchAgain(editor);
}

void Peekwell::Draw() {
    const double seconds = window.input.seconds;
    const PixelBox area = window.Area();
    FillBox(window.canvas, area, background);
    const HeldKeys held = HeldKeysOf(window.input.keys);
    view.pane.isShiftHeld = held.shift;
    ZoomText(window.zoom, view.pane, window.input, held.ctrl);
    ShowScriptText(view, outline, editor, problems);
    view.pane.content.firstNumber = 0;
    LayoutTextPane(view.pane, window.canvas, editor, area, window.zoom, window.PixelsPerPoint());
    DrawTextPane(view.pane, window.canvas, editor, seconds);
    RunScriptPane(view, outline, editor, window.canvas, window.input, true);
    view.pane.content = {}; // it speaks of records that may go
    const double age = seconds - flashStart;
    if (flashStart >= 0 && age < flashSeconds) {
        DrawPaneFlash(view.pane, window.canvas, static_cast<float>(1 - age / flashSeconds));
        window.RequestFrame();
    }
    if (IsCursorBlinking(view.pane, seconds) || view.pane.drag != PaneDrag::None) {
        window.RequestFrame();
    }
}
