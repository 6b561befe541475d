#pragma once

// Motion that is made by numbers: twists of one bone, here a node, and swings of a chain of them.

#include "engine/animation/skeleton.h"
#include "platform/basics/random.h"

// Turns the node, and its parent and children back. Also in the keys from this one on;
// boneKeyCount: the pose alone.
void TwistNode(Skeleton& tree, int node, const Vec3& degrees, int firstKey = boneKeyCount);

// A chain goes from the node by first children to the end.
enum class Swing {
    Whole,  // farthest at the chain's end
    Wing,   // farthest at its base
    Delay,  // these two are slower and last a period for each bone: faster towards the end,
    Second, // or towards the base
};
struct SwingOptions {
    Swing swing = Swing::Whole;
    int axis = 0;
    int firstKey = 0;
    int period = 24;      // in keys
    float amplitude = 90; // in degrees, or units
};
void SwingChain(Skeleton& tree, int node, const SwingOptions& options);
// Moves the node itself to and fro.
void SwingTranslation(Skeleton& tree, int node, const SwingOptions& options);

// New Euler angles for the node and all bones with greater numbers, from -degrees to degrees - 1.
void RandomizePose(Skeleton& tree, int node, int degrees, RandomGenerator& random);

// Lets a chain trail behind what its base does in these keys, which repeat, and swing back to where
// it hangs in the current pose. Replaces the orientations of its bones in them. False: the node has
// no parent, or there is no such key.
bool AnimateLikeHair(Skeleton& tree, int node, int startKey, int endKey);
