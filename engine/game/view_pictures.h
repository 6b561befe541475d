#pragma once

// Pictures of the scene from any point, for textures: one view, or all that is seen from there.

#include "engine/game/script_callbacks.h"
#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

struct RenderDevice;
struct Session;

constexpr int captureTarget = 50043;

struct CaptureRequest {
    Vec3 position;
    ScriptCallback draw = {}; // draws each view; empty: DrawSceneToTarget does
};

// 90 degrees along a direction, as large as the capture target. False: there is no such target or
// direction, or a script that runs while such a picture is drawn asks for another one.
[[nodiscard]] bool RenderReflectionTexture(Session& session, const CaptureRequest& request,
                                           const Vec3& direction, ImageBuffer& picture);

// Six views in a cross, and a square map of all directions, which lie as in probes.h. False: there
// is no target, or no such size.
[[nodiscard]] bool RenderProbeTexture(Session& session, const CaptureRequest& request, int size,
                                      ImageBuffer& map, ImageBuffer& cross);

// ---- Where the pictures go

// The main scene's first free texture slot, which gets the picture; -1: all are used.
int AddTexturePicture(Session& session, const ImageBuffer& picture);

// ---- For whoever draws a capture

bool HasCaptureTarget(const RenderDevice& device);
// Selects it, and makes it transparent. The caller has a DeviceScope.
void OpenCaptureTarget(RenderDevice& device);
