#include "engine/modeller/rigging/bone_set.h"

#include <algorithm>
#include <cassert>
#include <numeric>

#include "engine/animation/animation_claims.h"
#include "engine/math/directions.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/modeller/rigging/bone_removal.h"
#include "engine/modeller/rigging/temporary_nodes.h"

namespace {

std::vector<int> AllStay(const Skeleton& bones) {
    std::vector<int> heirs(bones.bones.size());
    std::iota(heirs.begin(), heirs.end(), 0);
    return heirs;
}

// The last one that lists the bone; -1: none.
int ListerOf(const Skeleton& bones, int bone) {
    int lister = -1;
    for (int i = 0; i < CountBones(bones); i++) {
        if (FindChildBoneIndex(bones.bones[i], bone) >= 0) {
            lister = i;
        }
    }
    return lister;
}

// Those of the tree in the order of the walk, then the unlinked ones.
std::vector<int> TreeOrder(const Skeleton& bones) {
    std::vector<int> order = CollectSkeletonBones(bones, 0);
    const std::vector<int> unlinked = UnlinkedBones(bones);
    order.insert(order.end(), unlinked.begin(), unlinked.end());
    return order;
}

// Whether any corner follows a marked bone.
std::vector<char> FacesOfBones(const Object3D& object, const std::vector<char>& isMarked) {
    std::vector<char> follows(object.vertices.size());
    for (size_t i = 0; i < follows.size(); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        for (size_t slot = 0; slot < vertex.bones.size(); slot++) {
            const bool counts = slot == 0 || vertex.weights[slot] > 0;
            follows[i] |=
                counts && vertex.bones[slot] < isMarked.size() && isMarked[vertex.bones[slot]];
        }
    }
    std::vector<char> faces;
    for (const ObjectFace& face : object.faces) {
        faces.push_back(follows[face.n0] || follows[face.n1] || follows[face.n2]);
    }
    return faces;
}

// In each pass also from faces that came in during it.
void GrowFaces(const Object3D& object, std::vector<char>& isInside, int passes) {
    for (int pass = 0; pass < passes; pass++) {
        for (int i = 0; i < FaceCount(object); i++) {
            for (const int neighbour : object.faces[i].neighbour) {
                if (isInside[i] && neighbour >= 0) {
                    isInside[neighbour] = true;
                }
            }
        }
    }
}

} // namespace

// ---- Reading

std::vector<char> MarkBoneSubtree(const Skeleton& bones, int start) {
    std::vector<char> isMarked(bones.bones.size());
    WalkBones(bones, start, [&](int bone, int) { isMarked[bone] = true; });
    return isMarked;
}

std::vector<int> CollectBoneAncestors(const Skeleton& bones, int bone) {
    std::vector<int> ancestors;
    while (FindBoneById(bones, bone) != nullptr && std::ranges::count(ancestors, bone) == 0) {
        ancestors.push_back(bone);
        bone = ListerOf(bones, bone);
    }
    return ancestors;
}

int CountSingleChildChain(const Skeleton& bones, int bone) {
    int count = 0;
    while (FindBoneById(bones, bone) != nullptr && bones.bones[bone].children.size() == 1 &&
           count < CountBones(bones)) {
        bone = bones.bones[bone].children[0];
        count++;
    }
    return count;
}

float BoneReach(const Skeleton& bones, int bone) {
    float reach = 0;
    std::vector<float> reachAt(bones.bones.size()); // when the walk came to each bone
    WalkBones(bones, bone, [&](int visited, int parent) {
        if (parent >= 0) {
            const float length = Vec3Length(bones.bones[visited].pivot - bones.bones[parent].pivot);
            reach = std::max(reach, length + reachAt[parent]);
        }
        reachAt[visited] = reach;
    });
    return reach;
}

std::vector<int> UnlinkedBones(const Skeleton& bones) {
    const std::vector<char> isLinked = MarkBoneSubtree(bones, 0);
    std::vector<int> unlinked;
    for (int bone = 0; bone < CountBones(bones); bone++) {
        if (!isLinked[bone]) {
            unlinked.push_back(bone);
        }
    }
    return unlinked;
}

// ---- Numbers

void RebuildBoneParents(Skeleton& bones) {
    bones.root = bones.bones.empty() ? -1 : 0;
    for (Bone& bone : bones.bones) {
        bone.parent = -1;
    }
    for (int bone = 0; bone < CountBones(bones); bone++) {
        for (const int child : bones.bones[bone].children) {
            if (Bone* listed = FindBoneById(bones, child); listed != nullptr && child != 0) {
                listed->parent = bone;
            }
        }
    }
}

void RemapVertexBones(Object3D& object, const std::vector<int>& newIds) {
    assert(newIds.size() <= maximumBones);
    for (ObjectVertex& vertex : object.vertices) {
        for (uint16_t& bone : vertex.bones) {
            bone = bone < newIds.size() ? static_cast<uint16_t>(std::max(newIds[bone], 0)) : bone;
        }
    }
    object.changed = true;
}

