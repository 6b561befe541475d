#pragma once

// Compiling one function: shared by the files that turn its trees into instructions.

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/script/compiler.h"
#include "engine/script/syntax.h"

// Sets hasWholeResult of all functions before the first is compiled.
void FindWholeResults(ScriptCompiler& compiler, std::span<ScriptFunction* const> functions);
// Finds the functions that executeFunction may call with too few arguments: these keep the ones of
// their last call.
void FindKeptArguments(ScriptProgram& program, std::span<ScriptFunction* const> functions);
void CompileScriptFunction(ScriptCompiler& compiler, ScriptFunction& function);

// A number: in a cell, or known.
struct NumberOperand {
    CellType type = CellType::Constant;
    int cell = 0;
    double constant = 0;
};

// Memory behind the address in a cell.
struct Address {
    int cell = 0;
    int32_t offset = 0;
};

enum class ValueKind : uint8_t { None, Number, Structure, Text };

// What an expression gives. None: an error that was reported.
struct ScriptOperand {
    ValueKind kind = ValueKind::None;
    NumberOperand number;
    int structIndex = -1;
    Address address;
};

enum class PlaceKind : uint8_t {
    None, // an error that was reported
    Cell,
    Memory,       // of an address
    Element,      // of an array there
    Named,        // a variable of the engine
    TextByte,     // of a string variable
    ArgumentByte, // of a string parameter
    Structure,    // all of it, or a member that is one
    Text,         // a string variable, a string parameter or a text member
};

// Where a variable, or a part of one, lies.
struct Place {
    PlaceKind kind = PlaceKind::None;
    CellType type = CellType::Int; // Number: a byte
    Address address;               // Cell, ArgumentByte: its cell
    int indexCell = -1;            // an int
    int32_t count = 0;             // valid indices; bytes of a text member, -1: a string variable
    int32_t bytes = 0;             // of a structure
    bool isElement = false;        // the cell behind the address's holds the bytes up to the end
    int structIndex = -1;
    const void* pointer = nullptr;
    Address texture = {-1}; // of a pixel variable: where its texture's number stands
    bool isParameter = false;
};

struct FunctionCompiler {
    ScriptCompiler& compiler;
    ScriptProgram& program;
    ScriptFunction& function;
    const ScriptFunctionSyntax& syntax;

    int firstTemporary = 0;
    int freeCell = 0;
    int highestCell = 0;
    size_t lastLabel = 0;       // instructions before it are reached from elsewhere, too
    bool needsCheck = false;    // something was called inside of the statement
    uint32_t writtenTexts = 0;  // a bit for each parameter
    bool ownsTextsLate = false; // copies literals where it writes to them, not when it is called
    size_t resolvedPlaces = 0;
    int textureCells[maximumParameters] = {}; // a pixel parameter loads a texture of its own
    int resultUseCell = -1;                   // whether the function's result goes to an int
    bool hasWholeArguments = false;           // inside of a call that computes ints in ints

    std::vector<std::vector<size_t>*> breaks; // jumps out of the loops and switches around
    std::vector<std::pair<const ScriptStatement*, size_t>> cases = {}; // where each begins
};

// ---- Instructions

ScriptInstruction& Emit(FunctionCompiler& c, int op, int a = 0, int b = 0, int cell = 0);
inline ScriptInstruction& Emit(FunctionCompiler& c, ScriptOp op, int a = 0, int b = 0,
                               int cell = 0) {
    return Emit(c, static_cast<int>(op), a, b, cell);
}
int AllocateCells(FunctionCompiler& c, int count = 1);
// The jump goes to the next instruction.
void JumpHere(FunctionCompiler& c, size_t jump);
void JumpHere(FunctionCompiler& c, const std::vector<size_t>& jumps);
void JumpTo(FunctionCompiler& c, size_t jump, size_t target);
// Stops after an error of what the statement called so far.
void EmitCheck(FunctionCompiler& c);

// ---- Numbers

// Puts the value into the cell of an int, a float or a number.
void MoveTo(FunctionCompiler& c, CellType type, int cell, const NumberOperand& value);
// Makes the instruction that just computed a number give an int or a float, if it can.
void ComputeAs(FunctionCompiler& c, CellType type, NumberOperand& value);
// The value in a cell of that type.
int CellOfType(FunctionCompiler& c, CellType type, const NumberOperand& value);

