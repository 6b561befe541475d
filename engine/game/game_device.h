#pragma once

// The render device as games expect it, in the editor and in players, and how the scenes of several
// projects take turns on it.

#include <array>
#include <memory>
#include <vector>

#include "engine/render/render_device.h"

constexpr int mainTarget = 50044; // gets pictures of the whole view, and follows its size

struct SceneRecord;
struct Session;

// Creates the device with the targets and states that scripts rely on. Its options and its window
// are set before. False: device.error says why nothing can be drawn.
[[nodiscard]] bool CreateGameDevice(RenderDevice& device, int width, int height);

// Gives a view of this width the usual field of view.
void ResetProjectionDistance(RenderDevice& device, int width);

// Draws go to the whole screen again, whatever pass, marks and textures a scene or a script has
// left.
void TakeScreenBack(RenderDevice& device);

// A side of the main target: the first of a row of sizes that is larger, or the last.
int MainTargetSide(float needed);

// Makes it a square which holds a view of this size, with room to spare at its sides.
void ResizeOffscreenTarget(RenderDevice& device, int width, int height);

// Gives a new scene the device, and the options that all scenes have.
void InitEditorDefaults(SceneRecord& scene, RenderDevice& device);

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

// The second call with the same data undoes the first. The program's textures come along.
void SwapDeviceData(RenderDevice& device, TabDeviceData& data);

// What scripts choose on the device for more than a frame. Each tab has its own.
struct DeviceChoices {
    float projectionDistance = 768, nearPlane = 0.1f, farPlane = 3000; // as a device begins
    bool autoCloneShaders = false, bufferRedirect = false;
    int screenWidth = 0, screenHeight = 0; // for which they were chosen; 0: not yet
};
// The same as SwapDeviceData does.
void SwapDeviceChoices(RenderDevice& device, DeviceChoices& choices);

// A run share: the side of the view by which scripts have chosen device.projectionDistance.
enum class ViewSide { Width, Height, None };
struct DistanceRule {
    ViewSide side = ViewSide::Width;
};
// After the screen had another size: the game looks as if it had been started at this one.
void FollowScreenSize(Session& session, int formerWidth, int formerHeight);

// The tables of the main scene, while the device may have those of another. A game remembers them
// when it starts.
void RememberMainTables(Session& session);
// Lets the device draw from the textures and baked light of a scene of the session.
void UseSceneTables(Session& session, const SceneRecord& scene);
