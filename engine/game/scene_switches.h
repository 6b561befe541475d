#pragma once

// What the functions on whole scenes set, and those of other subjects read.

#include <bitset>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/render/target_numbers.h"

struct Session;

// A run share of each scene: faces with these textures take no part in tests of height and
// collisions.
struct TextureTests {
    std::bitset<8192> textureTestOff;
};

inline bool IsTextureTested(const TextureTests& tests, int texture) {
    const auto index = static_cast<size_t>(texture);
    return index >= tests.textureTestOff.size() || !tests.textureTestOff[index];
}

// ---- Run shares

// In the world: the ground of the physics worlds that are made next.
struct FixedObjects {
    MeshMerger fixedObjects;
};

// A thread share.
struct BufferObjectOptions {
    int bufferTextureOffset = 0; // added to the textures of objects that are read from a string
};

struct Interactions {
    int interactionsSwitch = 0; // not 0: the editor's mouse tools work during the game
};

// A thread share: a picture of square cells, which scripts fill with what they have drawn.
struct ProbeImage {
    ImageBuffer probeImage;
    int probeCellSize = 0;
};

// A thread share: what a script has chosen to draw into.
struct ScriptRenderTarget {
    int target = screenTargetId;
    int scale = 0; // not 0: the picture has the proportions of the view
};

// ---- A session share: what resetSettings calls. A subject adds its own where it binds its
// handlers.

struct SettingsResets {
    std::vector<void (*)(Session&)> resets;
};
