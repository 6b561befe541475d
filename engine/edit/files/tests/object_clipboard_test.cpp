#include "engine/edit/files/object_clipboard.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/core/workbench.h"
#include "engine/io/memory_stream.h"
#include "engine/io/packing.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"

namespace {

class ObjectClipboard : public ::testing::Test {
protected:
    // Two boxes. The first has the textures 5 and 2, a face without one, and a key.
    ObjectClipboard() {
        for (const int slot : {2, 5}) {
            const ImageBuffer picture = {std::vector(256, static_cast<uint8_t>(slot)), 8, 8, true};
            EXPECT_TRUE(TextureImageSet(*source, slot, picture, {}));
        }
        for (const float x : {1.0f, 4.0f}) {
            auto box = std::make_unique<Object3D>();
            CreateBoxMeshShared(*box, 1, 2, 3);
            SetAllFaceTextures(*box, 5);
            box->faces[1].nt = 2;
            box->faces[2].nt = whiteTexture;
            box->x = x;
            box->status = solidStatus;
            EXPECT_TRUE(AddNewObject(*source, false, std::move(box)));
        }
        source->worldObjects[0]->keys = {{"smile", std::vector<KeyVertex>(8, {{7, 8, 9}, {}})}};
    }

    Outcome Paste(std::string_view text) {
        Edit edit = {*target, bench};
        return PasteObjectsFromClipboard(edit, text, {10, 0, 0});
    }

