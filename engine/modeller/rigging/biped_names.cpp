#include "engine/modeller/rigging/biped_names.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <span>

#include "engine/mesh/measures.h"
#include "engine/modeller/rigging/bone_set.h"

namespace {

using LimbNames = std::span<const std::string_view>;

constexpr std::array<std::string_view, 4> armNames = {"clavicle", "shoulder", "elbow", "hand"};
constexpr std::array<std::string_view, 6> trunkNames = {"basin", "torso", "abdomen",
                                                        "chest", "neck",  "head"};
constexpr std::array<std::string_view, 3> legNames = {"hip", "knee", "foot"};

// "Above" is towards smaller y.
class BipedNamer {
public:
    BipedNamer(Object3D& object, Skeleton& skeleton, LeftSide left)
        : object(object), skeleton(skeleton), bones(skeleton.bones), left(left) {
        ids = CollectSkeletonBones(skeleton, skeleton.root);
        std::ranges::sort(ids);
    }

    BipedNaming Name() {
        FindTrunk();
        if (basin < 0 || torso < 0) {
            return BipedNaming::NoTorso;
        }
        DropBipedNames();
        bones[basin].name = "basin";
        bones[torso].name = "torso";
        MeasureWidth();
        NameAbdomen(torso);
        if (!NameTorsoChildren()) {
            NameOtherArms();
        }
        NameAbdomen(basin);
        NameLegs();
        return RootBasin() ? BipedNaming::Rerooted : BipedNaming::Done;
    }

private:
    const std::vector<int>& Children(int bone) const { return bones[bone].children; }
    int Parent(int bone) const { return bones[bone].parent; }
    float Lateral(int bone) const {
        return looksAlongX ? bones[bone].pivot.z : bones[bone].pivot.x;
    }
    float Offset(int bone) const { return Lateral(bone) - Lateral(basin); }

    // No two bones may have one of these names. Others, such as those of fingers, stay.
    void DropBipedNames() {
        for (const int bone : ids) {
            std::string_view name = bones[bone].name;
            const bool isOfSide = name.starts_with("L_") || name.starts_with("R_");
            name.remove_prefix(isOfSide ? 2 : 0);
            const auto isAmong = [&](LimbNames names) {
                return std::ranges::count(names, name) > 0;
            };
            if (isOfSide ? isAmong(armNames) || isAmong(legNames) : isAmong(trunkNames)) {
                bones[bone].name = "node" + std::to_string(bone);
            }
        }
    }

    // ---- Basin and torso: the joints that branch

    std::vector<int> FindBranches(const ObjectBounds& bounds) {
        const float lowest = bounds.min.y + 1.02f * (bounds.max.y - bounds.min.y);
        Vec3 least = {100000, 0, 100000}, greatest = {-100000, 0, -100000};
        const auto widen = [&](const Vec3& pivot) {
            least = {std::min(least.x, pivot.x), 0, std::min(least.z, pivot.z)};
            greatest = {std::max(greatest.x, pivot.x), 0, std::max(greatest.z, pivot.z)};
        };
        std::vector<int> branches;
        const auto collect = [&](size_t moreThan, bool belowRootOnly) {
            for (const int bone : ids) {
                if (bones[bone].pivot.y >= lowest) {
                    continue;
                }
                if (Parent(bone) >= 0 && Children(Parent(bone)).size() > moreThan) {
                    widen(bones[bone].pivot);
                }
                if (Children(bone).size() > moreThan &&
                    (!belowRootOnly || Parent(bone) == skeleton.root) &&
                    std::ranges::count(branches, bone) == 0) {
                    branches.push_back(bone);
                }
            }
        };
        collect(2, false);
        if (branches.size() < 2) {
            collect(1, true);
        }
        looksAlongX = greatest.x - least.x < greatest.z - least.z;
        return branches;
    }

    void FindTrunk() {
        const ObjectBounds bounds = VertexBounds(object);
        const float third = (bounds.min.y * 2 + bounds.max.y) / 3;
        // Small figures have short shoulders and hips.
        const float leastWidth = COARSE_EPSILON * std::min(bounds.max.y - bounds.min.y, 1.0f);
        std::vector<int> branches = FindBranches(bounds);
        std::erase_if(branches, [&](int bone) {
            return std::ranges::all_of(Children(bone), [&](int child) {
                return std::abs(Lateral(bone) - Lateral(child)) <= leastWidth;
            });
        });
        const auto farthest = [&](auto fits) {
            float best = 0;
            int found = -1;
            for (const int bone : branches) {
                const float reach = BoneReach(skeleton, bone);
                if (fits(bones[bone].pivot.y) && reach > best) {
                    best = reach;
                    found = bone;
                }
            }
            return found;
        };
        basin = farthest([=](float y) { return y >= third; });
        if (basin < 0 && branches.size() > 1) { // the figure has long legs
            basin = *std::ranges::max_element(branches, {},
                                              [&](int bone) { return bones[bone].pivot.y; });
            std::erase(branches, basin);
        }
        torso = farthest([=](float y) { return y < third; });
        if (torso < 0 && basin >= 0) {
            torso = farthest([y = bones[basin].pivot.y](float other) { return other < y; });
        }
    }

