#include "engine/game/thread_device.h"

#include "engine/game/game_camera.h"
#include "engine/render/drawing.h"
#include "engine/scene/drawing/pass_helpers.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"
#include "engine/session/session.h"

namespace {

constexpr int drawEntries[] = {cachedDepth, cachedBlend,           cachedCull,
                               cachedPass,  cachedDepthFailCounts, cachedBlend2D};
constexpr int targetEntries[] = {cachedTarget, cachedSquareTargets};

// Copies each field from the device, or back.
template <class Device, class Choices, class Copy>
void CopyChoices(Device& device, Choices& choices, Copy copy) {
    copy(choices.drawStates, device.drawStates);
    for (size_t i = 0; i < std::size(drawEntries); i++) {
        copy(choices.cachedStates[i], device.renderStateCache[drawEntries[i]]);
    }
    copy(choices.alphaTestEnabled, device.alphaTestEnabled);
    copy(choices.alphaReference, device.alphaReference);
    copy(choices.textureStages, device.selection.textureStages);
    copy(choices.reflectionMatrix, device.reflectionMatrix);
    copy(choices.quadEffect, device.batch2D.custom2DEffect);
}

template <class Device, class View, class Copy>
void CopyView(Device& device, View& view, Copy copy) {
    copy(view.currentTargetId, device.currentTargetId);
    for (size_t i = 0; i < std::size(targetEntries); i++) {
        copy(view.cachedStates[i], device.renderStateCache[targetEntries[i]]);
    }
    copy(view.viewport, device.viewport);
    copy(view.activeViewport, device.activeViewport);
    copy(view.scissor, device.scissor);
    copy(view.activeScissor, device.activeScissor);
    copy(view.clipRect, device.clipRect);
    copy(view.viewMatrix, device.viewMatrix);
    copy(view.projectionMatrix, device.projectionMatrix);
    copy(view.viewportMatrix, device.viewportMatrix);
    copy(view.effectView, device.effectView);
    copy(view.effectProjection, device.effectProjection);
    copy(view.projection2D, device.batch2D.projection2D);
    copy(view.nearPlane, device.nearPlane);
    copy(view.farPlane, device.farPlane);
}

constexpr auto keep = [](auto& kept, const auto& current) { kept = current; };
constexpr auto putBack = [](const auto& kept, auto& current) { current = kept; };

DrawChoices ChoicesOf(const RenderDevice& device) {
    DrawChoices choices;
    CopyChoices(device, choices, keep);
    return choices;
}

TargetView ViewOf(const RenderDevice& device) {
    TargetView view;
    CopyView(device, view, keep);
    return view;
}

void UseChoices(RenderDevice& device, const DrawChoices& choices) {
    if (ChoicesOf(device) != choices) { // else what waits is drawn together
        Flush2DBatch(device);
        CopyChoices(device, choices, putBack);
    }
}

void UseView(RenderDevice& device, const TargetView& view) {
    Flush2DBatch(device);
    CopyView(device, view, putBack);
    device.matricesVersion++;
}

} // namespace

ThreadDevice DeviceAsChosen(const RenderDevice& device) {
    return {ChoicesOf(device),
            IsTargetScreen(device) ? std::nullopt : std::optional(ViewOf(device))};
}

ThreadDeviceScope::ThreadDeviceScope(Session& session, ThreadDevice& own)
    : session(session),
      device(*session.host->device),
      own(own),
      others(DeviceAsChosen(device)),
      othersView(ViewOf(device)),
      worldMatrix(device.worldMatrix),
      effectWorld(device.effectWorld),
      hasOtherView(own.target || others.target) {
    if (own.target) {
        UseView(device, *own.target);
        WearHeadOnScreen(session);
    } else if (others.target) {
        SetDeviceTargetForPass(*session.scenes->mainScene, screenTargetId);
        WearHeadOnScreen(session);
        SetViewMatrix(device, session.scenes->currentScene->viewMatrix);
    }
    UseChoices(device, own.choices);
}

ThreadDeviceScope::~ThreadDeviceScope() {
    own = DeviceAsChosen(device);
    UseChoices(device, others.choices);
    if (hasOtherView || own.target) {
        UseView(device, othersView);
        WearHeadOnScreen(session);
    }
    if (device.worldMatrix != worldMatrix || device.effectWorld != effectWorld) {
        FlushLineBatch(device);
        device.worldMatrix = worldMatrix;
        device.effectWorld = effectWorld;
    }
}
