#include "engine/animation/key_ranges.h"

#include <gtest/gtest.h>

#include "engine/animation/posed_vertices.h"
#include "engine/mesh/object3d.h"

namespace {

// Two bones, whose keys say in x which one they are.
Skeleton MakeNumberedKeys(int count) {
    Skeleton skeleton;
    for (int bone = 0; bone < 2; bone++) {
        InitBone(skeleton, bone - 1, bone);
    }
    AddChildBone(skeleton.bones[0], 1);
    skeleton.root = 0;
    for (int key = 0; key < count; key++) {
        for (int bone = 0; bone < 2; bone++) {
            EditKeyPose(skeleton, key, bone).translation.x = static_cast<float>(key);
            EditKeyPose(skeleton, key, bone).scale.x = static_cast<float>(key + 1);
        }
    }
    return skeleton;
}

std::vector<float> NumbersOf(const Skeleton& skeleton, int bone, int from, int count) {
    std::vector<float> numbers;
    for (int key = from; key < from + count; key++) {
        const BonePose& pose = KeyPose(skeleton, key, bone);
        EXPECT_EQ(pose.scale.x, pose.translation.x + 1) << "the scale stayed behind";
        numbers.push_back(pose.translation.x);
    }
    return numbers;
}

} // namespace

TEST(KeyRanges, OverlapAndEndAreSafe) {
    Skeleton skeleton = MakeNumberedKeys(8);
    CopyKeyRange(skeleton, 0, 2, 4);
    EXPECT_EQ(NumbersOf(skeleton, 0, 0, 8), (std::vector<float>{0, 1, 0, 1, 2, 3, 6, 7}));

    ReverseKeyRange(skeleton, 4, 4, 1);
    EXPECT_EQ(NumbersOf(skeleton, 1, 4, 4), (std::vector<float>{7, 6, 3, 2}));
    EXPECT_EQ(NumbersOf(skeleton, 0, 4, 4), (std::vector<float>{2, 3, 6, 7}));

    RepeatKeyRange(skeleton, 6, 2, 1021, 2, 0);
    EXPECT_EQ(NumbersOf(skeleton, 0, 1021, 3), (std::vector<float>{6, 7, 6}));
    EXPECT_EQ(skeleton.keys.size(), size_t{boneKeyCount});
}

TEST(Skinning, WeightsCountByTheirSum) {
    std::vector<Mat4> matrices(3);
    matrices[1][13] = 2;
    matrices[2][13] = 8;
    struct Case {
        const char* name;
        std::array<uint16_t, 4> bones;
        std::array<float, 4> weights;
        float y;
    };
    for (const Case& c : {Case{"half", {0, 1, 0, 0}, {0.5f, 0.5f, 0, 0}, 1},
                          Case{"too heavy", {0, 1, 0, 0}, {1, 1, 0, 0}, 1},
                          Case{"four", {0, 1, 2, 1}, {0.25f, 0.25f, 0.25f, 0.25f}, 3},
                          Case{"no weights", {2, 1, 0, 0}, {}, 8},
                          Case{"no bone", {6666, 1, 0, 0}, {1, 0, 0, 0}, 0}}) {
        SCOPED_TRACE(c.name);
        ObjectVertex vertex;
        vertex.bones = c.bones;
        vertex.weights = c.weights;
        EXPECT_FLOAT_EQ(Transformed({}, BlendedBoneMatrix(vertex, matrices)).y, c.y);
    }
}

TEST(KeyRanges, AnimationsEndBeforeTheFigureStandsStill) {
    struct Case {
        const char* name;
        int posedFrom, posedTo, standsFrom; // -1: at rest
        int count, lastShown;
    };
    for (const Case& c :
         {Case{"never moves", 0, 0, -1, 0, 0}, Case{"rests afterwards", 1, 41, -1, 41, 40},
          Case{"walks and stands in a pose", 0, 12, 12, 12, 12},
          Case{"always stands in a pose", 0, 0, 0, 0, 0}}) {
        SCOPED_TRACE(c.name);
        Skeleton tree;
        InitBone(tree, -1, 0);
        tree.root = 0;
        for (int key = 0; key < boneKeyCount; key++) {
            const bool moves = key >= c.posedFrom && key < c.posedTo;
            const bool stands = c.standsFrom >= 0 && key >= c.standsFrom;
            EditKeyPose(tree, key, 0).euler.y = moves ? 10.0f + key : stands ? 5.0f : 0.0f;
        }
        EXPECT_EQ(CountMovingKeys(tree), c.count);
        EXPECT_EQ(LastShownKey(tree), c.lastShown);
    }
}
