#include "editor/dialogs/lighting_dialogs.h"

#include <algorithm>

#include "editor/dialog_kit/form.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr const char* colourTitles[] = {"Ambient color", "Interior Ambient color",
                                        "Day Light color", "Light color"};

Field BrightnessButton(const char* text, Vec3& colour, float factor) {
    return ButtonField(text, [&colour, factor] {
        colour *= factor;
        colour = {std::min(colour.x, 1.0f), std::min(colour.y, 1.0f), std::min(colour.z, 1.0f)};
    });
}

DialogFlow LoadHeights(EditorProgram& program, ImageBuffer& heights) {
    if (std::optional<ImageBuffer> loaded = co_await AskForHeights(program)) {
        heights = std::move(*loaded);
    }
}

DialogFlow RunScalingDialog(EditorProgram& program,
                            std::function<void(std::optional<ScalingParameters>)> answered) {
    constexpr double step = 0.05, largest = 50;
    ScalingParameters parameters;
    const auto loadMap = [&] { LoadHeights(program, parameters.heights); };
    const auto mapText = [&] {
        const ImageBuffer& heights = parameters.heights;
        return heights.pixels.empty() ? std::string()
                                      : Joined("w:", heights.width, " h:", heights.height);
    };
    Form form = {
        .title = "Parameters",
        .rows = {FieldGroup(
            "Scaling",
            {SliderField("Value:", parameters.scale, -largest, largest).Step(step).Typed(-1e6, 1e6),
             FieldRow(
                 {ButtonField("Load a map for vertices", loadMap), InfoField("", mapText)})})}};
    const FormAnswer answer = co_await Ask(form);
    answered(answer ? std::optional(parameters) : std::nullopt);
}

} // namespace

std::string DescribeLamp(int number, const KeptLight& lamp) {
    return Joined("Light n°", number, "\nAtt=", FormatFixed(lamp.fixed.attenuation, 3),
                  "  Range=", FormatFixed(lamp.fixed.range, 3),
                  "  FallOff:", FormatFixed(lamp.interiorPenumbra, 3));
}

DialogFlow SceneColourDialog(EditorProgram& program, int id, SceneColour which) {
    Edit edit = CurrentEdit(program);
    const Vec3 before = ColourOf(edit, which);
    Vec3 colour = before;
    Form form = {
        .title = colourTitles[static_cast<int>(which)],
        .rows = {ColourField("Color", colour),
                 FieldRow({BrightnessButton("x2", colour, 2), BrightnessButton("x3", colour, 3),
                           BrightnessButton("/2", colour, 1.0f / 2),
                           BrightnessButton("/3", colour, 1.0f / 3)})}};
    if (co_await Ask(form) && colour != before) {
        RunEdit(program, id, [=](Edit& later) { return SetSceneColour(later, which, colour); });
    }
}

DialogFlow LightParametersDialog(EditorProgram& program, int id) {
    const SceneRecord& scene = CurrentScene(program);
    const int number = scene.selectedLightIndex;
    if (!scene.lightEditMode || !IsSceneLight(scene, number)) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    constexpr int positions = 1024;
    constexpr double rangeStep = 0.048828125, leastAttenuation = 0.02,
                     attenuationStep = 0.0007617187, falloffStep = 0.001;
    const KeptLight before = scene.lights[number];
    KeptLight lamp = before;
    Form form = {
        .title = "Light parameters",
        .rows = {FieldRow(
            {FieldColumn({ColourField("Color", lamp.fixed.color),
                          SliderField("Range", lamp.fixed.range, 0, positions * rangeStep)
                              .Step(rangeStep)
                              .Typed(0, 1e6),
                          SliderField("Att", lamp.fixed.attenuation, leastAttenuation,
                                      leastAttenuation + positions * attenuationStep)
                              .Step(attenuationStep)
                              .Typed(1e-6, 1e6),
                          FieldGroup("Penumbra", {SliderField("FOff", lamp.interiorPenumbra, 0, 1)
                                                      .Step(falloffStep)})}),
             FieldColumn({CheckField("Do not cast shadows", Inverted(lamp.fixed.shadowSetting)),
                          FieldGroup("Details", {ChoiceField("", lamp.shadowMapClass,
                                                             {"High", "Medium", "Low"})}),
                          InfoBoxField("", [&] { return DescribeLamp(number, lamp); })
                              .Lines(3)
                              .Letters(30)})})}};
    if (co_await Ask(form) && !(lamp == before)) {
        RunEdit(program, id, [=](Edit& edit) { return SetLampParameters(edit, number, lamp); });
    }
}

DialogFlow EnvMappingFactorDialog(EditorProgram& program, int id) {
    const std::optional<ObjectRef> current = CurrentObject(CurrentScene(program));
    if (!current || current->added) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    const int object = current->index;
    int factor = CurrentScene(program).worldStates[object].envMappingFactor;
    bool smooths = CurrentScene(program).worldStates[object].textureGroupNormals;
    Form form = {.title = "Environment Mapping Factor and Smoothing",
                 .rows = {FieldGroup("Factor", {SliderField("", factor, 0, 255)}),
                          CheckField("Apply smoothing to all vertices", smooths)}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [=](Edit& edit) {
            WorldObjectState& state = edit.scene.worldStates[object];
            state.envMappingFactor = factor;
            state.textureGroupNormals = smooths;
            edit.scene.worldObjects[object]->changed = true;
            return Done();
        });
    }
}

DialogFlow DayLightFallOffDialog(EditorProgram& program, int id) {
    constexpr double step = 0.01, largest = 50;
    float falloff = CurrentSession(program).drawing->multiConstant.y;
    Form form = {
        .title = "Parameters Day Light",
        .rows = {FieldGroup(
            "Fall Off", {SliderField("Value:", falloff, 0, largest).Step(step).Shown([&falloff] {
                return FormatFixed(falloff / 10, 3);
            })})}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [&program, falloff](Edit& edit) {
            edit.scene.shadowPenumbra = falloff;
            CurrentSession(program).drawing->multiConstant.y = falloff;
            return Done();
        });
    }
}

DialogFlow GenerateHighlightDialog(EditorProgram& program, int id, HighlightLight light) {
    constexpr float usualLength = 2;
    if (const std::optional<float> length =
            co_await AskForValue("Generate Highlight for Added", usualLength)) {
        RunEdit(program, id, [=](Edit& edit) { return GenerateHighlight(edit, light, *length); });
    }
}

Awaited<std::optional<ScalingParameters>> AskForScaling(EditorProgram& program) {
    return Awaited<std::optional<ScalingParameters>>(
        [&program](std::function<void(std::optional<ScalingParameters>)> answered) {
            RunScalingDialog(program, std::move(answered));
        });
}
