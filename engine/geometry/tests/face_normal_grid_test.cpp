#include "engine/geometry/face_normal_grid.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"

// Of a box in the same place all faces are covered, of one elsewhere or inside out none.
TEST(FaceNormalGrid, UncoveredFacesOfOverlappingBoxes) {
    struct Case {
        const char* name;
        float moved;
        bool isInsideOut;
        int uncovered;
    };
    for (const Case& c : {Case{"same place", 0, false, 0}, Case{"aside", 40, false, 12},
                          Case{"inside out", 0, true, 12}}) {
        SCOPED_TRACE(c.name);
        Object3D cover, box;
        CreateBoxMesh(cover, 10, 10, 10);
        CreateBoxMesh(box, 10, 10, 10);
        box.x = c.moved;
        if (c.isInsideOut) {
            InvertFaceOrientationAndNormals(box);
        }
        TransformObjectVertices(cover);
        TransformObjectVertices(box);
        TagUncoveredFaces(box, cover);
        EXPECT_EQ(std::ranges::count(box.faces, 1, &ObjectFace::tag), c.uncovered);
    }
}
