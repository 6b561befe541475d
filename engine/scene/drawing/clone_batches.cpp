#include "engine/scene/drawing/clone_batches.h"

#include <bit>
#include <cstring>
#include <unordered_map>

#include "engine/render/drawing.h"
#include "engine/render/shadow_volumes.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/shadow_maps.h"
#include "engine/scene/drawing/volume_draws.h"
#include "engine/scene/scene_buffers.h"
#include "platform/basics/hash.h"

namespace {

constexpr int clonesOfBlock = 512; // with successive numbers: when one moves, these are filled anew
constexpr int mostVertices = 512;  // of a clone: larger ones cost more to move than to draw
constexpr int64_t mostVerticesInAll = 1 << 22; // of a scene's common buffers: about 150 MiB
constexpr int fewestClones = 4;
constexpr size_t mostGroups = 8; // in a block; others are drawn one by one

// The common buffer of clones that look the same, and what it was filled from.
struct CloneMesh {
    std::vector<Mat4> matrices;
    uint64_t sourceHash = 0;
    std::shared_ptr<VertexBuffer> buffer;
    uint64_t usedFrame = 0;
};

// A run share of each scene.
struct CloneMeshes {
    std::unordered_map<uint64_t, CloneMesh> meshes; // by the hash of what they are for
    std::unordered_map<const VertexBuffer*, uint64_t> sourceHashes; // in this loop
    uint64_t sweptFrame = 0;
    int64_t vertexCount = 0; // of all, since then
};

uint64_t HashOf(const VertexBuffer& buffer) {
    const auto hash = [](const auto& values) {
        return HashBytes(
            {reinterpret_cast<const uint8_t*>(values.data()), values.size() * sizeof(values[0])});
    };
    return HashNumbers(hash(buffer.retainedVertices), hash(buffer.retainedIndices),
                       hash(buffer.drawRanges), reinterpret_cast<uintptr_t>(buffer.effect.get()));
}

// Passes have buffers of their own, since they draw different clones.
CloneMesh& FindMesh(SceneRecord& scene, const ScenePass& pass, int block, const CloneLook& look) {
    const uint64_t key = HashNumbers(block, look.source, look.lowerDetail, look.lights[0],
                                     look.lights[1], look.lights[2], static_cast<int>(pass.purpose),
                                     pass.light != nullptr ? pass.light->number : -1);
    return scene.runShares.Get<CloneMeshes>().meshes[key];
}

// Buffers that no frame has drawn lately.
void SweepMeshes(SceneRecord& scene, uint64_t frame) {
    constexpr uint64_t framesKept = 120;
    CloneMeshes& all = scene.runShares.Get<CloneMeshes>();
    if (all.sweptFrame != frame) {
        all.sweptFrame = frame;
        std::erase_if(all.meshes, [frame](const auto& entry) {
            return entry.second.usedFrame + framesKept < frame;
        });
        all.vertexCount = 0;
        for (const auto& [key, mesh] : all.meshes) {
            all.vertexCount += mesh.buffer != nullptr ? mesh.buffer->vertexCount : 0;
        }
    }
}

// ---- Filling

Vec3& VectorAt(std::byte* vertex, int offset) {
    return *reinterpret_cast<Vec3*>(vertex + offset);
}

Vec3 Turned(const Vec3& v, const Mat4& m) {
    return {v.x * m[0] + v.y * m[4] + v.z * m[8], v.x * m[1] + v.y * m[5] + v.z * m[9],
            v.x * m[2] + v.y * m[6] + v.z * m[10]};
}

// As the effect for volumes does it: what turns away from the sun is moved along its rays.
void StretchVolume(VertexBuffer& buffer, std::byte* first, const std::byte* last,
                   const Vec3& object, const SunVolume& volume) {
    const Vec3 light = object + volume.toSun;
    for (std::byte* vertex = first; vertex < last; vertex += buffer.format.stride) {
        const Vec2 map = *reinterpret_cast<const Vec2*>(vertex + buffer.format.maps[0]);
        Vec3& place = VectorAt(vertex, 0);
        const bool isOpen = map.y >= openSurface;
        const float limit = 0.001f - 0.002f * (isOpen ? map.y - openSurface : map.y);
        Vec3 ray = place - light;
        const bool isMoved = Vec3Dot(ray, VectorAt(vertex, buffer.format.normal)) < limit;
        if (isMoved || isOpen) {
            Vec3Normalize(ray);
            place +=
                ray * ((isMoved ? map.x * volume.length : 0) + (isOpen ? gapBehindOpenSurface : 0));
        }
    }
}

void PlaceVertices(VertexBuffer& target, const VertexBuffer& source, std::span<const Mat4> matrices,
                   const std::optional<SunVolume>& volume) {
    const size_t size = source.retainedVertices.size();
    const int stride = source.format.stride, normal = source.format.normal;
    for (size_t clone = 0; clone < matrices.size(); clone++) {
        std::byte* const first = target.mappedVertices + clone * size;
        std::memcpy(first, source.retainedVertices.data(), size);
        for (std::byte* vertex = first; vertex < first + size; vertex += stride) {
            VectorAt(vertex, 0) = Transformed(VectorAt(vertex, 0), matrices[clone]);
            if (normal >= 0) {
                VectorAt(vertex, normal) = Turned(VectorAt(vertex, normal), matrices[clone]);
            }
        }
        if (volume) {
            StretchVolume(target, first, first + size, TranslationOf(matrices[clone]), *volume);
        }
    }
}

// Range by range, so that each stays one draw. Volumes have none, but their sides come first.
void FillIndices(VertexBuffer& target, const VertexBuffer& source, int clones) {
    std::vector<DrawRange> ranges = source.drawRanges;
    if (!source.drawFilterOn) {
        const int sides = 3 * source.edgeTriangleCount;
        ranges = {{.indexStart = 0, .indexEnd = sides},
                  {.indexStart = sides, .indexEnd = source.indexCount}};
        target.edgeTriangleCount = source.edgeTriangleCount * clones;
    }
    VertexBufferCreateIndexResource(target);
    uint32_t* index = target.mappedIndices;
    for (DrawRange& range : ranges) {
        const int first = range.indexStart, last = range.indexEnd;
        range.indexStart = static_cast<int>(index - target.mappedIndices);
        for (int clone = 0; clone < clones; clone++) {
            const auto firstVertex = static_cast<uint32_t>(clone * source.vertexCount);
            for (int i = first; i < last; i++) {
                *index++ = source.retainedIndices[i] + firstVertex;
            }
        }
        range.indexEnd = static_cast<int>(index - target.mappedIndices);
        range.vertexStart = 0;
        range.vertexEnd = target.vertexCount;
    }
    VertexBufferUnlockIndices(target);
    if (source.drawFilterOn) {
        target.drawRanges = std::move(ranges);
        target.drawFilterOn = true;
    }
}

// False: they are better drawn one by one. Volumes have many vertices, so they wait for clones and
// sun to rest.
bool FillMesh(CloneMesh& mesh, const VertexBuffer& source, std::span<const Mat4> matrices,
              const std::optional<SunVolume>& volume, CloneMeshes& all) {
    const auto clones = static_cast<int>(matrices.size());
    const auto [known, isNew] = all.sourceHashes.try_emplace(&source);
    if (isNew) {
        known->second = HashOf(source);
    }
    uint64_t hash = known->second;
    if (volume) {
        const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
        hash = HashNumbers(hash, bits(volume->toSun.x), bits(volume->toSun.y),
                           bits(volume->toSun.z), bits(volume->length));
    }
    const bool isResting = mesh.sourceHash == hash && std::ranges::equal(mesh.matrices, matrices);
    if (isResting && mesh.buffer != nullptr) {
        return true;
    }
    if (volume && !isResting) {
        mesh = {.matrices = {matrices.begin(), matrices.end()},
                .sourceHash = hash,
                .usedFrame = mesh.usedFrame};
        return false;
    }
    const bool hasShape = mesh.buffer != nullptr && mesh.sourceHash == hash &&
                          mesh.matrices.size() == matrices.size();
    if (!hasShape) {
        all.vertexCount += source.vertexCount * clones;
        if (all.vertexCount > mostVerticesInAll) {
            mesh.buffer = nullptr;
            return false;
        }
        mesh.buffer = std::make_shared<VertexBuffer>();
        VertexBuffer& buffer = *mesh.buffer;
        VertexBufferSetDevice(buffer, *source.device);
        buffer.name = source.name;
        buffer.flags = source.flags;
        if (!VertexBufferAllocate(buffer, source.vertexCount * clones,
                                  source.indexCount * clones)) {
            mesh.buffer = nullptr;
            return false;
        }
        FillIndices(buffer, source, clones);
        buffer.hasTransparentRanges = source.hasTransparentRanges;
        buffer.effect = source.effect;
        buffer.effectId = source.effectId;
        buffer.textureNames = source.textureNames;
        buffer.textureParams = source.textureParams;
        mesh.sourceHash = hash;
    }
    VertexBufferLock(*mesh.buffer);
    PlaceVertices(*mesh.buffer, source, matrices, volume);
    VertexBufferUnlock(*mesh.buffer);
    mesh.matrices.assign(matrices.begin(), matrices.end());
    return true;
}

// The buffer that clones of the object are drawn from.
VertexBuffer* SourceBuffer(const ScenePass& pass, const SceneRecord& scene, const CloneLook& look) {
    const AddedObjectState& state = scene.addedStates[look.source];
    if (pass.purpose == DrawPurpose::ShadowVolume) {
        return state.shadowBuffer.get();
    }
    VertexBuffer* buffer = state.buffer.get();
    return look.lowerDetail && buffer != nullptr && buffer->alternateBuffer != nullptr
               ? buffer->alternateBuffer.get()
               : buffer;
}

bool IsSimpleVolume(const VertexBuffer* buffer) {
    return buffer != nullptr && buffer->effect == nullptr && !buffer->drawFilterOn &&
           (buffer->flags & (bufferMorph | bufferBones)) == 0 && buffer->vertexCount > 0 &&
           buffer->vertexCount <= 4 * mostVertices && buffer->format.normal >= 0 &&
           buffer->format.maps[0] >= 0 && 3 * buffer->edgeTriangleCount <= buffer->indexCount;
}

bool IsSimple(const VertexBuffer& buffer) {
    return buffer.drawFilterOn && buffer.keys.empty() &&
           (buffer.flags & (bufferMorph | bufferBones)) == 0 && buffer.vertexCount > 0 &&
           buffer.vertexCount <= mostVertices && buffer.mappedVertices == nullptr &&
           std::ranges::all_of(buffer.drawRanges, [&buffer](const DrawRange& range) {
               return range.blendGroup == 0 && range.rangeId < 0 && range.indexStart >= 0 &&
                      range.indexStart <= range.indexEnd && range.indexEnd <= buffer.indexCount;
           });
}

bool IsSimpleSource(const ScenePass& pass, const SceneRecord& scene, int object) {
    if (!IsAddedObject(scene, object)) {
        return false;
    }
    const AddedObjectState& state = scene.addedStates[object];
    const Object3D& mesh = MeshOf(scene, {true, object});
    const VertexBuffer* buffer = state.buffer.get();
    if (pass.purpose == DrawPurpose::ShadowVolume) {
        return state.shaderContexts == nullptr && IsSimpleVolume(state.shadowBuffer.get()) &&
               (buffer == nullptr || !IsBufferOfGlass(pass.device, *buffer));
    }
    return buffer != nullptr && state.shaderContexts == nullptr && !IsGlass(mesh) &&
           !mesh.envMapped && IsSimple(*buffer) &&
           (buffer->alternateBuffer == nullptr || IsSimple(*buffer->alternateBuffer));
}

} // namespace

