// Effects of scripts in the place of the built-in ones that objects, or all faces with a texture,
// are drawn with.

#include "engine/render/render_device.h"
#include "engine/scene/scene_drawing.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

using Context = std::shared_ptr<VertexBuffer> ShaderContexts::*;
using C = ShaderContexts;

// ---- Where the contexts of a call's first argument are

template <class State>
using StateFinder = State* (*)(const ScriptCall&, int argument);

ShaderContexts& ContextsOf(std::unique_ptr<ShaderContexts>& owner) {
    if (owner == nullptr) {
        owner = std::make_unique<ShaderContexts>();
    }
    return *owner;
}

template <auto findState, Context context>
int32_t SetLightContext(ScriptCall& call) {
    SceneObjectState* object = findState(call, 0);
    if (object == nullptr) {
        return 0;
    }
    const ScriptShader* shader = FindShader(call, 1);
    if (shader == nullptr) {
        return -1;
    }
    ContextsOf(object->shaderContexts).*context = shader->buffer;
    if (context == &C::ambient) {
        object->ambientPass = true;
    }
    return 0;
}

// A negative number takes the effect away.
template <auto findState, Context context>
int32_t SetGeometryContext(ScriptCall& call) {
    if (call.Int(1) >= 0) {
        return SetLightContext<findState, context>(call);
    }
    SceneObjectState* object = findState(call, 0);
    if (object != nullptr && object->shaderContexts != nullptr) {
        (*object->shaderContexts.*context).reset();
    }
    return 0;
}

template <auto findState>
int32_t SkipAmbientPass(ScriptCall& call) {
    if (SceneObjectState* object = findState(call, 0)) {
        ContextsOf(object->shaderContexts).ambient.reset();
        object->ambientPass = false;
    }
    return 0;
}

template <auto findState>
int32_t ResetObject(ScriptCall& call) {
    if (SceneObjectState* object = findState(call, 0)) {
        object->shaderContexts.reset();
        object->ambientPass = true;
    }
    return 0;
}

template <auto findState, Vec4 SceneObjectState::*field>
int32_t SetParameters(ScriptCall& call) {
    if (SceneObjectState* object = findState(call, 0)) {
        object->*field = {call.Float(1), call.Float(2), call.Float(3), call.Float(4)};
    }
    return 0;
}

// ---- Textures

template <Context context>
int32_t SetMaterialContext(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 1);
    if (shader == nullptr || FindTextureSlot(call, 0) == nullptr) {
        return -1;
    }
    auto& materials = CurrentScene(call).materialShaderContexts;
    const auto texture = static_cast<size_t>(call.Int(0));
    if (materials.size() <= texture) {
        materials.resize(texture + 1);
    }
    ContextsOf(materials[texture]).*context = shader->buffer;
    return 0;
}

int32_t ResetMaterial(ScriptCall& call) {
    if (FindTextureSlot(call, 0) == nullptr) {
        return -1;
    }
    std::unique_ptr<ShaderContexts>* owner =
        ElementAt(call, 0, CurrentScene(call).materialShaderContexts);
    if (owner == nullptr || *owner == nullptr) {
        return -1;
    }
    ShaderContexts kept;
    kept.zBuffer = (*owner)->zBuffer;
    kept.zBufferMapping = (*owner)->zBufferMapping;
    kept.edgesDG = (*owner)->edgesDG;
    **owner = std::move(kept);
    return 0;
}

int32_t SetSameShaderForLod(ScriptCall& call) {
    CurrentScene(call).sameShaderForLod = call.Int(0) != 0;
    return 0;
}

constexpr auto world = FindWorldState;
constexpr auto added = FindAddedState;

