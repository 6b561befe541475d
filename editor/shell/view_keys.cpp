#include "editor/shell/view_keys.h"

#include <algorithm>

#include "editor/projects/scene_tabs.h"
#include "editor/shell/tool_keys.h"
#include "editor/state/active_modes.h"
#include "engine/game/game_playing.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_settings.h"

void CycleDisplayMode(EditorProgram& program) {
    int& mode = SessionShare<ViewSwitches>(CurrentSession(program)).shadowsEnabled;
    mode = (mode + 1) % (mostShadows + 1);
}

void StepShadingMethod(EditorProgram& program, int step) {
    SetWaitCursor(program);
    const int method =
        std::clamp(CurrentScene(program).shadersMethod[0] + step, 0, shadingMethodCount - 1);
    const int shown = program.tabs.current;
    for (int tab = 0; tab < static_cast<int>(program.tabs.tabs.size()); tab++) {
        if (tab == shown || step > 0) {
            ShowSceneTab(program, tab);
            SetShadersMethod(CurrentScene(program), method);
        }
    }
    ShowSceneTab(program, shown);
    RestartFrameTimer(CurrentSession(program)); // compiling effects is no time of the game
}

void ToggleSceneInfo(EditorProgram& program) {
    constexpr int hideInfo = 34, showInfo = 35; // of SetSceneOption
    SceneRecord& scene = CurrentScene(program);
    SetSceneOption(scene, scene.showInfo ? hideInfo : showInfo);
}

void PanCameraByKeys(EditorProgram& program) {
    constexpr float speed = 0.1f; // in a sixtieth of a second
    // With these the arrows belong to others.
    constexpr int otherUses[] = {'B', 'H', 'J',       'K',         'Q',         'X',
                                 'Y', 'Z', Key::Ctrl, Key::F1 + 8, Key::F1 + 9, Key::F1 + 10};
    const auto& keys = Keys(program).keyStates;
    const SceneRecord& scene = CurrentScene(program);
    if (InAnyMode(program,
                  Mode::Game | Mode::Module | Mode::Typing | Mode::GizmoDrag | Mode::Covering) ||
        WorldObjectCount(scene) + AddedObjectCount(scene) == 0 ||
        std::ranges::any_of(otherUses, [&](int key) { return keys[key] != 0; })) {
        return;
    }
    const auto isHeld = [&](int key) { return keys[key] != 0 && !IsKeyOfTool(program, key); };
    const auto way = [&](int less, int more) {
        return static_cast<float>(isHeld(more)) - static_cast<float>(isHeld(less));
    };
    const Vec3 direction = {way(Key::Left, Key::Right), way(Key::PageUp, Key::PageDown),
                            way(Key::Up, Key::Down)};
    if (direction != Vec3{}) {
        Vec3& offset = CurrentEditor(program).camera.cameraFocusOffset;
        offset = offset + direction * (speed * program.input.frameStepFactor);
        RequestFrame(program);
    }
}

void CountCloneFacesByKeys(EditorProgram& program) {
    const auto& keys = Keys(program).keyStates;
    if (keys['A'] == 0 || keys['W'] == 0 || keys['P'] == 0) {
        return;
    }
    const SceneRecord& scene = CurrentScene(program);
    int64_t faces = 0;
    for (const Clone& clone : scene.clones) {
        if (clone.kind == CloneKind::AddedObject && IsAddedObject(scene, clone.source)) {
            faces += FaceCount(MeshOf(scene, {true, clone.source}));
        }
    }
    CurrentEditor(program).infoStatusText = "Total clones faces: " + std::to_string(faces);
}
