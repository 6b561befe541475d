// The vertex buffers that objects are drawn from: making them anew after edits, writing into them,
// drawing a part of their faces, and buffers with a coloured square for each vertex.

#include <algorithm>
#include <utility>

#include "engine/game/secondary_scenes.h"
#include "engine/image/slot_pictures.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/flat_normals.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"
#include "engine/render/shadow_volumes.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/still_buffers.h"
#include "engine/scriptapi/arguments/mesh_shares.h"

namespace {

// A run share. Nobody else knows that they differ from their meshes.
struct WrittenBuffers {
    std::vector<std::weak_ptr<VertexBuffer>> buffers; // games make many anew
};

void NoteWritten(const ScriptCall& call, const std::shared_ptr<VertexBuffer>& buffer) {
    auto& buffers = RunShare<WrittenBuffers>(call).buffers;
    std::erase_if(buffers, [&](const std::weak_ptr<VertexBuffer>& noted) {
        const std::shared_ptr<VertexBuffer> held = noted.lock();
        return held == nullptr || held == buffer;
    });
    if (buffer != nullptr) {
        buffers.push_back(buffer);
    }
}

// ---- Making them anew

void Refresh(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const SceneLightsScope lights(*call.session, scene);
    RebuildObjectBuffersAll(scene);
}

void MakeBuffers(SceneRecord& scene, int object, AddedBufferMode mode) {
    FreeAddedVertexBuffers(scene, object);
    CreateAddedVertexBuffer(scene, object, mode);
}

// Whether an object is drawn from it that is no instance of this one.
bool IsSharedWithOthers(const SceneRecord& scene, int object) {
    const std::shared_ptr<VertexBuffer>& buffer = scene.addedStates[object].buffer;
    const bool isShared = buffer.use_count() > 1; // games ask for many objects in each frame
    for (int i = 0; isShared && i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].buffer == buffer &&
            ShownObject(scene, {true, i}) != ObjectRef{true, object}) {
            return true;
        }
    }
    return false;
}

// For whoever writes into an added object's buffer or draws only a part of it. An instance becomes
// an object of its own, so that its source stays as it is. Null: the object has none.
std::shared_ptr<VertexBuffer> OwnBuffer(SceneRecord& scene, int object) {
    const AddedObjectState& state = scene.addedStates[object];
    KeepShownShape(scene, {true, object});
    if (state.buffer != nullptr && IsSharedWithOthers(scene, object)) {
        const bool hasBones = (state.buffer->flags & bufferBones) != 0;
        CreateAddedVertexBuffer(scene, object,
                                hasBones ? AddedBufferMode::Blend : AddedBufferMode::Normal);
    }
    return state.buffer;
}

template <AddedBufferMode mode, bool castsShadow>
int32_t RebuildAddedBuffers(ScriptCall& call) {
    constexpr int noShadowBit = 8;
    Object3D* object = AddedObjectAt(call, 0);
    if (object == nullptr) {
        return -1;
    }
    object->status2 = castsShadow ? object->status2 & ~noShadowBit : object->status2 | noShadowBit;
    MakeBuffers(CurrentScene(call), call.Int(0), mode);
    Refresh(call);
    return 0;
}

int32_t RebuildWithoutRefresh(ScriptCall& call) {
    if (AddedObjectAt(call, 0) != nullptr) {
        MakeBuffers(CurrentScene(call), call.Int(0), AddedBufferMode::Normal);
    }
    return 0;
}

int32_t FlattenAdded(ScriptCall& call) {
    const bool exists = AddedObjectAt(call, 0) != nullptr;
    if (Object3D* object = exists ? FindAddedMeshToChange(call, 0) : nullptr) {
        FlattenNormals(*object);
        MakeBuffers(CurrentScene(call), call.Int(0), AddedBufferMode::Normal);
    }
    return 0;
}

