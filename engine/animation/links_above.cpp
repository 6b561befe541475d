#include "engine/animation/links_above.h"

std::vector<const ObjectLink*> FindLinksAbove(std::span<const ObjectLink> links, int objectCount) {
    const auto exists = [&](int number) { return number >= 0 && number < objectCount; };
    std::vector<const ObjectLink*> above(objectCount), firstBelow(objectCount);
    for (const ObjectLink& link : links) {
        if (!exists(link.parent) || !exists(link.child)) {
            continue;
        }
        const ObjectLink*& first = firstBelow[link.parent];
        first = first != nullptr ? first : &link;
        const ObjectLink*& found = above[link.child];
        if (found == nullptr || first > firstBelow[found->parent]) {
            found = &link;
        }
    }
    return above;
}
