#include "editor/state/editor_program.h"

#include "engine/scene/secondary_scene.h"

SceneRecord& CurrentScene(EditorProgram& program) {
    return *CurrentSession(program).scenes->mainScene;
}

KeyTable& Keys(EditorProgram& program) {
    return program.input.keys;
}