int32_t FlattenWorld(ScriptCall& call) {
    if (WorldObjectAt(call, 0) == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    const int number = call.Int(0);
    Object3D& object = ObjectOf(scene, {false, number});
    FlattenNormals(object);
    if (scene.worldSkeletons[number] != nullptr) {
        FreeWorldVertexBuffers(scene, number);
        CreateWorldVertexBuffer(scene, number);
    } else if (!object.keys.empty()) {
        FreeWorldVertexBuffers(scene, number);
        CreateWorldBumpVertexBuffer(scene, number);
    } else {
        FlattenStillBuffer(scene, number);
        NoteWritten(call, scene.worldStates[number].buffer);
    }
    return 0;
}

int32_t UpdateAddedBuffers(ScriptCall& call) {
    Object3D* object = AddedObjectAt(call, 0);
    if (object == nullptr) {
        return -1;
    }
    SceneRecord& scene = CurrentScene(call);
    const Object3D& mesh = MeshOf(scene, {true, call.Int(0)});
    if (!mesh.faces.empty() && !mesh.vertices.empty()) {
        MakeBuffers(scene, call.Int(0), AddedBufferMode::Normal);
        PutObject(*object, PlaceOf(*object)); // no matrix holds any more
        Refresh(call);
    }
    return 0;
}

// Into the buffers that the object has. An instance has none, and nothing new to show.
int32_t UpdateBlendedBuffers(ScriptCall& call) {
    if (AddedObjectAt(call, 0) == nullptr) {
        return -1;
    }
    SceneRecord& scene = CurrentScene(call);
    const ObjectRef object = {true, call.Int(0)};
    if (ShownObject(scene, object) != object || OwnBuffer(scene, object.index) == nullptr) {
        return 0;
    }
    Object3D& mesh = ObjectOf(scene, object);
    const AddedObjectState& state = scene.addedStates[object.index];
    bool isFilled = RefillAddedBuffer(mesh, *state.buffer);
    if (state.shadowBuffer != nullptr) {
        InvertFaceOrientationAndNormals(mesh);
        isFilled &= FillShadowVolumeBuffer(*state.shadowBuffer, mesh, state.shadowBuffer->flags);
        InvertFaceOrientationAndNormals(mesh);
    }
    if (!isFilled) {
        return call.Fail("There is no memory for the object's buffer.");
    }
    NoteWritten(call, state.buffer);
    Refresh(call);
    return 0;
}

// ---- Writing into one

enum class Locked { Vertices, Indices };

// One at a time: what was open before is closed.
void Unlock(const ScriptCall& call) {
    if (const auto buffer = std::exchange(ThreadShare<LockedBuffer>(call).lockedBuffer, nullptr)) {
        VertexBufferUnlock(*buffer);
        VertexBufferUnlockIndices(*buffer);
    }
}

template <Locked part>
int32_t Lock(ScriptCall& call) {
    if (FindAddedObject(call, 0) == nullptr) {
        return 0;
    }
    const auto buffer = OwnBuffer(CurrentScene(call), call.Int(0));
    if (buffer != ThreadShare<LockedBuffer>(call).lockedBuffer) {
        Unlock(call);
    }
    if (buffer != nullptr) {
        (part == Locked::Vertices ? VertexBufferLock : VertexBufferCreateIndexResource)(*buffer);
    }
    ThreadShare<LockedBuffer>(call).lockedBuffer = buffer;
    NoteWritten(call, buffer);
    return 0;
}

int32_t EndLock(ScriptCall& call) {
    Unlock(call);
    return 0;
}

// ---- Drawing only some faces

// Only of buffers that draw all faces in one part.
DrawRange* WholeRange(VertexBuffer* buffer, int faceCount) {
    const bool isWhole =
        buffer != nullptr && buffer->drawRanges.size() == 1 && buffer->indexCount == 3 * faceCount;
    return isWhole ? &buffer->drawRanges[0] : nullptr;
}

int FacesOfShare(int faceCount, float share) {
    const float faces = std::trunc(static_cast<float>(faceCount) * share);
    return faces >= 0 && faces <= static_cast<float>(faceCount) ? static_cast<int>(faces)
                                                                : faceCount;
}

enum class Limit { First, Last };

template <Limit limit>
bool LimitFaces(VertexBuffer* buffer, int faceCount, float share) {
    DrawRange* range = WholeRange(buffer, faceCount);
    if (range == nullptr) {
        return false;
    }
    const int index = 3 * FacesOfShare(faceCount, share);
    if (limit == Limit::Last) {
        range->indexEnd = index;
    }
    range->indexStart =
        std::min(limit == Limit::First ? index : range->indexStart, range->indexEnd);
    buffer->drawFilterOn = true;
    return true;
}

template <Limit limit>
int32_t LimitObject(ScriptCall& call) {
    if (FindAddedObject(call, 0) == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    const std::shared_ptr<VertexBuffer> buffer = OwnBuffer(scene, call.Int(0));
    const Object3D& mesh = ObjectOf(scene, {true, call.Int(0)});
    if (!LimitFaces<limit>(buffer.get(), FaceCount(mesh), call.Float(1))) {
        return 0;
    }
    if (mesh.lod != nullptr) {
        LimitFaces<limit>(buffer->alternateBuffer.get(), FaceCount(*mesh.lod), call.Float(1));
    }
    return 1;
}

void ShowAllFaces(VertexBuffer* buffer) {
    if (buffer != nullptr && buffer->drawRanges.size() == 1) {
        buffer->drawRanges[0].indexStart = 0;
        buffer->drawRanges[0].indexEnd = buffer->indexCount;
    }
}

void ShowAllFacesOf(SceneRecord& scene) {
    for (const AddedObjectState& state : scene.addedStates) {
        ShowAllFaces(state.buffer.get());
        ShowAllFaces(state.buffer != nullptr ? state.buffer->alternateBuffer.get() : nullptr);
    }
}

int32_t EndLimits(ScriptCall& call) {
    ShowAllFacesOf(CurrentScene(call));
    return 1;
}

void ReturnBuffersOf(SceneRecord& scene, const WrittenBuffers& written) {
    ShowAllFacesOf(scene);
    const auto forget = [&](SceneObjectState& state) {
        const auto isOf = [&](const std::weak_ptr<VertexBuffer>& noted) {
            return noted.lock() == state.buffer;
        };
        if (state.buffer != nullptr && std::ranges::any_of(written.buffers, isOf)) {
            state.buffersMadeFrom = 0;
        }
    };
    std::ranges::for_each(scene.worldStates, forget);
    std::ranges::for_each(scene.addedStates, forget);
}

// The editor goes on with the same buffers, but for those that were written. Secondary scenes may
// be those of other tabs.
void ReturnBuffers(Session& session) {
    const WrittenBuffers& written = RunShare<WrittenBuffers>(session);
    ReturnBuffersOf(*session.scenes->mainScene, written);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            ReturnBuffersOf(*secondary->scene, written);
        }
    }
}

