#include "engine/game/run_shares.h"

#include <algorithm>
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
    auto& hooks = SessionShare<GameHooks>(session).hooks;
    const auto isHere = [&](const GameHooks::Hook& other) {
        return other.moment == moment && other.function == hook;
    };
    if (std::ranges::none_of(hooks, isHere)) {
        hooks.push_back({moment, hook});
    }
}

void RunGameHooks(Session& session, GameMoment moment) {
    for (const GameHooks::Hook& hook : SessionShare<GameHooks>(session).hooks) {
        if (hook.moment == moment) {
            hook.function(session);
        }
    }
}
