#pragma once

// The file that keeps the EditorSettings and the path of the wallpaper. Each line is
// "key = [value]", but only its place in the file says which setting it is.

#include <string>

struct EditorProgram;
struct Session;

// EditorSettings::backupsFrequency is at least this.
constexpr int fewestStepsToBackup = 8;

// The program's share: settings that hold until the editor ends.
struct PassingSettings {
    int lightmapSize = 16; // of new scenes
};

std::string SettingsFilePath(const EditorProgram& program);

// Once, before the first tab is made. What is missing or can't be read keeps its value. Without a
// file it sets firstRun and writes one.
void LoadEditorSettings(EditorProgram& program);

// Tells the user when the file can't be written, but only once; the settings then hold until the
// program ends.
void SaveEditorSettings(EditorProgram& program);

// What the settings say about a new project.
void ApplySettingsToSession(const EditorProgram& program, Session& session);