    void MeasureWidth() {
        float widest = 0;
        for (const int bone : ids) {
            const Vec3& pivot = bones[bone].pivot;
            if (Parent(bone) >= 0 && pivot.y > bones[basin].pivot.y) {
                widest = std::max({widest, std::abs(pivot.x), std::abs(pivot.z)});
            }
        }
        legOffset = widest / 12;
        armOffset = 1.5f * legOffset;
    }

    void NameAbdomen(int bone) {
        const int parent = Parent(bone);
        if (Children(bone).size() > 1 && parent >= 0 && parent != skeleton.root &&
            parent != basin && parent != torso) {
            bones[parent].name = "abdomen";
        }
    }

    // ---- Limbs

    void NameChain(int bone, LimbNames names, float offset) {
        const char* side = (offset > 0) == (left == LeftSide::Positive) ? "L_" : "R_";
        for (const std::string_view name : names) {
            bones[bone].name = side + std::string(name);
            if (Children(bone).empty()) {
                return;
            }
            bone = Children(bone)[0];
        }
    }

    bool NameArm(int bone, int chain) {
        if (chain < 2 || std::abs(Offset(bone)) <= armOffset) {
            return false;
        }
        NameChain(bone, chain == 2 ? LimbNames(armNames).subspan(1) : LimbNames(armNames),
                  Offset(bone));
        return true;
    }

    bool NameTorsoChildren() {
        bool hasArms = false;
        for (const int child : Children(torso)) {
            if (bones[child].pivot.y >= bones[torso].pivot.y || child == basin) {
                continue;
            }
            if (std::abs(Offset(child)) >= 2 * armOffset) {
                hasArms |= NameArm(child, CountSingleChildChain(skeleton, child));
            } else if (Children(child).empty()) {
                bones[child].name = "head";
            } else {
                bones[child].name = "neck";
                bones[Children(child)[0]].name = "head";
            }
        }
        return hasArms;
    }

    // Arms that hang lower than the torso, or on other bones.
    void NameOtherArms() {
        const float middle = (bones[torso].pivot.y + bones[basin].pivot.y) / 2;
        for (const int bone : ids) {
            const int chain = CountSingleChildChain(skeleton, bone);
            if (Parent(bone) >= 0 && bones[bone].pivot.y < middle && (chain == 2 || chain == 3)) {
                NameArm(bone, chain);
            }
        }
        int shoulders[2] = {-1, -1};
        for (const int bone : ids) {
            shoulders[0] = bones[bone].name == "L_shoulder" ? bone : shoulders[0];
            shoulders[1] = bones[bone].name == "R_shoulder" ? bone : shoulders[1];
        }
        if (shoulders[0] < 0 || shoulders[1] < 0) {
            return;
        }
        const int leftParent = Parent(shoulders[0]), rightParent = Parent(shoulders[1]);
        if (leftParent < 0 || rightParent < 0 || leftParent == rightParent) {
            return;
        }
        bones[leftParent].name = "L_clavicle";
        bones[rightParent].name = "R_clavicle";
        const int chest = Parent(leftParent);
        if (chest >= 0 && chest == Parent(rightParent) && chest != basin && chest != torso) {
            bones[chest].name = "chest";
        }
    }

    void NameLegs() {
        for (const int hip : Children(basin)) {
            if (CountSingleChildChain(skeleton, hip) >= 2 && std::abs(Offset(hip)) > legOffset) {
                NameChain(hip, legNames, Offset(hip));
            }
        }
    }

    // ---- The root

    bool RootBasin() {
        const int root = skeleton.root;
        const int top = Children(root).size() == 1 ? Children(root)[0] : root;
        if (top == basin || FindChildBoneIndex(bones[top], basin) < 0) {
            return false;
        }
        std::erase(bones[top].children, basin);
        bones[basin].children.push_back(top);
        bones[top].parent = basin;
        bones[basin].parent = top == root ? -1 : root;
        if (top == root) {
            skeleton.root = basin;
        } else {
            bones[root].children = {basin};
        }
        std::vector<int> order(bones.size());
        std::iota(order.begin(), order.end(), 0);
        std::swap(order[top], order[basin]);
        RemapVertexBones(object, ReorderBones(skeleton, order));
        skeleton.skinned = 1;
        return true;
    }

    Object3D& object;
    Skeleton& skeleton;
    std::vector<Bone>& bones;
    LeftSide left;
    std::vector<int> ids; // of the tree
    bool looksAlongX = false;
    int basin = -1, torso = -1;
    float legOffset = 0, armOffset = 0; // what is farther out than this is a limb
};

} // namespace

BipedNaming NameBipedNodes(Object3D& object, Skeleton& skeleton, LeftSide left) {
    return BipedNamer(object, skeleton, left).Name();
}

void ResetNodeNames(Skeleton& skeleton) {
    for (int bone = 0; bone < CountBones(skeleton); bone++) {
        skeleton.bones[bone].name = "node" + std::to_string(bone);
    }
}
