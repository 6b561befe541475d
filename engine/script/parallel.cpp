#include "engine/script/parallel.h"

#include <algorithm>
#include <chrono>
#include <list>
#include <mutex>

#include "engine/math/vectors.h"
#include "engine/script/gate.h"
#include "platform/files/last_write.h"
#include "platform/jobs/jobs.h"
#include "platform/jobs/run_in_memory.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int maximumParallels = 4;
constexpr int noNumber = -1;

struct ScriptThread {
    const ScriptProgram* program = nullptr;   // null: the record is free
    const ScriptFunction* function = nullptr; // that it runs
    int number = noNumber;                    // a parallel function has none
    bool repeats = false;
    bool isWaiting = false;              // for the parallel functions
    bool isPausing = false;              // between two runs
    std::shared_ptr<const bool> writing; // see MarkOfWriter
    std::vector<const ScriptProgram*> visitedPrograms;
    std::unique_ptr<ScriptContext> context;
    Job job;
};

} // namespace

struct ScriptThreads {
    std::mutex mutex;                // guards all of this
    std::list<ScriptThread> records; // those of threads that have ended are used again
    std::vector<const ScriptProgram*> endingPrograms; // they start no more threads; null: all
    const ScriptProgram* pausedProgram = nullptr;     // none of its functions is run again yet
    std::string awaitedFunction;                      // by whoever ends threads
    const ScriptProgram* awaitedProgram = nullptr;    // whose threads these are; null: all
    Clock::time_point awaitedSince;                   // when the wait for them began
    bool areLate = false;                             // see StopLateThreads
};

namespace {

template <typename Test>
int CountThreads(ScriptThreads& threads, const ScriptProgram& program, Test test) {
    return static_cast<int>(std::ranges::count_if(threads.records, [&](const ScriptThread& thread) {
        return thread.program == &program && test(thread);
    }));
}

bool IsParallel(const ScriptThread& thread) {
    return thread.number == noNumber;
}

ScriptThread* FindNumber(ScriptThreads& threads, int number) {
    const auto found = std::ranges::find_if(threads.records, [&](const ScriptThread& thread) {
        return thread.program != nullptr && !IsParallel(thread) && thread.number == number;
    });
    return found != threads.records.end() ? &*found : nullptr;
}

ScriptThread* FindOwn(ScriptThreads& threads, const ScriptContext& context) {
    const auto found = std::ranges::find_if(threads.records, [&](const ScriptThread& thread) {
        return thread.context.get() == &context;
    });
    return found != threads.records.end() ? &*found : nullptr;
}

// It is the caller, or waits for a call in whose middle the interface thread makes the caller's.
bool WaitsForCaller(const ScriptThread& thread, const ScriptContext& caller) {
    return thread.context.get() == &caller ||
           (IsInterfaceThread(caller.state) && thread.context->isServed);
}

bool IsEnding(const ScriptThreads& threads, const ScriptProgram& program) {
    return std::ranges::any_of(threads.endingPrograms, [&](const ScriptProgram* ending) {
        return ending == nullptr || ending == &program;
    });
}

bool IsInside(const ScriptThread& thread, const ScriptProgram& program) {
    return (thread.program == &program && !thread.isPausing) ||
           std::ranges::count(thread.visitedPrograms, &program) > 0;
}

// False: the thread shall end. Whoever clears `repeats` during a pause also ends the pause.
bool Pause(ScriptThreads& threads, ScriptThread& thread, int milliseconds) {
    std::unique_lock guard(threads.mutex);
    if (!thread.repeats || thread.context->failed) {
        return false;
    }
    thread.isPausing = true;
    guard.unlock();
    SleepScript(*thread.context, milliseconds / 1000.0);
    guard.lock();
    while (thread.repeats && thread.program == threads.pausedProgram) {
        guard.unlock();
        SleepScript(*thread.context, 0.001);
        guard.lock();
    }
    thread.isPausing = false;
    return thread.repeats;
}

void StopRepeating(ScriptThread& thread) {
    thread.repeats = false;
    if (thread.isPausing) {
        thread.context->stopRequested = true;
    }
}

// In the caller's turn and with the mutex, which stays until the job is stored: a short function
// would free the record for another caller before.
void Start(ScriptContext& caller, const ScriptProgram& program, const ScriptFunction& function,
           int number, int pauseMilliseconds) {
    ScriptThreads& threads = *caller.state.threads;
    const auto free = std::ranges::find(threads.records, nullptr, &ScriptThread::program);
    ScriptThread& thread = free != threads.records.end() ? *free : threads.records.emplace_back();
    thread.job = Job(); // its last thread has ended or is just ending
    thread.program = &program;
    thread.function = &function;
    thread.number = number;
    thread.repeats = pauseMilliseconds != runOnce;
    thread.writing = std::make_shared<const bool>(true);
    if (thread.context == nullptr) {
        thread.context = std::make_unique<ScriptContext>(caller.state, caller.session);
        thread.context->isParallel = true;
    }
    ClearScriptError(*thread.context);
    thread.context->stopRequested = false;
    thread.context->roundsLeft = caller.roundsLeft;
    PrepareScriptThread(*thread.context, program);
    thread.job = StartThread([&threads, &thread, pauseMilliseconds](JobControl&) {
        ScriptContext& context = *thread.context;
        if (!RunInMemory([&] {
                do {
                    RunScriptFunctionFloat(context, *thread.function);
                } while (Pause(threads, thread, pauseMilliseconds));
            })) {
            ReportScriptError(context, "There is not enough memory.", thread.function->name);
        }
        LeaveThreadError(context);
        const std::lock_guard guard(threads.mutex);
        thread.program = nullptr;
        WakeScriptWaits(context.state);
    });
}

// False: it was told before.
bool StopAtOnce(const ScriptThread& thread) {
    if (thread.context->stopRequested.exchange(true)) {
        return false;
    }
    PrintScriptDebug(thread.context->state, thread.function->name + " did not end and is stopped.");
    return true;
}

// Null: of any program.
bool IsOf(const ScriptThread& thread, const ScriptProgram* program) {
    return thread.program != nullptr && (program == nullptr || thread.program == program);
}

// With the mutex. False: none is left.
bool AskToEnd(ScriptThreads& threads, const ScriptProgram* program, bool atOnce) {
    if (atOnce && std::ranges::count(threads.endingPrograms, program) == 0) {
        threads.endingPrograms.push_back(program);
    }
    threads.awaitedFunction.clear();
    bool isAnyLeft = false;
    for (ScriptThread& thread : threads.records) {
        if (!IsOf(thread, program)) {
            continue;
        }
        isAnyLeft = true;
        threads.awaitedFunction = thread.function->name;
        StopRepeating(thread);
        if (atOnce) {
            StopAtOnce(thread);
        }
    }
    return isAnyLeft;
}

// Of this program; null: of all.
void EndThreads(ScriptState& state, const ScriptProgram* program, bool atOnce) {
    ScriptThreads& threads = *state.threads;
    const std::chrono::duration<double> grace(state.parallelGraceSeconds);
    const Clock::time_point start = Clock::now();
    const int stopsAsked = StopsAsked(state);
    {
        const std::lock_guard guard(threads.mutex);
        threads.awaitedProgram = program;
        threads.awaitedSince = start;
        threads.areLate = false;
    }
    WaitForScripts(state, [&] {
        const bool isLate =
            state.keepAlive ? StopsAsked(state) > stopsAsked : Clock::now() - start >= grace;
        const std::lock_guard guard(threads.mutex);
        return !AskToEnd(threads, program, atOnce || isLate || threads.areLate);
    });
    const std::lock_guard guard(threads.mutex);
    std::erase(threads.endingPrograms, program);
}

} // namespace

