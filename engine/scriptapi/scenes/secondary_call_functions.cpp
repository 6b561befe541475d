// Calling the functions of secondary scenes, and the values that all scripts share.

#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/scenes/secondary_handlers.h"

namespace {

// ---- Calls

int32_t GetMethod(ScriptCall& call, SecondaryScene& secondary) {
    return secondary.program != nullptr ? FindScriptFunction(*secondary.program, call.Text(1)) : -1;
}

enum class Method { ByName, ByHandle };

template <class Result, Method method>
Result ExecuteMethod(ScriptCall& call, SecondaryScene& secondary) {
    constexpr int firstArgument = 2;
    if (secondary.program == nullptr || call.count < firstArgument) {
        return 0;
    }
    const ScriptFunction* function = FunctionAt(
        *secondary.program, method == Method::ByName ? GetMethod(call, secondary) : call.Int(1));
    if (function == nullptr) {
        return 0;
    }
    const SceneVisit visit(*call.session, secondary);
    if constexpr (std::is_same_v<Result, float>) {
        return RunWithArgumentsFloat(call, *function, firstArgument);
    } else {
        return RunWithArguments(call, *function, firstArgument);
    }
}

void Execute(ScriptCall& call, SecondaryScene& secondary) {
    if (const int index = GetMethod(call, secondary); index >= 0) {
        const SceneVisit visit(*call.session, secondary);
        RunScriptFunction(call.context, *FunctionAt(*visit.program, index));
    }
}

// ---- Shared values

constexpr int exchangeSlotCount = 1024;

// A session share: they outlast a game.
template <class T>
struct ExchangeSlots {
    std::array<T, exchangeSlotCount> values = {};
};

template <class T>
T* FindValue(const ScriptCall& call) {
    return FindElement(call, 0, SessionShare<ExchangeSlots<T>>(call).values);
}

template <class T, T (ScriptCall::*read)(int) const>
int32_t SetValue(ScriptCall& call) {
    if (T* value = FindValue<T>(call)) {
        *value = (call.*read)(1);
    }
    return 0;
}

template <class T>
T GetNumber(ScriptCall& call) {
    const T* value = FindValue<T>(call);
    return value != nullptr ? *value : 0;
}

template <class T, void (ScriptCall::*write)(int, const T&) const>
int32_t GetStructure(ScriptCall& call) {
    if (const T* value = FindValue<T>(call)) {
        (call.*write)(1, *value);
    }
    return 0;
}

template <class Result, Method method>
constexpr auto executeMethod = Releasing<OfSecondary<ExecuteMethod<Result, method>>>;

constexpr ScriptHandler handlers[] = {
    {"secondarySceneExecute", Releasing<OfSecondary<Execute>>, Gate::Device},
    {"secondarySceneGetMethod", OfSecondary<GetMethod>},
    {"secondarySceneExecuteMethod", executeMethod<int32_t, Method::ByName>, Gate::Device},
    {"secondarySceneExecuteMethodFloat", executeMethod<float, Method::ByName>, Gate::Device},
    {"secondarySceneExecuteMethodPtr", executeMethod<int32_t, Method::ByHandle>, Gate::Device},
    {"secondarySceneExecuteMethodFloatPtr", executeMethod<float, Method::ByHandle>, Gate::Device},
    {"secondarySceneSetInt", SetValue<int32_t, &ScriptCall::Int>},
    {"secondarySceneSetFloat", SetValue<float, &ScriptCall::Float>},
    {"secondarySceneSetVector", SetValue<Vec3, &ScriptCall::Vector>},
    {"secondarySceneSetMatrix", SetValue<Mat4, &ScriptCall::Matrix>},
    {"secondarySceneGetInt", GetNumber<int32_t>},
    {"secondarySceneGetFloat", GetNumber<float>},
    {"secondarySceneGetVector", GetStructure<Vec3, &ScriptCall::SetVector>},
    {"secondarySceneGetMatrix", GetStructure<Mat4, &ScriptCall::SetMatrix>},
};

} // namespace

void BindScenesSecondaryCallFunctions(Session& session) {
    BindHandlers(session, handlers);
}
