#pragma once

// Vertex buffers: the geometry that the device draws, and the effect that it is drawn with.
//
//     const auto buffer = std::make_shared<VertexBuffer>();
//     VertexBufferSetDevice(*buffer, device);
//     buffer->flags = bufferPosition | bufferColor | bufferMap;
//     if (!VertexBufferAllocate(*buffer, 3, 3)) {
//         return false;
//     }
//     VertexBufferLock(*buffer); // between these two the setters write
//     VertexBufferSetPosition(*buffer, 0, {0, 0, 0});
//     VertexBufferUnlock(*buffer);
//     VertexBufferCreateIndexResource(*buffer);
//     VertexBufferSetTriangle(*buffer, 0, 0, 1, 2);
//     VertexBufferUnlockIndices(*buffer);
//
// Nothing here waits for the GPU or talks to it: the next draw uploads what changed. So buffers can
// be filled on any thread, as long as each is used by one at a time.

#include <emmintrin.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/render/effect_object.h"
#include "engine/render/saved_parameters.h"
#include "platform/basics/convert.h"
#include "platform/gpu/gpu.h"

struct RenderDevice;

// What vertices hold, and how buffers are filled and drawn. Callers add these up; scripts and
// stored data hold the numbers.
enum VertexBufferFlags : int {
    bufferPosition = 0x1, // every vertex has one
    bufferColor = 0x2,
    bufferMap = 0x4, // texture coordinates
    bufferNormal = 0x8,
    bufferSecondMap = 0x40,       // a second set of texture coordinates
    bufferVertexMaps = 0x80,      // texture coordinates are the vertices', not the faces'
    bufferCalculated = 0x100,     // filled with calculated positions and normals
    bufferLightmap = 0x200,       // the second set lies in a page of the lightmap atlas
    bufferVectors = 0x400,        // and a third set, for the light's directions
    bufferEnvironmentMap = 0x800, // drawn with an environment map
    bufferShadowVolume = 0x1000,  // drawn as the shadow volume of a light
    bufferSourceMaps = 0x2000,    // remembers which vertices and faces it was filled from
    bufferBones = 0x8000,         // four bones a vertex
    bufferSecondTexture = 0x10000,
    bufferWindingSign = 0x40000, // with the vectors' flag: a fourth set, for normal maps
    bufferMorph = 0x80000,       // has keys: versions of all vertices, two of which are blended
    bufferEdgesOnly = 0x100000,
    bufferStatic = 0x200000,         // seldom changes
    bufferSharedVertices = 0x800000, // one vertex for each of the object's
    bufferObjectKeys = 0x1000000,    // one key for each of the object's
    bufferFourMaps = 0x2000000,
    bufferEveryFrame = 0x4000000, // filled anew for nearly every draw
    bufferOtherColors = 0x8000000
};

// Where things stand in a vertex. All are 32-bit floats, apart from the colour: bytes R, G, B, A.
struct VertexFormat {
    int code = -1;  // 0 to 10, and 32 more with bones
    int stride = 0; // bytes from one vertex to the next; 0: there is no such format
    // Bytes from the start of the vertex; -1: it has none. The position stands at 0.
    int bones = -1; // four floats, each twice the number of a bone plus its weight
    int normal = -1;
    int color = -1;
    std::array<int, 4> maps = {-1, -1, -1, -1};
};

VertexFormat VertexFormatOfFlags(int flags);
VertexFormat VertexFormatOfCode(int code);
// A colour as vertices hold it, with red in the lowest byte. Numbers above 1 start again at 0, as
// in stored objects.
inline uint32_t PackVertexColor(float r, float g, float b, float a) {
    // All at once: else it takes a quarter of the time that a quad needs.
    const __m128 scaled = _mm_mul_ps(_mm_setr_ps(r, g, b, a), _mm_set1_ps(255));
    const __m128i bytes = _mm_and_si128(_mm_cvttps_epi32(scaled), _mm_set1_epi32(255));
    const __m128i shorts = _mm_packs_epi32(bytes, bytes);
    return static_cast<uint32_t>(_mm_cvtsi128_si32(_mm_packus_epi16(shorts, shorts)));
}

// Triangles that are drawn with the same textures.
struct DrawRange {
    int indexStart = 0;
    int indexEnd = 0; // one past the last index
    int vertexStart = 0;
    int vertexEnd = 0;
    int texture = 0; // the device's textureBase is added
    int texture2 = 0;
    int lightmap = 0;   // page of the lightmap atlas
    int vectors = 0;    // the same, of the light's directions
    int blendGroup = 0; // 0 opaque, 1 alpha-blended, 2 added
    int hookValue = 0;  // for draw hooks and texture callbacks
    int rangeId = -1;   // drawn while it is the device's currentRangeId

    bool operator==(const DrawRange&) const = default;
};

// An array as it was last given to the GPU.
struct UploadedArray {
    std::unique_ptr<GpuBuffer> buffer;
    GpuSlice slice;
    uint64_t part = 0;   // of a frame, in which the slice is valid, when there is no buffer
    bool changed = true; // since the last upload
};

struct VertexKeyData {
    std::vector<std::byte> vertices;
    UploadedArray uploaded;
};

constexpr int textureNameSlots = 18; // slot 0 is not used

// Release and destruction are safe at any time: the device forgets the buffer, and the GPU keeps
// what it still reads.
struct VertexBuffer {
    VertexBuffer() = default;
    VertexBuffer(const VertexBuffer&) = delete;
    VertexBuffer& operator=(const VertexBuffer&) = delete;
    ~VertexBuffer();

    std::string name;               // for logs
    RenderDevice* device = nullptr; // set by VertexBufferSetDevice; null again when it is gone
    size_t deviceSlot = 0;          // among the device's buffers

