// Objects that scripts draw themselves, in steps: they select one, place it, choose an effect, and
// draw. engine/game/draw_sequence.h holds what they have set.

#include "engine/animation/bone_pose.h"
#include "engine/game/draw_sequence.h"
#include "engine/game/run_settings.h"
#include "engine/game/secondary_scenes.h"
#include "engine/mesh/normals.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

DrawSequence& DrawOf(const ScriptCall& call) {
    return ThreadShare<DrawSequence>(call);
}

// ---- Selecting

template <ObjectFinder find, DrawObjectMode mode>
int32_t Select(ScriptCall& call) {
    if (find(call, 0) != nullptr) {
        SelectDrawObject(DrawOf(call), mode, call.Int(0));
    }
    return 0;
}

int32_t SelectOfMainScene(ScriptCall& call) {
    SelectDrawObject(DrawOf(call), DrawObjectMode::Added, call.Int(0), moduleSceneNumber);
    return 0;
}

bool HasSource(const SceneRecord& scene, const Clone& clone) {
    return ShowsAddedObject(clone.kind) ? IsAddedObject(scene, clone.source)
                                        : IsWorldObject(scene, clone.source);
}

template <DrawObjectMode mode>
int32_t SelectClone(ScriptCall& call) {
    DrawSequence& draw = DrawOf(call);
    const Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return 0;
    }
    draw.drawObjectIndex = call.Int(0);
    if (!HasSource(CurrentScene(call), *clone)) {
        call.Fail(ShowsAddedObject(clone->kind) ? noSuchAddedObject : noSuchWorldObject);
        return 0;
    }
    SelectDrawObject(draw, mode, call.Int(0));
    const ObjectPlace place = PlaceOf(*clone);
    draw.drawPosition = place.position;
    draw.drawRotation = place.rotation;
    draw.drawScale = clone->scale;
    return 0;
}

template <int mesh>
int32_t SelectDrawnMesh(ScriptCall& call) {
    SelectDrawObject(DrawOf(call), DrawObjectMode::Added, mesh);
    return 0;
}

int32_t SelectTextEdges(ScriptCall& call) {
    SelectDrawObject(DrawOf(call), DrawObjectMode::Added,
                     call.Int(0) != 0 ? drawnWholeTextEdges : drawnTextEdges);
    return 0;
}

// ---- Placing

template <Vec3 DrawSequence::*field>
int32_t SetNumbers(ScriptCall& call) {
    DrawOf(call).*field = VectorFrom(call, 0);
    return 0;
}

template <Vec3 DrawSequence::*field>
int32_t SetVector(ScriptCall& call) {
    DrawOf(call).*field = call.Vector(0);
    return 0;
}

int32_t SetMatrix(ScriptCall& call) {
    DrawOf(call).drawMatrix = call.Matrix(0);
    return 0;
}

int32_t CalculateMatrix(ScriptCall& call) {
    DrawSequence& draw = DrawOf(call);
    draw.drawMatrix = Mat4();
    Mat4ScaleVec(draw.drawMatrix, draw.drawScale);
    Mat4RotateEulerDegreesVec(draw.drawMatrix, draw.drawRotation);
    Mat4TranslateVec(draw.drawMatrix, draw.drawPosition);
    return 0;
}

// ---- Drawing the selected object

// A buffer, and which part of it.
struct DrawnBuffer {
    std::shared_ptr<VertexBuffer> buffer; // null: there is nothing to draw
    bool isWhole = false;                 // all triangles, whatever its draw count says
};

std::shared_ptr<VertexBuffer> VoxelBufferOf(const ScriptCall& call, SceneRecord& scene) {
    constexpr int flags = 2097293;
    if (scene.voxelObject == nullptr) {
        return nullptr;
    }
    Object3D& mesh = *scene.voxelObject;
    if (scene.voxelBuffer == nullptr || mesh.changed) {
        ComputeVertexNormals(mesh);
        scene.voxelBuffer = CreateVertexBufferFromObject(DeviceOf(call), mesh, flags);
        mesh.changed = false;
    }
    return scene.voxelBuffer;
}

DrawnBuffer FindAddedBuffer(const ScriptCall& call, SceneRecord& scene, int object) {
    if (object == drawnVoxelObject) {
        return {VoxelBufferOf(call, scene)};
    }
    if (object < 0) {
        const bool isWhole = object == drawnWholeTextEdges;
        const auto& meshes = RunShare<DrawnMeshes>(call).meshes;
        const auto found = meshes.find(isWhole ? drawnTextEdges : object);
        return {found != meshes.end() ? found->second : nullptr, isWhole};
    }
    return {IsAddedObject(scene, object) ? scene.addedStates[object].buffer : nullptr};
}

