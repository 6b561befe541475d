#include "engine/edit/files/bank_files.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/edit/textures/stock_textures.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(BankFiles, KeepAMeshAndRefuseDamage) {
    const TemporaryFolder folder(testing::TempDir());
    Object3D mesh;
    AllocateVerticesAndFaces(mesh, 3, 1);
    mesh.vertices[1].x = mesh.vertices[2].y = 2;
    mesh.vertices[2].v = 0.5f;
    mesh.faces[0].n1 = 1;
    mesh.faces[0].n2 = 2;
    mesh.faces[0].nt = -1;
    mesh.faces[0].ref = 200;
    for (const char* name : {"a", "bc", "d"}) {
        mesh.keys.push_back({name, std::vector<KeyVertex>(3)});
    }
    mesh.keys[2].vertices[1].position.z = 7;
    EXPECT_EQ(ReadObjectBank(folder.Path(), 2), nullptr);
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh));

    const std::unique_ptr<Object3D> read = ReadObjectBank(folder.Path(), 2);
    ASSERT_NE(read, nullptr);
    EXPECT_EQ(read->vertices[2].v, 0.5f);
    EXPECT_EQ(read->faces[0].nt, -1);
    EXPECT_EQ(read->faces[0].ref, 200);
    EXPECT_FLOAT_EQ(read->faces[0].normal.z, -1);
    ASSERT_EQ(read->keys.size(), 3);
    EXPECT_EQ(read->keys[1].name, "bc");
    EXPECT_EQ(read->keys[2].vertices[1].position.z, 7);

    const std::string path = folder.Path() + "/bank2.tmp";
    const std::vector<uint8_t> bytes = ReadWholeFile(path).value();
    ASSERT_EQ(bytes.size(), 32 + 6 + 3 * 20 + 9 * 12 + 32);
    for (size_t size = 0; size < bytes.size(); size++) {
        ASSERT_TRUE(SaveWholeFile(path, std::span(bytes).first(size), Durability::Scratch));
        EXPECT_EQ(ReadObjectBank(folder.Path(), 2), nullptr) << size;
    }
    mesh.vertices[1].normal = {1, 0, 0};
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh));
    EXPECT_EQ(ReadObjectBank(folder.Path(), 2)->vertices[1].normal, (Vec3{1, 0, 0}));

    mesh.vertices[1].x = mesh.keys[2].vertices[1].position.z = std::nanf("");
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh));
    const std::unique_ptr<Object3D> repaired = ReadObjectBank(folder.Path(), 2);
    EXPECT_EQ(repaired->vertices[1].x, 0);
    EXPECT_EQ(repaired->keys[2].vertices[1].position.z, 0);

    StockTexture texture;
    const ImageBuffer picture = {{1, 2, 3, 255, 4, 5, 6, 255}, 2, 1, true};
    texture.picture.used = texture.relief.used = true;
    texture.picture.picture = picture;
    texture.relief.picture = ImageBuffer{{7, 8}, 2, 1, false, true};
    const std::map<int, StockTexture> textures = {{5, texture}};
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh, &textures));
    std::map<int, StockTexture> kept;
    ASSERT_NE(ReadObjectBank(folder.Path(), 2, &kept), nullptr);
    ASSERT_TRUE(kept.contains(5));
    SceneTextureSlot slot;
    static_cast<KeptTextureSlot&>(slot) = kept[5].picture;
    EXPECT_EQ(SlotPixels(slot)->pixels, picture.pixels);
    EXPECT_EQ(kept[5].relief.picture.Held()->pixels, (std::vector<uint8_t>{7, 8}));
    const std::vector<uint8_t> whole = ReadWholeFile(path).value();
    for (size_t cut = 1; cut < 100; cut++) {
        ASSERT_TRUE(
            SaveWholeFile(path, std::span(whole).first(whole.size() - cut), Durability::Scratch));
        EXPECT_EQ(ReadObjectBank(folder.Path(), 2), nullptr) << cut;
    }

    // While a project is loaded, its slots have only their stored copies.
    StockTexture loading, damaged;
    loading.picture.used = damaged.picture.used = true;
    loading.picture.encodedData = kept[5].picture.encodedData;
    damaged.picture.encodedData = std::vector<uint8_t>{1, 2, 3};
    const std::map<int, StockTexture> unread = {{6, loading}, {7, damaged}};
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh, &unread));
    ASSERT_NE(ReadObjectBank(folder.Path(), 2, &kept), nullptr);
    EXPECT_EQ(kept.size(), 1u);
    EXPECT_EQ(kept[6].picture.picture->width, 2);

    mesh.faces[0].n2 = 3;
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh));
    EXPECT_EQ(ReadObjectBank(folder.Path(), 2), nullptr);
}
