// What the processor does for both eyes of a headset, until the GPU has its draws: a game with
// 1,000 objects, over Vulkan and over OpenGL. A headset of 90 pictures a second leaves 11 ms.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "engine/mesh/normals.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"
#include "platform/files/files.h"
#include "players/player.h"
#include "tools/projects/carousel_project.h"

namespace {

constexpr int objectsPerRow = 32, objectCount = 1000;

std::string MakeProject(const std::string& folder) {
    Project project = MakeCarouselProject("void OPEN() { } void LOOP() { } void CLOSE() { }");
    SceneRecord& scene = *project.scene;
    while (AddedObjectCount(scene) < objectCount) {
        const int place = AddedObjectCount(scene);
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 0.2f, 0.2f, 0.2f);
        ComputeVertexNormals(*box);
        box->x = 0.4f * static_cast<float>(place % objectsPerRow - objectsPerRow / 2);
        box->y = 2;
        box->z = 0.4f * static_cast<float>(place / objectsPerRow - objectsPerRow / 2);
        AddAddedObject(scene, std::move(box));
    }
    const std::string path = folder + "/thousand.ovq";
    std::string error;
    if (!SaveProjectFile(project, path, {}, error)) {
        std::fprintf(stderr, "%s\n", error.c_str());
        std::exit(1);
    }
    return path;
}

void BothEyes(benchmark::State& state, bool openGl) {
    const TemporaryFolder folder("/tmp");
    ProgramFolders folders = FindProgramFolders();
    folders.data = folders.settings = folder.Path();
    Player player(folders, {.openGl = openGl, .softwareDriver = true});
    std::string error;
    if (!player.Start(MakeProject(folder.Path()), 16, 16, error)) {
        state.SkipWithError(error.c_str());
        return;
    }
    HeadsetEye eye;
    eye.pose.position = {0, 1.6f, 0};
    for (auto _ : state) {
        for (int i = 0; i < 2; i++) {
            benchmark::DoNotOptimize(player.PlayerRenderEye(eye, i));
        }
        state.PauseTiming();
        state.counters["draws"] = player.device.statistics.draws;
        BeginFrame(player.device);
        if (!player.ShowMirror()) {
            state.SkipWithError("The graphics driver has ended.");
        }
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(BothEyes, Vulkan, false)
    ->Name("BothEyesOf1000Objects/Brackfen")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BothEyes, OpenGl, true)
    ->Name("BothEyesOf1000ObjectsOverOpenGl/Brackfen")
    ->Unit(benchmark::kMillisecond);

} // namespace
