#include "engine/animation/key_edits.h"

#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/animation/key_adaptation.h"
#include "engine/animation/tests/bone_fixtures.h"

namespace {

// Key k of the root is at x = k, also in its scale.
Skeleton MakeCountingTree(int keys = boneKeyCount) {
    Skeleton tree = MakeTree({{1}, {}});
    for (int key = 0; key < keys; key++) {
        BonePose& pose = EditKeyPose(tree, key, 0);
        pose.translation.x = pose.scale.x = static_cast<float>(key);
    }
    return tree;
}

std::vector<float> Places(const Skeleton& tree, KeySpan range) {
    std::vector<float> places;
    for (int key = range.start; key < range.end; key++) {
        EXPECT_EQ(KeyPose(tree, key, 0).scale.x, KeyPose(tree, key, 0).translation.x);
        places.push_back(KeyPose(tree, key, 0).translation.x);
    }
    return places;
}

} // namespace

TEST(KeyEdits, EditsMoveWholeKeysAndStopAtTheLastOne) {
    struct Case {
        const char* name;
        void (*edit)(Skeleton&);
        KeySpan seen;
        std::vector<float> places;
    };
    for (const Case& c : {
             Case{"overlapping copy upwards",
                  [](Skeleton& t) { CopyKeyRange(t, 0, 1, 3); },
                  {0, 5},
                  {0, 0, 1, 2, 4}},
             Case{"copy over the end",
                  [](Skeleton& t) { CopyKeyRange(t, 0, 1022, 9); },
                  {1021, 1024},
                  {1021, 0, 1}},
             Case{"remove",
                  [](Skeleton& t) {
                      RemoveKeys(t, {1, 3});
                  },
                  {0, 3},
                  {0, 3, 4}},
             Case{"the last key repeats",
                  [](Skeleton& t) {
                      RemoveKeys(t, {1, 3});
                  },
                  {1020, 1024},
                  {1022, 1023, 1023, 1023}},
             Case{"remove the last",
                  [](Skeleton& t) {
                      RemoveKeys(t, {1023, 1024});
                  },
                  {1022, 1024},
                  {1022, 1023}},
             Case{"insert", [](Skeleton& t) { InsertKey(t, 2); }, {1, 5}, {1, 2, 2, 3}},
             Case{
                 "reverse", [](Skeleton& t) { ReverseKeyRange(t, 1, 3); }, {0, 5}, {0, 3, 2, 1, 4}},
             Case{"stretch",
                  [](Skeleton& t) {
                      CopyKeysStretched(t, {0, 3}, 1, 2);
                  },
                  {0, 7},
                  {0, 0, 0.5f, 1, 1.5f, 2, 6}},
         }) {
        SCOPED_TRACE(c.name);
        Skeleton tree = MakeCountingTree();
        c.edit(tree);
        EXPECT_EQ(Places(tree, c.seen), c.places);
    }
}

TEST(KeyEdits, ImportedAnimationsFollowTheirKeys) {
    const AnimationTake walk = {"walk", 1, 5, 2}, run = {"run", 6, 3, 1};
    struct Case {
        const char* name;
        void (*edit)(Skeleton& tree);
        std::vector<AnimationTake> takes;
    };
    for (const Case& c : {
             Case{"insert inside",
                  [](Skeleton& t) { InsertKey(t, 3); },
                  {{"walk", 1, 6, 2.5f}, {"run", 7, 3, 1}}},
             Case{"insert at the end", [](Skeleton& t) { InsertKey(t, 9); }, {walk, run}},
             Case{"insert with a full end",
                  [](Skeleton& t) {
                      t.takes = {{"last", boneKeyCount - 5, 5, 4}};
                      InsertKey(t, boneKeyCount - 3);
                  },
                  {{"last", boneKeyCount - 5, 5, 4}}},
             Case{"remove across both",
                  [](Skeleton& t) {
                      RemoveKeys(t, {4, 7});
                  },
                  {{"walk", 1, 3, 1}, {"run", 4, 2, 0.5f}}},
             Case{"remove one",
                  [](Skeleton& t) {
                      RemoveKeys(t, {0, 6});
                  },
                  {{"run", 0, 3, 1}}},
             Case{"other poses",
                  [](Skeleton& t) {
                      ForgetTakes(t, {8, 9});
                  },
                  {walk}},
             Case{"stretch in place",
                  [](Skeleton& t) {
                      CopyKeysStretched(t, {1, 6}, 1, 2);
                  },
                  {{"walk", 1, 9, 4}}},
             Case{"stretch behind",
                  [](Skeleton& t) {
                      CopyKeysStretched(t, {0, 6}, 20, 3);
                  },
                  {walk, run, {"walk", 23, 13, 6}}},
             Case{"mirror over one",
                  [](Skeleton& t) {
                      CopyKeysMirrored(t, {1, 6}, 7, 0);
                  },
                  {walk, {"walk", 7, 5, 2}}},
             Case{"move a part over one", [](Skeleton& t) { CopyKeyRange(t, 2, 6, 3); }, {walk}},
             Case{"repeat",
                  [](Skeleton& t) { RepeatKeyRange(t, 6, 3, 9, 2); },
                  {walk, run, {"run", 9, 3, 1}, {"run", 12, 3, 1}}},
             Case{"turn round",
                  [](Skeleton& t) { ReverseKeyRange(t, 0, 10); },
                  {{"run", 1, 3, 1}, {"walk", 4, 5, 2}}},
             Case{"one bone", [](Skeleton& t) { CopyKeyRange(t, 2, 6, 3, 0); }, {walk, run}},
             Case{"another tree's poses",
                  [](Skeleton& t) {
                      Skeleton other;
                      other.takes = {{"wave", 0, 3, 1}, {"bow", 3, 5, 2}};
                      CopyTakes(t, other, 6);
                  },
                  {walk, {"bow", 6, 2, 0.5f}}},
         }) {
        SCOPED_TRACE(c.name);
        Skeleton tree = MakeCountingTree();
        tree.takes = {walk, run};
        c.edit(tree);
        EXPECT_EQ(tree.takes, c.takes);
    }
}

