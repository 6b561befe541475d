#include "editor/dialogs/object_dialogs.h"

#include "editor/dialogs/scene_forms.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/evening_out.h"
#include "engine/edit/textures/reflections.h"
#include "engine/mesh/measures.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/ui/messages.h"

namespace {

constexpr int lastBone = 255;

Outcome PokeBoneIndex(Edit& edit, int vertex, int bone) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || current->added) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *current);
    const Skeleton* skeleton = edit.scene.worldSkeletons[current->index].get();
    if (vertex >= VertexCount(mesh) || (skeleton != nullptr && bone >= CountBones(*skeleton))) {
        return Refused(badParametersMessage);
    }
    mesh.vertices[vertex].bones[0] = static_cast<uint16_t>(bone);
    mesh.changed = true;
    return Done();
}

// ---- "List of Props"

std::string OnOneLine(std::string_view tags) {
    std::string text;
    for (const char c : tags) {
        text += c == '\n' ? " | " : c == '\r' ? "" : std::string(1, c);
    }
    return text;
}

std::vector<ListItem> ObjectRows(const SceneRecord& scene, bool added) {
    constexpr size_t shownName = 32;
    std::vector<ListItem> rows;
    for (const ObjectRef object : AllObjects(scene, added)) {
        const Object3D& own = ObjectOf(scene, object);
        const Object3D& shown = MeshOf(scene, object);
        const bool isSelected = scene.multiSelectMode ? added == scene.editTargetAdded &&
                                                            StateOf(scene, object).selected
                                                      : CurrentObject(scene) == object;
        rows.push_back(
            {Joined(isSelected ? "[*" : "[", object.index, "] ", CutUtf8(own.name, shownName),
                    " (v:", VertexCount(shown), ",f:", FaceCount(shown), ")",
                    own.objectText.empty() ? "" : " [" + OnOneLine(own.objectText) + "]")});
    }
    return rows;
}

void SelectRows(SceneRecord& scene, bool added, const std::vector<int>& rows) {
    ClearObjectMarks(scene);
    scene.multiSelectMode = rows.size() > 1;
    if (!rows.empty()) {
        MakeCurrent(scene, {added, rows.back()});
    }
    for (const int row : rows) {
        StateOf(scene, {added, row}).selected = scene.multiSelectMode;
    }
}

// ---- Dialogs that only ask

template <class Record>
DialogFlow RunValueDialog(Form (*makeForm)(Record&), Record record,
                          std::function<void(std::optional<Record>)> answered) {
    Form form = makeForm(record);
    const FormAnswer answer = co_await Ask(form);
    answered(answer ? std::optional(record) : std::nullopt);
}

// The program keeps the values for the next time.
template <class Record>
Awaited<std::optional<Record>> AskForKept(Record& kept, Form (*makeForm)(Record&)) {
    return Awaited<std::optional<Record>>(
        [&kept, makeForm](std::function<void(std::optional<Record>)> answered) {
            RunValueDialog<Record>(makeForm, kept, [&kept, answered](std::optional<Record> values) {
                kept = values.value_or(kept);
                answered(values);
            });
        });
}

struct BreakIterations {
    int count = 3;
};

Form BreakForm(BreakIterations& iterations) {
    return {.title = "Define the number of iterations",
            .rows = {WholeField("Number of iterations :", iterations.count).Range(0, 9).Focused()},
            .buttons = {"Break"}};
}

Form CuttingForm(CuttingSizes& sizes) {
    return {.title = "Object 3x3 Cutting",
            .rows = {FieldGroup("Parameters",
                                {FieldRow("Border:", {NumberField("X", sizes.borderX).Focused(),
                                                      NumberField("Z", sizes.borderZ)}),
                                 FieldRow("Dimensions:", {NumberField("X", sizes.dimensionX),
                                                          NumberField("Z", sizes.dimensionZ)})})}};
}

DialogFlow RunFloatDialog(std::string title, float value,
                          std::function<void(std::optional<float>)> answered) {
    constexpr double largest = 1e9;
    Form form = {.title = title,
                 .rows = {NumberField("Value:", value).Range(-largest, largest).Focused()}};
    const FormAnswer answer = co_await Ask(form);
    answered(answer && value > 0 ? std::optional(value) : std::nullopt);
}

} // namespace

DialogFlow PokeIndicesDialog(EditorProgram& program, int id) {
    int vertex = 0, bone = 0;
    Form form = {.title = "Poke indices",
                 .rows = {WholeField("Vertex:", vertex).Range(0, 1e9).Focused(),
                          WholeField("Indice:", bone).Range(0, lastBone)}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [=](Edit& edit) { return PokeBoneIndex(edit, vertex, bone); });
    }
}

