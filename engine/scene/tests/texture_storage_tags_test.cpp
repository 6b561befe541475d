#include "engine/scene/texture_storage_tags.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

TEST(TextureStorageTags, DetailsThatTextsAskFor) {
    struct Case {
        const char* text;
        unsigned texture, bump;
    };
    for (const Case& c : {Case{"TEXTURE COMPRESSED NO POKE", 3, 2},
                          {"BUMP COMPRESSED UNPEEKABLE", 2, 3},
                          {"TEXTURE BUMP COMPRESSED", 1, 1},
                          {"NO PEEK NO POKE", 4, 4},
                          {"texture compressed", 0, 0}}) {
        SceneRecord scene;
        Object3D object;
        object.faces.resize(3);
        object.faces[0].nt = 5;
        object.faces[1].nt = -1;
        object.faces[2].nt = textureSlotCount;
        ApplyTextureStorageTags(scene, c.text, object);
        EXPECT_EQ(scene.slotExtras[5].textureDetailsRequest, c.texture) << c.text;
        EXPECT_EQ(scene.slotExtras[5].bumpDetailsRequest, c.bump) << c.text;
        // The first object that asks for something gets it.
        ApplyTextureStorageTags(scene, "TEXTURE AND BUMP COMPRESSED UNPEEKABLE", object);
        EXPECT_EQ(scene.slotExtras[5].textureDetailsRequest, c.texture == 0 ? 3 : c.texture);
    }
}

TEST(TextureStorageTags, ANewTextShowsLargeTexturesByPreviews) {
    SceneRecord scene;
    for (const int slot : {3, 4}) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, slot == 3 ? 2048 : 1024, 2048));
        ASSERT_TRUE(TextureImageSet(scene, slot, picture, {}));
        auto object = std::make_unique<Object3D>();
        object->faces.resize(1);
        object->faces[0].nt = static_cast<int16_t>(slot);
        AddAddedObject(scene, std::move(object));
    }
    ReleaseLoadData(scene); // as after opening a project
    for (const char* text : {"TEXTURE COMPRESSED", ""}) {
        for (const auto& object : scene.addedObjects) {
            object->objectText = text;
        }
        ApplyAddedTextureStorageModes(scene);
        EXPECT_EQ(scene.textureSlots[3].preview.width, *text != 0 ? 512 : 0);
        EXPECT_EQ(scene.textureSlots[4].preview.width, 0);
    }
}

TEST(TextureStorageTags, AnInstanceAsksForWhatItShows) {
    SceneRecord scene;
    for (const int16_t slot : {3, 4}) {
        auto object = std::make_unique<Object3D>();
        object->faces.resize(1);
        object->faces[0].nt = slot;
        AddAddedObject(scene, std::move(object));
    }
    scene.addedObjects[1]->impostorIndex = 0;
    scene.addedObjects[1]->objectText = "NO PEEK";
    ApplyAddedTextureStorageModes(scene);
    EXPECT_NE(scene.slotExtras[3].textureDetailsRequest, 0u);
    EXPECT_EQ(scene.slotExtras[4].textureDetailsRequest, 0u);
}
