// One clone: its place, its values, and how it is drawn.

#include <unordered_map>

#include "engine/mesh/measures.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/clones/clone_table.h"

namespace {

// The handler of a function whose first argument is a clone. `work` gives the result, or nothing.
template <auto work>
auto OfClone(ScriptCall& call) {
    using Given = decltype(work(call, std::declval<Clone&>()));
    using Result = std::conditional_t<std::is_same_v<Given, float>, float, int32_t>;
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return Result{-1};
    }
    if constexpr (std::is_void_v<Given>) {
        work(call, *clone);
        return Result{0};
    } else {
        return static_cast<Result>(work(call, *clone));
    }
}

// ---- Fields

// From the second argument on: a vector, three numbers, or one for all three.
Vec3 GivenVector(const ScriptCall& call) {
    return call.Kind(1) == ScriptKind::Structure ? call.Vector(1)
           : call.count == 2                     ? Vec3{1, 1, 1} * call.Float(1)
                                                 : VectorFrom(call, 1);
}

template <Vec3 Clone::*field>
void SetVector(const ScriptCall& call, Clone& clone) {
    clone.*field = GivenVector(call);
}

// Where it stands, also if a body moves it.
template <Vec3 ObjectPlace::*part>
void GetPlace(const ScriptCall& call, Clone& clone) {
    call.SetVector(1, PlaceOf(clone).*part);
}

template <Vec3 Clone::*field>
void GetVector(const ScriptCall& call, Clone& clone) {
    call.SetVector(1, clone.*field);
}

template <auto field>
auto Get(const ScriptCall&, Clone& clone) {
    return clone.*field;
}

template <auto field>
void Set(const ScriptCall& call, Clone& clone) {
    clone.*field = call.Int(1);
}

template <auto values>
auto GetValue(const ScriptCall& call, Clone& clone) {
    const auto* value = ElementAt(call, 1, clone.*values);
    return value != nullptr ? *value : 0;
}

void SetWholeValue(const ScriptCall& call, Clone& clone) {
    if (int* value = ElementAt(call, 1, clone.values)) {
        *value = call.Int(2);
    }
}

void SetFloatValue(const ScriptCall& call, Clone& clone) {
    if (float* value = ElementAt(call, 1, clone.floatValues)) {
        *value = call.Float(2);
    }
}

// ---- Places

template <bool withScale>
void PlaceWithHeading(const ScriptCall& call, Clone& clone) {
    clone.position = call.Vector(1);
    clone.rotation = {0, call.Float(2), 0};
    if (withScale) {
        clone.scale = Vec3{1, 1, 1} * call.Float(3);
    }
}

// A run share of each scene: how far down sources reach, each with the stamp of its shape.
struct SourceDepths {
    struct Depth {
        uint64_t stamp = 0;
        float lowestY = 0;
    };
    std::unordered_map<ObjectId, Depth> ofObject;
};

// Its box is as old as the last calculateAll.
float LowestY(SceneRecord& scene, int object) {
    const ObjectRef shown = ShownObject(scene, {true, object});
    const uint64_t stamp = scene.addedObjects[shown.index]->changed.Stamp();
    SourceDepths::Depth& depth =
        SceneRunShare<SourceDepths>(scene).ofObject[StateOf(scene, shown).id];
    if (depth.stamp != stamp) {
        const Object3D& mesh = ObjectOf(scene, shown);
        depth = {stamp, mesh.vertices.empty() ? 0 : MaxVertexY(mesh)};
    }
    return depth.lowestY;
}

// Only the clones of added objects without keys are lifted onto the point.
void PlaceOnGround(const ScriptCall& call, Clone& clone) {
    SceneRecord& scene = CurrentScene(call);
    if (clone.kind != CloneKind::AddedObject) {
        clone.position = GivenVector(call);
    } else if (IsAddedObject(scene, clone.source)) {
        clone.position = GivenVector(call) - Vec3{0, LowestY(scene, clone.source), 0};
    } else {
        call.Fail(noSuchAddedObject);
    }
}

void SetHeight(const ScriptCall& call, Clone& clone) {
    clone.height = call.Float(1) >= 0 ? call.Float(1) : SourceRadius(CurrentScene(call), clone);
}

template <bool withHeight>
float GetPositionAndDistance(const ScriptCall& call, Clone& clone) {
    const Vec3 position = PlaceOf(clone).position;
    call.SetVector(1, position);
    const Vec3 way = position - call.Vector(2);
    return Vec3Length({way.x, withHeight ? way.y : 0, way.z});
}

