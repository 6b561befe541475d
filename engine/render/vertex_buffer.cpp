#include "engine/render/vertex_buffer.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <limits>
#include <new>

#include "engine/render/render_device.h"
#include "platform/basics/free_memory.h"

namespace {

constexpr int codeCount = 11;    // without bones
constexpr int skinnedCodes = 32; // added to a code when vertices have bones

// What vertices hold beside their position.
struct FormatFields {
    bool normal;
    bool color;
    int maps;
};

constexpr FormatFields formatFields[codeCount] = {
    {false, true, 1}, {false, true, 1}, {false, true, 0}, {false, true, 1},  {false, true, 2},
    {true, false, 1}, {false, true, 2}, {false, true, 3}, {false, false, 0}, // no flags lead here
    {true, true, 4},  {false, true, 4}};

int FormatCode(int flags) {
    int code = (flags & bufferColor ? 2 : 0) + (flags & bufferMap ? 1 : 0);
    if (flags & bufferSecondMap) {
        code = 4;
    }
    if (flags & bufferNormal) {
        code = 5;
    }
    if (flags & bufferLightmap) {
        code = 6;
    }
    if (flags & bufferVectors) {
        code = (flags & bufferWindingSign) && (flags & bufferNormal) ? 9 : 7;
    }
    if (flags & bufferFourMaps) {
        code = 10;
    }
    return code + (flags & bufferBones ? skinnedCodes : 0);
}

template <typename T, size_t count>
void WriteField(std::byte* field, const T (&values)[count]) {
    if (field != nullptr) {
        std::memcpy(field, values, sizeof(values));
    }
}

void SetMap(VertexBuffer& buffer, int vertex, int set, float u, float v) {
    WriteField(VertexField(buffer, vertex, buffer.format.maps[set]), {u, v});
}

// A bone's number and weight share a float: twice the number, plus the weight.
struct Bone {
    float twiceIndex;
    float weight;
};

std::byte* BoneField(VertexBuffer& buffer, int vertex, int slot) {
    return slot >= 0 && slot < 4 && buffer.format.bones >= 0
               ? VertexField(buffer, vertex, buffer.format.bones + 4 * slot)
               : nullptr;
}

Bone ReadBone(const std::byte* field) {
    float value = 0;
    std::memcpy(&value, field, sizeof(value));
    const float twiceIndex = 2 * std::trunc(value / 2);
    return {twiceIndex, value - twiceIndex};
}

void MakeWhite(std::vector<std::byte>& vertices, const VertexFormat& format) {
    if (format.color >= 0) {
        for (size_t i = format.color; i < vertices.size(); i += format.stride) {
            std::fill_n(vertices.begin() + static_cast<ptrdiff_t>(i), 4, std::byte{255});
        }
    }
}

// What the GPU can address.
bool IsPossibleSize(const VertexFormat& format, int vertexCount, int indexCount) {
    constexpr int64_t largest = std::numeric_limits<uint32_t>::max();
    return format.stride > 0 && vertexCount >= 0 && indexCount >= 0 &&
           int64_t{vertexCount} * format.stride <= largest && int64_t{indexCount} * 4 <= largest;
}

void DropGeometry(VertexBuffer& buffer) {
    buffer.vertexCount = buffer.drawVertexCount = 0;
    buffer.indexCount = buffer.drawIndexCount = 0;
    buffer.retainedVertices.clear();
    buffer.retainedIndices.clear();
    buffer.keys.clear();
    buffer.mappedVertices = nullptr;
    buffer.mappedIndices = nullptr;
    DropUploads(buffer);
}

void ForgetDevice(VertexBuffer& buffer) {
    if (buffer.device == nullptr) {
        return;
    }
    RenderDevice& device = *buffer.device;
    for (VertexBuffer** current :
         {&device.selection.currentVertexBuffer, &device.selection.currentEffectBuffer}) {
        if (*current == &buffer) {
            *current = nullptr;
        }
    }
    device.buffers[buffer.deviceSlot] = device.buffers.back();
    device.buffers[buffer.deviceSlot]->deviceSlot = buffer.deviceSlot;
    device.buffers.pop_back();
    buffer.device = nullptr;
}

} // namespace

