#include "engine/script/call.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "engine/script/arithmetic.h"
#include "engine/script/text_words.h"

namespace {

constexpr ScriptCell noArgument[argumentCells] = {};

const ScriptCell* Cells(const ScriptCall& call, int argument) {
    return argument < call.count ? call.cells + argumentCells * argument : noArgument;
}

bool IsNumber(const ScriptCall& call, int argument) {
    return call.function.isVariadic && argument < call.count && (call.numbers >> argument & 1) != 0;
}

// Copies what the structure has.
template <typename T>
T ReadStructure(const ScriptCall& call, int argument) {
    float values[sizeof(T) / 4] = {};
    const std::span<float> floats = call.Floats(argument);
    std::copy_n(floats.begin(), std::min(floats.size(), std::size(values)), values);
    T result;
    std::memcpy(&result, values, sizeof(T));
    return result;
}

template <typename T>
void WriteStructure(const ScriptCall& call, int argument, const T& value) {
    const std::span<float> floats = call.Floats(argument);
    std::memcpy(floats.data(), &value, std::min(floats.size_bytes(), sizeof(T)));
}

int ElementCount(const ScriptVariable& variable) {
    return variable.elementCount * std::max(1, variable.columns);
}

// A variable in the data, or a scalar in the frame.
ScriptValue ValueInData(const ScriptVariable& variable, ScriptCell* cells) {
    ScriptValue value = {&variable, variable.kind, variable.structIndex, ElementCount(variable)};
    value.data = reinterpret_cast<char*>(cells) + variable.place;
    if (variable.kind == ScriptKind::String) {
        value.text = static_cast<ScriptCell*>(value.data);
        value.data = nullptr;
        const ScriptBuffer* buffer = LoadBuffer(*value.text);
        value.count = buffer == nullptr ? 0 : buffer->size;
    }
    return value;
}

ScriptValue ParameterValue(const ScriptParameter& parameter, ScriptCell* cells) {
    ScriptValue value = {nullptr, parameter.kind, parameter.structIndex, 1};
    if (parameter.kind == ScriptKind::Structure) {
        value.data = cells->pointer;
    } else if (parameter.kind == ScriptKind::String) {
        const bool isVariable = cells[1].tag.place == ScriptTextPlace::Variable;
        value.text = isVariable ? static_cast<ScriptCell*>(cells->pointer) : nullptr;
        value.count = TextOfArgument(cells).size;
    } else {
        value.data = cells;
    }
    return value;
}

} // namespace

std::span<int32_t> ScriptValue::Ints() const {
    const bool isInt =
        kind == ScriptKind::Int || kind == ScriptKind::IntArray || kind == ScriptKind::Hash;
    return isInt ? std::span(static_cast<int32_t*>(data), static_cast<size_t>(count))
                 : std::span<int32_t>();
}

std::span<float> ScriptValue::Floats() const {
    const bool isFloat = kind == ScriptKind::Float || kind == ScriptKind::FloatArray;
    return isFloat ? std::span(static_cast<float*>(data), static_cast<size_t>(count))
                   : std::span<float>();
}

std::optional<ScriptValue> FindGlobalVariable(ScriptProgram& program, std::string_view name) {
    const int index = FindGlobalVariableIndex(program, name);
    if (index < 0) {
        return std::nullopt;
    }
    return ValueInData(program.globals[index], program.data.cells.data());
}

int32_t ScriptCall::Int(int argument) const {
    assert(function.isVariadic || Kind(argument) == ScriptKind::Int);
    return function.isVariadic ? ToScriptInt(Number(argument)) : ::Cells(*this, argument)->i;
}

float ScriptCall::Float(int argument) const {
    assert(function.isVariadic || Kind(argument) == ScriptKind::Float);
    return function.isVariadic ? static_cast<float>(Number(argument)) : ::Cells(*this, argument)->f;
}

double ScriptCall::Number(int argument) const {
    return IsNumber(*this, argument) ? ::Cells(*this, argument)->d : 0;
}

std::string_view ScriptCall::Text(int argument) const {
    return ViewText(Bytes(argument));
}

bool ScriptCall::HasText(int argument) const {
    return Bytes(argument).data != nullptr;
}

ScriptText ScriptCall::Bytes(int argument) const {
    return Kind(argument) == ScriptKind::String ? TextOfArgument(::Cells(*this, argument))
                                                : ScriptText{};
}

