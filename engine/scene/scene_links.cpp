#include "engine/scene/scene_links.h"

#include <algorithm>
#include <set>

namespace {

bool HasRoom(const SceneLinks& scene, int parent, int childCount) {
    if (childCount > 0) {
        return childCount < maximumLinkChildren;
    }
    std::set<int> addedParents, worldParents;
    for (const ObjectLink& link : scene.addedLinks) {
        addedParents.insert(link.parent);
    }
    for (const ObjectLink& link : scene.worldLinks) {
        worldParents.insert(link.parent);
    }
    return parent >= 0 && addedParents.size() + worldParents.size() < maximumLinkParents;
}

template <typename Link>
int CountChildren(const std::vector<Link>& links, int parent) {
    return static_cast<int>(std::ranges::count(links, parent, &Link::parent));
}

template <typename Link>
auto FindLink(std::vector<Link>& links, int parent, int child) {
    return std::ranges::find_if(
        links, [&](const Link& link) { return link.parent == parent && link.child == child; });
}

template <typename Link>
LinkRemoval RemoveLink(std::vector<Link>& links, int parent, int child) {
    if (child < 0) {
        const auto isParents = [&](const Link& link) { return link.parent == parent; };
        return std::erase_if(links, isParents) > 0 ? LinkRemoval::Parent : LinkRemoval::Nothing;
    }
    const int childCount = CountChildren(links, parent);
    const auto removed = FindLink(links, parent, child);
    if (removed == links.end()) {
        return childCount > 0 ? LinkRemoval::Child : LinkRemoval::Nothing;
    }
    const auto last = std::find_if(links.rbegin(), links.rend(),
                                   [&](const Link& link) { return link.parent == parent; });
    *removed = *last;
    links.erase(std::next(last).base());
    return childCount > 1 ? LinkRemoval::Child : LinkRemoval::Parent;
}

} // namespace

int AddAddedObjectLink(SceneLinks& scene, int parent, int child, const Vec3& offset) {
    if (FindLink(scene.addedLinks, parent, child) != scene.addedLinks.end()) {
        return 0;
    }
    const int childCount = CountChildren(scene.addedLinks, parent);
    if (!HasRoom(scene, parent, childCount)) {
        return -1;
    }
    scene.addedLinks.push_back({parent, child, offset});
    return childCount;
}

int AddWorldObjectLink(SceneLinks& scene, int parent, int child, const Vec3& offset, float weight) {
    const int childCount = CountChildren(scene.worldLinks, parent);
    if (FindLink(scene.worldLinks, parent, child) != scene.worldLinks.end()) {
        return childCount - 1;
    }
    if (!HasRoom(scene, parent, childCount)) {
        return -1;
    }
    const auto sibling = std::ranges::find(scene.worldLinks, parent, &WorldObjectLink::parent);
    const int sign = sibling != scene.worldLinks.end() ? sibling->sign : weight < 0 ? -1 : 1;
    scene.worldLinks.push_back({{parent, child, offset}, sign});
    return childCount;
}

LinkRemoval RemoveAddedObjectLink(SceneLinks& scene, int parent, int child) {
    return RemoveLink(scene.addedLinks, parent, child);
}

LinkRemoval RemoveWorldObjectLink(SceneLinks& scene, int parent, int child) {
    return RemoveLink(scene.worldLinks, parent, child);
}
