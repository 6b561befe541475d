// Edits, baking and texture loading in any order. The address checker watches, too.

#include <map>

#include "engine/mesh/face_tags.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/baking/tests/baking_fixture.h"
#include "engine/scene/derived_data.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_loading.h"
#include "platform/basics/random.h"

namespace {

constexpr int slotCount = 6; // that are used here

// Each object has a mark of its own in its tag, and whatever names it holds that mark, too.
struct RandomEdits : BakingTest {
    int Below(int limit) { return NextRandom(random) % limit; }
    // Now and then one that doesn't exist.
    int AnyOf(int count) { return Below(count + 2) - 1; }
    float Coordinate() { return static_cast<float>(Below(9) - 4); }
    Vec3 AnyPlace() { return {Coordinate(), Coordinate(), Coordinate()}; }

    std::unique_ptr<Object3D> AnyMesh() {
        auto mesh = std::make_unique<Object3D>();
        const int shape = Below(8);
        const auto size = [&] { return static_cast<float>(Below(8)); }; // flat ones, too
        if (shape == 1) {
            CreateConeMesh(*mesh, size(), size(), 5);
        } else if (shape > 1) {
            CreateBoxMesh(*mesh, size(), size(), size());
        }
        InvertFaceOrientationAndNormals(*mesh);
        SetAllFaceTextures(*mesh, static_cast<int16_t>(Below(slotCount)));
        mesh->keys.resize(Below(8) == 0 ? 2 : 0, {"", std::vector<KeyVertex>(VertexCount(*mesh))});
        mesh->status = std::array{roomStatus, solidStatus, exteriorStatus, emitterStatus}[Below(4)];
        mesh->planeCount = Below(6) == 0;
        mesh->planes[0] = {0, 1, 0, Coordinate()};
        PutObject(*mesh, {AnyPlace(), AnyPlace() * (Below(2) * 20.0f)});
        TransformObjectVertices(*mesh);
        return mesh;
    }

    void AddObject(bool isAdded) {
        if (isAdded) {
            AddedObjectState& state = scene.addedStates[AddAddedObject(scene, AnyMesh())];
            state.tag = ++lastMark;
            state.createdInRun = Below(3) == 0;
            return;
        }
        WorldObjectState& state = scene.worldStates[AddWorldObject(
            scene, AnyMesh(), Below(8) == 0 ? std::make_unique<Skeleton>() : nullptr)];
        state.tag = ++lastMark;
        state.smoothing = static_cast<uint8_t>(Below(3));
    }

    void NameAddedObject(int object, int other) {
        if (!IsAddedObject(scene, object) || !IsAddedObject(scene, other)) {
            return;
        }
        const int mark = scene.addedStates[object].tag, otherMark = scene.addedStates[other].tag;
        AddAddedObjectLink(scene, object, other,
                           {static_cast<float>(mark), static_cast<float>(otherMark), 0});
        scene.clones.push_back(
            {.source = other, .kind = CloneKind::AddedObject, .param = otherMark});
        scene.addedObjects[object]->objectText = "IMPOSTOR " + std::to_string(other);
        sourceMarks[mark] = otherMark;
    }

