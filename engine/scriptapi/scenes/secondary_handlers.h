#pragma once

// What the functions on secondary scenes share.

#include <type_traits>

#include "engine/game/secondary_scenes.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

struct SecondaryScene;

// The handler of a function whose first argument is a secondary scene. `work` gives the result, or
// nothing, and may free scenes.
template <auto work>
auto OfSecondary(ScriptCall& call) {
    using Given = decltype(work(call, std::declval<SecondaryScene&>()));
    using Result = std::conditional_t<std::is_same_v<Given, float>, float, int32_t>;
    SecondaryScene* secondary = FindSecondary(call, 0);
    if (secondary == nullptr) {
        return Result{-1};
    }
    if constexpr (std::is_void_v<Given>) {
        work(call, *secondary);
        return Result{0};
    } else {
        return static_cast<Result>(work(call, *secondary));
    }
}

// For handlers that free scenes or run their scripts: what was freed goes as soon as it can.
template <auto handler>
auto Releasing(ScriptCall& call) {
    const auto result = handler(call);
    ReleaseRetiredScenes(*call.session, &call.context);
    return result;
}
