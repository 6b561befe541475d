#include "editor/state/colour_presets.h"

#include <string_view>

#include "editor/state/editor_program.h"
#include "engine/scene/secondary_scene.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"
#include "platform/files/files.h"

namespace {

std::string PathOfPresets(const std::string& settingsFolder) {
    return JoinPath(settingsFolder, "color_vector_presets.cfg");
}

std::string_view TakeWord(std::string_view& text) {
    while (!text.empty() && IsBlank(text.front())) {
        text.remove_prefix(1);
    }
    size_t length = 0;
    while (length < text.size() && !IsBlank(text[length])) {
        length++;
    }
    const std::string_view word = text.substr(0, length);
    text.remove_prefix(length);
    return word;
}

// A word that is no number leaves its value as it was.
template <typename Vector>
void TakeLine(std::string_view& text, Vector& values) {
    TakeWord(text);
    for (float* value : {&values.x, &values.y, &values.z}) {
        *value = ParseFloat(TakeWord(text), *value);
    }
}

template <typename Vector>
std::string LineOf(std::string_view name, const Vector& values) {
    std::string line(name);
    for (const float value : {values.x, values.y, values.z}) {
        line += " " + FormatFixed(value, 4);
    }
    return line + "\n";
}

// Null: there is none of this number.
LightingPreset* FindPreset(EditorProgram& program, int preset) {
    SceneColours& ofScene = CurrentSession(program).editor->colours;
    if (preset == colourPresetAtStart) {
        return &ofScene.atStart;
    }
    if (preset == colourPresetAtLoading) {
        return &ofScene.atLoading;
    }
    const bool exists = preset >= 0 && preset < static_cast<int>(program.colourPresets.size());
    return exists ? &program.colourPresets[preset] : nullptr;
}

void SavePresets(EditorProgram& program) {
    if (!WriteColourPresets(program.colourPresets, program.folders.settings)) {
        ShowMessageText(program, "The file " + PathOfPresets(program.folders.settings) +
                                     " can't be written: the presets hold until the editor ends.");
    }
}

} // namespace

LightingPreset LightingOf(const SceneLighting& scene) {
    return {scene.ambient, scene.ambient2, scene.lightColor, scene.lightDirection};
}

void ApplyLighting(SceneLighting& scene, const LightingPreset& preset, bool withDirection) {
    scene.ambient = preset.ambient;
    scene.ambient2 = preset.ambient2;
    scene.lightColor = preset.lightColor;
    if (withDirection) {
        scene.lightDirection = preset.lightDirection;
    }
}

bool ReadColourPresets(ColourPresets& presets, const std::string& settingsFolder) {
    const std::optional<std::string> file = ReadTextFile(PathOfPresets(settingsFolder));
    if (!file) {
        return false;
    }
    std::string_view text = *file;
    for (LightingPreset& preset : presets) {
        TakeWord(text);
        TakeLine(text, preset.ambient);
        TakeLine(text, preset.ambient2);
        TakeLine(text, preset.lightColor);
        TakeLine(text, preset.lightDirection);
    }
    return true;
}

bool WriteColourPresets(const ColourPresets& presets, const std::string& settingsFolder) {
    std::string text;
    for (size_t i = 0; i < presets.size(); i++) {
        text += "PRESET" + std::to_string(i + 1) + "\n";
        text += LineOf("AMBIENT", presets[i].ambient);
        text += LineOf("INTERIOR", presets[i].ambient2);
        text += LineOf("DAYLIGHT", presets[i].lightColor);
        text += LineOf("DAYLIGHTVECTOR", presets[i].lightDirection);
    }
    return SaveTextFile(PathOfPresets(settingsFolder), text);
}

void InitColourPresets(EditorProgram& program) {
    program.colourPresets.fill(LightingOf(*CurrentSession(program).scenes->mainScene));
}

void ApplyColourPreset(EditorProgram& program, int preset, bool withDirection) {
    const LightingPreset* const chosen = FindPreset(program, preset);
    if (chosen == nullptr) {
        return;
    }
    if (preset >= 0 && !ReadColourPresets(program.colourPresets, program.folders.settings)) {
        SavePresets(program);
    }
    ApplyLighting(CurrentScene(program), *chosen, withDirection);
}

void SaveColourPreset(EditorProgram& program, int preset) {
    LightingPreset* const chosen = FindPreset(program, preset);
    if (chosen == nullptr) {
        return;
    }
    if (preset >= 0) {
        ReadColourPresets(program.colourPresets, program.folders.settings);
    }
    *chosen = LightingOf(*CurrentSession(program).scenes->mainScene);
    if (preset >= 0) {
        SavePresets(program);
    }
}
