#include "editor/commands/command.h"

#include <algorithm>

#define COMMAND_FILE(function) std::span<const Command> function();
#include "editor/commands/command_files.inc"
#undef COMMAND_FILE

namespace {

std::vector<Command> CollectCommands() {
    std::vector<Command> rows;
    for (const CommandFile& file : CommandFiles()) {
        rows.insert(rows.end(), file.rows.begin(), file.rows.end());
    }
    std::ranges::sort(rows, {}, &Command::id);
    return rows;
}

} // namespace

std::vector<CommandFile> CommandFiles() {
    return {
#define COMMAND_FILE(function) {#function, function()},
#include "editor/commands/command_files.inc"
#undef COMMAND_FILE
    };
}

std::span<const Command> AllCommands() {
    static const std::vector<Command> rows = CollectCommands();
    return rows;
}

const Command* FindCommand(int id) {
    const std::span<const Command> rows = AllCommands();
    const auto found = std::ranges::lower_bound(rows, id, {}, &Command::id);
    return found != rows.end() && found->id == id ? &*found : nullptr;
}
