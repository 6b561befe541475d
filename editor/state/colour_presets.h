#pragma once

// The light of a scene as a whole, kept to be used again: four presets of the user, and how it was
// at the start and after loading.

#include <array>
#include <string>

#include "engine/scene/scene_lighting.h"

struct EditorProgram;

struct LightingPreset {
    Vec4 ambient, ambient2;
    Vec3 lightColor, lightDirection; // of the daylight

    bool operator==(const LightingPreset&) const = default;
};
LightingPreset LightingOf(const SceneLighting& scene);
// The direction of the daylight stays unless it is asked for.
void ApplyLighting(SceneLighting& scene, const LightingPreset& preset, bool withDirection);

// The editor's share that belongs to a project.
struct SceneColours {
    LightingPreset atStart, atLoading;
};

// Kept in a text file, in which only the order of the words counts.
using ColourPresets = std::array<LightingPreset, 4>;
// False: there is no such file, and the presets stay.
bool ReadColourPresets(ColourPresets& presets, const std::string& settingsFolder);
[[nodiscard]] bool WriteColourPresets(const ColourPresets& presets,
                                      const std::string& settingsFolder);

// ---- Commands on the open project

constexpr int colourPresetAtStart = -1;
constexpr int colourPresetAtLoading = -666;

// All four are the scene's light, until the user's own are read.
void InitColourPresets(EditorProgram& program);
// The presets 0 to 3, or one of the above. Others do nothing.
void ApplyColourPreset(EditorProgram& program, int preset, bool withDirection);
void SaveColourPreset(EditorProgram& program, int preset);
