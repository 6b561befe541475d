#include "editor/commands/command.h"
#include "editor/state/command_ids.h"

namespace {

struct StepLabel {
    int id;
    std::string_view text;
};

// Steps of what isn't a command: tools, panels and typed lines.
constexpr StepLabel steps[] = {
    {CommandId::AddLightStep, "add light"},
    {CommandId::DeleteLightStep, "delete light"},
    {CommandId::DeleteVegetalStep, "del vegetal"},
    {CommandId::AddVegetalStep, "add vegetal"},
    {CommandId::AddAddedStep, "add added"},
    {CommandId::TypedLineStep, "geek command"},
    {CommandId::QuickTransformStep, "quick transform"},
    {CommandId::BrushStep, "temp brush mania"},
    {CommandId::AddObjectStep, "add object"},
    {CommandId::ArtistMeshStep, "artist mesh"},
    {6666667, "add clouds"},
    {CommandId::PanelStep, "panel"},
};

} // namespace

std::string_view UndoLabelForCommand(int id) {
    if (const Command* command = FindCommand(id)) {
        return command->undoLabel;
    }
    for (const StepLabel& step : steps) {
        if (step.id == id) {
            return step.text;
        }
    }
    return {};
}
