#pragma once

// Dialogs of colours, lamps and daylight.

#include <optional>
#include <string>

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/edit/lighting/lamps.h"
#include "engine/edit/lighting/scene_colours.h"
#include "engine/image/image_buffer.h"

struct EditorProgram;
struct KeptLight;

// Three lines with a lamp's number and values.
std::string DescribeLamp(int number, const KeptLight& lamp);

DialogFlow SceneColourDialog(EditorProgram& program, int id, SceneColour which);
// Of the selected lamp.
DialogFlow LightParametersDialog(EditorProgram& program, int id);
// Of the current world object, which has bones.
DialogFlow EnvMappingFactorDialog(EditorProgram& program, int id);
// "Parameters Day Light".
DialogFlow DayLightFallOffDialog(EditorProgram& program, int id);
DialogFlow GenerateHighlightDialog(EditorProgram& program, int id, HighlightLight light);

// "Parameters": a scale from -50 to 50, and heights to scale by, if the user has loaded some.
struct ScalingParameters {
    float scale = 0;
    ImageBuffer heights = {};
};
Awaited<std::optional<ScalingParameters>> AskForScaling(EditorProgram& program);
