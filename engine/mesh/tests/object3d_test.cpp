#include "engine/mesh/object3d.h"

#include <gtest/gtest.h>

namespace {

// Two triangles with textures 3 and 4 that share an edge, and a vertex that no face uses.
Object3D MakeTwoTriangles() {
    Object3D object;
    AllocateVerticesAndFaces(object, 5, 2);
    for (int i = 0; i < 5; i++) {
        object.vertices[i].x = static_cast<float>(i);
    }
    SetFaceIndices(object.faces[0], 0, 2, 3);
    SetFaceIndices(object.faces[1], 3, 2, 4);
    object.faces[0].nt = 3;
    object.faces[1].nt = 4;
    object.faces[1].tag = 9;
    object.keys.push_back({"smile", std::vector<KeyVertex>(5)});
    object.keys[0].vertices[4].position.x = 40;
    return object;
}

} // namespace

TEST(Object3D, WholeCopiesWorkingCopiesAndParts) {
    Object3D object = MakeTwoTriangles();
    object.objectText = "NOCOLLIDE";
    object.lightSlots[0] = 5;
    object.secondLightSlots[3] = 7;
    object.placedByMatrix = object.skipAnimation = object.precalculated = true;
    object.booleanSource = std::make_unique<Object3D>(MakeTwoTriangles());
    object.lod = std::make_unique<Object3D>(MakeTwoTriangles());

    const auto whole = CopyWholeObject(object);
    EXPECT_TRUE(*whole == object);
    EXPECT_EQ(whole->keys[0].vertices[4].position.x, 40);
    EXPECT_EQ(FaceCount(*whole->booleanSource), 2);
    EXPECT_EQ(FaceCount(*whole->lod), 2);
    EXPECT_NE(whole->changed.Stamp(), object.changed.Stamp());

    for (const auto& copy : {DuplicateObject3D(object), ExtractTaggedFaces(object, 9)}) {
        EXPECT_EQ(copy->keys[0].vertices.back().position.x, 40);
        EXPECT_EQ(copy->objectText, "NOCOLLIDE");
        EXPECT_EQ(copy->lightSlots[0], 5);
        EXPECT_EQ(copy->secondLightSlots[3], -1);
        EXPECT_EQ(copy->booleanSource, nullptr) << "it would cut in the copy's place";
    }
}

TEST(Object3D, ExtractionKeepsOrderAndKeys) {
    Object3D object = MakeTwoTriangles();
    EXPECT_EQ(ExtractTaggedFaces(object, 5), nullptr);
    const auto tagged = ExtractTaggedFaces(object, 9);
    ASSERT_EQ(VertexCount(*tagged), 3);
    EXPECT_EQ(tagged->vertices[0].x, 2);
    EXPECT_EQ(tagged->faces[0].n0, 1);
    EXPECT_EQ(tagged->keys[0].vertices[2].position.x, 40);
    EXPECT_EQ(ExtractFacesByTexture(object, 3)->faces[0].nt, 3);
    EXPECT_EQ(ExtractFacesByTexture(object, -4)->faces[0].nt, 4);

    object.edgeList = {{3, 4}};
    CompactObjectVertices(object);
    EXPECT_TRUE(object.edgeList.empty());
    EXPECT_EQ(VertexCount(object), 4);
    EXPECT_EQ(object.keys[0].vertices.size(), 4u);
    EXPECT_EQ(object.faces[0].n0, 0);
    EXPECT_EQ(object.faces[1].n2, 3);
}

TEST(Object3D, FlippingTwiceGivesTheSameFaces) {
    Object3D object = MakeTwoTriangles();
    object.faces[0].map[1] = {1, 0};
    object.faces[0].neighbour = {-1, 1, -1};
    const auto flipped = DuplicateObjectFlipped(object);
    EXPECT_EQ(flipped->faces[0].n1, 3);
    EXPECT_EQ(flipped->faces[0].map[2], (Vec2{1, 0}));
    EXPECT_EQ(flipped->faces[0].neighbour[1], 1);
    EXPECT_EQ(DuplicateObjectFlipped(*flipped)->faces[0].n1, 2);
}
