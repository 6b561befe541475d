#include "engine/render/object_buffers.h"

#include <algorithm>
#include <deque>
#include <limits>
#include <numeric>
#include <set>
#include <utility>

#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int layerLimit = 8;
constexpr int noLayer = -1;
constexpr int16_t whiteTexture = 1023;

// What vertices get of the object's.
struct VertexFields {
    bool calculatedPosition = false;
    bool calculatedNormal = false;
    bool normal = false;
    bool color = false;
    bool bakedColor = false;
    bool opaque = false;
    bool map = false;
    bool secondMap = false;
    bool bones = false;
};

VertexFields FieldsOfFlags(int flags) {
    VertexFields fields;
    fields.calculatedPosition = fields.calculatedNormal = flags & bufferCalculated;
    fields.normal = flags & bufferNormal;
    fields.color = flags & bufferColor;
    fields.bakedColor = flags & bufferOtherColors;
    fields.map = flags & bufferMap;
    fields.secondMap = flags & bufferSecondMap;
    fields.bones = flags & bufferBones;
    return fields;
}

// Buffers that are filled without ranges take the vertices' maps only when they are told to.
VertexFields PlainFieldsOfFlags(int flags) {
    VertexFields fields = FieldsOfFlags(flags);
    fields.map = flags & bufferVertexMaps;
    fields.secondMap = fields.secondMap && fields.map;
    return fields;
}

// Which vertices of the object a buffer has, and where its faces find them.
struct BufferMesh {
    std::vector<int> vertices;         // of the object, for each of the buffer
    PackedArray<FaceVertices> corners; // of every face, among those
};

// What a face draws. See DrawnCorners.
FaceVertices CornersOf(const ObjectFace& face, size_t vertexCount) {
    const auto exists = [vertexCount](int vertex) {
        return static_cast<unsigned>(vertex) < vertexCount;
    };
    const bool isWhole = exists(face.n0) && exists(face.n1) && exists(face.n2);
    return isWhole ? FaceVertices{face.n0, face.n1, face.n2} : FaceVertices{0, 0, 0};
}

BufferMesh ShareVertices(const Object3D& object, PackedArray<FaceVertices> corners) {
    BufferMesh mesh{std::vector<int>(object.vertices.size()), std::move(corners)};
    std::iota(mesh.vertices.begin(), mesh.vertices.end(), 0);
    return mesh;
}

// Each layer of faces gets vertices of its own; the corners of faces without layer mean nothing.
BufferMesh SplitIntoLayers(const Object3D& object, PackedArray<FaceVertices> corners,
                           std::span<const int8_t> layers) {
    BufferMesh mesh{{}, std::move(corners)};
    std::vector<uint8_t> usedBy(object.vertices.size()); // a bit for each layer
    int usedLayers = 0;
    for (size_t i = 0; i < layers.size(); i++) {
        if (layers[i] != noLayer) {
            usedLayers |= 1 << layers[i];
            for (const int vertex : mesh.corners[i]) {
                usedBy[vertex] |= 1 << layers[i];
            }
        }
    }
    std::vector<int> places(object.vertices.size());
    for (int layer = 0; layer < layerLimit; layer++) {
        if (!(usedLayers >> layer & 1)) {
            continue;
        }
        for (size_t i = 0; i < usedBy.size(); i++) {
            if (usedBy[i] >> layer & 1) {
                places[i] = static_cast<int>(mesh.vertices.size());
                mesh.vertices.push_back(static_cast<int>(i));
            }
        }
        for (size_t i = 0; i < layers.size(); i++) {
            if (layers[i] == layer) {
                const auto [a, b, c] = mesh.corners[i];
                mesh.corners[i] = {places[a], places[b], places[c]};
            }
        }
    }
    return mesh;
}

// ---- Filling

void FillVertex(VertexBuffer& buffer, int i, const ObjectVertex& vertex,
                const VertexFields& fields) {
    VertexBufferSetPosition(buffer, i,
                            fields.calculatedPosition ? vertex.calcPosition : Position(vertex));
    if (fields.normal) {
        VertexBufferSetNormal(buffer, i,
                              fields.calculatedNormal ? vertex.calcNormal : vertex.normal);
    }
    if (fields.color) {
        const Vec4 color = fields.bakedColor ? BakedColour(vertex) : VertexColour(vertex);
        VertexBufferSetColor(buffer, i, color.x, color.y, color.z, fields.opaque ? 1 : color.w);
    }
    if (fields.map) {
        VertexBufferSetUV(buffer, i, vertex.u, vertex.v);
    }
    if (fields.secondMap) {
        const Vec2 map = SecondMap(vertex);
        VertexBufferSetUV2(buffer, i, map.x, map.y);
    }
    if (fields.bones) {
        VertexBufferSetBones(buffer, i, vertex);
    }
}

