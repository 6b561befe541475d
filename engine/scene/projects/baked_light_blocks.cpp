#include "engine/scene/projects/baked_light_blocks.h"

#include <atomic>
#include <limits>

#include "engine/io/delta_blocks.h"
#include "engine/mesh/normals.h"
#include "engine/render/render_device.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/projects/mesh_forms.h"

namespace {

// ---- Copies of world objects

constexpr int firstTileNumbers = 1; // of worldPrecalcVersion: there were five default tiles fewer
constexpr int addedDefaultTiles = 5;

struct BakedHead {
    int vertexCount = 0, faceCount = 0;
    ObjectPlace place;
};

template <class Fields, class Head>
void HeadFields(Fields& fields, Head& head) {
    fields.Index(head.vertexCount);
    fields.Index(head.faceCount);
    fields.Vector(head.place.position);
    fields.Vector(head.place.rotation);
}

// The oldest packed form has 16-bit coordinates within a lightmap.
void LightmapFields(FieldReader& fields, ObjectVertex& vertex, int packMode) {
    if (packMode == 1) {
        const float u = static_cast<float>(ReadU16(fields.stream)) / 65535;
        SetSecondMap(vertex, {u, static_cast<float>(ReadU16(fields.stream)) / 65535});
    } else {
        SetSecondMap(vertex, ReadFiniteVec2(fields.stream));
    }
}
void LightmapFields(FieldWriter& fields, const ObjectVertex& vertex, int) {
    WriteVec2(fields.stream, SecondMap(vertex));
}

template <class Fields, class Object>
void BakedVertexFields(Fields& fields, Object& object, int packMode) {
    fields.Box(object.vertices);
    for (auto& vertex : object.vertices) {
        fields.Position(vertex);
        fields.Float(vertex.u);
        fields.Float(vertex.v);
        LightmapFields(fields, vertex, packMode);
    }
}

// Texture, tag, reference and cell of a face in 24 bits:
//
//     bits 0-10 nt | 11-13 tag | 14-15 ref | 16-19 cell
void PackedFaceFields(FieldReader& fields, ObjectFace& face) {
    const int word = static_cast<int>(ReadUInt24(fields.stream));
    face.nt = static_cast<int16_t>(word & 2047);
    face.tag = word >> 11 & 7;
    face.ref = word >> 14 & 3;
    face.cell = word >> 16 & 15;
}
void PackedFaceFields(FieldWriter& fields, const ObjectFace& face) {
    WriteUInt24(fields.stream, (face.nt & 2047) | (face.tag & 7) << 11 | (face.ref & 3) << 14 |
                                   (face.cell & 15) << 16);
}

// A number of 24 bits with its sign.
void TileFields(FieldReader& fields, int& tile) {
    tile = static_cast<int>(ReadUInt24(fields.stream) << 8) >> 8;
}
void TileFields(FieldWriter& fields, int tile) {
    WriteUInt24(fields.stream, static_cast<uint32_t>(tile));
}

// Field by field for all faces, which packs better.
template <class Fields, class Faces>
void PackedFacesFields(Fields& fields, Faces& faces) {
    for (auto& face : faces) {
        CornerFields(fields, face);
    }
    for (auto& face : faces) {
        PackedFaceFields(fields, face);
    }
    for (auto& face : faces) {
        TileFields(fields, face.index);
    }
    for (auto& face : faces) {
        TileFields(fields, face.index2);
    }
}

void ReadFacesOneByOne(FieldReader& fields, Object3D& object, const ProjectHeader& header) {
    const int added = header.worldPrecalcVersion == firstTileNumbers ? addedDefaultTiles : 0;
    for (ObjectFace& face : object.faces) {
        WorldFaceFields(fields, face, true);
        if (header.packMode == 1) {
            face.tag = ReadU8(fields.stream);
        } else {
            fields.Short(face.tag);
        }
        for (int* tile : {&face.index, &face.index2}) {
            if (*tile != 0) {
                *tile = std::min(*tile, std::numeric_limits<int>::max() - added) + added;
            }
        }
    }
}

bool ReadBakedCopy(FieldReader& fields, const ProjectHeader& header, Object3D& object) {
    BakedHead head;
    HeadFields(fields, head);
    if (!AllocateStoredMesh(fields, object, head.vertexCount, head.faceCount)) {
        return false;
    }
    PutObject(object, head.place);
    BakedVertexFields(fields, object, header.packMode);
    if (header.packMode >= 3) {
        PackedFacesFields(fields, object.faces);
    } else {
        ReadFacesOneByOne(fields, object, header);
    }
    if (fields.stream.failed || !AllCornersExist(object)) {
        return false;
    }
    ComputeVertexNormals(object);
    return true;
}

void WriteBakedCopy(FieldWriter& fields, const ProjectHeader& header, const Object3D& object) {
    const BakedHead head = {VertexCount(object), FaceCount(object), PlaceOf(object)};
    HeadFields(fields, head);
    BakedVertexFields(fields, object, header.packMode);
    if (header.packMode != 0) {
        PackedFacesFields(fields, object.faces);
        return;
    }
    for (const ObjectFace& face : object.faces) {
        WorldFaceFields(fields, face, true);
        fields.Short(face.tag);
    }
}

// For objects without a baked copy, which lamps light when they are drawn. Their vertices may have
// bones in the place of the coordinates.
std::unique_ptr<Object3D> UnlitCopy(const SceneRecord& scene, int index) {
    const Object3D& object = *scene.worldObjects[index];
    std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    const bool isSmooth = scene.worldStates[index].smoothing != 0;
    if (isSmooth && object.status != roomStatus && IsLitWorldObject(scene, index)) {
        InvertFaceOrientationAndNormals(*copy); // as baked copies of smooth objects are
    }
    for (ObjectVertex& vertex : copy->vertices) {
        SetSecondMap(vertex, {});
    }
    for (ObjectFace& face : copy->faces) {
        face.index = face.index2 = 0;
        face.tag = allLights;
    }
    return copy;
}

// ---- Lightmaps

constexpr int tilesPerJob = 64;

// Where the file has a tile, and how.
struct TilePlace {
    size_t position = 0, length = 0;
    size_t pixelCount = 0;
    std::optional<Prefilter> packed; // none: plain pixels
    bool hasAlpha = true;
};

bool HasKnownLightmaps(const ProjectHeader& header) {
    switch (header.lightmapsVersion) {
        case 1:
        case 2:
            return true;
        case 3:
        case 5:
            return header.worldPrecalcVersion != 0;
        default:
            return false;
    }
}

Prefilter LightmapFilter(const ProjectHeader& header, bool hasAlpha) {
    switch (header.streamMode) {
        case 0:
            return Prefilter::None;
        case 1:
            return Prefilter::Delta1;
        default:
            return hasAlpha ? Prefilter::Delta4 : Prefilter::Delta3;
    }
}

// Steps over the tile. False: there is no such size, or the file ends before.
bool FindTile(MemoryReadStream& file, const ProjectHeader& header, int tileSize,
              StoredLightmap& tile, TilePlace& place) {
    const int version = header.lightmapsVersion;
    tile.cells = version >= 3 ? ReadInt32(file) : 4;
    if (tile.cells != 1 && tile.cells != 2 && tile.cells != 4) {
        return false;
    }
    const size_t side = static_cast<size_t>(tile.cells) * tileSize / 4;
    place.pixelCount = side * side;
    place.hasAlpha = version < 3 || (version == 3 && header.rgbLightmaps == 0);
    if (version == 2 || version == 3) {
        place.packed = LightmapFilter(header, place.hasAlpha);
        place.length = static_cast<uint32_t>(ReadInt32(file));
    } else {
        place.length = place.pixelCount * (place.hasAlpha ? 4 : 3);
    }
    if (file.failed || place.length > BytesLeft(file)) {
        return false;
    }
    place.position = file.position;
    file.position += place.length;
    return true;
}

bool DecodeTile(const MemoryReadStream& file, const TilePlace& place, std::vector<uint8_t>& rgb) {
    const auto start = file.data.begin() + static_cast<ptrdiff_t>(place.position);
    std::vector<uint8_t> pixels(start, start + static_cast<ptrdiff_t>(place.length));
    if (place.packed) {
        const size_t size = place.pixelCount * (place.hasAlpha ? 4 : 3);
        std::optional<std::vector<uint8_t>> unpacked =
            InflateDeltaBlock({*place.packed, size, std::move(pixels)});
        if (!unpacked) {
            return false;
        }
        pixels = std::move(*unpacked);
    }
    rgb = place.hasAlpha ? RgbOfLightmap(pixels) : std::move(pixels);
    return true;
}

bool ReadTiles(ProjectReader& reader) {
    ProjectLightmaps& lightmaps = reader.project.lightmaps;
    MemoryReadStream& file = reader.file;
    lightmaps.tileSize = ReadInt32(file);
    const int count = ReadInt32(file);
    if (count == 0) {
        return !file.failed;
    }
    if (lightmaps.tileSize < 1 || lightmaps.tileSize > lightmapPageSize ||
        !CheckStoredCount(reader, file, count, 1, std::numeric_limits<int>::max(), "lightmaps")) {
        return false;
    }
    std::vector<TilePlace> places;
    for (int i = 0; i < count; i++) {
        if (!FindTile(file, reader.project.header, lightmaps.tileSize,
                      lightmaps.tiles.emplace_back(), places.emplace_back())) {
            return false;
        }
    }
    std::atomic<bool> sound = true;
    ParallelFor(count, tilesPerJob, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (!DecodeTile(file, places[i], lightmaps.tiles[i].pixels)) {
                sound = false;
            }
        }
    });
    return sound;
}

} // namespace

