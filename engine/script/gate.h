#pragma once

// How the scripts of several threads share one engine, and how a script that never ends is ended.
//
// One lock guards all that handlers work on. The interface thread has it whenever it runs no
// script, so frames and commands need not think of it. It lets go only between the statements of a
// script, in the waits below and in LetScriptThreadsRun. So whoever runs a script function or waits
// must expect that anything has changed afterwards.
//
// A gate stands before each bound handler (see Gate in api.h). Besides locking it skips the handler
// when the script has failed or shall stop; the result is -1 then.

#include <functional>
#include <optional>

#include "engine/script/context.h"

// The error of a script that was told to stop.
constexpr std::string_view stoppedMessage = "Stopped.";

// ---- For handlers

// Asked in each round of a long loop. False: the script has failed or the user has stopped it, and
// the handler returns. The lock stays where it is.
[[nodiscard]] bool ScriptGoesOn(ScriptContext& context);

// These wait while other threads' handlers run, and keep the window alive. Texts that were read
// before may be freed, and `isDone` is called without the lock. False: the script was stopped.
bool WaitUntil(ScriptContext& context, const std::function<bool()>& isDone);
bool SleepScript(ScriptContext& context, double seconds);

// For a handler that blocks in a call of the system and touches neither the session nor its
// arguments meanwhile: other threads' handlers run, and the texts that they give up are freed.
class ScriptWait {
public:
    explicit ScriptWait(ScriptContext& context);
    ScriptWait(const ScriptWait&) = delete;
    ScriptWait& operator=(const ScriptWait&) = delete;
    ~ScriptWait();

private:
    ScriptContext& context;
    bool hadLock;
};

// While the script function that calls the handler runs on the interface thread, the callback gets
// the share of its statements that are done, from 0 to 1: at its next call of a handler, and then
// twenty times a second. It may draw and run scripts. An empty one ends this.
void SetProgressCallback(ScriptContext& context, std::function<void(float)> callback);

// ---- For the engine

void ClearProgressCallbacks(ScriptState& state);

// Use it in the place of a join for work that may run scripts: they need the lock, and this thread.
void WaitForScripts(ScriptState& state, const std::function<bool()>& isDone);
// How often the user has asked to stop what the interface thread does now. The first time ends its
// own scripts, the second time also those of other threads.
int StopsAsked(const ScriptState& state);
// Waits look again at once. Without it they do after a millisecond. Any thread.
void WakeScriptWaits(ScriptState& state);

// Once in each frame. Returns at once unless other threads wait for a handler, and as soon as they
// call none any more.
void LetScriptThreadsRun(ScriptState& state, double longestSeconds);

bool IsInterfaceThread(const ScriptState& state);

// The context in which this thread runs a script or a handler; null: it runs none.
ScriptContext* RunningScriptContext();

// A thread whose function has ended leaves its error, unless it was told to stop. The first stays.
void LeaveThreadError(const ScriptContext& context);
std::optional<ScriptError> TakeThreadError(ScriptState& state);

// What threads have for themselves, such as the scene that they work on. All three are called with
// the lock. `hasDevice`: the interface thread makes a call in the thread's place.
struct ScriptTurns {
    // For a thread that is about to run functions of the program; its caller has its turn.
    std::function<void(const ScriptContext& thread, const ScriptProgram& program)> prepare;
    // The thread's own take the place of what the others have, and then make way again.
    std::function<void(const ScriptContext&thread, bool hasDevice)> begin, end;
};
// Once, before any script runs. Without it threads share all that they find.
void SetScriptTurns(ScriptState& state, ScriptTurns turns);

// ---- For the script machine

// Between two gates: waits for the lock, and gives it back if the thread didn't have it before.
class ScriptTurnScope {
public:
    explicit ScriptTurnScope(ScriptState& state);
    ScriptTurnScope(const ScriptTurnScope&) = delete;
    ScriptTurnScope& operator=(const ScriptTurnScope&) = delete;
    ~ScriptTurnScope();

private:
    ScriptState& state;
    bool hadLock;
};

// With the lock; see ScriptTurns::prepare.
void PrepareScriptThread(const ScriptContext& thread, const ScriptProgram& program);

ScriptIntHandler IntGate(Gate gate);
ScriptFloatHandler FloatGate(Gate gate);

// Between two statements: ScriptGoesOn, and other threads get their turn.
[[nodiscard]] bool AttendToOthers(ScriptContext& context);

// Around each run of a function. Afterwards the thread has the lock if it had it before.
class ScriptRunScope {
public:
    explicit ScriptRunScope(ScriptContext& context);
    ScriptRunScope(const ScriptRunScope&) = delete;
    ScriptRunScope& operator=(const ScriptRunScope&) = delete;
    ~ScriptRunScope();

private:
    ScriptState& state;
    ScriptContext* outerContext;
    bool hadLock;
};