    void EditObjects() {
        const int world = AnyOf(WorldObjectCount(scene)), added = AnyOf(AddedObjectCount(scene));
        scene.selectedObjectIndex = {scene.editTargetAdded ? added : world, -1};
        const std::function<void()> edits[] = {
            [&] { AddObject(false); },
            [&] { AddObject(true); },
            [&] { AddObject(Below(2) == 0); },
            [&] { DeleteWorldObject(scene, world); },
            [&] { DeleteAddedObject(scene, added); },
            [&] {
                (scene.editTargetAdded ? DeleteCurrentAddedObject
                                       : DeleteCurrentWorldObject)(scene);
            },
            [&] { ReplaceWorldObject(scene, world, AnyMesh()); },
            [&] { ReplaceAddedObject(scene, added, AnyMesh()); },
            [&] { NameAddedObject(added, AnyOf(AddedObjectCount(scene))); },
            [&] { scene.editTargetAdded = Below(2) == 0; },
            [&] { AddLamp(AnyPlace(), 1, 0.5f * Below(3)); },
            [&] { DeleteSceneLight(scene, AnyOf(scene.lightCount)); },
            [&] {
                (void)ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), Below(3));
            },
            [&] { SaveWorldStartTransforms(scene); },
            [&] { ReplaceWorldSkeleton(scene, world, nullptr); },
            [&] { RestoreWorldStartState(scene); },
            [&] { ParseAllNameTags(scene); },
            [&] { CreateObjectBuffers(scene); },
            [&] { ComputeObjectBounds(scene); },
            [&] { RebuildObjectBuffers(scene, added); },
        };
        edits[Below(std::size(edits))]();
    }

    // As a project brings them.
    void LoadTextures(int firstSlot) {
        for (int i = firstSlot; i < slotCount; i++) {
            ImageBuffer picture;
            ASSERT_TRUE(CreateImage(picture, 20 + Below(40), 20 + Below(40)));
            FreeSceneTextureAndBump(scene, i);
            scene.textureSlots[i].used = true;
            scene.textureSlots[i].storedFlags = Below(3);
            scene.textureSlots[i].encodedData = EncodeStoredPicture(picture);
        }
        DeferTextures(scene, 0, firstSlot);
    }

    void EditTextures() {
        const int slot = AnyOf(slotCount - 1);
        const std::vector<uint8_t> pixels(size_t{4} * 40 * 40, 200);
        const std::function<void()> edits[] = {
            [&] { LoadTextures(Below(slotCount)); },
            [&] { LoadDeferredTextures(scene); },
            [&] { (void)SetTextureSlotPixels(scene, slot, pixels, Below(42), Below(42)); },
            [&] { (void)SetBumpSlotPixels(scene, slot, pixels, Below(42), Below(42)); },
            [&] { (void)TextureImageBlank(scene, slot, 1 + Below(40)); },
            [&] { TextureImageEncodePng(scene, slot); },
            [&] { SetThreadedPngEncoding(scene, Below(2) == 0); },
            [&] { ShowChangedSlots(scene); },
            [&] { FreeSceneTexture(scene, slot); },
            [&] { FreeSceneBump(scene, slot); },
            [&] { SaveTextureSlotUndo(scene, slot); },
            [&] { SetGlowTextures(scene, Below(2) == 0); },
            [&] { ReloadAllTextures(scene); },
            [&] { ReleaseLoadData(scene); },
        };
        edits[Below(std::size(edits))]();
    }

    void Bake() {
        scene.shadowsInLightmaps = Below(2) == 0;
        scene.bumpMode = Below(2);
        scene.lightmapSize = 4 << Below(3);
        scene.superRender = true;
        if (Below(2) == 0) {
            std::optional<BakedWorld> baked = BakeWorld(scene);
            ShowBakedWorld(scene, *baked);
        } else {
            for (RestartPrecalc(scene); !NextPrecalcStep(scene);) {
            }
        }
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const WorldObjectState& state = scene.worldStates[i];
            ASSERT_EQ(state.precalculated != nullptr, IsLitWorldObject(scene, i));
            if (state.precalculated != nullptr && state.smoothing == 0) {
                for (const ObjectFace& face : state.precalculated->faces) {
                    ASSERT_LT(face.index, std::ssize(device.lightmapAtlas.tiles));
                }
            }
        }
    }

    void ExpectNothingLost() {
        const auto markOf = [&](int object) { return scene.addedStates.at(object).tag; };
        for (const ObjectLink& link : scene.addedLinks) {
            ASSERT_EQ(markOf(link.parent), link.offset.x);
            ASSERT_EQ(markOf(link.child), link.offset.y);
        }
        for (const Clone& clone : scene.clones) {
            ASSERT_TRUE(clone.source < 0 || markOf(clone.source) == clone.param);
        }
        for (int i = 0; i < AddedObjectCount(scene); i++) {
            const int source = scene.addedObjects[i]->impostorIndex;
            const bool isRead =
                scene.addedObjects[i]->objectText == "IMPOSTOR " + std::to_string(source);
            ASSERT_TRUE(source < 0 || !isRead || markOf(source) == sourceMarks[markOf(i)]);
            ASSERT_LT(scene.addedObjects[i]->worldIndex, WorldObjectCount(scene));
        }
        for (const SceneTextureSlot& slot : scene.textureSlots) {
            ASSERT_TRUE(!slot.used || !slot.picture.Held()->pixels.empty() || HasStoredCopy(slot) ||
                        slot.pngEncoding != nullptr);
        }
    }

    RandomGenerator random;
    int lastMark = 0;
    std::map<int, int> sourceMarks; // by the marks of instances
};

} // namespace

TEST_F(RandomEdits, LeaveASoundScene) {
    ConnectSceneTextures(scene);
    for (int step = 0; step < 1500 && !HasFailure(); step++) {
        SCOPED_TRACE(step);
        const int choice = Below(300);
        if (choice < 200) {
            EditObjects();
        } else if (choice < 290) {
            EditTextures();
        } else if (choice < 297) {
            Bake();
        } else if (choice == 297) {
            RestoreBaseAdded(scene);
        } else if (choice == 298) {
            ResetLightmapsAndBsp(scene);
        } else {
            EmptyScene(scene, {Below(2) == 0, Below(2) == 0, Below(2) == 0, true, Below(2) == 0});
        }
        ExpectNothingLost();
    }
}
