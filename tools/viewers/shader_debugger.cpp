#include "tools/viewers/shader_debugger.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "editor/code/panes/shader_pane.h"
#include "editor/code/panes/text_keys.h"
#include "engine/render/effect_kinds.h"
#include "engine/render/effect_object.h"
#include "engine/render/effect_sources.h"
#include "engine/shader/effect_compiler.h"
#include "engine/text/code_files.h"
#include "platform/ui/messages.h"

namespace {

constexpr std::string_view helpText =
    "Shader Debugger for Vornakv2.0.\n"
    "Compile and Debug pressing F7 key.\n"
    "Save File pressing F1 key or CTRL-S.\n"
    "Zoom of drawing by CTRL-MOUSE WHEEL.\n"
    "Note that basic syntax errors are managed by the Vornak parser,\n"
    "while shader errors must be debugged with D3D error lookup.\n";

constexpr std::string_view noError = "No error.";

constexpr int firstCheckMilliseconds = 250 * 1000 / 60, checkMilliseconds = 100 * 1000 / 60;
constexpr int messageMilliseconds = 200 * 1000 / 60;
constexpr float messageRows = 3.5f, zoomOfMessage = 0.3f; // of the source's
constexpr RgbColour background = {128, 179, 179};
constexpr float windowHeight = 1024.0f / 1080, widthOfHeight = 830.0f / 1024;

uint32_t FlagsOf(ShaderModel model) {
    return model == ShaderModel::Five ? editorEffectFlags
                                      : (editorEffectFlags & ~effectHighLevel) | effectHighLevel10;
}

// Variables that nothing reads count as mistakes here.
bool CompileText(EffectCompilerState& state, std::string_view text, ShaderModel model) {
    const auto compile = [&](ShaderKind kind) {
        ResetEffectCompilerState(state, kind);
        state.strictEffectCheck = true;
        return CompileEffectSource(state, ShaderSourceOfKind(kind, text), FlagsOf(model));
    };
    return compile(FindShaderKind(text, [&](ShaderKind kind) -> std::optional<int> {
        if (compile(kind)) {
            return std::nullopt;
        }
        return state.error ? state.error->line : -1;
    }));
}

} // namespace

ShaderDebugger::ShaderDebugger(std::string path, ShaderModel model)
    : window({.draw = [this] { Draw(); },
              .key = [this](const KeyEvent& event, const HeldKeys& held) { PressKey(event, held); },
              .closing = [this] { return MayClose(); }}),
      file(KnowFile(std::move(path))),
      model(model),
      verdict(helpText) {
    source.rules = shaderSourceRules;
    message.rules.isReadOnly = true;
    const std::optional<CodeFile> code = ReadCodeFile(file.path);
    SetEditorText(source, code ? code->text : "");
    isUtf8 = code && code->isUtf8;
    savedRevision = checkedRevision = source.document.revision;
    if (code) {
        ShowVerdict();
        checkTimer = Timer(
            firstCheckMilliseconds, [this] { CheckEffectSyntax(); }, true);
    } else if (file.path.empty()) {
        ShowMessageText("Name an effect file after the program's name.", false);
    } else {
        ShowMessageText("The file can't be read: " + file.path, false);
    }
}

bool ShaderDebugger::Open(std::string& error) {
    return window.Open("Vornak 2.0 Shader Debugger : " + file.path, windowHeight, widthOfHeight,
                       error);
}

void ShaderDebugger::PressKey(const KeyEvent& event, const HeldKeys& held) {
    const bool savesWithCtrl = event.key == 'S' || event.key == Key::F1 + 3;
    if (event.key == Key::F1 || (held.ctrl && savesWithCtrl)) {
        SaveSource();
    } else if (event.key == Key::F1 + 6) {
        CompileEditedEffect();
    } else if (event.key == Key::Escape && !source.findActive) {
        window.Close();
    } else {
        const std::vector<TextKeyPress> presses = TextKeysOf(event, held.shift, held.ctrl);
        for (const TextKeyPress& press : presses) {
            PressTextKey(source, press, EditorClipboard());
        }
        if (!presses.empty()) {
            sourcePane.lastKeySeconds = window.input.seconds;
            ShowCursorColumn(sourcePane, source);
        }
    }
    // A mark of F7 stays until the text is another one.
    if (checkedRevision != source.document.revision) {
        checkedRevision = source.document.revision;
        checkTimer = Timer(
            checkMilliseconds, [this] { CheckEffectSyntax(); }, true);
    }
}

