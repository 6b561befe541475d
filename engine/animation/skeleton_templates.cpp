#include "engine/animation/skeleton_templates.h"

#include <array>
#include <cassert>
#include <span>

#include "engine/animation/animation_claims.h"

namespace {

struct TemplateBone {
    const char* name; // "": the usual one
    int parent;
    std::array<int, 3> children; // -1: none
    Vec3 pivot;
};

// The spine is listed as basin, abdomen, torso, neck, but the neck's parent is the basin: what
// follows the parents, as a hand that is pulled does, leaves the back straight.
constexpr TemplateBone biped[] = {
    {"basin", -1, {9, 12, 16}, {0, 5.7f, 3}},       // 0
    {"neck", 0, {2, 5, 15}, {0, -1.9f, 0}},         // 1
    {"L_shoulder", 1, {3, -1, -1}, {5, -2.8f, 0}},  // 2
    {"L_elbow", 2, {4, -1, -1}, {8, 1.7f, 0}},      // 3
    {"L_hand", 3, {-1, -1, -1}, {11.5f, 7.5f, 0}},  // 4
    {"R_shoulder", 1, {6, -1, -1}, {-5, -2.8f, 0}}, // 5
    {"R_elbow", 5, {7, -1, -1}, {-8, 1.7f, 0}},     // 6
    {"R_hand", 6, {-1, -1, -1}, {-11.5f, 7.5f, 0}}, // 7
    {"torso", 16, {1, -1, -1}, {0, -0.5f, -1.5f}},  // 8
    {"R_hip", 0, {10, -1, -1}, {-3.5f, 8.2f, 2}},   // 9
    {"R_knee", 9, {11, -1, -1}, {-4, 19.5f, 0.7f}}, // 10
    {"R_foot", 10, {-1, -1, -1}, {-4.5f, 30, -1}},  // 11
    {"L_hip", 0, {13, -1, -1}, {3.5f, 8.2f, 2}},    // 12
    {"L_knee", 12, {14, -1, -1}, {4, 19.5f, 0.7f}}, // 13
    {"L_foot", 13, {-1, -1, -1}, {4.5f, 30, -1}},   // 14
    {"head", 1, {-1, -1, -1}, {0, -4, 0}},          // 15
    {"abdomen", 0, {8, -1, -1}, {0, 2, 3}},         // 16
};

// The head is at +z.
constexpr TemplateBone quadruped[] = {
    {"", -1, {1, 16, -1}, {0, 6, 1}},          // 0
    {"", 0, {2, 5, 15}, {0, 6, 4.5f}},         // 1
    {"", 1, {3, -1, -1}, {5, 9, 6}},           // 2
    {"", 2, {4, -1, -1}, {8, 19.5f, 6}},       // 3
    {"", 3, {-1, -1, -1}, {11.5f, 30, 7.5f}},  // 4
    {"", 1, {6, -1, -1}, {-5, 9, 6}},          // 5
    {"", 5, {7, -1, -1}, {-8, 19.5f, 6}},      // 6
    {"", 6, {-1, -1, -1}, {-11.5f, 30, 7.5f}}, // 7
    {"", 0, {9, 12, -1}, {0, 6, -5}},          // 8
    {"", 8, {10, -1, -1}, {-3.5f, 9, -7}},     // 9
    {"", 9, {11, -1, -1}, {-5, 19.5f, -8}},    // 10
    {"", 10, {-1, -1, -1}, {-6.1f, 30, -7}},   // 11
    {"", 8, {13, -1, -1}, {3.5f, 9, -7}},      // 12
    {"", 12, {14, -1, -1}, {5, 19.5f, -8}},    // 13
    {"", 13, {-1, -1, -1}, {6.1f, 30, -7}},    // 14
    {"", 1, {-1, -1, -1}, {0, 5, 7}},          // 15
    {"", 0, {8, -1, -1}, {0, 4.5f, -3}},       // 16
};

void BuildTemplate(Skeleton& skeleton, std::span<const TemplateBone> bones) {
    FreeSkeletonBones(skeleton);
    for (int id = 0; id < static_cast<int>(bones.size()); id++) {
        const TemplateBone& source = bones[id];
        Bone& bone = InitBone(skeleton, source.parent, id);
        bone.pivot = source.pivot;
        for (const int child : source.children) {
            if (child != -1) {
                AddChildBone(bone, child);
            }
        }
        if (source.name[0] != 0) {
            bone.name = source.name;
        }
    }
    skeleton.root = 0;
    assert(IsSoundSkeleton(skeleton));
}

} // namespace

void BuildBipedTemplate(Skeleton& skeleton) {
    BuildTemplate(skeleton, biped);
}

void BuildQuadrupedTemplate(Skeleton& skeleton) {
    BuildTemplate(skeleton, quadruped);
}
