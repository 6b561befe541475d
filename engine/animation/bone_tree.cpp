#include "engine/animation/bone_tree.h"

#include <algorithm>
#include <cassert>
#include <limits>
#include <numeric>

#include "engine/animation/animation_claims.h"
#include "engine/math/directions.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/packed_mesh.h"

namespace {

constexpr int crowdedChildCount = 16; // more make a bone crowded

float Distance(const Vec3& a, const Vec3& b) {
    return Vec3Length(a - b);
}

// A tree while bones are taken out of it. Ids stay as they are until it is finished.
class TreeEdit {
public:
    TreeEdit(Object3D& object, Skeleton& skeleton)
        : bones(skeleton.bones), object(object), skeleton(skeleton) {
        // From here on each bone is listed by one other at most.
        parents.resize(bones.size(), -1);
        WalkBones(skeleton, skeleton.root, [&](int bone, int parent) {
            order.push_back(bone);
            parents[bone] = parent;
        });
        for (const int bone : order) {
            std::erase_if(bones[bone].children, [&](int child) {
                if (child < 0 || child >= CountBones(skeleton)) {
                    return true;
                }
                const bool isOther = parents[child] != bone;
                if (isOther && bones[child].parent == bone) {
                    bones[child].parent = parents[child];
                }
                return isOther;
            });
        }
        heirs.resize(bones.size());
        std::iota(heirs.begin(), heirs.end(), 0);
    }

    // The bones, each before its children. Walks anew after a change.
    const std::vector<int>& Order() {
        if (order.empty()) {
            order = CollectSkeletonBones(skeleton, skeleton.root);
        }
        return order;
    }
    int Count() { return static_cast<int>(Order().size()); }
    int Parent(int bone) const { return parents[bone]; }
    const std::vector<int>& Children(int bone) const { return bones[bone].children; }
    bool IsLeaf(int bone) const { return bones[bone].children.empty(); }
    const Vec3& Pivot(int bone) const { return bones[bone].pivot; }

    void AppendChild(int bone, int child) {
        bones[bone].children.push_back(child);
        SetParent(child, bone);
    }

    // Takes a bone without children out of the tree. The later children of its parent move up.
    void RemoveLeaf(int bone, int heir) {
        std::erase(bones[parents[bone]].children, bone);
        Forget(bone, heir);
    }
    // The last child takes its place.
    void RemoveLeafUnordered(int bone, int heir) {
        RemoveChildBone(bones[parents[bone]], bone);
        Forget(bone, heir);
    }
    // The first child of the bone takes its place, and its other children come last.
    void RemoveJoint(int bone) {
        const int parent = parents[bone];
        const std::vector<int> children = std::move(bones[bone].children);
        *std::ranges::find(bones[parent].children, bone) = children.front();
        SetParent(children.front(), parent);
        for (size_t i = 1; i < children.size(); i++) {
            AppendChild(parent, children[i]);
        }
        Forget(bone, parent);
    }
    // The children of the bone come last among the other's.
    void MergeInto(int bone, int other) {
        const std::vector<int> children = std::move(bones[bone].children);
        bones[bone].children.clear();
        RemoveLeaf(bone, other);
        for (const int child : children) {
            AppendChild(other, child);
        }
    }
    // The root has no other child.
    void RemoveRoot() {
        const int root = skeleton.root;
        skeleton.root = bones[root].children.front();
        bones[root].children.clear();
        SetParent(skeleton.root, -1);
        Forget(root, skeleton.root);
    }

    // A bone at the same place, which nothing lists yet; to be one of its children.
    int AddGroup(int bone) {
        const int id = CountBones(skeleton);
        InitBone(skeleton, bone, id);
        bones[id].pivot = bones[bone].pivot;
        parents.push_back(bone);
        heirs.push_back(id);
        return id;
    }
    void SetChildren(int bone, const std::vector<int>& children) {
        bones[bone].children.clear();
        for (const int child : children) {
            AppendChild(bone, child);
        }
    }

    void Finish() {
        const std::vector<int> tree = Order();
        std::vector<int> newIds = ReorderBones(skeleton, tree);
        const auto newId = [&](uint16_t bone) {
            int id = bone;
            if (id >= static_cast<int>(heirs.size())) {
                return uint16_t{0};
            }
            while (heirs[id] != id) {
                id = heirs[id] = heirs[heirs[id]];
            }
            return static_cast<uint16_t>(std::max(newIds[id], 0));
        };
        for (ObjectVertex& vertex : object.vertices) {
            for (uint16_t& bone : vertex.bones) {
                bone = newId(bone);
            }
        }
        object.changed = true;
    }

private:
    void SetParent(int bone, int parent) {
        parents[bone] = bones[bone].parent = parent;
        order.clear();
    }
    void Forget(int bone, int heir) {
        heirs[bone] = heir;
        order.clear();
    }

