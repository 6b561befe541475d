#include "engine/modeller/selecting/face_groups.h"

#include <algorithm>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"

TEST(FaceGroups, SeamsPartTheSidesOfACube) {
    Object3D cube = MakeSplitCube();
    BuildFaceNeighbours(cube);
    EXPECT_EQ(LabelFaceGroupsRecursive(cube), 7);
    BuildFaceNeighboursWelded(cube);
    EXPECT_EQ(LabelFaceGroupsRecursive(cube), 2);
}

TEST(FaceGroups, SelectionsGrowAndTagsStay) {
    struct Case {
        const char* name;
        Object3D mesh;
        void (*grow)(Object3D&);
        int selected;
    };
    const auto twoRings = [](Object3D& mesh) {
        GrowSelectionOneRing(mesh);
        GrowSelectionOneRing(mesh);
    };
    Case cases[] = {
        {"group", MakeSplitCube(), [](Object3D& mesh) { SelectWholeGroups(mesh, false); }, 2},
        {"welded group", MakeSplitCube(), [](Object3D& mesh) { SelectWholeGroups(mesh, true); },
         12},
        {"sharp", MakeSplitCube(), [](Object3D& mesh) { GrowSelectionBySmoothness(mesh, true); },
         2},
        {"flat", MakeGrid(4), [](Object3D& mesh) { GrowSelectionBySmoothness(mesh, false); }, 32},
        {"strip",
         MakeMesh({{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}, {2, 0, 0}, {2, 1, 0}},
                  {{0, 1, 2}, {2, 1, 3}, {2, 3, 4}, {4, 3, 5}}),
         twoRings, 3},
    };
    for (Case& c : cases) {
        SCOPED_TRACE(c.name);
        ComputeVertexNormals(c.mesh);
        c.mesh.faces[0].mark = 1;
        c.mesh.faces[0].tag = 5;
        c.grow(c.mesh);
        EXPECT_EQ(std::ranges::count(c.mesh.faces, 1, &ObjectFace::mark), c.selected);
        EXPECT_EQ(c.mesh.faces[0].tag, 5);
    }
}

// A strip that is folded along its middle by 45 degrees.
TEST(FaceGroups, FloodsCrossModerateFoldsOnOneSideOnly) {
    for (const float rise : {0.7f, -0.7f}) {
        Object3D mesh = MakeMesh({{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}, {1.7f, 0, rise}},
                                 {{0, 2, 1}, {1, 2, 3}, {3, 2, 4}});
        ComputeVertexNormals(mesh);
        const bool bendsToFront = mesh.faces[0].normal.z * rise > 0;
        for (const int side : {1, -1}) {
            EXPECT_EQ(std::ranges::count(FindSmoothRegion(mesh, 0, side, {1, 1, 1}), 1),
                      bendsToFront == (side == 1) ? 2 : 3);
            EXPECT_EQ(FindSmoothRegion(mesh, 0, side, {1, 0, 1}), (std::vector<char>{1, 0, 0}));
        }
    }
}
