#include "editor/shell/scene_tabs.h"

#include <algorithm>
#include <utility>

#include "editor/shell/editor_program.h"
#include "editor/shell/editor_state.h"
#include "editor/shell/modules.h"
#include "editor/viewport/scene_view.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_textures.h"
#include "engine/scriptapi/script_functions.h"

void SwapDeviceData(RenderDevice& device, TabDeviceData& data) {
    ShareProgramTextures(*device.textures, *data.textures);
    const std::shared_ptr<TextureManager> textures = device.textures;
    SetTextureTable(device, std::exchange(data.textures, textures));
    const std::shared_ptr<TextureManager> lightmaps = device.lightmaps;
    SetLightmapTable(device, std::exchange(data.lightmaps, lightmaps));
    std::swap(device.lightmapAtlas, data.lightmapAtlas);
    std::swap(device.lights, data.lights);
    std::swap(device.activeLights, data.activeLights);
    std::swap(device.lightCount, data.lightCount);
    std::swap(device.ambientColor, data.ambientColor);
}

bool AddSceneTab(EditorProgram& program) {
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
    session.drawing.currentScene = &session.scenes.currentScene;
    InitScriptState(session.script);
    BindScriptFunctions(session.script.api);
    BindModuleScripts(session.script);
    SceneRecord& scene = *session.scenes.mainScene;
    scene.device = &program.device;
    scene.orbitAngles = startOrbit;
    ConnectSceneTextures(scene);
    if (!tabs.tabs.empty()) {
        const Session& shown = CurrentSession(program);
        session.project.startFolder = ProjectFolder(shown.project);
        session.editor->view.turning = shown.editor->view.turning;
        scene.shadersMethod = shown.scenes.mainScene->shadersMethod;
    }
    session.editor->colours = {LightingOf(scene), LightingOf(scene)};
    if (tabs.tabs.empty()) {
        program.colourPresets.fill(LightingOf(scene)); // until the user's own are read
    }
    tabs.tabs.push_back(std::move(tab));
    return true;
}

void ShowSceneTab(EditorProgram& program, int tab) {
    SceneTabs& tabs = program.tabs;
    if (tab < 0 || tab >= static_cast<int>(tabs.tabs.size()) || tab == tabs.current) {
        return;
    }
    SwapDeviceData(program.device, tabs.tabs[tabs.current]->device);
    SwapDeviceData(program.device, tabs.tabs[tab]->device);
    tabs.current = tab;
}

void CloseSceneTab(EditorProgram& program, int tab) {
    SceneTabs& tabs = program.tabs;
    const int count = static_cast<int>(tabs.tabs.size());
    if (tab < 0 || tab >= count || count < 2) {
        return;
    }
    SceneTab& closed = *tabs.tabs[tab];
    if (program.modules.running != nullptr &&
        program.modules.running->session == closed.session.get()) {
        ShowSceneTab(program, tab);
        StopModule(program);
    }
    ReturnBorrowedTabs(closed);
    for (const auto& other : tabs.tabs) {
        if (IsBorrowed(closed, *other)) {
            ReturnBorrowedTabs(*other);
        }
    }
    if (tab == tabs.current) {
        ShowSceneTab(program, tab > 0 ? tab - 1 : 1);
    }
    tabs.current -= tabs.current > tab ? 1 : 0;
    tabs.tabs.erase(tabs.tabs.begin() + tab);
}

void StepBackgroundGames(EditorProgram& program, const std::function<void(Session&)>& step) {
    const int shown = program.tabs.current;
    for (int i = 0; i < static_cast<int>(program.tabs.tabs.size()); i++) {
        if (i != shown && program.tabs.tabs[i]->session->game.gameRunActive) {
            ShowSceneTab(program, i);
            step(CurrentSession(program));
        }
    }
    ShowSceneTab(program, shown);
}

SecondaryScene* BorrowSceneTab(EditorProgram& program, std::string_view title) {
    SceneTab& borrower = CurrentTab(program);
    const auto found = std::ranges::find_if(program.tabs.tabs, [&](const auto& tab) {
        return tab.get() != &borrower && !title.empty() && tab->title == title;
    });
    SecondaryScene* secondary =
        found != program.tabs.tabs.end() ? AddSecondaryScene(borrower.session->scenes) : nullptr;
    if (secondary == nullptr) {
        return nullptr;
    }
    SceneTab& tab = **found;
    // The tab owns its scene, and is returned before it closes.
    secondary->scene = {std::shared_ptr<void>(), tab.session->scenes.mainScene.get()};
    secondary->path = tab.session->project.path;
    secondary->textureTable = tab.device.textures;
    secondary->lightmapTable = tab.device.lightmaps;
    secondary->sharedTextures = secondary->sharedObjects = true;
    SceneRecord& scene = *secondary->scene;
    StoreAnimationStartPositions(scene.keyframeTrack, AnimatedSceneOf(scene));
    borrower.borrowedTabs.push_back({&tab, secondary->slot});
    return secondary;
}

bool IsBorrowed(const SceneTab& tab, const SceneTab& by) {
    return std::ranges::any_of(by.borrowedTabs,
                               [&](const BorrowedTab& borrowed) { return borrowed.tab == &tab; });
}

void ReturnBorrowedTabs(SceneTab& tab) {
    for (const BorrowedTab& borrowed : std::exchange(tab.borrowedTabs, {})) {
        RemoveSecondaryScene(tab.session->scenes, borrowed.secondaryScene);
        ReturnObjectsToStart(*borrowed.tab->session->scenes.mainScene);
    }
}
