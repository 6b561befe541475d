// Tracing a script.

#include "engine/render/batch_2d.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_run.h"

namespace {

// A share of the session.
struct DebugTrace {
    int64_t lineCount = 0;
};

int32_t Debug(ScriptCall& call) {
    const int64_t number = SessionShare<DebugTrace>(call).lineCount++;
    PrintScriptDebug(call.context.state, std::to_string(number) + ": " + std::string(call.Text(0)));
    return 0;
}

int32_t SwitchLog(ScriptCall& call) {
    if (call.Int(0) == 0 || call.Int(0) == 1) {
        call.Program().logging = call.Int(0) == 1;
    }
    return 0;
}

// An error without a function, so that the message is all that the user reads. Players go on after
// errors, but not after this one.
int32_t StopWithMessage(ScriptCall& call) {
    call.session->game->runStopRequest = stopGame;
    ReportScriptError(call.context, std::string(call.Text(0)), {});
    return -1;
}

int32_t Flush(ScriptCall& call) {
    Flush2DBatch(DeviceOf(call));
    return 0;
}

// Games may leave their LOG calls in: only tests and `runscript` show them.
constexpr ScriptHandler handlers[] = {
    {"LOG", Answer<0>, Gate::Free},  {"LOGi", Answer<0>, Gate::Free},
    {"LOGf", Answer<0>, Gate::Free}, {"debug", Debug},
    {"logScript", SwitchLog},        {"debugOVQ", StopWithMessage},
    {"flush", Flush, Gate::Device},
};

} // namespace

void BindMachineLogFunctions(Session& session) {
    BindHandlers(session, handlers);
}
