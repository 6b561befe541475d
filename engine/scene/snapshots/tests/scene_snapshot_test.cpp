#include "engine/scene/snapshots/scene_snapshot.h"

#include <gmock/gmock.h>

#include "engine/render/render_device.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/derived_data.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/projects/tests/whole_project_fixture.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/snapshots/object_snapshots.h"
#include "engine/scene/texture_loading.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/basics/random.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"
#include "platform/gpu/recording_gpu.h"

using testing::ElementsAre;

namespace {

// A project that has everything, as the editor has it open.
struct OpenScene {
    explicit OpenScene(unsigned loadFlags = 0) {
        device.gpu = std::make_unique<RecordingGpuDevice>();
        CreateLightProjection(device);
        scene.device = &device;
        Project project = MakeProject();
        project.scene->addedObjects[2]->objectText = "IMPOSTOR 1";
        project.scene->addedObjects[0]->name = "NAV3";
        std::string error;
        EXPECT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
        EXPECT_TRUE(LoadProjectFile(scene, path, {.flags = loadFlags | keepEffectSet}).placement);
        UpdateScene(scene);
    }

    std::vector<uint8_t> Saved() {
        std::string error;
        EXPECT_TRUE(SaveProjectFile(scene, path, {}, error)) << error;
        return ReadWholeFile(path).value_or(std::vector<uint8_t>());
    }

    TemporaryFolder folder{testing::TempDir()};
    std::string path = JoinPath(folder.Path(), "a.ovq");
    RenderDevice device;
    SceneRecord scene;
};

std::string Described(const SceneChanges& c) {
    const std::pair<bool, const char*> parts[] = {{c.tables, "tables"},
                                                  {!c.meshes.empty(), "meshes"},
                                                  {!c.objects.empty(), "objects"},
                                                  {!c.skeletons.empty(), "skeletons"},
                                                  {!c.textures.empty(), "textures"},
                                                  {c.lights, "lights"},
                                                  {c.lightmaps, "lightmaps"},
                                                  {c.plants, "plants"},
                                                  {c.links, "links"},
                                                  {c.keyframes, "keyframes"},
                                                  {c.settings, "settings"},
                                                  {c.packedFiles, "files"},
                                                  {c.scripts, "scripts"},
                                                  {c.thumbnail, "thumbnail"},
                                                  {c.selection, "selection"},
                                                  {c.camera, "camera"}};
    std::string text;
    for (const auto& [differs, name] : parts) {
        text += differs ? (text.empty() ? "" : " ") + std::string(name) : "";
    }
    return text;
}

SceneChanges ChangesSince(const SceneSnapshot& snapshot, const SceneRecord& scene) {
    return CompareSnapshots(snapshot, TakeSnapshot(scene, snapshot));
}

void Bake(SceneRecord& scene) {
    scene.worldStates[1].smoothing = 0;
    std::optional<BakedWorld> baked = BakeWorld(scene);
    ShowBakedWorld(scene, *baked);
}

struct Edit {
    const char* name;
    const char* changes; // among others, if it ends in a blank
    void (*run)(SceneRecord&);
};

// None of them sets `changed`.
const Edit edits[] = {
    {"vertex", "meshes", [](SceneRecord& s) { s.worldObjects[0]->vertices[3].x += 1; }},
    {"face less", "meshes", [](SceneRecord& s) { s.worldObjects[1]->faces.pop_back(); }},
    {"vertex key", "meshes", [](SceneRecord& s) { s.worldObjects[3]->keys.pop_back(); }},
    {"detail", "meshes", [](SceneRecord& s) { s.addedObjects[1]->lod.reset(); }},
    {"place", "objects", [](SceneRecord& s) { s.addedObjects[1]->ry = 90; }},
    {"smoothing", "objects", [](SceneRecord& s) { s.worldStates[0].smoothing = 2; }},
    {"tag", "objects", [](SceneRecord& s) { s.addedStates[0].scriptTag = 1; }},
    {"pose", "skeletons",
     [](SceneRecord& s) { EditKeyPose(*s.worldSkeletons[2], 5, 1).euler.x = 9; }},
    {"bone list", "skeletons", [](SceneRecord& s) { s.worldStates[2].boneList.reset(); }},
    {"paint", "textures", [](SceneRecord& s) { EditSlotPixels(s.textureSlots[2]).pixels[0] = 99; }},
    {"heights", "textures", [](SceneRecord& s) { EditSlotPixels(s.bumpSlots[7]).pixels[0] = 99; }},
    {"no texture", "textures", [](SceneRecord& s) { FreeSceneTextureAndBump(s, 7); }},
    {"new texture", "textures", [](SceneRecord& s) { (void)TextureImageBlank(s, 0, 8); }},
    {"lamp", "lights", [](SceneRecord& s) { s.lights[0].fixed.position.x = 5; }},
    {"no lamp", "lights ", [](SceneRecord& s) { DeleteSceneLight(s, 0); }},
    {"daylight", "lights",
     [](SceneRecord& s) {
         s.lightDirection = {0, 1, 0};
     }},
    {"plant", "plants", [](SceneRecord& s) { s.vegetals[0].displayed->position.x = 9; }},
    {"link", "links", [](SceneRecord& s) { AddAddedObjectLink(s, 1, 2, {}); }},
    {"key", "keyframes",
     [](SceneRecord& s) { s.keyframeTrack.addedObjects[1].keys[2].morphKey = 1; }},
    {"description", "settings", [](SceneRecord& s) { s.description += "!"; }},
    {"file", "files",
     [](SceneRecord& s) {
         s.packedFiles[0].data = {1, 2, 4};
     }},
    {"script", "scripts", [](SceneRecord& s) { s.scripts[2] = "int a;"; }},
    {"thumbnail", "thumbnail", [](SceneRecord& s) { s.thumbnailPng.clear(); }},
    {"camera", "camera", [](SceneRecord& s) { s.orbitAngles.yaw++; }},
    {"current", "selection",
     [](SceneRecord& s) {
         s.selectedObjectIndex = {1, 2};
     }},
    {"marked", "selection", [](SceneRecord& s) { s.worldStates[1].selected = true; }},
    {"face", "selection", [](SceneRecord& s) { s.worldObjects[1]->faces[2].mark = 1; }},
    {"vertices", "selection", [](SceneRecord& s) { s.worldObjects[1]->vertices[2].keyFlag ^= 1; }},
    {"new object", "tables",
     [](SceneRecord& s) {
         AddBox(s, {}, {1, 1, 1});
     }},
    {"room gone", "tables ", [](SceneRecord& s) { DeleteWorldObject(s, 0); }},
    {"figure gone", "tables ", [](SceneRecord& s) { DeleteWorldObject(s, 2); }},
    {"source gone", "tables ", [](SceneRecord& s) { DeleteAddedObject(s, 1); }},
    {"to added", "tables ",
     [](SceneRecord& s) {
         ConvertObject(s, {false, 2});
     }},
    {"to world", "tables ",
     [](SceneRecord& s) {
         ConvertObject(s, {true, 1});
     }},
    {"order", "tables ",
     [](SceneRecord& s) {
         MoveObjectInTable(s, {false, 3}, 0);
     }},
    {"bake", "lightmaps ", Bake},
    {"no light", "lightmaps ", ResetLightmapsAndBsp},
    {"all gone", "textures ", [](SceneRecord& s) { EmptyScene(s); }},
};

} // namespace

