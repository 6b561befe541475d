// Offering globals to the editor.

#include "engine/game/public_variables.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

bool HasKind(const ScriptValue& value, PublicKind kind) {
    switch (kind) {
        case PublicKind::Int:
            return value.kind == ScriptKind::Int;
        case PublicKind::Float:
            return value.kind == ScriptKind::Float;
        case PublicKind::Vector:
            return value.kind == ScriptKind::Structure && value.structIndex == vectorStruct;
    }
    return false;
}

template <PublicKind kind>
int32_t Publish(ScriptCall& call) {
    const std::optional<ScriptValue> value = FindGlobalVariable(call.Program(), call.Text(0));
    if (!value || !HasKind(*value, kind)) {
        return 0;
    }
    std::vector<PublicVariable>& list = RunShare<PublicVariables>(call).list;
    std::erase_if(list, [](const PublicVariable& old) { return old.programLife.expired(); });
    if (std::ranges::find(list, value->data, &PublicVariable::value) != list.end()) {
        return 0;
    }
    PublicVariable variable = {kind, std::string(call.Text(0)), value->data, call.Program().life};
    const std::span<float> floats = FloatsOf(call, *value);
    if (kind == PublicKind::Int) {
        variable.startInt = value->Ints()[0];
    } else {
        variable.startFloats = kind == PublicKind::Float ? Vec3{floats[0], 0, 0}
                                                         : Vec3{floats[0], floats[1], floats[2]};
    }
    list.push_back(std::move(variable));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setPublicInt", Publish<PublicKind::Int>},
    {"setPublicFloat", Publish<PublicKind::Float>},
    {"setPublicVector", Publish<PublicKind::Vector>},
};

} // namespace

void BindMemoryPublicVariableFunctions(Session& session) {
    BindHandlers(session, handlers);
}
