#pragma once

// Arguments that name or number a variable or a function of the calling script.

#include "engine/game/script_callbacks.h"
#include "engine/scriptapi/arguments/handlers.h"

// Scripts hold the numbers: see getPtr and getFunctionPtr.
constexpr int firstGlobalNumber = 32768;
constexpr int firstFunctionPointer = 65536;

// ---- Variables: the calling function's own, the globals, then its parameters. One that doesn't
// exist has the kind None, so that all its spans are empty.

ScriptValue NamedVariable(const ScriptCall& call, int argument);
ScriptValue NumberedVariable(const ScriptCall& call, int argument);
// The same, and "Error access unknown variable."
ScriptValue FindNumberedVariable(const ScriptCall& call, int argument);

// All that it holds, whatever its kind; of a string, the whole buffer.
std::span<uint8_t> BytesOf(const ScriptCall& call, const ScriptValue& value);
// Of floats and their arrays, and of vectors and other structures and theirs.
std::span<float> FloatsOf(const ScriptCall& call, const ScriptValue& value);

// Empty when there is no such variable, or it is of another kind.
std::span<int32_t> NamedInts(const ScriptCall& call, int argument);
std::span<float> NamedFloats(const ScriptCall& call, int argument);
std::span<uint8_t> NamedBytes(const ScriptCall& call, int argument);
std::span<char> NamedText(const ScriptCall& call, int argument); // a string's whole buffer

// ---- Functions of the calling program, or of the engine. Null: there is none, which the log
// tells unless the name is one of those that take a function away, such as "null" and "VOID".

const ScriptFunction* NamedFunction(const ScriptCall& call, int argument);
const ScriptFunction* PointedFunction(const ScriptCall& call, int argument); // by getFunctionPtr

// The name "null" clears the registration, and an unknown one changes nothing. `registered` is a
// ScriptCallback or a pointer of a scene.
template <class Registered>
void RegisterFunction(const ScriptCall& call, int argument, Registered& registered) {
    if (call.Text(argument) == "null") {
        registered = nullptr;
    } else if (const ScriptFunction* function = NamedFunction(call, argument)) {
        registered = function;
    }
}

// Runs the function with the arguments of this call from `first` on, for handlers declared with
// "...".
int32_t RunWithArguments(const ScriptCall& call, const ScriptFunction& function, int first);
float RunWithArgumentsFloat(const ScriptCall& call, const ScriptFunction& function, int first);