CloneBatches::CloneBatches(ScenePass& pass, SceneRecord& scene)
    : pass(pass),
      scene(scene),
      isPossible(
          (pass.purpose != DrawPurpose::ShadowVolume || pass.light->kind == LightKind::Daylight) &&
          scene.materialShaderContexts.empty() &&
          pass.scene.effectSet.effects == pass.scene.effectSet.builtIn) {
    scene.runShares.Get<CloneMeshes>().sourceHashes.clear();
}

std::optional<CloneLook> CloneBatches::LookOf(const Clone& clone) {
    constexpr int usualDraws = 11; // forceDraw values from here on, and others, are special
    const bool isPlain = clone.kind == CloneKind::AddedObject && clone.preShader == nullptr &&
                         clone.preShaderShadows == nullptr && clone.shader == noScriptShader &&
                         clone.forceDraw < usualDraws;
    if (!isPlain) {
        return std::nullopt;
    }
    if (clone.source != knownSource || knownAt != pass.state.scriptRunCount) {
        knownSource = clone.source;
        knownAt = pass.state.scriptRunCount;
        isKnownSimple = IsSimpleSource(pass, scene, clone.source);
    }
    if (!isKnownSimple) {
        return std::nullopt;
    }
    // Passes for a single light only ask whether the sun shines, too.
    const bool isForAll =
        pass.purpose == DrawPurpose::Everything || pass.purpose == DrawPurpose::Ambient;
    const int sun = clone.lights[0] == daylightNumber ? daylightNumber : -1;
    const ObjectLights lights = isForAll ? clone.lights : ObjectLights{sun, -1, -1};
    return CloneLook{
        .source = clone.source,
        .lowerDetail = pass.purpose != DrawPurpose::ShadowVolume &&
                       (pass.device.selection.bufferRedirect ||
                        HasLowerDetail(pass, scene, clone.source, TranslationOf(clone.matrix))),
        .lights = lights};
}

