#pragma once

// The meshes of a Blender file, up to version 3.

#include <optional>
#include <vector>

#include "engine/formats/blender/blend_file.h"
#include "engine/formats/model/polygon_mesh.h"

struct BlendMeshEntry {
    PolygonMesh mesh;                // a polygon's material is its number among the mesh's
    std::vector<uint32_t> smoothing; // of each polygon: 0 or 1
    std::vector<BlendRecord> images; // of each polygon, where faces have pictures of their own
    bool hasColours = false;         // of vertices, which are not read
};

// Later versions keep positions and polygons in layers of plain numbers.
bool IsBlendMeshOfAttributes(const BlendRecord& mesh);

// No value: it is damaged.
std::optional<BlendMeshEntry> ReadBlendMesh(const BlendRecord& mesh);

// The "MDeformVert" of each vertex; missing: the mesh has no weights.
BlendRecord FindBlendWeights(const BlendRecord& mesh);
