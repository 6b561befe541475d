#pragma once

// Transparent faces, from the farthest to the nearest.
//
// What shines through a pane is dimmed by it, also the light that was added to another pane. So
// where such things cover each other they lie in layers, and each layer gets all its light before
// the next one is drawn:
//
//     const GlassOrder glass = FindGlass(pass);
//     pass.faces = FaceGroups::Transparent;
//     pass.glass = &glass;
//     for (pass.glassLayer = glass.layerCount - 1; pass.glassLayer >= 0; pass.glassLayer--) {
//         // draws
//     }

#include <vector>

#include "engine/scene/drawing/light_candidates.h"

// Something in view that has transparent faces.
struct GlassPiece {
    SceneTable table;
    int number;
    int drawOrder = 0;  // that scripts chose
    float distance = 0; // from the eye
    int layer = 0;      // 0 is the nearest one
};

struct GlassOrder {
    std::vector<GlassPiece> pieces; // of the pass's scene, in the order of their draws
    // What stands in scenes drawn inside it belongs to layer 0.
    int layerCount = 1;
};

// To the middle of what is seen: origins may lie anywhere.
float DistanceToMiddle(const Object3D& mesh, const Mat4& matrix, const Vec3& eye);

// Of what is placed for the frame. In mirrors there is one layer.
GlassOrder FindGlass(ScenePass& pass);