bool ReadWorldPrecalc(ProjectReader& reader) {
    Project& project = reader.project;
    const ProjectHeader& header = project.header;
    if (header.worldPrecalcVersion == 0) {
        return true;
    }
    const bool withBump = header.precalcCopyMode != 0;
    const auto create = [&](int count) {
        project.precalculated.resize(count);
        project.precalculatedBump.resize(withBump ? count : 0);
    };
    const auto read = [&](int i, FieldReader& fields) {
        auto copy = std::make_unique<Object3D>();
        if (!ReadBakedCopy(fields, header, *copy)) {
            return false;
        }
        for (ObjectVertex& vertex : copy->vertices) {
            SetVertexColour(vertex, {1, 1, 1, 1});
        }
        if (withBump) {
            project.precalculatedBump[i] = DuplicateObject3D(*copy);
        }
        project.precalculated[i] = std::move(copy);
        return true;
    };
    if (!ReadMeshes(reader, header.worldObjectsVersion > 2, "baked objects", create, read)) {
        return false;
    }
    // The light of the raw form isn't used.
    if (MeshFormOf(header) == MeshForm::Raw) {
        project.precalculated.clear();
        project.precalculatedBump.clear();
    }
    return true;
}

bool WriteWorldPrecalc(ProjectWriter& writer) {
    const ProjectHeader& header = writer.header;
    if (header.worldPrecalcVersion == 0) {
        return true;
    }
    const auto write = [&](int i, FieldWriter& fields) {
        const WorldObjectState& state = writer.scene.worldStates[i];
        // Smooth objects have no copy of their own for relief maps.
        const bool isBump = header.precalcCopyMode != 0 && state.precalculatedBump != nullptr;
        const Object3D* copy = (isBump ? state.precalculatedBump : state.precalculated).get();
        WriteBakedCopy(fields, header, copy != nullptr ? *copy : *UnlitCopy(writer.scene, i));
        return true;
    };
    return WriteMeshes(writer, header.worldObjectsVersion > 2, WorldObjectCount(writer.scene),
                       write);
}