TEST(SceneSnapshot, EachEditIsSeenAndUndone) {
    OpenScene open;
    SceneRecord& scene = open.scene;
    const std::vector<uint8_t> saved = open.Saved();
    const size_t tileCount = open.device.lightmapAtlas.tiles.size();
    SceneSnapshot last;
    for (const Edit& edit : edits) {
        SCOPED_TRACE(edit.name);
        const SceneSnapshot before = TakeSnapshot(scene, last);
        edit.run(scene);
        last = TakeSnapshot(scene, before);
        const SceneChanges changes = CompareSnapshots(before, last);
        if (std::string_view(edit.changes).ends_with(' ')) {
            EXPECT_THAT(Described(changes) + " ", testing::HasSubstr(edit.changes));
        } else {
            EXPECT_EQ(Described(changes), edit.changes);
        }
        MarkChangedMeshes(scene, changes);
        EXPECT_GE(UpdateScene(scene).measured.size(), changes.meshes.size());

        RestoreSnapshot(scene, before);
        UpdateScene(scene);
        EXPECT_EQ(Described(ChangesSince(before, scene)), "");
        EXPECT_TRUE(open.Saved() == saved);
        EXPECT_EQ(open.device.lightmapAtlas.tiles.size(), tileCount);
        EXPECT_EQ(open.device.lights[0].position.x, 1);
        for (const WorldObjectState& state : scene.worldStates) {
            EXPECT_NE(state.buffer, nullptr);
        }
    }
}

