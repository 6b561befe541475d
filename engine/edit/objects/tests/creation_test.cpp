#include "engine/edit/objects/creation.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/bank_objects.h"
#include "engine/edit/objects/deletion.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/membership.h"
#include "engine/edit/objects/object_selection.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/texture_use.h"
#include "engine/shapes/primitives.h"

using Objects = EditTest;

namespace {

// Above 0 if the object is seen from outside: all but rooms are drawn turned round.
double ShownVolume(const Object3D& mesh) {
    return mesh.status == roomStatus ? EnclosedVolume(mesh) : -EnclosedVolume(mesh);
}

} // namespace

TEST_F(Objects, BevelledShapesAreSeenFromOutside) {
    using enum Primitive;
    ASSERT_TRUE(IsDone(CreatePrimitive(edit, PrimitiveOfMenu(edit, Sphere))));
    ASSERT_TRUE(IsDone(StoreIntoBank(edit, 0)));
    ASSERT_TRUE(IsDone(StoreReplicate(edit)));
    bench.generateParameters.style = 1;
    for (const Primitive kind : {Cube, Sphere, Arc, Cone, Torus, Bank1, Replicate}) {
        for (const bool fromMenu : {true, false}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << " " << fromMenu);
            PrimitiveOptions options = PrimitiveOfMenu(edit, kind);
            options.fromMenu = fromMenu;
            ASSERT_TRUE(IsDone(CreatePrimitive(edit, options)));
            EXPECT_GT(ShownVolume(Mesh(*CurrentObject(scene))), 1);
        }
    }
    ASSERT_TRUE(IsDone(CreateFromBank(edit, 0)));
    EXPECT_GT(ShownVolume(Mesh(*CurrentObject(scene))), 1);
}

TEST_F(Objects, BanksTellWhatTheyDontHold) {
    MakeCurrent(scene, Sample::figure);
    EXPECT_EQ(StoreIntoBank(edit, 0).tip, "GET FOR BANK 1. Stored without bones.");
    EXPECT_EQ(StoreReplicate(edit).tip, "Stored without bones.");
    MakeCurrent(scene, Sample::crate);
    EXPECT_EQ(StoreIntoBank(edit, 1).tip, "GET FOR BANK 2");
    Mesh(Sample::crate).status = 4;
    EXPECT_EQ(StoreIntoBank(edit, 1).tip, "GET FOR BANK 2. Stored without its glass.");
    EXPECT_EQ(StoreReplicate(edit).tip, ""); // it is placed as glass
    EXPECT_EQ(StoreReplicateIntoBank(edit, 2).tip, "GET FOR BANK 3. Stored without its glass.");
}

TEST_F(Objects, CloudFromBankSurvivesBevelling) {
    MakeCurrent(scene, Sample::cloud);
    ASSERT_TRUE(IsDone(StoreIntoBank(edit, 0)));
    bench.generateParameters.style = 1;
    ASSERT_TRUE(IsDone(CreateFromBank(edit, 0)));
    EXPECT_EQ(VertexCount(Mesh(*CurrentObject(scene))), VertexCount(Mesh(Sample::cloud)));
}

TEST_F(Objects, EveryPrimitiveHasFacesInBothStyles) {
    for (const int style : {0, 1}) {
        bench.generateParameters.style = style;
        for (int kind = 0; kind <= static_cast<int>(Primitive::NegativeBall); kind++) {
            SCOPED_TRACE(kind);
            ASSERT_TRUE(IsDone(CreatePrimitive(edit, PrimitiveOfMenu(edit, Primitive(kind)))));
            EXPECT_GT(FaceCount(Mesh(*CurrentObject(scene))), 0);
        }
    }
}

TEST_F(Objects, ShapesWithTooManyFacesAreRefusedWithTheNumber) {
    const int count = WorldObjectCount(scene);
    const Outcome outcome =
        CreatePrimitive(edit, {.kind = Primitive::Sphere, .numbers = {4, 100000}});
    EXPECT_EQ(outcome.kind, OutcomeKind::Refused);
    EXPECT_THAT(outcome.message, testing::HasSubstr("2097152"));
    EXPECT_EQ(WorldObjectCount(scene), count);
}

TEST_F(Objects, CubeStandsOnTheGroundOfTheRoom) {
    MakeCurrent(scene, Sample::room);
    bench.generateParameters.placement = Placement::Ground;
    bench.generateParameters.dimY = 5;
    ASSERT_TRUE(IsDone(CreatePrimitive(edit, PrimitiveOfMenu(edit, Primitive::Cube))));
    const Object3D& cube = Mesh(*CurrentObject(scene));
    EXPECT_EQ(PlaceOf(cube).position, (Vec3{0, 6, 0}));
    EXPECT_FLOAT_EQ(ObjectExtentAlongAxis(cube, 1), 5);
    EXPECT_EQ(SecondObject(scene), Sample::room);
}

TEST_F(Objects, DeletingKeepsTexturesThatTheOtherTableUses) {
    Mesh(Sample::follower).faces[0].nt = 1;
    ASSERT_TRUE(IsDone(DeleteSelection(edit, {.withTextures = true})));
    EXPECT_TRUE(scene.textureSlots[1].used);
    MakeCurrent(scene, Sample::follower);
    ASSERT_TRUE(IsDone(DeleteSelection(edit, {.withTextures = true})));
    EXPECT_FALSE(scene.textureSlots[1].used);
    EXPECT_TRUE(scene.textureSlots[0].used);

    // A stored object will be placed again.
    scene.textureSlots[1].used = true;
    auto stored = std::make_unique<Object3D>();
    stored->faces.resize(1);
    stored->faces[0].nt = 1;
    bench.banks->bankObjects[2] = std::move(stored);
    Mesh(Sample::crate).faces[0].nt = 1;
    MakeCurrent(scene, Sample::crate);
    ASSERT_TRUE(IsDone(DeleteSelection(edit, {.withTextures = true})));
    EXPECT_TRUE(scene.textureSlots[1].used);
}