    std::vector<Bone>& bones;
    Object3D& object;
    Skeleton& skeleton;
    std::vector<int> order;
    std::vector<int> parents; // that list the bones
    std::vector<int> heirs;   // who has a bone's vertices; mostly itself
};

// False: there is no knowing which vertices to hand over.
template <typename Edit>
bool EditTree(Object3D& object, Skeleton& skeleton, Edit edit) {
    if (skeleton.root == -1) {
        return true; // the vertices may name bones of another tree
    }
    if (!EnsureObjectLoaded(object)) {
        return false;
    }
    assert(IsSoundSkeleton(skeleton));
    TreeEdit tree(object, skeleton);
    edit(tree);
    tree.Finish();
    assert(IsSoundSkeleton(skeleton) && HasOnlyBonesOf(object, skeleton));
    return true;
}

// ---- Reduction

// A bone that may go, and what its loss costs. Only cheaper ones replace it.
struct Candidate {
    int bone = -1;
    float cost = 0;

    bool Offer(int other, float otherCost) {
        if (!(otherCost < cost)) {
            return false;
        }
        bone = other;
        cost = otherCost;
        return true;
    }
};

class Reduction {
public:
    Reduction(TreeEdit& tree, const Object3D& object, int boneCount) : tree(tree) {
        constexpr float infinity = std::numeric_limits<float>::infinity();
        moved.resize(boneCount,
                     {{infinity, infinity, infinity}, {-infinity, -infinity, -infinity}});
        for (const ObjectVertex& vertex : object.vertices) {
            for (const uint16_t bone : vertex.bones) {
                if (bone < boneCount) {
                    const Vec3 position = Position(vertex);
                    moved[bone] = WidenBox(moved[bone], {position, position});
                }
            }
        }
    }

    float LongestBone() {
        float longest = 0;
        for (const int bone : tree.Order()) {
            longest = tree.Parent(bone) == -1 ? longest : std::max(longest, Length(bone));
        }
        return longest;
    }

    // Leaves beside the one limb that goes on from their parent.
    void RemoveStubs() {
        for (size_t i = 0; i < tree.Order().size();) {
            const int parent = tree.Order()[i++];
            const std::vector<int> children = tree.Children(parent);
            const auto has = [&](size_t count) {
                return std::ranges::count_if(
                    children, [&](int child) { return tree.Children(child).size() == count; });
            };
            const size_t leaves = has(0);
            if (leaves == 0 || has(1) != 1 || leaves + 1 != children.size()) {
                continue;
            }
            for (const int child : children) {
                if (tree.IsLeaf(child)) {
                    HandOver(child, parent);
                    tree.RemoveLeaf(child, parent);
                }
            }
            i = 0; // its own parent may have got stubs now
        }
    }

    // Short bones within straight limbs. False: there is none.
    bool RemoveFromChain(float treeSize) {
        Candidate best = {.cost = std::min(10000.0f, treeSize / 7)};
        for (const int bone : tree.Order()) {
            const int parent = tree.Parent(bone);
            if (parent == -1 || tree.Children(parent).size() != 1 ||
                tree.Children(bone).size() != 1) {
                continue;
            }
            const int child = tree.Children(bone).front();
            const float length = Length(bone);
            if (tree.Children(child).size() <= 1 && Straightness(bone) > 0.8f &&
                (!tree.IsLeaf(child) || length < Extent(child) + Extent(bone))) {
                best.Offer(bone, length);
            }
        }
        return RemoveJoint(best.bone);
    }

    // Bones that coincide with their parents.
    bool RemoveCoinciding(float longestBone) {
        Candidate best = {.cost = std::min(10000.0f, 0.001f * longestBone)};
        for (const int bone : tree.Order()) {
            const int parent = tree.Parent(bone);
            if (parent != -1 && !tree.IsLeaf(bone) &&
                tree.Children(parent).size() + tree.Children(bone).size() <=
                    maximumBoneChildren + 1) {
                best.Offer(bone, Length(bone));
            }
        }
        return RemoveJoint(best.bone);
    }

