#pragma once

// The projects that are open side by side. editor/projects/scene_tabs.h makes, shows and closes
// them.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/game/game_device.h"
#include "engine/session/session.h"

struct SceneTab;

constexpr int maximumSceneTabs = 4;

struct BorrowedTab {
    SceneTab* tab = nullptr;
    bool isKept = false; // the loan has kept how its scene was, and brings that back
};

struct SceneTab {
    std::string title; // the project's name
    std::unique_ptr<Session> session;
    TabDeviceData device;
    DeviceChoices choices;
    std::vector<BorrowedTab> borrowedTabs; // by the game that runs here
};

struct SceneTabs {
    std::vector<std::unique_ptr<SceneTab>> tabs; // never empty while the program runs
    int current = 0;
};
