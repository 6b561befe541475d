#pragma once

// The rows of the editor's commands. Each menu has a file of them, which ends in one function that
// command_files.inc names; align_commands.cpp is a small example. A command with a row appears in
// the menus (menu_tree.h), can be posted, and is tested for undo and replay (command_table_test).

#include <span>
#include <string_view>
#include <vector>

#include "editor/state/held_keys.h"
#include "engine/edit/core/outcome.h"

struct Edit;
struct EditorProgram;

struct CommandCall {
    int id = 0;
    int level = 0; // of its row
    HeldKeys keys;
};

// What is checked before a command runs, and refused with the usual message. Operations that lines
// call, too, check for themselves; their rows say it to spare the user a dialog that leads nowhere.
namespace Needs {
enum : unsigned {
    Nothing = 0,
    Object = 1 << 0,          // a current one, or marked ones
    WorldObject = 1 << 1,     // the same, and world objects are edited
    AddedObject = 1 << 2,     // or added ones
    SecondObject = 1 << 3,    // other than the current one
    SingleSelection = 1 << 4, // no multiple selection
    Faces = 1 << 5,           // selected ones, in the current object
    Vertices = 1 << 6,
    NoModule = 1 << 7, // refused while a module is edited
    Textures = 1 << 8, // reads or writes their pixels: waits until all have come in
    OwnMesh = 1 << 11, // not only instances, which show the mesh of another object
};
}

// What a command does to the keys of the keyframe track, whose update is offered then. These flags
// stand beside those of Needs.
namespace Does {
constexpr unsigned MoveObjects = 1 << 9;
constexpr unsigned ChangeObjects = 1 << 10; // objects come, go or get other numbers
} // namespace Does

// What a command does, in one of four forms.
struct CommandAction {
    // An operation without options.
    constexpr CommandAction(Outcome (*function)(Edit&)) : operation(function) {}
    // A function that makes options of the level and the keys, and calls an operation.
    constexpr CommandAction(Outcome (*function)(Edit&, const CommandCall&)) : edit(function) {}
    // A line of the operation language.
    constexpr CommandAction(const char* text) : line(text) {}
    // Anything else: it opens a dialog, switches a mode, or calls RunEdit with more than the scene.
    constexpr CommandAction(void (*function)(EditorProgram&, const CommandCall&))
        : handler(function) {}

    Outcome (*operation)(Edit&) = nullptr;
    Outcome (*edit)(Edit&, const CommandCall&) = nullptr;
    const char* line = nullptr;
    void (*handler)(EditorProgram&, const CommandCall&) = nullptr;
};

struct Command {
    int id;
    std::string_view text; // as its menu has it
    unsigned needs;
    CommandAction run;
    int level = 0;                   // ids that differ in a number share `run`
    std::string_view undoLabel = {}; // in lower case; shown when its step is the last one
};

struct CommandFile {
    std::string_view name; // of its function
    std::span<const Command> rows;
};
std::vector<CommandFile> CommandFiles();

// All rows, by id.
std::span<const Command> AllCommands();
const Command* FindCommand(int id); // null: it has no row

// Of a command's step, or of one that a tool made. Empty: it has none.
std::string_view UndoLabelForCommand(int id);
