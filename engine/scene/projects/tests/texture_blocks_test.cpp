#include "engine/scene/projects/texture_blocks.h"

#include "engine/image/jp2.h"
#include "engine/image/png.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr std::initializer_list<WriteBlockFunction> writeBoth = {WriteTextures, WriteBumpMaps};
constexpr std::initializer_list<ReadBlockFunction> readBoth = {ReadTextures, ReadBumpMaps};

ImageBuffer MakePicture(int width, int height, bool grey = false) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height, grey));
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = static_cast<uint8_t>(!grey && i % 4 == 3 ? 255 : i / 16);
    }
    return picture;
}

void SetPixels(SceneTextureSlot& slot, const ImageBuffer& picture) {
    slot.picture = picture;
    slot.used = true;
}

// A texture with a PNG copy, a half clear one with pixels alone, and heights for the first.
void FillScene(SceneRecord& scene) {
    ASSERT_TRUE(TextureImageSet(scene, 3, MakePicture(100, 60), {.opacity = 50, .glowMode = 2}));
    scene.textureSlots[3].storedFlags = 2;
    SetPixels(scene.textureSlots[5], MakePicture(40, 40));
    scene.textureSlots[5].picture.EditHeld().hasAlpha = true;
    scene.textureSlots[5].picture.EditHeld().pixels[3] = 77;
    SetPixels(scene.bumpSlots[3], MakePicture(48, 33, true));
}

WrittenBlocks Save(SceneRecord& scene, const ProjectSaveOptions& options = {}) {
    std::string error;
    EXPECT_TRUE(PrepareTexturesForSaving(scene, options, error)) << error;
    return WriteBlocksOf(scene, writeBoth, options);
}

void Load(SceneRecord& scene, const WrittenBlocks& written,
          const ProjectPlacement& placement = {}) {
    ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBoth);
    ASSERT_EQ(reader.error, "");
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    PlaceTextures(scene, reader.project, placement);
    DecodeAllSlots(scene, 0, placement.textures);
}

} // namespace

// Without any loss in each form but JPEG 2000.
TEST(TextureBlocks, RoundTripInEachForm) {
    for (const ProjectSaveOptions& options :
         {ProjectSaveOptions{}, {.rawTextures = true}, {.jpeg2000 = true}}) {
        SceneRecord scene, loaded;
        FillScene(scene);
        const WrittenBlocks written = Save(scene, options);
        ASSERT_EQ(written.error, "");
        Load(loaded, written);
        for (const int i : {3, 5}) {
            const SceneTextureSlot& read = loaded.textureSlots[i];
            const SceneTextureSlot& stored = scene.textureSlots[i];
            ASSERT_EQ(read.picture.Held()->pixels.size(), stored.picture.Held()->pixels.size())
                << i;
            EXPECT_EQ(read.picture->width, stored.picture->width);
            EXPECT_EQ(read.picture->hasAlpha, stored.picture->hasAlpha) << i;
            EXPECT_EQ(read.opacity, stored.opacity);
            EXPECT_EQ(read.glowMode, stored.glowMode);
            EXPECT_EQ(read.storedFlags, stored.storedFlags);
            EXPECT_TRUE(options.jpeg2000 ||
                        read.picture.Held()->pixels == stored.picture.Held()->pixels)
                << i;
        }
        EXPECT_EQ(loaded.textureSlots[3].picture.Held()->pixels[3], 127);
        EXPECT_EQ(loaded.bumpSlots[3].picture->width, 48);
        EXPECT_TRUE(options.jpeg2000 || loaded.bumpSlots[3].picture.Held()->pixels ==
                                            scene.bumpSlots[3].picture.Held()->pixels);
        ExpectCutsRefused(written, readBoth);
    }
}