void FillVertices(VertexBuffer& buffer, const Object3D& object, const std::vector<int>& vertices,
                  const VertexFields& fields) {
    VertexBufferLock(buffer);
    ParallelFor(buffer.vertexCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            FillVertex(buffer, i, object.vertices[vertices[i]], fields);
        }
    });
    VertexBufferUnlock(buffer);
    buffer.sourceVertex = buffer.flags & bufferSourceMaps ? vertices : std::vector<int>();
}

// Where faces share a vertex, the last one's map holds.
void FillFaceMaps(VertexBuffer& buffer, const Object3D& object,
                  std::span<const FaceVertices> corners, std::span<const int> faces) {
    VertexBufferLock(buffer);
    for (const int face : faces) {
        for (int corner = 0; corner < 3; corner++) {
            const Vec2 map = object.faces[face].map[corner];
            VertexBufferSetUV(buffer, corners[face][corner], map.x, map.y);
        }
    }
    VertexBufferUnlock(buffer);
}

// Of a buffer with a vertex for each of the object's. Keys without one of the object begin as the
// vertices are.
void FillKeys(VertexBuffer& buffer, const Object3D& object) {
    for (int k = 0; k < static_cast<int>(buffer.keys.size()); k++) {
        VertexBufferLockKey(buffer, k);
        if (buffer.flags & bufferObjectKeys) {
            const std::vector<KeyVertex>& vertices = object.keys[k].vertices;
            ParallelFor(static_cast<int>(vertices.size()), parallelGrain, [&](int begin, int end) {
                for (int i = begin; i < end; i++) {
                    VertexBufferSetPosition(buffer, i, vertices[i].position);
                    VertexBufferSetNormal(buffer, i, vertices[i].normal);
                }
            });
        }
        VertexBufferUnlockKey(buffer);
    }
}

// In the order of these faces.
void FillTriangles(VertexBuffer& buffer, std::span<const FaceVertices> corners,
                   std::span<const int> faces) {
    VertexBufferCreateIndexResource(buffer);
    ParallelFor(static_cast<int>(faces.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            std::ranges::copy(corners[faces[i]], buffer.mappedIndices + 3 * static_cast<size_t>(i));
        }
    });
    VertexBufferUnlockIndices(buffer);
}

// All triangles as one.
void FillPlainly(VertexBuffer& buffer, const Object3D& object, const BufferMesh& mesh,
                 std::span<const int> faces, const VertexFields& fields) {
    FillVertices(buffer, object, mesh.vertices, fields);
    if ((buffer.flags & bufferMap) && !(buffer.flags & bufferVertexMaps)) {
        FillFaceMaps(buffer, object, mesh.corners, faces);
    }
    FillKeys(buffer, object);
    FillTriangles(buffer, mesh.corners, faces);
}

// ---- Light maps and normal maps

// Where the tile lies in its page.
Vec2 MapIntoTile(const LightmapTile& tile, int blockSize, Vec2 map) {
    const float block = static_cast<float>(blockSize) / lightmapPageSize;
    const float cell = block / 4;
    const auto place = [&](float value, int blockNumber, int cellNumber) {
        return static_cast<float>(tile.cells) * cell * value +
               static_cast<float>(cellNumber) * cell + static_cast<float>(blockNumber) * block;
    };
    return {place(map.x, tile.blockColumn, tile.subColumn),
            place(map.y, tile.blockRow, tile.subRow)};
}

// 1 where the map lies on the face as it is seen from outside, -1 where it is mirrored.
float WindingSign(const ObjectVertex& a, const ObjectVertex& b, const ObjectVertex& c) {
    return (c.v - a.v) * (b.u - a.u) - (c.u - a.u) * (b.v - a.v) > 0 ? 1.0f : -1.0f;
}

struct AtlasTiles {
    std::span<const LightmapTile> tiles;
    int blockSize;

