#include "engine/scene/baking/lightmap_baking.h"

#include <algorithm>
#include <utility>

#include "engine/render/lightmap_places.h"
#include "engine/render/render_device.h"
#include "engine/scene/baking/patch_light.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr uint8_t smoothWithoutLight = 1;
constexpr int firstUnsplitFlag = 10; // of the light slots; three of them
constexpr int tilesOfPatch = 8;
constexpr int patchGrain = 4; // patches that a thread takes at a time

// Patches of less than the first area get tiles of one cell a side, those of less than the second
// tiles of two.
constexpr float smallArea = 6.25f;
constexpr float middleArea = 36;

int CellsOfPatch(const SceneLighting& scene, const Object3D& object, const RegionFrame& patch) {
    const bool byArea = scene.lightmapSizeMode == 0 ||
                        (scene.lightmapSizeMode == 1 && object.status != exteriorStatus);
    const float area =
        Vec3Length(patch.uEnd - patch.origin) * Vec3Length(patch.vEnd - patch.origin);
    return !byArea || area >= middleArea ? 4 : area >= smallArea ? 2 : 1;
}

// Texels a side.
int SideOfTile(const SceneLighting& scene, int cells) {
    return std::max(cells * scene.lightmapSize / 4, 1);
}

// Half a texel stays free at each border of a tile.
Vec2 PlaceInTile(Vec2 place, int side) {
    const float texel = 1 / static_cast<float>(side);
    return place * (1 - texel) + Vec2{texel / 2, texel / 2};
}

} // namespace

LitObject DivideIntoPatches(const SceneRecord& scene, int object) {
    LitObject lit;
    lit.object = object;
    lit.mesh = DuplicateObject3D(*scene.worldObjects[object]);
    Object3D& mesh = *lit.mesh;
    std::fill_n(mesh.lightSlots.begin() + firstUnsplitFlag, switchedSlotCount, 0);
    if (mesh.faces.empty() || scene.worldStates[object].smoothing == smoothWithoutLight) {
        return lit;
    }
    RegionFrames regions = BuildPlanarRegionFrames(mesh);
    for (size_t patch = 1; patch < regions.frames.size(); patch++) {
        lit.lightmaps.push_back({.cells = CellsOfPatch(scene, mesh, regions.frames[patch])});
    }
    for (const ObjectFace& face : mesh.faces) {
        const int side = SideOfTile(scene, lit.lightmaps[face.tag - 1].cells);
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            SetSecondMap(mesh.vertices[vertex], PlaceInTile(regions.coordinates[vertex], side));
        }
    }
    lit.patches = std::move(regions.frames);
    return lit;
}

std::vector<int> CellsOfTiles(std::span<const LitObject> objects) {
    std::vector<int> cells;
    for (const LitObject& lit : objects) {
        for (const LightmapSet& set : lit.lightmaps) {
            cells.insert(cells.end(), set.tiles.size(), set.cells);
        }
    }
    return cells;
}

void ReserveLightmapTiles(LitObject& lit, int& nextTile) {
    if (lit.lightmaps.empty()) {
        return;
    }
    for (ObjectFace& face : lit.mesh->faces) {
        face.index = nextTile + tilesOfPatch * (face.tag - 1);
        face.index2 = face.index + lightDirectionTile;
    }
    nextTile += tilesOfPatch * static_cast<int>(lit.lightmaps.size());
}

bool BakeLightmaps(const SceneRecord& scene, std::span<LitObject> objects, const JobPart& part) {
    // All patches in a row, so that large objects are shared out, too.
    struct PatchNumber {
        int object;
        int patch; // from 1
    };
    std::vector<PatchNumber> patches;
    std::vector<LightOnObject> lights;
    for (size_t i = 0; i < objects.size(); i++) {
        lights.push_back(FindLightOnObject(scene, *objects[i].mesh));
        for (size_t patch = 1; patch < objects[i].patches.size(); patch++) {
            patches.push_back({static_cast<int>(i), static_cast<int>(patch)});
        }
    }
    const std::vector<StainedObject> stained =
        scene.shadowsInLightmaps ? FindStainedObjects(scene) : std::vector<StainedObject>();
    const auto bake = [&](int begin, int end) {
        PatchWork work;
        for (int i = begin; i < end; i++) {
            const auto [object, number] = patches[i];
            LitObject& lit = objects[object];
            LightmapSet& set = lit.lightmaps[number - 1];
            const PatchPlace place = PlacePatch(*lit.mesh, lit.patches[number]);
            BakePatch({scene, stained, lights[object], place, SideOfTile(scene, set.cells), work},
                      set);
        }
    };
    return RunJobPart(part, static_cast<int>(patches.size()), patchGrain, bake);
}

void KeepLitObject(SceneRecord& scene, LitObject& lit) {
    Object3D& object = *scene.worldObjects[lit.object];
    WorldObjectState& state = scene.worldStates[lit.object];
    object.vertices = std::move(lit.mesh->vertices);
    object.faces = std::move(lit.mesh->faces);
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    object.lightSlots = lit.mesh->lightSlots;
    object.sortWindow = -1;
    object.hasNeighbours = false;
    object.rayCache = nullptr;
    object.changed = true;
    state.pendingLightmaps = std::move(lit.lightmaps);
}

bool PrecalcWorldLighting(SceneRecord& scene, int object) {
    if (scene.device == nullptr || !IsWorldObject(scene, object) ||
        !IsLitWorldObject(scene, object)) {
        return true;
    }
    const ScopedValue size(scene.lightmapSize, scene.lightmaps->tileSize); // the other tiles' size
    LitObject lit = DivideIntoPatches(scene, object);
    if (!HaveRoomForTiles(scene.device->lightmapAtlas, CellsOfTiles({&lit, 1}))) {
        return false;
    }
    scene.nextLightmapTile = static_cast<int>(scene.device->lightmapAtlas.tiles.size());
    ReserveLightmapTiles(lit, scene.nextLightmapTile);
    (void)BakeLightmaps(scene, {&lit, 1});
    KeepLitObject(scene, lit);
    UploadPendingLightmapTiles(scene);
    return true;
}
