#pragma once

// What a thread of a game's scripts has chosen on the render device. Its calls are made by the
// interface thread, amid what the game draws itself.

#include <optional>

#include "engine/render/render_device.h"

struct Session;

// How the next things are drawn.
struct DrawChoices {
    DrawStates drawStates;
    std::array<int, 6> cachedStates = {};
    bool alphaTestEnabled = false;
    float alphaReference = 0;
    std::array<int, textureStageCount> textureStages = {};
    Mat4 reflectionMatrix;
    std::shared_ptr<VertexBuffer> quadEffect; // null: the built-in one

    bool operator==(const DrawChoices&) const = default;
};

// Where to. On the screen everybody has the game's view.
struct TargetView {
    int currentTargetId = screenTargetId;
    std::array<int, 2> cachedStates = {};
    GpuViewport viewport, activeViewport;
    GpuRect scissor, activeScissor;
    ScreenRect clipRect;
    Mat4 viewMatrix, projectionMatrix, viewportMatrix, effectView, effectProjection, projection2D;
    float nearPlane = 0, farPlane = 0;
};

struct ThreadDevice {
    DrawChoices choices;
    std::optional<TargetView> target; // nothing: the screen
};

ThreadDevice DeviceAsChosen(const RenderDevice& device);

// The device as the thread has it, while it lives. Then the thread's record has what it has chosen,
// and the device is as before.
class ThreadDeviceScope {
public:
    ThreadDeviceScope(Session& session, ThreadDevice& own);
    ThreadDeviceScope(const ThreadDeviceScope&) = delete;
    ThreadDeviceScope& operator=(const ThreadDeviceScope&) = delete;
    ~ThreadDeviceScope();

private:
    Session& session;
    RenderDevice& device;
    ThreadDevice& own;
    const ThreadDevice others;
    const TargetView othersView;
    const Mat4 worldMatrix, effectWorld; // of the game's last draw
    bool hasOtherView = false;
};
