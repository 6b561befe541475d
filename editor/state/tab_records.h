#pragma once

// The projects that are open side by side. editor/projects/scene_tabs.h makes, shows and closes
// them.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/render/render_device.h"
#include "engine/session/session.h"

struct SceneTab;

constexpr int maximumSceneTabs = 4;

// What the device holds for the scene that it shows. The others keep theirs here meanwhile.
struct TabDeviceData {
    std::shared_ptr<TextureManager> textures = std::make_shared<TextureManager>();
    std::shared_ptr<TextureManager> lightmaps = std::make_shared<TextureManager>();
    LightmapAtlas lightmapAtlas;
    std::array<DeviceLight, deviceLightCount> lights;
    std::vector<int> activeLights;
    int lightCount = 0;
    Vec3 ambientColor;
    int lightmapTileSize = 16; // the global of this name, which goes with the atlas
};

struct BorrowedTab {
    SceneTab* tab = nullptr;
    int secondaryScene = 0; // slot in the scenes of the tab that borrowed it
};

struct SceneTab {
    std::string title; // the project's name
    std::unique_ptr<Session> session;
    TabDeviceData device;
    std::vector<BorrowedTab> borrowedTabs; // by the game that runs here
};

struct SceneTabs {
    std::vector<std::unique_ptr<SceneTab>> tabs; // never empty while the program runs
    int current = 0;
};