DialogFlow MergeVerticesDialog(EditorProgram& program, int id) {
    if (!CurrentObject(CurrentScene(program))) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    constexpr double step = 0.002, largest = 4;
    float distance = 1;
    Form form = {.title = "Merging Vertices",
                 .rows = {SliderField("Distance :", distance, 0, largest).Step(step).Typed(0, 1e6)},
                 .buttons = {"Apply"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [distance](Edit& edit) {
            edit.bench.shares.Get<MergeSettings>().mergeDistance = distance;
            JournalCommandFloat(edit, "MERGEVERTICES", distance);
            return CollapseSmallFaces(edit);
        });
    }
}

DialogFlow ReflectionDialog(EditorProgram& program, int id, bool isWater) {
    const SceneRecord& scene = CurrentScene(program);
    ReflectionOptions options = {.texture = TextureOfReflection(scene, isWater),
                                 .isWater = isWater};
    if (options.texture < 0) {
        const std::optional<ObjectRef> current = CurrentObject(scene);
        const bool hasFaces = current && HasSelectedFaces(ObjectOf(scene, *current));
        ShowMessageText(program, scene.editTargetAdded   ? notWithAddedMessage
                                 : !isWater && !hasFaces ? selectFacesMessage
                                                         : nothingToDoMessage);
        co_return;
    }
    options.opacity = scene.textureSlots[options.texture].opacity;
    Form form = {
        .title = "Property set",
        .rows = {FieldGroup("Parameters", {SliderField("Opacity:", options.opacity, 0, 100)})},
        .buttons = {"Apply"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [options](Edit& edit) { return SetReflection(edit, options); });
    }
}

DialogFlow GeneralViewDialog(EditorProgram& program, int id) {
    SceneRecord& scene = CurrentScene(program);
    // Rows of the world objects and of the added ones; only one list has some.
    std::array<std::vector<int>, 2> chosen;
    for (const ObjectRef object : Targets(scene)) {
        chosen[object.added ? 1 : 0].push_back(object.index);
    }
    const auto list = [&](const char* caption, int table) -> Field {
        return ListField(caption, chosen[table],
                         [&scene, table] { return ObjectRows(scene, table == 1); })
            .Lines(18)
            .Letters(44)
            .OnChange([&, table] {
                chosen[1 - table].clear();
                SelectRows(scene, table == 1, chosen[table]);
            });
    };
    Form form = {.title = "List of Props",
                 .rows = {FieldRow({list("List of World Object Names", 0),
                                    list("List of World Object Added Names and Scripts", 1)})},
                 .forget = ""};
    if (!CanRecordUndoStep(program)) {
        ShowStatusText(program, nothingToDoMessage);
        co_return;
    }
    co_await AskAtOnce(program, id, form);
}

Awaited<std::optional<int>> AskForBreakIterations(EditorProgram& program) {
    return Awaited<std::optional<int>>(
        [&program](std::function<void(std::optional<int>)> answered) {
            BreakIterations& kept = program.shares.Get<BreakIterations>();
            RunValueDialog<BreakIterations>(
                BreakForm, kept, [&kept, answered](std::optional<BreakIterations> iterations) {
                    kept = iterations.value_or(kept);
                    answered(iterations ? std::optional(iterations->count) : std::nullopt);
                });
        });
}

Awaited<std::optional<float>> AskForValue(std::string title, float value) {
    return Awaited<std::optional<float>>(
        [title, value](std::function<void(std::optional<float>)> answered) {
            RunFloatDialog(title, value, std::move(answered));
        });
}

Awaited<std::optional<CuttingSizes>> AskForCuttingSizes(EditorProgram& program) {
    return Awaited<std::optional<CuttingSizes>>(
        [&program](std::function<void(std::optional<CuttingSizes>)> answered) {
            const SceneRecord& scene = CurrentScene(program);
            CuttingSizes sizes;
            if (const std::optional<ObjectRef> current = CurrentObject(scene)) {
                sizes.dimensionX = ObjectExtentAlongAxis(MeshOf(scene, *current), 0);
                sizes.dimensionZ = ObjectExtentAlongAxis(MeshOf(scene, *current), 2);
            }
            RunValueDialog<CuttingSizes>(CuttingForm, sizes, std::move(answered));
        });
}

Awaited<SculptTarget> AskForSculptTarget() {
    return Awaited<SculptTarget>([](std::function<void(SculptTarget)> answered) {
        ShowMessage(
            {.title = "Create New Object ?",
             .text = "Are you sure you want to create a new Sculpt object ?",
             .buttons = {"Sure", "Keep me alive"}},
            [answered](int button) {
                answered(button == 0 ? SculptTarget::NewObject : SculptTarget::CurrentObject);
            });
    });
}
