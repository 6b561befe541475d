#include "editor/panels/public_parameters.h"

#include <algorithm>
#include <span>
#include <utility>

#include "editor/canvas/canvas.h"
#include "editor/projects/game_pointer.h"
#include "editor/state/editor_program.h"
#include "engine/game/edited_scene.h"
#include "engine/game/public_variables.h"
#include "engine/game/run_shares.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/saved_parameters.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/application.h"

namespace {

constexpr RgbColour headerColour = {178, 255, 255}, white = {255, 255, 255};
constexpr RgbColour hoveredColour = {255, 128, 128}, chosenArrow = {255, 0, 0};
constexpr RgbColour otherArrow = {255, 255, 0};
constexpr float letterPoints = 13;

struct GeneralColours {
    Vec4 ambient, interior;
    Vec3 dayLight;
};

// A run share. While the panel is shown, it has captured the game's pointer.
struct PublicPanel {
    bool showsGeneral = false;
    GeneralColours start; // when it was shown
    float scroll = 0;     // pixels
};

// ---- The rows

// Draws the list from the top down, and changes what is clicked.
struct ParameterList {
    EditorProgram& program;
    Canvas& canvas;
    TextStyle style;
    float x = 0, y = 0;
    float letters = 13, column = 0, nameColumn = 0;
    float right = 0;           // end of the longest row
    float top = 0, bottom = 0; // rows beyond are not seen

    float PointerX() const { return static_cast<float>(program.input.mouseX); }
    float PointerY() const { return static_cast<float>(program.input.mouseY); }
    bool TakeClick(int button) { return std::exchange(program.input.pressed[button], false); }

    bool IsSeen() const { return y >= top && y + letters <= bottom; }

    void Header(std::string_view text) {
        if (IsSeen()) {
            Label({x, y, 2 * nameColumn, letters}, Joined("[", text, "]"), headerColour);
        }
        y += 1.25f * letters;
    }

    void Label(const PixelBox& box, std::string_view text, RgbColour colour,
               TextAlign align = TextAlign::Left, float alpha = 1) {
        DrawLabel(canvas, box, text, style, colour, align, alpha);
    }

    // Steps by the right button are larger while a key from 2 to 5 is held.
    float StepScale() const {
        for (int digit = 5; digit > 1; digit--) {
            if (Keys(program).keyStates['0' + digit] != 0) {
                return static_cast<float>(digit);
            }
        }
        return 1;
    }

    // True: a click has changed the value.
    template <class Value> // int32_t or float
    bool Spinner(float left, Value& value, Value start) {
        constexpr bool isWhole = std::is_integral_v<Value>;
        const std::string text = isWhole ? std::to_string(value) : FormatFixed(value, 3);
        const PixelBox number = {left, y, std::max(TextWidth(canvas, text, style), letters),
                                 letters};
        right = std::max(right, left + number.width);
        const PixelBox up = {left, y - 0.45f * letters, number.width, 0.45f * letters};
        const PixelBox down = {left, y + letters, number.width, 0.45f * letters};
        const bool isUp = Contains(up, PointerX(), PointerY());
        const bool isDown = Contains(down, PointerX(), PointerY());
        const bool isOver = isUp || isDown || Contains(number, PointerX(), PointerY());
        Label(number, text, isOver ? hoveredColour : white, TextAlign::Centre);
        TextStyle small = style;
        small.pixels = std::max(style.pixels / 2, 6);
        const float alpha = isOver ? 0.8f : 0.3f;
        const auto colourOf = [&](bool isChosen) {
            return isChosen ? chosenArrow : isOver ? otherArrow : white;
        };
        DrawLabel(canvas, up, "▲", small, colourOf(isUp), TextAlign::Centre, alpha);
        DrawLabel(canvas, down, "▼", small, colourOf(isDown), TextAlign::Centre, alpha);
        if (!isOver) {
            return false;
        }
        if (!isUp && !isDown) {
            const bool isReset = TakeClick(leftButton);
            value = isReset ? start : value;
            return isReset;
        }
        const int direction = isUp ? 1 : -1;
        const bool isLeft = TakeClick(leftButton), isRight = TakeClick(rightButton);
        if (isLeft) {
            value = isWhole ? static_cast<Value>(static_cast<int64_t>(value) + direction)
                            : value * (1 + 0.05f * static_cast<float>(direction));
        }
        if (isRight) {
            const float step = StepScale() * static_cast<float>(direction);
            value =
                isWhole
                    ? static_cast<Value>(static_cast<int64_t>(value) + static_cast<int64_t>(step))
                    : value + 0.1f * step;
        }
        return isLeft || isRight;
    }

