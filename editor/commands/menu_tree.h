#pragma once

// The menu bar and the menus of the right mouse button, ready for the window. An entry appears when
// its command has a row, a heading or sub-menu when it has an entry. The texts last as long as the
// program; the caller puts its own in for recent files and elements.

#include <vector>

#include "platform/ui/main_window.h"

struct SceneRecord;

// In a MenuItem the command 0 marks a heading. CommandExecutor takes this number for it.
constexpr int menuNumberOfCommandZero = 7000001;

enum class ContextMenu {
    // The Create menus. Pair: a second object is selected.
    CreateEmpty,
    CreateSingle,
    CreatePair,
    CreateAlikeSingle, // all world objects could be the keys of one
    CreateAlikePair,
    CreateKeyedSingle,
    CreateKeyedPair,
    CreateSeveral,
    CreateAdded,
    CreateAddedKeyed,
    CreatePointCloud,

    RenderedWorld, // baked light is shown
    RenderedAdded,
    Vegetals,
    Lights,
    TextureOptions, // of the texture strip

    // Of the script editor, by whether text is marked and by what the pointer is on.
    Script,
    ScriptOnName,
    ScriptOnFile,
    ScriptMarked,
    ScriptMarkedOnName,
    ScriptMarkedOnFile,
    Shader,
};

// withoutRows: also the entries of commands that have no row.
std::vector<MenuItem> MenuBarItems(bool withoutRows = false);
std::vector<MenuItem> ContextMenuItems(ContextMenu menu, bool withoutRows = false);

// For a click into the 3D view while no code editor covers it.
ContextMenu ViewContextMenu(const SceneRecord& scene);