VertexFormat VertexFormatOfFlags(int flags) {
    return VertexFormatOfCode(FormatCode(flags));
}

VertexFormat VertexFormatOfCode(int code) {
    const bool hasBones = code >= skinnedCodes;
    const int plainCode = hasBones ? code - skinnedCodes : code;
    if (plainCode < 0 || plainCode >= codeCount || plainCode == 8 || code == skinnedCodes + 10) {
        return {};
    }
    const FormatFields& fields = formatFields[plainCode];
    VertexFormat format{.code = code, .stride = 12};
    const auto place = [&format](int bytes) {
        const int offset = format.stride;
        format.stride += bytes;
        return offset;
    };
    if (hasBones) {
        format.bones = place(16);
    }
    if (fields.normal) {
        format.normal = place(12);
    }
    if (fields.color) {
        format.color = place(4);
    }
    for (int i = 0; i < fields.maps; i++) {
        format.maps[i] = place(8);
    }
    format.stride += hasBones ? 4 : 0; // nothing stands there
    return format;
}

VertexBuffer::~VertexBuffer() {
    ForgetDevice(*this);
}

void VertexBufferSetDevice(VertexBuffer& buffer, RenderDevice& device) {
    if (buffer.device != &device) {
        assert(buffer.device == nullptr);
        buffer.device = &device;
        buffer.deviceSlot = device.buffers.size();
        device.buffers.push_back(&buffer);
    }
}

bool VertexBufferAllocate(VertexBuffer& buffer, int vertexCount, int indexCount) {
    return VertexBufferAllocateKeys(buffer, vertexCount, indexCount, 0);
}

bool VertexBufferAllocateKeys(VertexBuffer& buffer, int vertexCount, int indexCount, int keyCount) {
    DropGeometry(buffer);
    buffer.drawFilterOn = false;
    buffer.firstMorphKey = 0;
    buffer.secondMorphKey = 0;
    buffer.interpolant = 0;
    buffer.format = VertexFormatOfFlags(buffer.flags);
    if (!IsPossibleSize(buffer.format, vertexCount, indexCount) || keyCount < 0) {
        return false;
    }
    try {
        buffer.retainedVertices.resize(static_cast<size_t>(vertexCount) * buffer.format.stride);
        buffer.retainedIndices.resize(indexCount);
        MakeWhite(buffer.retainedVertices, buffer.format);
        buffer.keys.resize(buffer.flags & bufferMorph ? keyCount : 0);
        for (VertexKeyData& key : buffer.keys) {
            key.vertices = buffer.retainedVertices;
        }
    } catch (const std::bad_alloc&) {
        DropGeometry(buffer);
        return false;
    }
    buffer.vertexCount = buffer.drawVertexCount = vertexCount;
    buffer.indexCount = buffer.drawIndexCount = indexCount;
    return true;
}

bool VertexBufferGrow(VertexBuffer& buffer, int vertexCount, int indexCount) {
    vertexCount = std::max(vertexCount, buffer.vertexCount);
    indexCount = std::max(indexCount, buffer.indexCount);
    if (!IsPossibleSize(buffer.format, vertexCount, indexCount)) {
        return false;
    }
    try {
        buffer.retainedVertices.resize(static_cast<size_t>(vertexCount) * buffer.format.stride);
        buffer.retainedIndices.resize(indexCount);
    } catch (const std::bad_alloc&) {
        buffer.retainedVertices.resize(static_cast<size_t>(buffer.vertexCount) *
                                       buffer.format.stride);
        return false;
    }
    buffer.vertexCount = vertexCount;
    buffer.indexCount = indexCount;
    buffer.uploadedVertices.changed = buffer.uploadedIndices.changed = true;
    return true;
}

void VertexBufferLock(VertexBuffer& buffer) {
    buffer.mappedVertices = buffer.retainedVertices.data();
    buffer.uploadedVertices.changed = true;
}

void VertexBufferUnlock(VertexBuffer& buffer) {
    buffer.mappedVertices = nullptr;
}

void VertexBufferLockKey(VertexBuffer& buffer, int key) {
    if (key >= 0 && static_cast<size_t>(key) < buffer.keys.size()) {
        buffer.keys[key].vertices = buffer.retainedVertices;
        buffer.keys[key].uploaded.changed = true;
        buffer.mappedVertices = buffer.keys[key].vertices.data();
    }
}

