#include "engine/animation/bone_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "engine/animation/tests/bone_fixtures.h"
#include "engine/mesh/object3d.h"

using testing::ElementsAre;

namespace {

// A tree with the pivots, and an object with a vertex at each of them that names the bone.
struct Rig {
    Skeleton skeleton;
    Object3D object;
};

Rig MakeRig(const std::vector<std::vector<int>>& children, const std::vector<Vec3>& pivots) {
    Rig rig;
    rig.skeleton = MakeTree(children);
    rig.object.vertices.resize(pivots.size());
    for (size_t i = 0; i < pivots.size(); i++) {
        rig.skeleton.bones[i].pivot = pivots[i];
        SetPosition(rig.object.vertices[i], pivots[i]);
        rig.object.vertices[i].bones = {static_cast<uint16_t>(i)};
    }
    return rig;
}

// The x of the bone that moves each vertex: ids change, places don't.
std::vector<float> BonesOfVertices(const Rig& rig) {
    std::vector<float> x;
    for (const ObjectVertex& vertex : rig.object.vertices) {
        x.push_back(rig.skeleton.bones[vertex.bones[0]].pivot.x);
    }
    return x;
}

void ExpectSound(const Rig& rig) {
    const std::vector<int> order = CollectSkeletonBones(rig.skeleton, rig.skeleton.root);
    ASSERT_EQ(order.size(), rig.skeleton.bones.size());
    for (int i = 0; i < CountBones(rig.skeleton); i++) {
        EXPECT_EQ(order[i], i);
        for (const int child : rig.skeleton.bones[i].children) {
            EXPECT_EQ(rig.skeleton.bones[child].parent, i);
        }
    }
    for (const ObjectVertex& vertex : rig.object.vertices) {
        for (const uint16_t bone : vertex.bones) {
            EXPECT_LT(bone, CountBones(rig.skeleton));
        }
    }
}

Rig MakeRandomRig(int count, unsigned seed) {
    std::minstd_rand random(seed);
    std::vector<std::vector<int>> children(count);
    std::vector<Vec3> pivots(count);
    for (int i = 1; i < count; i++) {
        const int parent = random() % 4 == 0 ? random() % i : i - 1;
        children[parent].push_back(i);
        const auto step = [&] { return static_cast<float>(random() % 3); };
        pivots[i] = pivots[parent] + Vec3{step(), step(), step()}; // some coincide
    }
    Rig rig = MakeRig(children, pivots);
    for (ObjectVertex& vertex : rig.object.vertices) {
        vertex.bones[1] = static_cast<uint16_t>(random() % count);
        vertex.bones[2] = 6666; // names nothing
    }
    return rig;
}

} // namespace

TEST(BoneTree, StaysSoundInEveryEdit) {
    const std::vector<std::function<bool(Rig&)>> edits = {
        [](Rig& rig) { return ReduceBoneTree(rig.object, rig.skeleton, 52); },
        [](Rig& rig) { return ReduceBoneTree(rig.object, rig.skeleton, 0); },
        [](Rig& rig) { return ReduceBoneEndings(rig.object, rig.skeleton, true, 52); },
        [](Rig& rig) { return ReduceSelectedBoneEndings(rig.object, rig.skeleton, 5); },
        [](Rig& rig) { return DropSelectedBoneEndings(rig.object, rig.skeleton, 5); },
        [](Rig& rig) { return SplitCrowdedBones(rig.object, rig.skeleton); },
        [](Rig& rig) { return CorrectBoneTree(rig.object, rig.skeleton); },
    };
    for (size_t edit = 0; edit < edits.size(); edit++) {
        for (const int count : {1, 2, 30, 300}) {
            SCOPED_TRACE(testing::Message() << "edit " << edit << ", " << count << " bones");
            Rig rig = MakeRandomRig(count, 7 + count);
            if (count == 30) { // a damaged tree: a loop, and a bone with two parents
                rig.skeleton.bones[29].children = {3, 12};
            }
            EXPECT_TRUE(edits[edit](rig));
            ExpectSound(rig);
        }
    }
    Rig none;
    none.object.vertices.resize(1);
    none.object.vertices[0].bones = {5, 6, 0, 0}; // of the skeleton that poses the object
    for (const std::function<bool(Rig&)>& edit : edits) {
        EXPECT_TRUE(edit(none));
        EXPECT_EQ(CountBones(none.skeleton), 0);
        EXPECT_THAT(none.object.vertices[0].bones, ElementsAre(5, 6, 0, 0));
    }
}

