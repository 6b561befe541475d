#include "engine/edit/banks/library_objects.h"
#include "engine/edit/banks/replacing_faces.h"
#include "engine/edit/banks/replacing_objects.h"
#include "engine/edit/banks/replicate_fitting.h"
#include "engine/edit/banks/replicate_patches.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/primitives.h"

namespace {

class Banks : public EditTest {
protected:
    Banks() {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 1, 2, 1);
        for (ObjectFace& face : box->faces) {
            face.nt = 0;
        }
        bench.banks->bankObjects[0] = DuplicateObject3D(*box);
        bench.banks->replicateObject = std::move(box);
        bench.banks->replicateHistory = {};
    }

    void AddTarget(float x, float y, float z) {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, x, y, z);
        ResetFaceMarks(*box);
        target = *AddNewObject(scene, true, std::move(box));
    }

    ObjectRef target;
};

} // namespace

TEST_F(Banks, ReplacedObjectsKeepTheirIdentity) {
    MakeCurrent(scene, Sample::ball);
    const std::string name = Mesh(Sample::ball).name;
    const float top = ComputeObjectWorldBounds(Mesh(Sample::ball)).min.y;
    ASSERT_TRUE(IsDone(ReplaceObjects(edit, Stock::Replicate, ReplaceHeight::Top)));
    EXPECT_EQ(Mesh(Sample::ball).name, name);
    EXPECT_EQ(FaceCount(Mesh(Sample::ball)), 12);
    EXPECT_NEAR(ComputeObjectWorldBounds(Mesh(Sample::ball)).min.y, top, 1e-4f);
    bench.banks->bankObjects[0] = nullptr;
    EXPECT_FALSE(IsDone(ReplaceObjects(edit, Stock::Bank1)));
}

TEST_F(Banks, InstancesAreNotReplaced) {
    for (ObjectVertex& vertex : bench.banks->replicateObject->vertices) {
        vertex.y *= 2; // higher than they are
    }
    const Vec3 place = StandingPosition(Mesh(Sample::instance));
    MakeCurrent(scene, Sample::instance);
    EXPECT_FALSE(IsDone(ReplaceObjects(edit, Stock::Replicate, ReplaceHeight::Top)));
    scene.multiSelectMode = true;
    StateOf(scene, Sample::instance).selected = StateOf(scene, Sample::follower).selected = true;
    EXPECT_TRUE(IsDone(ReplaceObjects(edit, Stock::Replicate, ReplaceHeight::Top)));
    EXPECT_EQ(StandingPosition(Mesh(Sample::instance)), place);
}

TEST_F(Banks, ReplacedFacesOfBodiesFollowTheSameBones) {
    FillSampleScene(scene);
    MakeCurrent(scene, Sample::figure);
    Object3D& figure = Mesh(Sample::figure);
    for (int i = 0; i < FaceCount(figure); i++) {
        figure.faces[i].mark = i % 2;
    }
    const auto before = DuplicateObject3D(figure);
    auto stored = DuplicateObject3D(figure);
    for (ObjectVertex& vertex : stored->vertices) {
        vertex.bones = {};
        vertex.weights = {};
    }
    bench.banks->bankObjects[0] = std::move(stored);
    ASSERT_TRUE(IsDone(ReplaceFaces(edit, Stock::Bank1, false)));

    const Object3D& after = Mesh(Sample::figure);
    EXPECT_EQ(FaceCount(after), FaceCount(*before) / 2 + FaceCount(*before));
    for (const ObjectVertex& vertex : after.vertices) {
        EXPECT_TRUE(std::ranges::any_of(before->vertices, [&](const ObjectVertex& old) {
            return Vec3Length(Position(old) - Position(vertex)) < 1e-4f &&
                   old.bones == vertex.bones && old.weights == vertex.weights;
        }));
    }
}

