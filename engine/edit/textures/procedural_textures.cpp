#include "engine/edit/textures/procedural_textures.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/texture_atlas.h"
#include "engine/modeller/modelling/mesh_cleaning.h"
#include "engine/runtime/formulas/texture_script.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_use.h"
#include "platform/jobs/lent_items.h"

namespace {

constexpr std::string_view incorrectMessage = "Script is incorrect.";

struct BakeWork {
    ProceduralTexture options;
    ObjectRef object;
    int slot = 0;
    std::unique_ptr<Object3D> mesh;
    SceneTextures textures;
    std::unique_ptr<SceneRecord> objects; // copies, for scripts that ask what lies inside them
    ImageBuffer colours, heights;
    std::string error = {};
};

struct ChartPicture {
    ImageBuffer colours, heights; // the heights in all four channels, as atlases take them
};

// Which face a pixel lies on, and the part that its first two corners have in it.
struct TexelOrigin {
    int face = -1;
    float first = 0, second = 0;
};

// The corner maps of the faces lie on the chart; those of the vertices are the old ones.
ChartPicture ShadeChart(const BakeWork& work, SlotPictures& slots, std::span<const int> faces,
                        PictureSize size, LentItems<TextureScript>& scripts,
                        std::atomic<bool>& hasFailed, JobControl& control) {
    const Object3D& mesh = *work.mesh;
    std::vector<TexelOrigin> origins(size_t{1} * size.width * size.height);
    TexelMask mask = MakeTexelMask(size.width, size.height);
    for (const int face : faces) {
        ForEachTexel(mesh.faces[face].map, size.width, size.height,
                     [&](int x, int y, const std::array<float, 3>& weights) {
                         const size_t texel = size_t{1} * y * size.width + x;
                         origins[texel] = {face, weights[0], weights[1]};
                         mask.texels[texel] = 255;
                     });
    }
    ChartPicture chart;
    if (!CreateImage(chart.colours, size.width, size.height) ||
        !CreateImage(chart.heights, size.width, size.height)) {
        hasFailed = true;
        return chart;
    }
    ParallelFor(size.height, 16, [&](int begin, int end) {
        std::unique_ptr<TextureScript> script =
            scripts.Take([&] { return std::make_unique<TextureScript>(work.options.script); });
        FormulaSubjects subjects = {.pictures = &slots, .objects = work.objects.get()};
        for (size_t i = size_t{1} * begin * size.width; i < size_t{1} * end * size.width; i++) {
            const TexelOrigin& origin = origins[i];
            if (origin.face < 0 || hasFailed || control.cancelled) {
                continue;
            }
            const ObjectFace& face = mesh.faces[origin.face];
            const float third = 1 - origin.first - origin.second;
            const auto [a, b, c] = FaceCorners(mesh, face);
            const MapTriangle map = VertexMaps(mesh, face);
            subjects.texture = &slots[face.nt];
            subjects.bump = &slots.Heights(face.nt);
            TexturePoint point;
            if (!script->Evaluate(subjects, a * origin.first + b * origin.second + c * third,
                                  map[0] * origin.first + map[1] * origin.second + map[2] * third,
                                  point)) {
                hasFailed = true;
            }
            const std::array<uint8_t, 4> colour = {point.red, point.green, point.blue, point.alpha};
            std::ranges::copy(colour, &chart.colours.pixels[4 * i]);
            std::fill_n(&chart.heights.pixels[4 * i], 4, point.height);
        }
        scripts.PutBack(std::move(script));
    });
    constexpr int bleeding = 4;
    TexelMask sameMask = mask;
    FillChartGaps(chart.colours, mask, bleeding);
    FillChartGaps(chart.heights, sameMask, bleeding);
    return chart;
}

PictureSize SizeOfChart(const ChartSize& chart, float diagonal, int textureSize) {
    constexpr int largest = 2048;
    constexpr float power = 1.17f; // small parts get fewer pixels
    const auto pixels = [&](float length) {
        return std::clamp(
            static_cast<int>(std::pow(length / diagonal, power) * static_cast<float>(textureSize)) +
                1,
            1, largest);
    };
    return {pixels(chart.width), pixels(chart.height)};
}

void Bake(BakeWork& work, JobControl& control) {
    Object3D& mesh = *work.mesh;
    const ObjectBounds bounds = VertexBounds(mesh);
    const Vec3 size = bounds.max - bounds.min;
    const float diagonal = std::sqrt(Vec3Dot(size, size));
    if (!(diagonal > 0)) {
        work.error = nothingToDoMessage;
        return;
    }
    const int end = TagFlatCharts(mesh);
    const GroupedNumbers charts = FacesByTag(mesh, end);
    SlotPictures slots(work.textures);
    LentItems<TextureScript> scripts;
    std::atomic<bool> hasFailed = false;
    std::vector<ChartPicture> pictures;
    std::vector<PictureSize> sizes;
    std::vector<int> pictureOfFace(mesh.faces.size(), -1);
    for (int chart = 1; chart < end && !control.cancelled && !hasFailed; chart++) {
        const std::span<const int> faces = charts[chart];
        if (faces.empty()) {
            continue;
        }
        sizes.push_back(SizeOfChart(FitChartPlane(mesh, faces).size, diagonal, work.options.size));
        MapChartPlanarUpright(mesh, faces);
        for (const int face : faces) {
            pictureOfFace[face] = static_cast<int>(pictures.size());
        }
        pictures.push_back(
            ShadeChart(work, slots, faces, sizes.back(), scripts, hasFailed, control));
        control.progress = static_cast<float>(chart) / static_cast<float>(end);
    }
    if (control.cancelled) {
        return;
    }
    const std::optional<AtlasLayout> layout = PackRectangles(sizes);
    if (hasFailed || !layout) {
        work.error =
            hasFailed ? incorrectMessage : "The texture would be too large. Choose a smaller one.";
        return;
    }
    work.colours = MakeAtlasPicture(*layout);
    ImageBuffer heights = MakeAtlasPicture(*layout);
    if (work.colours.pixels.empty() || heights.pixels.empty()) {
        work.error = "There is no memory for a texture of this size.";
        return;
    }
    for (size_t i = 0; i < pictures.size(); i++) {
        const int place = static_cast<int>(i);
        CopyIntoAtlas(pictures[i].colours, *layout, place, work.colours, AtlasBorder::Stretched);
        CopyIntoAtlas(pictures[i].heights, *layout, place, heights, AtlasBorder::Stretched);
        pictures[i] = {};
    }
    if (CreateImage(work.heights, heights.width, heights.height, true)) {
        for (size_t i = 0; i < work.heights.pixels.size(); i++) {
            work.heights.pixels[i] = heights.pixels[4 * i];
        }
    }
    work.colours.hasAlpha = true;
    RemapUvsToPackedAtlas(mesh, *layout, pictureOfFace, work.slot);
}

Outcome Place(Edit& edit, BakeWork& work) {
    if (!work.error.empty()) {
        return Refused(work.error);
    }
    PutPicture(edit.scene, {work.slot}, std::move(work.colours));
    PutPicture(edit.scene, {work.slot, true}, std::move(work.heights));
    ReplaceMesh(edit.scene, work.object, std::move(work.mesh), ShapeIs::Same);
    return Done();
}

} // namespace