    std::unique_ptr<SceneRecord> source = std::make_unique<SceneRecord>();
    std::unique_ptr<SceneRecord> target = std::make_unique<SceneRecord>();
    Workbench bench;
};

std::vector<uint8_t> StreamOf(const std::string& text) {
    std::vector<uint8_t> block;
    for (size_t i = 12; i + 3 < text.size(); i += 2) {
        block.push_back(static_cast<uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
    }
    std::vector<uint8_t> bytes(static_cast<size_t>(block[4] + 256 * block[5]));
    EXPECT_EQ(Unpack(std::span(block).subspan(10), bytes), bytes.size());
    return bytes;
}

// Older programs stop at the mark of the objects' fields.
std::vector<uint8_t> OlderPartOf(const std::string& text) {
    constexpr std::array<uint8_t, 4> mark = {0xef, 7, 0, 0};
    std::vector<uint8_t> bytes = StreamOf(text);
    bytes.erase(std::ranges::search(bytes, mark).begin(), bytes.end());
    return bytes;
}

std::string TextOf(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> packed = {0x78, 0x9c};
    AppendPacked(packed, bytes, PackEffort::Fast);
    MemoryWriteStream block;
    WriteInt32(block, std::ssize(packed));
    WriteInt32(block, std::ssize(bytes));
    WriteBytes(block, packed);
    std::string text = "BRACKFENCOPY";
    for (const uint8_t byte : block.bytes) {
        text += {"0123456789ABCDEF"[byte / 16], "0123456789ABCDEF"[byte % 16]};
    }
    return text + "END";
}

} // namespace

TEST_F(ObjectClipboard, TexturesFollowTheLastUsedSlot) {
    ASSERT_TRUE(TextureImageBlank(*target, 9, 8));
    ASSERT_TRUE(IsDone(Paste(CopyObjectsToText(*source, AllObjects(*source, false)))));
    ASSERT_EQ(MarkedObjects(*target).size(), 2u);
    const Object3D& box = *target->worldObjects[0];
    EXPECT_EQ((std::array<int, 3>{box.faces[0].nt, box.faces[1].nt, box.faces[2].nt}),
              (std::array<int, 3>{10, 11, whiteTexture}));
    EXPECT_EQ(target->textureSlots[10].picture.Held()->pixels,
              source->textureSlots[5].picture.Held()->pixels);
    EXPECT_EQ(box.keys.at(0).name, "smile");
    EXPECT_EQ(box.keys.at(0).vertices.at(7).position, (Vec3{7, 8, 9}));
    EXPECT_EQ(target->worldObjects[1]->x, 14);
    EXPECT_EQ(target->worldObjects[1]->status, solidStatus);
    EXPECT_EQ(target->selectedObjectIndex[0], 0);
}

// Also when their pixels were let go. What looks another way by now is another texture.
TEST_F(ObjectClipboard, TexturesThatTheSceneHasAreUsedAgain) {
    SceneTextureSlot& glowing = source->textureSlots[5];
    glowing.glowMode = 3;
    glowing.glowParam = 0x123;
    glowing.storedFlags = 1;
    source->textureSlots[1] = glowing; // its twin
    const std::string text = CopyObjectsToText(*source, std::array{ObjectRef{false, 0}});
    const auto texturesOfPasted = [&](SceneRecord& scene) {
        Edit edit = {scene, bench};
        EXPECT_TRUE(IsDone(PasteObjectsFromClipboard(edit, text, {})));
        const Object3D& box = *scene.worldObjects.back();
        return std::array<int, 2>{box.faces[0].nt, box.faces[1].nt};
    };
    DropSlotPixels(source->textureSlots[2]);
    CreateMissingBumpMaps(*source); // as saving does
    EXPECT_EQ(texturesOfPasted(*source), (std::array{5, 2}));
    EXPECT_EQ(texturesOfPasted(*target), (std::array{1, 2}));
    EXPECT_EQ(target->textureSlots[1].glowParam, 0x123);

    struct Case {
        const char* name;
        void (*change)(SceneRecord& scene);
    };
    int next = 3;
    for (const Case& c :
         {Case{"picture", [](SceneRecord& s) { EditSlotPixels(s.textureSlots[1]).pixels[0]++; }},
          Case{"opacity", [](SceneRecord& s) { s.textureSlots[3].opacity = 50; }},
          Case{"glow", [](SceneRecord& s) { s.textureSlots[4].glowParam = 0; }},
          Case{"fog", [](SceneRecord& s) { s.textureSlots[5].storedFlags = 0; }},
          Case{"relief", [](SceneRecord& s) {
                   s.bumpSlots[6].used = true;
                   s.bumpSlots[6].picture = ImageBuffer{{1, 2}, 2, 1, false, true};
               }}}) {
        SCOPED_TRACE(c.name);
        c.change(*target);
        EXPECT_EQ(texturesOfPasted(*target), (std::array{next, 2}));
        EXPECT_EQ(texturesOfPasted(*target), (std::array{next, 2}));
        next++;
    }
}

TEST_F(ObjectClipboard, TexturesFillGapsWhenTheLastSlotIsUsed) {
    for (const int slot : {0, 447}) {
        ASSERT_TRUE(TextureImageBlank(*target, slot, 8));
    }
    ASSERT_TRUE(IsDone(Paste(CopyObjectsToText(*source, AllObjects(*source, false)))));
    EXPECT_EQ(target->worldObjects[0]->faces[1].nt, 2);
}

TEST_F(ObjectClipboard, DamagedTextsGiveWholeObjectsOrNone) {
    for (const char* tags : {"", "IMPOSTOR 0"}) {
        AddAddedObject(*source, CopyWholeObject(*source->worldObjects[0]));
        source->addedObjects.back()->objectText = tags;
    }
    ParseAllNameTags(*source);
    const ObjectRef shown = {true, 0}, instance = {true, 1};
    AddAddedObjectLink(*source, shown.index, instance.index, {});
    for (const std::vector<ObjectRef>& objects :
         {AllObjects(*source, false), {instance}, {shown, instance}}) {
        const std::string text = CopyObjectsToText(*source, objects);
        for (size_t length = 0; length + 3 < text.size(); length += 7) {
            EXPECT_FALSE(IsDone(Paste(text.substr(0, length))));
        }
        const std::vector<uint8_t> good = StreamOf(text);
        for (size_t i = 0; i < good.size(); i += 3) {
            std::vector<uint8_t> changed = good;
            changed[i] = 0xff;
            (void)Paste(TextOf(changed));
            (void)Paste(TextOf(std::span(good).first(i)));
        }
    }
    EXPECT_GT(AddedObjectCount(*target), 0);
    EXPECT_EQ(FindSceneFaults(*target), "");
    for (const auto* table : {&target->worldObjects, &target->addedObjects}) {
        for (const std::unique_ptr<Object3D>& mesh : *table) {
            for (const ObjectFace& face : mesh->faces) {
                ASSERT_LT(std::max({face.n0, face.n1, face.n2}), VertexCount(*mesh));
                ASSERT_TRUE(face.nt == whiteTexture || target->textureSlots.at(face.nt).used);
            }
        }
    }
}

TEST_F(ObjectClipboard, SmoothSeamsStaySmooth) {
    const Vec3 smooth = Vec3{1, 2, 2} * (1.0f / 3);
    source->worldObjects[1]->vertices[3].normal = smooth;
    source->worldObjects[0]->keys[0].vertices[7].normal = smooth;
    ASSERT_TRUE(IsDone(Paste(CopyObjectsToText(*source, AllObjects(*source, false)))));
    EXPECT_EQ(target->worldObjects[1]->vertices[3].normal, smooth);
    EXPECT_EQ(target->worldObjects[0]->keys[0].vertices[7].normal, smooth);
}

TEST_F(ObjectClipboard, BonesAndBumpMapsComeAlong) {
    auto skeleton = std::make_unique<Skeleton>();
    InitBone(*skeleton, -1, 0).children = {1};
    InitBone(*skeleton, 0, 1).pivot = {0, -2, 0};
    skeleton->root = 0;
    source->worldSkeletons[1] = std::move(skeleton);
    source->worldObjects[1]->vertices[3].bones[0] = 1;
    source->worldStates[1].envMappingFactor = 99;
    source->worldStates[1].secondTexture = 2;
    source->bumpSlots[5].used = true;
    source->bumpSlots[5].picture = ImageBuffer{std::vector<uint8_t>(64, 77), 8, 8, false, true};
    source->bumpSlots[5].picture.EditHeld().pixels[0] = 0;

    const Outcome outcome = Paste(CopyObjectsToText(*source, std::array{ObjectRef{false, 1}}));
    ASSERT_TRUE(IsDone(outcome));
    EXPECT_NE(outcome.tip, "PASTE") << "projects don't keep heights that small";
    ASSERT_NE(target->worldSkeletons[0], nullptr);
    EXPECT_EQ(target->worldSkeletons[0]->bones.at(1).pivot, (Vec3{0, -2, 0}));
    EXPECT_EQ(target->worldObjects[0]->vertices[3].bones[0], 1);
    EXPECT_EQ(target->worldStates[0].envMappingFactor, 99);
    EXPECT_EQ(target->worldStates[0].secondTexture, target->worldObjects[0]->faces[1].nt);
    EXPECT_EQ(target->bumpSlots[1].picture.Held()->pixels,
              source->bumpSlots[5].picture.Held()->pixels);
}

// Older texts have lists in the place of the objects' fields: normals, names of keys, and what the
// scene knows of each object.
TEST_F(ObjectClipboard, OlderTextsKeepWhatTheyHave) {
    MemoryWriteStream older = {
        OlderPartOf(CopyObjectsToText(*source, std::array{ObjectRef{false, 0}}))};
    const Vec3 normal = {0.6f, 0.8f, 0};
    WriteInt32(older, 2026);
    WriteInt32(older, 0);
    for (int i = 0; i < 16; i++) { // eight vertices, and the key
        WriteVec3(older, normal);
    }
    WriteInt32(older, -1);
    WriteInt32(older, 2027);
    WriteString(older, "frown");
    WriteInt32(older, 2029);
    for (const int value : {3, 1}) { // smoothing, and normals for each texture
        WriteU8(older, value);
    }
    for (const int value : {99, 1}) { // reflection: how much, and the second of the textures
        WriteInt32(older, value);
    }
    EXPECT_EQ(Paste(TextOf(older.bytes)).message, "");
    const Object3D& box = *target->worldObjects.at(0);
    EXPECT_EQ(box.vertices[7].normal, normal);
    EXPECT_EQ(box.keys.at(0).name, "frown");
    const KeptWorldState state = {3, false, 99, box.faces[1].nt, true};
    EXPECT_EQ(static_cast<const KeptWorldState&>(target->worldStates[0]), state);
}

TEST_F(ObjectClipboard, ObjectsStayLinkedToEachOther) {
    FillSampleScene(*source);
    source->addedObjects[Sample::flag.index]->objectText = "[0] DLINK (MIDDLE)"; // to the crate
    AddAddedObject(*target, std::make_unique<Object3D>());
    const std::array objects = {Sample::flag, Sample::follower, Sample::crate};
    ASSERT_TRUE(IsDone(Paste(CopyObjectsToText(*source, objects))));
    ASSERT_EQ(target->addedLinks.size(), 1u);
    EXPECT_EQ(target->addedLinks[0], (ObjectLink{3, 2, source->addedLinks[0].offset}));
    EXPECT_EQ(target->addedObjects[1]->objectText, "[3] DLINK (MIDDLE)");

    // Objects that follow themselves, and more links than any scene has.
    const ObjectLink link = source->addedLinks[0];
    for (const std::vector<ObjectLink>& damaged :
         {std::vector{link, {link.child, link.parent, {}}}, std::vector(100'000, link)}) {
        source->addedLinks = damaged;
        EXPECT_EQ(Paste(CopyObjectsToText(*source, objects)).message,
                  "The clipboard is damaged. Only a part of it was pasted.");
        EXPECT_EQ(target->addedLinks.size(), 1u);
    }
}

// What they name by number is something else in another project.
TEST_F(ObjectClipboard, TextsGoOnNamingTheSamePicturesAndObjects) {
    FillSampleScene(*source);
    const std::string lamp = "INIT : SPOTMAP 1 1 1 NT ", rest = " RAD 1\n[",
                      joint = "] DLINK (MIDDLE)\nSLINK (THIS)";
    std::string& text = source->addedObjects[Sample::flag.index]->objectText;
    text = lamp + "5" + rest + "0" + joint; // to the crate
    const std::string copied = CopyObjectsToText(*source, std::array{Sample::flag});
    ASSERT_TRUE(TextureImageBlank(*target, 9, 8));
    auto stranger = std::make_unique<Object3D>();
    stranger->name = source->addedObjects[Sample::crate.index]->name;
    PutObject(*stranger, PlaceOf(*source->addedObjects[Sample::crate.index]));
    AddAddedObject(*target, std::move(stranger));
    EXPECT_EQ(Paste(copied).tip, "PASTE. Gone: links to what isn't here.");
    EXPECT_EQ(target->addedObjects[1]->objectText, lamp + "11 RAD 1\n\nSLINK (THIS)");
    EXPECT_EQ(target->textureSlots[11].picture.Held()->pixels,
              source->textureSlots[5].picture.Held()->pixels);

    MoveObjectInTable(*source, Sample::crate, 2);
    Edit edit = {*source, bench};
    EXPECT_EQ(PasteObjectsFromClipboard(edit, copied, {}).tip, "PASTE");
    EXPECT_EQ(source->addedObjects.back()->objectText, lamp + "5" + rest + "2" + joint);
}

TEST_F(ObjectClipboard, MetaballsKeepTheirTubes) {
    FillSampleScene(*source);
    source->worldLinks = {{{Sample::ball.index, Sample::block.index, {}}, -1}};
    const std::array objects = {Sample::block, Sample::ball};
    const int first = WorldObjectCount(*target);
    ASSERT_TRUE(IsDone(Paste(CopyObjectsToText(*source, objects))));
    EXPECT_EQ(target->worldLinks, (std::vector<WorldObjectLink>{{{first + 1, first, {}}, -1}}));
}

TEST_F(ObjectClipboard, InstancesBringTheShapeOfTheirSource) {
    FillSampleScene(*source);
    auto second = std::make_unique<Object3D>();
    CreateBoxMeshShared(*second, 1, 1, 1);
    second->objectText = "IMPOSTORNAME \"CRATE\"";
    AddAddedObject(*source, std::move(second));
    ParseAllNameTags(*source);
    const int faces = FaceCount(*source->addedObjects[Sample::crate.index]);
    const std::vector<ObjectRef> instances = {Sample::instance,
                                              {true, AddedObjectCount(*source) - 1}};
    const std::string text = CopyObjectsToText(*source, instances);

    // Elsewhere something else has the number and the name of the source.
    auto other = std::make_unique<Object3D>();
    CreateBoxMeshShared(*other, 1, 1, 1);
    other->name = "CRATE";
    AddAddedObject(*target, std::move(other));
    ASSERT_TRUE(IsDone(Paste(text)));
    ASSERT_EQ(AddedObjectCount(*target), 3);
    EXPECT_EQ(FaceCount(*target->addedObjects[1]), faces);
    EXPECT_EQ(target->addedObjects[1]->name, source->addedObjects[Sample::instance.index]->name);
    EXPECT_EQ(SourceOfInstance(*target, 1), -1);
    EXPECT_EQ(SourceOfInstance(*target, 2), 1);

    ASSERT_TRUE(
        IsDone(Paste(CopyObjectsToText(*source, std::array{Sample::crate, Sample::instance}))));
    EXPECT_EQ(SourceOfInstance(*target, 4), 3);

    ASSERT_TRUE(IsDone(Paste(TextOf(OlderPartOf(text)))));
    EXPECT_EQ(FaceCount(*target->addedObjects[5]), faces);

    // At home they go on showing their source.
    const int before = AddedObjectCount(*source);
    Edit home = {*source, bench};
    ASSERT_TRUE(IsDone(PasteObjectsFromClipboard(home, text, {})));
    EXPECT_EQ(SourceOfInstance(*source, before), Sample::crate.index);
    EXPECT_EQ(SourceOfInstance(*source, before + 1), Sample::crate.index);
}
