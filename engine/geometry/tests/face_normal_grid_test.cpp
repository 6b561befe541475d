#include "engine/geometry/face_normal_grid.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"

// Of two sheets in the same place one covers the other; not if it lies elsewhere or looks the other
// way.
TEST(FaceNormalGrid, FacesOfOverlappingSheets) {
    struct Case {
        const char* name;
        float moved;
        bool isInsideOut;
        int uncovered;
        float side = 10;
    };
    for (const Case& c :
         {Case{"same place", 0, false, 0}, Case{"aside", 40, false, 32},
          Case{"half aside", 5, false, 16}, Case{"inside out", 0, true, 32},
          Case{"a little aside", 0.25f, false, 32}, Case{"small", 0.0001f, false, 32, 0.004f}}) {
        SCOPED_TRACE(c.name);
        Object3D cover, sheet;
        CreateGridMesh(cover, c.side, c.side, 4);
        CreateGridMesh(sheet, c.side, c.side, 4);
        for (Object3D* mesh : {&cover, &sheet}) {
            ComputeVertexNormals(*mesh);
        }
        sheet.x = c.moved;
        if (c.isInsideOut) {
            InvertFaceOrientationAndNormals(sheet);
        }
        TransformObjectVertices(cover);
        TransformObjectVertices(sheet);
        TagUncoveredFaces(sheet, cover);
        EXPECT_EQ(std::ranges::count(sheet.faces, 1, &ObjectFace::tag), c.uncovered);
    }
}
