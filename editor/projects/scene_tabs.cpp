#include "editor/projects/scene_tabs.h"

#include <algorithm>
#include <utility>

#include "editor/history/gestures.h"
#include "editor/projects/effect_files.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/game_pointer.h"
#include "editor/projects/modules.h"
#include "editor/projects/movie_capture.h"
#include "editor/state/editor_program.h"
#include "editor/state/settings_file.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/shape_path.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/formats/erl/erl_files.h"
#include "engine/game/game_playing.h"
#include "engine/game/replaced_pictures.h"
#include "engine/game/run_shares.h"
#include "engine/game/script_callbacks.h"
#include "engine/game/secondary_scenes.h"
#include "engine/game/texture_panel.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_lifecycle.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_run.h"

namespace {

// A session share: how its script draws from now on, while the device has another tab's choice.
struct DrawingChoices {
    std::shared_ptr<VertexBuffer> quadEffect;
    Mat4 reflection;
};

void SwapDevice(EditorProgram& program, SceneTab& tab) {
    RenderDevice& device = program.device;
    SwapDeviceData(device, tab.device);
    SwapDeviceChoices(device, tab.choices);
    SwapRenderTargets(*tab.session);
    DrawingChoices& parked = SessionShare<DrawingChoices>(*tab.session);
    const DrawingChoices current = {device.batch2D.custom2DEffect, device.reflectionMatrix};
    Set2DBatchEffect(device, parked.quadEffect);
    SetReflectionMatrix(device, parked.reflection);
    parked = current;
}

// These two go together: between them the device holds no tab's data.
void SaveEditorStateToScene(EditorProgram& program) {
    SwapDevice(program, CurrentTab(program));
}
void LoadEditorSceneState(EditorProgram& program, int tab) {
    program.tabs.current = tab;
    const DeviceChoices parked = CurrentTab(program).choices;
    SwapDevice(program, CurrentTab(program));
    if (CurrentSession(program).game->gameRunActive) {
        FollowScreenSize(CurrentSession(program), parked.screenWidth, parked.screenHeight);
    } else if (parked.screenWidth == 0 && program.device.screenWidth > 0) {
        // A game may begin before the new tab's first frame.
        ResetProjectionDistance(program.device, program.device.screenWidth);
    }
    UseGeometryThresholds(*CurrentSession(program).scenes->mainScene);
}

// Games that run behind the shown tab leave the stock to it, until they use it.
void SwitchTab(EditorProgram& program, int tab) {
    if (tab != program.tabs.current) {
        EndGesture(program);
        EndModuleStep(program);
        SaveEditorStateToScene(program);
        LoadEditorSceneState(program, tab);
    }
}

// Ends what runs in the shown tab, and what ties it to others. All the rest goes with its session.
void FreeEditorSceneContent(EditorProgram& program) {
    if (ModuleRunsHere(program)) {
        StopModule(program);
    }
    StopGameRun(CurrentSession(program), false);
    EndMovieCapture(program);
    EndBorrowing(program.tabs, CurrentTab(program));
}

// The nearest one before it, or behind it, that no game has borrowed.
int TabBeside(EditorProgram& program, int tab) {
    SceneTabs& tabs = program.tabs;
    std::vector<int> others;
    for (int other = tab - 1; other >= 0; other--) {
        others.push_back(other);
    }
    for (int other = tab + 1; other < static_cast<int>(tabs.tabs.size()); other++) {
        others.push_back(other);
    }
    const auto found =
        std::ranges::find_if(others, [&](int other) { return !IsLent(tabs, *tabs.tabs[other]); });
    if (found != others.end()) {
        return *found;
    }
    EndBorrowing(tabs, *tabs.tabs[others[0]]);
    return others[0];
}

// The device has the tab's textures and lamps meanwhile, whether it is the shown one or not.
void WithDeviceDataOf(SceneTab& tab, const std::function<void()>& work) {
    EditorProgram& program = *tab.session->editor->program;
    if (&tab == &CurrentTab(program)) {
        work();
        return;
    }
    Flush2DBatch(program.device);
    SwapDevice(program, tab);
    work();
    SwapDevice(program, tab);
}

SceneTab& TabOf(Session& session) {
    const auto& tabs = session.editor->program->tabs.tabs;
    return **std::ranges::find_if(tabs,
                                  [&](const auto& tab) { return tab->session.get() == &session; });
}

// A session share: two games may have borrowed each other's scenes.
struct EndOfGame {
    bool hasBegun = false;
};

// Also the tab's own, if it plays what others have open.
void EndGamesThatPlay(SceneTabs& tabs, const SceneTab& tab) {
    for (const auto& player : tabs.tabs) {
        const bool isOwn = player.get() == &tab;
        if ((isOwn ? !tab.borrowedTabs.empty() : IsBorrowed(tab, *player)) &&
            !SessionShare<EndOfGame>(*player->session).hasBegun) {
            StopGameOf(*player);
        }
    }
}

// What others did to its scene afterwards would stay.
void EndOthersFirst(Session& session) {
    SessionShare<EndOfGame>(session).hasBegun = true;
    EndGamesThatPlay(session.editor->program->tabs, TabOf(session));
}

// Its own scene is the user's again, so others let go of it, too.
void ReturnTabsAfterGame(Session& session) {
    EndBorrowing(session.editor->program->tabs, TabOf(session));
    SessionShare<EndOfGame>(session).hasBegun = false;
}

// Null: nobody has borrowed it.
BorrowedTab* FindLoan(const SceneTabs& tabs, const SceneTab& tab) {
    for (const auto& borrower : tabs.tabs) {
        const auto loan = std::ranges::find(borrower->borrowedTabs, &tab, &BorrowedTab::tab);
        if (loan != borrower->borrowedTabs.end()) {
            return &*loan;
        }
    }
    return nullptr;
}

bool Owns(const Session& session, const SecondaryScene* secondary) {
    return std::ranges::any_of(session.scenes->secondaryScenes,
                               [&](const auto& own) { return own.get() == secondary; });
}

} // namespace

