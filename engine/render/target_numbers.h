#pragma once

// The numbers of what can be drawn into: the screen and the render targets (render_targets.h).

// Scripts hold these numbers.
constexpr int screenTargetId = 13;
constexpr int firstRenderTargetId = 50038;
constexpr int renderTargetLimit = 24;

// The index of a target's id, or -1.
constexpr int RenderTargetIndex(int id) {
    const bool isTarget = id >= firstRenderTargetId && id < firstRenderTargetId + renderTargetLimit;
    return isTarget ? id - firstRenderTargetId : -1;
}
