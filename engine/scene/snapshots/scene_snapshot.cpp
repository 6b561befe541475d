#include "engine/scene/snapshots/scene_snapshot.h"

#include <algorithm>
#include <cassert>
#include <unordered_set>

#include "engine/scene/lightmap_textures.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_claims.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/snapshots/object_snapshots.h"
#include "engine/scene/snapshots/texture_snapshots.h"
#include "engine/scene/snapshots/track_snapshots.h"
#include "engine/scene/vegetal_shadow_textures.h"
#include "engine/scene/vegetation_object.h"

namespace {

// The two forms of a plant; null: it lacks this one.
struct PlantSnapshot {
    std::shared_ptr<const VegetationObject> displayed, traced;
};

} // namespace

struct SnapshotContents {
    TablesSnapshot tables;
    TexturesSnapshot textures;
    TrackSnapshot track;
    std::vector<PlantSnapshot> plants;

    KeptLighting lighting;
    std::vector<KeptLight> lights;
    CopyOnWrite<ProjectLightmaps> lightmaps;

    SceneLinks links;
    KeptProject project;
    KeptDrawing drawing;
    std::vector<PackedFile> packedFiles;
    std::array<CopyOnWrite<std::string>, 4> scripts;
    CopyOnWrite<std::vector<uint8_t>> thumbnailPng;

    SceneSelection selection;
    OrbitAngles orbitAngles = SceneEditing().orbitAngles;
    Vec3 cameraFocusOffset;
};

namespace {

const SnapshotContents& ContentsOf(const SceneSnapshot& snapshot) {
    static const SnapshotContents fresh;
    return snapshot.contents != nullptr ? *snapshot.contents : fresh;
}

template <typename T>
CopyOnWrite<T> TakeValue(const T& value, const CopyOnWrite<T>& last) {
    return value == *last ? last : CopyOnWrite<T>(value);
}

template <typename T>
bool AreSameValues(const CopyOnWrite<T>& a, const CopyOnWrite<T>& b) {
    return a.IsSameAs(b) || *a == *b;
}

bool AreSameFiles(const PackedFile& a, const PackedFile& b) {
    return a.path == b.path && AreSameBytes(a.data, b.data);
}

const PackedFile* FindFile(const std::vector<PackedFile>& files, const std::string& path) {
    const auto found = std::ranges::find(files, path, &PackedFile::path);
    return found != files.end() ? &*found : nullptr;
}

// Those of `before`, but for what was packed, removed or changed since the step left `left`.
std::vector<PackedFile> FilesBefore(const std::vector<PackedFile>& before,
                                    const std::vector<PackedFile>& left,
                                    const std::vector<PackedFile>& present) {
    std::vector<PackedFile> files;
    for (const PackedFile& file : before) {
        const PackedFile* then = FindFile(left, file.path);
        const PackedFile* now = FindFile(present, file.path);
        if (now == nullptr && then != nullptr) {
            continue;
        }
        const bool isPresent = now != nullptr && (then == nullptr || !AreSameFiles(*now, *then));
        files.push_back(isPresent ? *now : file);
        if (now != nullptr) {
            files.back().extracted = now->extracted; // these two are not undone
            files.back().checksumBeside = now->checksumBeside;
        }
    }
    for (const PackedFile& file : present) {
        const PackedFile* then = FindFile(left, file.path);
        if (FindFile(before, file.path) == nullptr &&
            (then == nullptr || !AreSameFiles(file, *then))) {
            files.push_back(file);
        }
    }
    return files;
}

// ---- Plants

bool AreSameForms(const KeptVegetation* a, const KeptVegetation* b) {
    return a == b || (a != nullptr && b != nullptr && *a == *b);
}

bool AreSamePlants(const PlantSnapshot& a, const PlantSnapshot& b) {
    return AreSameForms(a.displayed.get(), b.displayed.get()) &&
           AreSameForms(a.traced.get(), b.traced.get());
}

std::shared_ptr<VegetationObject> CopyForm(const VegetationObject* form) {
    return form != nullptr ? std::make_shared<VegetationObject>(*form) : nullptr;
}

std::vector<PlantSnapshot> TakePlants(const std::vector<Vegetal>& plants,
                                      const std::vector<PlantSnapshot>& last) {
    std::vector<PlantSnapshot> taken;
    for (size_t i = 0; i < plants.size(); i++) {
        const Vegetal& plant = plants[i];
        if (i < last.size() && AreSamePlants({plant.displayed, plant.traced}, last[i])) {
            taken.push_back(last[i]);
        } else {
            taken.push_back({CopyForm(plant.displayed.get()), CopyForm(plant.traced.get())});
        }
    }
    return taken;
}

// Their shadows were baked for other plants.
void RestorePlants(SceneRecord& scene, const std::vector<PlantSnapshot>& wanted) {
    FreeVegetalShadowTextures(scene);
    scene.plantsWithShadow.reset();
    for (WorldObjectState& state : scene.worldStates) {
        state.vegetalShadowBuffer.reset();
    }
    scene.vegetals.assign(wanted.size(), {});
    for (size_t i = 0; i < wanted.size(); i++) {
        scene.vegetals[i].displayed = CopyForm(wanted[i].displayed.get());
        scene.vegetals[i].traced = CopyForm(wanted[i].traced.get());
    }
}

// ---- Light

void RestoreLights(SceneLighting& scene, const SnapshotContents& wanted) {
    static_cast<KeptLighting&>(scene) = wanted.lighting;
    scene.daylightShadowVolumes.reset();
    scene.visibleLights.clear();
    scene.lights.fill({});
    scene.lightCount = static_cast<int>(wanted.lights.size());
    for (int i = 0; i < scene.lightCount; i++) {
        static_cast<KeptLight&>(scene.lights[i]) = wanted.lights[i];
    }
}

// The buffers of baked copies hold the places of the tiles.
void RestoreLightmaps(SceneRecord& scene, const SnapshotContents& wanted) {
    scene.lightmaps = wanted.lightmaps;
    ShowLightmapTiles(scene);
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (scene.worldStates[i].precalculated != nullptr) {
            FreeWorldVertexBuffers(scene, i);
        }
    }
}

