#pragma once

// Bakes the light of the shown project beside the window. Until it ends the scene is neither drawn
// nor edited, and its old light stays.

#include <functional>
#include <string>

struct EditorProgram;

// Only this world object gets new light, from the lamps as they are now; -1: the whole scene. Does
// nothing while other long work runs.
void StartBakingLight(EditorProgram& program, int object,
                      std::function<void(bool isCancelled)> ended);
bool IsBakingLight(const EditorProgram& program);
float BakingProgress(const EditorProgram& program); // of the whole, 0 to 1
void CancelBakingLight(EditorProgram& program);

// Tells that not all lightmaps had room at the size that the scene had before. Empty: they had.
std::string TellSmallerLightmaps(int size, int sizeBefore);

// What was baked takes the place of the old light.
void PlaceBakedLight(EditorProgram& program);
// It was placed and isn't shown yet: its buffers must stay as they are until then.
bool IsBakedLightWaiting(const EditorProgram& program);
// The scene is drawn with it. False: none was placed since the last time.
bool ShowBakedLight(EditorProgram& program);
