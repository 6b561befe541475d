// A dab of the spray brush on a texture of 4,096 texels: finding what it reaches, keeping that for
// undo, painting it, and sending the changed rectangle to the device. The GPU's work is not
// counted.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>

#include "editor/history/paint_strokes.h"
#include "editor/history/undo_history.h"
#include "editor/projects/scene_tabs.h"
#include "engine/mesh/face_tags.h"
#include "engine/modeller/painting/paint_dabs.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int slot = 3, textureSide = 4096, squares = 100;

struct PaintedSheet {
    EditorProgram program;
    PaintSurface surface;
    int dabs = 0;

    PaintedSheet() {
        program.folders = FindProgramFolders();
        program.device.options = {.programFolder = program.folders.program,
                                  .cacheFolder = program.folders.cache,
                                  .gpu = {.softwareDriver = true}};
        ImageBuffer grey;
        if (!CreateOrResizeDevice(program.device, 16, 16) || !CreateScene(program) ||
            !CreateImage(grey, textureSide, textureSide) ||
            !TextureImageSet(CurrentScene(program), slot, grey, {})) {
            std::fprintf(stderr, "There is nothing to paint on. %s\n",
                         program.device.error.c_str());
            std::exit(1);
        }
        auto sheet = std::make_unique<Object3D>();
        CreateGridMesh(*sheet, 10, 10, squares);
        SetAllFaceTextures(*sheet, slot);
        surface = MakePaintSurface(*sheet);
        AddWorldObject(CurrentScene(program), std::move(sheet));
        UpdateScene(CurrentScene(program));
        ResetUndoHistory(program);
    }

    // Each beside the last, over the edges of many faces.
    void Dab(int radius) {
        const Object3D& sheet = *CurrentScene(program).worldObjects[0];
        const ObjectFace& face = sheet.faces[squares * squares + dabs++ * 7 % squares];
        const ObjectVertex& corner = sheet.vertices[face.n0];
        const PaintCentre centre = {static_cast<int>(&face - sheet.faces.data()),
                                    {corner.u, corner.v}};
        const PictureShape picture = *CurrentScene(program).textureSlots[slot].picture;
        for (const PaintMask& mask :
             FindPaintMasks(surface, sheet, centre, picture, radius, false)) {
            ImageBuffer& pixels = *EditPaintedPixels(program, {slot, false}, mask.area);
            PaintColourDab(pixels, mask, TexelOfMap(centre.map, textureSide, textureSide),
                           {.paintColour = {1, 0, 0}, .brushRadius = radius});
            ShowPaintedRect(program, {slot, false}, mask.area);
        }
    }

    void EndFrame(benchmark::State& state) {
        state.PauseTiming();
        PresentFrame(program.device);
        state.ResumeTiming();
    }
};

// The argument is the brush's radius.
void DabOfAStroke(benchmark::State& state) {
    PaintedSheet sheet;
    if (!BeginStroke(sheet.program)) {
        state.SkipWithError("Nothing may be painted.");
    }
    for (auto _ : state) {
        sheet.Dab(static_cast<int>(state.range(0)));
        sheet.EndFrame(state);
    }
}

// The undo step begins with it.
void FirstDabOfAPainting(benchmark::State& state) {
    PaintedSheet sheet;
    for (auto _ : state) {
        benchmark::DoNotOptimize(BeginStroke(sheet.program));
        sheet.Dab(static_cast<int>(state.range(0)));
        state.PauseTiming();
        CloseUndoStep(sheet.program);
        PresentFrame(sheet.program.device);
        state.ResumeTiming();
    }
}

BENCHMARK(DabOfAStroke)
    ->Name("PaintDab/Brackfen")
    ->Arg(16)
    ->Arg(64)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(200);
BENCHMARK(FirstDabOfAPainting)
    ->Name("FirstPaintDab/Brackfen")
    ->Arg(16)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(10);

} // namespace