    // Faces name tiles that may be gone; the first one takes their place.
    const LightmapTile& operator[](int number) const {
        static const LightmapTile none;
        const bool exists = number >= 0 && static_cast<size_t>(number) < tiles.size();
        return exists ? tiles[number] : tiles.empty() ? none : tiles[0];
    }
};

// What depends on the face: of those that share a vertex, the last one decides.
void FillLitMaps(VertexBuffer& buffer, const Object3D& object, const BufferMesh& mesh,
                 const AtlasTiles& tiles) {
    std::vector<int> faceOf(buffer.vertexCount, -1);
    for (int i = 0; i < FaceCount(object); i++) {
        for (const int vertex : mesh.corners[i]) {
            faceOf[vertex] = i;
        }
    }
    const auto sourceOf = [&](int vertex) -> const ObjectVertex& {
        return object.vertices[mesh.vertices[vertex]];
    };
    const auto fill = [&](int vertex, int face) {
        const Vec2 map = SecondMap(sourceOf(vertex));
        if (buffer.flags & bufferLightmap) {
            const Vec2 place = MapIntoTile(tiles[object.faces[face].index], tiles.blockSize, map);
            VertexBufferSetUV2(buffer, vertex, place.x, place.y);
        }
        if (buffer.flags & bufferVectors) {
            const Vec2 place = MapIntoTile(tiles[object.faces[face].index2], tiles.blockSize, map);
            VertexBufferSetUV3(buffer, vertex, place.x, place.y);
        }
        if (buffer.flags & bufferWindingSign) {
            const auto [a, b, c] = mesh.corners[face];
            VertexBufferSetUV4(buffer, vertex, WindingSign(sourceOf(a), sourceOf(b), sourceOf(c)),
                               1);
        }
    };
    VertexBufferLock(buffer);
    ParallelFor(buffer.vertexCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (faceOf[i] >= 0) {
                fill(i, faceOf[i]);
            }
        }
    });
    VertexBufferUnlock(buffer);
}

// ---- Draw ranges

int16_t TextureNumber(int16_t number) {
    return number < 0 ? whiteTexture : number;
}

bool HasSecondTexture(int flags) {
    return flags & (bufferSecondMap | bufferEnvironmentMap | bufferSecondTexture);
}

// What the faces of a range have in common. The groups stand in the order of these numbers.
//
//     bits  63 ... 49  48 ... 34  33 ... 18  17 ... 2  1, 0
//           texture    texture2   lightmap   vectors   blendGroup
using RangeKey = uint64_t;

RangeKey KeyOfFace(const ObjectFace& face, int flags, const AtlasTiles& tiles) {
    const auto part = [](int number, int shift) {
        return static_cast<RangeKey>(static_cast<uint16_t>(number)) << shift;
    };
    return part(TextureNumber(face.nt), 49) |
           part(HasSecondTexture(flags) ? TextureNumber(face.nt2) : 0, 34) |
           part(flags & bufferLightmap ? tiles[face.index].page : 0, 18) |
           part(flags & bufferVectors ? tiles[face.index2].page : 0, 2) | part(face.ref % 4, 0);
}

DrawRange MakeRange(RangeKey key, int layer) {
    DrawRange range;
    range.texture = static_cast<int>(key >> 49);
    range.texture2 = static_cast<int>(key >> 34 & 0x7FFF);
    range.lightmap = static_cast<int16_t>(key >> 18); // tables have 4,096 pages at most
    range.vectors = static_cast<int16_t>(key >> 2);
    range.blendGroup = static_cast<int>(key & 3);
    range.hookValue = layer;
    return range;
}

// A row of groups of faces. Each has a place, a number that grows along the row.
struct RangeGroups {
    std::deque<RangeKey> row;
    int first = 0;   // place of the row's first group
    int reached = 0; // place where the last search ended
    std::set<std::pair<RangeKey, int>> places;

    // Searches that found their group. They would find it again, as the row only grows at its ends.
    struct Search {
        RangeKey key = 0;
        int from = std::numeric_limits<int>::max();
        int found = 0;
    };
    std::array<Search, 1024> searches;
};

