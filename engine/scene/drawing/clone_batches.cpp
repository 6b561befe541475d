#include "engine/scene/drawing/clone_batches.h"

#include <cstring>

#include "engine/render/drawing.h"
#include "engine/scene/drawing/object_draws.h"
#include "platform/basics/hash.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int clonesOfBlock = 512; // with successive numbers: when one moves, these are filled anew
constexpr int mostVertices = 512;  // of a clone: larger ones cost more to move than to draw
constexpr int fewestClones = 4;

// The common buffer of clones that look the same, and what it was filled from.
struct CloneMesh {
    int block = 0;
    CloneLook look;
    DrawPurpose purpose = DrawPurpose::Everything;
    int lightNumber = 0; // of the pass

    std::vector<Mat4> matrices;
    uint64_t sourceHash = 0;
    std::shared_ptr<VertexBuffer> buffer;
    uint64_t usedFrame = 0;
};

// A run share of each scene.
struct CloneMeshes {
    std::vector<std::unique_ptr<CloneMesh>> meshes;
    uint64_t sweptFrame = 0;
};

bool IsForLamps(const ScenePass& pass) {
    return pass.purpose == DrawPurpose::Light && pass.light->kind != LightKind::Daylight;
}

uint64_t HashOf(const VertexBuffer& buffer) {
    const auto hash = [](const auto& values) {
        return HashBytes(
            {reinterpret_cast<const uint8_t*>(values.data()), values.size() * sizeof(values[0])});
    };
    return HashNumbers(hash(buffer.retainedVertices), hash(buffer.retainedIndices),
                       hash(buffer.drawRanges), reinterpret_cast<uintptr_t>(buffer.effect.get()));
}

CloneMesh& FindMesh(SceneRecord& scene, const ScenePass& pass, int block, const CloneLook& look) {
    auto& meshes = scene.runShares.Get<CloneMeshes>().meshes;
    const int light = pass.light != nullptr ? pass.light->number : -1;
    for (const auto& mesh : meshes) {
        if (mesh->block == block && mesh->look == look && mesh->purpose == pass.purpose &&
            mesh->lightNumber == light) {
            return *mesh;
        }
    }
    meshes.push_back(std::make_unique<CloneMesh>(CloneMesh{block, look, pass.purpose, light}));
    return *meshes.back();
}