    // Geometry. The draw counts can be lowered to draw the first part only.
    int flags = 0; // VertexBufferFlags
    VertexFormat format;
    int vertexCount = 0;
    int indexCount = 0; // three for a triangle
    int drawVertexCount = 0;
    int drawIndexCount = 0;
    std::vector<std::byte> retainedVertices;
    std::vector<uint32_t> retainedIndices;
    std::vector<VertexKeyData> keys;
    std::vector<int> sourceVertex; // vertex of the object, for each vertex
    std::vector<int> sourceFace;   // face of the object; its complement: the face's other side

    // What the setters write to. Null and 0 when nothing is locked.
    std::byte* mappedVertices = nullptr;
    uint32_t* mappedIndices = nullptr;

    // How it is drawn.
    std::vector<DrawRange> drawRanges;
    bool drawFilterOn = false;        // range by range; else all triangles at once
    bool hasTransparentRanges = true; // some have another blend group than 0
    Vec3 centre;                      // of environment maps
    Vec3 lightDirection;              // written by draws with environment maps
    int lightIndex = -1;              // the light that throws the shadow volume
    float extrusion = 0;              // how far
    std::array<int, 3> vecVarIndex{}; // lights of bump mapping
    float interpolant = 0;            // between the two morph keys
    int firstMorphKey = -1;           // keys[i]; -1: the vertices themselves
    int secondMorphKey = 0;
    int edgeTriangleCount = 0; // triangles of a shadow volume's sides, which come first

    std::shared_ptr<VertexBuffer> linkedBuffer;    // kept as long as this one
    std::shared_ptr<VertexBuffer> alternateBuffer; // drawn instead while the redirect is on

    // The effect, which other buffers may share.
    std::shared_ptr<EffectObject> effect;
    int effectId = -666; // of a built-in effect of the scene
    // Parameters that draws give a texture of their range or a texture stage; see
    // SetEffectTextureName.
    std::array<std::string, textureNameSlots> textureNames;
    std::array<EffectParameterHandle*, textureNameSlots> textureParams{};
    std::vector<SavedEffectParameter> savedParameters;

    // What the GPU has.
    UploadedArray uploadedVertices;
    UploadedArray uploadedIndices;
};

// Before a buffer is drawn or gets an effect; on the device's thread, like the end of the buffer.
void VertexBufferSetDevice(VertexBuffer& buffer, RenderDevice& device);

// Makes room by the buffer's flags: colours are white, all else is 0. What the buffer held before
// goes, apart from its effect. False: no memory, a negative count or flags without a format, and
// the buffer is empty.
[[nodiscard]] bool VertexBufferAllocate(VertexBuffer& buffer, int vertexCount, int indexCount);
[[nodiscard]] bool VertexBufferAllocateKeys(VertexBuffer& buffer, int vertexCount, int indexCount,
                                            int keyCount);

// Gives a buffer without keys room for more than it has; what it holds stays. False: no memory, and
// the buffer is as it was.
[[nodiscard]] bool VertexBufferGrow(VertexBuffer& buffer, int vertexCount, int indexCount);

// Lets the setters write vertices, a key's vertices (which begin as a copy of the buffer's own) or
// indices. They keep what is not written. Without such a key nothing is opened.
void VertexBufferLock(VertexBuffer& buffer);
void VertexBufferUnlock(VertexBuffer& buffer);
void VertexBufferLockKey(VertexBuffer& buffer, int key);
void VertexBufferUnlockKey(VertexBuffer& buffer);
void VertexBufferCreateIndexResource(VertexBuffer& buffer);
void VertexBufferUnlockIndices(VertexBuffer& buffer);

// Lets go of what the GPU has; the next draw uploads it again.
void DropUploads(VertexBuffer& buffer);

// Gives back everything but the device, the flags and the name. The buffer can be allocated again.
void VertexBufferRelease(VertexBuffer& buffer);

// ---- Setters. They do nothing when nothing is locked, when there is no such vertex, or when the
// format has no such field. Colours run from 0 to 1.

// A field of a vertex, or null. For loops that fill many vertices it is cheaper to step by the
// stride from vertex 0 on.
inline std::byte* VertexField(VertexBuffer& buffer, int vertex, int offset) {
    const bool exists = static_cast<unsigned>(vertex) < static_cast<unsigned>(buffer.vertexCount);
    return buffer.mappedVertices != nullptr && exists && offset >= 0
               ? buffer.mappedVertices + static_cast<size_t>(vertex) * buffer.format.stride + offset
               : nullptr;
}

void VertexBufferSetPosition(VertexBuffer& buffer, int vertex, const Vec3& position);
void VertexBufferSetPositionXYZ(VertexBuffer& buffer, int vertex, float x, float y, float z);
void VertexBufferSetNormal(VertexBuffer& buffer, int vertex, const Vec3& normal);
void VertexBufferSetColorRGB(VertexBuffer& buffer, int vertex, float r, float g, float b);
void VertexBufferSetColor(VertexBuffer& buffer, int vertex, float r, float g, float b, float a);
void VertexBufferSetUV(VertexBuffer& buffer, int vertex, float u, float v);
void VertexBufferSetUV2(VertexBuffer& buffer, int vertex, float u, float v);
void VertexBufferSetUV3(VertexBuffer& buffer, int vertex, float u, float v);
void VertexBufferSetUV4(VertexBuffer& buffer, int vertex, float u, float v);
// Slots 0 to 3, in either order. Weights are below 2, bones below 256.
void VertexBufferSetBoneWeight(VertexBuffer& buffer, int vertex, int slot, float weight);
void VertexBufferSetBoneIndex(VertexBuffer& buffer, int vertex, int slot, int bone);
void VertexBufferSetTriangle(VertexBuffer& buffer, int triangle, int a, int b, int c);
