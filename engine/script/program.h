#pragma once

// A compiled script: its functions, variables and structure types.

#include <atomic>
#include <forward_list>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/script/instructions.h"
#include "engine/script/values.h"

struct NativeCode;
struct ScriptApi;
struct ScriptCall;
struct ScriptContext;
struct ScriptFunctionSyntax;
struct ScriptNames;
struct ScriptProgram;
struct ScriptSource;
struct ScriptState;

// Script functions that the program itself provides. Arguments and results: call.h.
using ScriptIntHandler = int32_t (*)(ScriptCall&);
using ScriptFloatHandler = float (*)(ScriptCall&);

// What native code does by itself in place of a handler, which neither fails nor looks at the
// caller. The first two take one text, the others two.
enum class TextOperation : uint8_t { None, Measure, LookFor, Compare, Copy };

enum class ScriptCallMode : uint8_t {
    Script = 0,  // written in the script language
    Int = 1,     // an int handler
    Float = 2,   // a float handler
    Program = 3, // an int handler that works on the caller's variables
};

constexpr int maximumVariables = 128; // of a function, and of a program; scripts number them
constexpr int maximumParameters = 16;
constexpr int maximumStructFields = 256;

// The structure types that every program has.
constexpr int vectorStruct = 0;
constexpr int matrixStruct = 1;
constexpr int pixelStruct = 2;
constexpr int quaternionStruct = 3;

struct ScriptField {
    std::string name; // "pos.x" is a member of the member "pos"
    ScriptKind kind = ScriptKind::None;
    int structIndex = -1; // of a member that is a structure itself
    int offset = 0;       // in bytes
    int count = 1;        // array elements; bytes of a text
};

struct ScriptStructDefinition {
    std::string name;
    std::vector<ScriptField> fields;
    int byteSize = 0;
};

// A variable as the source declares it.
struct ScriptVariable {
    std::string name;
    ScriptKind kind = ScriptKind::None;
    int structIndex = -1;
    int elementCount = 1; // of an array or of structures; bytes of a text, -1: none at first
    int columns = 0;      // of an array with two dimensions
    bool isArray = false;
    int place = 0;         // its cell in the frame, or its offset in the data in bytes
    int texturePlace = -1; // of a pixel: where the number of its texture stands
    int declarationLine = 0;
    bool initialised = false; // keeps its declared content over a reset
    std::vector<uint8_t> initialData;
};

struct ScriptParameter {
    std::string name;
    ScriptKind kind = ScriptKind::None;
    int structIndex = -1;
    int byteSize = 0; // of a structure
};

// The values of variables that outlast a call: all globals, and a function's arrays, structures
// and texts.
struct ScriptData {
    std::vector<ScriptCell> cells;
    std::atomic<bool> inUse = false;
};

struct ScriptLine {
    int32_t firstInstruction = 0;
    int32_t line = 0;          // of the script; for an included text, where it is included
    int32_t includedText = -1; // of its program, that has the statement; -1: the script itself
    int32_t includedLine = 0;  // of that text, counted from 1
};

// Cases of a switch on constants, ordered by value.
struct ScriptJumpTable {
    std::vector<std::pair<int32_t, int32_t>> cases; // value, instruction
    int32_t otherwise = 0;
};

struct ScriptFunction {
    ScriptFunction();
    ~ScriptFunction();

    std::string name;
    std::vector<ScriptParameter> parameters;
    ScriptCallMode callMode = ScriptCallMode::Script;
    bool isVariadic = false; // declared with "..."
    ScriptIntHandler intHandler = nullptr;
    ScriptFloatHandler floatHandler = nullptr;
    // Of a function that was bound: the two above are its gate, which calls one of these.
    ScriptIntHandler gatedIntHandler = nullptr;
    ScriptFloatHandler gatedFloatHandler = nullptr;
    std::string_view signature; // as its table has it
    TextOperation textOperation = TextOperation::None;

    // Of functions in the script language.
    ScriptProgram* program = nullptr;
    bool isParallel = false;
    bool isEntry = false; // OPEN, LOOP or CLOSE
    // Where its result goes to an int it may return another one: all is computed in ints then.
    bool hasWholeResult = false;
    std::vector<ScriptVariable> variables;
    std::unique_ptr<ScriptFunctionSyntax> syntax; // until it is compiled

