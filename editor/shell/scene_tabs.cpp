#include "editor/shell/scene_tabs.h"

#include <utility>

#include "editor/shell/editor_program.h"
#include "editor/shell/editor_state.h"
#include "engine/scene/scene_textures.h"

namespace {

// The second call with the same data undoes the first.
void SwapDeviceData(RenderDevice& device, TabDeviceData& data) {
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

} // namespace

bool AddSceneTab(EditorProgram& program) {
    if (program.tabs.tabs.size() >= maximumSceneTabs) {
        return false;
    }
    auto tab = std::make_unique<SceneTab>();
    tab->session = std::make_unique<Session>();
    tab->session->folders = program.folders;
    tab->session->editor = std::make_shared<EditorState>();
    tab->session->editor->program = &program;
    SceneRecord& scene = *tab->session->scenes.mainScene;
    scene.device = &program.device;
    scene.orbitAngles = startOrbit;
    ConnectSceneTextures(scene);
    program.tabs.tabs.push_back(std::move(tab));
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
