#pragma once

// Script functions that run for objects and clones after each LOOP. They get the number, the
// position and the rotation of the one that they run for.

#include <map>

struct SceneRecord;
struct ScriptFunction;
struct Session;

constexpr int methodsOfHiddenToo = 258; // of a switch: ALWAYS

// A run share of each scene. Switches are on when they are not 0.
struct MethodSwitches {
    int added = 0, world = 0;
    int clonesOfAdded = 0, clonesOfWorld = 0; // clones run the methods of their sources
    int clones = 0;                           // and their own
};

// Scripts hold the numbers.
enum class MethodObjectType {
    None = 0,
    Added = 1,
    World = -1,
    Clone = 666,
    CloneOfWorld = -2,
    CloneOfAdded = 2
};

// A thread share: what the last method ran for.
struct RunningMethod {
    MethodObjectType type = MethodObjectType::None;
};

// A run share of each scene: methods of objects that don't exist yet, by the number that they will
// have.
struct MethodsAhead {
    std::map<int, const ScriptFunction*> added, world;
};

// The scene outlasts the call, whatever the methods do.
void RunObjectMethods(Session& session, SceneRecord& scene);
void ResetRegisteredMethods(SceneRecord& scene);