constexpr ScriptHandler handlers[] = {
    {"setWorldShaderContextAmbient", SetLightContext<world, &C::ambient>},
    {"setWorldShaderContextLight", SetLightContext<world, &C::light>},
    {"setWorldShaderContextLightSpotMapping", SetLightContext<world, &C::lightSpotMapping>},
    {"setWorldShaderContextDaylight", SetLightContext<world, &C::daylight>},
    {"setWorldShaderContextLightAndAmbient", SetLightContext<world, &C::lightAndAmbient>},
    {"setWorldShaderContextLightShadowOne", SetLightContext<world, &C::lightShadowOne>},
    {"setWorldShaderContextLightShadowFourty", SetLightContext<world, &C::lightShadowFourty>},
    {"setWorldShaderContextLightShadowSpotlight", SetLightContext<world, &C::lightShadowSpotlight>},
    {"setWorldShaderContextLightShadowSpot", SetLightContext<world, &C::lightShadowSpot>},
    {"setWorldShaderContextAmbientNull", SkipAmbientPass<world>},
    {"setWorldShaderContextZBuffer", SetGeometryContext<world, &C::zBuffer>},
    {"setWorldShaderContextZBufferMapping", SetGeometryContext<world, &C::zBufferMapping>},
    {"setWorldPSParam", SetParameters<world, &SceneObjectState::psParams>},
    {"setWorldVSParam", SetParameters<world, &SceneObjectState::vsParams>},
    {"resetWorldShaderContext", ResetObject<world>},

    {"setAddedShaderContextAmbient", SetLightContext<added, &C::ambient>},
    {"setAddedShaderContextLight", SetLightContext<added, &C::light>},
    {"setAddedShaderContextLightSpotMapping", SetLightContext<added, &C::lightSpotMapping>},
    {"setAddedShaderContextDaylight", SetLightContext<added, &C::daylight>},
    {"setAddedShaderContextLightAndAmbient", SetLightContext<added, &C::lightAndAmbient>},
    {"setAddedShaderContextLightShadowOne", SetLightContext<added, &C::lightShadowOne>},
    {"setAddedShaderContextLightShadowFourty", SetLightContext<added, &C::lightShadowFourty>},
    {"setAddedShaderContextLightShadowSpotlight", SetLightContext<added, &C::lightShadowSpotlight>},
    {"setAddedShaderContextLightShadowSpot", SetLightContext<added, &C::lightShadowSpot>},
    {"setAddedShaderContextAmbientNull", SkipAmbientPass<added>},
    {"setAddedShaderContextZBuffer", SetGeometryContext<added, &C::zBuffer>},
    {"setAddedShaderContextZBufferMapping", SetGeometryContext<added, &C::zBufferMapping>},
    {"setAddedShaderContextEdgesDG", SetGeometryContext<added, &C::edgesDG>},
    {"setAddedPSParam", SetParameters<added, &SceneObjectState::psParams>},
    {"setAddedVSParam", SetParameters<added, &SceneObjectState::vsParams>},
    {"resetAddedShaderContext", ResetObject<added>},

    {"setMaterialShaderContextAmbient", SetMaterialContext<&C::ambient>},
    {"setMaterialShaderContextLight", SetMaterialContext<&C::light>},
    {"setMaterialShaderContextLightSpotMapping", SetMaterialContext<&C::lightSpotMapping>},
    {"setMaterialShaderContextDaylight", SetMaterialContext<&C::daylight>},
    {"setMaterialShaderContextLightAndAmbient", SetMaterialContext<&C::lightAndAmbient>},
    {"setMaterialShaderContextLightShadowOne", SetMaterialContext<&C::lightShadowOne>},
    {"setMaterialShaderContextLightShadowFourty", SetMaterialContext<&C::lightShadowFourty>},
    {"setMaterialShaderContextLightShadowSpotlight", SetMaterialContext<&C::lightShadowSpotlight>},
    {"setMaterialShaderContextLightShadowSpot", SetMaterialContext<&C::lightShadowSpot>},
    {"setMaterialShaderContextZBuffer", SetMaterialContext<&C::zBuffer>},
    {"setMaterialShaderContextZBufferMapping", SetMaterialContext<&C::zBufferMapping>},
    {"setMaterialShaderContextEdgesDG", SetMaterialContext<&C::edgesDG>},
    {"resetMaterialShaderContext", ResetMaterial},
    {"sameShaderForLOD", SetSameShaderForLod},
};

} // namespace

// The last user of an effect frees it, so all need the device.
void BindShadersShaderContextFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