    bool RemoveCheapest() {
        float shortest = 1e6f;
        for (const int bone : tree.Order()) {
            if (tree.Parent(bone) != -1) {
                shortest = std::min(shortest, Length(bone));
            }
        }
        Candidate best = {.cost = 1e6f};
        if (shortest > 0) {
            for (const int bone : tree.Order()) {
                if (tree.Parent(bone) != -1 && tree.Children(bone).size() == 1) {
                    OfferJoint(best, bone);
                }
            }
            for (const int bone : tree.Order()) {
                if (tree.Parent(bone) != -1 && tree.IsLeaf(bone)) {
                    best.Offer(bone, Length(bone));
                }
            }
        }
        for (const int bone : tree.Order()) {
            const std::vector<int>& children = tree.Children(bone);
            if (children.size() == 1 && tree.IsLeaf(children.front())) {
                best.Offer(children.front(), 2 * Extent(children.front()));
            }
        }
        if (best.bone == -1 || !tree.IsLeaf(best.bone)) {
            return RemoveJoint(best.bone);
        }
        const int parent = tree.Parent(best.bone);
        HandOver(best.bone, parent);
        tree.RemoveLeafUnordered(best.bone, parent);
        return true;
    }

private:
    float Length(int bone) const {
        return Distance(tree.Pivot(bone), tree.Pivot(tree.Parent(bone)));
    }
    // The cosine of the bend at a bone with a parent and a child.
    float Straightness(int bone) const {
        const Vec3& pivot = tree.Pivot(bone);
        return Vec3Dot(DirectionBetween(tree.Pivot(tree.Parent(bone)), pivot),
                       DirectionBetween(pivot, tree.Pivot(tree.Children(bone).front())));
    }
    // Longest side of the box around the vertices that name the bone. Without any it is very small.
    float Extent(int bone) const {
        const PositionBox& box = moved[bone];
        const Vec3 size = box.max - box.min;
        return std::max({size.x, size.y, size.z});
    }

    void OfferJoint(Candidate& best, int bone) const {
        const int child = tree.Children(bone).front();
        const std::vector<int>& grandchildren = tree.Children(child);
        const bool inChain =
            tree.Children(tree.Parent(bone)).size() == 1 && grandchildren.size() == 1;
        const float cost = Length(child) * (inChain ? 0.5f : 1.0f);
        if (Straightness(bone) > 0.9f && best.Offer(bone, cost)) {
            return;
        }
        const bool nearEnd = grandchildren.empty() ||
                             (grandchildren.size() == 1 && tree.IsLeaf(grandchildren.front()));
        if (nearEnd) {
            best.Offer(bone, Length(bone));
        }
    }

    void HandOver(int bone, int heir) { moved[heir] = WidenBox(moved[heir], moved[bone]); }

    bool RemoveJoint(int bone) {
        if (bone == -1) {
            return false;
        }
        HandOver(bone, tree.Parent(bone));
        tree.RemoveJoint(bone);
        return true;
    }

    TreeEdit& tree;
    std::vector<PositionBox> moved; // around the vertices that name each bone
};

// ---- End bones

// The leaf nearest to the bone that may go, or -1.
int NearestEnding(const TreeEdit& tree, int bone, const std::vector<char>& stays) {
    Candidate nearest = {.cost = std::numeric_limits<float>::infinity()};
    for (const int child : tree.Children(bone)) {
        if (tree.IsLeaf(child) && stays[child] == 0) {
            nearest.Offer(child, Distance(tree.Pivot(child), tree.Pivot(bone)));
        }
    }
    return nearest.bone;
}

std::vector<char> MarkBelow(const Skeleton& skeleton, int selected) {
    std::vector<char> below(skeleton.bones.size());
    WalkBones(skeleton, selected, [&](int bone, int) { below[bone] = bone != selected ? 1 : 0; });
    return below;
}

void ReduceEndings(TreeEdit& tree, Skeleton& skeleton, const std::vector<char>& reducible,
                   bool keepAnimation, int limit) {
    std::vector<char> stays(skeleton.bones.size());
    // What comes before a bone in the walk has no more endings to give.
    for (size_t i = 1; i < tree.Order().size() && tree.Count() > limit;) {
        const int bone = tree.Order()[i];
        const int ending = reducible[bone] != 0 ? NearestEnding(tree, bone, stays) : -1;
        if (ending == -1) {
            i++;
            continue;
        }
        if (keepAnimation) {
            for (int key = 0; key < static_cast<int>(skeleton.keys.size()); key++) {
                const BonePose pose = KeyPose(skeleton, key, ending);
                EditKeyPose(skeleton, key, bone) = pose;
            }
        }
        tree.RemoveLeafUnordered(ending, bone);
        stays[bone] = 1;
    }
}

// ---- Coinciding bones

bool Coincide(const TreeEdit& tree, int a, int b, float nearest) {
    return Distance(tree.Pivot(a), tree.Pivot(b)) < nearest;
}

// Merges one child with the bone. False: none is at its place.
bool MergeChild(TreeEdit& tree, int bone, float nearest) {
    for (const int child : tree.Children(bone)) {
        if (Coincide(tree, bone, child, nearest) &&
            tree.Children(bone).size() + tree.Children(child).size() <= maximumBoneChildren + 1) {
            tree.MergeInto(child, bone);
            return true;
        }
    }
    return false;
}

// Merges two children at the same place. The last that has such a neighbour takes over its first.
bool MergeSiblings(TreeEdit& tree, int bone, float nearest) {
    const std::vector<int>& children = tree.Children(bone);
    for (size_t last = children.size(); last-- > 0;) {
        for (const int other : children) {
            const int heir = children[last];
            if (other != heir && Coincide(tree, heir, other, nearest) &&
                tree.Children(heir).size() + tree.Children(other).size() <= maximumBoneChildren) {
                tree.MergeInto(other, heir);
                return true;
            }
        }
    }
    return false;
}

// Its end bones too.
void DropRoot(TreeEdit& tree, int root) {
    const std::vector<int> children = tree.Children(root);
    for (const int child : children) {
        if (tree.IsLeaf(child)) {
            tree.RemoveLeaf(child, root);
        }
    }
    if (tree.Children(root).size() == 1) {
        tree.RemoveRoot();
    }
}

} // namespace

