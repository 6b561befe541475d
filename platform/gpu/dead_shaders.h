#pragma once

// Shaders that are gone. What was made of them has to go, too, before a new shader stands at the
// same address.

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/gpu/gpu.h"

class DeadShaders {
public:
    // On any thread.
    void Add(const GpuShader* shader) {
        const std::lock_guard lock(mutex);
        shaders.push_back(shader);
    }
    // Those that came since the last call.
    std::vector<const GpuShader*> Take() {
        const std::lock_guard lock(mutex);
        return std::exchange(shaders, {});
    }

private:
    std::mutex mutex;
    std::vector<const GpuShader*> shaders;
};

// Pipelines by their states.
template <typename Pipelines>
void DropPipelinesOf(const std::vector<const GpuShader*>& dead, Pipelines& pipelines) {
    const auto isDead = [&](const GpuShader* shader) {
        return std::find(dead.begin(), dead.end(), shader) != dead.end();
    };
    std::erase_if(pipelines, [&](const auto& entry) {
        return isDead(entry.first.vertexShader) || isDead(entry.first.pixelShader);
    });
}