bool ReadLightmaps(ProjectReader& reader) {
    Project& project = reader.project;
    const bool hasTiles = HasKnownLightmaps(project.header);
    if (!hasTiles) {
        project.header.lightmapsVersion = 0;
    } else if (!ReadTiles(reader)) {
        return false;
    }
    // Without copies there is nothing that the light could lie on; an empty atlas says the same.
    if (HasBakedLight(project) &&
        (project.precalculated.empty() || (hasTiles && project.lightmaps.tiles.empty()))) {
        ForgetBakedLight(project);
    }
    return true;
}

bool WriteLightmaps(ProjectWriter& writer) {
    const int version = writer.header.lightmapsVersion;
    if (version == 0) {
        return true;
    }
    const ProjectLightmaps& lightmaps = writer.lightmaps;
    const int count = static_cast<int>(lightmaps.tiles.size());
    std::vector<std::vector<uint8_t>> stored(count);
    ParallelFor(count, tilesPerJob, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const size_t side =
                static_cast<size_t>(lightmaps.tiles[i].cells) * lightmaps.tileSize / 4;
            stored[i] = lightmaps.tiles[i].pixels;
            stored[i].resize(side * side * 3); // those of a tile without pixels are black
            if (version == 3) {
                stored[i] = CompressDelta3Block(stored[i]).data;
            }
        }
    });
    WriteInt32(writer.file, lightmaps.tileSize);
    WriteInt32(writer.file, count);
    for (int i = 0; i < count; i++) {
        WriteInt32(writer.file, lightmaps.tiles[i].cells);
        if (version == 3) {
            WriteInt32(writer.file, static_cast<int64_t>(stored[i].size()));
        }
        WriteBytes(writer.file, stored[i]);
    }
    return true;
}

void ForgetBakedLight(Project& project) {
    project.header.worldPrecalcVersion = 0;
    project.header.lightmapsVersion = 0;
    project.header.lightAge = lightOfUnknownAge;
    project.scene->header = WriteProjectHeader(project.header);
    project.precalculated.clear();
    project.precalculatedBump.clear();
    project.lightmaps = {};
}

void PlaceLightmaps(SceneRecord& scene, Project& project, const ProjectPlacement& placement) {
    const std::vector<StoredLightmap>& tiles = project.lightmaps.tiles;
    if (!placement.bakedLight || tiles.empty()) {
        return;
    }
    if (project.header.lightmapSize == 0) {
        scene.lightmapSize = project.lightmaps.tileSize;
    }
    const int count = static_cast<int>(tiles.size());
    if (project.header.worldPrecalcVersion > firstTileNumbers && count <= defaultLightmapCount) {
        ResetDefaultLightmaps(scene);
        return;
    }
    scene.lightmaps = std::move(project.lightmaps);
    scene.nextLightmapTile = count;
    ShowLightmapTiles(scene);
}
