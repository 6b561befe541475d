#include "engine/script/gate.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <thread>
#include <type_traits>
#include <utility>

#include "engine/script/call.h"
#include "engine/script/frames.h"
#include "platform/jobs/jobs.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr auto tick = 50ms;
constexpr int ticksUntilOverdue = 20;
constexpr int ticksUntilRest = 40;  // without a script, until the watch's thread ends
constexpr auto turn = 1ms;          // of the interface thread and of the others, when both call
constexpr auto longestTurn = 100ms; // of the interface thread, after others had a longer one
constexpr auto quietTime = 200us;   // without a call, after which the others' turn is over
constexpr auto shortNap = 1ms;
constexpr auto longNap = 50ms;
constexpr uint32_t overdueBit = 1u << 31, progressBit = 1u << 30, stopBit = 1u << 29;
constexpr uint32_t waitingThreads = stopBit - 1;

// A call that waits for the interface thread.
struct HandedCall {
    ScriptCall& call;
    double result = 0;
    bool isDone = false;
};

thread_local ScriptContext* runningContext = nullptr;

} // namespace

struct ScriptLock {
    ~ScriptLock() {
        const std::lock_guard guard(mutex);
        isEnding = true;
        ticked.notify_all();
    }

    const std::thread::id interfaceThread = std::this_thread::get_id();
    ScriptTurns turns;

    // Read without the mutex. While `attention` is 0 the holder passes the gates at once.
    std::atomic<std::thread::id> holder = interfaceThread; // no thread: the lock is free
    std::atomic<uint32_t> attention = 0;   // threads that wait for the holder, and three bits
    std::atomic<uint32_t> watchNumber = 0; // odd while the interface thread is busy with scripts
    std::atomic<int> stopsAsked = 0;       // by the user, during that time
    std::atomic<bool> isTicking = false;
    std::atomic<bool> showsProgress = false;

    // Of the interface thread alone.
    int watchDepth = 0;
    Clock::time_point turnEnd;
    std::map<const ScriptFunction*, std::function<void(float)>> progressCallbacks;
    std::unique_ptr<ScriptContext>
        progressContext; // the script's own is in the middle of a statement

    std::mutex mutex; // guards the rest
    std::condition_variable released, woken, ticked;
    bool interfaceWaits = false; // it comes first
    uint64_t useCount = 0;       // of the lock and of handed calls, by other threads
    uint64_t wakeCount = 0;
    std::deque<HandedCall*> handedCalls;
    std::optional<ScriptError> threadError;
    bool isEnding = false;
    Job watch; // last: it ends before what it uses
};