    // A click on the name brings the start values back.
    template <class Value>
    bool Values(std::string_view name, std::span<Value> values, std::span<const Value> starts) {
        constexpr float indent = 20, rowLetters = 1.9f;
        if (!IsSeen()) {
            y += rowLetters * letters;
            return false;
        }
        const float left = std::exchange(x, x + indent);
        const std::string shown = Joined("\"", name, "\"");
        const float width = TextWidth(canvas, shown, style);
        const PixelBox row = {x, y, width + 4.2f * column, letters};
        const PixelBox label = {x, y, width + 1, letters};
        Label(label, shown, Contains(row, PointerX(), PointerY()) ? hoveredColour : white);
        bool isChanged = Contains(label, PointerX(), PointerY()) && TakeClick(leftButton);
        if (isChanged) {
            std::ranges::copy(starts, values.begin());
        }
        const float first = x + std::max(nameColumn, width);
        for (size_t i = 0; i < values.size(); i++) {
            isChanged |= Spinner(first + column * (0.2f + 1.2f * static_cast<float>(i)), values[i],
                                 starts[i]);
        }
        x = left;
        y += rowLetters * letters;
        return isChanged;
    }
};

std::span<float> FloatsOf(Vec4& vector) {
    return {&vector.x, 4};
}
std::span<float> FloatsOf(Vec3& vector) {
    return {&vector.x, 3};
}

void RunGeneralValues(ParameterList& list, GeneralColours& start) {
    SceneRecord& scene = CurrentScene(list.program);
    Session& session = CurrentSession(list.program);
    TunedLight& tuned = SessionShare<TunedLight>(session);
    list.Header("General Values");
    if (list.Values<float>("Ambient", FloatsOf(scene.ambient), FloatsOf(start.ambient))) {
        tuned.ambient = scene.ambient;
    }
    if (list.Values<float>("Interior", FloatsOf(scene.ambient2), FloatsOf(start.interior))) {
        tuned.ambient2 = scene.ambient2;
    }
    if (list.Values<float>("DayLight", FloatsOf(scene.lightColor), FloatsOf(start.dayLight))) {
        tuned.lightColor = scene.lightColor;
    }
    session.project.hasChanges |= tuned.ambient || tuned.ambient2 || tuned.lightColor;
}

void SetShaderValue(const ScriptShader& shader, const PublicShaderValue& parameter) {
    SetEffectVector4(shader.buffer.get(), parameter.name, parameter.value);
    SavedEffectParameter& saved = FindOrAddSavedParameter(*shader.buffer, parameter.name);
    saved.kind = SavedKind::Vector;
    saved.vector = parameter.value;
}

bool RunShaderValues(ParameterList& list, bool& hasHeader) {
    bool isChanged = false;
    const auto& shaders = CurrentScene(list.program).scriptShaders;
    auto& parameters = RunShare<PublicShaderValues>(CurrentSession(list.program)).list;
    for (int shader = 0; shader < std::ssize(shaders); shader++) {
        for (PublicShaderValue& parameter : parameters) {
            if (parameter.shader != shader || shaders[shader].buffer == nullptr) {
                continue;
            }
            if (!std::exchange(hasHeader, true)) {
                list.Header(shaders[shader].name);
            }
            if (list.Values<float>(parameter.name, FloatsOf(parameter.value),
                                   FloatsOf(parameter.startValue))) {
                SetShaderValue(shaders[shader], parameter);
                isChanged = true;
            }
        }
    }
    return isChanged;
}

bool RunVariable(ParameterList& list, PublicVariable& variable) {
    if (variable.kind == PublicKind::Int) {
        return list.Values<int32_t>(variable.name, {static_cast<int32_t*>(variable.value), 1},
                                    std::span<const int32_t>(&variable.startInt, 1));
    }
    const size_t count = variable.kind == PublicKind::Float ? 1 : 3;
    return list.Values<float>(variable.name, {static_cast<float*>(variable.value), count},
                              std::span<const float>(&variable.startFloats.x, count));
}

bool RunVariables(ParameterList& list, bool& hasHeader) {
    bool isChanged = false;
    for (PublicVariable& variable : RunShare<PublicVariables>(CurrentSession(list.program)).list) {
        const std::shared_ptr<void> life = variable.programLife.lock();
        if (life == nullptr) {
            continue; // its program was compiled anew
        }
        if (!std::exchange(hasHeader, true)) {
            list.Header(variable.name);
        }
        isChanged |= RunVariable(list, variable);
    }
    return isChanged;
}

} // namespace

