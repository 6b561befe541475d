#pragma once

// Script functions that the engine calls.
//
// A called function can do whatever a script can: delete the object or the dialog that it was
// called for, free a scene, add to any list. Keep numbers over such a call, not pointers or
// iterators, and check them again.

#include <initializer_list>
#include <memory>

#include "engine/script/context.h"

struct SceneRecord;
struct Session;

// A function that a script has registered. It becomes empty when its program goes.
class ScriptCallback {
public:
    ScriptCallback() = default;
    ScriptCallback(const ScriptFunction* function); // or null

    const ScriptFunction* Function() const; // null: it is empty
    explicit operator bool() const { return Function() != nullptr; }

private:
    const ScriptFunction* function = nullptr;
    std::weak_ptr<void> programLife;
};

// From a handler, a hook or a draw. An error counts as one of the running script and ends the game;
// nothing more is run after it. Gives the function's result, or 0.
//
//     RunCallback(session, onClick, {id, 0.5f, "text", {&position.x, 3}});
float RunCallback(Session& session, const ScriptCallback& callback,
                  std::initializer_list<ScriptArgument> arguments = {});

// Whether the running script has an error that ends it: loops over callbacks stop then.
bool HasScriptFailed(Session& session);

// Scenes hold plain pointers to functions. This clears those of a program before it goes, in all
// scenes of the session; with null, those of all programs.
void ForgetScriptFunctions(Session& session, const ScriptProgram* program);

// What scripts draw with.
struct DrawCallbacks {
    ScriptCallback preRenderFunction, postRenderFunction, glowFunction, singleEyeFunction;
};