// Returns the place of the key's group. Blended groups are drawn in the order of the row, so how
// scenes look depends on it: a search goes from where the last one ended towards smaller or larger
// keys, and what it doesn't find is added at the end that it reached. So a key can come to stand in
// the row more than once.
int FindOrAddRangeGroup(RangeGroups& groups, RangeKey key) {
    auto& [row, first, reached, places, searches] = groups;
    constexpr uint64_t goldenRatio = 0x9e3779b97f4a7c15; // spreads every bit over the higher ones
    RangeGroups::Search& search =
        searches[(key + static_cast<uint64_t>(reached)) * goldenRatio >> 54];
    if (search.key == key && search.from == reached) {
        return reached = search.found;
    }
    const int last = first + static_cast<int>(row.size()) - 1;
    if (!row.empty() && key < row[reached - first]) {
        const auto after = places.upper_bound({key, reached});
        if (after != places.begin() && std::prev(after)->first == key) {
            search = {key, reached, std::prev(after)->second};
            return reached = search.found;
        }
        reached = first;
    } else if (!row.empty()) {
        const auto found = places.lower_bound({key, reached});
        if (found != places.end() && found->first == key) {
            search = {key, reached, found->second};
            return reached = search.found;
        }
        reached = last;
    }
    const bool isAtEnd = row.empty() || reached == last;
    const int place = isAtEnd ? last + 1 : --first;
    row.insert(isAtEnd ? row.end() : row.begin(), key);
    places.insert({key, place});
    return place;
}

// The range of each face. Every group has one for each layer, though most of them stay empty.
struct FaceRanges {
    PackedArray<int> ofFaces;
    std::deque<RangeKey> groups;

    int Count() const { return static_cast<int>(groups.size()) * layerLimit; }
};

FaceRanges FindRanges(std::span<const RangeKey> keys, std::span<const int8_t> layers) {
    FaceRanges ranges = {PackedArray<int>(keys.size()), {}};
    RangeGroups groups;
    int place = 0;
    for (size_t i = 0; i < keys.size(); i++) {
        if (i == 0 || keys[i] != keys[i - 1]) {
            place = FindOrAddRangeGroup(groups, keys[i]);
        }
        ranges.ofFaces[i] = place * layerLimit + (layers.empty() ? 0 : layers[i]);
    }
    for (int& range : ranges.ofFaces) {
        range -= groups.first * layerLimit;
    }
    ranges.groups = std::move(groups.row);
    return ranges;
}

// A counting sort, which puts the triangles of each range together in the order of the faces.
// Returns where the ranges begin, and the end of the last one.
std::vector<int> FillSortedTriangles(VertexBuffer& buffer, std::span<const FaceVertices> corners,
                                     const FaceRanges& ranges) {
    constexpr int mostParts = 16; // each counts all ranges
    const int faceCount = static_cast<int>(corners.size());
    const int partSize = std::max(parallelGrain, faceCount / mostParts + 1);
    std::vector<std::vector<int>> next(faceCount / partSize + 1, std::vector<int>(ranges.Count()));
    ParallelFor(faceCount, partSize, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            next[begin / partSize][ranges.ofFaces[i]]++;
        }
    });
    std::vector<int> starts;
    int start = 0;
    for (int range = 0; range < ranges.Count(); range++) {
        starts.push_back(start);
        for (std::vector<int>& ofPart : next) {
            start += std::exchange(ofPart[range], start);
        }
    }
    starts.push_back(start);
    ParallelFor(faceCount, partSize, [&](int begin, int end) {
        std::vector<int>& places = next[begin / partSize];
        for (int i = begin; i < end; i++) {
            const size_t place = places[ranges.ofFaces[i]]++;
            std::ranges::copy(corners[i], buffer.mappedIndices + 3 * place);
        }
    });
    return starts;
}

void FillRanges(VertexBuffer& buffer, std::span<const FaceVertices> corners,
                const FaceRanges& ranges) {
    VertexBufferCreateIndexResource(buffer);
    const std::vector<int> starts = FillSortedTriangles(buffer, corners, ranges);
    buffer.drawRanges.clear();
    buffer.hasTransparentRanges = false;
    for (int i = 0; i < ranges.Count(); i++) {
        if (starts[i] == starts[i + 1]) {
            continue;
        }
        DrawRange range = MakeRange(ranges.groups[i / layerLimit], i % layerLimit);
        range.indexStart = 3 * starts[i];
        range.indexEnd = 3 * starts[i + 1];
        uint32_t lowest = std::numeric_limits<uint32_t>::max(), highest = 0;
        for (int index = range.indexStart; index < range.indexEnd; index++) {
            lowest = std::min(lowest, buffer.mappedIndices[index]);
            highest = std::max(highest, buffer.mappedIndices[index]);
        }
        range.vertexStart = std::max(static_cast<int>(lowest) - 1, 0);
        range.vertexEnd = static_cast<int>(highest) + 1;
        buffer.drawRanges.push_back(range);
        buffer.hasTransparentRanges |= range.blendGroup != 0;
    }
    VertexBufferUnlockIndices(buffer);
    buffer.drawFilterOn = true;
}