void RemoveBones(Object3D& object, Skeleton& bones, const std::vector<int>& heirs,
                 GapFilling filling) {
    assert(heirs.size() == bones.bones.size() && AreBelowOrNone(heirs, CountBones(bones)));
    std::vector<int> order = AllStay(bones);
    if (filling == GapFilling::NextBones) {
        std::erase_if(order, [&](int bone) { return heirs[bone] != bone; });
    }
    for (size_t i = 0; i < order.size();) {
        if (heirs[order[i]] == order[i]) {
            i++;
        } else {
            order[i] = order.back();
            order.pop_back();
        }
    }
    const std::vector<int> stayedAs = ReorderBones(bones, order);
    std::vector<int> newIds(heirs.size());
    for (size_t bone = 0; bone < heirs.size(); bone++) {
        int heir = static_cast<int>(bone);
        for (size_t steps = 0; heir >= 0 && stayedAs[heir] < 0 && steps < heirs.size(); steps++) {
            heir = heirs[heir];
        }
        newIds[bone] = heir >= 0 ? stayedAs[heir] : -1;
    }
    RemapVertexBones(object, newIds);
    RebuildBoneParents(bones);
}

// ---- Fewer bones

bool RemoveLeafBone(Object3D& object, Skeleton& bones, int bone) {
    if (FindBoneById(bones, bone) == nullptr) {
        return false;
    }
    const int parent = ListerOf(bones, bone);
    const bool isUnlinkedHead = parent < 0 && bone > 0;
    if (!isUnlinkedHead && !bones.bones[bone].children.empty()) {
        return false;
    }
    std::vector<int> heirs = AllStay(bones);
    heirs[bone] = parent;
    RemoveBones(object, bones, heirs);
    return true;
}

void RemoveUnusedBones(Object3D& object, Skeleton& bones) {
    std::vector<char> isUsed(bones.bones.size());
    for (const ObjectVertex& vertex : object.vertices) {
        for (size_t slot = 0; slot < vertex.bones.size(); slot++) {
            if (vertex.bones[slot] < isUsed.size() && (slot < 2 || vertex.weights[slot] > 0)) {
                isUsed[vertex.bones[slot]] = true;
            }
        }
    }
    for (int bone = 0; bone < CountBones(bones);) {
        if (!isUsed[bone] && RemoveLeafBone(object, bones, bone)) {
            isUsed[bone] = isUsed[CountBones(bones)]; // the last bone took its place
        } else {
            bone++;
        }
    }
}

void CollapseBoneSubtree(Object3D& object, Skeleton& bones, int bone) {
    if (FindBoneById(bones, bone) == nullptr) {
        return;
    }
    const std::vector<char> isBelow = MarkBoneSubtree(bones, bone);
    std::vector<int> heirs = AllStay(bones);
    for (int i = 0; i < CountBones(bones); i++) {
        heirs[i] = isBelow[i] ? bone : i;
    }
    RemoveBones(object, bones, heirs);
}

bool RemoveBoneKeepChild(Object3D& object, Skeleton& bones, int bone) {
    const int parent = ListerOf(bones, bone);
    if (parent < 0 || parent == bone || bones.bones[parent].children[0] != bone ||
        bones.bones[bone].children.size() != 1) {
        return false;
    }
    bones.bones[parent].children[0] = bones.bones[bone].children[0];
    std::vector<int> heirs = AllStay(bones);
    heirs[bone] = parent;
    RemoveBones(object, bones, heirs, GapFilling::NextBones);
    return true;
}

bool RemoveShortStraightBone(Object3D& object, Skeleton& bones, float shareOfRadius) {
    constexpr float straight = 0.8f; // the cosine of the bend
    RebuildBoneParents(bones);
    const float limit = shareOfRadius * ObjectRadius(object);
    float best = straight;
    int upper = -1, lower = -1;
    for (const Bone& bone : bones.bones) {
        if (bone.parent < 0 || bone.children.size() != 1) {
            continue;
        }
        const Vec3& next = bones.bones[bone.children[0]].pivot;
        const float along = Vec3Dot(DirectionBetween(bones.bones[bone.parent].pivot, bone.pivot),
                                    DirectionBetween(bone.pivot, next));
        if (Vec3Length(next - bone.pivot) < limit && along > best) {
            best = along;
            upper = bone.parent;
            lower = bone.children[0];
        }
    }
    return upper >= 0 && CollapseBoneChain(object, bones, upper, lower) == ChainCollapse::Done;
}