// ---- Fewer bones

bool ReduceBoneTree(Object3D& object, Skeleton& skeleton, int limit) {
    return EditTree(object, skeleton, [&](TreeEdit& tree) {
        const int target = limit < 0 ? tree.Count() : limit;
        const PivotExtents extents = ComputePivotExtents(skeleton, skeleton.root);
        const Vec3 size = (extents.largest - extents.smallest) * 0.5f;
        const float treeSize = std::max({size.x, size.y, size.z});
        Reduction reduction(tree, object, CountBones(skeleton));
        const float longestBone = reduction.LongestBone();

        reduction.RemoveStubs();
        while (tree.Count() >= target && reduction.RemoveFromChain(treeSize)) {
        }
        while (tree.Count() >= target && reduction.RemoveCoinciding(longestBone)) {
        }
        while (tree.Count() >= target && reduction.RemoveCheapest()) {
        }
    });
}

bool ReduceBoneEndings(Object3D& object, Skeleton& skeleton, bool keepAnimation, int limit) {
    return EditTree(object, skeleton, [&](TreeEdit& tree) {
        const std::vector<char> all(skeleton.bones.size(), 1);
        ReduceEndings(tree, skeleton, all, keepAnimation, limit);
    });
}

bool ReduceSelectedBoneEndings(Object3D& object, Skeleton& skeleton, int selected) {
    return EditTree(object, skeleton, [&](TreeEdit& tree) {
        ReduceEndings(tree, skeleton, MarkBelow(skeleton, selected), false, 0);
    });
}

bool DropSelectedBoneEndings(Object3D& object, Skeleton& skeleton, int selected) {
    return EditTree(object, skeleton, [&](TreeEdit& tree) {
        const std::vector<char> below = MarkBelow(skeleton, selected);
        std::vector<int> endings;
        for (const int bone : tree.Order()) {
            if (below[bone] != 0 && tree.IsLeaf(bone) &&
                tree.Children(tree.Parent(bone)).size() == 1) {
                endings.push_back(bone);
            }
        }
        for (const int bone : endings) {
            tree.RemoveLeaf(bone, tree.Parent(bone));
        }
    });
}

// ---- Better trees

bool SplitCrowdedBones(Object3D& object, Skeleton& skeleton) {
    return EditTree(object, skeleton, [&](TreeEdit& tree) {
        const std::vector<int> bones = tree.Order();
        for (const int bone : bones) {
            std::vector<int> children = tree.Children(bone);
            std::vector<int> groups;
            while (children.size() + groups.size() > crowdedChildCount &&
                   CountBones(skeleton) < maximumBones) {
                const auto end =
                    children.begin() + std::min<int>(children.size(), crowdedChildCount);
                groups.push_back(tree.AddGroup(bone));
                tree.SetChildren(groups.back(), {children.begin(), end});
                children.erase(children.begin(), end);
            }
            if (!groups.empty()) {
                children.insert(children.end(), groups.begin(), groups.end());
                tree.SetChildren(bone, children);
            }
        }
    });
}

bool CorrectBoneTree(Object3D& object, Skeleton& skeleton) {
    return EditTree(object, skeleton, [&](TreeEdit& tree) {
        const ObjectBounds bounds = VertexBounds(object);
        // Small figures have short bones.
        const float size = std::min(Vec3Length(bounds.max - bounds.min), 1.0f);
        const float nearest = SMALL_EPSILON * (object.vertices.empty() ? 1 : size);
        for (const auto merge : {MergeChild, MergeSiblings}) {
            for (size_t i = 1; i < tree.Order().size();) {
                i += merge(tree, tree.Order()[i], nearest) ? 0 : 1;
            }
        }
        const float end = bounds.min.y + 1.02f * (bounds.max.y - bounds.min.y);
        if (!object.vertices.empty() && skeleton.root != -1 && tree.Pivot(skeleton.root).y > end) {
            DropRoot(tree, skeleton.root);
        }
    });
}