void TogglePublicParameters(EditorProgram& program, bool showsGeneral) {
    Session& session = CurrentSession(program);
    const bool hasValues = !RunShare<PublicVariables>(session).list.empty() ||
                           !RunShare<PublicShaderValues>(session).list.empty();
    bool& isShown = RunShare<GamePointer>(session).isCaptured;
    if (!isShown && !hasValues && !showsGeneral) {
        return;
    }
    const SceneRecord& scene = CurrentScene(program);
    RunShare<PublicPanel>(session) = {showsGeneral,
                                      {scene.ambient, scene.ambient2, scene.lightColor}};
    isShown = !isShown;
    if (!isShown) { // where the game has seen it meanwhile
        const GameHost& host = *program.host;
        host.movePointer(host.viewportWidth / 2, host.viewportHeight / 2);
    }
    RequestFrame(program);
}

void DrawPublicParameters(EditorProgram& program) {
    Session& session = CurrentSession(program);
    if (!session.game->gameRunActive || !RunShare<GamePointer>(session).isCaptured ||
        CurrentEditor(program).modes.codeEditorOpen) {
        return;
    }
    PublicPanel& panel = RunShare<PublicPanel>(session);
    constexpr float left = 20, top = 60; // below what tells that the game plays
    constexpr float linesOfNotch = 4;
    const float scale = program.layout.pixelsPerPoint;
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    ParameterList list = {.program = program, .canvas = canvas};
    list.style.pixels = static_cast<int>(letterPoints * scale);
    list.x = left * scale;
    list.y = static_cast<float>(program.layout.viewTop) + top * scale;
    list.letters = letterPoints * scale * 1.2f;
    list.column = TextWidth(canvas, "00.000", list.style);
    list.nameColumn = TextWidth(canvas, "WWWWWWWWW", list.style);

    list.top = list.y;
    list.bottom = static_cast<float>(program.layout.viewportHeight);
    list.y -= panel.scroll;
    if (panel.showsGeneral) {
        RunGeneralValues(list, panel.start);
    }
    bool hasHeader = false;
    const bool hasNewShaderValue = RunShaderValues(list, hasHeader);
    if (RunVariables(list, hasHeader) || hasNewShaderValue) {
        SetClipboardText(PublicParametersAsScript(program));
    }
    const float height = list.y + panel.scroll - list.top, room = list.bottom - list.top;
    const PixelBox seen = {list.x, list.top, list.right - list.x, std::min(height, room)};
    RunShare<GamePointer>(session).tunedValues = seen;
    const bool isOver = Contains(seen, list.PointerX(), list.PointerY());
    const int lines = isOver ? TakeWheelSteps(program.input, linesOfNotch) : 0;
    panel.scroll = std::clamp(panel.scroll + static_cast<float>(lines) * list.letters, 0.0f,
                              std::max(height - room, 0.0f));
    EndCanvas(canvas);
}

std::string PublicParametersAsScript(EditorProgram& program) {
    Session& session = CurrentSession(program);
    const auto numbers = [](std::span<const float> values, int decimals) {
        std::string text;
        for (const float value : values) {
            text += (text.empty() ? "" : ",") + FormatFixed(value, decimals);
        }
        return text;
    };
    std::string text;
    for (const PublicShaderValue& parameter : RunShare<PublicShaderValues>(session).list) {
        text += Joined("\tsetVectorXYZWPublic(", std::to_string(parameter.shader), ",\"",
                       parameter.name, "\",", numbers({&parameter.value.x, 4}, 3), ");\n");
    }
    for (const PublicVariable& variable : RunShare<PublicVariables>(session).list) {
        const std::shared_ptr<void> life = variable.programLife.lock();
        if (life == nullptr) {
            continue;
        }
        const auto* floats = static_cast<const float*>(variable.value);
        if (variable.kind == PublicKind::Vector) {
            text += Joined("\t", variable.name, ".Init(", numbers({floats, 3}, 6), ");\n");
        } else {
            const std::string value =
                variable.kind == PublicKind::Float
                    ? FormatFixed(*floats, 6)
                    : std::to_string(*static_cast<const int32_t*>(variable.value));
            text += Joined("\t", variable.name, "=", value, ";\n");
        }
    }
    return text;
}
