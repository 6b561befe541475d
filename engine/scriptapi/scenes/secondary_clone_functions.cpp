// The clones of secondary scenes, and their objects in the draws that scripts make themselves.

#include "engine/game/draw_sequence.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/scenes/secondary_handlers.h"

namespace {

std::vector<Clone>& ClonesOf(const ScriptCall& call, SecondaryScene& secondary) {
    return ClonesOfSecondaryScene(*call.session, secondary);
}

// For functions whose second argument is a clone of the scene that the first one names.
template <auto work>
auto OfClone(ScriptCall& call) {
    using Result = decltype(work(call, std::declval<Clone&>()));
    SecondaryScene* secondary = FindSecondary(call, 0);
    Clone* clone =
        secondary != nullptr ? FindElement(call, 1, ClonesOf(call, *secondary)) : nullptr;
    return clone != nullptr ? work(call, *clone) : Result{-1};
}

// ---- Fields

template <auto field>
auto Get(const ScriptCall&, Clone& clone) {
    return clone.*field;
}

// Where it stands, also if a body moves it.
template <Vec3 ObjectPlace::*part>
int32_t GetPlace(const ScriptCall& call, Clone& clone) {
    call.SetVector(2, PlaceOf(clone).*part);
    return 0;
}

template <Vec3 Clone::*field>
int32_t GetVector(const ScriptCall& call, Clone& clone) {
    call.SetVector(2, clone.*field);
    return 0;
}

template <Vec3 Clone::*field>
int32_t SetVector(const ScriptCall& call, Clone& clone) {
    clone.*field = call.Kind(2) == ScriptKind::Structure ? call.Vector(2) : VectorFrom(call, 2);
    return 0;
}

template <bool Clone::*field>
int32_t Switch(const ScriptCall& call, Clone& clone) {
    clone.*field = call.Int(2) != 0;
    return 0;
}

template <int Clone::*slot, const ScriptFunction* Clone::*function>
int32_t SetShader(const ScriptCall& call, Clone& clone) {
    const ScriptShader* shader = ElementAt(call, 2, SceneAt(call, 0)->scriptShaders);
    if (shader == nullptr) {
        return -1;
    }
    if (shader->buffer != nullptr) {
        clone.*slot = call.Int(2);
        clone.*function = NamedFunction(call, 3);
    }
    return 0;
}

// ---- The table

// Its place and its body stay.
void AssignSource(Clone& clone, Clone fresh) {
    fresh.position = clone.position;
    fresh.rotation = clone.rotation;
    fresh.scale = clone.scale;
    fresh.visibilityRadius = clone.visibilityRadius;
    fresh.boxOffset = clone.boxOffset;
    fresh.drawEnviroOn = clone.drawEnviroOn;
    fresh.onlyShadow = clone.onlyShadow;
    fresh.palette = std::move(clone.palette);
    fresh.prop = std::move(clone.prop);
    fresh.method = clone.method;
    clone = std::move(fresh);
}

template <CloneKind kind>
int32_t SetSource(ScriptCall& call, SecondaryScene& secondary) {
    const ObjectRef source = {ShowsAddedObject(kind), call.Int(2)};
    if (!CheckIndex(call, 1, maximumClones) ||
        !(source.added ? CheckAddedObject : CheckWorldObject)(call, 2, *secondary.scene)) {
        return -1;
    }
    const Object3D& mesh = MeshOf(*secondary.scene, source);
    if (kind != CloneKind::AddedObject &&
        mesh.keys.empty() != (kind == CloneKind::SkinnedWorldObject)) {
        return 0;
    }
    std::vector<Clone>& clones = ClonesOf(call, secondary);
    clones.resize(std::max<size_t>(clones.size(), call.Int(1) + 1));
    AssignSource(clones[call.Int(1)],
                 {.source = source.index,
                  .kind = kind,
                  .height = mesh.radius >= 0 ? mesh.radius : ObjectRadius(mesh)});
    return 0;
}

int32_t CountClones(ScriptCall& call, SecondaryScene& secondary) {
    return static_cast<int32_t>(ClonesOf(call, secondary).size());
}

void ResetClones(ScriptCall& call, SecondaryScene& secondary) {
    ClonesOf(call, secondary).clear();
}

int32_t ResetAllClones(ScriptCall& call) {
    ResetObjectDrawSlots(CurrentScene(call));
    for (const auto& secondary : call.session->scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            ResetObjectDrawSlots(*secondary->scene);
        }
    }
    return 0;
}

void SwitchCloneDraws(ScriptCall& call, SecondaryScene& secondary) {
    secondary.scene->drawClones = call.Int(1) != 0;
}

void SwitchOwnClones(ScriptCall& call, SecondaryScene& secondary) {
    secondary.savedViewValid = call.Int(1) != 0;
}

// ---- Switches of the current scene

enum Reflected { reflectSecondaries, reflectClones };

template <Reflected what>
int32_t SwitchReflection(ScriptCall& call) {
    CurrentScene(call).reflectionSetup[what] = call.Int(0) != 0;
    return 0;
}

int32_t SetSecondStatus(ScriptCall& call) {
    if (Object3D* object = FindAddedObject(call, 0)) {
        object->status2 = call.Int(1);
    }
    return 0;
}

