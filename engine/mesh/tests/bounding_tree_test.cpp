#include "engine/mesh/bounding_tree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/primitives.h"

namespace {

// Turns and moves the vertices.
void Place(Object3D& object, const Vec3& degrees, const Vec3& offset) {
    Mat4 matrix;
    Mat4RotateEulerDegreesVec(matrix, degrees);
    Mat4TranslateVec(matrix, offset);
    for (ObjectVertex& vertex : object.vertices) {
        Vec3 placed;
        SetPosition(vertex, TransformPointByMatrix(placed, Position(vertex), matrix));
    }
}

std::array<float, 3> SortedHalfSizes(const BoundingTreeNode& box) {
    std::array<float, 3> sizes = box.maxExtent;
    std::sort(sizes.begin(), sizes.end());
    return sizes;
}

bool Contains(const BoundingTreeNode& box, const Vec3& point) {
    for (int axis = 0; axis < 3; axis++) {
        const float along = Vec3Dot(point - box.centre, box.axes[axis]);
        if (along < box.minExtent[axis] - 1e-3f || along > box.maxExtent[axis] + 1e-3f) {
            return false;
        }
    }
    return true;
}

// A row of unit squares along x, two faces each.
Object3D MakeBar(int squares) {
    std::vector<Vec3> positions;
    std::vector<std::array<int, 3>> faces;
    for (int i = 0; i <= squares; i++) {
        positions.push_back({static_cast<float>(i), 0, 0});
        positions.push_back({static_cast<float>(i), 0, 1});
        if (i > 0) {
            const int a = 2 * i;
            faces.push_back({a - 2, a, a - 1});
            faces.push_back({a, a + 1, a - 1});
        }
    }
    return MakeMesh(positions, faces);
}

} // namespace

TEST(BoundingTree, BoxFollowsTheShape) {
    struct Case {
        Vec3 size, degrees, offset;
    };
    for (const Case& c : {
             Case{{2, 2, 2}, {0, 0, 0}, {0.1f, 0.3f, -7.7f}}, // a cube's box must not turn
             Case{{1, 2, 4}, {30, 0, 0}, {5, 0, 0}}, Case{{4, 1, 2}, {20, 40, -70}, {100, -50, 3}},
             Case{{0.003f, 0.001f, 0.002f}, {45, 45, 0}, {0, 0, 0}},
             Case{{3000, 2000, 0}, {30, 0, 0}, {0, 0, 0}}, // a plate: one half size is 0
         }) {
        Object3D object;
        CreateBoxMeshShared(object, c.size.x, c.size.y, c.size.z);
        Place(object, c.degrees, c.offset);
        const auto box = ComputeTaggedFacesBox(object, 0);
        std::array<float, 3> expected = {c.size.x / 2, c.size.y / 2, c.size.z / 2};
        std::sort(expected.begin(), expected.end());
        const std::array<float, 3> found = SortedHalfSizes(*box);
        for (int i = 0; i < 3; i++) {
            EXPECT_NEAR(found[i], expected[i], 1e-4f * expected[2]) << c.size.x << " " << i;
        }
        ExpectNear(box->centre, c.offset, 1e-3f);
    }
}

TEST(BoundingTree, OnlyChosenFacesCount) {
    Object3D bar = MakeBar(10);
    bar.faces[4].tag = bar.faces[5].tag = 3;
    const auto box = BuildBoundingTree(bar, 3, 0);
    ExpectNear(box->centre, {2.5f, 0, 0.5f});

    const auto none = BuildBoundingTree(bar, 99, 2);
    EXPECT_EQ(none->centre, Vec3());
    EXPECT_EQ(none->axes[1], (Vec3{0, 1, 0}));
    EXPECT_TRUE(none->isLeaf);
}

// The plane goes through the corners in the middle of square 20 of 41, at x = 20.5.
TEST(BoundingTree, DividesAcrossTheLongestAxis) {
    struct Case {
        int squares;
        int leaves;
        float halfLength; // of each half
    };
    for (const Case& c : {
             Case{41, 2, 10.5f}, Case{7, 1, 0}, // only 6 faces in front
         }) {
        Object3D bar = MakeBar(c.squares);
        const auto root = BuildBoundingTree(bar, 0, 1);
        EXPECT_EQ(root->leafCount, c.leaves) << c.squares;
        ASSERT_EQ(root->isLeaf, c.leaves == 1);
        if (!root->isLeaf) {
            for (const BoundingTreeNode* half : {root->front.get(), root->back.get()}) {
                EXPECT_NEAR(half->maxExtent[LongestAxis(*half)], c.halfLength, 0.05f);
            }
            EXPECT_NE(root->front->leafNumber, root->back->leafNumber);
        }
    }
}

TEST(BoundingTree, LeavesHoldAllFaces) {
    Object3D torus;
    CreateTorusMesh(torus, 3, 1, 24);
    for (ObjectFace& face : torus.faces) {
        face.tag = 0;
    }
    const auto root = BuildBoundingTree(torus, 0, 4);
    EXPECT_EQ(root->leafCount, 16);
    std::vector<const BoundingTreeNode*> leaves;
    const std::function<void(const BoundingTreeNode*)> collect = [&](const BoundingTreeNode* node) {
        if (node != nullptr) {
            if (node->isLeaf) {
                leaves.push_back(node);
            }
            collect(node->front.get());
            collect(node->back.get());
        }
    };
    collect(root.get());
    ASSERT_EQ(leaves.size(), 16u);
    for (const ObjectFace& face : torus.faces) {
        const auto corners = FaceCorners(torus, face);
        EXPECT_TRUE(std::any_of(leaves.begin(), leaves.end(), [&](const BoundingTreeNode* leaf) {
            return Contains(*leaf, corners[0]) && Contains(*leaf, corners[1]) &&
                   Contains(*leaf, corners[2]);
        }));
    }
}