// What is let go after loading, and smaller pictures for weak machines, cost the project nothing.
TEST(TextureBlocks, LoadedProjectsAreSavedWhole) {
    for (const ProjectSaveOptions& first : {ProjectSaveOptions{}, {.jpeg2000 = true}}) {
        SceneRecord scene, loaded;
        FillScene(scene);
        SetPixels(scene.bumpSlots[5], MakePicture(300, 200, true));
        ASSERT_TRUE(TextureImageSet(scene, 7, MakePicture(300, 200), {}));
        const WrittenBlocks written = Save(scene, first);
        ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBoth);
        PlaceTextures(loaded, reader.project, {});
        DecodeAllSlots(loaded, limitPicturesTo128);
        EXPECT_EQ(loaded.textureSlots[7].picture->width, 128);
        ReleaseLoadData(loaded);
        EXPECT_TRUE(loaded.textureSlots[7].picture.Held()->pixels.empty());
        const WrittenBlocks again = Save(loaded);
        if (!first.jpeg2000) {
            EXPECT_EQ(again.bytes, written.bytes);
        }
        SceneRecord loadedAgain;
        Load(loadedAgain, again);
        EXPECT_EQ(loadedAgain.textureSlots[7].picture->width, 300);
        EXPECT_EQ(loadedAgain.bumpSlots[5].picture->width, 300);
        // Encoded only once.
        EXPECT_EQ(loadedAgain.textureSlots[7].jp2Data, loaded.textureSlots[7].jp2Data);
    }
}

// Beside a JPEG 2000 texture all heights are stored in that way, but without loss.
TEST(TextureBlocks, MixedKinds) {
    SceneRecord scene, loaded;
    FillScene(scene);
    SetPixels(scene.textureSlots[0], MakePicture(40, 40));
    scene.textureSlots[0].jp2Data = EncodeJp2Memory(*scene.textureSlots[0].picture.Held(), 50);
    Load(loaded, Save(scene));
    EXPECT_EQ(loaded.textureSlots[0].jp2Data, scene.textureSlots[0].jp2Data);
    EXPECT_EQ(loaded.textureSlots[3].encodedData, scene.textureSlots[3].encodedData);
    EXPECT_EQ(loaded.bumpSlots[3].picture.Held()->pixels,
              scene.bumpSlots[3].picture.Held()->pixels);
}

TEST(TextureBlocks, PreparedForSaving) {
    SceneRecord scene;
    SetPixels(scene.textureSlots[2], MakePicture(4, 4));
    for (const auto& [x, y, red] :
         {std::tuple{2, 2, 10}, {3, 2, 20}, {2, 3, 30}, {1, 2, 40}, {2, 1, 51}}) {
        scene.textureSlots[2].picture.EditHeld().pixels[(y * 4 + x) * 4] =
            static_cast<uint8_t>(red);
    }
    std::string error;
    EXPECT_TRUE(PrepareTexturesForSaving(scene, {.objectsOnly = true}, error));
    EXPECT_FALSE(scene.bumpSlots[2].used);
    EXPECT_TRUE(PrepareTexturesForSaving(scene, {}, error));
    EXPECT_EQ(scene.textureSlots[2].averageColor & 255, 30u);
    EXPECT_FALSE(scene.textureSlots[2].encodedData.empty());
    EXPECT_EQ(scene.bumpSlots[2].picture->width, 16);
    scene.textureSlots[9].used = true;
    EXPECT_FALSE(PrepareTexturesForSaving(scene, {}, error));
    EXPECT_NE(error.find("Texture 9"), std::string::npos);
}

// Without them, the project would open without its finished light.
TEST(TextureBlocks, FacesWithoutATextureGetAWhiteOne) {
    constexpr int missing = 7;
    SceneRecord scene;
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 1, 1, 1);
    SetAllFaceTextures(*box, missing);
    AddAddedObject(scene, std::move(box));
    Save(scene);
    EXPECT_FALSE(scene.textureSlots[missing].used) << "those of a bank would give way to it";
    FillScene(scene);
    Save(scene);
    EXPECT_TRUE(scene.textureSlots[missing].used && scene.bumpSlots[missing].used);
}

