#include "engine/game/view_pictures.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "engine/game/probes.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_use.h"
#include "engine/session/game_host.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr float rightAngle = 0.5f; // distance to the picture, by its height

bool Capture(Session& session, const CaptureRequest& request, const Vec3& direction,
             ImageBuffer& picture) {
    RenderDevice& device = *session.host->device;
    bool& isCapturing = RunShare<RenderSettings>(session).reflectionPassActive;
    if (isCapturing || !HasCaptureTarget(device) || !(Vec3Length(direction) > 0)) {
        return false;
    }
    const ScopedValue asInGames(isCapturing, true);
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

struct CapturedFace {
    ProbeFace place;
    ImageBuffer picture;
};

// Of those in the order of ProbeFaceView.
int FaceNearest(const Vec3& direction) {
    const float x = std::abs(direction.x), y = std::abs(direction.y), z = std::abs(direction.z);
    if (z >= x && z >= y) {
        return direction.z >= 0 ? 0 : 1;
    }
    if (x >= y) {
        return direction.x >= 0 ? 2 : 3;
    }
    return direction.y >= 0 ? 4 : 5;
}

void ReadDirection(std::span<const CapturedFace, 6> faces, const Vec3& direction, uint8_t* pixel) {
    constexpr size_t channels = 4;
    const CapturedFace& face = faces[FaceNearest(direction)];
    const Vec3 seen = Transformed(direction, face.place.view);
    const auto placeIn = [&seen](float across, int count) {
        const float share = 0.5f + 0.5f * across / seen.z;
        return std::clamp(static_cast<int>(share * static_cast<float>(count)), 0, count - 1);
    };
    const size_t row = placeIn(seen.y, face.picture.height);
    const size_t column = placeIn(seen.x, face.picture.width);
    std::copy_n(&face.picture.pixels[channels * (row * face.picture.width + column)], channels,
                pixel);
}

ImageBuffer MapOfFaces(std::span<const CapturedFace, 6> faces, int size) {
    constexpr float pi = std::numbers::pi_v<float>;
    constexpr int rowsOfJob = 32;
    ImageBuffer map;
    if (!CreateImage(map, size, size)) {
        return map;
    }
    ParallelFor(size, rowsOfJob, [&](int begin, int end) {
        for (int row = begin; row < end; row++) {
            for (int column = 0; column < size; column++) {
                const auto share = [size](int place) {
                    return (static_cast<float>(place) + 0.5f) / static_cast<float>(size);
                };
                ReadDirection(faces,
                              ProbeDirection(2 * pi * share(column), pi * (share(row) - 0.5f)),
                              &map.pixels[size_t{4} * (size_t(row) * size + column)]);
            }
        }
    });
    return map;
}

} // namespace

bool RenderReflectionTexture(Session& session, const CaptureRequest& request, const Vec3& direction,
                             ImageBuffer& picture) {
    return Capture(session, request, direction, picture);
}

bool RenderProbeTexture(Session& session, const CaptureRequest& request, int size, ImageBuffer& map,
                        ImageBuffer& cross) {
    const RenderDevice& device = *session.host->device;
    const int side = device.renderTargets[RenderTargetIndex(captureTarget)].width;
    if (!HasCaptureTarget(device) || !CreateImage(cross, int64_t{3} * side, int64_t{4} * side)) {
        return false;
    }
    std::array<CapturedFace, 6> faces;
    for (int i = 0; CapturedFace & face : faces) {
        face.place = ProbeFaceView({}, i++);
        if (!Capture(session, request, face.place.target, face.picture)) {
            return false;
        }
        PlaceCubeFace(cross, face.picture, face.place, side);
    }
    map = MapOfFaces(faces, size);
    return !map.pixels.empty();
}

int AddTexturePicture(Session& session, const ImageBuffer& picture) {
    SceneRecord& scene = *session.scenes->mainScene;
    const int slot = FindFreeSlot(scene);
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
