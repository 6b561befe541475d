#pragma once

// Projects that are open side by side. Each tab has a session of its own with all its live state, a
// running game included, so showing another one copies nothing: it changes which session is the
// current one, and what the render device holds for it.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/render/render_device.h"
#include "engine/session/session.h"

struct EditorProgram;

constexpr int maximumSceneTabs = 4;

// What the device holds for the shown tab. The others keep theirs here meanwhile.
struct TabDeviceData {
    std::shared_ptr<TextureManager> textures = std::make_shared<TextureManager>();
    std::shared_ptr<TextureManager> lightmaps = std::make_shared<TextureManager>();
    LightmapAtlas lightmapAtlas;
    std::array<DeviceLight, deviceLightCount> lights;
    std::vector<int> activeLights;
    int lightCount = 0;
    Vec3 ambientColor;
};

struct SceneTab {
    std::string title; // the project's name
    std::unique_ptr<Session> session;
    TabDeviceData device;
};

struct SceneTabs {
    std::vector<std::unique_ptr<SceneTab>> tabs; // never empty while the program runs
    int current = 0;
};

// A tab with an empty project behind the others. False: there are as many as there may be.
bool AddSceneTab(EditorProgram& program);
// Does nothing for the one that is shown, and those that don't exist.
void ShowSceneTab(EditorProgram& program, int tab);