// ---- Draws of scripts

template <DrawObjectMode mode>
int32_t SelectForDraw(ScriptCall& call) {
    DrawSequence& draw = ThreadShare<DrawSequence>(call);
    SelectDrawObject(draw, mode, call.Int(1), call.Int(0));
    SecondaryScene* secondary = SecondaryAt(call, 0);
    if (secondary == nullptr) {
        return 0;
    }
    if (mode == DrawObjectMode::Clone || mode == DrawObjectMode::CloneEdges) {
        const Clone* clone = FindElement(call, 1, ClonesOf(call, *secondary));
        if (clone == nullptr) {
            return -1;
        }
        const ObjectPlace place = PlaceOf(*clone);
        draw.drawPosition = place.position;
        draw.drawRotation = place.rotation;
        draw.drawScale = clone->scale;
        return 0;
    }
    if (!CheckIndex(call, 1, AddedObjectCount(*secondary->scene))) {
        return -1;
    }
    const ObjectPlace place = PlaceOf(*secondary->scene->addedObjects[call.Int(1)]);
    draw.drawPosition = place.position;
    draw.drawRotation = place.rotation;
    draw.drawScale = {1, 1, 1};
    return 0;
}

int32_t CalculateDrawMatrix(ScriptCall& call) {
    DrawSequence& draw = ThreadShare<DrawSequence>(call);
    Mat4 scale, rotation, placement;
    Mat4Scale(scale, draw.drawScale.x, draw.drawScale.y, draw.drawScale.z);
    Mat4RotateEulerDegreesVec(rotation, draw.drawRotation);
    Mat4Multiply(placement, scale, rotation);
    Mat4TranslateVec(placement, draw.drawPosition);
    Mat4Multiply(draw.drawMatrix, placement, call.Matrix(0));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"getSecondaryClonePosition", OfClone<GetPlace<&ObjectPlace::position>>},
    {"getSecondaryCloneRotation", OfClone<GetPlace<&ObjectPlace::rotation>>},
    {"getSecondaryCloneScale", OfClone<GetVector<&Clone::scale>>},
    {"getSecondaryCloneKey1", OfClone<Get<&Clone::keyA>>},
    {"getSecondaryCloneKey2", OfClone<Get<&Clone::keyB>>},
    {"getSecondaryCloneInterpolate", OfClone<Get<&Clone::t>>},
    {"setSecondaryClonePosition", OfClone<SetVector<&Clone::position>>},
    {"setSecondaryClonePositionValues", OfClone<SetVector<&Clone::position>>},
    {"setSecondaryCloneRotation", OfClone<SetVector<&Clone::rotation>>},
    {"setSecondaryCloneRotationValues", OfClone<SetVector<&Clone::rotation>>},
    {"setSecondaryCloneScale", OfClone<SetVector<&Clone::scale>>},
    {"setSecondaryCloneScaleValues", OfClone<SetVector<&Clone::scale>>},
    {"setSecondaryCloneShadow", OfClone<Switch<&Clone::castShadow>>},
    {"setSecondaryCloneDrawEnviro", OfClone<Switch<&Clone::drawEnviroOn>>},
    {"setSecondaryCloneShader", OfClone<SetShader<&Clone::shader, &Clone::shaderFunction>>},
    {"setSecondaryCloneShaderShadowed",
     OfClone<SetShader<&Clone::shadowShader, &Clone::shadowShaderFunction>>},
    {"setSecondaryCloneWO", OfSecondary<SetSource<CloneKind::SkinnedWorldObject>>},
    {"setSecondaryCloneWOAsMorph", OfSecondary<SetSource<CloneKind::KeyedWorldObject>>},
    {"setSecondaryCloneWOAsAdditionnal", OfSecondary<SetSource<CloneKind::AddedObject>>},
    {"setSecondaryCloneWOAddedAsMorph", OfSecondary<SetSource<CloneKind::KeyedAddedObject>>},
    {"getSecondaryNumClones", OfSecondary<CountClones>},
    {"resetSecondaryClones", OfSecondary<ResetClones>},
    {"resetAllScenesClones", ResetAllClones},
    {"secondarySceneDrawClones", OfSecondary<SwitchCloneDraws>},
    {"secondarySceneDuplicateClones", OfSecondary<SwitchOwnClones>},
    {"setupDrawReflectionsClones", SwitchReflection<reflectClones>},
    {"setupDrawReflectionsSecondaries", SwitchReflection<reflectSecondaries>},
    {"setAddedSecondary", SetSecondStatus},
    {"drawSecondaryAddedSetWO", SelectForDraw<DrawObjectMode::Added>},
    {"drawSecondaryAddedEdgesSetWO", SelectForDraw<DrawObjectMode::Edges>},
    {"drawSecondaryCloneSetWO", SelectForDraw<DrawObjectMode::Clone>},
    {"drawSecondaryCloneEdgesSetWO", SelectForDraw<DrawObjectMode::CloneEdges>},
    {"drawAddedCalculateMatrixSecondary", CalculateDrawMatrix},
};

} // namespace

void BindScenesSecondaryCloneFunctions(Session& session) {
    BindHandlers(session, handlers);
}