TEST(SceneSnapshot, DragsGoBackWithoutCopies) {
    OpenScene open;
    SceneRecord& scene = open.scene;
    Object3D& mesh = *scene.worldObjects[0];
    mesh.faces[0].neighbour = {1, 2, 3};
    const std::vector<uint8_t> saved = open.Saved();
    const SceneSnapshot before = TakeSnapshot(scene, {});
    const auto goBack = [&] {
        mesh.changed = true;
        RestoreSnapshot(scene, before, {.readsMarkedMeshesOnly = true});
        EXPECT_TRUE(open.Saved() == saved);
    };
    mesh.vertices[3].x += 1;
    mesh.faces[0].normal.x += 1;
    goBack();
    EXPECT_EQ(mesh.faces[0].neighbour[0], 1); // its corners are the same
    std::swap(mesh.faces[0].n0, mesh.faces[0].n1);
    goBack();
    EXPECT_EQ(mesh.faces[0].neighbour[0], -1);
    mesh.faces.pop_back();
    mesh.vertices.emplace_back();
    goBack();
}

// Baked copies would go on showing the old shape, unless the edit changed them as well.
TEST(SceneSnapshot, BakedCopiesGoWithTheShapeTheyWereMadeFrom) {
    struct Case {
        const char* name;
        void (*run)(SceneRecord&);
        bool isOutdated;
    };
    for (const Case& c :
         {Case{"moved", [](SceneRecord& s) { s.worldObjects[1]->vertices[3].x += 1; }, true},
          Case{"textured", [](SceneRecord& s) { s.worldObjects[1]->faces[0].nt = 9; }, true},
          Case{"smoothed", [](SceneRecord& s) { s.worldStates[1].smoothing ^= 1; }, true},
          Case{"selected", [](SceneRecord& s) { s.worldObjects[1]->faces[0].tag = 9; }, false},
          Case{"shown on the copy",
               [](SceneRecord& s) {
                   s.worldObjects[1]->faces[0].nt = s.worldStates[1].precalculated->faces[0].nt = 9;
               },
               false}}) {
        SCOPED_TRACE(c.name);
        OpenScene open;
        SceneRecord& scene = open.scene;
        Bake(scene);
        UpdateScene(scene);
        const SceneSnapshot before = TakeSnapshot(scene, {});
        c.run(scene);
        EXPECT_EQ(DropOutdatedBakedCopies(scene, ChangesSince(before, scene)), c.isOutdated);
        EXPECT_EQ(scene.worldStates[1].precalculated == nullptr, c.isOutdated);
        EXPECT_NE(scene.worldStates[0].precalculated, nullptr);
        UpdateScene(scene);
        EXPECT_NE(scene.worldStates[1].buffer, nullptr);
        RestoreSnapshot(scene, before);
        EXPECT_NE(scene.worldStates[1].precalculated, nullptr);
    }
}

// Many steps back, and to any earlier or later state at once.
TEST(SceneSnapshot, RandomChangesOfTheTables) {
    OpenScene open;
    SceneRecord& scene = open.scene;
    RandomGenerator random;
    const auto below = [&](int count) { return count > 0 ? NextRandom(random) % count : 0; };
    std::vector<SceneSnapshot> states = {TakeSnapshot(scene, {})};
    for (int step = 0; step < 300; step++) {
        const bool added = below(2) == 1;
        const int count = added ? AddedObjectCount(scene) : WorldObjectCount(scene);
        const ObjectRef object = {added, below(count)};
        const int action = count > 0 ? below(6) : 0;
        if (action == 0) {
            AddBox(scene, {static_cast<float>(step), 0, 0}, {1, 1, 1});
        } else if (action == 1) {
            DeleteObjects(scene, {&object, 1});
        } else if (action == 2) {
            ConvertObject(scene, object);
        } else if (action == 3) {
            MoveObjectInTable(scene, object, below(count));
        } else if (action == 4) {
            ObjectOf(scene, object).vertices[0].y += 1;
        } else {
            const SceneSnapshot& wanted = states[below(static_cast<int>(states.size()))];
            RestoreSnapshot(scene, wanted);
            ASSERT_EQ(Described(CompareSnapshots(wanted, TakeSnapshot(scene, {}))), "") << step;
        }
        UpdateScene(scene);
        states.push_back(TakeSnapshot(scene, states.back()));
    }
}

