#include "engine/mesh/subdivision.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "engine/mesh/normals.h"
#include "engine/mesh/primitives.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// The sum of the faces' areas on the map; negative where they are turned round.
float MapArea(const Object3D& object) {
    float area = 0;
    for (const ObjectFace& face : object.faces) {
        const Vec2 a = face.map[1] - face.map[0], b = face.map[2] - face.map[0];
        area += (a.x * b.y - a.y * b.x) / 2;
    }
    return area;
}

// A triangle with these lengths of its edges 0, 1 and 2, mapped by its positions.
Object3D MakeTriangle(float e0, float e1, float e2) {
    const float x = (e0 * e0 + e2 * e2 - e1 * e1) / (2 * e0);
    Object3D object = MakeMesh({{0, 0, 0}, {e0, 0, 0}, {x, std::sqrt(e2 * e2 - x * x), 0}},
                               {{0, 1, 2}});
    for (int corner = 0; corner < 3; corner++) {
        object.faces[0].map[corner] = {object.vertices[corner].x, object.vertices[corner].y};
    }
    return object;
}

} // namespace

// However the faces are divided, a box stays closed, keeps its volume or grows round.
TEST(Subdivision, BoxStaysClosed) {
    Object3D shared, split;
    CreateBoxMeshShared(shared, 2, 2, 2);
    CreateBoxMesh(split, 2, 2, 2);
    for (Object3D* object : {&shared, &split}) {
        for (int i = 0; i < 4; i++) {
            object->faces[i].tag = 1;
            object->vertices[i].tag = 1;
        }
    }
    using Operation = std::function<std::unique_ptr<Object3D>(const Object3D&)>;
    struct Case {
        const char* name;
        Operation operation;
        int faces;
        bool grows;
    };
    for (const Case& c : {
             Case{"all", Tesselate, 48, false},
             {"selected", [](const Object3D& o) { return TesselateSelected(o, 1); }, 24, false},
             {"round", [](const Object3D& o) { return TesselateRound(o, -0.2f); }, 48, true},
             {"round selected", [](const Object3D& o) { return TesselateRoundSelected(o, -0.2f); },
              24, true},
             {"patch", [](const Object3D& o) { return RtPatchObjectDefault(o, -1); }, 48, true},
             {"long", [](const Object3D& o) { return TesselateLongEdges(o, 1.9f); }, 48, false},
         }) {
        for (const Object3D* object : {&shared, &split}) {
            SCOPED_TRACE(c.name);
            const auto result = c.operation(*object);
            EXPECT_EQ(FaceCount(*result), c.faces);
            if (c.grows) {
                EXPECT_GT(EnclosedVolume(*result), 8.1);
            } else {
                EXPECT_NEAR(EnclosedVolume(*result), 8, 1e-4);
            }
            if (c.faces == 48) {
                EXPECT_TRUE(IsClosed(*result));
            }
        }
    }
}
