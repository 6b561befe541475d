#pragma once

// The script functions of all subjects, with their hooks. The build finds the subjects.

struct Session;

// After InitGameSession, and before anything is compiled. A program then binds its own over them.
void BindScriptFunctions(Session& session);
