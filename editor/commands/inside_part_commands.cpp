// The popup "Inside Faces": the connected parts of an object, each by itself.

#include "editor/commands/command.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/meshes/inside_parts.h"

namespace {

DialogFlow AskAndScale(EditorProgram& program, int id, PartScaling scaling) {
    if (const std::optional<float> factor = co_await AskForValue("Choose Scale !")) {
        scaling.factor = *factor;
        RunEdit(program, id, [scaling](Edit& edit) { return ScaleObjectsInside(edit, scaling); });
    }
}

template <PartCentre centre>
void Scale(EditorProgram& program, const CommandCall& call) {
    AskAndScale(program, call.id, {.centre = centre, .isRandom = call.level == 1});
}

DialogFlow AskAndRotate(EditorProgram& program, int id) {
    if (const std::optional<float> degrees = co_await AskForValue("Choose Rotation !")) {
        RunEdit(program, id, [degrees](Edit& edit) { return RotateObjectsInside(edit, *degrees); });
    }
}

void Rotate(EditorProgram& program, const CommandCall& call) {
    if (call.keys.shift) {
        RunEdit(program, call.id, LevelObjectsInside);
    } else {
        AskAndRotate(program, call.id);
    }
}

DialogFlow AskAndRotateMarked(EditorProgram& program, int id) {
    if (const std::optional<float> degrees = co_await AskForValue("Choose Rotation !")) {
        RunEdit(program, id, [degrees](Edit& edit) { return RotateMarkedObjects(edit, *degrees); });
    }
}

void RotateMarked(EditorProgram& program, const CommandCall& call) {
    if (CurrentScene(program).multiSelectMode) {
        AskAndRotateMarked(program, call.id);
    } else {
        ShowMessageText(program, nothingToDoMessage);
    }
}

constexpr Command rows[] = {
    {15683, "Scale Objects Inside", Needs::Object, Scale<PartCentre::Middle>, 0},
    {16081, "Scale Objects Inside (Mapping Coord Up)", Needs::Object, Scale<PartCentre::MapTop>, 0},
    {16377, "Scale Objects Inside (Base Vertical Down)", Needs::Object, Scale<PartCentre::Lower>,
     0},
    {16378, "Scale Objects Inside (Base Vertical Up)", Needs::Object, Scale<PartCentre::Upper>, 0},
    {16431, "Scale Objects Inside (Fur)", Needs::Object, Scale<PartCentre::FurRoot>, 0},
    {16445, "Scale Objects Inside (Group)", Needs::Object, Scale<PartCentre::Corners>, 0},
    {15720, "Scale Objects Inside (Randomly)", Needs::Object, Scale<PartCentre::Middle>, 1},
    {16082, "Scale Objects Inside (Randomly Mapping Coord Up)", Needs::Object,
     Scale<PartCentre::MapTop>, 1},
    {16379, "Scale Objects Inside (Randomly Base Vertical Down)", Needs::Object,
     Scale<PartCentre::Lower>, 1},
    {16380, "Scale Objects Inside (Randomly Base Vertical Up)", Needs::Object,
     Scale<PartCentre::Upper>, 1},
    {16432, "Scale Objects Inside (Randomly Fur)", Needs::Object, Scale<PartCentre::FurRoot>, 1},
    {16444, "Scale Objects Inside (Randomly Group)", Needs::Object, Scale<PartCentre::Corners>, 1},
    {15838, "Rotation Selected Objects (Randomly)", Needs::Object, RotateMarked},
    {15837, "Rotation Objects Inside (Randomly)", Needs::Object, Rotate},
};

} // namespace

std::span<const Command> InsidePartCommands() {
    return rows;
}
