#include "editor/state/editor_modes.h"

#include "engine/scene/scene_project.h"

bool MultiSelectLatch(const EditorModes& modes, const SceneEditing& scene) {
    return scene.lightEditMode || scene.vegetalEditMode || scene.multiSelectMode ||
           modes.bendAxis != 0 || modes.stretchAxis != 0 || modes.sprayMode || modes.mapperEditMode;
}
