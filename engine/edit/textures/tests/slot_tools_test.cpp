#include "engine/edit/textures/slot_tools.h"

#include <filesystem>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/textures/texture_assignment.h"
#include "engine/edit/textures/texture_numbers.h"
#include "engine/edit/textures/texture_shaping.h"
#include "engine/image/png.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/subdivision.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_textures.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

namespace {

// The sample scene has textures 0, with heights, and 1.
class SlotToolsTest : public EditTest {
protected:
    int16_t TextureOf(ObjectRef object, int face = 0) { return Mesh(object).faces[face].nt; }
    OutcomeKind Run(const Operation& operation) { return RunToEnd(edit, operation).kind; }
    const TemporaryFolder folder{testing::TempDir()};
};

TEST_F(SlotToolsTest, NumbersMoveWithAllThatShowsThem) {
    Object3D& crate = Mesh(Sample::crate);
    crate.envMapped = true;
    crate.faces[0].nt2 = 1;
    crate.lod->faces[0].nt = 1;
    crate.objectText =
        "INIT : SPOTMAP 1.00 1.00 1.00 RANGE 5.00 ATT 0.500 NT 1 RAD 1.000 PENUMBRA0";
    const std::vector<uint8_t> pixels = scene.textureSlots[1].picture.Held()->pixels;

    scene.scripts[0] = "void OPEN() { setBackground(0); setBackground(1); }"; // the user's own text
    const auto tells = [](const Outcome& outcome, std::string_view change) {
        return IsDone(outcome) && outcome.message.find(change) != std::string::npos;
    };

    ASSERT_TRUE(tells(AssignTextureNumber(edit, 1, 9), "1 is now 9"));
    EXPECT_FALSE(scene.textureSlots[1].used);
    EXPECT_EQ(scene.textureSlots[9].picture.Held()->pixels, pixels);
    EXPECT_EQ(TextureOf(Sample::ball), 9);
    EXPECT_EQ(TextureOf(Sample::block), 0);
    EXPECT_EQ(crate.faces[0].nt2, 9);
    EXPECT_EQ(crate.lod->faces[0].nt, 9);
    EXPECT_EQ(ReadLightTags(crate, crate.objectText)[0].spotMapTexture, 9);

    // Into the gap, so only texture 0 moves.
    ASSERT_TRUE(tells(InsertTextureSlot(edit, 0), "0 is now 1"));
    EXPECT_EQ(TextureOf(Sample::block), 1);
    EXPECT_EQ(TextureOf(Sample::ball), 9);
    EXPECT_TRUE(scene.bumpSlots[1].used);
    EXPECT_FALSE(scene.bumpSlots[0].used);
    EXPECT_EQ(scene.textureSlots[0].picture->width, 128);
}

TEST_F(SlotToolsTest, ErasedTexturesAreWhiteWhileObjectsShowThem) {
    ASSERT_EQ(TextureOf(Sample::ball), 1);
    CreateFlatBumpMap(scene, 1);
    ASSERT_TRUE(IsDone(EraseTexture(edit, 1)));
    ASSERT_TRUE(scene.textureSlots[1].used);
    EXPECT_EQ(PictureOf(scene, {1}).pixels[0], 255);
    EXPECT_FALSE(scene.bumpSlots[1].used);
    SetAllFaceTextures(Mesh(Sample::ball), 0);
    ASSERT_TRUE(IsDone(EraseTexture(edit, 1)));
    EXPECT_FALSE(scene.textureSlots[1].used);
}

TEST_F(SlotToolsTest, InsertedTexturesDressNothingThatLacksOne) {
    ASSERT_EQ(TextureOf(Sample::ball), 1);
    FreeSceneTextureAndBump(scene, 1);
    ASSERT_TRUE(IsDone(InsertTextureSlot(edit, 0)));
    EXPECT_TRUE(scene.textureSlots[TextureOf(Sample::block)].used);
    EXPECT_FALSE(scene.textureSlots[TextureOf(Sample::ball)].used);
}

TEST_F(SlotToolsTest, ImpossibleNumbersChangeNothing) {
    for (const int number : {0, 1, -1, textureSlotCount}) {
        SCOPED_TRACE(number);
        EXPECT_EQ(AssignTextureNumber(edit, 0, number).kind, OutcomeKind::Refused);
        EXPECT_TRUE(scene.textureSlots[0].used && scene.textureSlots[1].used);
    }
    EXPECT_EQ(AssignTextureNumber(edit, 300, 5).kind, OutcomeKind::Refused) << "an empty slot";
    for (int i = 2; i < textureSlotCount; i++) {
        ASSERT_TRUE(TextureImageBlank(scene, i, 1));
    }
    EXPECT_EQ(InsertTextureSlot(edit, 0).kind, OutcomeKind::Refused);
    EXPECT_EQ(CreateNewTexture(edit).kind, OutcomeKind::Refused);
    EXPECT_TRUE(scene.bumpSlots[0].used);
}

TEST_F(SlotToolsTest, FilesAndDumps) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 200, 100));
    FillImageAlpha(picture, 255);
    picture.pixels[0] = 100; // 0.3 of red
    const std::string path = folder.Path() + "/a.png", raw = folder.Path() + "/a.heights";
    ASSERT_TRUE(SavePngRgb(path, picture, 0));
    EXPECT_EQ(Run([&](Edit& e) { return LoadTextureFile(e, {path, 0}); }), OutcomeKind::Done);
    EXPECT_EQ(scene.textureSlots[0].picture->width, 256);
    EXPECT_EQ(scene.bumpSlots[0].picture->height, 128) << "its heights follow";
    EXPECT_EQ(UndoTextureChange(edit, 0).kind, OutcomeKind::Done);
    EXPECT_EQ(scene.textureSlots[0].picture->width, 64);
    EXPECT_EQ(scene.bumpSlots[0].picture->width, 64);
    EXPECT_EQ(Run([&](Edit& e) { return LoadTextureFile(e, {path, 0}); }), OutcomeKind::Done);
    EXPECT_EQ(Run([&](Edit& e) { return LoadBumpFile(e, path, 1); }), OutcomeKind::Done);
    EXPECT_EQ(scene.bumpSlots[1].picture.Held()->pixels.size(), 256U * 128);
    EXPECT_EQ(scene.bumpSlots[1].picture.Held()->pixels[0], 30);

    ASSERT_TRUE(SaveWholeFile(raw, std::vector<uint8_t>{2, 0, 0, 0, 1, 0, 0, 0, 7, 9}));
    ImageBuffer heights;
    EXPECT_TRUE(LoadHeightFile(raw, heights));
    EXPECT_EQ(heights.pixels.back(), 9);
    for (const std::vector<uint8_t>& bytes : {std::vector<uint8_t>{2, 0, 0, 0, 1, 0, 0, 0, 7},
                                              {0, 0, 0, 0, 1, 0, 0, 0, 7},
                                              {1, 8, 0, 0, 1, 0, 0, 0, 7},
                                              {2, 0}}) {
        ASSERT_TRUE(SaveWholeFile(raw, bytes));
        EXPECT_FALSE(LoadHeightFile(raw, heights));
        EXPECT_EQ(Run([&](Edit& e) { return LoadBumpFile(e, raw, 1); }), OutcomeKind::Refused);
    }

    for (const char* name : {"dumptex0000.png", "dumptex0001.png"}) {
        EXPECT_EQ(DumpTexture(edit, 0, folder.Path()).kind, OutcomeKind::Done);
        EXPECT_TRUE(FileExists(folder.Path() + "/" + name)) << name;
    }
    EXPECT_EQ(DumpBumpMap(edit, 0, folder.Path() + "/none").kind, OutcomeKind::Refused);
}