bool CreateScene(EditorProgram& program) {
    SceneTabs& tabs = program.tabs;
    if (tabs.tabs.size() >= maximumSceneTabs) {
        return false;
    }
    auto tab = std::make_unique<SceneTab>();
    tab->session = std::make_unique<Session>();
    Session& session = *tab->session;
    session.folders = program.folders;
    session.editor = std::make_shared<EditorState>();
    session.editor->program = &program;
    InitGameSession(session, UpdateGameHost(program));
    AddGameHook(session, GameMoment::Stop, EndOthersFirst); // while all is there that they may use
    BindScriptFunctions(session);
    AddGameHook(session, GameMoment::Stopped, ReturnTabsAfterGame);
    SessionShare<TabLender>(session).lend = [&program](int slot, std::string_view path) {
        return UseEditorSceneAsSecondary(program, slot, path);
    };
    SessionShare<TexturePanel>(session).selectedTexture = [&editor = *session.editor] {
        return editor.modes.currentTexture;
    };
    SessionShare<WindowingHost>(session) = {
        .showsModuleWindows = true,
        .textureFolder = [&program] { return program.settings.textureDirectory; }};
    SceneRecord& scene = *session.scenes->mainScene;
    scene.orbitAngles = startOrbit;
    ApplySettingsToSession(program, session);
    ResetShapePath(*session.workbench);
    if (!tabs.tabs.empty()) {
        const Session& shown = CurrentSession(program);
        session.workbench->banks = shown.workbench->banks;
        session.workbench->shares.Get<StockTextures>() =
            shown.workbench->shares.Get<StockTextures>();
        session.workbench->shares.Get<ErlSettings>() = shown.workbench->shares.Get<ErlSettings>();
        session.workbench->ghostOption = shown.workbench->ghostOption;
        session.project.startFolder = ProjectFolder(shown.project);
        scene.shadersMethod = shown.scenes->mainScene->shadersMethod;
    } else {
        FindStockTextures(scene, *session.workbench);
    }
    session.editor->colours = {LightingOf(scene), LightingOf(scene)};
    session.project.isBase = true;
    const std::string& folder = session.project.startFolder;
    session.editor->effects->currentEffectFilePath =
        JoinPath(folder.empty() ? program.folders.data : folder, "shader.shd");
    tabs.tabs.push_back(std::move(tab));
    return true;
}

void ShowSceneTab(EditorProgram& program, int tab) {
    SceneTabs& tabs = program.tabs;
    if (tab < 0 || tab >= static_cast<int>(tabs.tabs.size()) || tab == tabs.current) {
        return;
    }
    RunShare<GamePointer>(CurrentSession(program)).use = PointerUse::Away;
    ShowEditorCursor(program, true);
    SwitchTab(program, tab);
    FindStockTextures(CurrentScene(program), *CurrentSession(program).workbench);
}

void CloseSceneTab(EditorProgram& program, int tab) {
    SceneTabs& tabs = program.tabs;
    const int count = static_cast<int>(tabs.tabs.size());
    if (tab < 0 || tab >= count || count < 2) {
        return;
    }
    const int shown = tabs.current;
    ShowSceneTab(program, tab);
    FreeEditorSceneContent(program);
    ShowSceneTab(program, shown != tab ? shown : TabBeside(program, tab));
    tabs.current -= tabs.current > tab ? 1 : 0;
    tabs.tabs.erase(tabs.tabs.begin() + tab);
}

std::string TabTitle(const SceneTab& tab) {
    return tab.title.empty() ? "New project" : tab.title;
}

void WithTab(EditorProgram& program, const SceneTab& tab, const std::function<void()>& work) {
    const auto& tabs = program.tabs.tabs;
    const int shown = program.tabs.current;
    const auto place = std::ranges::find(tabs, &tab, &std::unique_ptr<SceneTab>::get);
    SwitchTab(program, static_cast<int>(place - tabs.begin()));
    work();
    SwitchTab(program, shown);
}

