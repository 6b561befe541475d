#include "engine/scene/outdated_levels.h"

#include "engine/mesh/face_tags.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/mesh/weld.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/shapes/primitives.h"

namespace {

void DeleteHalf(Object3D& mesh) {
    mesh.faces.resize(mesh.faces.size() / 2);
}

void MoveAway(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.x += 1;
    }
}

void Round(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.x *= 1 + 1.0f / 32768;
    }
}

void Weld(Object3D& mesh) {
    const auto welded = MergeCloseVerticesWith(mesh, 0.001f, 0.001f);
    ASSERT_LT(welded->vertices.size(), mesh.vertices.size());
    mesh.vertices = welded->vertices;
    mesh.faces = welded->faces;
}

void Flip(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.x = -vertex.x;
    }
}

} // namespace

// A level may stay as long as it shows what the object does, however its mesh is built.
TEST(OutdatedLevels, GoWithAnotherShapeMappingOrTexture) {
    struct Case {
        const char* name;
        void (*edit)(Object3D& mesh);
        bool withLevel, stays;
    };
    for (const Case& c :
         {Case{"nothing", [](Object3D&) {}, false, true}, Case{"welded", Weld, false, true},
          Case{"rounded for packing", Round, false, true},
          Case{"half is gone", DeleteHalf, false, false},
          Case{"moved alone", MoveAway, false, false}, Case{"moved together", MoveAway, true, true},
          Case{"another texture", [](Object3D& mesh) { SetAllFaceTextures(mesh, 5); }, false,
               false},
          Case{"mirrored map",
               [](Object3D& mesh) {
                   for (ObjectVertex& vertex : mesh.vertices) {
                       vertex.u = 1 - vertex.u;
                   }
               },
               false, false}}) {
        SCOPED_TRACE(c.name);
        SceneRecord scene;
        auto mesh = std::make_unique<Object3D>();
        CreateBoxMesh(*mesh, 1, 2, 3);
        mesh->vertices.insert(mesh->vertices.end(), mesh->vertices.begin(), mesh->vertices.end());
        for (int i = 0; i < FaceCount(*mesh); i += 2) { // a seam that welding closes
            const int half = VertexCount(*mesh) / 2;
            ObjectFace& face = mesh->faces[i];
            SetFaceIndices(face, face.n0 + half, face.n1 + half, face.n2 + half);
        }
        mesh->lod = DuplicateObject3D(*mesh);
        AddAddedObject(scene, std::move(mesh));
        LevelLooks looks;
        NoteDetailLevels(scene, looks);
        Object3D& object = *scene.addedObjects[0];
        c.edit(object);
        if (c.withLevel) {
            c.edit(*object.lod);
        }
        object.changed = true;
        EXPECT_EQ(DropOutdatedLevels(scene, looks), c.stays ? 0 : 1);
        EXPECT_EQ(object.lod != nullptr, c.stays);
    }
}

// A plain box stands for anything, and looks the same when it is flipped along.
TEST(OutdatedLevels, StayWhenEvenOnesAreFlipped) {
    for (const bool withLevel : {false, true}) {
        SCOPED_TRACE(withLevel);
        SceneRecord scene;
        auto mesh = std::make_unique<Object3D>();
        CreateBoxMesh(*mesh, 1, 2, 3);
        mesh->lod = DuplicateObject3D(*mesh);
        for (ObjectVertex& vertex : mesh->vertices) {
            vertex.y *= vertex.x > 0 ? 2.0f : 1.0f;
        }
        AddAddedObject(scene, std::move(mesh));
        LevelLooks looks;
        NoteDetailLevels(scene, looks);
        Object3D& object = *scene.addedObjects[0];
        Flip(object);
        if (withLevel) {
            Flip(*object.lod);
        }
        object.changed = true;
        EXPECT_EQ(DropOutdatedLevels(scene, looks), withLevel ? 0 : 1);
    }
}

TEST(OutdatedLevels, StayWhenAnotherVertexKeyIsShown) {
    SceneRecord scene;
    auto mesh = std::make_unique<Object3D>();
    CreateBoxMesh(*mesh, 1, 2, 3);
    mesh->lod = DuplicateObject3D(*mesh);
    for (const float height : {1.0f, 2.0f}) {
        VertexKey& key = mesh->keys.emplace_back();
        for (const ObjectVertex& vertex : mesh->vertices) {
            key.vertices.push_back({{vertex.x, height * vertex.y, vertex.z}, vertex.normal});
        }
    }
    AddAddedObject(scene, std::move(mesh));
    LevelLooks looks;
    NoteDetailLevels(scene, looks);
    ApplyAnimationKey(*scene.addedObjects[0], 1);
    EXPECT_EQ(DropOutdatedLevels(scene, looks), 0);
}