TEST(SceneSnapshot, UndoLeavesTheOthersAlone) {
    OpenScene open;
    SceneRecord& scene = open.scene;
    const SceneSnapshot before = TakeSnapshot(scene, {});
    const Object3D* last = scene.worldObjects[3].get();
    DeleteWorldObject(scene, 2);
    scene.worldObjects[2]->x += 1;
    scene.addedObjects[0]->faces[0].mark = 1;
    const SceneChanges step = ChangesSince(before, scene);
    UpdateScene(scene);

    scene.scripts[0] = "typed later";
    scene.orbitAngles.yaw = 7;
    RestoreSnapshot(scene, before, ChangedByStep(step));
    EXPECT_THAT(UpdateScene(scene).rebuilt, ElementsAre(ObjectRef{false, 2}));
    EXPECT_EQ(scene.worldObjects[3].get(), last);
    EXPECT_EQ(Described(ChangesSince(before, scene)), "scripts camera");
}

TEST(SceneSnapshot, WhatWasWrittenSinceTheStepStays) {
    OpenScene open;
    SceneRecord& scene = open.scene;
    scene.scripts = {"own", "second"};
    scene.packedFiles = {{"a.shd", {'1'}}, {"b.shd", {'1'}}};
    const SceneSnapshot before = TakeSnapshot(scene, {});
    scene.scripts[0] = "template";
    scene.packedFiles[1].data = {'2'};
    const SceneSnapshot left = TakeSnapshot(scene, before);
    const SceneChanges step = CompareSnapshots(before, left);

    scene.scripts[1] = "typed later";
    scene.packedFiles[0].data = {'3'};
    scene.packedFiles[1].extracted.path = "copy of b.shd";
    scene.scriptParameters[2] = 42;
    RestoreSnapshot(scene, before, ChangedByStep(step, left));
    EXPECT_EQ(scene.scripts[0], "own");
    EXPECT_EQ(scene.scripts[1], "typed later");
    EXPECT_EQ(scene.packedFiles[0].data[0], '3');
    EXPECT_EQ(scene.packedFiles[1].data[0], '1');
    EXPECT_EQ(scene.packedFiles[1].extracted.path, "copy of b.shd");
    EXPECT_EQ(scene.scriptParameters[2], 42);
}

TEST(SceneSnapshot, WhatIsNoChange) {
    OpenScene open(decodeTexturesLater);
    SceneRecord& scene = open.scene;
    scene.worldObjects[0]->planes[5].x = std::numeric_limits<float>::quiet_NaN();
    const SceneSnapshot before = TakeSnapshot(scene, {});
    while (LoadDeferredTextures(scene)) {
    }
    open.Saved();
    scene.worldObjects[1]->vertices[0].calcPosition.x = 5;
    ASSERT_GT(SwapObjectOut(*scene.worldObjects[3]), 0u);
    EXPECT_EQ(Described(ChangesSince(before, scene)), "");

    // The snapshot has only the stored copy.
    const std::vector<uint8_t> pixels = scene.textureSlots[2].picture.Held()->pixels;
    EditSlotPixels(scene.textureSlots[2]).pixels[0]++;
    RestoreSnapshot(scene, before);
    EXPECT_EQ(scene.textureSlots[2].picture.Held()->pixels, pixels);
}

TEST(SceneSnapshot, CanBeSavedWithoutTheScene) {
    OpenScene open;
    const std::vector<uint8_t> saved = open.Saved();
    const std::unique_ptr<SceneRecord> copy = SceneOfSnapshot(TakeSnapshot(open.scene, {}));
    copy->header = open.scene.header;
    copy->shadersMethod = open.scene.shadersMethod;
    copy->glowTextures = open.scene.glowTextures;
    copy->keepTexturePixels = open.scene.keepTexturePixels;
    std::string error;
    ASSERT_TRUE(SaveProjectFile(*copy, open.path, {}, error)) << error;
    EXPECT_EQ(ReadWholeFile(open.path), saved);
}

TEST(SceneSnapshot, OneVertexCostsOnePiece) {
    std::vector<ObjectVertex> vertices(40 * pieceLength + 5);
    const auto before = TakePieces<KeptVertex>(vertices, {});
    vertices[20 * pieceLength].u = 1;
    const auto after = TakePieces(vertices, before);
    for (size_t i = 0; i < before.Pieces().size(); i++) {
        EXPECT_EQ(after.Pieces()[i] == before.Pieces()[i], i != 20) << i;
    }
    EXPECT_EQ(OwnBytes(before, after), pieceLength * sizeof(KeptVertex));
    vertices.resize(3);
    RestorePieces(vertices, after, TakePieces(vertices, after));
    EXPECT_EQ(TakePieces(vertices, after), after);
}