// ---- Scenes

void RestoreProject(SceneRecord& scene, const SnapshotContents& wanted, const SceneChanges& changes,
                    const RestoreOptions& options) {
    const SnapshotContents* left = options.left.contents.get();
    static_cast<SceneLinks&>(scene) = wanted.links;
    const std::array<int, 16> parameters = scene.scriptParameters;
    static_cast<KeptProject&>(scene) = wanted.project;
    for (size_t i = 0; i < parameters.size(); i++) {
        if (!options.files ||
            (left != nullptr && parameters[i] != left->project.scriptParameters[i])) {
            scene.scriptParameters[i] = parameters[i];
        }
    }
    static_cast<KeptDrawing&>(scene) = wanted.drawing;
    if (changes.keyframes || changes.tables) {
        RestoreTrack(scene.keyframeTrack, wanted.track);
    }
    if (changes.packedFiles) {
        scene.packedFiles =
            left == nullptr ? wanted.packedFiles
                            : FilesBefore(wanted.packedFiles, left->packedFiles, scene.packedFiles);
    }
    for (size_t i = 0; changes.scripts && i < scene.scripts.size(); i++) {
        if (left == nullptr || scene.scripts[i] == *left->scripts[i]) {
            scene.scripts[i] = *wanted.scripts[i];
        }
    }
    if (changes.thumbnail) {
        scene.thumbnailPng = *wanted.thumbnailPng;
    }
}

void RestoreEditing(SceneRecord& scene, const SnapshotContents& wanted,
                    const SceneChanges& changes) {
    static_cast<SceneSelection&>(scene) = wanted.selection;
    scene.keyframeTrack.currentKey = wanted.track.currentKey;
    scene.keyframeTrack.previousKey = wanted.track.previousKey;
    if (changes.camera) {
        scene.orbitAngles = wanted.orbitAngles;
    }
    scene.cameraFocusOffset = wanted.cameraFocusOffset;
}

SceneSnapshot TakeSnapshot(const SceneRecord& scene, const SceneSnapshot& last,
                           MeshesToRead meshes) {
    const SnapshotContents& old = ContentsOf(last);
    auto taken = std::make_shared<SnapshotContents>();
    taken->tables = TakeTables(scene, old.tables, meshes);
    taken->textures = TakeTextures(scene);
    taken->track = TakeTrack(scene.keyframeTrack, old.track);
    taken->plants = TakePlants(scene.vegetals, old.plants);

    taken->lighting = scene;
    taken->lights.assign(scene.lights.begin(), scene.lights.begin() + scene.lightCount);
    taken->lightmaps = scene.lightmaps;

    taken->links = scene;
    taken->project = scene;
    taken->drawing = scene;
    taken->packedFiles = scene.packedFiles;
    for (size_t i = 0; i < scene.scripts.size(); i++) {
        taken->scripts[i] = TakeValue(scene.scripts[i], old.scripts[i]);
    }
    taken->thumbnailPng = TakeValue(scene.thumbnailPng, old.thumbnailPng);

    taken->selection = scene;
    taken->orbitAngles = scene.orbitAngles;
    taken->cameraFocusOffset = scene.cameraFocusOffset;
    return {std::move(taken)};
}

} // namespace

bool ChangesProject(const SceneChanges& changes) {
    return changes.tables || !changes.meshes.empty() || !changes.objects.empty() ||
           !changes.skeletons.empty() || !changes.textures.empty() || changes.lights ||
           changes.lightmaps || changes.plants || changes.links || changes.keyframes ||
           changes.settings || changes.packedFiles || changes.scripts || changes.thumbnail;
}