bool ScriptCall::SetText(int argument, std::string_view text) const {
    return WriteText(Bytes(argument), text);
}

bool ScriptCall::AllocateText(int argument, int64_t size) const {
    const ScriptCell* cells = ::Cells(*this, argument);
    if (Kind(argument) != ScriptKind::String || cells->pointer == nullptr ||
        cells[1].tag.place != ScriptTextPlace::Variable) {
        return false;
    }
    ScriptBuffer* buffer = context.state.heap.Allocate(size);
    if (buffer != nullptr) {
        ReplaceBuffer(context.state.heap, *static_cast<ScriptCell*>(cells->pointer), buffer);
    }
    return buffer != nullptr;
}

Vec3 ScriptCall::Vector(int argument) const {
    return ReadStructure<Vec3>(*this, argument);
}

void ScriptCall::SetVector(int argument, const Vec3& value) const {
    WriteStructure(*this, argument, value);
}

Vec2 ScriptCall::Pixel(int argument) const {
    return ReadStructure<Vec2>(*this, argument);
}

Quat ScriptCall::Quaternion(int argument) const {
    return ReadStructure<Quat>(*this, argument);
}

void ScriptCall::SetQuaternion(int argument, const Quat& value) const {
    WriteStructure(*this, argument, value);
}

Mat4 ScriptCall::Matrix(int argument) const {
    Mat4 result;
    Mat4Transpose(result, ReadStructure<Mat4>(*this, argument));
    return result;
}

void ScriptCall::SetMatrix(int argument, const Mat4& value) const {
    Mat4 transposed;
    Mat4Transpose(transposed, value);
    WriteStructure(*this, argument, transposed);
}

ScriptKind ScriptCall::Kind(int argument) const {
    if (function.isVariadic) {
        return IsNumber(*this, argument) ? ScriptKind::Float : ::Cells(*this, argument)[1].tag.kind;
    }
    return argument < count ? function.parameters[argument].kind : ScriptKind::None;
}

int ScriptCall::StructIndex(int argument) const {
    return Kind(argument) == ScriptKind::Structure ? ::Cells(*this, argument)[1].tag.structIndex
                                                   : -1;
}

std::span<float> ScriptCall::Floats(int argument) const {
    const ScriptCell* cells = ::Cells(*this, argument);
    if (Kind(argument) != ScriptKind::Structure || cells->pointer == nullptr) {
        return {};
    }
    return {static_cast<float*>(cells->pointer), static_cast<size_t>(StructureBytes(cells)) / 4};
}

const ScriptFunction& ScriptCall::Caller() const {
    return *context.frame->function;
}

ScriptProgram& ScriptCall::Program() const {
    return *Caller().program;
}

std::optional<ScriptValue> ScriptCall::FindScriptVariable(std::string_view name) const {
    if (auto value = LocalVariable(FindLocalVariableIndex(Caller(), name))) {
        return value;
    }
    if (auto value = GlobalVariable(FindGlobalVariableIndex(Program(), name))) {
        return value;
    }
    const std::vector<ScriptParameter>& parameters = Caller().parameters;
    for (size_t i = 0; i < parameters.size(); i++) {
        if (parameters[i].name == name) {
            return ParameterValue(parameters[i], context.frame->cells + argumentCells * i);
        }
    }
    return std::nullopt;
}

std::optional<ScriptValue> ScriptCall::LocalVariable(int index) const {
    const std::vector<ScriptVariable>& variables = Caller().variables;
    if (index < 0 || index >= static_cast<int>(variables.size())) {
        return std::nullopt;
    }
    const ScriptVariable& variable = variables[index];
    if (IsFrameScalar(variable.kind)) {
        ScriptValue value = {&variable, variable.kind, -1, 1};
        value.data = context.frame->cells + variable.place;
        return value;
    }
    return ValueInData(variable, context.frame->data->cells.data());
}

std::optional<ScriptValue> ScriptCall::GlobalVariable(int index) const {
    std::vector<ScriptVariable>& globals = Program().globals;
    if (index < 0 || index >= static_cast<int>(globals.size())) {
        return std::nullopt;
    }
    return ValueInData(globals[index], Program().data.cells.data());
}

int32_t ScriptCall::Fail(std::string_view message, int32_t result) const {
    ReportScriptError(context, std::string(message), function.name);
    return result;
}
