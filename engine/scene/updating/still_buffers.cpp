#include "engine/scene/updating/still_buffers.h"

#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/baking/lit_buffers.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_buffers.h"
#include "platform/basics/hash.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int unbakedFlags =
    bufferPosition | bufferMap | bufferNormal | bufferVertexMaps | bufferStatic;
constexpr int allLights = 7; // of draw ranges: those of the first three slots

bool IsSmooth(const WorldObjectState& state) {
    return state.smoothing == 1;
}

// As baked light would have it: sharp between flat parts unless the object is smooth, and turned
// round if it is seen from outside.
std::unique_ptr<Object3D> MeshToShow(const Object3D& object, bool isSmooth) {
    std::unique_ptr<Object3D> copy =
        object.status != roomStatus ? DuplicateObjectFlipped(object) : DuplicateObject3D(object);
    if (!isSmooth) {
        copy = SplitCoplanarRegions(*copy);
    }
    ComputeVertexNormals(*copy);
    for (ObjectVertex& vertex : copy->vertices) {
        SetVertexColour(vertex, {1, 1, 1, 1});
    }
    for (ObjectFace& face : copy->faces) {
        face.tag = allLights;
    }
    return copy;
}

uint64_t OriginOfUnbakedBuffer(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    return HashNumbers(mesh.changed.Stamp(), mesh.status == roomStatus,
                       IsSmooth(scene.worldStates[object]));
}

void CreateUnbakedBuffers(SceneRecord& scene, const std::vector<int>& objects) {
    for (const int object : objects) {
        FreeWorldVertexBuffers(scene, object);
        WorldObjectState& state = scene.worldStates[object];
        state.buffer = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*state.buffer, *scene.device);
        state.buffersMadeFrom = OriginOfUnbakedBuffer(scene, object);
    }
    ParallelFor(static_cast<int>(objects.size()), 1, [&](int i, int) {
        WorldObjectState& state = scene.worldStates[objects[i]];
        const std::unique_ptr<Object3D> mesh =
            MeshToShow(*scene.worldObjects[objects[i]], IsSmooth(state));
        if (!FillVertexBufferFromObject(*state.buffer, *mesh, unbakedFlags)) {
            VertexBufferRelease(*state.buffer);
        }
    });
}

} // namespace

std::vector<ObjectRef> UpdateStillBuffers(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return {};
    }
    std::vector<int> baked, unbaked;
    std::vector<ObjectRef> rebuilt;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& mesh = *scene.worldObjects[i];
        const WorldObjectState& state = scene.worldStates[i];
        if (mesh.faces.empty() && !mesh.swapped) {
            FreeWorldVertexBuffers(scene, i);
        }
        if (!IsStillWorldObject(scene, i)) {
            continue;
        }
        const bool isBaked = scene.superRender && state.precalculated != nullptr;
        const bool lacksBuffer =
            state.buffer == nullptr && !(isBaked && state.precalculated->faces.empty());
        const auto origin = isBaked ? OriginOfLitBuffers : OriginOfUnbakedBuffer;
        if (lacksBuffer || state.buffersMadeFrom != origin(scene, i)) {
            (isBaked ? baked : unbaked).push_back(i);
            rebuilt.push_back({false, i});
        }
    }
    BuildSmoothedDrawBuffers(scene, baked);
    CreateUnbakedBuffers(scene, unbaked);
    return rebuilt;
}
