#pragma once

// Compiles the scripts of the open project into session.game->scripts. Only what was compiled here
// runs when the game is played.

#include <memory>
#include <string_view>

struct SceneRecord;
struct ScriptCompiler;
struct ScriptProgram;
struct SecondaryScene;
struct Session;

enum ScriptCompileMode {
    freeScriptProgram = 0,
    compileShownScript = 1, // the text in the script editor
    compileForGame = 2,     // that and the first one, if they aren't what was compiled last
    compileAllScripts = 666,
};

// False: the scripts' `errors` tell why, and the text has no program. An empty text keeps the one
// that it had, but for the game. Not while the game runs.
bool CompileProjectScript(Session& session, int mode);

// For the scripts of any scene: they include packed files first, then those in the folder.
ScriptCompiler MakeSceneCompiler(Session& session, const SceneRecord& scene,
                                 std::string_view folder);

// Before another project is opened.
void FreeProjectScripts(Session& session);

// Null: there were errors. Else a copy of the text goes to the user's backups.
std::unique_ptr<ScriptProgram> CompileScriptTextWithBackup(Session& session, std::string_view text,
                                                           int slot = 0);

// Gives a function of the shown text new code while the game runs, and keeps a copy of the text.
// For the second to fourth text, in the secondary scenes that run it. False: there is no such
// function, or the scripts' `errors` tell why. True: they name threads that couldn't go on.
bool RecompileFunctionText(Session& session, std::string_view name, std::string_view text,
                           int firstLine);

// In the place of the program that it had; an empty text gives none. False: the scripts' `errors`
// tell why.
bool CompileSecondarySceneScript(Session& session, SecondaryScene& secondary,
                                 std::string_view text);
// Ends its threads, and takes its functions out of all scenes. Whoever is running it keeps a
// pointer of their own until it returns.
void FreeSecondarySceneScript(Session& session, SecondaryScene& secondary);
