#pragma once

// The functions that the engine offers to scripts. Each subject has a file, whose last lines list
// its functions and bind them. They work on the session of the script that calls them.

#include "engine/script/call.h"

struct Object3D;
struct SceneRecord;

// All of them. A session's table gets them once, before anything is compiled for it.
void BindScriptFunctions(ScriptApi& api);

void BindCameraFunctions(ScriptApi& api);
void BindObjectPlaceFunctions(ScriptApi& api);
void BindRunFunctions(ScriptApi& api); // time, and the end of the game

// ---- For functions on objects

// The scene that scripts have chosen.
SceneRecord& ScriptScene(const ScriptCall& call);

// The object that an argument numbers. Null: there is none, and the script gets an error.
Object3D* FindWorldObject(const ScriptCall& call, int argument = 0);
Object3D* FindAddedObject(const ScriptCall& call, int argument = 0);
