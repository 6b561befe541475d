#pragma once

// What each thread of a game's scripts has for itself: the scene that its functions work on, which
// is at first that of their program, what it has chosen for its next calls, such as a colour or an
// object, and the results of its last test. What describes the game is one for all.
//
//     struct LastPick { int object = -1; };
//     ThreadShare<LastPick>(call).object = ...;
//
// The interface thread has them, too. In a thread's turn its own take the place of the others', so
// whoever has the scripts' lock finds the right ones. A new thread gets copies of its creator's.

#include <any>
#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "engine/game/run_shares.h"
#include "engine/script/call.h"

inline size_t threadShareTypes = 0;
template <class T>
inline const size_t threadShareNumber = threadShareTypes++;

// A run share: the records of the thread that has its turn.
struct ThreadShares {
    template <class T>
    T& Get() {
        if (threadShareNumber<T> >= records.size()) {
            records.resize(threadShareNumber<T> + 1);
        }
        std::any& record = records[threadShareNumber<T>];
        return record.has_value() ? *std::any_cast<T>(&record) : record.emplace<T>();
    }

    std::deque<std::any> records; // by the number of the type; it keeps their addresses
};

template <class T>
T& ThreadShare(Session& session) {
    return RunShare<ThreadShares>(session).Get<T>();
}

template <class T>
T& ThreadShare(const ScriptCall& call) {
    return ThreadShare<T>(*call.session);
}

// A session share: what a new thread keeps of its own in places that aren't thread shares. Each
// gives a function that puts the thread's value into its place, and the others' back.
struct ThreadChoices {
    std::vector<std::function<std::function<void()>(Session&)>> makers;
};

// For a choice that is a part of a share, or that outlasts a game. Once for a session, where the
// package binds its handlers:
//
//     KeepForEachThread(session, [](Session& its) -> int& { return RunShare<Banks>(its).current;
//     });
//
// `changed` hears of each value that comes back to its place, where others may have deleted what it
// stands for.
template <class Place, class Changed = void (*)(Session&)>
void KeepForEachThread(
    Session& session, Place place, Changed changed = [](Session&) {}) {
    SessionShare<ThreadChoices>(session).makers.push_back([=](Session& its) {
        auto& live = place(its);
        return std::function<void()>([=, &its, &live, own = live]() mutable {
            std::swap(live, own);
            changed(its);
        });
    });
}

// Once for a new session.
void InitThreadShares(Session& session);
