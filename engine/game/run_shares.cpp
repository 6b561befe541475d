#include "engine/game/run_shares.h"

#include <vector>

namespace {

struct GameHooks {
    struct Hook {
        GameMoment moment;
        void (*function)(Session&);
    };
    std::vector<Hook> hooks;
};

} // namespace

void AddGameHook(Session& session, GameMoment moment, void (*hook)(Session&)) {
    SessionShare<GameHooks>(session).hooks.push_back({moment, hook});
}

void RunGameHooks(Session& session, GameMoment moment) {
    for (const GameHooks::Hook& hook : SessionShare<GameHooks>(session).hooks) {
        if (hook.moment == moment) {
            hook.function(session);
        }
    }
}
