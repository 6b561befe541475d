#include "engine/scene/baking/lit_buffers.h"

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

// For lamps that move.
std::shared_ptr<VertexBuffer> BuildPlainBuffer(const SceneRecord& scene, const Object3D& object) {
    const std::unique_ptr<Object3D> copy =
        object.status != 0 ? DuplicateObjectFlipped(object) : DuplicateObject3D(object);
    for (ObjectVertex& vertex : copy->vertices) {
        SetVertexColour(vertex, {1, 1, 1, 1});
    }
    for (ObjectFace& face : copy->faces) {
        face.ref = 0;
        face.tag = 0;
    }
    return CreateVertexBufferFromObject(*scene.device, *copy, plainFlags);
}

} // namespace

void BuildSmoothedDrawBuffers(SceneRecord& scene, int object) {
    if (scene.device == nullptr || !IsWorldObject(scene, object)) {
        return;
    }
    WorldObjectState& state = scene.worldStates[object];
    if (state.precalculated == nullptr) {
        return;
    }
    Object3D& copy = *state.precalculated;
    const bool isSmooth = state.smoothing != 0;
    const int flags = isSmooth ? smoothFlags : litFlags | (scene.bumpMode != 0 ? bumpFlags : 0);
    ComputeVertexNormals(copy);
    state.buffer = CreateVertexBufferFromObject(*scene.device, copy, flags);
    state.shadowBuffer = BuildClippedDrawBuffer(scene, copy, state.buffer);
    if (scene.vegetalOption != 0) {
        const bool isNeeded = scene.dynamicLightsOn && !isSmooth;
        state.plainBuffer =
            isNeeded ? BuildPlainBuffer(scene, *scene.worldObjects[object]) : nullptr;
    }
}

std::shared_ptr<VertexBuffer> BuildClippedDrawBuffer(const SceneRecord& scene,
                                                     const Object3D& object,
                                                     const std::shared_ptr<VertexBuffer>& whole) {
    if (!scene.clipPlaneBuffers || object.planeCount <= 0 || whole == nullptr) {
        return whole;
    }
    const std::unique_ptr<Object3D> part = DuplicateObject3D(object);
    TransformObjectVertices(*part);
    const Vec4& plane = part->planes[0];
    std::erase_if(part->faces, [&](const ObjectFace& face) {
        return std::ranges::none_of(FaceCalcCorners(*part, face), [&](const Vec3& corner) {
            return Vec3Dot({plane.x, plane.y, plane.z}, corner) + plane.w > 0;
        });
    });
    if (part->faces.empty()) {
        return whole;
    }
    return CreateVertexBufferFromObject(*scene.device, *part, whole->flags);
}