// The left hand rises sideways in the keys; in the mirror the right one does.
TEST(KeyEdits, AMirroredMotionChangesTheSide) {
    Skeleton tree = MakeTree({{1, 3}, {2}, {}, {4}, {}});
    tree.bones[1].pivot = {1, 0, 0};
    tree.bones[2].pivot = {3, 0, 0};
    tree.bones[3].pivot = {-1, 0, 0};
    tree.bones[4].pivot = {-3, 0, 0};
    EditKeyPose(tree, 0, 1).euler.z = 30;
    QuatFromEulerDegrees(EditKeyPose(tree, 0, 1).orientation, 10, 20, 0);
    const auto hand = [&](int key, int bone) {
        ReadBonesKey(tree, key);
        tree.boneMatrices.resize(tree.bones.size());
        ComputeRestPose(tree);
        return Transformed(tree.bones[bone].pivot, tree.boneMatrices[bone]);
    };
    CopyKeysMirrored(tree, {0, 1}, 5, 0);
    const Vec3 left = hand(0, 2), right = hand(5, 4);
    EXPECT_GT(Vec3Length(left - tree.bones[2].pivot), 0.5f);
    EXPECT_NEAR(right.x, -left.x, 1e-4f);
    EXPECT_NEAR(right.y, left.y, 1e-4f);
    EXPECT_NEAR(right.z, left.z, 1e-4f);
    EXPECT_LT(Vec3Length(hand(5, 2) - tree.bones[2].pivot), 1e-4f);
}

TEST(KeyAdaptation, KeysFollowAPoseMadeByHand) {
    Skeleton tree = MakeTree({{1}, {}});
    for (int key = 0; key < 4; key++) {
        EditKeyPose(tree, key, 1).euler.z = static_cast<float>(10 * key);
    }
    ReadBonesKey(tree, 1);
    tree.bones[1].euler.z += 5;
    AdaptNodeTurns(tree, 1, 1);
    const auto angle = [&](int key) {
        Mat4 turn;
        Mat4RotateQuat(turn, KeyPose(tree, key, 1).orientation);
        Vec3 degrees;
        Mat4ToEulerDegrees(turn, degrees.x, degrees.y, degrees.z);
        return degrees.z + KeyPose(tree, key, 1).euler.z;
    };
    EXPECT_EQ(angle(0), 0);
    EXPECT_NEAR(angle(1), 15, 1e-3f);
    EXPECT_NEAR(angle(3), 35, 1e-3f);
}

// A second press finds nothing to do.
TEST(KeyAdaptation, TheLowestJointComesToTheGroundOnce) {
    Skeleton tree = MakeTree({{1}, {}});
    tree.boneMatrices.resize(2);
    tree.bones[1].pivot.y = 4;
    EditKeyPose(tree, 3, 0).translation.y = -2;
    for (int press = 0; press < 2; press++) {
        ApplyGround(tree, 0, 0);
        EXPECT_NEAR(KeyPose(tree, 3, 0).translation.y, 0, 1e-5f);
        EXPECT_NEAR(KeyPose(tree, 0, 0).translation.y, 0, 1e-5f);
    }
}
