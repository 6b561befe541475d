// Cubes of points that swirl around sources.

#include "engine/runtime/particles/swirling_points.h"
#include "engine/scriptapi/arguments/handlers.h"

namespace {

struct IblissFields {
    std::array<std::unique_ptr<IblissField>, 8> fields;
};

IblissField* FieldAt(const ScriptCall& call) {
    const auto* field = ElementAt(call, 0, RunShare<IblissFields>(call).fields);
    return field != nullptr ? field->get() : nullptr;
}

// Null: there is no such number, or it is in use.
IblissField* NewField(const ScriptCall& call) {
    auto* field = ElementAt(call, 0, RunShare<IblissFields>(call).fields);
    if (field == nullptr || *field != nullptr) {
        return nullptr;
    }
    *field = std::make_unique<IblissField>();
    SetIblissSize(**field, (*field)->K, (*field)->D);
    return field->get();
}

bool IsIblissK(int K) {
    return K >= 1 && K <= maximumIblissK;
}

int32_t Create(ScriptCall& call) {
    return NewField(call) != nullptr ? 0 : -1;
}

int32_t CreateWithSource(ScriptCall& call) {
    IblissField* field = NewField(call);
    if (field == nullptr) {
        return -1;
    }
    InitIblissCia(*field, RunShare<RandomCursor>(call));
    return 0;
}

int32_t CreateWithSize(ScriptCall& call) {
    IblissField* field = IsIblissK(call.Int(1)) ? NewField(call) : nullptr;
    if (field == nullptr) {
        return -1;
    }
    InitIblissWith(*field, call.Int(1), call.Float(2), RunShare<RandomCursor>(call));
    return 0;
}

int32_t SetSize(ScriptCall& call) {
    IblissField* field = FieldAt(call);
    if (field != nullptr && IsIblissK(call.Int(1))) {
        SetIblissSize(*field, call.Int(1), call.Float(2));
    }
    return 0;
}

int32_t GetK(ScriptCall& call) {
    const IblissField* field = FieldAt(call);
    return field != nullptr ? field->K : 0;
}

float GetD(ScriptCall& call) {
    const IblissField* field = FieldAt(call);
    return field != nullptr ? field->D : 0;
}

int32_t AddSource(ScriptCall& call) {
    IblissField* field = FieldAt(call);
    if (field != nullptr && field->sources.size() < maximumFieldSources) {
        field->sources.push_back({VectorFrom(call, 1), call.Float(4)});
    }
    return 0;
}

int32_t RemoveSources(ScriptCall& call) {
    if (IblissField* field = FieldAt(call)) {
        field->sources.clear();
    }
    return 0;
}

Vec3* PointOf(const ScriptCall& call) {
    IblissField* field = FieldAt(call);
    return field != nullptr ? IblissPoint(*field, call.Int(1), call.Int(2), call.Int(3)) : nullptr;
}

int32_t GetPoint(ScriptCall& call) {
    if (const Vec3* point = PointOf(call)) {
        call.SetVector(4, *point);
    }
    return 0;
}

int32_t SetPoint(ScriptCall& call) {
    if (Vec3* point = PointOf(call)) {
        *point = call.Vector(4);
    }
    return 0;
}

int32_t Step(ScriptCall& call) {
    if (IblissField* field = FieldAt(call)) {
        StepIblissField(*field, call.Int(1), call.Int(2), call.Float(3),
                        RunShare<RandomCursor>(call));
    }
    return 0;
}

int32_t FreeFields(ScriptCall& call) {
    RunShare<IblissFields>(call) = {};
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"iblissNew", Create},
    {"iblissNewCia", CreateWithSource},
    {"iblissNewWith", CreateWithSize},
    {"iblissSetKD", SetSize},
    {"iblissGetK", GetK},
    {"iblissGetD", GetD},
    {"iblissAdd", AddSource},
    {"iblissZero", RemoveSources},
    {"iblissGet", GetPoint},
    {"iblissSet", SetPoint},
    {"iblissCalc", Step},
    {"iblissReset", FreeFields},
};

} // namespace

void BindPointfieldsIblissFunctions(Session& session) {
    BindHandlers(session, handlers);
}