bool CloneBatches::Take(int index) {
    if (!isPossible) {
        return false;
    }
    const Clone& clone = scene.clones[index];
    const std::optional<CloneLook> look = LookOf(clone);
    if (!look) {
        return false;
    }
    if (index / clonesOfBlock != block) {
        DrawBlock();
        block = index / clonesOfBlock;
    }
    size_t group = 0;
    while (group < groupCount && groups[group].look != *look) {
        group++;
    }
    if (group == mostGroups) {
        return false;
    }
    if (group == groupCount) {
        groups.resize(std::max(groups.size(), ++groupCount));
        groups[group].look = *look;
        groups[group].matrices.clear();
    }
    groups[group].matrices.push_back(clone.matrix);
    return true;
}

bool CloneBatches::Finish() {
    DrawBlock();
    if (isPossible) {
        SweepMeshes(scene, pass.device.frameNumber);
    }
    return isAnyDrawn;
}

void CloneBatches::DrawBlock() {
    for (size_t group = 0; group < groupCount; group++) {
        DrawGroup(groups[group], block);
    }
    groupCount = 0;
}

void CloneBatches::DrawGroup(const Group& group, int place) {
    const int object = group.look.source;
    if (!IsSimpleSource(pass, scene, object)) { // a script has changed it meanwhile
        return;
    }
    ObjectFrame frame = {.lights = group.look.lights, .inView = true, .inRange = true};
    if (pass.notes != nullptr) {
        isAnyDrawn |= DrawAddedObject(pass, scene, object, frame);
        NoteValues(*pass.notes, {group.matrices[0].m, 16 * group.matrices.size()});
        return;
    }
    const VertexBuffer& source = *SourceBuffer(pass, scene, group.look);
    const std::optional<SunVolume> volume =
        pass.purpose == DrawPurpose::ShadowVolume
            ? std::optional(SunVolumeOf(pass, *scene.addedObjects[object]))
            : std::nullopt;
    CloneMesh* mesh = static_cast<int>(group.matrices.size()) >= fewestClones
                          ? &FindMesh(scene, pass, place, group.look)
                          : nullptr;
    if (mesh != nullptr) {
        mesh->usedFrame = pass.device.frameNumber;
    }
    if (mesh == nullptr ||
        !FillMesh(*mesh, source, group.matrices, volume, scene.runShares.Get<CloneMeshes>())) {
        for (const Mat4& matrix : group.matrices) {
            frame.matrix = matrix;
            isAnyDrawn |= DrawAddedObject(pass, scene, object, frame);
        }
        return;
    }
    if (volume) {
        isAnyDrawn |= DrawSunVolumes(pass, *mesh->buffer);
        return;
    }
    const std::shared_ptr<VertexBuffer> own =
        std::exchange(scene.addedStates[object].buffer, mesh->buffer);
    isAnyDrawn |= DrawAddedObject(pass, scene, object, frame);
    if (IsAddedObject(scene, object)) {
        scene.addedStates[object].buffer = own;
    }
}
