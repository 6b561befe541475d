// Tags, visibility and flags of objects, and which one is the current object.

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/objects/shown_meshes.h"
#include "platform/basics/utf8.h"

namespace {

constexpr Table world = Table::World, added = Table::Added;

template <Table table>
SceneObjectState* FindState(const ScriptCall& call) {
    return findObject<table>(call, 0) != nullptr
               ? &StateOf(CurrentScene(call), RefOf(table, call.Int(0)))
               : nullptr;
}

// Calls visit(number, object, state).
template <class Visit>
int32_t ForEachObject(const ScriptCall& call, Table table, Visit visit) {
    SceneRecord& scene = CurrentScene(call);
    for (int i = 0; i < ObjectCount(scene, table); i++) {
        visit(i, ObjectOf(scene, table, i), StateOf(scene, RefOf(table, i)));
    }
    return 0;
}

bool IsInView(const SceneRecord& scene, Table table, int index) {
    return table == added ? IsAddedObjectInView(scene, index) : IsWorldObjectInView(scene, index);
}

template <Table table, auto field>
int32_t GetField(ScriptCall& call) {
    const SceneObjectState* state = FindState<table>(call);
    return state != nullptr ? state->*field : 0;
}

// ---- Tags

template <Table table>
int32_t SetTag(ScriptCall& call) {
    if (SceneObjectState* state = FindState<table>(call)) {
        state->tag = call.Int(1);
    }
    return 0;
}

template <Table table>
int32_t ResetTags(ScriptCall& call) {
    return ForEachObject(call, table,
                         [](int, const Object3D&, SceneObjectState& state) { state.tag = 0; });
}

template <Table table>
int32_t TagByName(ScriptCall& call) {
    return ForEachObject(
        call, table,
        [&, name = ToUtf8(call.Text(0))](int, const Object3D& object, SceneObjectState& state) {
            state.tag = object.name == name ? call.Int(1) : state.tag;
        });
}

template <Table table>
int32_t TagAroundPoint(ScriptCall& call) {
    return ForEachObject(
        call, table,
        [point = call.Vector(0)](int, const Object3D& object, SceneObjectState& state) {
            if ((table == world || state.visible) &&
                Vec3Length(StandingPosition(object) - point) < state.drawRadius) {
                state.tag = 1;
            }
        });
}

template <Table table, bool visible>
int32_t TagInView(ScriptCall& call) {
    return ForEachObject(call, table, [&](int index, const Object3D&, SceneObjectState& state) {
        if (VisibleByte(CurrentScene(call), state) == (visible ? 1 : 0) &&
            IsInView(CurrentScene(call), table, index)) {
            state.tag = call.Int(0);
        }
    });
}

// ---- Visibility and flags

template <Table table>
int32_t ToggleVisible(ScriptCall& call) {
    if (SceneObjectState* state = FindState<table>(call)) {
        SetVisibleByte(CurrentScene(call), *state, static_cast<uint8_t>(call.Int(1)));
    }
    return 0;
}

template <Table table>
int32_t GetVisible(ScriptCall& call) {
    const SceneObjectState* state = FindState<table>(call);
    return state != nullptr ? VisibleByte(CurrentScene(call), *state) : 0;
}

template <Table table>
int32_t ToggleGroupVisible(ScriptCall& call) {
    return ForEachObject(call, table, [&](int, const Object3D& object, SceneObjectState& state) {
        if (object.sceneId == call.Int(0)) {
            SetVisibleByte(CurrentScene(call), state, static_cast<uint8_t>(call.Int(1)));
        }
    });
}

template <Table table>
int32_t TestInView(ScriptCall& call) {
    return FindState<table>(call) != nullptr && IsInView(CurrentScene(call), table, call.Int(0));
}

template <Table table>
int32_t IsAnimated(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    return FindState<table>(call) != nullptr
               ? (table == added ? scene.addedAnimated : scene.worldAnimated)[call.Int(0)]
               : 0;
}

int32_t GetStatus(ScriptCall& call) {
    const Object3D* object = WorldObjectAt(call, 0);
    return object != nullptr ? object->status : -1;
}

int32_t HasLowerDetail(ScriptCall& call) {
    const Object3D* object = FindAddedMesh(call, 0);
    return object != nullptr && object->lod != nullptr;
}

int32_t IsEnvMapped(ScriptCall& call) {
    const Object3D* object = FindAddedMesh(call, 0);
    return object != nullptr && object->envMapped;
}

enum class Surface { Basic, EnvMapped, Glass };

template <Surface surface>
int32_t SetSurface(ScriptCall& call) {
    constexpr int glassBit = 4;
    const Object3D* shown = FindAddedMesh(call, 0);
    if (shown == nullptr) {
        return 0;
    }
    const bool reflects = surface == Surface::EnvMapped;
    const int status = (shown->status & ~glassBit) | (surface == Surface::Glass ? glassBit : 0);
    if (shown->envMapped != reflects || shown->status != status) {
        Object3D& object = *FindAddedMeshToChange(call, 0);
        object.envMapped = reflects;
        object.status = status;
    }
    return 0;
}

int32_t SetShapeKind(ScriptCall& call) {
    if (AddedObjectState* state = ElementAt(call, 0, CurrentScene(call).addedStates)) {
        state->scriptTag = static_cast<uint8_t>(call.Int(1));
    }
    return 0;
}

// ---- The current object

template <Table table>
int32_t Select(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const ObjectRef object = RefOf(table, call.Int(0));
    if (!ObjectExists(scene, object)) {
        return -1;
    }
    SelectCurrentObject(call, scene, object);
    ObjectOf(scene, object).changed = true;
    return 0;
}

int32_t GetFaceTag(ScriptCall& call) {
    const Object3D* object = CurrentMeshOf(call);
    const ObjectFace* face = object != nullptr ? ElementAt(call, 0, object->faces) : nullptr;
    return face != nullptr ? face->tag : -1;
}

int32_t ResetFaceTags(ScriptCall& call) {
    Object3D* object = CurrentMeshToChange(call);
    if (object == nullptr) {
        return -1;
    }
    for (ObjectFace& face : object->faces) {
        face.tag = 0;
    }
    return 0;
}

int32_t TurnInsideOut(ScriptCall& call) {
    Object3D* object = CurrentMeshToChange(call);
    if (object == nullptr) {
        return -1;
    }
    InvertFaceOrientationAndNormals(*object);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setTagWorld", SetTag<world>},
    {"setTagAdded", SetTag<added>},
    {"getTagWorld", GetField<world, &SceneObjectState::tag>},
    {"getTagAdded", GetField<added, &SceneObjectState::tag>},
    {"resetTagWorld", ResetTags<world>},
    {"resetTagAdded", ResetTags<added>},
    {"tagWorldName", TagByName<world>},
    {"tagAddedName", TagByName<added>},
    {"tagWorldCloser", TagAroundPoint<world>},
    {"tagAddedCloser", TagAroundPoint<added>},
    {"setTagWorldVisible", TagInView<world, true>},
    {"setTagAddedVisible", TagInView<added, true>},
    {"setTagWorldOcclusionNonVisible", TagInView<world, false>},
    {"setTagAddedOcclusionNonVisible", TagInView<added, false>},
    {"toggleWorldVisible", ToggleVisible<world>},
    {"toggleAddedVisible", ToggleVisible<added>},
    {"groupWorldVisible", ToggleGroupVisible<world>},
    {"groupAddedVisible", ToggleGroupVisible<added>},
    {"isWorldVisible", GetVisible<world>},
    {"isAddedVisible", GetVisible<added>},
    {"testOcclusionWorld", TestInView<world>},
    {"testOcclusionAdded", TestInView<added>},
    {"isWorldAnimated", IsAnimated<world>},
    {"isAddedAnimated", IsAnimated<added>},
    {"getWOStatus", GetStatus},
    {"hasAddedLOD", HasLowerDetail},
    {"isAddedEnvMapping", IsEnvMapped},
    {"setAddedBasic", SetSurface<Surface::Basic>},
    {"setAddedEnvMapping", SetSurface<Surface::EnvMapped>},
    {"setAddedGlass", SetSurface<Surface::Glass>},
    {"setAddedTag", SetShapeKind},
    {"selectWorldObject", Select<world>},
    {"selectObject", Select<added>},
    {"getTag", GetFaceTag},
    {"resetTag", ResetFaceTags},
    {"inverseOrientation", TurnInsideOut},
};

} // namespace

void BindObjectsObjectStateFunctions(Session& session) {
    BindHandlers(session, handlers);
}
