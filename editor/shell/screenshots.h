#pragma once

// Pictures of the editor's window, in the user's folder of captures.

#include <string>

struct EditorProgram;

// The first one from "screenshot0000.png" on that isn't there.
std::string NextScreenshotPath(const std::string& folder);
// Tells the user where it went.
void TakeWindowScreenshot(EditorProgram& program);
