// The render targets that scripts draw into, and probes of all that is seen from a point.

#include "engine/game/probes.h"
#include "engine/game/replaced_pictures.h"
#include "engine/game/scene_switches.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_host.h"

namespace {

// ---- Sizes

// A run share, by the targets' indices: for the next frame.
struct SurfaceSizes {
    std::array<TargetSize, renderTargetLimit> surfaceSizeRequests;
};

void ApplySizeRequests(Session& session) {
    const SurfaceSizes sizes = std::exchange(RunShare<SurfaceSizes>(session), {});
    const int largest = GetRenderState(*session.host->device, cachedMaximumTextureSize);
    for (int i = 0; i < renderTargetLimit; i++) {
        const auto [width, height] = sizes.surfaceSizeRequests[i];
        if (std::min(width, height) > 0 && std::max(width, height) <= largest) {
            ResizeRenderTarget(session, i, width, height);
        }
    }
}

template <int RenderTarget::*side>
int32_t GetSide(ScriptCall& call) {
    const int index = RenderTargetIndex(call.Int(0));
    return index >= 0 ? DeviceOf(call).renderTargets[index].*side : 0;
}

int32_t RequestSize(ScriptCall& call) {
    if (const int index = RenderTargetIndex(call.Int(0)); index >= 0) {
        RunShare<SurfaceSizes>(call).surfaceSizeRequests[index] = {call.Int(1), call.Int(2)};
    }
    return 0;
}

int32_t RestoreSizes(ScriptCall& call) {
    for (int i = 0; i < renderTargetLimit; i++) {
        const TargetSize start = StartSizeOfTarget(*call.session, i);
        const RenderTarget& target = DeviceOf(call).renderTargets[i];
        if (start.width > 0 && (start.width != target.width || start.height != target.height)) {
            RunShare<SurfaceSizes>(call).surfaceSizeRequests[i] = start;
        }
    }
    return 0;
}

// ---- Drawing into them

// One of the four shadow maps of a lamp, in three sizes.
int32_t SelectFourtyTarget(ScriptCall& call) {
    constexpr int firstLarge = 50047, firstMedium = 50051, firstSmall = 50055, mapCount = 4;
    if (call.Int(0) < 0 || call.Int(0) >= mapCount) {
        return 0;
    }
    const int first = call.Int(1) == 2 ? firstLarge : call.Int(1) == 1 ? firstMedium : firstSmall;
    const int target = first + call.Int(0);
    KeepRenderTarget(*call.session, target);
    ThreadShare<ScriptRenderTarget>(call) = {target, call.Int(2)};
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderTarget, target);
    SetRenderState(device, renderDepth, depthOn);
    ClearTargetBlack(device);
    UpdateProjection(device);
    SetViewport(device, 0, 0, CurrentTargetWidth(device), CurrentTargetHeight(device));
    SetViewMatrix(device, CurrentScene(call).viewMatrix);
    return 0;
}

template <void (*render)(Session&, const ProbeRequest&), bool byScript>
int32_t DrawProbe(ScriptCall& call) {
    KeepRenderTarget(*call.session, call.Int(0));
    KeepRenderTarget(*call.session, call.Int(1));
    render(*call.session,
           {call.Int(0), call.Int(1), call.Vector(2), byScript ? NamedFunction(call, 3) : nullptr});
    return 0;
}

// ---- Their pixels

bool ReadSurface(const ScriptCall& call, ImageBuffer& picture) {
    return RenderTargetIndex(call.Int(0)) >= 0 &&
           ReadRenderTarget(DeviceOf(call), call.Int(0), picture);
}

int32_t CopyToProbeCell(ScriptCall& call) {
    auto& [probe, side] = ThreadShare<ProbeImage>(call);
    const int64_t left = int64_t{side} * call.Int(1), top = int64_t{side} * call.Int(2);
    ImageBuffer cell;
    if (side <= 0 || left < 0 || top < 0 || left + side > probe.width ||
        top + side > probe.height || !ReadSurface(call, cell) || cell.width != side ||
        cell.height != side) {
        return 0;
    }
    FillImageAlpha(cell, 255);
    for (int64_t y = 0; y < side; y++) {
        const int64_t row = top + (call.Int(4) != 0 ? side - 1 - y : y);
        for (int64_t x = 0; x < side; x++) {
            const int64_t column = left + (call.Int(3) != 0 ? side - 1 - x : x);
            std::copy_n(&cell.pixels[4 * (y * side + x)], 4,
                        &probe.pixels[4 * (row * probe.width + column)]);
        }
    }
    return 1;
}

int32_t CopyToText(ScriptCall& call) {
    const std::span<char> text = NamedText(call, 1);
    ImageBuffer picture;
    return !text.empty() && ReadSurface(call, picture) && picture.pixels.size() <= text.size() &&
           CopyAtMost(text, picture.pixels) > 0;
}

constexpr ScriptHandler handlers[] = {
    {"getSecondarySurfaceWidth", GetSide<&RenderTarget::width>},
    {"getSecondarySurfaceHeight", GetSide<&RenderTarget::height>},
    {"setupSecondarySurface", RequestSize},
    {"restoreSecondarySurfaces", RestoreSizes},
    {"setSecondaryFourty", SelectFourtyTarget},
    {"realtimeSecondaryTetraProbe", DrawProbe<RenderTetraProbe, false>},
    {"realtimeSecondaryTetraProbeOwner", DrawProbe<RenderTetraProbe, true>},
    {"realtimeSecondaryProbe", DrawProbe<RenderCubeProbe, false>},
    {"realtimeSecondaryProbeOwner", DrawProbe<RenderCubeProbe, true>},
    {"setDataSecondaryToProbe", CopyToProbeCell},
    {"getDataSecondary", CopyToText},
};

} // namespace

void BindScenesSurfaceFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
    AddGameHook(session, GameMoment::BeforeLoop, ApplySizeRequests);
    AddGameHook(session, GameMoment::Stop, PutBackRenderTargets);
}