TEST(TextureBlocks, OlderForms) {
    const std::vector<uint8_t> png = EncodePngRgb(MakePicture(40, 40), 2);
    const std::vector<uint8_t> jp2 = EncodeJp2Memory(MakePicture(40, 40), 90);
    // Without the word on how a texture is stored, the header tells it.
    for (const bool isJpeg2000 : {false, true}) {
        const std::vector<uint8_t>& picture = isJpeg2000 ? jp2 : png;
        MemoryWriteStream stream;
        WriteInt32(stream, -2);
        WriteInt32(stream, 4);
        WriteInt32(stream, 100); // opacity, and no glow
        WriteInt32(stream, static_cast<int64_t>(picture.size()));
        WriteBytes(stream, picture);
        WriteInt32(stream, -1);
        SceneRecord scene;
        Load(scene, {.header = {.texturesVersion = 1, .jpeg2000Textures = isJpeg2000},
                     .bytes = stream.bytes});
        EXPECT_EQ(scene.textureSlots[4].picture->width, 40);
    }
    // Heights as they are.
    MemoryWriteStream stream;
    for (const int number : {4, 40, 40, 1}) {
        WriteInt32(stream, number);
    }
    WriteBytes(stream, MakePicture(40, 40, true).pixels);
    WriteInt32(stream, -1);
    SceneRecord scene;
    Load(scene, {.header = {.bumpMapsVersion = 2, .streamMode = 0}, .bytes = stream.bytes});
    EXPECT_EQ(scene.bumpSlots[4].picture.Held()->pixels, MakePicture(40, 40, true).pixels);
}

TEST(TextureBlocks, DamagedNumbers) {
    struct Case {
        const char* name;
        std::vector<int> numbers; // of a raw texture
    };
    for (const Case& c : {Case{"slot", {448, 0, 100, 1, 1, 0, -1}},
                          {"size", {0, 0, 100, 0x10000, 0x10000, 0, -1}},
                          {"negative size", {0, 0, 100, -1, -1, 0, -1}}}) {
        MemoryWriteStream stream;
        for (const int number : c.numbers) {
            WriteInt32(stream, number);
        }
        const ProjectHeader header = {.texturesVersion = 2, .rawTextures = 1};
        EXPECT_FALSE(ReadBlocksFrom(header, stream.bytes, {ReadTextures}).error.empty()) << c.name;
    }
}

TEST(TextureBlocks, PlacedBehindThoseOfTheScene) {
    SceneRecord source;
    FillScene(source);
    const WrittenBlocks written = Save(source);
    SceneRecord scene;
    ASSERT_TRUE(TextureImageSet(scene, 3, MakePicture(20, 20), {}));
    Load(scene, written, {.textures = 10, .options = {.merge = true}});
    EXPECT_EQ(scene.textureSlots[3].picture->width, 20);
    EXPECT_EQ(scene.textureSlots[13].picture->width, 100);
    EXPECT_EQ(scene.bumpSlots[13].picture->width, 48);
    // Textures of a bank stay under objects that come without theirs.
    Load(scene, written, {.options = {.objectsOnly = true}});
    EXPECT_EQ(scene.textureSlots[3].picture->width, 20);
    Load(scene, {});
    EXPECT_EQ(scene.textureSlots[3].picture->width, 20);

    ProjectReader reader = {.file = {.data = written.bytes}, .options = {.withTextures = false}};
    reader.project.header = written.header;
    EXPECT_TRUE(ReadTextures(reader) && ReadBumpMaps(reader));
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    EXPECT_FALSE(reader.project.scene->textureSlots[3].used);
}

// Their pixels were let go before the project was saved.
TEST(TextureBlocks, EmptyRawPictures) {
    MemoryWriteStream stream;
    for (const int number : {5, 0, 100, 0, 0, -1, 5, 0, 16, -1}) {
        WriteInt32(stream, number);
    }
    const ProjectHeader header = {.texturesVersion = 2, .bumpMapsVersion = 2, .rawTextures = 1};
    const ProjectReader reader = ReadBlocksFrom(header, stream.bytes, {ReadTextures, ReadBumpMaps});
    EXPECT_EQ(reader.error, "");
    EXPECT_FALSE(reader.project.scene->textureSlots[5].used);
    EXPECT_FALSE(reader.project.scene->bumpSlots[5].used);
}