// ---- Buffers with ranges

std::shared_ptr<VertexBuffer> MakeBuffer(RenderDevice& device) {
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    return buffer;
}

// All faces look the same, and need nothing of their own.
bool IsUniform(const Object3D& object, int flags) {
    if (flags & (bufferSecondMap | bufferLightmap | bufferVectors | bufferEnvironmentMap |
                 bufferWindingSign)) {
        return false;
    }
    const ObjectFace& first = object.faces[0];
    const bool compareSecond = flags & bufferSecondTexture;
    return std::ranges::all_of(object.faces, [&](const ObjectFace& face) {
        return face.nt == first.nt && face.ref == first.ref &&
               (!compareSecond || face.nt2 == first.nt2);
    });
}

// Here a negative texture is kept: it hides the object.
bool FillUniformBuffer(VertexBuffer& buffer, const Object3D& object, int flags) {
    if (!FillVertexBuffer(buffer, object, flags)) {
        return false;
    }
    const ObjectFace& face = object.faces[0];
    DrawRange range;
    range.indexEnd = buffer.indexCount;
    range.vertexEnd = buffer.vertexCount;
    range.texture = face.nt;
    range.texture2 = flags & bufferSecondTexture ? face.nt2 : 0;
    range.blendGroup = face.ref;
    buffer.drawRanges = {range};
    buffer.hasTransparentRanges = range.blendGroup != 0;
    buffer.drawFilterOn = true;
    return true;
}

// Objects that are loaded with tiles of their own have no keys, and white vertices if they share
// them.
bool FillRangedBuffer(VertexBuffer& buffer, const Object3D& object, int flags,
                      std::span<const LightmapTile> tiles, bool isLoaded) {
    const bool hasKeys = (flags & bufferObjectKeys) && !isLoaded;
    const bool isShared = (flags & bufferSharedVertices) || hasKeys;
    const AtlasTiles atlas = {tiles, buffer.device->lightmapAtlas.blockSize};

    // Faces take much memory, so all that counts here is read at once.
    PackedArray<FaceVertices> corners(object.faces.size());
    PackedArray<RangeKey> keys(object.faces.size());
    PackedArray<int8_t> layers(isShared ? 0 : object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            corners[i] = CornersOf(face, object.vertices.size());
            keys[i] = KeyOfFace(face, flags, atlas);
            if (!isShared) {
                layers[i] = static_cast<int8_t>(std::clamp(face.tag, 0, layerLimit - 1));
            }
        }
    });
    const BufferMesh mesh = isShared ? ShareVertices(object, std::move(corners))
                                     : SplitIntoLayers(object, std::move(corners), layers);
    buffer.flags = flags & ~bufferSharedVertices;
    if (!VertexBufferAllocateKeys(buffer, static_cast<int>(mesh.vertices.size()),
                                  3 * FaceCount(object), hasKeys ? KeyCount(object) : 0)) {
        return false;
    }

    VertexFields fields = FieldsOfFlags(flags);
    fields.opaque = (flags & bufferVectors) && !(flags & bufferWindingSign);
    fields.color = fields.color && !(isShared && (isLoaded || fields.opaque));
    FillVertices(buffer, object, mesh.vertices, fields);
    if (flags & (bufferLightmap | bufferVectors | bufferWindingSign)) {
        FillLitMaps(buffer, object, mesh, atlas);
    }
    FillKeys(buffer, object);
    FillRanges(buffer, mesh.corners, FindRanges(keys, layers));
    return true;
}

} // namespace

void VertexBufferSetBones(VertexBuffer& buffer, int vertex, const ObjectVertex& source) {
    for (int slot = 0; slot < 4; slot++) {
        VertexBufferSetBoneWeight(buffer, vertex, slot, source.weights[slot]);
        VertexBufferSetBoneIndex(buffer, vertex, slot, source.bones[slot]);
    }
}

