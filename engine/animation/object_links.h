#pragma once

// Links by which objects follow others.

#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct ObjectLink {
    int parent = 0, child = 0;
    Vec3 offset; // of the joint from the parent, in the parent's space
    bool operator==(const ObjectLink&) const = default;
};

// How many links stand between the object and each one that follows it; 0 for all others. Of
// several ways to an object the first one counts, in the order of the links.
std::vector<int> AssignLinkDepths(std::span<const ObjectLink> links, int objectCount, int object);
