#include "engine/formats/rigs/pcb_skeleton.h"

#include "engine/formats/model/model_skin.h"

namespace {

constexpr size_t enoughBones = 21;

// How many levels of the tree are kept.
int CollectPcbLevels(const std::vector<std::vector<int>>& children, int root) {
    int levelCount = 1;
    size_t total = 1;
    for (std::vector<int> level = {root}; total < enoughBones && !level.empty(); levelCount++) {
        std::vector<int> next;
        for (const int place : level) {
            next.insert(next.end(), children[place].begin(), children[place].end());
        }
        total += next.size();
        level = std::move(next);
    }
    return levelCount;
}

} // namespace

std::optional<PcbSkeleton> BuildPcbSkeleton(std::span<const PcbBone> group,
                                            const std::map<int, int>& parentOfMesh) {
    std::map<int, int> placeOfId;
    for (int place = 0; place < std::ssize(group); place++) {
        placeOfId[group[place].id] = place;
    }
    int root = -1;
    std::vector<std::vector<int>> children(group.size());
    for (int place = 0; place < std::ssize(group); place++) {
        if (const auto parent = parentOfMesh.find(group[place].id); parent == parentOfMesh.end()) {
            continue;
        } else if (placeOfId.contains(parent->second) && parent->second != group[place].id) {
            children[placeOfId[parent->second]].push_back(place);
        } else {
            root = place;
        }
    }
    if (root < 0 || group.size() >= maximumBones) {
        return std::nullopt;
    }

    // Each bone is numbered before its children.
    struct Step {
        int place, level, parentBone;
    };
    const int levelCount = CollectPcbLevels(children, root);
    PcbSkeleton built;
    built.boneOfPlace.resize(group.size());
    std::vector<ModelJoint> joints;
    for (std::vector<Step> steps = {{root, 0, -1}}; !steps.empty();) {
        const Step step = steps.back();
        steps.pop_back();
        int bone = step.parentBone;
        if (step.level < levelCount) {
            bone = built.boneOfId[group[step.place].id] = static_cast<int>(joints.size());
            joints.push_back({"", step.parentBone, group[step.place].pivot});
        }
        built.boneOfPlace[step.place] = bone;
        const std::vector<int>& below = children[step.place];
        for (auto child = below.rbegin(); child != below.rend(); ++child) {
            steps.push_back({*child, step.level + 1, bone});
        }
    }
    built.skeleton = BuildModelSkeleton(joints);
    return built;
}