namespace {

bool IsInterface(const ScriptLock& lock) {
    return lock.interfaceThread == std::this_thread::get_id();
}

bool Holds(const ScriptLock& lock) {
    return lock.holder.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

bool OthersWait(const ScriptLock& lock) {
    return (lock.attention & waitingThreads) != 0;
}

// ---- The watch. Gates have no time to read a clock, so a thread tells them when a run lasts.

void Tick(ScriptLock& lock) {
    std::unique_lock guard(lock.mutex);
    uint32_t number = lock.watchNumber;
    int ticks = 0;
    while (!lock.ticked.wait_for(guard, tick, [&] { return lock.isEnding; })) {
        const uint32_t former = std::exchange(number, lock.watchNumber);
        ticks = number == former ? ticks + 1 : 0;
        if (number % 2 == 1 && ticks > 0 && lock.showsProgress) {
            lock.attention |= progressBit;
        }
        if (number % 2 == 1 && ticks >= ticksUntilOverdue) {
            lock.attention |= overdueBit;
        } else if (number % 2 == 0 && ticks >= ticksUntilRest) {
            // A run that begins just now either sees this and starts another thread, or is seen.
            lock.isTicking = false;
            if (lock.watchNumber == number || lock.isTicking.exchange(true)) {
                return;
            }
        }
    }
}

void BeginWatch(ScriptState& state) {
    ScriptLock& lock = *state.lock;
    if (!IsInterface(lock) || lock.watchDepth++ > 0) {
        return;
    }
    lock.watchNumber++;
    if (state.keepAlive && !lock.isTicking && !lock.isTicking.exchange(true)) {
        lock.watch = StartThread([&lock](JobControl&) { Tick(lock); });
    }
}

void EndWatch(ScriptLock& lock) {
    if (IsInterface(lock) && --lock.watchDepth == 0) {
        lock.watchNumber++;
        lock.stopsAsked = 0;
        if ((lock.attention & (overdueBit | stopBit)) != 0) {
            lock.attention &= ~(overdueBit | stopBit);
        }
    }
}

void KeepAliveIfOverdue(ScriptState& state) {
    ScriptLock& lock = *state.lock;
    if ((lock.attention & overdueBit) == 0 || !IsInterface(lock)) {
        return;
    }
    lock.attention &= ~overdueBit; // until the next tick
    if (state.keepAlive && state.keepAlive()) {
        lock.stopsAsked++;
        lock.attention |= stopBit; // stays, so that every gate learns of it
    }
}

// ---- The lock

// The main script gets as much time as the others had, so that its frames end amid their long
// calls.
void BeginOwnTurn(ScriptLock& lock, Clock::time_point startOfOthers) {
    const Clock::time_point now = Clock::now();
    const auto length = std::clamp<Clock::duration>(now - startOfOthers, turn, longestTurn);
    lock.turnEnd = std::max(lock.turnEnd, now + length);
}

void Take(ScriptState& state) {
    ScriptLock& lock = *state.lock;
    if (Holds(lock)) {
        return;
    }
    const auto isFree = [&] { return lock.holder == std::thread::id(); };
    std::unique_lock guard(lock.mutex);
    lock.attention++;
    if (IsInterface(lock) && !isFree()) {
        const Clock::time_point start = Clock::now();
        lock.interfaceWaits = true;
        while (!lock.released.wait_for(guard, tick, isFree)) {
            guard.unlock();
            KeepAliveIfOverdue(state);
            guard.lock();
        }
        lock.interfaceWaits = false;
        BeginOwnTurn(lock, start);
    } else if (!IsInterface(lock)) {
        lock.released.wait(guard, [&] { return isFree() && !lock.interfaceWaits; });
        lock.useCount++;
    }
    lock.attention--;
    lock.holder = std::this_thread::get_id();
    guard.unlock();
    if (!IsInterface(lock) && runningContext != nullptr && lock.turns.begin) {
        lock.turns.begin(*runningContext, false);
    }
}

// True: the thread had it.
bool Release(ScriptLock& lock) {
    if (!Holds(lock)) {
        return false;
    }
    if (!IsInterface(lock) && runningContext != nullptr && lock.turns.end) {
        lock.turns.end(*runningContext, false);
    }
    const std::lock_guard guard(lock.mutex);
    lock.holder = std::thread::id();
    lock.released.notify_all();
    return true;
}

// ---- Calls for the interface thread

double CallHandler(ScriptCall& call) {
    const ScriptFunction& function = call.function;
    return function.callMode == ScriptCallMode::Float
               ? static_cast<double>(function.gatedFloatHandler(call))
               : static_cast<double>(function.gatedIntHandler(call));
}

double HandOver(ScriptCall& call) {
    ScriptLock& lock = *call.context.state.lock;
    Release(lock);
    HandedCall handed = {call};
    std::unique_lock guard(lock.mutex);
    lock.handedCalls.push_back(&handed);
    lock.attention++;
    lock.woken.notify_all();
    lock.woken.wait(guard, [&] { return handed.isDone; });
    return handed.result;
}

// On the interface thread, which has no lock afterwards.
void ServeHandedCall(ScriptState& state) {
    ScriptLock& lock = *state.lock;
    std::unique_lock guard(lock.mutex);
    if (lock.handedCalls.empty()) {
        return;
    }
    HandedCall& handed = *lock.handedCalls.front();
    lock.handedCalls.pop_front();
    lock.attention--;
    guard.unlock();

    Take(state);
    double result = -1;
    if (ScriptContext& context = handed.call.context; ScriptGoesOn(context)) {
        const ScopedValue running(runningContext, &context);
        const ScopedValue served(context.isServed, true);
        if (lock.turns.begin) {
            lock.turns.begin(context, true);
        }
        result = CallHandler(handed.call);
        if (lock.turns.end) {
            lock.turns.end(context, true);
        }
    }
    Release(lock);

    guard.lock();
    handed.result = result;
    handed.isDone = true;
    lock.useCount++;
    lock.woken.notify_all();
}

// The interface thread stands aside, and has no lock afterwards.
void GiveTurn(ScriptState& state, Seconds longest) {
    ScriptLock& lock = *state.lock;
    const Clock::time_point start = Clock::now();
    const auto end = start + longest;
    Release(lock);
    for (bool isQuiet = false; !isQuiet && Clock::now() < end;) {
        ServeHandedCall(state);
        std::unique_lock guard(lock.mutex);
        const uint64_t uses = lock.useCount;
        lock.woken.wait_for(guard, quietTime, [&] { return !lock.handedCalls.empty(); });
        isQuiet = lock.useCount == uses && !OthersWait(lock);
    }
    BeginOwnTurn(lock, start);
}

// Without the lock. `nextNap` tells how long to rest before the next look; nothing: no longer.
void Wait(ScriptState& state, const std::function<std::optional<Seconds>()>& nextNap) {
    ScriptLock& lock = *state.lock;
    const bool serves = IsInterface(lock);
    std::unique_lock guard(lock.mutex);
    for (;;) {
        const uint64_t wakes = lock.wakeCount;
        guard.unlock();
        if (serves) {
            ServeHandedCall(state);
        }
        const std::optional<Seconds> nap = nextNap();
        if (!nap) {
            return;
        }
        guard.lock();
        lock.woken.wait_for(guard, *nap, [&] {
            return lock.wakeCount != wakes || (serves && !lock.handedCalls.empty());
        });
    }
}

// Each nap of a script counts like the rounds of a loop between two looks.
bool GoesOnWaiting(ScriptContext& context) {
    context.roundsLeft -= roundsBetweenPolls;
    return ScriptGoesOn(context);
}

void ShowProgress(ScriptContext& context) {
    ScriptLock& lock = *context.state.lock;
    lock.attention &= ~progressBit;
    const ScriptFrame* frame = context.frame;
    while (frame->function != nullptr && !lock.progressCallbacks.contains(frame->function)) {
        frame--;
    }
    if (frame->function == nullptr || &context == lock.progressContext.get()) {
        return;
    }
    if (lock.progressContext == nullptr) {
        lock.progressContext = std::make_unique<ScriptContext>(context.state, context.session);
    }
    ScriptContext& own = *lock.progressContext;
    Take(context.state);
    const ScopedValue running(runningContext, &own);
    const std::function<void(float)> callback = lock.progressCallbacks[frame->function];
    callback(StatementFraction(*frame));
    if (own.failed) {
        ReportScriptError(context, own.scriptErrorMessage, own.scriptErrorOrigin);
        ClearScriptError(own);
    }
}

// ---- Gates

[[gnu::noinline]] double PassGateSlowly(ScriptCall& call, Gate gate) {
    ScriptState& state = call.context.state;
    ScriptLock& lock = *state.lock;
    if (!AttendToOthers(call.context)) {
        return -1;
    }
    if (gate == Gate::Free) {
        return CallHandler(call);
    }
    if (gate == Gate::Device && !IsInterface(lock)) {
        return HandOver(call);
    }
    Take(state);
    const double result = CallHandler(call);
    if (!IsInterface(lock)) {
        Release(lock); // the interface thread keeps it until somebody asks
    }
    return result;
}

template <typename Result, Gate gate>
Result PassGate(ScriptCall& call) {
    const ScriptContext& context = call.context;
    const ScriptLock& lock = *context.state.lock;
    const bool isOpen = lock.attention.load(std::memory_order_relaxed) == 0 && !context.failed &&
                        !context.stopRequested.load(std::memory_order_relaxed) &&
                        (gate == Gate::Free || Holds(lock)) &&
                        (gate != Gate::Device || IsInterface(lock));
    if (!isOpen) [[unlikely]] {
        return static_cast<Result>(PassGateSlowly(call, gate));
    }
    if constexpr (std::is_same_v<Result, float>) {
        return call.function.gatedFloatHandler(call);
    } else {
        return call.function.gatedIntHandler(call);
    }
}

template <typename Result>
auto GateFunction(Gate gate) {
    return gate == Gate::Free     ? PassGate<Result, Gate::Free>
           : gate == Gate::Locked ? PassGate<Result, Gate::Locked>
                                  : PassGate<Result, Gate::Device>;
}

} // namespace

std::shared_ptr<ScriptLock> MakeScriptLock() {
    return std::make_shared<ScriptLock>();
}

bool ScriptGoesOn(ScriptContext& context) {
    KeepAliveIfOverdue(context.state);
    const int stopsNeeded = context.isParallel ? 2 : 1;
    if (context.stopRequested || context.roundsLeft < 0 ||
        context.state.lock->stopsAsked >= stopsNeeded) {
        const ScriptFunction* running = context.RunningFunction();
        ReportScriptError(context, std::string(stoppedMessage),
                          running != nullptr ? running->name : "");
    }
    return !context.failed;
}

bool WaitUntil(ScriptContext& context, const std::function<bool()>& isDone) {
    const ScriptWait wait(context);
    Wait(context.state, [&]() -> std::optional<Seconds> {
        return isDone() || !GoesOnWaiting(context) ? std::nullopt : std::optional(shortNap);
    });
    return !context.failed;
}

bool SleepScript(ScriptContext& context, double seconds) {
    const ScriptWait wait(context);
    const Clock::time_point start = Clock::now();
    Wait(context.state, [&]() -> std::optional<Seconds> {
        const Seconds left = Seconds(seconds) - (Clock::now() - start);
        const bool waits = left.count() > 0 && GoesOnWaiting(context);
        return waits ? std::optional(std::min<Seconds>(left, longNap)) : std::nullopt;
    });
    return !context.failed;
}

ScriptWait::ScriptWait(ScriptContext& context)
    : context(context), hadLock(Release(*context.state.lock)) {
    // In a run inside of another, the handler between them may hold a text.
    if (context.runDepth == 1) {
        context.state.heap.RemoveReader(context.textReader);
    }
}

ScriptWait::~ScriptWait() {
    if (context.runDepth == 1) {
        context.state.heap.AddReader(context.textReader);
    }
    if (hadLock) {
        Take(context.state);
    }
}

void SetProgressCallback(ScriptContext& context, std::function<void(float)> callback) {
    ScriptLock& lock = *context.state.lock;
    if (!IsInterface(lock)) {
        return;
    }
    if (callback) {
        lock.progressCallbacks[context.RunningFunction()] = std::move(callback);
        lock.attention |= progressBit;
    } else {
        lock.progressCallbacks.erase(context.RunningFunction());
    }
    lock.showsProgress = !lock.progressCallbacks.empty();
}

void ClearProgressCallbacks(ScriptState& state) {
    state.lock->progressCallbacks.clear();
    state.lock->showsProgress = false;
    state.lock->attention &= ~progressBit;
}

void WaitForScripts(ScriptState& state, const std::function<bool()>& isDone) {
    if (isDone()) {
        return;
    }
    BeginWatch(state);
    const bool hadLock = Release(*state.lock);
    Wait(state, [&]() -> std::optional<Seconds> {
        KeepAliveIfOverdue(state);
        return isDone() ? std::nullopt : std::optional(shortNap);
    });
    if (hadLock) {
        Take(state);
    }
    EndWatch(*state.lock);
}

int StopsAsked(const ScriptState& state) {
    return state.lock->stopsAsked;
}

void WakeScriptWaits(ScriptState& state) {
    ScriptLock& lock = *state.lock;
    const std::lock_guard guard(lock.mutex);
    lock.wakeCount++;
    lock.woken.notify_all();
}

void LetScriptThreadsRun(ScriptState& state, double longestSeconds) {
    if (OthersWait(*state.lock)) {
        BeginWatch(state);
        GiveTurn(state, Seconds(longestSeconds));
        Take(state);
        EndWatch(*state.lock);
    }
}

bool IsInterfaceThread(const ScriptState& state) {
    return IsInterface(*state.lock);
}

ScriptContext* RunningScriptContext() {
    return runningContext;
}

void LeaveThreadError(const ScriptContext& context) {
    ScriptLock& lock = *context.state.lock;
    const std::lock_guard guard(lock.mutex);
    const bool wasStopped =
        context.stopRequested || context.scriptErrorMessage.starts_with(stoppedMessage);
    if (context.failed && !wasStopped && !lock.threadError) {
        lock.threadError = ErrorOf(context);
    }
}

std::optional<ScriptError> TakeThreadError(ScriptState& state) {
    const std::lock_guard guard(state.lock->mutex);
    return std::exchange(state.lock->threadError, std::nullopt);
}

void SetScriptTurns(ScriptState& state, ScriptTurns turns) {
    state.lock->turns = std::move(turns);
}

ScriptTurnScope::ScriptTurnScope(ScriptState& state) : state(state), hadLock(Holds(*state.lock)) {
    Take(state);
}

ScriptTurnScope::~ScriptTurnScope() {
    if (!hadLock) {
        Release(*state.lock);
    }
}

void PrepareScriptThread(const ScriptContext& thread, const ScriptProgram& program) {
    ScriptLock& lock = *thread.state.lock;
    assert(Holds(lock));
    if (lock.turns.prepare) {
        lock.turns.prepare(thread, program);
    }
}

ScriptIntHandler IntGate(Gate gate) {
    return GateFunction<int32_t>(gate);
}

ScriptFloatHandler FloatGate(Gate gate) {
    return GateFunction<float>(gate);
}

bool AttendToOthers(ScriptContext& context) {
    ScriptLock& lock = *context.state.lock;
    if (OthersWait(lock)) {
        if (!IsInterface(lock)) {
            Release(lock);
        } else if (Clock::now() >= lock.turnEnd) {
            GiveTurn(context.state, turn);
        }
    }
    if ((lock.attention & progressBit) != 0 && IsInterface(lock) && !context.failed) {
        ShowProgress(context);
    }
    return ScriptGoesOn(context);
}

ScriptRunScope::ScriptRunScope(ScriptContext& context)
    : state(context.state),
      outerContext(std::exchange(runningContext, &context)),
      hadLock(Holds(*state.lock)) {
    BeginWatch(state);
}

ScriptRunScope::~ScriptRunScope() {
    if (hadLock) {
        Take(state);
    }
    EndWatch(*state.lock);
    runningContext = outerContext;
}
