#pragma once

// Projects that are open side by side. Each tab has a session of its own with all its live state, a
// running game included, so showing another one copies nothing: it changes which session is the
// current one, and what the render device holds for it.
//
// A running game can take the scene of another tab as a secondary scene: it borrows the tab.

#include <functional>
#include <string>
#include <string_view>

#include "editor/state/editor_program.h"
#include "engine/game/secondary_loading.h"

// A tab with an empty project behind the others. False: there are as many as there may be.
bool CreateScene(EditorProgram& program);
// Does nothing for the one that is shown, and those that don't exist.
void ShowSceneTab(EditorProgram& program, int tab);
// With all that is in it; the last one stays. If it is shown, one beside it is shown then.
void CloseSceneTab(EditorProgram& program, int tab);
// What stands on it.
std::string TabTitle(const SceneTab& tab);

// The tab is the shown one during the call, whose scene the device holds.
void WithTab(EditorProgram& program, const SceneTab& tab, const std::function<void()>& work);
// The games of all tabs that aren't shown run for a frame: `step` does it for each in its turn.
void StepBackgroundGames(EditorProgram& program, const std::function<void(Session&)>& step);

// ---- Borrowing

// The scene of the first other tab that has this project open becomes a secondary scene of the
// shown one. None: there is no such tab, or the slot is taken.
TabLoan UseEditorSceneAsSecondary(EditorProgram& program, int slot, std::string_view path);
bool IsBorrowed(const SceneTab& tab, const SceneTab& by);
// To any game, also one that waits behind another tab: it can't be shown then, since all that the
// user did there would be gone after the game.
bool IsLent(const SceneTabs& tabs, const SceneTab& tab);
// After the game: the borrowed scenes leave their slots, and are as they were before.
void ReturnBorrowedTabs(SceneTab& tab);
// The tab returns what it borrowed, and so do those that borrowed it. The games end first, while
// the scenes are still there for their CLOSE.
void EndBorrowing(SceneTabs& tabs, SceneTab& tab);
