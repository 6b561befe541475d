#include "engine/game/game_pointer.h"

#include "engine/game/game_camera.h"
#include "engine/render/render_device.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"
#include "engine/session/session.h"

namespace {

// The view is a part of the screen, pixel for pixel. Any other target stands for all of the view.
Vec2 ViewToTarget(const Session& session, float x, float y) {
    const RenderDevice& device = *session.host->device;
    if (IsTargetScreen(device)) {
        return {x, y};
    }
    const auto scaled = [](float pixels, int targetSide, int viewSide) {
        return pixels * static_cast<float>(targetSide) / static_cast<float>(viewSide);
    };
    return {scaled(x, CurrentTargetWidth(device), ViewportWidth(session)),
            scaled(y, CurrentTargetHeight(device), ViewportHeight(session))};
}

} // namespace

Vec2 MouseInTarget(const Session& session) {
    const GameInput& input = session.host->input;
    return ViewToTarget(session, static_cast<float>(input.mouseX),
                        static_cast<float>(input.mouseY));
}

Vec2 GamePointerInTarget(const Session& session) {
    const GameInput& input = session.host->input;
    const bool isInMiddle =
        input.pointerCaptured ||
        (input.codeEditorShown && session.scenes->currentModuleScene == nullptr);
    const int x = isInMiddle ? ViewportWidth(session) / 2 : input.mouseX;
    const int y = isInMiddle ? ViewportHeight(session) / 2 : input.mouseY;
    return ViewToTarget(session, static_cast<float>(x) + input.virtualPointerX,
                        static_cast<float>(y) + input.virtualPointerY);
}
