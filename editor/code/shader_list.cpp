#include "editor/code/shader_list.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/code/shader_editor.h"
#include "editor/projects/effect_files.h"
#include "editor/state/editor_program.h"
#include "engine/scene/secondary_scene.h"

namespace {

constexpr float rowOfLetters = 1.45f; // height of a row in heights of its letters
constexpr RgbColour headerColour = {255, 255, 0}, nameColour = {178, 178, 178};
constexpr RgbColour chosenColour = {255, 255, 255}, sourceColour = {178, 143, 59};
constexpr RgbColour moreColour = {230, 204, 128}, black = {0, 0, 0};

void AddShaders(ShaderList& list, std::string_view script, const std::string& source) {
    for (const NamedEffect& effect : FindNamedEffects(script)) {
        if (std::ranges::find(list.entries, effect.name, &ShaderListEntry::name) ==
            list.entries.end()) {
            list.entries.push_back({effect.name, source});
        }
    }
}

} // namespace

void FindScriptShaders(EditorProgram& program) {
    ShaderList& list = CurrentEditor(program).shares.Get<ShaderList>();
    list = {};
    for (int i = 0; const std::string& script : CurrentScene(program).scripts) {
        AddShaders(list, script, i == 0 ? "Main Script" : "Script Option " + std::to_string(i));
        i++;
    }
    for (const auto& secondary : CurrentSession(program).scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            std::string name = secondary->path;
            std::ranges::replace(name, '\\', '/');
            AddShaders(list, secondary->scene->scripts[0], name);
        }
    }
}

float ShaderListWidth(Canvas& canvas, TextStyle style) {
    return 2 * TextWidth(canvas, "AAAAAAAAAAAAAAAA", style);
}

void RunShaderList(EditorProgram& program, Canvas& canvas, const PixelBox& box, TextStyle style,
                   float alpha) {
    ShaderList& list = CurrentEditor(program).shares.Get<ShaderList>();
    const auto count = static_cast<int>(list.entries.size());
    if (count == 0) {
        return;
    }
    EditorInput& input = program.input;
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    const float rowHeight = std::round(static_cast<float>(style.pixels) * rowOfLetters);
    const float width = std::min(ShaderListWidth(canvas, style), box.width);
    const int rows = std::max(static_cast<int>(box.height / rowHeight) - 2, 1);
    const float height = static_cast<float>(std::min(count, rows) + 2) * rowHeight;
    const PixelBox column = {box.x + box.width - width, box.y, width, height};
    const auto rowAt = [&](int row) {
        return PixelBox{column.x, column.y + static_cast<float>(row) * rowHeight,
                        width - rowHeight / 2, rowHeight};
    };

    if (Contains(column, x, y) && input.wheelStep != 0) {
        list.top += TakeWheelSteps(input, HeldKeysOf(Keys(program)).shift ? 5 : 1);
        RequestFrame(program);
    }
    list.top = std::clamp(list.top, 0, std::max(count - rows, 0));

    FillBox(canvas, column, black, 4, 0.6f * alpha);
    style.keepsEnd = true;
    DrawLabel(canvas, rowAt(0), std::to_string(count) + " Shaders  Inside:", style, headerColour,
              TextAlign::Right, alpha);
    if (list.top > 0) {
        DrawLabel(canvas, rowAt(1), "...", style, moreColour, TextAlign::Right, alpha);
    }
    for (int i = list.top; i < std::min(list.top + rows, count); i++) {
        const ShaderListEntry& entry = list.entries[i];
        const PixelBox row = rowAt(i - list.top + 2);
        const bool isUnderPointer = Contains(row, x, y);
        DrawLabel(canvas, row, entry.name, style, isUnderPointer ? chosenColour : nameColour,
                  TextAlign::Right, alpha);
        if (!isUnderPointer) {
            continue;
        }
        const std::string source = entry.source + "  (" + std::to_string(i) + ")";
        const float end = column.x - rowHeight / 2;
        const float sourceWidth = std::min(TextWidth(canvas, source, style), end - box.x);
        const PixelBox label = {end - sourceWidth, row.y, sourceWidth, rowHeight};
        FillBox(canvas, label, black, 4, 0.8f * alpha);
        DrawLabel(canvas, label, source, style, sourceColour, TextAlign::Right, alpha);
        if (std::exchange(input.pressed[leftButton], false)) {
            OpenShader(program, entry.name);
            break;
        }
    }
    input.pressed[leftButton] = input.pressed[leftButton] && !Contains(column, x, y);
}