// Three columns and rows of 3 units cover 10.
TEST_F(Banks, GridTakesThePlaceOfAnObject) {
    auto tile = std::make_unique<Object3D>();
    CreateBoxMesh(*tile, 3, 1, 3);
    bench.banks->bankObjects[0] = std::move(tile);
    auto floor = std::make_unique<Object3D>();
    CreateBoxMesh(*floor, 10, 1, 10);
    ASSERT_TRUE(AddNewObject(scene, false, std::move(floor)));
    const int before = WorldObjectCount(scene);
    ASSERT_TRUE(IsDone(ReplaceByBankGrid(edit)));
    EXPECT_EQ(WorldObjectCount(scene), before - 1 + 9);
    EXPECT_EQ(FindSceneFaults(scene), "");
}

TEST_F(Banks, ReplicatesCoverAnObject) {
    for (const bool keepsSizes : {true, false}) {
        AddTarget(4, 4, 4);
        const int before = AddedObjectCount(scene);
        ASSERT_TRUE(IsDone(FitReplicates(edit, {.factor = 1, .keepsSizes = keepsSizes})));
        EXPECT_GT(AddedObjectCount(scene), before + 8);
        EXPECT_TRUE(scene.multiSelectMode);
        for (int i = before; i < AddedObjectCount(scene); i++) {
            const ObjectBounds box = ComputeObjectWorldBounds(*scene.addedObjects[i]);
            EXPECT_LT(Vec3Length((box.min + box.max) * 0.5f), 4);
        }
        scene.multiSelectMode = false;
    }
}

// 49 patches on a square of 10 x 10, and one on a small one. What hangs over is folded down.
TEST_F(Banks, PatchesFoldOverRegions) {
    auto mat = std::make_unique<Object3D>();
    CreateGridMesh(*mat, 4, 4, 8);
    for (ObjectVertex& vertex : mat->vertices) {
        vertex.y = 0;
    }
    bench.banks->replicateObject = std::move(mat);
    for (const auto& [size, count] : {std::pair{10.0f, 49}, std::pair{3.0f, 1}}) {
        AddTarget(size, size, size);
        for (ObjectFace& face : Mesh(target).faces) {
            face.mark = face.normal.y < -0.9f ? 1 : 0;
        }
        const int before = AddedObjectCount(scene);
        ASSERT_TRUE(IsDone(PatchFaceRegions(edit, {.onPoint = true})));
        EXPECT_GT(AddedObjectCount(scene), before);
        EXPECT_LE(AddedObjectCount(scene), before + count);
        EXPECT_EQ(CurrentObject(scene), target);
        for (int i = before; i < AddedObjectCount(scene); i++) {
            EXPECT_GT(ComputeObjectWorldBounds(*scene.addedObjects[i]).min.y, -size / 2 - 0.01f);
        }
    }
}

