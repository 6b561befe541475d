#pragma once

// What the next draw takes: its buffer, its effect, its textures, and who decides about each draw
// range. All of it holds until it is set again.

#include <array>
#include <functional>

struct EffectObject;
struct RenderDevice;
struct VertexBuffer;

constexpr int textureStageCount = 8;
constexpr int emptyTextureStage = -555;

// What a draw range names.
struct RangeTextures {
    int texture = 0;
    int texture2 = 0;
    int lightmap = 0;
    int vectors = 0;
    int hookValue = 0;
};

// Chooses a texture or lightmap for a draw range; of kind -1: 0 skips the range.
using RenderCallback = std::function<int(const RangeTextures&)>;

// Decides about each range that is drawn, and binds its textures to the effect. 0 skips the range.
struct DrawHook {
    std::function<int(VertexBuffer& effect, int texture, int texture2, int hookValue)> handler;
};

// The device's share. Buffers and hooks are borrowed; a buffer that goes is forgotten.
struct DrawSelection {
    VertexBuffer* currentVertexBuffer = nullptr;
    VertexBuffer* currentEffectBuffer = nullptr; // its effect is used in place of the buffer's own
    const DrawHook* currentDrawHook = nullptr;
    int currentRangeId = -1;     // only ranges with this id are drawn
    bool bufferRedirect = false; // buffers with an alternate are replaced by it

    // A texture of the device's table, or -1 to -24 for a render target.
    std::array<int, textureStageCount> textureStages;
    // From 0 on, the lightmap that takes the place of stage 0 or 1.
    int stageLightmap0 = -1;
    int stageLightmap1 = -1;
    std::array<RenderCallback, 7> textureCallbacks; // kinds -1 to 5

    DrawSelection() { textureStages.fill(emptyTextureStage); }
};

// The buffer, or its alternate: what a draw of it takes.
VertexBuffer& ShownBuffer(const DrawSelection& selection, VertexBuffer& buffer);
void SetCurrentVertexBuffer(RenderDevice& device, VertexBuffer* buffer);
void SetCurrentEffectBuffer(RenderDevice& device, VertexBuffer* buffer);
void SetCurrentDrawHook(RenderDevice& device, const DrawHook* hook);
void SetRenderCallback(RenderDevice& device, int kind, RenderCallback callback);
void SetCurrentRangeId(RenderDevice& device, int id);
void SetVertexBufferRedirect(RenderDevice& device, bool on);

void SetCurrentTexture(RenderDevice& device, int texture);          // stage 0
void SetCurrentTexture2(RenderDevice& device, int texture);         // stage 1
void SetTextureStage(RenderDevice& device, int stage, int texture); // 2 to 7

// 1 without a handler.
int ApplyDrawHook(const DrawHook& hook, VertexBuffer& effect, int texture, int texture2,
                  int hookValue);