TEST_F(SlotToolsTest, StoredCopiesAreWhatIsSeen) {
    const std::vector<uint8_t> heights = scene.bumpSlots[0].picture.Held()->pixels;
    ASSERT_EQ(PackSlotToJp2(edit, 0, 20).kind, OutcomeKind::Done);
    EXPECT_FALSE(scene.textureSlots[0].jp2Data.empty() || scene.bumpSlots[0].jp2Data.empty());
    EXPECT_TRUE(scene.textureSlots[0].encodedData.empty());
    ASSERT_EQ(PackSlotToPng(edit, 0).kind, OutcomeKind::Done);
    ImageBuffer stored;
    ASSERT_TRUE(LoadStoredPicture(scene.textureSlots[0], 255, stored));
    EXPECT_EQ(stored.pixels, scene.textureSlots[0].picture.Held()->pixels);
    ASSERT_TRUE(LoadStoredHeights(scene.bumpSlots[0], stored));
    EXPECT_EQ(stored.pixels, heights);
}

// A flat map of 16 x 16 is what textures usually have: the grid is finer.
TEST_F(SlotToolsTest, HeightsBecomeAnObjectAndBack) {
    CreateFlatBumpMap(scene, 1);
    struct Case {
        const char* name;
        BumpGrid grid;
        float height;
    };
    for (const Case& c : {Case{"flat", {.slot = 1}, 0}, Case{"all cut", {.slot = 0, .cut = 256}, 0},
                          Case{"a slope", {.slot = 0, .side = 64}, 189.0f / 64}}) {
        SCOPED_TRACE(c.name);
        ASSERT_EQ(BumpToObject(edit, c.grid).kind, OutcomeKind::Done);
        const Object3D& mesh = Mesh(*CurrentObject(scene));
        EXPECT_EQ(VertexCount(mesh), c.grid.side * c.grid.side);
        EXPECT_NEAR(ObjectExtentAlongAxis(mesh, 1), c.height, 1e-3);
        EXPECT_EQ(FindSceneFaults(scene), "");
    }
    ASSERT_EQ(BumpFromObject(edit, 1).kind, OutcomeKind::Done);
    const std::vector<uint8_t>& seen = scene.bumpSlots[1].picture.Held()->pixels;
    EXPECT_GT(seen[32 * 64 + 10], seen[32 * 64 + 50]) << "what was dark stands up";
    EXPECT_EQ(BumpToObject(edit, {.slot = 5}).kind, OutcomeKind::Refused);
}