// On the top of a box: the whole region of a face, or one copy at its rim, which folds down there.
TEST_F(Banks, CopiesFoldOverTheRimOfOneRegion) {
    auto mat = std::make_unique<Object3D>();
    CreateGridMesh(*mat, 2, 2, 8);
    for (ObjectVertex& vertex : mat->vertices) {
        vertex.y = 0;
    }
    bench.banks->replicateObject = std::move(mat);
    bench.shares.Get<SurfacePlacing>().toolScale = 2;
    AddTarget(10, 10, 10);
    const Object3D& box = Mesh(target);
    int top = 0;
    for (int i = 0; i < FaceCount(box); i++) {
        top = std::abs(FaceCorners(box, box.faces[i])[0].y + 5) < 0.01f &&
                      std::abs(box.faces[i].normal.y) > 0.9f
                  ? i
                  : top;
    }
    const int before = AddedObjectCount(scene);
    const Vec3 place = {box.x, box.y - 5, box.z};
    for (const float aside : {0.0f, 5.0f}) {
        SCOPED_TRACE(aside);
        const SurfaceSpot spot = {place + Vec3{aside, 0, 0}, {0, -1, 0}, top};
        ASSERT_TRUE(IsDone(FoldOntoSurface(edit, spot, {.onPoint = true})));
        const ObjectBounds bounds = ComputeObjectWorldBounds(*scene.addedObjects.back());
        EXPECT_NEAR(bounds.max.z - bounds.min.z, 4, 0.01); // twice its size
        EXPECT_LT(bounds.max.x, place.x + 5.5f);
    }
    EXPECT_EQ(AddedObjectCount(scene), before + 2);
    ASSERT_TRUE(IsDone(PatchFaceRegions(edit, {.onPoint = true, .face = top})));
    for (int i = before; i < AddedObjectCount(scene); i++) {
        EXPECT_LT(ComputeObjectWorldBounds(*scene.addedObjects[i]).min.y, place.y + 0.1f);
    }

    // An instance shows the faces of its source, which stands elsewhere.
    auto stand = std::make_unique<Object3D>();
    CreateBoxMesh(*stand, 1, 1, 1);
    stand->objectText = "IMPOSTOR " + std::to_string(target.index);
    PutObject(*stand, {{100, 0, 0}, {}});
    ASSERT_TRUE(AddNewObject(scene, true, std::move(stand)));
    ParseAllNameTags(scene);
    const int beforeInstance = AddedObjectCount(scene);
    ASSERT_TRUE(IsDone(FoldOntoSurface(edit, {{100, -5, 0}, {0, -1, 0}, top}, {.onPoint = true})));
    ASSERT_TRUE(IsDone(PatchFaceRegions(edit, {.onPoint = true, .face = top})));
    for (int i = beforeInstance; i < AddedObjectCount(scene); i++) {
        const ObjectBounds bounds = ComputeObjectWorldBounds(*scene.addedObjects[i]);
        EXPECT_GT(bounds.min.x, 90);
        EXPECT_NEAR(bounds.min.y, -5, 0.1f);
    }

    // Segments join the copy before.
    bench.shares.Get<PlacingSettings>().groupToSingle = true;
    const int count = AddedObjectCount(scene), faces = FaceCount(*scene.addedObjects.back());
    ASSERT_TRUE(IsDone(PlaceOnSegment(edit, {.from = {0, 0, 0}, .to = {0, -5, 0}})));
    EXPECT_EQ(AddedObjectCount(scene), count);
    EXPECT_GT(FaceCount(*scene.addedObjects.back()), faces);
}

TEST_F(Banks, LibraryObjectsBringTheirTexturesOnceAndTheirTags) {
    SceneRecord library;
    FillSampleScene(library);
    const auto countTextures = [&] {
        return std::ranges::count_if(scene.textureSlots, &SceneTextureSlot::used);
    };
    const auto before = countTextures();
    ASSERT_TRUE(IsDone(TakeLibraryObject(edit, library, Sample::crate.index, {})));
    EXPECT_EQ(countTextures(), before); // the same picture is there
    ImageBuffer other;
    ASSERT_TRUE(CreateImage(other, 128, 128));
    ASSERT_TRUE(TextureImageSet(library, 0, other, {}));
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(IsDone(TakeLibraryObject(edit, library, Sample::crate.index, {})));
        EXPECT_EQ(countTextures(), before + 1);
        EXPECT_EQ(bench.banks->replicateObject->faces[0].nt, 2);
    }

    // The picture that a lamp throws comes along, and a body that hangs on others doesn't.
    library.addedObjects[Sample::crate.index]->objectText =
        "INIT : SPOTMAP 1 1 1 NT 0\n[1] DLINK (MIDDLE)";
    const Outcome outcome = TakeLibraryObject(edit, library, Sample::crate.index, {});
    EXPECT_EQ(outcome.tip, "Stored without links to other objects.");
    EXPECT_EQ(bench.banks->replicateObject->objectText, "INIT : SPOTMAP 1 1 1 NT 2\n");

    library.addedObjects[Sample::crate.index]->objectText = "NOCOLLIDE";
    library.addedObjects[Sample::instance.index]->objectText += "DRAWLAST\n";
    ASSERT_TRUE(IsDone(TakeLibraryObject(edit, library, Sample::instance.index, {})));
    EXPECT_EQ(bench.banks->replicateObject->objectText, "DRAWLAST\n"); // its own, without a source
}
