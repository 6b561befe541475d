#pragma once

#include "engine/render/draw_selection.h"

struct RenderDevice;

// For the draws that follow. A stage that doesn't exist is ignored.
inline void UseTexture(RenderDevice& device, int stage, int texture) {
    if (stage == 0) {
        SetCurrentTexture(device, texture);
    } else if (stage == 1) {
        SetCurrentTexture2(device, texture);
    } else {
        SetTextureStage(device, stage, texture);
    }
}