TEST_F(SlotToolsTest, TexturesGoToTheTarget) {
    struct Case {
        const char* name;
        TextureAssignment assignment;
        int faces; // of the ball that get it
        bool others;
        const char* line;
    };
    const int all = FaceCount(Mesh(Sample::ball));
    for (const Case& c : {Case{"the object", {.texture = 5}, all, false, "TEXTURE 5"},
                          Case{"its selected faces",
                               {.texture = 5, .target = TextureTarget::Faces},
                               2,
                               false,
                               "FACES TEXTURE 5"},
                          Case{"the world",
                               {.texture = 5, .target = TextureTarget::AllWorldObjects},
                               all,
                               true,
                               "TEXTURE 5 ALL"}}) {
        SCOPED_TRACE(c.name);
        for (const ObjectRef object : AllObjects(scene, false)) {
            for (ObjectFace& face : Mesh(object).faces) {
                face.nt = 0;
            }
        }
        ASSERT_EQ(ApplyTextureToSelection(edit, c.assignment).kind, OutcomeKind::Done);
        EXPECT_EQ(std::ranges::count(Mesh(Sample::ball).faces, 5, &ObjectFace::nt), c.faces);
        EXPECT_EQ(TextureOf(Sample::room, 5) == 5, c.others);
        EXPECT_EQ(journal.back(), c.line);
    }
}

TEST_F(SlotToolsTest, TheGroundOfATurnedObjectIsWhatLooksUpNow) {
    Object3D& block = Mesh(Sample::block);
    block.rz = 180;
    scene.selectedObjectIndex[0] = Sample::block.index;
    const TextureAssignment ground = {.texture = 5, .target = TextureTarget::GroundFaces};
    ASSERT_EQ(ApplyTextureToSelection(edit, ground).kind, OutcomeKind::Done);
    EXPECT_EQ(std::ranges::count(block.faces, 5, &ObjectFace::nt), 2);
    for (const ObjectFace& face : block.faces) {
        EXPECT_EQ(face.nt == 5, face.normal.y > 0.5f);
    }
}