int FindRoom(const ScriptCall& call, Clone& clone) {
    return FindWorldObjectInsider(CurrentScene(call), PlaceOf(clone).position);
}

// ---- What is in view

float GetRadius(const ScriptCall& call, Clone& clone) {
    return SourceRadius(CurrentScene(call), clone);
}

bool IsInView(const ScriptCall& call, Clone& clone) {
    const SceneRecord& scene = CurrentScene(call);
    const Object3D* source = SourceOfClone(scene, clone);
    const bool isMeasured = source != nullptr && source->radius >= 0;
    const auto [place, radius] = isMeasured
                                     ? BallOfClone(scene, clone, CloneMatrix(scene, clone))
                                     : PosedBall{PlaceOf(clone).position, GetRadius(call, clone)};
    return TestSphereOcclusion(scene, place, radius);
}

// All clones of an object share what is measured of it, the first time only.
void TestOwnSphere(const ScriptCall& call, Clone& clone) {
    SceneRecord& scene = CurrentScene(call);
    const std::optional<ObjectRef> source = SourceRefOfClone(scene, clone);
    if (!source) {
        return;
    }
    CloneOcclusionBox& measured = StateOf(scene, *source).cloneOcclusion;
    if (!measured.computed) {
        Object3D& mesh = MeshOf(scene, *source);
        const float radius =
            mesh.sphereRadius > 0 ? mesh.sphereRadius : ComputeBoundingSphere(mesh);
        measured = {true, radius, mesh.sphereCentre};
    }
    clone.optimizedOcclusion = true;
    clone.boxOffset = measured.centre;
    clone.visibilityRadius = measured.size * call.Float(1);
}

constexpr ScriptHandler handlers[] = {
    {"setClonePosition", OfClone<SetVector<&Clone::position>>},
    {"setClonePositionV", OfClone<SetVector<&Clone::position>>},
    {"setCloneRotation", OfClone<SetVector<&Clone::rotation>>},
    {"setCloneRotationV", OfClone<SetVector<&Clone::rotation>>},
    {"setCloneScale", OfClone<SetVector<&Clone::scale>>},
    {"setCloneScaleS", OfClone<SetVector<&Clone::scale>>},
    {"setClonePositionBOT", OfClone<PlaceWithHeading<false>>},
    {"setClonePositionBOTScale", OfClone<PlaceWithHeading<true>>},
    {"setClonePositionGround", OfClone<PlaceOnGround>},
    {"setClonePositionGroundV", OfClone<PlaceOnGround>},
    {"setCloneHeight", OfClone<SetHeight>},
    {"getClonePosition", OfClone<GetPlace<&ObjectPlace::position>>},
    {"getCloneRotation", OfClone<GetPlace<&ObjectPlace::rotation>>},
    {"getCloneScale", OfClone<GetVector<&Clone::scale>>},
    {"getClonePositionFullDistance", OfClone<GetPositionAndDistance<true>>},
    {"getClonePositionDistance", OfClone<GetPositionAndDistance<false>>},
    {"getCloneWO", OfClone<Get<&Clone::source>>},
    {"getCloneType", OfClone<Get<&Clone::kind>>},
    {"getCloneKey1", OfClone<Get<&Clone::keyA>>},
    {"getCloneKey2", OfClone<Get<&Clone::keyB>>},
    {"getCloneInterpolate", OfClone<Get<&Clone::t>>},
    {"getCloneTag", OfClone<Get<&Clone::insider>>},
    {"getCloneTagCalc", OfClone<FindRoom>},
    {"getCloneVisible", OfClone<Get<&Clone::visible>>},
    {"getCloneVisibleCalc", OfClone<IsInView>},
    {"getCloneRadius", OfClone<GetRadius>},
    {"getCloneValue", OfClone<GetValue<&Clone::values>>},
    {"getCloneFloatValue", OfClone<GetValue<&Clone::floatValues>>},
    {"getCloneParam", OfClone<Get<&Clone::param>>},
    {"setCloneValue", OfClone<SetWholeValue>},
    {"setCloneFloatValue", OfClone<SetFloatValue>},
    {"setCloneParam", OfClone<Set<&Clone::param>>},
    {"setCloneForceDraw", OfClone<Set<&Clone::forceDraw>>},
    {"setCloneDrawEnviro", OfClone<Set<&Clone::drawEnviroOn>>},
    {"setCloneOptimizedOclusion", OfClone<TestOwnSphere>},
};

} // namespace

void BindClonesCloneFunctions(Session& session) {
    BindHandlers(session, handlers);
}
