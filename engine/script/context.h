#pragma once

// Running script functions. Each thread that runs them has a context of its own.

#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "engine/script/api.h"
#include "engine/script/program.h"

struct ScriptCall;
struct ScriptLock;    // gate.cpp
struct ScriptThreads; // parallel.cpp
struct Session;

// What a pixel variable asks of the texture that it has loaded.
enum class PixelRequest { Peek = 1, Poke = 2, Set = 3, Blt = 4 };

std::shared_ptr<ScriptLock> MakeScriptLock();
std::shared_ptr<ScriptThreads> MakeScriptThreads();

// The scripts' share of the session. The thread that makes it is its interface thread.
struct ScriptState {
    ScriptApi api;     // of game scripts
    ScriptNames names; // its variables
    ScriptHeap heap;

    bool debugMode = false;      // compiled with the debug command: more is reported
    bool badIndexIsError = true; // else, as in players: log it once, read 0, write nothing

    // Gets lines about stopped functions and what scripts log, from any thread. Not set: they go to
    // the standard error output.
    std::function<void(std::string_view)> log;

    // Not set: there are no textures.
    std::function<int32_t(int32_t texture, std::span<const int32_t, 7> values,
                          PixelRequest request)>
        pixelOperation;

    // Called on the interface thread when a run has lasted a second, and then every 50 ms. True:
    // the user wants it to stop. Not set: runs last as long as they like.
    std::function<bool()> keepAlive;

    // That threads get to end by themselves when their program stops and nobody can be asked.
    double parallelGraceSeconds = 1;

    // An error or a stop has ended a function in the middle. Whoever acts on it clears it.
    std::atomic<bool> hasBrokenRun = false;

    std::shared_ptr<ScriptLock> lock = MakeScriptLock();
    std::shared_ptr<ScriptThreads> threads = MakeScriptThreads(); // last: they use all the rest
};

// Makes the table of game scripts and its variables. The state stays where it is from now on.
void InitScriptState(ScriptState& state);

void PrintScriptDebug(const ScriptState& state, std::string_view line);

// Without initial values, so that a context does not touch the memory of frames it never needs.
struct ScriptFrame {
    const ScriptFunction* function;
    const ScriptInstruction* next; // while it calls another function
    ScriptCell* cells;
    ScriptData* data;  // null: the function has none
    size_t ownedTexts; // that were in use when the function was called
};

// A string variable that lives as long as a call. Later calls use it and its memory again.
struct OwnedText {
    ScriptCell variable = {};
    ScriptBuffer buffer = {.size = 0, .isLent = true, .index = 0, .bytes = nullptr};
    size_t room = 0; // in the buffer's memory
};

// The part of a context that native code works with.
struct ScriptRunState {
    Session* session = nullptr;   // for handlers; null only in tests
    ScriptFrame* frame = nullptr; // of the running function
    ScriptFrame* lastFrame = nullptr;
    ScriptCell* freeCells = nullptr; // behind those in use when a handler runs
    ScriptCell* endOfCells = nullptr;
    size_t ownedTextCount = 0;   // of those in use
    int32_t roundsUntilPoll = 0; // of loops and calls, until somebody looks if the run shall end

    // The first error stays until OPEN, LOOP or CLOSE runs again.
    // The result of the function that is being called goes to an int: see CompileReturn.
    int32_t wantsWhole = 0;
    bool failed = false;
};

struct ScriptContext : ScriptRunState {
    ScriptContext(ScriptState& state, Session* session);
    ScriptContext(const ScriptContext&) = delete;
    ScriptContext& operator=(const ScriptContext&) = delete;
    ~ScriptContext();

    ScriptState& state;
    bool isParallel = false; // runs on a thread of its own
    bool isServed = false;   // the interface thread, which alone reads this, makes a call for it

    std::string scriptErrorMessage;
    std::string scriptErrorFunction; // the outermost script function that was stopped
    std::string scriptErrorOrigin;   // the function that failed: a handler's, or a script's own
    int scriptErrorLine = -1;        // where the failing statement stands
    const ScriptProgram* scriptErrorProgram = nullptr; // that has this line; only compared

    std::string scratch; // for handlers that build a text

    // Set by another thread to end the run soon. Handlers that wait look at it, too.
    std::atomic<bool> stopRequested = false;
    int64_t roundsLeft = INT64_MAX; // that loops may still make; for scripts that nobody knows

    // The running function; null outside of runs.
    const ScriptFunction* RunningFunction() const { return frame->function; }

    // Of those who run functions.
    std::unique_ptr<ScriptCell[]> cells;
    std::unique_ptr<ScriptFrame[]> frames; // the first one stands for no function
    int runDepth = 0;                      // runs inside of each other, through handlers
    TextReader textReader;
    std::vector<std::unique_ptr<ScriptData>> privateData; // of functions that were running already
    size_t privateDataCount = 0;                          // of those in use
    std::vector<std::unique_ptr<OwnedText>> ownedTexts;   // copies of literals, and of private data
    size_t copyBytes = 0;                                 // that both lists hold, in use or not
    std::vector<std::vector<ScriptCell>> spareStructure;  // stands for those that there aren't
};

// A context's error, to be kept and shown.
struct ScriptError {
    std::string message;
    std::string function; // that failed; empty: the message stands alone
    int line = -1;
    const ScriptProgram* program = nullptr; // only compared: it may be gone
};

// An argument for a script function that the engine calls.
struct ScriptArgument {
    ScriptArgument(int32_t value);
    ScriptArgument(float value);
    ScriptArgument(double value);
    // A vector (3), matrix (16) or other structure of floats, which the function may write.
    ScriptArgument(float* values, int count);
    ScriptArgument(std::string_view literal);
    ScriptArgument(const char* literal) : ScriptArgument(std::string_view(literal)) {}
    // What the handler of a function declared with "..." got.
    ScriptArgument(const ScriptCall& call, int argument);

    ScriptCell cells[argumentCells];
};

// Run a function, of any calling mode, to its end or to its first error. Arguments that are missing
// are 0, empty texts and zeroed structures, or what the function keeps of its last call; those too
// many are ignored.
int32_t RunScriptFunction(ScriptContext& context, const ScriptFunction& function,
                          std::span<const ScriptArgument> arguments = {});
float RunScriptFunctionFloat(ScriptContext& context, const ScriptFunction& function,
                             std::span<const ScriptArgument> arguments = {});

// Records the error unless one is pending. The running function stops after its statement.
void ReportScriptError(ScriptContext& context, std::string message, std::string_view function);
void ClearScriptError(ScriptContext& context);
ScriptError ErrorOf(const ScriptContext& context);
