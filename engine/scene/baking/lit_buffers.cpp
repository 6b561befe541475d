#include "engine/scene/baking/lit_buffers.h"

#include <algorithm>
#include <vector>

#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"

namespace {

constexpr int basicFlags = bufferPosition | bufferMap | bufferVertexMaps | bufferStatic;
constexpr int smoothFlags = basicFlags | bufferNormal;
constexpr int litFlags = basicFlags | bufferColor | bufferLightmap | bufferVectors;
constexpr int bumpFlags = bufferNormal | bufferWindingSign;
constexpr int plainFlags = smoothFlags | bufferSharedVertices;

// The buffers of an object while they are filled. Only the device's thread makes them and lets them
// go; those that can't be filled, or needn't, stay empty until then.
struct LitBuffers {
    int object = -1;
    std::shared_ptr<VertexBuffer> whole;
    std::shared_ptr<VertexBuffer> clipped; // null: the object has no reflection plane
    std::shared_ptr<VertexBuffer> plain;   // null: not wanted
};

std::shared_ptr<VertexBuffer> MakeBuffer(const SceneRecord& scene) {
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, *scene.device);
    return buffer;
}

LitBuffers StartBuffers(const SceneRecord& scene, int object) {
    const WorldObjectState& state = scene.worldStates[object];
    const bool isClipped = scene.clipPlaneBuffers && state.precalculated->planeCount > 0;
    const bool hasPlain = scene.vegetalOption != 0 && scene.dynamicLightsOn && state.smoothing == 0;
    return {object, MakeBuffer(scene), isClipped ? MakeBuffer(scene) : nullptr,
            hasPlain ? MakeBuffer(scene) : nullptr};
}

void Fill(VertexBuffer& buffer, const Object3D& object, int flags) {
    if (!FillVertexBufferFromObject(buffer, object, flags)) {
        VertexBufferRelease(buffer);
    }
}

// The part of the object before its first reflection plane.
void FillClipped(VertexBuffer& buffer, const Object3D& object, int flags) {
    const std::unique_ptr<Object3D> part = DuplicateObject3D(object);
    TransformObjectVertices(*part);
    const Vec4& plane = part->planes[0];
    std::erase_if(part->faces, [&](const ObjectFace& face) {
        return std::ranges::none_of(FaceCalcCorners(*part, face), [&](const Vec3& corner) {
            return Vec3Dot({plane.x, plane.y, plane.z}, corner) + plane.w > 0;
        });
    });
    Fill(buffer, *part, flags);
}

// For lamps that move.
void FillPlain(VertexBuffer& buffer, const Object3D& object) {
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

// On any thread, each object on one.
void FillBuffers(const SceneRecord& scene, const LitBuffers& buffers) {
    const WorldObjectState& state = scene.worldStates[buffers.object];
    Object3D& copy = *state.precalculated;
    const int flags =
        state.smoothing != 0 ? smoothFlags : litFlags | (scene.bumpMode != 0 ? bumpFlags : 0);
    ComputeVertexNormals(copy);
    Fill(*buffers.whole, copy, flags);
    if (buffers.clipped != nullptr) {
        FillClipped(*buffers.clipped, copy, flags);
    }
    if (buffers.plain != nullptr) {
        FillPlain(*buffers.plain, *scene.worldObjects[buffers.object]);
    }
}

bool IsFilled(const std::shared_ptr<VertexBuffer>& buffer) {
    return buffer != nullptr && buffer->vertexCount > 0;
}

void ShowBuffers(SceneRecord& scene, const LitBuffers& buffers) {
    WorldObjectState& state = scene.worldStates[buffers.object];
    state.buffer = IsFilled(buffers.whole) ? buffers.whole : nullptr;
    state.shadowBuffer = IsFilled(buffers.clipped) ? buffers.clipped : state.buffer;
    if (scene.vegetalOption != 0) {
        state.plainBuffer = IsFilled(buffers.plain) ? buffers.plain : nullptr;
    }
}

} // namespace

void BuildSmoothedDrawBuffers(SceneRecord& scene, int object) {
    BuildSmoothedDrawBuffers(scene, std::span(&object, 1));
}

void BuildSmoothedDrawBuffers(SceneRecord& scene, std::span<const int> objects) {
    if (scene.device == nullptr) {
        return;
    }
    std::vector<LitBuffers> started;
    for (const int object : objects) {
        if (IsWorldObject(scene, object) && scene.worldStates[object].precalculated != nullptr) {
            started.push_back(StartBuffers(scene, object));
        }
    }
    ParallelFor(static_cast<int>(started.size()), 1,
                [&](int i, int) { FillBuffers(scene, started[i]); });
    for (const LitBuffers& buffers : started) {
        ShowBuffers(scene, buffers);
    }
}
