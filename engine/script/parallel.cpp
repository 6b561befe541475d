#include "engine/script/parallel.h"

#include <algorithm>
#include <chrono>

namespace {

// The free slot with the highest number, or null.
ScriptParallels::Slot* FindFreeSlot(ScriptParallels& parallels) {
    const auto found =
        std::find_if(parallels.slots.rbegin(), parallels.slots.rend(),
                     [](const ScriptParallels::Slot& slot) { return slot.function == nullptr; });
    return found == parallels.slots.rend() ? nullptr : &*found;
}

bool IsAnyBusy(const ScriptParallels& parallels) {
    return std::any_of(parallels.slots.begin(), parallels.slots.end(),
                       [](const ScriptParallels::Slot& slot) { return slot.function != nullptr; });
}

} // namespace

void StartParallelFunction(ScriptContext& caller, const ScriptFunction& function) {
    ScriptParallels& parallels = *function.program->parallels;
    std::unique_lock lock(parallels.mutex);
    if (parallels.isStopping) {
        return;
    }
    ScriptParallels::Slot* slot = FindFreeSlot(parallels);
    if (slot == nullptr && caller.isParallel) {
        lock.unlock();
        ReportScriptError(caller, "Too many parallel functions.", function.name);
        return;
    }
    while (slot == nullptr) {
        const ScriptWait wait(caller);
        parallels.freed.wait(lock);
        slot = FindFreeSlot(parallels);
    }
    slot->function = &function;

    // The slot's last thread has ended or is just ending. The lock stays until the job is stored:
    // a short function would free the slot for another caller before.
    slot->job = Job();
    if (slot->context == nullptr) {
        slot->context = std::make_unique<ScriptContext>(caller.state, caller.session);
        slot->context->isParallel = true;
    }
    ScriptContext& context = *slot->context;
    context.failed = false;
    context.stopRequested = false;
    context.scriptErrorMessage.clear();
    slot->job = StartThread([&parallels, slot, &context, &function](JobControl&) {
        RunScriptFunctionFloat(context, function);
        const std::lock_guard guard(parallels.mutex);
        slot->function = nullptr;
        parallels.freed.notify_all();
    });
}

bool HasParallelFunctions(const ScriptProgram& program) {
    const std::lock_guard lock(program.parallels->mutex);
    return IsAnyBusy(*program.parallels);
}

void WaitForParallelFunctions(const ScriptProgram& program) {
    std::unique_lock lock(program.parallels->mutex);
    program.parallels->freed.wait(lock, [&] { return !IsAnyBusy(*program.parallels); });
}

void WaitForParallelFunctions(const ScriptProgram& program, ScriptContext& caller) {
    ScriptParallels& parallels = *program.parallels;
    const ScriptWait wait(caller);
    std::unique_lock lock(parallels.mutex);
    const auto own = std::ranges::find_if(
        parallels.slots, [&](const auto& slot) { return slot.context.get() == &caller; });
    if (own == parallels.slots.end()) {
        parallels.freed.wait(lock, [&] { return !IsAnyBusy(parallels); });
        return;
    }
    own->isWaiting = true;
    parallels.freed.wait(lock, [&] {
        return std::ranges::all_of(parallels.slots, [](const auto& slot) {
            return slot.function == nullptr || slot.isWaiting;
        });
    });
    own->isWaiting = false;
}

void EndParallelFunctions(const ScriptProgram& program) {
    ScriptParallels& parallels = *program.parallels;
    const auto haveEnded = [&] { return !IsAnyBusy(parallels); };
    std::unique_lock lock(parallels.mutex);
    if (haveEnded() ||
        parallels.freed.wait_for(
            lock, std::chrono::duration<double>(program.state.parallelGraceSeconds), haveEnded)) {
        return;
    }
    parallels.isStopping = true;
    for (const ScriptParallels::Slot& slot : parallels.slots) {
        if (slot.function != nullptr) {
            slot.context->stopRequested = true;
            PrintScriptDebug(program.state, slot.function->name + " did not end and is stopped.");
        }
    }
    parallels.freed.wait(lock, haveEnded);
    parallels.isStopping = false;
}