void ShaderDebugger::CheckEffectSyntax() {
    EffectCompilerState state;
    const bool isUnderstood = CompileText(state, source.document.text, model);
    errorLine = isUnderstood || !state.error ? -1 : state.error->line;
    verdict = isUnderstood ? noError : FormatEffectParseError(state);
    ShowVerdict();
}

void ShaderDebugger::CompileEditedEffect() {
    window.SetPointer(PointerShape::Wait);
    checkTimer = {};
    const auto state = std::make_shared<EffectCompilerState>();
    EffectFailure failure;
    std::shared_ptr<EffectObject> effect;
    if (!CompileText(*state, source.document.text, model)) {
        failure = {FormatEffectParseError(*state), state->error ? state->error->line : -1};
    } else if (window.device.gpu == nullptr) {
        failure.text = "There is no render device.";
    } else {
        effect = CreateEffectObject(state, *window.device.gpu, window.device.options.cacheFolder,
                                    failure);
    }
    const bool isCompiled = effect != nullptr;
    errorLine = isCompiled ? -1 : failure.line;
    verdict = isCompiled ? noError : failure.text;
    ShowMessageText(isCompiled ? SoundEffectMessage(*effect) : failure.text, isCompiled);
    window.SetPointer(PointerShape::Arrow);
}

DialogFlow ShaderDebugger::SaveSource(std::function<void()> saved) {
    if (!co_await AskToReplace({file}, window.folders.backups)) {
        co_return;
    }
    const bool isSaved =
        !file.path.empty() && SaveCodeFile(file.path, {source.document.text, isUtf8});
    if (isSaved) {
        file = KnowFile(file.path);
        savedRevision = source.document.revision;
    }
    ShowMessageText(isSaved ? "Saved !" : "The file can't be written: " + file.path, isSaved);
    if (isSaved && saved) {
        saved();
    }
}

void ShaderDebugger::ShowVerdict() {
    ShowMessageText(verdict, false);
}

// `goes`: the verdict on the text comes back after a while.
void ShaderDebugger::ShowMessageText(std::string_view text, bool goes) {
    SetEditorText(message, text);
    messageTimer = goes ? Timer(
                              messageMilliseconds, [this] { ShowVerdict(); }, true)
                        : Timer();
    window.RequestFrame();
}

void ShaderDebugger::Draw() {
    Canvas& canvas = window.canvas;
    EditorInput& input = window.input;
    const PixelBox area = window.Area();
    const float scale = window.PixelsPerPoint();
    FillBox(canvas, area, background);
    ZoomText(window.zoom, sourcePane, input, HeldKeysOf(input.keys).ctrl);
    ShowShaderText(sourcePane.content, source, errorLine, ShaderWordOrder::Debuggers);
    ShowShaderText(messagePane.content, message, -1);

    const float smallZoom = 1 + zoomOfMessage * (window.zoom - 1);
    const float low =
        std::round(messageRows * RowHeightOfText(smallZoom, scale)) + BarWidthOfText(scale);
    const float high = std::max(area.height - low, 0.0f);
    LayoutTextPane(sourcePane, canvas, source, {0, 0, area.width, high}, window.zoom, scale);
    LayoutTextPane(messagePane, canvas, message, {0, high, area.width, low}, smallZoom, scale);

    DrawTextPane(sourcePane, canvas, source, input.seconds);
    DrawTextPane(messagePane, canvas, message, input.seconds);
    if (source.findActive) {
        DrawFindBar(sourcePane, canvas, source, "");
    }
    UseMouseInTextPane(sourcePane, source, input);
    UseMouseInTextPane(messagePane, message, input);
    sourcePane.content = messagePane.content = {}; // they speak of records that may go
    if (IsCursorBlinking(sourcePane, input.seconds) || sourcePane.drag != PaneDrag::None) {
        window.RequestFrame();
    }
}

bool ShaderDebugger::MayClose() {
    if (losesText || !HasUnsavedText()) {
        return true;
    }
    ShowMessage({.text = "The effect has changes that aren't saved.",
                 .buttons = {"Save", "Drop them", "Go on"}},
                [this](int button) {
                    losesText = button == 1;
                    if (losesText) {
                        window.Close();
                    } else if (button == 0) {
                        SaveSource([this] { window.Close(); });
                    }
                });
    return false;
}
