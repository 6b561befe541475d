#include "engine/formats/blender/blend_meshes.h"

#include "engine/formats/model/model_axes.h"

namespace {

// The mesh points at the array itself, or it is the first layer of its type.
BlendRecord FindArray(const BlendRecord& mesh, std::string_view pointer, std::string_view layersOf,
                      std::string_view type) {
    if (const BlendRecord array = mesh.Follow(pointer); array.Type() == type) {
        return array;
    }
    const BlendRecord layers = mesh.Member(layersOf).Follow("layers");
    for (size_t i = 0; i < layers.Count(); i++) {
        if (const BlendRecord array = layers[i].Follow("data"); array.Type() == type) {
            return array;
        }
    }
    return {};
}

int AddMap(PolygonMesh& mesh, const BlendRecord& record, size_t corner) {
    if (!record) {
        return -1;
    }
    mesh.maps.push_back(
        FlipMap({record.Float("uv", 2 * corner), record.Float("uv", 2 * corner + 1)}));
    return static_cast<int>(mesh.maps.size()) - 1;
}

// A polygon without a picture but with this mode shows that of the last one that has any.
void ReadPolygonImages(const BlendRecord& records, BlendMeshEntry& entry) {
    constexpr int borrowingMode = 33;
    BlendRecord last;
    for (size_t i = 0; i < records.Count(); i++) {
        entry.images.push_back(records[i].Follow("tpage"));
        last = entry.images.back() ? entry.images.back() : last;
    }
    for (size_t i = 0; i < records.Count(); i++) {
        if (!entry.images[i] && (records[i].Int("mode") & 0xFF) == borrowingMode) {
            entry.images[i] = last;
        }
    }
}

void AddPolygon(BlendMeshEntry& entry, int cornerCount, const BlendRecord& record) {
    constexpr int isSmooth = 1;
    entry.mesh.polygons.push_back({cornerCount, record.Int("mat_nr")});
    entry.smoothing.push_back(record.Int("flag") & isSmooth);
}

bool ReadPolygons(const BlendRecord& mesh, const BlendRecord& polygons, BlendMeshEntry& entry) {
    const BlendRecord loops = FindArray(mesh, "mloop", "ldata", "MLoop");
    const BlendRecord maps = FindArray(mesh, "mloopuv", "ldata", "MLoopUV");
    for (size_t i = 0; i < polygons.Count(); i++) {
        const int64_t first = polygons[i].Int("loopstart"), count = polygons[i].Int("totloop");
        const int64_t loopCount = static_cast<int64_t>(loops.Count());
        if (first < 0 || count < 0 || first + count > loopCount ||
            std::ssize(entry.mesh.corners) + count > loopCount) {
            return false;
        }
        for (int64_t loop = first; loop < first + count; loop++) {
            entry.mesh.corners.push_back({loops[loop].Int("v"), AddMap(entry.mesh, maps[loop], 0)});
        }
        AddPolygon(entry, static_cast<int>(count), polygons[i]);
    }
    ReadPolygonImages(FindArray(mesh, "mtpoly", "pdata", "MTexPoly"), entry);
    return true;
}

// Before version 2.63. A fourth corner of 0 makes a triangle.
void ReadFaces(const BlendRecord& mesh, BlendMeshEntry& entry) {
    constexpr std::array<std::string_view, 4> corners = {"v1", "v2", "v3", "v4"};
    const BlendRecord faces = FindArray(mesh, "mface", "fdata", "MFace");
    BlendRecord maps = FindArray(mesh, "mtface", "fdata", "MTFace");
    maps = maps ? maps : mesh.Follow("tface");
    for (size_t i = 0; i < faces.Count(); i++) {
        const int count = faces[i].Int("v4") != 0 ? 4 : 3;
        for (int corner = 0; corner < count; corner++) {
            entry.mesh.corners.push_back(
                {faces[i].Int(corners[corner]), AddMap(entry.mesh, maps[i], corner)});
        }
        AddPolygon(entry, count, faces[i]);
        entry.images.push_back(maps[i].Follow("tpage"));
    }
}

void Smooth(const BlendRecord& mesh, BlendMeshEntry& entry) {
    constexpr int upToAngle = 1 << 5, isHard = 1 << 9;
    const float angle = mesh.Float("smoothresh"); // older files have a small integer, read as 0
    if ((mesh.Int("flag") & upToAngle) == 0 || !(angle > 0)) {
        SmoothByGroups(entry.mesh, entry.smoothing);
        return;
    }
    std::set<PolygonEdge> hardEdges;
    const BlendRecord edges = FindArray(mesh, "medge", "edata", "MEdge");
    for (size_t i = 0; i < edges.Count(); i++) {
        if (const BlendRecord edge = edges[i]; (edge.Int("flag") & isHard) != 0) {
            hardEdges.insert(std::minmax({edge.Int("v1"), edge.Int("v2")}));
        }
    }
    SmoothUpToAngle(entry.mesh, entry.smoothing, angle, hardEdges);
}

} // namespace

bool IsBlendMeshOfAttributes(const BlendRecord& mesh) {
    return mesh.Int("totpoly") > 0 && !FindArray(mesh, "mpoly", "pdata", "MPoly");
}

std::optional<BlendMeshEntry> ReadBlendMesh(const BlendRecord& mesh) {
    BlendMeshEntry entry;
    const BlendRecord vertices = FindArray(mesh, "mvert", "vdata", "MVert");
    for (size_t i = 0; i < vertices.Count(); i++) {
        entry.mesh.positions.push_back(vertices[i].Vector("co"));
    }
    if (const BlendRecord polygons = FindArray(mesh, "mpoly", "pdata", "MPoly"); !polygons) {
        ReadFaces(mesh, entry);
    } else if (!ReadPolygons(mesh, polygons, entry)) {
        return std::nullopt;
    }
    Smooth(mesh, entry);
    entry.images.resize(entry.mesh.polygons.size());
    entry.hasColours = FindArray(mesh, "mloopcol", "ldata", "MLoopCol") ||
                       FindArray(mesh, "mcol", "fdata", "MCol") ||
                       FindArray(mesh, "", "vdata", "MPropCol") ||
                       FindArray(mesh, "", "ldata", "MPropCol");
    return entry;
}

BlendRecord FindBlendWeights(const BlendRecord& mesh) {
    return FindArray(mesh, "dvert", "vdata", "MDeformVert");
}
