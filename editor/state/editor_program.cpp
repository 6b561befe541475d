#include "editor/state/editor_program.h"

#include "engine/scene/secondary_scene.h"
#include "platform/ui/main_window.h"

SceneRecord& CurrentScene(EditorProgram& program) {
    return *CurrentSession(program).scenes->mainScene;
}

KeyTable& Keys(EditorProgram& program) {
    return program.window != nullptr ? program.window->Keys() : program.input.keysWithoutWindow;
}