PackedArray<FaceVertices> DrawnCorners(const Object3D& object) {
    PackedArray<FaceVertices> corners(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            corners[i] = CornersOf(object.faces[i], object.vertices.size());
        }
    });
    return corners;
}

std::shared_ptr<VertexBuffer> CreateVertexBufferFromObject(RenderDevice& device,
                                                           const Object3D& object, int flags) {
    if (object.faces.empty() || object.vertices.empty()) {
        return nullptr;
    }
    std::shared_ptr<VertexBuffer> buffer = MakeBuffer(device);
    return FillVertexBufferFromObject(*buffer, object, flags) ? buffer : nullptr;
}

bool FillVertexBufferFromObject(VertexBuffer& buffer, const Object3D& object, int flags) {
    if (object.faces.empty() || object.vertices.empty()) {
        return true;
    }
    return (flags & bufferSharedVertices) && IsUniform(object, flags)
               ? FillUniformBuffer(buffer, object, flags & ~bufferSharedVertices)
               : FillRangedBuffer(buffer, object, flags, buffer.device->lightmapAtlas.tiles, false);
}

bool FillVertexBuffer(VertexBuffer& buffer, const Object3D& object, int flags) {
    int keyCount = (flags & bufferMorph) && (flags & bufferNormal) ? 1 : 0;
    if (flags & bufferObjectKeys) {
        keyCount = KeyCount(object);
    }
    const int faceCount = object.vertices.empty() ? 0 : FaceCount(object);
    buffer.flags = flags;
    if (!VertexBufferAllocateKeys(buffer, VertexCount(object), 3 * faceCount, keyCount)) {
        return false;
    }
    std::vector<int> faces(faceCount);
    std::iota(faces.begin(), faces.end(), 0);
    FillPlainly(buffer, object, ShareVertices(object, DrawnCorners(object)), faces,
                PlainFieldsOfFlags(flags));
    return true;
}

bool FillVertexBufferFaceGroup(VertexBuffer& buffer, const Object3D& object, int tag, int flags) {
    const std::vector<int> faces =
        SelectNumbers(FaceCount(object), [&](int face) { return object.faces[face].tag == tag; });
    if (faces.empty() || object.vertices.empty()) {
        return true;
    }
    std::vector<int8_t> layers(object.faces.size(), noLayer);
    for (const int face : faces) {
        layers[face] = 0;
    }
    const BufferMesh mesh = SplitIntoLayers(object, DrawnCorners(object), layers);
    buffer.flags = flags;
    if (!VertexBufferAllocate(buffer, static_cast<int>(mesh.vertices.size()),
                              3 * static_cast<int>(faces.size()))) {
        return false;
    }
    VertexFields fields = PlainFieldsOfFlags(flags);
    fields.calculatedNormal = fields.bakedColor = false;
    FillPlainly(buffer, object, mesh, faces, fields);
    return true;
}

bool FillVertexBufferUnitCube(VertexBuffer& buffer) {
    Object3D box;
    CreateBoxMeshShared(box, 1, 1, 1);
    return FillVertexBuffer(buffer, box,
                            bufferPosition | bufferColor | bufferMap | bufferVertexMaps);
}

std::shared_ptr<VertexBuffer> CreatePointSpriteBuffer(RenderDevice& device,
                                                      const Object3D& object) {
    constexpr Vec2 maps[] = {{0.5f, -0.15f}, {1.15f, 1}, {-0.15f, 1}};
    const int count = VertexCount(object);
    const std::shared_ptr<VertexBuffer> buffer = MakeBuffer(device);
    buffer->flags = bufferPosition | bufferColor | bufferMap | bufferVertexMaps | bufferStatic;
    if (count == 0 || !VertexBufferAllocate(*buffer, 3 * count, 3 * count)) {
        return nullptr;
    }
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    for (int i = 0; i < count; i++) {
        const ObjectVertex& vertex = object.vertices[i];
        const Vec4 color = VertexColour(vertex);
        for (int corner = 0; corner < 3; corner++) {
            VertexBufferSetPosition(*buffer, 3 * i + corner, Position(vertex));
            VertexBufferSetColorRGB(*buffer, 3 * i + corner, color.x, color.y, color.z);
            VertexBufferSetUV(*buffer, 3 * i + corner, maps[corner].x, maps[corner].y);
        }
        VertexBufferSetTriangle(*buffer, i, 3 * i, 3 * i + 2, 3 * i + 1);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferUnlockIndices(*buffer);
    return buffer;
}