std::shared_ptr<ScriptThreads> MakeScriptThreads() {
    return std::make_shared<ScriptThreads>();
}

void StartParallelFunction(ScriptContext& caller, const ScriptFunction& function) {
    ScriptThreads& threads = *caller.state.threads;
    const ScriptProgram& program = *function.program;
    const auto start = [&] {
        const ScriptTurnScope turn(caller.state);
        const std::lock_guard guard(threads.mutex);
        if (IsEnding(threads, program)) {
            return true;
        }
        const bool hasRoom = CountThreads(threads, program, IsParallel) < maximumParallels;
        if (hasRoom) {
            Start(caller, program, function, noNumber, runOnce);
        }
        return hasRoom;
    };
    const auto isCallerParallel = [&] {
        const std::lock_guard guard(threads.mutex);
        const ScriptThread* own = FindOwn(threads, caller);
        return own != nullptr && IsParallel(*own);
    };
    if (start()) {
        return;
    }
    if (isCallerParallel()) {
        ReportScriptError(caller, "Too many parallel functions.", function.name);
    } else {
        WaitUntil(caller, start);
    }
}

bool HasScriptThreads(const ScriptState& state) {
    const std::lock_guard guard(state.threads->mutex);
    return std::ranges::any_of(state.threads->records, [](const ScriptThread& thread) {
        return thread.program != nullptr;
    });
}

bool HasParallelFunctions(const ScriptProgram& program) {
    ScriptThreads& threads = *program.state.threads;
    const std::lock_guard guard(threads.mutex);
    return CountThreads(threads, program, IsParallel) > 0;
}

void WaitForParallelFunctions(const ScriptProgram& program) {
    WaitForScripts(program.state, [&] { return !HasParallelFunctions(program); });
}

void WaitForParallelFunctions(const ScriptProgram& program, ScriptContext& caller) {
    ScriptThreads& threads = *program.state.threads;
    bool isParallel = false;
    const auto setWaiting = [&](bool isWaiting) {
        const std::lock_guard guard(threads.mutex);
        if (ScriptThread* own = FindOwn(threads, caller)) {
            own->isWaiting = isWaiting;
            isParallel = IsParallel(*own);
        }
    };
    setWaiting(true);
    WaitUntil(caller, [&] {
        const std::lock_guard guard(threads.mutex);
        return CountThreads(threads, program, [&](const ScriptThread& thread) {
                   return IsParallel(thread) && !(isParallel && thread.isWaiting) &&
                          !WaitsForCaller(thread, caller);
               }) == 0;
    });
    setWaiting(false);
}

