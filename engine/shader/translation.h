#pragma once

// What all code of the translation works with: the function that is being written, its registers
// and variables, and the values of its expressions. Only the translation's own files include this.
//
//   translation.cpp             registers, variables, operands, and writing to them
//   expression_translation.cpp  operators and calls
//   built_in_translation.cpp    functions of the language
//   assembly_translation.cpp    all of that as instructions
//   shader_translation.cpp      statements, functions, programs

#include <bitset>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/shader/built_in_functions.h"
#include "engine/shader/effect_source.h"
#include "engine/shader/effect_state.h"
#include "engine/shader/operands.h"
#include "engine/shader/shader_names.h"
#include "engine/shader/shader_translation.h"

// ---- The function that is being written ----

// A variable that the code makes by assigning to it.
struct Variable {
    Operand operand;
    const Statement* first = nullptr; // that assigns to it; null: none so far
    bool isParameter = false;
    bool isRead = false;
};

struct Scope {
    std::map<std::string_view, Variable> variables;
    Scope* outer = nullptr; // of a macro: where it is called
};

enum class RegisterUse : uint8_t { Free, Named, Temporary };

// One stage of a pass, with its functions.
struct StageTranslation {
    EffectCompilerState& state;
    const EffectPass& pass;
    const StageSource& source;
    StageProgram& program;
    ShaderNames names;
    ShaderNames functionNames;
    std::bitset<32> macroRegisters;                       // that macros name, "r0" to "r31"
    std::map<const FunctionSource*, bool> functions = {}; // begun, and true when done
    size_t textSize = 0;
    int nesting = 0; // of statements and expressions that are being translated
};

// The program itself or one of its functions.
struct Translation {
    StageTranslation& stage;
    const FunctionSource* function; // null: the program
    const ShaderNames& names;
    ShaderCode& code; // where lines go
    Scope* scope = nullptr;
    std::vector<RegisterUse> registers = {};
    const Statement* statement = nullptr;
    std::vector<std::string> loopCounters = {}; // of the open loops; empty: it has none
    int macroDepth = 0;
    std::optional<Operand> macroResult = std::nullopt;
    std::optional<Operand> condition = std::nullopt; // of the ifs around, where there are no jumps
};

// Notes the first error, with the current statement. The translation goes on with whatever is
// there, and its text isn't used.
void Fail(Translation& t, EffectErrorKind kind, std::string_view detail = {});

void AddLine(Translation& t, std::string text);

// Counts a statement or expression as long as it is being translated. Macros and functions can call
// each other without end.
class Nesting {
public:
    explicit Nesting(Translation& t);
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;
    ~Nesting() { stage.nesting--; }

private:
    StageTranslation& stage;
};

// ---- Registers and variables ----

// Gives the register a type, so that it is declared.
void UseRegister(Translation& t, size_t number, RegisterType type, RegisterUse use);
Operand TakeTemporary(Translation& t, int width = 4);

// At the end of a statement, unless it belongs to a macro that another one uses.
void ReleaseTemporaries(Translation& t);

Variable* FindVariable(Translation& t, std::string_view name);

// How code uses a name.
struct NameUse {
    std::string_view name;
    const Statement* first = nullptr;  // that assigns to it
    const Expression* value = nullptr; // the first one that all of it gets
    bool hasSelector = false;
};

struct NameUses {
    std::vector<NameUse> list; // in the order of the code
    std::map<std::string_view, size_t> indices;
};

NameUse& UseOf(NameUses& uses, std::string_view name);
void CollectNames(const std::vector<Statement>& statements, NameUses& uses);

// The registers among the names, "r0" to "r31".
std::bitset<32> NamedRegisters(const NameUses& uses);

// Gives the variables of the code their registers.
void DeclareVariables(Translation& t, const NameUses& uses, RegisterUse registerUse);

// ---- Values ----

// A number, a name or an element, with or without a sign.
bool IsPlain(const Expression& expression);

// What a name stands for when it is read; no value: nothing.
std::optional<Operand> FindNamed(Translation& t, std::string_view name);

Operand ElementOf(Translation& t, const Expression& expression);
Operand PlainOperand(Translation& t, const Expression& expression);
Operand SelectedBy(Translation& t, const Operand& operand, std::string_view letters);

// A function can write to the value of this argument itself.
bool CanBeChanged(const Translation& t, const Expression& argument, const Operand& value);

// Works the expression out, in a temporary register with this many components unless it is plain.
Operand ValueOf(Translation& t, const Expression& expression, int width = 4);

// Works the expression out into the destination. Returns what was written, which can be less.
Operand Translate(Translation& t, const Expression& expression, const Operand& destination);

// ---- Writing ----

// It has no selector.
bool IsWhole(const Operand& destination);

// No component stands there twice.
bool IsWriteMask(std::string_view selector);

// Writes a value of this many components and returns what was written: of a destination without
// selector only the named components, or as many as the value has.
Operand Write(Translation& t, const Operand& destination, std::string text, int width,
              std::string_view written = {});

// A value that is there already. More components than the destination has are a mistake.
Operand Move(Translation& t, const Operand& destination, const Operand& value);

// Components that an operation on both gives, cut to what the destination takes.
int CommonWidth(int left, int right, const Operand& destination);

// ---- Across the files ----

Operand TranslateBuiltIn(Translation& t, const BuiltInFunction& function, const Expression& call,
                         const Operand& destination);

// The target has no shading language, only instructions.
bool IsAssembly(const Translation& t);
Operand MoveInstruction(Translation& t, const Operand& destination, const Operand& value);
Operand TranslateInstructions(Translation& t, const Expression& expression,
                              const Operand& destination);
// Makes a0.x count registers up to the element with this index.
void LoadAddress(Translation& t, const Operand& index, bool isMatrix);
// An if without jumps: both its blocks run, and assignments in them keep what doesn't count.
void TranslateConditionally(Translation& t, const Statement& statement);
void AssignConditionally(Translation& t, const Expression& value, const Operand& destination);
void DiscardConditionally(Translation& t);
// Outputs can't be read: those that the program reads become registers until its end.
void KeepReadOutputs(Translation& t);

// Once. Functions that it calls come before it.
void TranslateFunction(StageTranslation& stage, const FunctionSource& function);
void TranslateStatements(Translation& t, const std::vector<Statement>& statements);