void VertexBufferUnlockKey(VertexBuffer& buffer) {
    buffer.mappedVertices = nullptr;
}

void VertexBufferCreateIndexResource(VertexBuffer& buffer) {
    buffer.mappedIndices = buffer.retainedIndices.data();
    buffer.uploadedIndices.changed = true;
}

void VertexBufferUnlockIndices(VertexBuffer& buffer) {
    buffer.mappedIndices = nullptr;
}

void DropUploads(VertexBuffer& buffer) {
    buffer.uploadedVertices = {};
    buffer.uploadedIndices = {};
    for (VertexKeyData& key : buffer.keys) {
        key.uploaded = {};
    }
}

void VertexBufferRelease(VertexBuffer& buffer) {
    DropGeometry(buffer);
    FreeMemory(buffer.retainedVertices);
    FreeMemory(buffer.retainedIndices);
    buffer.drawRanges = {};
    buffer.drawFilterOn = false;
    FreeMemory(buffer.sourceVertex);
    FreeMemory(buffer.sourceFace);
    buffer.effect = nullptr;
    buffer.textureNames.fill({});
    buffer.textureParams.fill(nullptr);
    buffer.savedParameters = {};
    buffer.linkedBuffer = nullptr;
    buffer.alternateBuffer = nullptr;
}

void VertexBufferSetPosition(VertexBuffer& buffer, int vertex, const Vec3& position) {
    VertexBufferSetPositionXYZ(buffer, vertex, position.x, position.y, position.z);
}

void VertexBufferSetPositionXYZ(VertexBuffer& buffer, int vertex, float x, float y, float z) {
    WriteField(VertexField(buffer, vertex, 0), {x, y, z});
}

void VertexBufferSetNormal(VertexBuffer& buffer, int vertex, const Vec3& normal) {
    WriteField(VertexField(buffer, vertex, buffer.format.normal), {normal.x, normal.y, normal.z});
}

void VertexBufferSetColorRGB(VertexBuffer& buffer, int vertex, float r, float g, float b) {
    VertexBufferSetColor(buffer, vertex, r, g, b, 1);
}

void VertexBufferSetColor(VertexBuffer& buffer, int vertex, float r, float g, float b, float a) {
    WriteField(VertexField(buffer, vertex, buffer.format.color), {PackVertexColor(r, g, b, a)});
}

void VertexBufferSetUV(VertexBuffer& buffer, int vertex, float u, float v) {
    SetMap(buffer, vertex, 0, u, v);
}

void VertexBufferSetUV2(VertexBuffer& buffer, int vertex, float u, float v) {
    SetMap(buffer, vertex, 1, u, v);
}

void VertexBufferSetUV3(VertexBuffer& buffer, int vertex, float u, float v) {
    SetMap(buffer, vertex, 2, u, v);
}

void VertexBufferSetUV4(VertexBuffer& buffer, int vertex, float u, float v) {
    SetMap(buffer, vertex, 3, u, v);
}

void VertexBufferSetBoneWeight(VertexBuffer& buffer, int vertex, int slot, float weight) {
    if (std::byte* field = BoneField(buffer, vertex, slot)) {
        WriteField(field, {ReadBone(field).twiceIndex + weight});
    }
}

void VertexBufferSetBoneIndex(VertexBuffer& buffer, int vertex, int slot, int bone) {
    if (std::byte* field = BoneField(buffer, vertex, slot)) {
        WriteField(field, {ReadBone(field).weight + 2 * static_cast<float>(bone & 0xFF)});
    }
}

void VertexBufferSetTriangle(VertexBuffer& buffer, int triangle, int a, int b, int c) {
    const bool exists = triangle >= 0 && triangle < buffer.indexCount / 3;
    if (buffer.mappedIndices != nullptr && exists) {
        const uint32_t corners[] = {static_cast<uint32_t>(a), static_cast<uint32_t>(b),
                                    static_cast<uint32_t>(c)};
        std::copy_n(corners, 3, buffer.mappedIndices + 3 * static_cast<size_t>(triangle));
    }
}