bool MergeSonNode(Object3D& object, Skeleton& bones, int node, int son) {
    if (FindBoneById(bones, node) == nullptr || FindBoneById(bones, son) == nullptr ||
        node == son || FindChildBoneIndex(bones.bones[node], son) < 0) {
        return false;
    }
    std::vector<int> children = bones.bones[node].children;
    std::erase(children, son);
    for (const int child : bones.bones[son].children) {
        if (child != node && std::ranges::count(children, child) == 0) {
            children.push_back(child);
        }
    }
    if (children.size() > maximumBoneChildren) {
        return false;
    }
    bones.bones[node].children = children;
    bones.bones[son].children.clear();
    std::vector<int> heirs = AllStay(bones);
    heirs[son] = node;
    RemoveBones(object, bones, heirs, GapFilling::NextBones);
    RemapVertexBones(object, ReorderBones(bones, TreeOrder(bones)));
    RebuildBoneParents(bones);
    return true;
}

// ---- Other trees

bool SplitBoneJoints(Skeleton& bones) {
    constexpr float third = 0.33333334f;
    const auto onlyChild = [&](int bone) {
        const std::vector<int>& children = bones.bones[bone].children;
        return children.size() == 1 ? children[0] : -1;
    };
    const Skeleton before = bones;
    for (int bone = 0; bone < CountBones(before); bone++) {
        const int joint = onlyChild(bone);
        const int next = joint >= 0 ? onlyChild(joint) : -1;
        if (next < 0) {
            continue;
        }
        const int added = CountBones(bones);
        if (added >= maximumNodes) {
            bones = before;
            return false;
        }
        InitBone(bones, bone, added).children = {joint};
        std::vector<Bone>& all = bones.bones;
        all[added].pivot = (all[bone].pivot + all[joint].pivot * 2) * third;
        all[joint].pivot = (all[next].pivot + all[joint].pivot * 2) * third;
        all[bone].children = {added};
    }
    RebuildBoneParents(bones);
    assert(IsSoundSkeleton(bones));
    return true;
}

void MakeBaseBone(Object3D& object, Skeleton& bones, int bone) {
    assert(IsSoundSkeleton(bones));
    if (FindBoneById(bones, bone) == nullptr) {
        return;
    }
    // From here up to the old root every link is turned round.
    const std::vector<int> ancestors = CollectBoneAncestors(bones, bone);
    for (size_t i = 1; i < ancestors.size(); i++) {
        std::erase(bones.bones[ancestors[i]].children, ancestors[i - 1]);
        bones.bones[ancestors[i - 1]].children.push_back(ancestors[i]);
    }
    std::vector<int> order = AllStay(bones);
    std::swap(order[0], order[bone]);
    RemapVertexBones(object, ReorderBones(bones, order));
    RebuildBoneParents(bones);
}

// ---- Two objects

BoneSeparation SeparateBoneSubtree(const Object3D& object, const Skeleton& bones, int bone,
                                   SeparatedBones& separated) {
    assert(IsSoundMesh(object) && IsSoundSkeleton(bones));
    constexpr int ringsOfFaces = 8;
    const std::vector<int> ancestors = CollectBoneAncestors(bones, bone);
    if (ancestors.size() < 2) {
        return BoneSeparation::IsRoot;
    }
    const std::vector<char> isPart = MarkBoneSubtree(bones, bone);

    // The faces.
    const std::unique_ptr<Object3D> mesh = CopyWholeObject(object);
    BuildFaceNeighbours(*mesh);
    std::vector<char> isInside = FacesOfBones(*mesh, isPart);
    GrowFaces(*mesh, isInside, ringsOfFaces);
    for (int i = 0; i < FaceCount(*mesh); i++) {
        mesh->faces[i].tag = isInside[i] ? 1 : 0;
    }
    separated.rest = ExtractTaggedFaces(*mesh, 0);
    separated.part = ExtractTaggedFaces(*mesh, 1);
    if (separated.rest == nullptr || separated.part == nullptr) {
        return BoneSeparation::NothingLeft;
    }

    // The bones. What moved the part as a whole moves its new root.
    Skeleton whole = bones;
    for (int key = 0; key < static_cast<int>(whole.keys.size()); key++) {
        for (size_t i = 1; i < ancestors.size(); i++) {
            const Vec3 translation = KeyPose(bones, key, ancestors[i]).translation;
            if (translation != Vec3()) {
                EditKeyPose(whole, key, bone).translation += translation;
            }
        }
    }
    std::vector<int> restOrder, partOrder = {bone};
    for (int i = 0; i < CountBones(bones); i++) {
        if (i != bone) {
            (isPart[i] ? partOrder : restOrder).push_back(i);
        }
    }
    const auto divide = [&](Object3D& half, Skeleton& halfBones, const std::vector<int>& order,
                            int heir) {
        halfBones = whole;
        std::vector<int> newIds = ReorderBones(halfBones, order);
        std::ranges::replace(newIds, -1, newIds[heir]);
        RemapVertexBones(half, newIds);
        RebuildBoneParents(halfBones);
    };
    divide(*separated.rest, separated.restBones, restOrder, ancestors[1]);
    divide(*separated.part, separated.partBones, partOrder, bone);
    separated.part->name = "SEPARATE";
    return BoneSeparation::Done;
}
