#include "engine/scene/link_points.h"

#include <gtest/gtest.h>

#include "engine/scene/object_tables.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/shapes/primitives.h"

// A part has its text from an object that is gone, and other numbers for its vertices.
TEST(LinkPoints, PartsHangWhereTheWholeDid) {
    SceneRecord scene;
    auto whole = std::make_unique<Object3D>();
    CreateBoxMesh(*whole, 1, 1, 1);
    whole->objectText = "[1] DSPRING (2.5) ( 23)\nSSPRING (3.5) ( 23) DLINK\nDRAWLAST";
    const Vec3 place = Position(whole->vertices[23]);
    for (ObjectFace& face : whole->faces) {
        face.tag = std::max({face.n0, face.n1, face.n2}) == 23 ? 1 : 0;
    }
    std::unique_ptr<Object3D> part = ExtractTaggedFaces(*whole, 1);
    AddAddedObject(scene, std::move(whole));
    const LinkPoints points = NoteLinkPoints(scene);
    AddAddedObject(scene, std::move(part));
    DeleteAddedObject(scene, 0);
    KeepLinkPoints(scene, points);

    const Object3D& left = *scene.addedObjects[0];
    int vertex = -1, ofSecond = -1;
    ASSERT_EQ(std::sscanf(left.objectText.c_str(),
                          "[%*d] DSPRING (2.5) ( %d)\nSSPRING (3.5) ( %d) DLINK\nDRAWLAST", &vertex,
                          &ofSecond),
              2);
    EXPECT_EQ(Position(left.vertices.at(vertex)), place);
    EXPECT_EQ(ofSecond, vertex);
}
