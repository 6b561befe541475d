#include "editor/dialogs/attributes_dialog.h"

#include "editor/dialogs/object_info.h"
#include "editor/dialogs/scene_forms.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/attributes.h"
#include "engine/edit/objects/naming.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int glassStatus = 4, fixedStatus = 2;

// ---- "Dynamic Light parameters"

struct SliderScale {
    double least = 0, step = 1, leastTyped = 0;
};
constexpr SliderScale attenuationScale = {0.02, 0.0007617187, 1e-6};
constexpr SliderScale rangeScale = {0, 0.048828125};
constexpr SliderScale radialScale = {0, 4.0 / 1024};

Field ScaledSlider(std::string caption, float& value, const SliderScale& scale) {
    constexpr int positions = 1024;
    return SliderField(std::move(caption), value, scale.least, scale.least + scale.step * positions)
        .Step(scale.step)
        .Typed(scale.leastTyped, 1e6);
}

AttachedLight NewLight() {
    AttachedLight light;
    light.color = {1, 0.85f, 0.3f, 1};
    light.attenuation = 0.5f;
    light.range = 15.97f;
    light.anchor = 2;
    return light;
}

Form LightForm(AttachedLight& light) {
    constexpr int spotMap = 666, largestPenumbra = 5, distantBit = 8;
    light.kind = std::abs(light.kind);
    light.detail &= ~distantBit; // its word stays in the line
    return {.title = "Dynamic Light parameters",
            .rows = {FieldRow(
                {FieldColumn({ColourField("Color", light.color.x, light.color.y, light.color.z),
                              ScaledSlider("Attenuation", light.attenuation, attenuationScale),
                              ScaledSlider("Range", light.range, rangeScale),
                              SliderField("Penumbra", light.penumbraClass, 0, largestPenumbra),
                              ScaledSlider("Radial Scale", light.scale, radialScale),
                              WholeField("Texture number :", light.spotMapTexture)
                                  .Range(0, noTexture)
                                  .When([&light] { return light.kind == spotMap; })}),
                 FieldColumn(
                     {FieldGroup("Position", {CheckField("Top", Equal(light.anchor, 1)),
                                              CheckField("Center", Equal(light.anchor, 2)),
                                              CheckField("Bottom", Equal(light.anchor, 3))}),
                      FieldGroup("Specific", {CheckField("Self", Inverted(light.notSelf)),
                                              CheckField("Spot", Equal(light.kind, 1)),
                                              CheckField("SpotMap", Equal(light.kind, spotMap))}),
                      FieldGroup("Details",
                                 {ChoiceField("", light.detail, {"High", "Medium", "Low"})})})})}};
}

// The mesh lives as long as the dialog "Attributes" is open.
DialogFlow EditLight(EditorProgram& program, const Object3D& mesh, std::string& tags, int number) {
    const std::vector<AttachedLight> lights = ReadLightTags(mesh, tags);
    const char* missing = tags.empty()                  ? "No script defined."
                          : number < std::ssize(lights) ? nullptr
                          : number == 0                 ? "No dynamic light defined."
                                                        : "No second dynamic light defined.";
    if (missing != nullptr) {
        ShowMessageText(program, missing);
        co_return;
    }
    AttachedLight light = lights[number];
    Form form = LightForm(light);
    const auto describe = [&] {
        std::string text = tags;
        WriteLightTag(text, number, light);
        return text;
    };
    // Words and digits that the user wrote stay until something else is chosen.
    const std::string before = describe();
    if (co_await Ask(form) && describe() != before) {
        tags = describe();
    }
}

DialogFlow AddLight(EditorProgram& program, const Object3D& mesh, std::string& tags) {
    const int number = static_cast<int>(ReadLightTags(mesh, tags).size());
    if (number >= 2) {
        ShowMessageText(program, "Two dynamic lights are already defined.");
        co_return;
    }
    AttachedLight light = NewLight();
    Form form = LightForm(light);
    if (co_await Ask(form)) {
        WriteLightTag(tags, number, light);
    }
}

// ---- "Attributes"

std::vector<Field> WorldFields(ObjectAttributes& attributes) {
    return {ChoiceField("Type:", attributes.status, {"Empty", "Plain", "Exterior", "Project"})
                .Values({0, 1, 2, 55}),
            CheckField("Smooth", attributes.isSmooth)};
}

// Glass and environment maps exclude each other.
std::vector<Field> AddedFields(EditorProgram& program, const Object3D& mesh,
                               ObjectAttributes& attributes) {
    const auto kindChosen = [&attributes] {
        attributes.envMapped = attributes.envMapped && attributes.status != glassStatus;
    };
    const auto mappingChosen = [&attributes] {
        attributes.status = attributes.envMapped ? fixedStatus : attributes.status;
    };
    std::string& tags = attributes.text;
    return {
        ChoiceField("Type:", attributes.status,
                    {"Dynamic", "Dynamic/unbreakable", "Fixed", "Glass"})
            .Values({0, 1, fixedStatus, glassStatus})
            .OnChange(kindChosen),
        CheckField("Env mapping", attributes.envMapped).OnChange(mappingChosen),
        CheckField("Do not cast shadows", Inverted(attributes.castsShadows)),
        CheckField("Full normals", attributes.fullNormals),
        DropDownField(
            "Props", attributes.shape,
            {"Box", "Cylinder x", "Cylinder y", "Cylinder z", "Sphere", "Mesh", "Full Mesh"}),
        TextBoxField("Script", tags).Lines(5),
        FieldGroup(
            "Dynamic Lights",
            {FieldRow(
                {ButtonField("1", [&program, &mesh, &tags] { EditLight(program, mesh, tags, 0); }),
                 ButtonField("2", [&program, &mesh, &tags] { EditLight(program, mesh, tags, 1); }),
                 ButtonField("New...",
                             [&program, &mesh, &tags] { AddLight(program, mesh, tags); })})})};
}

} // namespace

DialogFlow AttributesDialog(EditorProgram& program, int id) {
    SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || !CanRecordUndoStep(program)) {
        ShowStatusText(program, nothingToDoMessage);
        co_return;
    }
    const Object3D& mesh = MeshOf(scene, *object);
    const ObjectAttributes before = AttributesOf(scene, *object);
    ObjectAttributes attributes = before;
    std::vector<Field> fields =
        object->added ? AddedFields(program, mesh, attributes) : WorldFields(attributes);
    fields.insert(fields.begin(), TextField("Name:", attributes.name).Focused());
    fields.front().control.maximum = maximumObjectName;
    const auto information = [&scene] { return BuildObjectInfoText(scene).text; };
    Form form = {
        .title = "Attributes",
        .rows = {FieldRow({FieldColumn(std::move(fields)),
                           InfoBoxField("Informations", information).Lines(14).Letters(44)})},
        .forget = ""};
    form.escapeAccepts = true;
    // Names and tags are set at the end, as each letter would rename the object's instances.
    form.changed = [&] {
        ObjectAttributes shown = attributes;
        shown.name = before.name;
        shown.text = before.text;
        Edit edit = CurrentEdit(program);
        edit.journal = nullptr;
        (void)SetObjectAttributes(edit, shown);
    };
    form.accepts = [&](int) {
        Edit restoring = CurrentEdit(program);
        restoring.journal = nullptr;
        (void)SetObjectAttributes(restoring, before);
        Edit edit = CurrentEdit(program);
        (void)SetObjectAttributes(edit, attributes);
        return true;
    };
    co_await AskAtOnce(program, id, form);
}