// ---- Coloured squares

std::unique_ptr<Object3D> DividedMesh(const Object3D& object, int step) {
    constexpr int mostSteps = 16, mostFaces = 1 << 20;
    std::unique_ptr<Object3D> mesh = DuplicateObject3D(object);
    const float length = (step < 0 ? LongestEdgeLength(object) : MeanEdgeLength(object)) / 2;
    const int steps = std::clamp(step, -mostSteps, mostSteps);
    for (int i = 0; i < std::abs(steps) && length > 0 && FaceCount(*mesh) <= mostFaces / 4; i++) {
        mesh = TesselateLongEdges(*mesh, length);
    }
    return mesh;
}

// Vertices get the colour that their last face has there.
void TakeTextureColors(Object3D& mesh, const SceneRecord& scene) {
    SlotPictures pictures(scene);
    for (const ObjectFace& face : mesh.faces) {
        const int corners[] = {face.n0, face.n1, face.n2};
        const ImageBuffer* picture = pictures(face.nt);
        for (int i = 0; i < 3; i++) {
            std::array<float, 4>& color = mesh.vertices[corners[i]].weights;
            color = {};
            if (picture != nullptr) {
                const uint8_t* texel = TexelAt(*picture, face.map[i]);
                std::transform(texel, texel + 4, color.begin(),
                               [](uint8_t part) { return static_cast<float>(part) / 255; });
            }
        }
    }
}

// A square without size at each vertex. Its effect opens it by its texture coordinates.
Object3D SquaresOf(const Object3D& mesh) {
    constexpr Vec2 maps[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    Object3D squares;
    for (const ObjectVertex& vertex : mesh.vertices) {
        const auto first = static_cast<int>(squares.vertices.size());
        for (const Vec2& map : maps) {
            ObjectVertex& corner = squares.vertices.emplace_back(vertex);
            corner.u = map.x;
            corner.v = map.y;
        }
        for (const int second : {1, 2}) {
            ObjectFace& face = squares.faces.emplace_back();
            face.n0 = first;
            face.n1 = first + second;
            face.n2 = first + second + 1;
            face.map = {maps[0], maps[second], maps[second + 1]};
        }
    }
    return squares;
}

int32_t MakeDiffuseBuffer(ScriptCall& call) {
    constexpr int flags = 2097287;
    if (FindAddedObject(call, 0) == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    const std::unique_ptr<Object3D> mesh =
        DividedMesh(MeshOf(scene, {true, call.Int(0)}), call.Int(1));
    TakeTextureColors(*mesh, scene);
    scene.addedStates[call.Int(0)].diffuseBuffer =
        CreateVertexBufferFromObject(DeviceOf(call), SquaresOf(*mesh), flags);
    return 0;
}

int32_t FreeDiffuseBuffer(ScriptCall& call) {
    if (FindAddedObject(call, 0) != nullptr) {
        CurrentScene(call).addedStates[call.Int(0)].diffuseBuffer = nullptr;
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"vertexBuffer", RebuildAddedBuffers<AddedBufferMode::Normal, true>},
    {"vertexBufferNoShadow", RebuildAddedBuffers<AddedBufferMode::Normal, false>},
    {"vertexBufferBlend", RebuildAddedBuffers<AddedBufferMode::Blend, true>},
    {"vertexBufferNoShadowBlend", RebuildAddedBuffers<AddedBufferMode::Blend, false>},
    {"createVertexBufferAdded", RebuildWithoutRefresh},
    {"recreateVertexBufferAddedFaceNormals", FlattenAdded},
    {"recreateVertexBufferFaceNormals", FlattenWorld},
    {"updateVertexBuffer", UpdateAddedBuffers},
    {"updateVertexBufferBlend", UpdateBlendedBuffers},
    {"VBlock", Lock<Locked::Vertices>},
    {"VIlock", Lock<Locked::Indices>},
    {"VBunlock", EndLock},
    {"VIunlock", EndLock},
    {"limitFacesVertexBuffer", LimitObject<Limit::Last>},
    {"startFacesVertexBuffer", LimitObject<Limit::First>},
    {"limitFacesVertexBufferResetAll", EndLimits},
    {"drawCreateVertexBufferDiffuse", MakeDiffuseBuffer},
    {"drawFreeVertexBufferDiffuse", FreeDiffuseBuffer},
};

} // namespace

void BindDrawingObjectBufferFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
    AddGameHook(session, GameMoment::Stop, ReturnBuffers);
}
