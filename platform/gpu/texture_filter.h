#pragma once

// Filters of single textures: they hold for all draws, whatever these ask for.

#include <unordered_map>

#include "platform/gpu/gpu.h"

// The texture that was made, changed, read or drawn with last gets this filter until it goes. Of
// the textures of a draw the last one counts. False: the device can't, or the texture is gone.
[[nodiscard]] bool FilterLastTexture(GpuDevice& device, GpuFilter filter);

// ---- For devices

// What they implement beside GpuDevice.
struct TextureFilterer {
    virtual ~TextureFilterer() = default;
    [[nodiscard]] virtual bool FilterLast(GpuFilter filter) = 0;
};

// What they remember, by their own numbers of textures.
template <typename Texture>
struct TextureFilters {
    Texture last{}; // none: it is gone
    std::unordered_map<Texture, GpuFilter> own;

    bool FilterLast(GpuFilter filter) {
        if (last == Texture{}) {
            return false;
        }
        own[last] = filter;
        return true;
    }
    GpuSampler SamplerOf(Texture texture, GpuSampler sampler) const {
        const auto found = own.find(texture);
        sampler.filter = found != own.end() ? found->second : sampler.filter;
        return sampler;
    }
    // For a copy of the texture.
    void Share(Texture texture, Texture copy) {
        if (const auto found = own.find(texture); found != own.end()) {
            const GpuFilter filter = found->second;
            own[copy] = filter;
        }
    }
    void Forget(Texture texture) {
        own.erase(texture);
        last = last == texture ? Texture{} : last;
    }
};

// Null: the draw has none.
const GpuTexture* LastTextureOf(const GpuDraw& draw);