// The next object would have none, and its project no finished light.
TEST_F(Objects, DeletingTheLastObjectKeepsTheTextureOfNewOnes) {
    EmptyScene(scene, {.textures = false});
    *bench.banks = {};
    ASSERT_TRUE(IsDone(CreatePrimitive(edit, PrimitiveOfMenu(edit, Primitive::Cube))));
    ASSERT_TRUE(IsDone(DeleteSelection(edit, {.withTextures = true})));
    EXPECT_TRUE(scene.textureSlots[textureOfNewObjects].used);
}

TEST_F(Objects, DetachingLosesNoCloud) {
    MakeCurrent(scene, Sample::cloud);
    EXPECT_FALSE(IsDone(DetachAllClose(edit)));
    EXPECT_EQ(Mesh(Sample::cloud).name, "CLOUD");
}

TEST_F(Objects, CopiesKeepBonesAndKeys) {
    MakeCurrent(scene, Sample::figure);
    ASSERT_TRUE(IsDone(DuplicateSelection(edit)));
    EXPECT_EQ(CountBones(*scene.worldSkeletons.back()), 3);

    MakeCurrent(scene, Sample::morph);
    scene.vertexSelectMode = true;
    const size_t before = Mesh(Sample::morph).vertices.size();
    ASSERT_TRUE(IsDone(DuplicateSelection(edit)));
    EXPECT_EQ(Mesh(Sample::morph).keys[1].vertices.size(), before + 4);
}

TEST_F(Objects, MorphExpandsAndCompilesAgain) {
    MakeCurrent(scene, Sample::morph);
    ASSERT_TRUE(IsDone(ExpandMorph(edit)));
    EXPECT_GT(ShownVolume(Mesh(*CurrentObject(scene))), 0);
    ASSERT_TRUE(IsDone(SelectObjects(edit, {Criterion::WorldByName, "MORPH"})));
    scene.selectedObjectIndex[0] = WorldObjectCount(scene) - 1;
    ASSERT_TRUE(IsDone(CompileToMorphObject(edit)));
    const Object3D& morph = Mesh(*CurrentObject(scene));
    ASSERT_EQ(KeyCount(morph), 2);
    EXPECT_EQ(FindShownKey(morph), 0);
    EXPECT_EQ(morph.keys[1].vertices[0].position.y, 2 * morph.keys[0].vertices[0].position.y);
    EXPECT_GT(ShownVolume(morph), 0);
    for (const VertexKey& key : morph.keys) {
        EXPECT_GT(Vec3Dot(key.vertices[0].normal, key.vertices[0].position), 0);
    }
    ASSERT_TRUE(IsDone(ExpandMorph(edit)));
    EXPECT_GT(ShownVolume(Mesh(*CurrentObject(scene))), 0);
}

// Two boxes, half a thousandth apart, and a third one that only touches the first at a corner.
TEST_F(Objects, DetachedPartsAreThoseThatLieApart) {
    for (const bool added : {false, true}) {
        auto boxes = std::make_unique<Object3D>();
        for (const Vec3& place : {Vec3{0, 0, 0}, {2.0005f, 0, 0}, {-2, -2, -2}}) {
            Object3D box;
            CreateBoxMesh(box, 2, 2, 2);
            for (ObjectVertex& vertex : box.vertices) {
                SetPosition(vertex, Position(vertex) + place);
            }
            MergeObjectInto(*boxes, &box);
        }
        ASSERT_TRUE(AddNewObject(scene, added, std::move(boxes)));
        ASSERT_TRUE(IsDone(DetachAllClose(edit)));
        ASSERT_EQ(MarkedObjects(scene).size(), 2u);
        EXPECT_EQ(FaceCount(Mesh(MarkedObjects(scene)[0])), 24);
        MakeCurrent(scene, MarkedObjects(scene)[0]);
        ASSERT_TRUE(IsDone(DissociateObjectToElements(edit)));
        ASSERT_EQ(MarkedObjects(scene).size(), 2u);
        EXPECT_EQ(Mesh(MarkedObjects(scene)[0]).status, added ? 2 : 0);
        scene.multiSelectMode = false;
    }
}

TEST_F(Objects, LinksMakeNoLoop) {
    ASSERT_TRUE(IsDone(LinkAddedObjects(edit, {Sample::follower.index, Sample::flag.index, {}})));
    EXPECT_FALSE(IsDone(LinkAddedObjects(edit, {Sample::flag.index, Sample::crate.index, {}})));
}

TEST_F(Objects, ExchangingLeavesThoseInBetween) {
    scene.selectedObjectIndex = {Sample::ground.index, Sample::room.index};
    ASSERT_TRUE(IsDone(ExchangeObjects(edit)));
    EXPECT_EQ(Mesh(Sample::room).name, "GROUND");
    EXPECT_EQ(Mesh(Sample::ball).name, "BALL");
    EXPECT_EQ(Mesh(Sample::ground).name, "ROOM");
}
