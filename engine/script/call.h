#pragma once

// What the handler of a script function gets.
//
//     // int setZoom(float zoom)
//     int32_t SetZoom(ScriptCall& call) {
//         if (call.Float(0) <= 0) {
//             return call.Fail("Parameters Invalid.");
//         }
//         call.session->camera.zoom = call.Float(0);
//         return 0;
//     }
//
//     constexpr ScriptHandler handlers[] = {{"setZoom", SetZoom}};
//
// An argument is asked for by its position and with the type of the signature. What a script passes
// by a variable (vectors, matrices, texts) can be written back. Handlers check every number that
// they use as an index, and never stop the program. gate.h tells on which thread they run.

#include <optional>

#include "engine/math/vectors.h"
#include "engine/script/context.h"

struct Session;

// The live value of a variable.
struct ScriptValue {
    const ScriptVariable* variable = nullptr; // null for a parameter
    ScriptKind kind = ScriptKind::None;
    int structIndex = -1;
    int count = 0;              // ints, floats or structures; bytes of a text
    void* data = nullptr;       // of all kinds but texts
    ScriptCell* text = nullptr; // of a string variable: the cell with its buffer

    // The value of an int, all elements of an int array; of other kinds nothing.
    std::span<int32_t> Ints() const;
    std::span<float> Floats() const;
};

// For the engine, while no script runs. No value: there is no such global.
std::optional<ScriptValue> FindGlobalVariable(ScriptProgram& program, std::string_view name);

struct ScriptCall {
    ScriptContext& context;
    Session* session; // never null in a program
    const ScriptFunction& function;
    ScriptCell* cells;
    int count;        // arguments that were passed: for functions declared with "..."
    uint32_t numbers; // of those: a bit for each that is a number

    int32_t Int(int argument) const;
    float Float(int argument) const;

    // Empty when the string has no text.
    std::string_view Text(int argument) const;
    bool HasText(int argument) const;
    // All bytes of the string. They are not writable for a text in quotes.
    ScriptText Bytes(int argument) const;
    // Cuts what doesn't fit. False: the string has no room at all.
    bool SetText(int argument, std::string_view text) const;
    // Gives a string variable a new buffer, filled with zeros. False: it is none, or too much.
    bool AllocateText(int argument, int64_t size) const;

    // Vectors, matrices, quaternions and pixels. What is missing reads as 0 and isn't written.
    Vec3 Vector(int argument) const;
    void SetVector(int argument, const Vec3& value) const;
    Vec2 Pixel(int argument) const;
    Quat Quaternion(int argument) const;
    void SetQuaternion(int argument, const Quat& value) const;
    // Scripts keep their matrices transposed; these turn them.
    Mat4 Matrix(int argument) const;
    void SetMatrix(int argument, const Mat4& value) const;

    // For functions declared with "...": numbers are floats, of which Int gives the whole part.
    double Number(int argument) const;
    ScriptKind Kind(int argument) const;
    int StructIndex(int argument) const;
    std::span<float> Floats(int argument) const; // of a structure

    // A variable of the calling function, a global of its program, or a parameter of the function.
    std::optional<ScriptValue> FindScriptVariable(std::string_view name) const;
    // By their numbers in the order of declaration. No value: there is none.
    std::optional<ScriptValue> LocalVariable(int index) const;
    std::optional<ScriptValue> GlobalVariable(int index) const;

    // The script function that calls, and its program.
    const ScriptFunction& Caller() const;
    ScriptProgram& Program() const;

    // Records the error, unless one is pending, and returns the value.
    int32_t Fail(std::string_view message, int32_t result = -1) const;
};