// Of an added object the menu takes the selected faces, and a line the ground.
TEST_F(SlotToolsTest, TheGroundOfAnAddedObject) {
    Object3D& follower = Mesh(Sample::follower);
    MakeCurrent(scene, Sample::follower);
    TextureAssignment ground = {.texture = 5, .target = TextureTarget::GroundFaces};
    for (const bool fromMenu : {true, false}) {
        SetAllFaceTextures(follower, 0);
        ground.fromMenu = fromMenu;
        ASSERT_TRUE(IsDone(ApplyTextureToSelection(edit, ground)));
        for (const ObjectFace& face : follower.faces) {
            EXPECT_EQ(face.nt == 5, fromMenu ? face.mark != 0 : face.normal.y < -0.5f);
        }
        EXPECT_EQ(journal.back(),
                  fromMenu ? "FACES TEXTURE GROUND 5 MENU" : "FACES TEXTURE GROUND 5");
    }
}

// Baked copies have other faces, in another order.
TEST_F(SlotToolsTest, TexturesShowOnBakedLight) {
    std::unique_ptr<Object3D>& baked = scene.worldStates[Sample::block.index].precalculated;
    baked = Tesselate(Mesh(Sample::block));
    std::ranges::reverse(baked->faces);
    scene.selectedObjectIndex[0] = Sample::block.index;
    ASSERT_EQ(ApplyTextureToSelection(edit, {.texture = 5, .target = TextureTarget::Faces}).kind,
              OutcomeKind::Done);
    const auto count = [](const Object3D& mesh) {
        return std::ranges::count(mesh.faces, 5, &ObjectFace::nt);
    };
    EXPECT_GT(count(Mesh(Sample::block)), 0);
    EXPECT_EQ(count(*baked), 4 * count(Mesh(Sample::block)));
}

TEST_F(SlotToolsTest, InstancesGetNoTexture) {
    MakeCurrent(scene, Sample::instance);
    EXPECT_EQ(ApplyTextureToSelection(edit, {.texture = 5}).kind, OutcomeKind::Refused);
}

TEST_F(SlotToolsTest, WithoutMarksObjectsOfTheSameNameGetTheTexture) {
    scene.multiSelectMode = true;
    ClearObjectMarks(scene);
    Mesh(Sample::block).name = Mesh(Sample::ball).name;
    const TextureAssignment assignment = {.texture = 5, .target = TextureTarget::AllWorldObjects};
    ASSERT_EQ(ApplyTextureToSelection(edit, assignment).kind, OutcomeKind::Done);
    EXPECT_EQ(TextureOf(Sample::ball), 5);
    EXPECT_EQ(TextureOf(Sample::block), 5);
    EXPECT_EQ(TextureOf(Sample::room), 0);
    EXPECT_EQ(journal.back(), "TEXTURE 5 ALL");

    scene.worldStates[Sample::room.index].selected = true;
    ASSERT_EQ(ApplyTextureToSelection(edit, {6, TextureTarget::AllWorldObjects}).kind,
              OutcomeKind::Done);
    EXPECT_EQ(TextureOf(Sample::room), 6);
    EXPECT_EQ(TextureOf(Sample::ball), 5);
    EXPECT_EQ(journal.back(), "TEXTURE 6");
}

TEST_F(SlotToolsTest, ObjectsWithTheTextureStandBehindTheOthers) {
    // Of 0 to 3 the first and the third show it; 4 has none.
    for (const int object : {0, 2}) {
        Mesh({true, object}).faces[0].nt = 6;
    }
    Mesh(Sample::instance).impostorIndex = -1;
    std::vector<std::string> names;
    ASSERT_EQ(SortObjectsByTexture(edit, 6).kind, OutcomeKind::Done);
    for (const auto& object : scene.addedObjects) {
        names.push_back(object->name);
    }
    EXPECT_EQ(names, (std::vector<std::string>{"INSTANCE", "FLAG", "TAG", "CRATE", "FOLLOWER"}));
    EXPECT_EQ(FindSceneFaults(scene), "");
}

} // namespace
