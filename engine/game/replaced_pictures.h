#pragma once

// What games replace of the pictures that the device has for everybody: the program's textures, and
// the sizes and pictures of render targets. Each game has its own, which other tabs never see, and
// with its end all is as it was.

#include <memory>

struct Session;
struct TextureManager;

// Before a script replaces a texture of the device's current table.
void KeepDeviceTexture(Session& session, int texture);
// In all tables of the game; without effect on what no script has replaced.
void PutBackDeviceTexture(Session& session, int texture);
// Another scene of the game gets the program's textures as the device's current table has them now.
void ShareReplacedTextures(Session& session, const std::shared_ptr<TextureManager>& table);
// The game no longer has that scene.
void PutBackTextures(Session& session, const std::shared_ptr<TextureManager>& table);

// Before a script draws into a target. Other ids are ignored.
void KeepRenderTarget(Session& session, int id);
// False: the device can't make it so large.
bool ResizeRenderTarget(Session& session, int index, int width, int height);
struct TargetSize {
    int width = -1, height = -1;
};
// From before the first change of its size; -1: there was none.
TargetSize StartSizeOfTarget(Session& session, int index);

// The device gets the other ones: those of the session's game when its tab is shown, those of the
// program when it is left.
void SwapRenderTargets(Session& session);
// When the game ends.
void PutBackRenderTargets(Session& session);
