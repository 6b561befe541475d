#pragma once

// Takes bones out of the set that the bone tools work on. The last bone takes the number of each
// one that goes, and the object's vertices follow.

#include "engine/animation/skeleton.h"

struct Object3D;

enum class ChainCollapse { Done, NoChain, SeveralParents };

// Hangs the lower bone directly on the upper one, which takes over the vertices of the bones
// between them. Each of those has to have a single child.
ChainCollapse CollapseBoneChain(Object3D& object, Skeleton& bones, int upper, int lower);
