#pragma once

// What the user chose for the program, as the settings file keeps it.

#include <array>
#include <string>

struct EditorSettings {
    bool firstRun = false; // there was no file

    std::string textureDirectory, objectsDirectory;
    std::array<std::string, 10> recentFiles; // the newest first
    int backupsFrequency = 32;
    bool economicMode = false;
    bool loadStyle = true; // else "Load" begins with the sample projects

    // What a new scene starts with.
    bool highPrecision = false;
    bool shadowsInLightmap = false;
    bool treeShadows = true;
    bool shadowMapping = false; // only kept: what the scene last drawn had, else edges

    int captureWidth = 320, captureHeight = 200; // of movies and ray-traced pictures

    int windowWidth = 1240, windowHeight = 950; // points
    bool startMaximized = true;
    std::array<int, 3> panelColor = {140, 140, 140};
    int uiTheme = 1; // the accent: 0 orange, 1 green, 2 violet, 3 grey
    float rightPanelScale = 1, codeEditorScale = 1; // 1 to 2
    int advisesIndex = 0;                           // the next one at the start; -1: none

    bool disableWebUpdate = false;
    int dayOfTheMonth = 0; // of the last check for updates; 0: never
    // Empty: nothing is asked of the network.
    std::string updateAddress, webSiteAddress, donationAddress;
    std::string lobbyAddress; // where games find other players

    bool fccActive = false, windowStyle = false; // only kept and written back

    bool multiThreadedShadows = true; // not kept in the file
};
