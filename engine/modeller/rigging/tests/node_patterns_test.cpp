#include "engine/modeller/rigging/node_patterns.h"

#include <gtest/gtest.h>

#include <numeric>

#include "engine/mesh/object3d.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/shapes/primitives.h"

TEST(NodePatterns, CoverTheObjectAndBecomeTrees) {
    struct Case {
        const char* name;
        NodePattern pattern;
        int segments;
        int nodes, links;
    };
    for (const Case& c : {
             Case{"quad", NodePattern::Quad, 0, 8, 8},
             Case{"grid", NodePattern::Grid, 0, 9, 12},
             Case{"fine grid", NodePattern::FineGrid, 0, 25, 40},
             Case{"crux", NodePattern::Crux, 0, 5, 4},
             Case{"plus", NodePattern::Plus, 0, 5, 4},
             Case{"curtains", NodePattern::Curtains, 0, 9, 8},
             Case{"vertical", NodePattern::Vertical, 3, 4, 3},
             Case{"down", NodePattern::Down, 5, 6, 5},
             Case{"linic", NodePattern::Linic, 7, 8, 7},
         }) {
        SCOPED_TRACE(c.name);
        Object3D board;
        CreateBoxMesh(board, 6, 1, 6);
        const std::unique_ptr<Skeleton> nodes = MakeNodePattern(board, c.pattern, c.segments);
        EXPECT_EQ(CountBones(*nodes), c.nodes);
        int links = 0;
        for (const Bone& bone : nodes->bones) {
            links += static_cast<int>(bone.children.size());
            EXPECT_LE(std::abs(bone.pivot.x), 3);
        }
        EXPECT_EQ(links, c.links);
        for (const ObjectVertex& vertex : board.vertices) {
            EXPECT_LT(vertex.bones[0], c.nodes);
        }
        const std::unique_ptr<Skeleton> tree = MakeTreeOfNodes(*nodes, board);
        ASSERT_NE(tree, nullptr);
        EXPECT_EQ(CollectSkeletonBones(*tree, tree->root).size(), static_cast<size_t>(c.nodes));
    }
}

TEST(NodePatterns, AChainDividesTheObjectEvenly) {
    Object3D column;
    CreateBoxMesh(column, 1, 6, 1);
    column.vertices[0].y = 0; // half the way
    const std::unique_ptr<Skeleton> nodes = MakeNodePattern(column, NodePattern::Vertical, 3);
    EXPECT_EQ(nodes->bones[0].pivot.y, 3);
    EXPECT_EQ(nodes->bones[1].pivot.y, 1);
    EXPECT_EQ(column.vertices[0].bones[0], 1);
}

// The top face and a side, which share an edge: it links once.
TEST(NodePatterns, ADrawingGivesItsOutlines) {
    Object3D drawing, object;
    CreateBoxMesh(drawing, 1, 1, 1);
    CreateBoxMesh(object, 10, 10, 10);
    const DrawnNodes drawn = MakeNodesOfDrawing(object, drawing, true);
    ASSERT_NE(drawn.nodes, nullptr);
    EXPECT_TRUE(drawn.hasSeveralParents);
    int links = 0;
    for (const Bone& bone : drawn.nodes->bones) {
        links += static_cast<int>(bone.children.size());
        EXPECT_EQ(std::abs(bone.pivot.y), 5);
    }
    EXPECT_EQ(links, 12);
    EXPECT_EQ(CountBones(*drawn.nodes), 8);
    EXPECT_EQ(CountBones(*MakeNodesOfDrawing(object, drawing, false).nodes), 8);
}
