#include "engine/script/parallel.h"

#include <algorithm>

namespace {

// The free slot with the highest number, or null.
ScriptParallels::Slot* FindFreeSlot(ScriptParallels& parallels) {
    const auto found = std::find_if(parallels.slots.rbegin(), parallels.slots.rend(),
                                    [](const ScriptParallels::Slot& slot) { return !slot.busy; });
    return found == parallels.slots.rend() ? nullptr : &*found;
}

bool IsAnyBusy(const ScriptParallels& parallels) {
    return std::any_of(parallels.slots.begin(), parallels.slots.end(),
                       [](const ScriptParallels::Slot& slot) { return slot.busy; });
}

} // namespace

void StartParallelFunction(ScriptContext& caller, const ScriptFunction& function) {
    ScriptParallels& parallels = *function.program->parallels;
    std::unique_lock lock(parallels.mutex);
    ScriptParallels::Slot* slot = FindFreeSlot(parallels);
    if (slot == nullptr && caller.isParallel) {
        lock.unlock();
        ReportScriptError(caller, "Too many parallel functions.", function.name);
        return;
    }
    while (slot == nullptr) {
        parallels.freed.wait(lock);
        slot = FindFreeSlot(parallels);
    }
    slot->busy = true;

    // The slot's last thread has ended or is just ending. The lock stays until the job is stored:
    // a short function would free the slot for another caller before.
    slot->job = Job();
    if (slot->context == nullptr) {
        slot->context = std::make_unique<ScriptContext>(caller.state, caller.session);
        slot->context->isParallel = true;
    }
    ScriptContext& context = *slot->context;
    context.failed = false;
    context.scriptErrorMessage.clear();
    slot->job = StartThread([&parallels, slot, &context, &function](JobControl&) {
        RunScriptFunctionFloat(context, function);
        const std::lock_guard guard(parallels.mutex);
        slot->busy = false;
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