TEST(ReduceBoneTree, TakesTheLeastImportant) {
    struct Case {
        const char* name;
        std::vector<std::vector<int>> children;
        std::vector<Vec3> pivots;
        int limit;
        std::vector<float> expected; // x of each vertex's bone
    };
    const std::vector<Case> cases = {
        {"stubs go without need, those of the last bones too",
         {{1}, {2, 3, 4}, {5}, {}, {}, {}},
         {{0}, {10}, {20}, {11, 1}, {12, -1}, {30}},
         100,
         {0, 10, 20, 10, 10, 30}},
        {"a fork of two limbs stays",
         {{1}, {2, 3}, {4}, {5}, {}, {}},
         {{0}, {10}, {20, 5}, {21, -5}, {30, 9}, {31, -9}},
         100,
         {0, 10, 20, 21, 30, 31}},
        {"the shortest bone of a straight limb",
         {{1}, {2}, {3}, {4}, {}},
         {{0}, {10}, {11}, {21}, {31}},
         -1,
         {0, 10, 10, 21, 31}},
        {"a bone at its parent's place, whose children stay",
         {{1}, {2}, {3, 4}, {}, {}},
         {{0}, {10}, {10}, {20, 5}, {21, -5}},
         -1,
         {0, 10, 10, 20, 21}},
        {"the shortest end", {{1, 2, 3}, {}, {}, {}}, {{0}, {10}, {-3}, {0, 8}}, -1, {0, 10, 0, 0}},
        {"all but the root", {{1}, {}}, {{5}, {10}}, 0, {5, 5}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Rig rig = MakeRig(c.children, c.pivots);
        EXPECT_TRUE(ReduceBoneTree(rig.object, rig.skeleton, c.limit));
        ExpectSound(rig);
        EXPECT_EQ(BonesOfVertices(rig), c.expected);
    }
}

TEST(ReduceBoneTree, StopsBelowTheLimit) {
    Rig rig = MakeRandomRig(300, 1);
    EXPECT_TRUE(ReduceBoneTree(rig.object, rig.skeleton, 52));
    EXPECT_EQ(CountBones(rig.skeleton), 51);
}

// The ends of 1 go, the nearest first; it then stays, and so do the root's children.
TEST(BoneEndings, GoToTheirParents) {
    const std::vector<std::vector<int>> children = {{1, 5}, {2, 3}, {4}, {}, {}, {}};
    const std::vector<Vec3> pivots = {{0}, {10}, {20}, {11}, {30}, {-10}};
    struct Case {
        const char* name;
        std::function<bool(Rig&)> edit;
        std::vector<float> expected;
    };
    const std::vector<Case> cases = {
        {"all",
         [](Rig& rig) { return ReduceBoneEndings(rig.object, rig.skeleton, false, 0); },
         {0, 10, 20, 10, 20, -10}},
        {"to a limit",
         [](Rig& rig) { return ReduceBoneEndings(rig.object, rig.skeleton, false, 5); },
         {0, 10, 20, 10, 30, -10}},
        {"below a bone",
         [](Rig& rig) { return ReduceSelectedBoneEndings(rig.object, rig.skeleton, 1); },
         {0, 10, 20, 11, 20, -10}},
        {"only children",
         [](Rig& rig) { return DropSelectedBoneEndings(rig.object, rig.skeleton, 0); },
         {0, 10, 20, 11, 20, -10}},
        {"only children below their parent",
         [](Rig& rig) { return DropSelectedBoneEndings(rig.object, rig.skeleton, 4); },
         {0, 10, 20, 11, 30, -10}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Rig rig = MakeRig(children, pivots);
        EXPECT_TRUE(c.edit(rig));
        ExpectSound(rig);
        EXPECT_EQ(BonesOfVertices(rig), c.expected);
    }
}

TEST(BoneEndings, LeaveTheirAnimation) {
    for (const bool keep : {false, true}) {
        Rig rig = MakeRig({{1}, {2}, {}}, {{0}, {10}, {20}});
        EditKeyPose(rig.skeleton, 3, 1).euler.x = 1;
        EditKeyPose(rig.skeleton, 3, 2).euler.x = 2;
        EXPECT_TRUE(ReduceBoneEndings(rig.object, rig.skeleton, keep, 0));
        ASSERT_EQ(CountBones(rig.skeleton), 2);
        EXPECT_EQ(KeyPose(rig.skeleton, 3, 1).euler.x, keep ? 2 : 1);
    }
}

TEST(SplitCrowdedBones, KeepsSixteenChildren) {
    struct Case {
        int children;
        size_t expected;
    };
    for (const Case& c : {Case{16, 16}, {17, 2}, {40, 10}, {128, 8}}) {
        Skeleton skeleton;
        InitBone(skeleton, -1, 0);
        skeleton.root = 0;
        for (int i = 1; i <= c.children; i++) {
            InitBone(skeleton, 0, i);
            AddChildBone(skeleton.bones[0], i);
        }
        Object3D object;
        EXPECT_TRUE(SplitCrowdedBones(object, skeleton));
        EXPECT_EQ(skeleton.bones[0].children.size(), c.expected);
        for (const Bone& bone : skeleton.bones) {
            EXPECT_LE(bone.children.size(), 16);
        }
    }
}

TEST(CorrectBoneTree, MergesAndDropsTheRoot) {
    struct Case {
        const char* name;
        std::vector<std::vector<int>> children;
        std::vector<Vec3> pivots;
        std::vector<float> expected;
        int bones;
    };
    // The object reaches from y = 0 to 10.
    const std::vector<Case> cases = {
        {"a child at its parent's place",
         {{1}, {2}, {3}, {}},
         {{0}, {5, 10}, {5, 10}, {9}},
         {0, 5, 5, 9},
         3},
        {"children at one place",
         {{1}, {2, 3}, {}, {4}, {}},
         {{0}, {5, 10}, {7}, {7}, {9}},
         {0, 5, 7, 7, 9},
         4},
        {"but not with the root", {{1}, {}}, {{0, 10}, {0, 10}}, {0, 0}, 2},
        {"nor in a small figure",
         {{1}, {2}, {}},
         {{0}, {0.01f}, {0.0105f}},
         {0, 0.01f, 0.0105f},
         3},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Rig rig = MakeRig(c.children, c.pivots);
        EXPECT_TRUE(CorrectBoneTree(rig.object, rig.skeleton));
        ExpectSound(rig);
        EXPECT_EQ(BonesOfVertices(rig), c.expected);
        EXPECT_EQ(CountBones(rig.skeleton), c.bones);
    }

    for (const float rootY : {10.1f, 10.3f}) {
        Rig rig = MakeRig({{1, 2}, {}, {3}, {}}, {{0, 10}, {1, 0}, {2, 5}, {3, 5}});
        rig.skeleton.bones[0].pivot.y = rootY;
        EXPECT_TRUE(CorrectBoneTree(rig.object, rig.skeleton));
        ExpectSound(rig);
        EXPECT_EQ(BonesOfVertices(rig), rootY < 10.2f ? (std::vector<float>{0, 1, 2, 3})
                                                      : (std::vector<float>{2, 2, 2, 3}));
    }
}
