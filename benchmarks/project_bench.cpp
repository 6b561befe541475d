// Loading and saving a large project, as a whole and by its objects and textures, beside unpacking,
// decoding, packing and writing alone. The processor's time is that of all threads.

#include <benchmark/benchmark.h>

#include <cmath>

#include "engine/io/packing.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/added_object_block.h"
#include "engine/scene/projects/texture_blocks.h"
#include "engine/scene/projects/world_object_block.h"
#include "engine/scene/texture_loading.h"
#include "platform/basics/random.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

namespace {

constexpr int objectCount = 2000;
constexpr int side = 16; // cells: together a million faces
constexpr int textureCount = 400;
constexpr int textureSide = 512;

// Pieces of land in rows. Half of them are added objects, which hover above the others.
SceneRecord& LargeScene() {
    static const std::unique_ptr<SceneRecord> scene = [] {
        auto made = std::make_unique<SceneRecord>();
        for (int i = 0; i < objectCount; i++) {
            auto land = std::make_unique<Object3D>();
            AllocateVerticesAndFaces(*land, (side + 1) * (side + 1), 2 * side * side);
            for (int j = 0; j < VertexCount(*land); j++) {
                const auto x = static_cast<float>(j % (side + 1));
                const auto z = static_cast<float>(j / (side + 1));
                const float height = std::sin(x * 0.5f + static_cast<float>(i)) + std::cos(z);
                SetPosition(land->vertices[j], {x * 0.1f, height, z * 0.1f});
                land->vertices[j].u = x / side;
                land->vertices[j].v = z / side;
            }
            for (int j = 0; j < side * side; j++) {
                const int corner = j / side * (side + 1) + j % side;
                SetFaceIndices(land->faces[2 * j], corner, corner + 1, corner + side + 1);
                SetFaceIndices(land->faces[2 * j + 1], corner + 1, corner + side + 2,
                               corner + side + 1);
            }
            SetAllFaceTextures(*land, static_cast<int16_t>(i % textureCount));
            land->status = i % 2 == 0 ? exteriorStatus : 0;
            land->x = 0.1f * side * static_cast<float>(i / 2 % 32);
            land->y = i % 2 == 0 ? 0 : -4;
            land->z = 0.1f * side * static_cast<float>(i / 2 / 32);
            i % 2 == 0 ? AddWorldObject(*made, std::move(land))
                       : AddAddedObject(*made, std::move(land));
        }
        made->orbitAngles = {2560, -300, 15};
        made->ambient = made->ambient2 = {0.5f, 0.5f, 0.5f, 1};
        return made;
    }();
    return *scene;
}

struct StoredObjects {
    ProjectHeader header;
    std::vector<uint8_t> bytes;
};

StoredObjects Store(const ProjectSaveOptions& options) {
    ProjectWriter writer = {.scene = LargeScene(),
                            .lightmaps = {},
                            .options = options,
                            .header = MakeProjectHeader(LargeScene(), options)};
    if (!WriteWorldObjects(writer) || !WriteAddedObjects(writer)) {
        return {};
    }
    return {writer.header, std::move(writer.file.bytes)};
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

void InBothForms(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgName("quantised")->Arg(0)->Arg(1)->Apply(InMilliseconds);
}

void LoadObjects(benchmark::State& state) {
    const StoredObjects stored = Store({.quantised16 = state.range(0) != 0});
    for (auto _ : state) {
        state.PauseTiming();
        auto reader = std::make_unique<ProjectReader>();
        reader->project.header = stored.header;
        reader->file.data = stored.bytes;
        state.ResumeTiming();
        if (!ReadWorldObjects(*reader) || !ReadAddedObjects(*reader)) {
            state.SkipWithError("The objects can't be read.");
            break;
        }
        state.PauseTiming();
        reader.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(LoadObjects)->Name("LoadObjects/Brackfen")->Apply(InBothForms);

// The least that any reader has to do: the blocks are unpacked, their numbers are taken out, and
// the objects get their vertices and faces.
std::vector<Object3D> UnpackBlocks(std::span<const std::span<const uint8_t>> blocks) {
    std::vector<Object3D> objects(blocks.size());
    ParallelFor(static_cast<int>(blocks.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            MemoryReadStream block;
            if (MemoryReadStreamFromBlock(block, blocks[i]) == 0) {
                continue;
            }
            AllocateVerticesAndFaces(objects[i], (side + 1) * (side + 1), 2 * side * side);
            float sum = 0;
            while (BytesLeft(block) >= 4) {
                sum += ReadFloat(block);
            }
            benchmark::DoNotOptimize(sum);
        }
    });
    return objects;
}

std::vector<std::span<const uint8_t>> BlocksOf(const StoredObjects& stored) {
    std::vector<std::span<const uint8_t>> blocks;
    MemoryReadStream file = {.data = stored.bytes};
    for (int kind = 0; kind < 2; kind++) {
        const int count = ReadInt32(file);
        for (int i = 0; i < count; i++) {
            const size_t start = file.position;
            const int packedLength = ReadInt32(file);
            file.position += packedLength + 4;
            blocks.push_back(std::span(stored.bytes).subspan(start, file.position - start));
        }
    }
    return blocks;
}

void UnpackObjects(benchmark::State& state) {
    const StoredObjects stored = Store({.quantised16 = state.range(0) != 0});
    const std::vector<std::span<const uint8_t>> blocks = BlocksOf(stored);
    for (auto _ : state) {
        std::vector<Object3D> objects = UnpackBlocks(blocks);
        benchmark::DoNotOptimize(objects.data());
        state.PauseTiming();
        objects.clear();
        state.ResumeTiming();
    }
}
BENCHMARK(UnpackObjects)->Name("LoadObjects/unpacking alone")->Apply(InBothForms);

void SaveObjects(benchmark::State& state) {
    for (auto _ : state) {
        benchmark::DoNotOptimize(Store({.quantised16 = state.range(0) != 0}));
    }
}
BENCHMARK(SaveObjects)->Name("SaveObjects/Brackfen")->Apply(InBothForms);

// ---- Textures

void FillTextures(SceneRecord& scene) {
    SceneTextureSlot slot;
    static_cast<void>(CreateImage(slot.picture.EditHeld(), textureSide, textureSide));
    RandomGenerator random;
    for (size_t i = 0; i < slot.picture.Held()->pixels.size(); i++) {
        slot.picture.EditHeld().pixels[i] = static_cast<uint8_t>(i / 64 + NextRandom(random) % 8);
    }
    slot.used = true;
    std::fill_n(scene.textureSlots.begin(), textureCount, slot);
}

StoredObjects StoreTextures(SceneRecord& scene) {
    const ProjectSaveOptions options;
    std::string error;
    if (!PrepareTexturesForSaving(scene, options, error)) {
        return {};
    }
    ProjectWriter writer = {.scene = scene,
                            .lightmaps = {},
                            .options = options,
                            .header = MakeProjectHeader(scene, options)};
    if (!WriteTextures(writer) || !WriteBumpMaps(writer)) {
        return {};
    }
    return {writer.header, std::move(writer.file.bytes)};
}

void LoadTextures(benchmark::State& state) {
    SceneRecord scene;
    FillTextures(scene);
    const StoredObjects stored = StoreTextures(scene);
    for (auto _ : state) {
        state.PauseTiming();
        auto reader = std::make_unique<ProjectReader>();
        reader->project.header = stored.header;
        reader->file.data = stored.bytes;
        state.ResumeTiming();
        if (!ReadTextures(*reader) || !ReadBumpMaps(*reader)) {
            state.SkipWithError("The textures can't be read.");
            break;
        }
        DecodeAllSlots(*reader->project.scene, 0);
        state.PauseTiming();
        reader.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(LoadTextures)->Name("LoadTextures/Brackfen")->Apply(InMilliseconds);

std::vector<ImageBuffer> DecodePictures(const SceneRecord& scene) {
    std::vector<ImageBuffer> pictures(textureCount);
    ParallelFor(textureCount, 1, [&](int i, int) {
        static_cast<void>(LoadStoredPicture(scene.textureSlots[i], 255, pictures[i]));
    });
    return pictures;
}

void DecodeTextures(benchmark::State& state) {
    SceneRecord scene;
    FillTextures(scene);
    StoreTextures(scene);
    for (auto _ : state) {
        std::vector<ImageBuffer> pictures = DecodePictures(scene);
        benchmark::DoNotOptimize(pictures.data());
        state.PauseTiming();
        pictures.clear();
        state.ResumeTiming();
    }
}
BENCHMARK(DecodeTextures)->Name("LoadTextures/decoding alone")->Apply(InMilliseconds);

// New ones are encoded, others are stored as they are.
void SaveTextures(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        auto scene = std::make_unique<SceneRecord>();
        FillTextures(*scene);
        if (state.range(0) == 0) {
            StoreTextures(*scene);
        }
        state.ResumeTiming();
        benchmark::DoNotOptimize(StoreTextures(*scene));
        state.PauseTiming();
        scene.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(SaveTextures)
    ->Name("SaveTextures/Brackfen")
    ->ArgName("new")
    ->Arg(0)
    ->Arg(1)
    ->Apply(InMilliseconds);

// ---- Whole files

// All of it, with its textures. The first save encodes them. As in the editor, the old file is
// kept.
std::string SaveLargeProject(const TemporaryFolder& folder) {
    static const bool isFilled = (FillTextures(LargeScene()), true);
    std::string error;
    const std::string path = folder.Path() + "/large.ovq";
    const ProjectSaveOptions options = {.backupFolder = folder.Path() + "/backups"};
    return isFilled && SaveProjectFile(LargeScene(), path, options, error) ? path : "";
}

void LoadWholeProject(benchmark::State& state) {
    const TemporaryFolder folder(FindProgramFolders().cache);
    const std::string path = SaveLargeProject(folder);
    for (auto _ : state) {
        std::string error;
        std::optional<Project> project = ReadProjectFile(path, {}, error);
        if (!project) {
            state.SkipWithError("The project can't be read.");
            break;
        }
        DecodeAllSlots(*project->scene, 0);
        state.PauseTiming();
        project.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(LoadWholeProject)->Name("LoadProject/Brackfen")->Apply(InMilliseconds);

// From memory: no file is read.
void DecodeWholeProject(benchmark::State& state) {
    const TemporaryFolder folder(FindProgramFolders().cache);
    SaveLargeProject(folder);
    const StoredObjects stored = Store({});
    const std::vector<std::span<const uint8_t>> blocks = BlocksOf(stored);
    for (auto _ : state) {
        std::vector<Object3D> objects = UnpackBlocks(blocks);
        std::vector<ImageBuffer> pictures = DecodePictures(LargeScene());
        benchmark::DoNotOptimize(pictures.data());
        state.PauseTiming();
        objects.clear();
        pictures.clear();
        state.ResumeTiming();
    }
}
BENCHMARK(DecodeWholeProject)->Name("LoadProject/decoding alone")->Apply(InMilliseconds);

// What the editor does before its first picture, as far as it needs no graphics card: reading,
// placing, bounds, rooms and the contents of buffers. Textures are decoded meanwhile.
void OpenWholeProject(benchmark::State& state) {
    const TemporaryFolder folder(FindProgramFolders().cache);
    const std::string path = SaveLargeProject(folder);
    RenderDevice device;
    for (auto _ : state) {
        auto scene = std::make_unique<SceneRecord>();
        scene->device = &device;
        if (!LoadProjectFile(*scene, path, {.flags = decodeTexturesLater | keepEffectSet})
                 .placement) {
            state.SkipWithError("The project can't be read.");
            break;
        }
        PrepareSceneView(*scene);
        state.PauseTiming();
        scene.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(OpenWholeProject)->Name("OpenProject/Brackfen")->Apply(InMilliseconds);

void SaveWholeProject(benchmark::State& state) {
    const TemporaryFolder folder(FindProgramFolders().cache);
    SaveLargeProject(folder);
    for (auto _ : state) {
        benchmark::DoNotOptimize(SaveLargeProject(folder));
    }
}
BENCHMARK(SaveWholeProject)->Name("SaveProject/Brackfen")->Apply(InMilliseconds);

// The least that any writer has to do: the blocks, which are filled already, are packed. They and
// the encoded pictures go into a file that is synced and takes the place of the old one.
void PackWholeProject(benchmark::State& state) {
    const TemporaryFolder folder(FindProgramFolders().cache);
    const std::string path = SaveLargeProject(folder);
    const StoredObjects stored = Store({.unpackedBlocks = true});
    const std::vector<std::span<const uint8_t>> blocks = BlocksOf(stored);
    for (auto _ : state) {
        std::vector<CompressedBlock> packed(blocks.size());
        ParallelFor(objectCount, 1, [&](int i, int) { packed[i] = CompressBlock(blocks[i]); });
        FileWriter file(path);
        for (const CompressedBlock& block : packed) {
            file.Write(block.data.data(), block.data.size());
        }
        for (const SceneTextureSlot& slot :
             std::span(LargeScene().textureSlots).first(textureCount)) {
            file.Write(slot.encodedData.data(), slot.encodedData.size());
        }
        if (!file.Commit()) {
            state.SkipWithError("The file can't be written.");
            break;
        }
    }
}
BENCHMARK(PackWholeProject)->Name("SaveProject/packing and writing alone")->Apply(InMilliseconds);

} // namespace