std::string FaultOfTextureScript(const std::string& script) {
    const TextureScript compiled(script);
    return compiled.Errors().empty()
               ? ""
               : std::string(incorrectMessage) + "\n\n" + compiled.Errors()[0];
}

Outcome ApplyTextureScript(Edit& edit, const ProceduralTexture& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = CurrentTarget(scene);
    if (objects.empty() || ObjectOf(scene, objects[0]).faces.empty()) {
        return NothingToDo();
    }
    if (const std::string fault = FaultOfTextureScript(options.script); !fault.empty()) {
        return Refused(fault);
    }
    BakeWork work = {.options = options, .object = objects[0], .slot = FindFreeSlot(scene)};
    if (work.slot < 0) {
        return Refused(allTexturesUsedMessage);
    }
    const Object3D& mesh = ObjectOf(scene, objects[0]);
    // What moves by its vertices keeps them all, and open edges theirs, as under paint.
    const bool isMoved = !mesh.keys.empty() || IsFigure(scene, objects[0]);
    work.mesh = isMoved ? DuplicateObject3D(mesh) : OptimizeObject(mesh, true);
    if (work.mesh == nullptr || work.mesh->faces.empty()) {
        return NothingToDo();
    }
    work.textures.textureSlots = scene.textureSlots;
    work.textures.bumpSlots = scene.bumpSlots;
    work.objects = CopyFormulaObjects(scene, options.script);
    return Later("Procedural Texture", std::move(work), Bake, Place);
}