const Skeleton* ReadySkeleton(const SceneRecord& scene, int object) {
    const Skeleton* skeleton =
        IsWorldObject(scene, object) ? scene.worldSkeletons[object].get() : nullptr;
    return skeleton != nullptr && skeleton->skinned == 1 ? skeleton : nullptr;
}

// Null: it is gone. Each duplicate of a secondary scene has clones of its own.
const Clone* DrawnClone(const ScriptCall& call, const SceneRecord& scene) {
    const DrawSequence& draw = DrawOf(call);
    SecondaryScene* secondary = draw.drawSceneSelector >= 0
                                    ? FindLoadedScene(*call.session, draw.drawSceneSelector)
                                    : nullptr;
    const std::vector<Clone>& clones =
        secondary != nullptr ? ClonesOfSecondaryScene(*call.session, *secondary) : scene.clones;
    const int index = draw.drawObjectIndex;
    return index >= 0 && index < std::ssize(clones) ? &clones[index] : nullptr;
}

DrawnBuffer FindCloneBuffer(const ScriptCall& call, SceneRecord& scene, bool edges) {
    const Clone* clone = DrawnClone(call, scene);
    if (clone == nullptr || !HasSource(scene, *clone)) {
        return {};
    }
    SceneObjectState& state = StateOf(scene, {ShowsAddedObject(clone->kind), clone->source});
    return {edges ? state.shadowBuffer : state.buffer};
}

DrawnBuffer FindDrawnBuffer(const ScriptCall& call, SceneRecord& scene) {
    const DrawSequence& draw = DrawOf(call);
    const int object = draw.drawObjectIndex;
    switch (draw.drawObjectMode) {
        case DrawObjectMode::Added:
            return FindAddedBuffer(call, scene, object);
        case DrawObjectMode::Clone:
        case DrawObjectMode::CloneEdges:
            return FindCloneBuffer(call, scene, draw.drawObjectMode == DrawObjectMode::CloneEdges);
        case DrawObjectMode::World:
            if (!IsWorldObject(scene, object)) {
                return {};
            }
            return {scene.worldStates[object].buffer != nullptr
                        ? scene.worldStates[object].buffer
                        : scene.worldStates[object].plainBuffer};
        case DrawObjectMode::Tree:
            if (ReadySkeleton(scene, object) == nullptr) {
                return {};
            }
            if (scene.worldStates[object].buffer == nullptr) {
                CreateWorldVertexBuffer(scene, object);
            }
            return {scene.worldStates[object].buffer};
        default:
            break;
    }
    if (!IsAddedObject(scene, object)) {
        return {};
    }
    const AddedObjectState& state = scene.addedStates[object];
    return draw.drawObjectMode == DrawObjectMode::Diffuse
               ? DrawnBuffer{state.diffuseBuffer}
               : DrawnBuffer{state.shadowBuffer,
                             draw.drawObjectMode == DrawObjectMode::EdgesSimple};
}

// The effects of the scene that is drawn follow those of the current one.
std::shared_ptr<VertexBuffer> EffectOfDraw(const ScriptCall& call, const SceneRecord& drawn) {
    constexpr int firstOfDrawnScene = 1024;
    const int slot = DrawOf(call).drawShaderSlot;
    const bool isOfDrawn = slot >= firstOfDrawnScene;
    const auto& shaders = isOfDrawn ? drawn.scriptShaders : CurrentScene(call).scriptShaders;
    const auto place = static_cast<size_t>(isOfDrawn ? slot - firstOfDrawnScene : slot);
    return place < shaders.size() ? shaders[place].buffer : nullptr;
}

void SetKeys(VertexBuffer& buffer, const Clone& clone) {
    buffer.firstMorphKey = clone.keyA;
    buffer.secondMorphKey = clone.keyB;
    buffer.interpolant = clone.t;
}

// The figure keeps its own pose.
void GivePaletteOfClone(const ScriptCall& call, SceneRecord& scene, const Clone& clone) {
    Skeleton* skeleton = scene.worldSkeletons[clone.source].get();
    const std::shared_ptr<VertexBuffer> effect = EffectOfDraw(call, scene);
    if (skeleton == nullptr || effect == nullptr) {
        return;
    }
    const std::vector<Bone> pose = skeleton->bones;
    const std::vector<Mat4> matrices = skeleton->boneMatrices;
    const int cursor = skeleton->poseCursor;
    PoseCloneSkeleton(scene, clone, clone.source);
    ComputeRestPose(*skeleton);
    for (int bone = 0; bone < std::ssize(skeleton->boneMatrices); bone++) {
        Mat4 placed;
        Mat4Multiply(placed, skeleton->boneMatrices[bone], DrawOf(call).drawMatrix);
        SetEffectArray(effect.get(), "PALETTE", bone, placed);
    }
    skeleton->bones = pose;
    skeleton->boneMatrices = matrices;
    skeleton->poseCursor = cursor;
}

