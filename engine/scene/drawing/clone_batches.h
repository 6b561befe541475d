#pragma once

// Small clones of one object are drawn together: their vertices stand in common buffers, where they
// are in the world. Those that rest cost nothing but a look at their matrices.
//
// Clones with scripts or effects of their own, with transparent faces or poses are drawn one by
// one, and so are all while effects of scripts stand in the place of built-in ones: these may ask
// for each clone's matrix and parameters.

#include <optional>
#include <vector>

#include "engine/scene/drawing/scene_pass.h"

struct CloneLook {
    int source = -1; // added object
    bool lowerDetail = false;
    ObjectLights lights = {-1, -1, -1}; // of draws that depend on them
    bool operator==(const CloneLook&) const = default;
};

// For one loop over the clones of a scene, in their order.
class CloneBatches {
public:
    CloneBatches(ScenePass& pass, SceneRecord& scene);
    CloneBatches(const CloneBatches&) = delete;
    CloneBatches& operator=(const CloneBatches&) = delete;

    // False: the caller has to draw it. The clone is one that the pass draws.
    bool Take(int index);
    // Draws what was taken. True: that was something.
    bool Finish();

private:
    struct Group {
        CloneLook look;
        std::vector<Mat4> matrices;
    };

    std::optional<CloneLook> LookOf(const Clone& clone);
    void DrawBlock();
    void DrawGroup(const Group& group, int place);

    ScenePass& pass;
    SceneRecord& scene;
    bool isPossible = false;
    int block = 0;
    std::vector<Group> groups; // of the block; the first `groupCount` are in use
    size_t groupCount = 0;
    bool isAnyDrawn = false;

    // What was found out about the source of the last clone.
    int knownSource = -1;
    bool isKnownSimple = false;
    uint64_t knownAt = 0; // scriptRunCount
};
