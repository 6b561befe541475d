#pragma once

// What each thread of a game's scripts has for itself: the scene that its functions work on, which
// is at first that of their program, and records such as the results of its last test.
//
//     struct LastPick { int object = -1; };
//     ThreadShare<LastPick>(call).object = ...;
//
// The interface thread has them, too. In a thread's turn its own take the place of the others', so
// whoever has the scripts' lock finds the right ones. A new thread gets copies of its caller's.

#include <any>
#include <deque>

#include "engine/game/run_shares.h"
#include "engine/script/call.h"

// A run share: the records of the thread that has its turn.
struct ThreadShares {
    template <class T>
    T& Get() {
        for (std::any& record : records) {
            if (T* found = std::any_cast<T>(&record)) {
                return *found;
            }
        }
        return records.emplace_back().emplace<T>();
    }

    std::deque<std::any> records; // one of each type
};

template <class T>
T& ThreadShare(Session& session) {
    return RunShare<ThreadShares>(session).Get<T>();
}

template <class T>
T& ThreadShare(const ScriptCall& call) {
    return ThreadShare<T>(*call.session);
}

// Once for a new session.
void InitThreadShares(Session& session);
