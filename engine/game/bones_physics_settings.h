#pragma once

// A run share: what scripts set for the physics of skeletons.
struct BonesPhysicsSettings {
    bool bonesTreeRootFree = true; // false: a step leaves the root's rotation alone
};
