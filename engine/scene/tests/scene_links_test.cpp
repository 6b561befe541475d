#include "engine/scene/scene_links.h"

#include <gtest/gtest.h>

TEST(SceneLinks, AddingAndRemoving) {
    SceneLinks scene;
    EXPECT_EQ(AddAddedObjectLink(scene, 4, 5, {5, 0, 0}), 0);
    EXPECT_EQ(AddAddedObjectLink(scene, 4, 6, {6, 0, 0}), 1);
    EXPECT_EQ(AddAddedObjectLink(scene, 2, 6, {}), 0);
    EXPECT_EQ(AddAddedObjectLink(scene, 4, 7, {7, 0, 0}), 2);
    EXPECT_EQ(AddAddedObjectLink(scene, 4, 7, {1, 2, 3}), 0);
    EXPECT_EQ(RemoveAddedObjectLink(scene, 4, 5), LinkRemoval::Child);
    ASSERT_EQ(scene.addedLinks.size(), 3u);
    EXPECT_EQ(scene.addedLinks[0].child, 7);
    EXPECT_EQ(scene.addedLinks[0].offset.x, 7);
    EXPECT_EQ(scene.addedLinks[1].child, 6);
    EXPECT_EQ(scene.addedLinks[2].parent, 2);
    EXPECT_EQ(RemoveAddedObjectLink(scene, 2, 6), LinkRemoval::Parent);
    EXPECT_EQ(RemoveAddedObjectLink(scene, 4, allChildren), LinkRemoval::Parent);
    EXPECT_EQ(RemoveAddedObjectLink(scene, 4, allChildren), LinkRemoval::Nothing);
    EXPECT_TRUE(scene.addedLinks.empty());
}

TEST(SceneLinks, StoredProjectsHaveNoMoreRoom) {
    SceneLinks scene;
    for (int child = 0; child < maximumLinkChildren; child++) {
        EXPECT_EQ(AddAddedObjectLink(scene, 1000, child, {}), child);
    }
    EXPECT_EQ(AddAddedObjectLink(scene, 1000, 99, {}), -1);
    for (int parent = 1; parent < maximumLinkParents; parent++) {
        EXPECT_EQ(AddWorldObjectLink(scene, parent, 0, {}, 1), 0);
    }
    EXPECT_EQ(AddWorldObjectLink(scene, maximumLinkParents, 0, {}, 1), -1);
    EXPECT_EQ(AddWorldObjectLink(scene, 1, 2, {}, 1), 1);
}

TEST(SceneLinks, BallsKeepTheirParentsSign) {
    SceneLinks scene;
    AddWorldObjectLink(scene, 1, 2, {}, -1);
    AddWorldObjectLink(scene, 1, 3, {}, 1);
    AddWorldObjectLink(scene, 3, 4, {}, 1);
    EXPECT_EQ(scene.worldLinks[1].sign, -1);
    EXPECT_EQ(AddWorldObjectLink(scene, 1, 2, {}, 1), 1);
    EXPECT_EQ(RemoveWorldObjectLink(scene, 1, 3), LinkRemoval::Child);
    EXPECT_EQ(RemoveWorldObjectLink(scene, 3, 4), LinkRemoval::Parent);
    EXPECT_EQ(scene.worldLinks.size(), 1u);
}
