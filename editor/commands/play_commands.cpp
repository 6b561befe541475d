// The tool bar's button that starts and stops the game.

#include "editor/commands/command.h"
#include "editor/projects/game_commands.h"
#include "editor/state/active_modes.h"

namespace {

void PlayOrStop(EditorProgram& program, const CommandCall&) {
    if (!InAnyMode(program, Mode::Game) &&
        InAnyMode(program, Mode::Faces | Mode::Vertices | Mode::Mapper | Mode::Lights)) {
        ShowStatusText(program, "No game starts while faces, vertices, lamps or maps are edited.");
    } else {
        DoPlayGame(program);
    }
}

constexpr Command rows[] = {
    {CommandId::Play, "Play Animation", Needs::NoModule, PlayOrStop},
};

} // namespace

std::span<const Command> PlayCommands() {
    return rows;
}
