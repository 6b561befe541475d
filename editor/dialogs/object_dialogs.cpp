#include "editor/dialogs/object_dialogs.h"

#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"

namespace {

constexpr int lastBone = 255;

Outcome PokeBoneIndex(Edit& edit, int vertex, int bone) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || current->added) {
        return NothingToDo();
    }
    Object3D& mesh = MeshOf(edit.scene, *current);
    const Skeleton* skeleton = edit.scene.worldSkeletons[current->index].get();
    if (vertex >= VertexCount(mesh) || (skeleton != nullptr && bone >= CountBones(*skeleton))) {
        return Refused(badParametersMessage);
    }
    mesh.vertices[vertex].bones[0] = static_cast<uint16_t>(bone);
    mesh.changed = true;
    return Done();
}

DialogFlow RunEvictionDialog(std::function<void(std::optional<int>)> answered) {
    int texture = 0;
    Form form = {.title = "Evict a texture in Nav Meshes Creation",
                 .rows = {WholeField("Texture number :", texture).Range(0, noTexture).Focused()},
                 .buttons = {"Evict"}};
    const FormAnswer answer = co_await Ask(form);
    answered(answer ? std::optional(texture) : std::nullopt);
}

DialogFlow RunPaintingDialog(std::function<void(std::optional<PaintingPreparation>)> answered) {
    PaintingPreparation chosen;
    Form form = {
        .title = "Mapper Painting",
        .rows = {LabelField("Painting needs mapping coordinates.\n"
                            "It works best on a blank texture that only this object uses."),
                 CheckField("Calculate Mapping Coordinate for Painting.", chosen.calculateMapping),
                 CheckField("Create a new Texture for painting.", chosen.newTexture),
                 CheckField("Adding a new BumpMap when creating texture.", chosen.newBumpMap)
                     .When(chosen.newTexture)},
        .buttons = {"Paint"}};
    const FormAnswer answer = co_await Ask(form);
    answered(answer ? std::optional(chosen) : std::nullopt);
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

Awaited<std::optional<int>> AskForEvictedTexture() {
    return Awaited<std::optional<int>>(RunEvictionDialog);
}

Awaited<std::optional<PaintingPreparation>> AskForPaintingPreparation() {
    return Awaited<std::optional<PaintingPreparation>>(RunPaintingDialog);
}