    std::vector<ScriptInstruction> code;
    std::vector<ScriptLine> lines; // one for each statement
    std::forward_list<std::string> texts;
    std::forward_list<ScriptJumpTable> jumpTables;
    int frameCells = 0;                   // all that a call needs, arguments included
    std::vector<ScriptCell> initialCells; // of the frame, behind the arguments
    int dataCell = -1;                    // holds the address of the data; -1: there is none
    int globalsCell = -1;                 // the same for the program's data
    int frameCell = -1;                   // holds the frame's own address; -1: not needed
    std::vector<int> textCells;           // of the data: those of string variables
    bool ownsTexts = false;               // writes to its text parameters, so literals are copied
    std::shared_ptr<const NativeCode> nativeCode; // null: the interpreter runs it
    const void* nativeEntry = nullptr;
    mutable ScriptData data; // changes as the function runs
    // The arguments of its last call, where executeFunction may leave some out; else empty.
    mutable std::vector<ScriptCell> keptArguments;
    // For each instruction: whether a player has logged its error. Any thread may set it.
    mutable std::vector<uint8_t> isErrorLogged;
};

// What functions that run while another one is replaced return to.
struct FormerCode {
    std::shared_ptr<const NativeCode> nativeCode;
    std::forward_list<std::string> texts; // that it refers to
};

struct ScriptProgram {
    explicit ScriptProgram(ScriptState& state);
    ScriptProgram(const ScriptProgram&) = delete;
    ScriptProgram& operator=(const ScriptProgram&) = delete;
    ~ScriptProgram(); // ends its threads

    ScriptState& state;
    const ScriptApi* api = nullptr;
    ScriptNames* names = nullptr;

    std::vector<ScriptStructDefinition> structs;
    std::vector<ScriptVariable> globals;
    ScriptData data;       // of the globals
    int64_t dataBytes = 0; // of the globals and all functions

    // In the order of the source, without the three below.
    std::vector<std::unique_ptr<ScriptFunction>> functions;
    std::unordered_map<std::string_view, int> functionIndices; // the first of each name
    std::unique_ptr<ScriptFunction> OPEN, LOOP, CLOSE;

    std::shared_ptr<ScriptSource> source; // until it is linked
    std::string secondaryFile;            // of a loaded level or class: its name in messages
    std::string definitions; // the #define and #class lines, for functions that are replaced
    std::vector<std::string> includedTexts; // their names
    std::vector<FormerCode> formerCode;     // of before functions were replaced
    std::shared_ptr<void> life;             // weak pointers to it tell when the program is gone
    bool logging = false;                   // switched by logScript
};

// A number for each function of a program, then for each of its api: what scripts pass around as a
// function's index. -1: there is none of that name.
int FindScriptFunction(const ScriptProgram& program, std::string_view name);

// Null: there is none of that number.
const ScriptFunction* FunctionAt(const ScriptProgram& program, int index);

int FindStructField(const ScriptStructDefinition& definition, std::string_view name);
int FindGlobalVariableIndex(const ScriptProgram& program, std::string_view name);
int FindLocalVariableIndex(const ScriptFunction& function, std::string_view name);

// Variables of a function that live in the frame of each call.
constexpr bool IsFrameScalar(ScriptKind kind) {
    return kind == ScriptKind::Int || kind == ScriptKind::Float || kind == ScriptKind::Hash;
}

// The size of all that a variable holds, in bytes; of a text, of its first buffer.
int VariableBytes(const std::vector<ScriptStructDefinition>& structs,
                  const ScriptVariable& variable);

// Those behind the pointer of an argument that is a structure.
inline int32_t StructureBytes(const ScriptCell* argument) {
    return argument[0].pointer == nullptr ? 0 : argument[1].tag.size;
}

const std::vector<ScriptStructDefinition>& BuiltInStructs();

// The buffers of the string variables go back to the heap. No other thread uses the data.
void ReleaseTexts(ScriptHeap& heap, const std::vector<ScriptVariable>& variables, ScriptData& data);

// Gives a variable in the data its declared content, or zeros.
void ResetVariable(ScriptProgram& program, const ScriptVariable& variable, ScriptData& data);
// Those that outlast a call, but for texts.
void ResetFunctionVariables(ScriptFunction& function);

// Int and float globals get their declared values: when a game starts.
void ResetScriptGlobals(ScriptProgram& program);

// These also empty what has no declared content.
void ResetProgramVariables(ScriptProgram& program);
void ResetEntryFunctionVariables(ScriptProgram& program);
void ResetGlobalVariableByName(ScriptProgram& program, std::string_view name);