SceneSnapshot TakeSnapshot(const SceneRecord& scene, const SceneSnapshot& last) {
    return TakeSnapshot(scene, last, MeshesToRead::All);
}

SceneChanges CompareSnapshots(const SceneSnapshot& before, const SceneSnapshot& after) {
    const SnapshotContents& a = ContentsOf(before);
    const SnapshotContents& b = ContentsOf(after);
    SceneChanges changes;
    CompareTables(a.tables, b.tables, changes);
    changes.textures = CompareTextures(a.textures, b.textures);
    changes.lights = a.lighting != b.lighting || a.lights != b.lights;
    changes.lightmaps = !AreSameValues(a.lightmaps, b.lightmaps);
    changes.plants = !std::ranges::equal(a.plants, b.plants, AreSamePlants);
    changes.links = a.links != b.links;
    changes.keyframes = !AreSameTracks(a.track, b.track);
    changes.settings = a.project != b.project || a.drawing != b.drawing;
    changes.packedFiles = !std::ranges::equal(a.packedFiles, b.packedFiles, AreSameFiles);
    changes.scripts = !std::ranges::equal(a.scripts, b.scripts, AreSameValues<std::string>);
    changes.thumbnail = !AreSameValues(a.thumbnailPng, b.thumbnailPng);
    changes.selection |= a.selection != b.selection || a.track.currentKey != b.track.currentKey ||
                         a.track.previousKey != b.track.previousKey;
    changes.camera = a.orbitAngles != b.orbitAngles;
    return changes;
}

bool HoldsTexture(const SceneSnapshot& snapshot, int slot) {
    return ContentsOf(snapshot).textures.textures[slot].used;
}

size_t OwnBytes(const SceneSnapshot& snapshot, const SceneSnapshot& other) {
    const SnapshotContents& a = ContentsOf(snapshot);
    const SnapshotContents& b = ContentsOf(other);
    size_t bytes = OwnBytes(a.tables, b.tables) + OwnBytes(a.textures, b.textures);
    if (!a.lightmaps.IsSameAs(b.lightmaps)) {
        for (const StoredLightmap& tile : a.lightmaps->tiles) {
            bytes += tile.pixels.size();
        }
    }
    return bytes;
}

void MarkChangedMeshes(SceneRecord& scene, const SceneChanges& changes) {
    const std::unordered_set<ObjectId> ids(changes.meshes.begin(), changes.meshes.end());
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            if (ids.contains(StateOf(scene, object).id)) {
                ObjectOf(scene, object).changed = true;
            }
        }
    }
}

bool DropOutdatedBakedCopies(SceneRecord& scene, const SceneChanges& changes) {
    for (WorldObjectState& state : scene.worldStates) {
        if (std::ranges::count(changes.outdated, state.id) > 0) {
            state.precalculated.reset();
            state.precalculatedBump.reset();
            state.vegetalShadowBuffer.reset();
            state.emittanceBuffer.reset();
        }
    }
    return !changes.outdated.empty();
}

SceneChanges RestoreSnapshot(SceneRecord& scene, const SceneSnapshot& snapshot,
                             const RestoreOptions& options) {
    const SnapshotContents& wanted = ContentsOf(snapshot);
    const SceneSnapshot present = TakeSnapshot(
        scene, snapshot, options.readsMarkedMeshesOnly ? MeshesToRead::Marked : MeshesToRead::All);
    SceneChanges changes = CompareSnapshots(present, snapshot);
    changes.camera &= options.camera;
    changes.scripts &= options.scripts;
    changes.packedFiles &= options.files;
    changes.thumbnail &= options.thumbnail;

    // The tables come first: they renumber what the others put right.
    RestoreTables(scene, wanted.tables, present.contents->tables);
    RestoreProject(scene, wanted, changes, options);
    RestoreEditing(scene, wanted, changes);
    if (changes.plants) {
        RestorePlants(scene, wanted.plants);
    }
    if (changes.lights) {
        RestoreLights(scene, wanted);
    }
    if (changes.lightmaps) {
        RestoreLightmaps(scene, wanted);
    }
    RestoreTextures(scene, wanted.textures);
    if (!changes.objects.empty()) {
        // Their rooms, lights and sources may not have been up to date: UpdateScene finds them
        // anew.
        scene.updatedAddedTable = 0;
    }
    assert(CheckScene(scene));
    return changes;
}

std::unique_ptr<SceneRecord> SceneOfSnapshot(const SceneSnapshot& snapshot) {
    auto scene = std::make_unique<SceneRecord>();
    CopyTextures(*scene, ContentsOf(snapshot).textures); // so that their pixels aren't read
    RestoreSnapshot(*scene, snapshot);
    return scene;
}
