#include "engine/scene/updating/still_buffers.h"

#include <algorithm>
#include <iterator>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/flat_normals.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/baking/lit_buffers.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/hash.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int unbakedFlags =
    bufferPosition | bufferMap | bufferNormal | bufferVertexMaps | bufferStatic;

bool IsSmooth(const WorldObjectState& state) {
    return state.smoothing == 1;
}

bool ShowsBakedCopy(const SceneRecord& scene, int object) {
    return scene.superRender && scene.worldStates[object].precalculated != nullptr;
}

// Vertices that have a normal keep it: where maps have seams, computed ones differ.
void ComputeMissingNormals(Object3D& mesh) {
    std::vector<Vec3> own;
    std::ranges::transform(mesh.vertices, std::back_inserter(own), &ObjectVertex::normal);
    ComputeVertexNormals(mesh); // and those of the faces
    for (size_t i = 0; i < own.size(); i++) {
        mesh.vertices[i].normal = own[i] != Vec3() ? own[i] : mesh.vertices[i].normal;
    }
}

// As baked light would have it: sharp between flat parts unless the object is smooth, and turned
// round if it is seen from outside.
std::unique_ptr<Object3D> MeshToShow(const Object3D& object, bool isSmooth) {
    std::unique_ptr<Object3D> copy =
        object.status != roomStatus ? DuplicateObjectFlipped(object) : DuplicateObject3D(object);
    if (isSmooth) {
        ComputeMissingNormals(*copy);
    } else {
        copy = SplitCoplanarRegions(*copy); // with their normals
    }
    ParallelFor(VertexCount(*copy), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            SetVertexColour(copy->vertices[i], {1, 1, 1, 1});
        }
    });
    ParallelFor(FaceCount(*copy), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            copy->faces[i].tag = allLights;
        }
    });
    return copy;
}

uint64_t OriginOfUnbakedBuffer(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    return HashNumbers(mesh.changed.Stamp(), mesh.status == roomStatus,
                       IsSmooth(scene.worldStates[object]));
}

uint64_t OriginOfStillBuffer(const SceneRecord& scene, int object) {
    return ShowsBakedCopy(scene, object) ? OriginOfLitBuffers(scene, object)
                                         : OriginOfUnbakedBuffer(scene, object);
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
        const bool isBaked = ShowsBakedCopy(scene, i);
        const bool lacksBuffer =
            state.buffer == nullptr && !(isBaked && state.precalculated->faces.empty());
        if (lacksBuffer || state.buffersMadeFrom != OriginOfStillBuffer(scene, i)) {
            (isBaked ? baked : unbaked).push_back(i);
            rebuilt.push_back({false, i});
        }
    }
    BuildSmoothedDrawBuffers(scene, baked);
    CreateUnbakedBuffers(scene, unbaked);
    return rebuilt;
}

std::vector<ObjectRef> UpdateDrawBuffers(SceneRecord& scene) {
    std::vector<ObjectRef> rebuilt = UpdateStillBuffers(scene);
    const std::vector<ObjectRef> others = CreateObjectBuffers(scene);
    rebuilt.insert(rebuilt.end(), others.begin(), others.end());
    return rebuilt;
}

void AcceptStillBuffers(SceneRecord& scene) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (IsStillWorldObject(scene, i)) {
            scene.worldStates[i].buffersMadeFrom = OriginOfStillBuffer(scene, i);
        }
    }
}

void FlattenStillBuffer(SceneRecord& scene, int object) {
    if (!IsWorldObject(scene, object) || !IsStillWorldObject(scene, object)) {
        return;
    }
    UpdateStillBuffers(scene);
    const WorldObjectState& state = scene.worldStates[object];
    if (state.buffer == nullptr) {
        return;
    }
    const std::unique_ptr<Object3D> mesh =
        ShowsBakedCopy(scene, object) ? DuplicateObject3D(*state.precalculated)
                                      : MeshToShow(*scene.worldObjects[object], IsSmooth(state));
    FlattenNormals(*mesh);
    if (!FillVertexBufferFromObject(*state.buffer, *mesh, state.buffer->flags)) {
        VertexBufferRelease(*state.buffer);
    }
}
