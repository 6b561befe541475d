// Functions on threads of their own, and waiting for them.

#include "engine/script/parallel.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "platform/system/machine.h"

namespace {

// The engine's own functions need a script that calls them.
int32_t Start(const ScriptCall& call, int pauseMilliseconds) {
    const ScriptFunction* function = NamedFunction(call, 0);
    if (function == nullptr || function->program == nullptr) {
        return -1;
    }
    return StartScriptThread(call.context, *function, pauseMilliseconds);
}

int32_t CreateThread(ScriptCall& call) {
    return Start(call, runOnce);
}

int32_t CreateRepeatingThread(ScriptCall& call) {
    return Start(call, std::max(call.Int(1), 0));
}

int32_t StopThread(ScriptCall& call) {
    StopScriptThread(call.context.state, call.Int(0));
    return 0;
}

int32_t JoinThread(ScriptCall& call) {
    JoinScriptThread(call.context, call.Int(0));
    return 0;
}

int32_t CountProcessors(ScriptCall&) {
    return ProcessorCount();
}

int32_t WaitForParallels(ScriptCall& call) {
    WaitForParallelFunctions(call.Program(), call.context);
    return 0;
}

int32_t HaveParallelsEnded(ScriptCall& call) {
    return HasParallelFunctions(call.Program()) ? 0 : 1;
}

// The threads have a mutex of their own. Objects are packed, and the scripts of scenes compiled, on
// the thread that asks for it, so the last two have nothing to wait for and nothing to choose.
constexpr ScriptHandler handlers[] = {
    {"createThread", CreateThread},
    {"createThreadMS", CreateRepeatingThread},
    {"stopThread", StopThread},
    {"threadJoin", JoinThread},
    {"nbThreads", CountProcessors},
    {"waitParallels", WaitForParallels},
    {"join", HaveParallelsEnded},
    {"waitWorks", Answer<0>},
    {"MultithreadCompileScripts", Answer<0>},
};

} // namespace

void BindMachineThreadFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