void StepBackgroundGames(EditorProgram& program, const std::function<void(Session&)>& step) {
    const auto& tabs = program.tabs.tabs;
    for (size_t i = 0; i < tabs.size(); i++) { // while a long step waits, tabs may come
        const SceneTab& tab = *tabs[i];
        if (&tab != &CurrentTab(program) && tab.session->game->gameRunActive) {
            WithTab(program, tab, [&] { step(*tab.session); });
        }
    }
}

TabLoan UseEditorSceneAsSecondary(EditorProgram& program, int slot, std::string_view path) {
    SceneTab& borrower = CurrentTab(program);
    const auto found = std::ranges::find_if(program.tabs.tabs, [&](const auto& tab) {
        return tab.get() != &borrower && !path.empty() && tab->session->project.path == path;
    });
    if (found == program.tabs.tabs.end()) {
        return TabLoan::None;
    }
    SceneTab& tab = **found;
    Session& session = *borrower.session;
    SceneRecord& scene = *tab.session->scenes->mainScene;
    if (!scene.superRender) {
        return TabLoan::NotRendered;
    }
    if (FindLoadedScene(session, slot) != nullptr) {
        return TabLoan::None;
    }
    if (!IsBorrowed(tab, borrower)) {
        // A game of its own, or another borrower, has kept how it was already.
        const bool isKept =
            !tab.session->game->gameRunActive && FindLoan(program.tabs, tab) == nullptr;
        if (isKept) {
            WithDeviceDataOf(tab, [&] { PrepareSceneForGame(*tab.session); });
        }
        borrower.borrowedTabs.push_back({&tab, isKept});
    }
    SecondaryScene& secondary = InitSecondaryScene(session, slot);
    // The tab owns its scene, and is returned before it closes. All slots of one tab share the
    // loan, by which others tell whether the scene is still there.
    const std::shared_ptr<SceneRecord> lent = KeepScene(session, &scene);
    secondary.scene =
        lent.use_count() > 0 ? lent : std::shared_ptr<SceneRecord>(&scene, [](SceneRecord*) {});
    secondary.path = path;
    secondary.textureTable = tab.device.textures;
    ShareReplacedTextures(session, secondary.textureTable);
    secondary.lightmapTable = tab.device.lightmaps;
    secondary.sharedTextures = true;
    ResetObjectDrawSlots(scene);
    FinishSecondaryScene(session, secondary);
    RestartFrameTimer(session);
    return TabLoan::Lent;
}

bool IsBorrowed(const SceneTab& tab, const SceneTab& by) {
    return std::ranges::any_of(by.borrowedTabs,
                               [&](const BorrowedTab& borrowed) { return borrowed.tab == &tab; });
}

bool IsLent(const SceneTabs& tabs, const SceneTab& tab) {
    return FindLoan(tabs, tab) != nullptr;
}

void ReturnBorrowedTabs(SceneTab& tab) {
    if (tab.borrowedTabs.empty()) {
        return;
    }
    Session& session = *tab.session;
    EditorProgram& program = *session.editor->program;
    const SceneTabs& tabs = program.tabs;
    for (const BorrowedTab& borrowed : std::exchange(tab.borrowedTabs, {})) {
        Session& lender = *borrowed.tab->session;
        SceneRecord& scene = *lender.scenes->mainScene;
        for (int slot = 0; slot < std::ssize(session.scenes->secondaryScenes); slot++) {
            if (FindSceneById(*session.scenes, slot) == &scene) {
                FreeSecondaryScene(session, slot);
            }
        }
        // Games that still use it keep their own.
        std::erase_if(scene.registeredSecondaryScenes, [&](const SecondaryScene* registered) {
            return std::ranges::none_of(tabs.tabs, [&](const auto& other) {
                return other.get() != &tab && Owns(*other->session, registered);
            });
        });
        const bool isShown = borrowed.tab == &CurrentTab(program);
        PutBackTextures(session, isShown ? program.device.textures : borrowed.tab->device.textures);
        // The last borrower brings back how it was.
        BorrowedTab* next = borrowed.isKept ? FindLoan(tabs, *borrowed.tab) : nullptr;
        const bool isOver = borrowed.isKept && next == nullptr;
        if (next != nullptr) {
            next->isKept = true;
        }
        ForgetScriptFunctions(lender, isOver ? nullptr : session.game->scripts.programs[0].get());
        if (isOver) {
            scene.runShares.Reset();
            WithDeviceDataOf(*borrowed.tab, [&] { RestoreAfterGameRun(lender, true); });
        }
    }
    ReleaseRetiredScenes(session, nullptr);
}

void EndBorrowing(SceneTabs& tabs, SceneTab& tab) {
    EndGamesThatPlay(tabs, tab);
    ReturnBorrowedTabs(tab);
    for (const auto& other : tabs.tabs) {
        if (IsBorrowed(tab, *other)) {
            ReturnBorrowedTabs(*other);
        }
    }
}
