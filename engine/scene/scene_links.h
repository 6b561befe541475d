#pragma once

// Links between objects: added objects that follow others, and the pairs of balls that metaballs
// are made from.
//
// Each kind is a list of its own. The links of a parent stand in the order of its children. There
// is room for maximumLinkParents parents of both kinds; scenes that were joined may have more.

#include <vector>

#include "engine/animation/object_links.h"

constexpr int maximumLinkParents = 256;
constexpr int maximumLinkChildren = 32;

struct WorldObjectLink : ObjectLink {
    int sign = 1; // -1: the child's ball takes away from the parent's; the same for all of a parent
    bool operator==(const WorldObjectLink&) const = default;
};

// The scene's share.
struct SceneLinks {
    std::vector<ObjectLink> addedLinks;
    std::vector<WorldObjectLink> worldLinks;
    bool operator==(const SceneLinks&) const = default;
};

constexpr int allChildren = -1; // and other negative numbers

// The journal of operations holds the numbers.
enum class LinkRemoval { Nothing = 0, Child = 1, Parent = 666 };

// The number of the new child, counted from 0 among the parent's. A child that is linked already
// stays as it is, and gives 0 for added objects and the number of the last child for world objects.
// -1: there is no room left.
int AddAddedObjectLink(SceneLinks& scene, int parent, int child, const Vec3& offset);
// The weight's sign is kept for new parents.
int AddWorldObjectLink(SceneLinks& scene, int parent, int child, const Vec3& offset, float weight);

// The last child takes the place of the removed one. Parent: none is left.
LinkRemoval RemoveAddedObjectLink(SceneLinks& scene, int parent, int child);
LinkRemoval RemoveWorldObjectLink(SceneLinks& scene, int parent, int child);