int StartScriptThread(ScriptContext& caller, const ScriptFunction& function,
                      int pauseMilliseconds) {
    ScriptThreads& threads = *caller.state.threads;
    const ScriptProgram& program = *caller.RunningFunction()->program;
    const ScriptTurnScope turn(caller.state);
    const std::lock_guard guard(threads.mutex);
    for (int number = 0; number < maximumScriptThreads && !IsEnding(threads, program); number++) {
        if (FindNumber(threads, number) == nullptr) {
            Start(caller, program, function, number, pauseMilliseconds);
            return number;
        }
    }
    return -1;
}

void StopScriptThread(ScriptState& state, int number) {
    const std::lock_guard guard(state.threads->mutex);
    if (ScriptThread* thread = FindNumber(*state.threads, number)) {
        StopRepeating(*thread);
        WakeScriptWaits(state);
    }
}

void JoinScriptThread(ScriptContext& caller, int number) {
    ScriptThreads& threads = *caller.state.threads;
    WaitUntil(caller, [&] {
        const std::lock_guard guard(threads.mutex);
        const ScriptThread* thread = FindNumber(threads, number);
        return thread == nullptr || WaitsForCaller(*thread, caller);
    });
}

void EndParallelFunctions(const ScriptProgram& program, bool atOnce) {
    EndThreads(program.state, &program, atOnce);
}

void EndAllParallelFunctions(ScriptState& state, bool atOnce) {
    EndThreads(state, nullptr, atOnce);
}

ScriptThreadsPause::ScriptThreadsPause(const ScriptProgram& program) : program(program) {
    ScriptState& state = program.state;
    ScriptThreads& threads = *state.threads;
    const std::chrono::duration<double> grace(state.parallelGraceSeconds);
    const Clock::time_point start = Clock::now();
    WaitForScripts(state, [&] {
        const bool isLate = Clock::now() - start >= grace;
        const std::lock_guard guard(threads.mutex);
        threads.pausedProgram = &program;
        threads.awaitedFunction.clear();
        for (const ScriptThread& thread : threads.records) {
            if (!IsInside(thread, program)) {
                continue;
            }
            threads.awaitedFunction = thread.function->name;
            if (isLate && StopAtOnce(thread)) {
                stoppedFunctions.push_back(thread.function->name);
            }
        }
        return threads.awaitedFunction.empty();
    });
}

ScriptThreadsPause::~ScriptThreadsPause() {
    const std::lock_guard guard(program.state.threads->mutex);
    program.state.threads->pausedProgram = nullptr;
}

ScriptVisit::ScriptVisit(ScriptContext& context, const ScriptFunction& function)
    : context(context) {
    const ScriptFunction* caller = context.RunningFunction();
    if (!context.isParallel || caller == nullptr || function.program == nullptr ||
        function.program == caller->program || IsInterfaceThread(context.state)) {
        return;
    }
    visited = function.program;
    ScriptThreads& threads = *context.state.threads;
    std::unique_lock guard(threads.mutex);
    ScriptThread& own = *FindOwn(threads, context);
    while (threads.pausedProgram == visited && !IsInside(own, *visited) && !context.failed) {
        guard.unlock();
        const ScopedValue depth(context.runDepth,
                                context.runDepth + 1); // the caller may hold texts
        SleepScript(context, 0.001);
        guard.lock();
    }
    own.visitedPrograms.push_back(visited);
}

ScriptVisit::~ScriptVisit() {
    if (visited != nullptr) {
        const std::lock_guard guard(context.state.threads->mutex);
        FindOwn(*context.state.threads, context)->visitedPrograms.pop_back();
    }
}

std::string AwaitedFunction(const ScriptState& state) {
    const std::lock_guard guard(state.threads->mutex);
    return state.threads->awaitedFunction;
}

std::shared_ptr<const void> MarkOfWriter(const ScriptContext& caller) {
    ScriptThreads& threads = *caller.state.threads;
    const std::lock_guard guard(threads.mutex);
    const ScriptThread* own = FindOwn(threads, caller);
    return own != nullptr ? own->writing : nullptr;
}

void StopLateThreads(ScriptState& state) {
    constexpr double gracesOfWork = 5, gracesOfSaving = 20;
    ScriptThreads& threads = *state.threads;
    const std::lock_guard guard(threads.mutex);
    const double work = gracesOfWork * state.parallelGraceSeconds;
    const bool areSaving =
        SecondsSinceLastWrite() < work ||
        std::ranges::any_of(threads.records, [&](const ScriptThread& thread) {
            return IsOf(thread, threads.awaitedProgram) && thread.writing.use_count() > 1;
        });
    const std::chrono::duration<double> awaited = Clock::now() - threads.awaitedSince;
    threads.areLate =
        awaited.count() > (areSaving ? gracesOfSaving * state.parallelGraceSeconds : work);
}
