#pragma once

// How a package keeps state and takes part in a game, without a line in any other package.
//
//     struct QuadColours { Vec4 colour = {1, 1, 1, 1}; };     // in a header or source of its own
//     RunShare<QuadColours>(session).colour = ...;
//     AddGameHook(session, GameMoment::AfterLoop, PlayQueuedSounds);
//
// A share is made when it is first asked for. Each start and stop of a game or module ends all run
// shares, so their defaults are their reset and their destructors free what they hold. The type
// tells shares apart: give it a name that no other has. Use them with the scripts' lock, that is
// not from a handler behind Gate::Free.

#include "engine/session/session.h"

template <class T>
T& RunShare(Session& session) {
    return session.runShares.Get<T>();
}

// The same for what each scene has for itself. It also ends with its scene.
template <class T, class Scene>
T& SceneRunShare(Scene& scene) {
    return scene.runShares.template Get<T>();
}

// For the little that is meant to outlast a game.
template <class T>
T& SessionShare(Session& session) {
    return session.shares.Get<T>();
}

enum class GameMoment {
    Start,      // before OPEN, with fresh shares
    Opened,     // after OPEN
    BeforeLoop, // in each frame
    AfterLoop,
    Stop,    // after CLOSE or an error: no script runs any more, and the shares are still there
    Stopped, // the shares are gone, and the scene is as it was
};

// Once for a session, where the package binds its handlers. The hooks of a moment run in the order
// in which they were added, on the interface thread, for games and for modules.
void AddGameHook(Session& session, GameMoment moment, void (*hook)(Session&));
void RunGameHooks(Session& session, GameMoment moment);