// The pose of a clone, and how far an object is between its keys.
void GivePose(const ScriptCall& call, SceneRecord& scene, VertexBuffer& buffer) {
    const DrawSequence& draw = DrawOf(call);
    if (draw.drawObjectMode == DrawObjectMode::Clone ||
        draw.drawObjectMode == DrawObjectMode::CloneEdges) {
        const Clone& clone = *DrawnClone(call, scene);
        if (clone.kind == CloneKind::SkinnedWorldObject) {
            GivePaletteOfClone(call, scene, clone);
        } else if (clone.kind != CloneKind::AddedObject) {
            SetKeys(buffer, clone);
        }
    } else if (draw.drawObjectIndex >= 0 && (buffer.flags & bufferMorph) != 0) {
        SetEffectFloat(EffectOfDraw(call, scene).get(), "Interpolant", buffer.interpolant);
    }
}

// The script's function sets what the effect needs for this draw. It may change anything, so the
// buffer is looked up again.
void DrawSelectedObject(const ScriptCall& call, SceneRecord& scene) {
    RenderDevice& device = DeviceOf(call);
    const DrawnBuffer before = FindDrawnBuffer(call, scene);
    if (before.buffer == nullptr) {
        return;
    }
    GivePose(call, scene, *before.buffer);
    SetWorldMatrix(device, DrawOf(call).drawMatrix);
    RunCallback(*call.session, DrawOf(call).drawShaderFunction);

    const auto [buffer, isWhole] = FindDrawnBuffer(call, scene);
    const std::shared_ptr<VertexBuffer> effect = EffectOfDraw(call, scene);
    if (buffer == nullptr || effect == nullptr) {
        return;
    }
    const ScopedValue count(buffer->drawIndexCount,
                            isWhole ? buffer->indexCount : buffer->drawIndexCount);
    SetCurrentEffectBuffer(device, effect.get());
    SetCurrentVertexBuffer(device, buffer.get());
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
    SetCurrentVertexBuffer(device, nullptr);
}

int32_t DrawSelected(ScriptCall& call) {
    const DrawSequence& draw = DrawOf(call);
    if (draw.drawShaderSlot < 0) {
        return 0;
    }
    Session& session = *call.session;
    SetCurrentDrawHook(DeviceOf(call), nullptr);
    if (draw.drawSceneSelector < 0) {
        const bool isCurrent = draw.drawSceneSelector == mainSceneNumber;
        const std::shared_ptr<SceneRecord> scene =
            KeepScene(session, isCurrent ? &CurrentScene(call) : session.scenes->mainScene.get());
        DrawSelectedObject(call, *scene);
        return 0;
    }
    SecondaryScene* secondary = FindLoadedScene(session, draw.drawSceneSelector);
    if (secondary == nullptr || secondary->scene == nullptr) {
        return -1;
    }
    const std::shared_ptr<SceneRecord> scene = secondary->scene;
    const SceneTablesScope tables(DeviceOf(call), *secondary);
    const SceneLightsScope lights(session, *scene);
    DrawSelectedObject(call, *scene);
    return 0;
}

// ---- Drawing an object as the scene does, in all its light

int32_t DrawAsScene(ScriptCall& call) {
    const std::shared_ptr<SceneRecord> kept = KeepScene(*call.session, &CurrentScene(call));
    SceneRecord& scene = *kept;
    const int object = call.Int(0);
    if (!CheckAddedObject(call, 0, scene)) {
        return 0;
    }
    const DeviceScope scope(*scene.device);
    SetReflectionMatrix(*scene.device, ThreadShare<ReflectionMatrices>(call).builtInReflection);
    ScenePass pass(*call.session->drawing, scene);
    SetPassStates(pass);

    ObjectFrame frame = scene.addedStates[object];
    frame.matrix = AddedObjectMatrix(scene, object);
    DrawAddedObject(pass, scene, object, frame);
    return 0;
}

// ---- Questions

int32_t GetCloneKind(ScriptCall& call) {
    const DrawSequence& draw = DrawOf(call);
    const bool isClone = draw.drawObjectMode == DrawObjectMode::Clone ||
                         draw.drawObjectMode == DrawObjectMode::CloneEdges;
    const SceneRecord* scene = &CurrentScene(call);
    if (draw.drawSceneSelector >= 0) {
        const SecondaryScene* secondary = FindLoadedScene(*call.session, draw.drawSceneSelector);
        scene = secondary != nullptr ? secondary->scene.get() : nullptr;
    }
    const Clone* clone = isClone && scene != nullptr ? DrawnClone(call, *scene) : nullptr;
    return clone != nullptr ? static_cast<int32_t>(clone->kind) : -1;
}

