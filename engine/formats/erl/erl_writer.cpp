#include <cmath>

#include "engine/formats/erl/erl_files.h"
#include "engine/formats/model/model_axes.h"
#include "engine/io/memory_stream.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_merger.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"

namespace {

constexpr size_t maximumCrossings = 8192; // of a column
constexpr uint16_t noTextureColour = 0xFFFF;
constexpr float marginOfScene = 0.1f; // of its size, on each side

struct Crossing {
    float z = 0;
    bool enters = false;
    uint16_t colour = 0;
};

struct Columns {
    int n = 0;
    Vec3 min, max;
    std::vector<std::vector<Crossing>> crossings; // y runs fastest
};

uint16_t SampleFaceColour12(const ModelTexture* texture, Vec2 map) {
    if (texture == nullptr || texture->picture.pixels.empty() || texture->picture.grey) {
        return noTextureColour;
    }
    const ImageBuffer& picture = texture->picture;
    const auto texel = [](float coordinate, int size) {
        return static_cast<size_t>(
            TruncateToRange((coordinate - std::floor(coordinate)) * size, 0, size - 1));
    };
    const uint8_t* pixel =
        &picture
             .pixels[(texel(map.y, picture.height) * picture.width + texel(map.x, picture.width)) *
                     4];
    return static_cast<uint16_t>((pixel[0] >> 4) << 8 | (pixel[1] >> 4) << 4 | pixel[2] >> 4);
}

// Adds a crossing to each column that runs through the face.
void DrawFace(Columns& columns, const Object3D& mesh, const ObjectFace& face,
              const ModelTexture* texture) {
    constexpr double edgeTolerance = 1e-6;
    const int last = columns.n - 1;
    const Vec3 size = columns.max - columns.min;
    const ObjectVertex* corners[] = {&mesh.vertices[face.n0], &mesh.vertices[face.n1],
                                     &mesh.vertices[face.n2]};
    double x[3], y[3];
    for (int i = 0; i < 3; i++) {
        x[i] = (double{corners[i]->x} - columns.min.x) * last / size.x;
        y[i] = (double{corners[i]->y} - columns.min.y) * last / size.y;
    }
    // Positive: the face looks towards -z, where the columns start.
    const double area = (x[1] - x[0]) * (y[2] - y[0]) - (y[1] - y[0]) * (x[2] - x[0]);
    if (!(std::abs(area) > 0)) {
        return;
    }
    const auto [left, right] = std::minmax({x[0], x[1], x[2]});
    const auto [top, bottom] = std::minmax({y[0], y[1], y[2]});
    for (int i = TruncateToRange(left, 0, last); i <= TruncateToRange(right, 0, last); i++) {
        for (int j = TruncateToRange(top, 0, last); j <= TruncateToRange(bottom, 0, last); j++) {
            bool isInside = true;
            float z = 0;
            Vec2 map;
            for (int k = 0; k < 3; k++) {
                const int a = (k + 1) % 3, b = (k + 2) % 3;
                const double weight = ((x[a] - i) * (y[b] - j) - (y[a] - j) * (x[b] - i)) / area;
                isInside = isInside && weight >= -edgeTolerance;
                z += corners[k]->z * static_cast<float>(weight);
                map += Vec2{corners[k]->u, corners[k]->v} * static_cast<float>(weight);
            }
            if (isInside) {
                columns.crossings[i * columns.n + j].push_back(
                    {z, area > 0, SampleFaceColour12(texture, map)});
            }
        }
    }
}

// Of entries that follow each other the first stays, of exits the last.
std::vector<Crossing> CollapseCrossings(std::vector<Crossing> crossings) {
    std::ranges::stable_sort(crossings, {}, &Crossing::z);
    std::vector<Crossing> kept;
    for (const Crossing& crossing : crossings) {
        if (kept.empty() || kept.back().enters != crossing.enters) {
            kept.push_back(crossing);
        } else if (!crossing.enters) {
            kept.back() = crossing;
        }
    }
    kept.resize(std::min(kept.size(), maximumCrossings));
    return kept;
}

int ColumnsAcross(int resolution) {
    return std::clamp(resolution, 2, maximumErlResolution);
}

} // namespace

float LossyErlStep(const ModelScene& scene, int resolution) {
    std::vector<PositionBox> boxes;
    PositionBox whole = FindPositionBox({});
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const Object3D& mesh = ShownMesh(scene, *node);
        if (!mesh.faces.empty()) {
            const auto [min, max] =
                VertexBounds(TransformedModelObject(mesh, ModelNodePlacement(*node)));
            boxes.push_back({min, max});
            whole = WidenBox(whole, boxes.back());
        }
    }
    const Vec3 step = (whole.max - whole.min) *
                      ((1 + 2 * marginOfScene) / static_cast<float>(ColumnsAcross(resolution) - 1));
    return std::ranges::any_of(boxes,
                               [&](const PositionBox& box) {
                                   const Vec3 size = box.max - box.min;
                                   return size.x < step.x || size.y < step.y || size.z < step.z;
                               })
               ? std::max({step.x, step.y, step.z})
               : 0;
}

std::vector<uint8_t> WriteErlFile(const ModelScene& scene, int resolution) {
    MeshMerger merger;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        MeshMergerAddObjectTransformed(merger, ShownMesh(scene, *node), ModelNodePlacement(*node));
    }
    const std::unique_ptr<Object3D> mesh = MeshMergerToObject(merger);
    const ObjectBounds bounds = mesh->vertices.empty() ? ObjectBounds() : VertexBounds(*mesh);
    const Vec3 margin = (bounds.max - bounds.min) * marginOfScene;
    const int n = ColumnsAcross(resolution);
    Columns columns = {n, bounds.min - margin, bounds.max + margin};
    columns.crossings.resize(n * n);
    for (const ObjectFace& face : mesh->faces) {
        DrawFace(columns, *mesh, face, ModelSceneFindTexture(scene, face.nt));
    }

    MemoryWriteStream file;
    WriteBytes(file, BytesOfText(erlMark));
    WriteInt32(file, n);
    WriteVec3(file, columns.min);
    WriteVec3(file, columns.max);
    const float depth = columns.max.z - columns.min.z;
    for (std::vector<Crossing>& column : columns.crossings) {
        const std::vector<Crossing> kept = CollapseCrossings(std::move(column));
        WriteInt16(file, static_cast<int>(kept.size()));
        for (const Crossing& crossing : kept) {
            const float layer = (crossing.z - columns.min.z) * static_cast<float>(n - 1) / depth;
            WriteInt16(file, TruncateToRange(layer, 0, n - 1));
            WriteInt16(file, crossing.colour);
        }
    }
    return std::move(file.bytes);
}
