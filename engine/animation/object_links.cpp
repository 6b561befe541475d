#include "engine/animation/object_links.h"

std::vector<int> AssignLinkDepths(std::span<const ObjectLink> links, int objectCount, int object) {
    std::vector<int> depths(objectCount);
    const auto exists = [&](int number) { return number >= 0 && number < objectCount; };
    if (!exists(object)) {
        return depths;
    }
    std::vector<std::vector<int>> children(objectCount);
    for (const ObjectLink& link : links) {
        if (exists(link.parent) && exists(link.child)) {
            children[link.parent].push_back(link.child);
        }
    }

    struct Step {
        int object, depth;
    };
    std::vector<Step> steps = {{object, 0}};
    while (!steps.empty()) {
        const Step step = steps.back();
        steps.pop_back();
        if (depths[step.object] != 0 || (step.object == object && step.depth > 0)) {
            continue;
        }
        depths[step.object] = step.depth;
        const std::vector<int>& followers = children[step.object];
        for (auto follower = followers.rbegin(); follower != followers.rend(); ++follower) {
            steps.push_back({*follower, step.depth + 1});
        }
    }
    return depths;
}
