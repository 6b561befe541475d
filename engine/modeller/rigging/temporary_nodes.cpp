#include "engine/modeller/rigging/temporary_nodes.h"

#include <algorithm>
#include <cassert>
#include <numeric>

#include "engine/animation/animation_claims.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/bone_set.h"

namespace {

int FindLister(const Skeleton& nodes, int node) {
    int parent = -1;
    for (int i = 0; i < CountBones(nodes); i++) {
        parent = i != node && FindChildBoneIndex(nodes.bones[i], node) != -1 ? i : parent;
    }
    return parent;
}

} // namespace

std::optional<Vec3> SelectionCentre(const Object3D& object, bool ofFaces, bool ofVertices) {
    Vec3 sum;
    float count = 0;
    for (const ObjectFace& face : object.faces) {
        if (ofFaces && face.mark != 0) {
            const auto [a, b, c] = FaceCorners(object, face);
            sum += (a + b + c) * (1.0f / 3);
            count++;
        }
    }
    for (const ObjectVertex& vertex : object.vertices) {
        if (ofVertices && vertex.keyFlag != 0) {
            sum += Position(vertex);
            count++;
        }
    }
    return count > 0 ? std::optional(sum * (1 / count)) : std::nullopt;
}

bool AddNode(std::unique_ptr<Skeleton>& nodes, const Vec3& pivot) {
    if (nodes == nullptr) {
        nodes = std::make_unique<Skeleton>();
        nodes->root = 0;
    }
    if (CountBones(*nodes) >= maximumNodes) {
        return false;
    }
    InitBone(*nodes, -1, CountBones(*nodes)).pivot = pivot;
    return true;
}

bool DeleteNode(Object3D& object, std::unique_ptr<Skeleton>& nodes, int node) {
    if (nodes == nullptr || FindBoneById(*nodes, node) == nullptr) {
        return false;
    }
    std::vector<Bone>& bones = nodes->bones;
    std::vector<int> removed = {node};
    int heir = FindLister(*nodes, node);
    if (node == 0) {
        std::vector<int> children = bones[0].children;
        if (children.size() > 1) {
            const auto ends = std::ranges::stable_partition(
                children, [&](int child) { return !bones[child].children.empty(); });
            removed.insert(removed.end(), ends.begin(), ends.end());
            children.erase(ends.begin(), ends.end());
        }
        heir = children.size() == 1 ? children.front() : -1;
        if (children.size() > 1) {
            removed.erase(removed.begin());
            heir = 0;
        }
    } else if (heir >= 0) {
        for (const int child : bones[node].children) {
            if (child != heir) {
                AddChildBone(bones[heir], child);
            }
        }
    }
    std::vector<int> order;
    if (node == 0 && heir > 0) {
        order.push_back(heir); // the new root
    }
    for (int i = 0; i < CountBones(*nodes); i++) {
        if (std::ranges::count(removed, i) + std::ranges::count(order, i) == 0) {
            order.push_back(i);
        }
    }
    std::vector<int> newIds = ReorderBones(*nodes, order);
    for (const int each : removed) {
        newIds[each] = heir >= 0 ? newIds[heir] : 0;
    }
    RemapVertexBones(object, newIds);
    nodes->root = 0;
    if (bones.empty()) {
        nodes = nullptr;
    }
    return true;
}

std::string LooseNodes(const Skeleton& nodes) {
    std::string names;
    for (const int bone : UnlinkedBones(nodes)) {
        names += (names.empty() ? "" : ", ") + nodes.bones[bone].name;
    }
    return names;
}

std::unique_ptr<Skeleton> MakeTreeOfNodes(const Skeleton& nodes, const Object3D& object) {
    if (nodes.bones.empty() || !LooseNodes(nodes).empty()) {
        return nullptr;
    }
    auto tree = std::make_unique<Skeleton>(nodes);
    tree->root = 0;
    for (int i = 0; i < CountBones(*tree); i++) {
        RemoveChildBone(tree->bones[i], i);
        RemoveChildBone(tree->bones[i], tree->root);
    }
    RebuildBoneParents(*tree);
    tree->origin = StandingPosition(object);
    tree->originExtra = {};
    tree->skinned = 1;
    tree->poseCursor = -1;
    assert(IsSoundSkeleton(*tree));
    return tree;
}

std::unique_ptr<Skeleton> MakeNodesOfTree(const Skeleton& tree, Object3D& object) {
    if (CountBones(tree) > maximumNodes || tree.root < 0) {
        return nullptr;
    }
    auto nodes = std::make_unique<Skeleton>(tree);
    if (nodes->root != 0) {
        std::vector<int> order(CountBones(*nodes));
        std::iota(order.begin(), order.end(), 0);
        std::swap(order[0], order[nodes->root]);
        RemapVertexBones(object, ReorderBones(*nodes, order));
        nodes->root = 0;
    }
    assert(IsSoundSkeleton(*nodes));
    return nodes;
}
