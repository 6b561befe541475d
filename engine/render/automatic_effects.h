#pragma once

// Draws of buffers that have no effect: the device chooses one of its own by the vertex format and
// the render states, and sets its constants.

#include "engine/render/device_effects.h"

struct RenderDevice;

// What gives a draw range's textures to the effect.
enum class RangeBinding {
    Named,     // by the effect's texture names
    Single,    // one texture
    Lit,       // the same, with the power of its material
    Two,       // two textures, or a texture and an environment map
    Bump,      // texture, lightmap, light directions and bump map
    Displaced, // and displacement and horizon maps
};

struct AutomaticEffect {
    VertexBuffer* effect = nullptr; // null: nothing is drawn
    bool isShadowVolume = false;
};

AutomaticEffect ChooseAutomaticEffect(RenderDevice& device, VertexBuffer& buffer);

// "Light", "VAR", "VIEW" and "PROJNEARPLANE", for effects that stretch buffers into shadow volumes:
// how far they reach away from a lamp at this place.
void GiveShadowVolumeConstants(RenderDevice& device, VertexBuffer& effect, const Vec3& light,
                               float extrusion);

// How draws of this buffer find the textures of their ranges.
RangeBinding RangeBindingOf(const VertexBuffer& buffer, bool isAutomatic);

// The number on the device of a face's texture; the base is added to those of all textures. White
// where a scene's texture has no picture, so that no object vanishes. Other pictures of it, such as
// its glow, may be missing.
int FaceTexture(const RenderDevice& device, int texture, int textureBase);

// False: the range is not drawn.
bool BindRangeTextures(RenderDevice& device, const VertexBuffer& buffer, VertexBuffer& effect,
                       RangeBinding binding, const DrawRange& range);
