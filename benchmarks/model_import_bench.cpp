// Reading a model of a million faces from its file, up to triangles with normals. Both sides read
// on one thread; our normals, and reading the file itself, use all cores. Assimp is asked for no
// more than triangles and smooth normals: joining equal vertices would cost it extra.

#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>

#include "engine/formats/all/model_disk.h"
#include "engine/formats/all/model_import.h"
#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/polygon_mesh.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/ply_files.h"

#ifdef HAVE_ASSIMP
#include <assimp/postprocess.h>

#include <assimp/Importer.hpp>
#endif

namespace {

constexpr int side = 708; // cells, of two faces each

Object3D Land() {
    PolygonMesh mesh;
    for (int i = 0; i < (side + 1) * (side + 1); i++) {
        const Vec2 place =
            Vec2{static_cast<float>(i % (side + 1)), static_cast<float>(i / (side + 1))} *
            (1.0f / side);
        mesh.positions.push_back(
            {place.x * 100, std::sin(place.x * 30) + std::cos(place.y * 20), place.y * 100});
        mesh.maps.push_back(place);
    }
    for (int i = 0; i < side * side; i++) {
        const int first = i / side * (side + 1) + i % side;
        for (const int corner : {first, first + 1, first + side + 2, first + side + 1}) {
            mesh.corners.push_back({corner, corner});
        }
        mesh.polygons.push_back({4});
    }
    return std::move(BuildPolygonObject(mesh)->object);
}

// The land in every format, for as long as the program runs.
struct LandFiles {
    const std::string folder = std::filesystem::temp_directory_path() / "brackfen_model_bench";

    LandFiles() {
        ModelScene scene;
        const Object3D& land = *ModelSceneAddObject(scene, "land", Land()).object;
        (void)SaveModelFiles(folder, WriteObjFile(scene, "land.obj", false));
        (void)SaveModelFiles(folder, *ExportFbx(scene, {"land.fbx"}));
        (void)SaveModelFiles(folder, ExportGltf({"land", land}));
        (void)SaveModelFiles(
            folder, std::vector<ModelFile>{{"land.ply", WritePlyFile(land, PlyForm::Mesh)}});
    }
    ~LandFiles() { std::filesystem::remove_all(folder); }
};

std::string PathOf(const char* name) {
    static const LandFiles files;
    return files.folder + "/" + name;
}

void ReadOurs(benchmark::State& state, const char* name) {
    const std::string path = PathOf(name);
    for (auto _ : state) {
        if (const ModelImport model = ImportModelFile(path); !model.error.empty()) {
            state.SkipWithError(model.error.c_str());
        }
    }
}

#ifdef HAVE_ASSIMP
void ReadWithAssimp(benchmark::State& state, const char* name) {
    const std::string path = PathOf(name);
    for (auto _ : state) {
        Assimp::Importer importer;
        if (!importer.ReadFile(path, aiProcess_Triangulate | aiProcess_GenSmoothNormals)) {
            state.SkipWithError(importer.GetErrorString());
        }
    }
}
#endif

[[maybe_unused]] const bool registered = [] {
    for (const auto& [what, name] : {std::pair<std::string, const char*>{"ReadObj", "land.obj"},
                                     {"ReadPly", "land.ply"},
                                     {"ReadFbx", "land.fbx"},
                                     {"ReadGltf", "land/scene.gltf"}}) {
        const auto add = [](const std::string& title, auto read, const char* file) {
            benchmark::RegisterBenchmark(title.c_str(), read, file)
                ->Unit(benchmark::kMillisecond)
                ->UseRealTime();
        };
        add(what + "/Brackfen", ReadOurs, name);
#ifdef HAVE_ASSIMP
        add(what + "/assimp", ReadWithAssimp, name);
#endif
    }
    return true;
}();

} // namespace