float GetInterpolant(ScriptCall& call) {
    const DrawSequence& draw = DrawOf(call);
    const SceneRecord& scene = CurrentScene(call);
    const bool hasKeys = draw.drawObjectMode != DrawObjectMode::Clone &&
                         draw.drawObjectMode != DrawObjectMode::CloneEdges &&
                         draw.drawObjectMode != DrawObjectMode::Tree;
    const VertexBuffer* buffer = hasKeys && IsAddedObject(scene, draw.drawObjectIndex)
                                     ? scene.addedStates[draw.drawObjectIndex].buffer.get()
                                     : nullptr;
    return buffer != nullptr ? buffer->interpolant : 0;
}

template <ObjectFinder find, bool (*test)(const Object3D&)>
int32_t Test(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    return object != nullptr && test(*object);
}

bool IsReflecting(const Object3D& object) {
    return object.envMapped;
}

bool HasVertexKeys(const Object3D& object) {
    return !object.keys.empty();
}

int32_t TestTree(ScriptCall& call) {
    return FindWorldObject(call, 0) != nullptr &&
           CurrentScene(call).worldSkeletons[call.Int(0)] != nullptr;
}

// ---- Clones that the scene draws

int32_t SwitchClones(ScriptCall& call) {
    CurrentScene(call).drawClones = call.Int(0) != 0;
    return 0;
}

template <int cull>
int32_t SetCloneCulling(ScriptCall& call) {
    CurrentScene(call).currentCloneCull = cull;
    return 0;
}

constexpr ScriptHandler settings[] = {
    {"drawAddedSetWO", Select<FindAddedObject, DrawObjectMode::Added>},
    {"drawAddedSetDiffuseWO", Select<FindAddedObject, DrawObjectMode::Diffuse>},
    {"drawAddedSetWOEdges", Select<FindAddedObject, DrawObjectMode::Edges>},
    {"drawAddedSetWOEdgesSimple", Select<FindAddedObject, DrawObjectMode::EdgesSimple>},
    {"drawWorldSetWO", Select<FindWorldObject, DrawObjectMode::World>},
    {"drawMainSceneAddedSetWO", SelectOfMainScene},
    {"drawCloneSetWO", SelectClone<DrawObjectMode::Clone>},
    {"drawCloneEdgesSetWO", SelectClone<DrawObjectMode::CloneEdges>},
    {"drawAddedSet3DText", SelectDrawnMesh<drawnText>},
    {"drawAddedSet3DTextEdges", SelectTextEdges},
    {"drawAddedSetMetaball", SelectDrawnMesh<drawnMetaballs>},
    {"drawAddedSetVolum", SelectDrawnMesh<drawnVolume>},
    {"drawAddedSetPosition", SetNumbers<&DrawSequence::drawPosition>},
    {"drawAddedSetPositionV", SetVector<&DrawSequence::drawPosition>},
    {"drawAddedSetRotation", SetNumbers<&DrawSequence::drawRotation>},
    {"drawAddedSetRotationV", SetVector<&DrawSequence::drawRotation>},
    {"drawAddedSetScale", SetNumbers<&DrawSequence::drawScale>},
    {"drawAddedSetScaleV", SetVector<&DrawSequence::drawScale>},
    {"drawAddedSetMatrix", SetMatrix},
    {"drawAddedCalculateMatrix", CalculateMatrix},
    {"drawCloneGetType", GetCloneKind},
    {"drawAddedGetInterpolant", GetInterpolant},
    {"drawAddedIsEnvMapping", Test<FindAddedMesh, IsReflecting>},
    {"drawAddedIsGlass", Test<FindAddedMesh, IsGlass>},
    {"drawAddedIsMorph", Test<FindAddedMesh, HasVertexKeys>},
    {"drawWorldIsMorph", Test<FindWorldObject, HasVertexKeys>},
    {"drawWorldIsTree", TestTree},
    {"toggleDrawClones", SwitchClones},
    {"actualCloneCullCW", SetCloneCulling<1>},
    {"actualCloneCullCCW", SetCloneCulling<2>},
    {"actualCloneCullOFF", SetCloneCulling<3>},
};

constexpr ScriptHandler draws[] = {
    {"drawAddedDraw", DrawSelected},
    {"drawAdded", DrawAsScene},
    {"drawAddedExt", DrawAsScene},
};

} // namespace

void BindDrawingDrawnObjectFunctions(Session& session) {
    BindHandlers(session, settings);
    BindHandlers(session, draws, Gate::Device);
}
