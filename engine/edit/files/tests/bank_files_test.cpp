#include "engine/edit/files/bank_files.h"

#include <gtest/gtest.h>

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
    mesh.faces[0].n2 = 3;
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 2, mesh));
    EXPECT_EQ(ReadObjectBank(folder.Path(), 2), nullptr);
}
