// Effects of single clones, and the script functions that run when they are drawn.

#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

using Function = const ScriptFunction* Clone::*;
using FunctionFinder = const ScriptFunction* (*)(const ScriptCall&, int argument);

// "Function not referenced."
const ScriptFunction* FindFunction(const ScriptCall& call, int argument, FunctionFinder find) {
    const ScriptFunction* function = find(call, argument);
    if (function == nullptr) {
        call.Fail("Function not referenced.");
    }
    return function;
}

template <FunctionFinder find, int Clone::*shader, Function slot>
int32_t SetShader(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr || FindShader(call, 1) == nullptr) {
        return -1;
    }
    const ScriptFunction* function = FindFunction(call, 2, find);
    if (function == nullptr) {
        return -1;
    }
    clone->*shader = call.Int(1);
    clone->*slot = function;
    return 0;
}

template <FunctionFinder find, Function slot>
int32_t SetPreShader(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    const ScriptFunction* function = clone != nullptr ? FindFunction(call, 1, find) : nullptr;
    if (function == nullptr) {
        return -1;
    }
    clone->*slot = function;
    return 0;
}

int32_t SetPreShaderAndParam(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    if (const ScriptFunction* function = PointedFunction(call, 1)) {
        clone->preShader = function;
    }
    clone->param = call.Int(2);
    return 0;
}

template <int Clone::*shader>
int32_t GetShader(ScriptCall& call) {
    const Clone* clone = FindClone(call, 0);
    return clone != nullptr ? clone->*shader : -1;
}

template <Function slot>
int32_t RunFunction(ScriptCall& call) {
    const Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    RunCallback(*call.session, clone->*slot);
    return 0;
}

// ---- Parameters

using Parameters = Vec4 Clone::*;

template <Parameters field>
int32_t SetParameters(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    clone->*field = {call.Float(1), call.Float(2), call.Float(3), call.Float(4)};
    return 0;
}

template <Parameters field>
int32_t SetParametersVector(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    const Vec3 vector = call.Vector(1);
    clone->*field = {vector.x, vector.y, vector.z, call.Float(2)};
    return 0;
}

// Of a row of clones, as far as there are any.
template <Parameters field>
int32_t SetParametersOfMany(ScriptCall& call) {
    if (FindClone(call, 0) == nullptr) {
        return -1;
    }
    std::vector<Clone>& clones = CurrentScene(call).clones;
    const int64_t end = std::min<int64_t>(std::ssize(clones), int64_t{call.Int(0)} + call.Int(1));
    const Vec3 vector = call.Vector(2);
    for (int64_t i = call.Int(0); i < end; i++) {
        clones[i].*field = {vector.x, vector.y, vector.z, call.Float(3)};
    }
    return 0;
}

template <Parameters field>
float GetParameter(ScriptCall& call) {
    const Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    const Vec4& value = clone->*field;
    const std::array components = {value.x, value.y, value.z, value.w};
    const float* component = ElementAt(call, 1, components);
    return component != nullptr ? *component : 0;
}

constexpr ScriptHandler handlers[] = {
    {"setCloneShader", SetShader<NamedFunction, &Clone::shader, &Clone::shaderFunction>},
    {"setCloneShaderPtr", SetShader<PointedFunction, &Clone::shader, &Clone::shaderFunction>},
    {"setCloneShaderShadowed",
     SetShader<NamedFunction, &Clone::shadowShader, &Clone::shadowShaderFunction>},
    {"setCloneShaderShadowedPtr",
     SetShader<PointedFunction, &Clone::shadowShader, &Clone::shadowShaderFunction>},
    {"setClonePreShader", SetPreShader<NamedFunction, &Clone::preShader>},
    {"setClonePreShaderPtr", SetPreShader<PointedFunction, &Clone::preShader>},
    {"setClonePreShaderPtrParam", SetPreShaderAndParam},
    {"setClonePreShaderShadows", SetPreShader<NamedFunction, &Clone::preShaderShadows>},
    {"setClonePreShaderShadowsPtr", SetPreShader<PointedFunction, &Clone::preShaderShadows>},
    {"getCloneShader", GetShader<&Clone::shader>},
    {"getCloneShaderShadow", GetShader<&Clone::shadowShader>},
    {"execCloneShaderFn", RunFunction<&Clone::shaderFunction>},
    {"execCloneShaderShadowFn", RunFunction<&Clone::shadowShaderFunction>},
    {"setClonePSParam", SetParameters<&Clone::psParams>},
    {"setClonePSParamV", SetParametersVector<&Clone::psParams>},
    {"setClonePSParamVNB", SetParametersOfMany<&Clone::psParams>},
    {"getClonePSParam", GetParameter<&Clone::psParams>},
    {"setCloneVSParam", SetParameters<&Clone::vsParams>},
    {"setCloneVSParamV", SetParametersVector<&Clone::vsParams>},
    {"setCloneVSParamVNB", SetParametersOfMany<&Clone::vsParams>},
    {"getCloneVSParam", GetParameter<&Clone::vsParams>},
};

} // namespace

void BindShadersCloneShaderFunctions(Session& session) {
    BindHandlers(session, handlers);
}
