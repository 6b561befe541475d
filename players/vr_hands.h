#pragma once

// The two hands that a player sees in a headset: translucent, open, pointing or closed.

#include <array>
#include <memory>

#include "engine/math/vectors.h"
#include "engine/mesh/object3d.h"
#include "engine/render/vertex_buffer.h"

struct RenderDevice;

// They lie palm down, with the wrist at the origin and the fingers along -z; a hand is 1 long. The
// keys are shapes of the same vertices: open, pointing, closed.
struct HandMesh {
    Object3D mesh;
    std::array<int, 4> joints = {}; // vertices at the tips of forefinger, middle finger and thumb,
                                    // and at the wrist
};
enum HandShape { openHand, pointingHand, closedHand };
void BuildHandMesh(HandMesh& hand, bool isLeft);

struct VrHands {
    bool areBuilt = false;
    std::array<HandMesh, 2> meshes;
    std::shared_ptr<VertexBuffer> effect;
    std::array<std::shared_ptr<VertexBuffer>, 2> buffers;
};

// Once; the hands keep this size.
void BuildVrHands(VrHands& hands, RenderDevice& device, float size);

struct ShownHand {
    Mat4 place; // in the headset's space, as views of the device see it
    HandShape shape = openHand;
};
void DrawVrHands(VrHands& hands, RenderDevice& device, const Mat4& view,
                 const std::array<ShownHand, 2>& shown);
