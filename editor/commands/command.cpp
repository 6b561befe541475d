#include "editor/commands/command.h"

#include <algorithm>
#include <vector>

#define COMMAND_FILE(function) std::span<const Command> function();
#include "editor/commands/command_files.inc"
#undef COMMAND_FILE

namespace {

std::vector<Command> CollectCommands() {
    const std::vector<std::span<const Command>> files = {
#define COMMAND_FILE(function) function(),
#include "editor/commands/command_files.inc"
#undef COMMAND_FILE
    };
    std::vector<Command> rows;
    for (const std::span<const Command> file : files) {
        rows.insert(rows.end(), file.begin(), file.end());
    }
    std::ranges::sort(rows, {}, &Command::id);
    return rows;
}

} // namespace

std::span<const Command> AllCommands() {
    static const std::vector<Command> rows = CollectCommands();
    return rows;
}

const Command* FindCommand(int id) {
    const std::span<const Command> rows = AllCommands();
    const auto found = std::ranges::lower_bound(rows, id, {}, &Command::id);
    return found != rows.end() && found->id == id ? &*found : nullptr;
}
