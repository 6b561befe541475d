#include "engine/game/view_pictures.h"

#include <algorithm>

#include "engine/game/probes.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/image/picture_mapping.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"

namespace {

constexpr float rightAngle = 0.5f; // distance to the picture, by its height

bool Capture(Session& session, const CaptureRequest& request, const Vec3& direction,
             ImageBuffer& picture) {
    RenderDevice& device = *session.host->device;
    if (!HasCaptureTarget(device) || !(Vec3Length(direction) > 0)) {
        return false;
    }
    const ScopedValue asInGames(RunShare<RenderSettings>(session).reflectionPassActive, true);
    Flush2DBatch(device);
    DrawProbeFace(session,
                  {.faceTarget = captureTarget, .position = request.position, .draw = request.draw},
                  direction, rightAngle);
    if (!ReadRenderTarget(device, captureTarget, picture)) {
        return false;
    }
    FillImageAlpha(picture, 255);
    return true;
}

void PlaceCubeFace(ImageBuffer& cross, const ImageBuffer& face, const ProbeFace& place, int side) {
    constexpr size_t channels = 4;
    const int width = std::min(side, face.width), height = std::min(side, face.height);
    for (int y = 0; y < height; y++) {
        const int row = place.row * side + (place.mirrorY ? side - 1 - y : y);
        for (int x = 0; x < width; x++) {
            const int column = place.column * side + (place.mirrorX ? side - 1 - x : x);
            std::copy_n(&face.pixels[channels * (size_t(y) * face.width + x)], channels,
                        &cross.pixels[channels * (size_t(row) * cross.width + column)]);
        }
    }
}

} // namespace

bool RenderReflectionTexture(Session& session, const CaptureRequest& request, const Vec3& direction,
                             ImageBuffer& picture) {
    return Capture(session, request, direction, picture);
}

bool RenderProbeTexture(Session& session, const CaptureRequest& request, int size, ImageBuffer& map,
                        ImageBuffer& cross) {
    constexpr int faceCount = 6;
    const RenderDevice& device = *session.host->device;
    const int side = device.renderTargets[RenderTargetIndex(captureTarget)].width;
    if (!HasCaptureTarget(device) || !CreateImage(cross, int64_t{3} * side, int64_t{4} * side)) {
        return false;
    }
    for (int i = 0; i < faceCount; i++) {
        const ProbeFace face = ProbeFaceView(request.position, i);
        ImageBuffer picture;
        if (!Capture(session, request, face.target - face.eye, picture)) {
            return false;
        }
        PlaceCubeFace(cross, picture, face, side);
    }
    map = BuildLatLongFromProbe(cross, size);
    RotateImage180(map);
    return !map.pixels.empty();
}

int AddTexturePicture(Session& session, const ImageBuffer& picture) {
    SceneRecord& scene = *session.scenes->mainScene;
    const int slot = CountTextureSlots(scene);
    const bool isStored =
        SetTextureSlotPixels(scene, slot, picture.pixels, picture.width, picture.height);
    return isStored ? slot : -1;
}

bool HasCaptureTarget(const RenderDevice& device) {
    return device.renderTargets[RenderTargetIndex(captureTarget)].target != nullptr;
}

void OpenCaptureTarget(RenderDevice& device) {
    constexpr int squareTargets = 37;
    SetRenderState(device, renderTarget, captureTarget);
    SetRenderState(device, renderTargetSetup, squareTargets);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderBlend, blendOff);
    ClearTarget(device, 0, 0, 0, 0);
}