// Buffers that no frame has drawn lately.
void SweepMeshes(SceneRecord& scene, uint64_t frame) {
    constexpr uint64_t framesKept = 120;
    CloneMeshes& all = scene.runShares.Get<CloneMeshes>();
    if (all.sweptFrame != frame) {
        all.sweptFrame = frame;
        std::erase_if(all.meshes, [frame](const std::unique_ptr<CloneMesh>& mesh) {
            return mesh->usedFrame + framesKept < frame;
        });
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

void PlaceVertices(VertexBuffer& target, const VertexBuffer& source,
                   std::span<const Mat4> matrices) {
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
    }
}

// Range by range, so that each stays one draw.
void FillIndices(VertexBuffer& target, const VertexBuffer& source, int clones) {
    VertexBufferCreateIndexResource(target);
    uint32_t* index = target.mappedIndices;
    target.drawRanges.clear();
    for (const DrawRange& range : source.drawRanges) {
        DrawRange& all = target.drawRanges.emplace_back(range);
        all.indexStart = static_cast<int>(index - target.mappedIndices);
        for (int clone = 0; clone < clones; clone++) {
            const auto firstVertex = static_cast<uint32_t>(clone * source.vertexCount);
            for (int i = range.indexStart; i < range.indexEnd; i++) {
                *index++ = source.retainedIndices[i] + firstVertex;
            }
        }
        all.indexEnd = static_cast<int>(index - target.mappedIndices);
        all.vertexStart = 0;
        all.vertexEnd = target.vertexCount;
    }
    VertexBufferUnlockIndices(target);
}

// False: no memory.
bool FillMesh(CloneMesh& mesh, const VertexBuffer& source, std::span<const Mat4> matrices) {
    const auto clones = static_cast<int>(matrices.size());
    const uint64_t hash = HashOf(source);
    const bool hasShape = mesh.buffer != nullptr && mesh.sourceHash == hash &&
                          mesh.matrices.size() == matrices.size();
    if (hasShape && std::ranges::equal(mesh.matrices, matrices)) {
        return true;
    }
    if (!hasShape) {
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
        buffer.drawFilterOn = true;
        buffer.hasTransparentRanges = source.hasTransparentRanges;
        buffer.effect = source.effect;
        buffer.effectId = source.effectId;
        buffer.textureNames = source.textureNames;
        buffer.textureParams = source.textureParams;
        mesh.sourceHash = hash;
    }
    VertexBufferLock(*mesh.buffer);
    PlaceVertices(*mesh.buffer, source, matrices);
    VertexBufferUnlock(*mesh.buffer);
    mesh.matrices.assign(matrices.begin(), matrices.end());
    return true;
}

// The buffer that clones of the object are drawn from.
VertexBuffer* SourceBuffer(const SceneRecord& scene, const CloneLook& look) {
    VertexBuffer* buffer = scene.addedStates[look.source].buffer.get();
    return look.lowerDetail && buffer != nullptr && buffer->alternateBuffer != nullptr
               ? buffer->alternateBuffer.get()
               : buffer;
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

bool IsSimpleSource(const SceneRecord& scene, int object) {
    constexpr int glassStatus = 4;
    if (!IsAddedObject(scene, object)) {
        return false;
    }
    const AddedObjectState& state = scene.addedStates[object];
    const int instance = SourceOfInstance(scene, object);
    const Object3D& mesh = *scene.addedObjects[object];
    const VertexBuffer* buffer = state.buffer.get();
    return buffer != nullptr && state.shaderContexts == nullptr && mesh.status != glassStatus &&
           !scene.addedObjects[instance >= 0 ? instance : object]->envMapped && IsSimple(*buffer) &&
           (buffer->alternateBuffer == nullptr || IsSimple(*buffer->alternateBuffer));
}

} // namespace

CloneBatches::CloneBatches(ScenePass& pass, SceneRecord& scene)
    : pass(pass),
      scene(scene),
      isPossible(pass.notes == nullptr && pass.purpose != DrawPurpose::ShadowVolume &&
                 !IsForLamps(pass) && scene.materialShaderContexts.empty()) {}

std::optional<CloneLook> CloneBatches::LookOf(const Clone& clone) {
    constexpr int usualDraws = 11; // forceDraw values from here on, and others, are special
    const bool isPlain = clone.kind == CloneKind::AddedObject && clone.preShader == nullptr &&
                         clone.preShaderShadows == nullptr && clone.shader == noScriptShader &&
                         clone.forceDraw < usualDraws;
    const bool needsLight = !DrawsCasters(pass) && pass.purpose != DrawPurpose::ShadowMarks;
    const auto& lights = clone.lights;
    if (!isPlain || (needsLight && (lights[1] != -1 || lights[2] != -1 ||
                                    (lights[0] != -1 && lights[0] != daylightNumber)))) {
        return std::nullopt;
    }
    if (clone.source != knownSource || knownAt != pass.state.scriptRunCount) {
        knownSource = clone.source;
        knownAt = pass.state.scriptRunCount;
        isKnownSimple = IsSimpleSource(scene, clone.source);
    }
    if (!isKnownSimple) {
        return std::nullopt;
    }
    return CloneLook{
        .source = clone.source,
        .lowerDetail = pass.device.selection.bufferRedirect ||
                       HasLowerDetail(pass, scene, clone.source, TranslationOf(clone.matrix)),
        .light = needsLight ? lights[0] : -1};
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
    if (!IsSimpleSource(scene, object)) { // a script has changed it meanwhile
        return;
    }
    ObjectFrame frame = {.lights = {group.look.light, -1, -1}, .inView = true, .inRange = true};
    const VertexBuffer& source = *SourceBuffer(scene, group.look);
    CloneMesh* mesh = static_cast<int>(group.matrices.size()) >= fewestClones
                          ? &FindMesh(scene, pass, place, group.look)
                          : nullptr;
    if (mesh == nullptr || !FillMesh(*mesh, source, group.matrices)) {
        for (const Mat4& matrix : group.matrices) {
            frame.matrix = matrix;
            isAnyDrawn |= DrawAddedObject(pass, scene, object, frame);
        }
        return;
    }
    mesh->usedFrame = pass.device.frameNumber;
    const std::shared_ptr<VertexBuffer> own =
        std::exchange(scene.addedStates[object].buffer, mesh->buffer);
    isAnyDrawn |= DrawAddedObject(pass, scene, object, frame);
    if (IsAddedObject(scene, object)) {
        scene.addedStates[object].buffer = own;
    }
}