NumberOperand CompileNumber(FunctionCompiler& c, int node);
// In whole numbers throughout, as for the index of an array.
NumberOperand CompileInt(FunctionCompiler& c, int node);
// For an int: in whole numbers where all operands are ints, else what is left of the fraction.
NumberOperand CompileWhole(FunctionCompiler& c, int node);
// Whether CompileWhole may give another int than CompileNumber.
bool DiffersAsWhole(const FunctionCompiler& c, int node);
bool MayHaveFraction(const FunctionCompiler& c, int node);
// The result takes the lowest temporary from the mark on, which may be an operand's.
NumberOperand EmitArithmetic(FunctionCompiler& c, BinaryOperation operation, NumberOperand left,
                             NumberOperand right, int mark);
// The same in whole numbers.
NumberOperand EmitWholeArithmetic(FunctionCompiler& c, IntArithmetic operation,
                                  const NumberOperand& left, const NumberOperand& right, int mark);
// What > and >= make of a NaN. In an if it is greater than all, so that "if (v > most) v = most;"
// gets rid of it. A loop would never end that way.
enum class NaNs { AreGreater, AreUnordered };
// Jumps when the condition is what is asked, else goes on.
void CompileCondition(FunctionCompiler& c, int node, bool when, std::vector<size_t>& jumps,
                      NaNs nans = NaNs::AreGreater);

// The same for the whole condition of an if or a while.
void CompileHeadCondition(FunctionCompiler& c, StatementKind statement, int node, bool when,
                          std::vector<size_t>& jumps);

ScriptOperand CompileValue(FunctionCompiler& c, int node);
// The result takes the lowest temporaries from the mark on. Messages show the node.
ScriptOperand CombineValues(FunctionCompiler& c, BinaryOperation operation,
                            const ScriptOperand& left, const ScriptOperand& right, int mark,
                            int node);

// ---- Variables

Place ResolvePlace(FunctionCompiler& c, int node);
// A string variable, or a member that is one, as a whole.
bool IsTextVariable(const FunctionCompiler& c, int node);
// An int, an element or a member that is one, or a character.
bool HoldsInt(const FunctionCompiler& c, int node);
// An int or a float that is a variable or a member without an index, or a number.
bool IsPlain(FunctionCompiler& c, int node, CellType type);
// The value's cell is a new temporary, or the variable itself.
NumberOperand Load(FunctionCompiler& c, const Place& place);
void Store(FunctionCompiler& c, const Place& place, const NumberOperand& value);

// To be called before the text of a parameter is written: a literal becomes a copy first.
void OwnParameter(FunctionCompiler& c, size_t parameter);
// The same for the parameter of that name, if there is one.
void OwnParameter(FunctionCompiler& c, std::string_view name);

// Points an argument at the text or structure.
void EmitReference(FunctionCompiler& c, int argument, const Address& address, ScriptTag tag);
// What stands between the quotes of a literal.
std::string TextOfNode(const FunctionCompiler& c, const ExpressionNode& node);
// These two return false for what is no text.
bool EmitTextReference(FunctionCompiler& c, int argument, const Place& place);
bool CompileTextArgument(FunctionCompiler& c, int node, int argument);

// ---- Calls

// The result's cell, or constant 0 after an error.
NumberOperand CompileCall(FunctionCompiler& c, int node, bool wantsWhole = false);
bool GivesInt(const FunctionCompiler& c, const ExpressionNode& call);
// Whether it is one of the language's own that take few instructions, such as sin and strlen.
bool IsQuickCall(const FunctionCompiler& c, const ExpressionNode& call);
NumberOperand CompileMethod(FunctionCompiler& c, int node);
// A string variable as a number: 1 when it has a text, else 0.
NumberOperand CompileHasText(FunctionCompiler& c, int node);
// A function of the language: the arguments are ready in their cells.
NumberOperand EmitBuiltinCall(FunctionCompiler& c, const ScriptFunction& function, int arguments,
                              int count, uint32_t numbers);

// ---- Errors

std::string NodeText(const FunctionCompiler& c, int node);
void ReportNode(FunctionCompiler& c, std::string_view message, std::string_view text);
// Looking for the nearest name takes time, so only the first errors get one.
bool HasRoomForHints(const FunctionCompiler& c);
