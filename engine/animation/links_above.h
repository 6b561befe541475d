#pragma once

#include <span>
#include <vector>

#include "engine/animation/object_links.h"

// The link by which each object hangs on another one; null: it hangs on none. Of several parents
// the one counts that got its first child last, as stored projects number them.
std::vector<const ObjectLink*> FindLinksAbove(std::span<const ObjectLink> links, int objectCount);
