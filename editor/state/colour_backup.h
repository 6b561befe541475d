#pragma once

// The light of a scene that the user has put aside with "Backup Colors".

#include <optional>

#include "editor/state/editor_program.h"

struct SceneColorBackup {
    std::optional<LightingPreset> colours;
};

// Each tab has its own.
inline std::optional<LightingPreset>& ColourBackupOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<SceneColorBackup>().colours;
}
