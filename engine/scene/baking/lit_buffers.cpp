#include "engine/scene/baking/lit_buffers.h"

#include <vector>

#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"
#include "platform/basics/hash.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int basicFlags = bufferPosition | bufferMap | bufferVertexMaps | bufferStatic;
constexpr int smoothFlags = basicFlags | bufferNormal;
constexpr int litFlags = basicFlags | bufferColor | bufferLightmap | bufferVectors;
constexpr int bumpFlags = bufferNormal | bufferWindingSign;
constexpr int plainFlags = smoothFlags | bufferSharedVertices;

std::shared_ptr<VertexBuffer> EmptyBuffer(RenderDevice& device) {
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    return buffer;
}

void Fill(VertexBuffer& buffer, const Object3D& mesh, int flags) {
    if (!FillVertexBufferFromObject(buffer, mesh, flags)) {
        VertexBufferRelease(buffer);
    }
}

void DropIfEmpty(std::shared_ptr<VertexBuffer>& buffer) {
    if (buffer != nullptr && buffer->vertexCount == 0) {
        buffer.reset();
    }
}

// For lamps that move.
void FillPlainBuffer(VertexBuffer& buffer, const Object3D& object) {
    const std::unique_ptr<Object3D> copy =
        object.status != 0 ? DuplicateObjectFlipped(object) : DuplicateObject3D(object);
    for (ObjectVertex& vertex : copy->vertices) {
        SetVertexColour(vertex, {1, 1, 1, 1});
    }
    for (ObjectFace& face : copy->faces) {
        face.ref = 0;
        face.tag = 0;
    }
    Fill(buffer, *copy, plainFlags);
}

// Any thread may do this.
void FillBuffers(SceneRecord& scene, int object) {
    WorldObjectState& state = scene.worldStates[object];
    const bool isSmooth = state.smoothing != 0;
    ComputeVertexNormals(*state.precalculated);
    Fill(*state.buffer, *state.precalculated,
         isSmooth ? smoothFlags : litFlags | (scene.bumpMode != 0 ? bumpFlags : 0));
    if (scene.vegetalOption != 0 && state.plainBuffer != nullptr) {
        FillPlainBuffer(*state.plainBuffer, *scene.worldObjects[object]);
    }
}

// The faces with a corner before the first reflection plane. Null: no buffer of them is needed.
std::unique_ptr<Object3D> ClippedPart(const SceneRecord& scene, const Object3D& object) {
    if (!scene.clipPlaneBuffers || object.planeCount <= 0) {
        return nullptr;
    }
    std::unique_ptr<Object3D> part = DuplicateObject3D(object);
    TransformObjectVertices(*part);
    const Vec4& plane = part->planes[0];
    std::erase_if(part->faces, [&](const ObjectFace& face) {
        return std::ranges::none_of(FaceCalcCorners(*part, face), [&](const Vec3& corner) {
            return Vec3Dot({plane.x, plane.y, plane.z}, corner) + plane.w > 0;
        });
    });
    return part->faces.empty() ? nullptr : std::move(part);
}

} // namespace

uint64_t OriginOfLitBuffers(const SceneRecord& scene, int object) {
    const WorldObjectState& state = scene.worldStates[object];
    return HashNumbers(state.precalculated->changed.Stamp(), state.smoothing, scene.bumpMode);
}

void BuildSmoothedDrawBuffers(SceneRecord& scene, std::span<const int> objects) {
    if (scene.device == nullptr) {
        return;
    }
    std::vector<int> lit;
    for (const int object : objects) {
        if (!IsWorldObject(scene, object) || scene.worldStates[object].precalculated == nullptr) {
            continue;
        }
        WorldObjectState& state = scene.worldStates[object];
        state.buffer = EmptyBuffer(*scene.device);
        if (scene.vegetalOption != 0) {
            const bool isNeeded = scene.dynamicLightsOn && state.smoothing == 0;
            state.plainBuffer = isNeeded ? EmptyBuffer(*scene.device) : nullptr;
        }
        lit.push_back(object);
    }
    ParallelFor(static_cast<int>(lit.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            FillBuffers(scene, lit[i]);
        }
    });
    for (const int object : lit) {
        WorldObjectState& state = scene.worldStates[object];
        state.buffersMadeFrom = OriginOfLitBuffers(scene, object);
        DropIfEmpty(state.buffer);
        DropIfEmpty(state.plainBuffer);
        const auto build =
            state.smoothing != 0 ? BuildClippedLitDrawBuffer : BuildClippedDrawBuffer;
        state.shadowBuffer = build(scene, *state.precalculated, state.buffer);
    }
}

std::shared_ptr<VertexBuffer> BuildClippedDrawBuffer(const SceneRecord& scene,
                                                     const Object3D& object,
                                                     const std::shared_ptr<VertexBuffer>& whole) {
    const std::unique_ptr<Object3D> part = ClippedPart(scene, object);
    if (part == nullptr || whole == nullptr) {
        return whole;
    }
    return CreateVertexBufferFromObject(*scene.device, *part, whole->flags);
}

std::shared_ptr<VertexBuffer> BuildClippedLitDrawBuffer(
    const SceneRecord& scene, const Object3D& object, const std::shared_ptr<VertexBuffer>& whole) {
    const std::unique_ptr<Object3D> part = ClippedPart(scene, object);
    if (part == nullptr || whole == nullptr) {
        return whole;
    }
    ComputeVertexNormals(*part);
    return CreateVertexBufferFromObject(*scene.device, *part, smoothFlags);
}
