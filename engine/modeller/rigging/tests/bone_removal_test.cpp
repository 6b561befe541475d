#include "engine/modeller/rigging/bone_removal.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"

namespace {

// A chain of five bones, with a vertex for each that names it in all four places.
struct BoneRemoval : testing::Test {
    BoneRemoval() {
        AllocateVerticesAndFaces(object, 5, 0);
        for (int i = 0; i < 5; i++) {
            InitBone(bones, i - 1, i).children = i < 4 ? std::vector{i + 1} : std::vector<int>();
            object.vertices[i].bones.fill(static_cast<uint16_t>(i));
        }
        bones.root = 0;
    }
    std::vector<int> LastBonesOfVertices() const {
        std::vector<int> ids;
        for (const ObjectVertex& vertex : object.vertices) {
            ids.push_back(vertex.bones[3]);
        }
        return ids;
    }
    Object3D object;
    Skeleton bones;
};

} // namespace

TEST_F(BoneRemoval, ChainCollapses) {
    EditKeyPose(bones, 700, 2).translation = {1, 2, 3};
    AddChildBone(bones.bones[2], 0);
    EXPECT_EQ(CollapseBoneChain(object, bones, 1, 4), ChainCollapse::NoChain);
    RemoveChildBone(bones.bones[2], 0);

    ASSERT_EQ(CollapseBoneChain(object, bones, 1, 4), ChainCollapse::Done);
    EXPECT_EQ(LastBonesOfVertices(), (std::vector{0, 1, 1, 1, 2}));
    EXPECT_EQ(bones.bones[1].children, std::vector{2});
    EXPECT_EQ(KeyPose(bones, 700, 1).translation, (Vec3{1, 2, 3}));
}
