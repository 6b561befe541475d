#include "engine/scene/texture_use.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/script_textures.h"
#include "engine/scene/vegetation_object.h"

namespace {

std::unique_ptr<Object3D> MeshWithTexture(int texture, int second = 0) {
    auto mesh = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*mesh, 3, 1);
    SetFaceIndices(mesh->faces[0], 0, 1, 2);
    mesh->faces[0].nt = static_cast<int16_t>(texture);
    mesh->faces[0].nt2 = static_cast<int16_t>(second);
    return mesh;
}

std::vector<int> NumbersOf(const TextureFlags& flags) {
    std::vector<int> numbers;
    for (int i = 0; i < textureSlotCount; i++) {
        if (flags[i]) {
            numbers.push_back(i);
        }
    }
    return numbers;
}

} // namespace

TEST(TextureUse, WhateverShowsThem) {
    SceneRecord scene;
    AddWorldObject(scene, MeshWithTexture(noTexture));
    AddWorldObject(scene, MeshWithTexture(-1), std::make_unique<Skeleton>());
    scene.worldStates[1].secondTexture = 7;
    auto crate = MeshWithTexture(3, 4);
    crate->lod = MeshWithTexture(5);
    crate->objectText = "INIT: SPOTLIGHT 1 1 1 NT 12 RAD 2\nPAINT 9";
    AddAddedObject(scene, std::move(crate));
    auto mirror = MeshWithTexture(20, 21);
    mirror->envMapped = true;
    AddAddedObject(scene, std::move(mirror));
    EXPECT_EQ(NumbersOf(FindShownTextures(scene)), (std::vector<int>{3, 5, 7, 12, 20, 21}));
}

// Texture 5 was erased: the next new one would dress the crate.
TEST(TextureUse, NewOnesGetNumbersThatNothingShows) {
    SceneRecord scene;
    EXPECT_EQ(FindFreeSlot(scene), textureOfNewObjects + 1);
    for (const int used : {0, 1, 2, 3, 4}) {
        scene.textureSlots[used].used = true;
    }
    AddAddedObject(scene, MeshWithTexture(5));
    EXPECT_EQ(FindFreeSlot(scene), 6);
    EXPECT_EQ(FindFreeSlots(scene, 10), 6);
    EXPECT_EQ(FindFreeSlots(scene, textureSlotCount - 5), 5) << "there is no room behind it";
    AddAddedObject(scene, MeshWithTexture(textureSlotCount - 1));
    EXPECT_EQ(FindFreeSlots(scene, 10), 5);
}

TEST(TextureUse, TexturesOfScripts) {
    struct Case {
        const char* name;
        const char* script;
        std::vector<int> numbers;
        bool isComplete = true;
    };
    for (const Case& c : {
             Case{"last argument", "void LOOP()\n{\nsetTexture(object, 12);\n}", {12}},
             Case{"first argument", "quadBlend( 7 , 1, 2, 3);", {7}},
             Case{"nested",
                  "setTexture(getAdded(max(1, 2)), 12); x = peekR(3, f(4), 5) + 1;",
                  {3, 12}},
             Case{"block on one line", "if (a) { setTexture(o, 7); }", {7}},
             Case{"variable", "setTexture(o, nt);", {}, false},
             Case{"comments", "// setTexture(o, 1);\n# setTexture(o, 2);\n/* quad(3); */", {}},
             Case{"text", "print(\"setTexture(o, 5);\"); quad(6);", {6}},
             Case{"another function", "mysetTexture(o, 5); setTextureX(o, 6);", {}},
             Case{"no such slot", "quad(1023); quad(99999999999);", {}},
             Case{"cut off", "quad(1", {}, false},
             Case{"open comment", "quad(1); /* quad(2)", {1}},
             Case{"empty", "", {}},
         }) {
        SCOPED_TRACE(c.name);
        ScriptTextures textures;
        FindScriptTextures(c.script, textures);
        EXPECT_EQ(NumbersOf(textures.named), c.numbers);
        EXPECT_EQ(textures.isComplete, c.isComplete);
    }
}
