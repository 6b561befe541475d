#pragma once

// Switches of a session share that the editor's user has, too. What a game sets ends with it:
//
//     SetSwitch<ViewSwitches, &ViewSwitches::shadowsEnabled>(call, 1);
//     AddGameHook(session, GameMoment::Stop, RestoreSwitch<ViewSwitches, &...shadowsEnabled>);

#include <optional>

#include "engine/scriptapi/arguments/handlers.h"

// A run share.
template <class Share, auto field>
struct SwitchBeforeRun {
    std::optional<std::remove_cvref_t<decltype(std::declval<Share&>().*field)>> value;
};

template <class Share, auto field, class Value>
void SetSwitch(const ScriptCall& call, Value value) {
    auto& current = SessionShare<Share>(call).*field;
    auto& before = RunShare<SwitchBeforeRun<Share, field>>(call).value;
    before = before.value_or(current);
    current = value;
}

template <class Share, auto field>
void RestoreSwitch(Session& session) {
    auto& current = SessionShare<Share>(session).*field;
    current = RunShare<SwitchBeforeRun<Share, field>>(session).value.value_or(current);
}
