// The popup "Inside Faces": the connected parts of an object, each by itself.

#include "editor/commands/command.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/meshes/inside_parts.h"
#include "engine/scene/scene_record.h"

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
    {15683, "Scale Objects Inside", Needs::Object | Needs::NoModule, Scale<PartCentre::Middle>, 0,
     "scale-inside"},
    {16081, "Scale Objects Inside (Mapping Coord Up)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::MapTop>, 0, "scale-inside (map y up)"},
    {16377, "Scale Objects Inside (Base Vertical Down)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Lower>, 0, "scale-inside"},
    {16378, "Scale Objects Inside (Base Vertical Up)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Upper>, 0, "scale-inside"},
    {16431, "Scale Objects Inside (Fur)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::FurRoot>, 0, "scale-inside oriented"},
    {16445, "Scale Objects Inside (Group)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Corners>, 0, "scale-inside group oriented"},
    {15720, "Scale Objects Inside (Randomly)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Middle>, 1, "scale-inside random"},
    {16082, "Scale Objects Inside (Randomly Mapping Coord Up)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::MapTop>, 1, "scale-inside random (map y up)"},
    {16379, "Scale Objects Inside (Randomly Base Vertical Down)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Lower>, 1, "scale-inside random"},
    {16380, "Scale Objects Inside (Randomly Base Vertical Up)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Upper>, 1, "scale-inside random"},
    {16432, "Scale Objects Inside (Randomly Fur)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::FurRoot>, 1, "scale-inside oriented"},
    {16444, "Scale Objects Inside (Randomly Group)", Needs::Object | Needs::NoModule,
     Scale<PartCentre::Corners>, 1, "scale-inside group oriented"},
    {15838, "Rotation Selected Objects (Randomly)", Needs::Object, RotateMarked},
    {15837, "Rotation Objects Inside (Randomly)", Needs::Object, Rotate},
};

} // namespace

std::span<const Command> InsidePartCommands() {
    return rows;
}
