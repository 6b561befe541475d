#include "engine/game/probes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <span>

#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/game/scene_services.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/drawing/tetra_directions.h"
#include "engine/session/game_host.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;

constexpr std::array<Vec3, 6> cubeDirections = {
    {{0, 0, -1}, {1, 0, 0}, {0, 0, 1}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}}};

constexpr std::string_view compositeSource =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 "
    "[DEFINES] TEXTURE Tex; MATRIX PROJ; VECTOR SCALE; VECTOR DECAL; "
    "[TECHNIQUE] [PASS0] "
    "[POSITION] tPos = (iPos * SCALE) + DECAL; tPos.w = 1.0; oPos = tPos *4 PROJ; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; "
    "[SHADER] map = coord(Tex0); map.xy = clamp(map.xy,vec2(0.002,0.002),vec2(0.998,0.998)); "
    "Out = sample(0,map.xy); Out.a = 1.0; "
    "[RENDER_STATE] Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";

// Views all round, and one or two along y.
struct ProbeLayout {
    std::span<const Vec3> directions;
    int sideCount = 0;
    float projectionDistance = 0; // by the height of a view
    float edgeSlope = 0;          // from the middle of a side view to where the lower view begins
    bool hasUpperView = false;    // else the side views meet at the top
};
// The views of the first one, of 120 degrees, leave small corners, into which their edges run out.
constexpr ProbeLayout tetraLayout = {tetraDirections, 3, 0.28867513f, 0.693f, false};
constexpr ProbeLayout cubeLayout = {cubeDirections, 4, 0.5f, 1, true};

// A session share; all is made when it is first needed.
struct ProbeBuffers {
    std::shared_ptr<VertexBuffer> composite;
    std::map<const Vec3*, std::shared_ptr<VertexBuffer>> meshes; // by the direction of a layout
};

// ---- Where the views lie in the picture

constexpr float longitudeOfX = 4 * pi / 3;

// The latitudes between which a view is used.
std::pair<float, float> LatitudesOfView(const ProbeLayout& layout, const Vec3& direction,
                                        float longitude) {
    const float fromMiddle =
        std::remainder(longitudeOfX - longitude, 2 * pi / static_cast<float>(layout.sideCount));
    const float edge = std::atan(layout.edgeSlope * std::cos(fromMiddle));
    if (direction.x == 0 && direction.z == 0) {
        return {std::copysign(edge, direction.y), std::copysign(pi / 2, direction.y)};
    }
    return {layout.hasUpperView ? -edge : -pi / 2, edge};
}

bool HasLongitude(const ProbeLayout& layout, const Vec3& direction, float longitude) {
    const Vec3 level = {direction.x, 0, direction.z};
    const float cosine = std::cos(pi / static_cast<float>(layout.sideCount));
    return Vec3Dot(ProbeDirection(longitude, 0), level) >= cosine * Vec3Length(level);
}

// A grid of longitudes and latitudes, whose columns meet the edges between the side views.
std::shared_ptr<VertexBuffer> MakeFaceMesh(RenderDevice& device, const ProbeLayout& layout,
                                           const Vec3& direction) {
    constexpr int columns = 120, rows = 48;
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = bufferPosition | bufferColor | bufferMap;
    if (!VertexBufferAllocate(*buffer, (columns + 1) * (rows + 1), 6 * columns * rows)) {
        return nullptr;
    }
    Mat4 view;
    Mat4LookAlong(view, {}, direction, 0);
    const auto longitudeOf = [](float column) { return 2 * pi * column / columns; };
    const auto vertexAt = [](int column, int row) { return column * (rows + 1) + row; };

    VertexBufferLock(*buffer);
    for (int column = 0; column <= columns; column++) {
        const float longitude = longitudeOf(static_cast<float>(column));
        const auto [from, to] = LatitudesOfView(layout, direction, longitude);
        for (int row = 0; row <= rows; row++) {
            const float latitude = std::lerp(from, to, static_cast<float>(row) / rows);
            const Vec3 seen = Transformed(ProbeDirection(longitude, latitude), view);
            // Points behind the view belong to no triangle.
            const float scale = layout.projectionDistance / std::max(seen.z, 0.1f);
            const int vertex = vertexAt(column, row);
            VertexBufferSetPosition(*buffer, vertex,
                                    {longitude / (2 * pi), latitude / pi + 0.5f, 0.5f});
            VertexBufferSetUV(*buffer, vertex, 0.5f + seen.x * scale, 0.5f + seen.y * scale);
        }
    }
    VertexBufferUnlock(*buffer);

    VertexBufferCreateIndexResource(*buffer);
    int count = 0;
    for (int column = 0; column < columns; column++) {
        const float middle = longitudeOf(static_cast<float>(column) + 0.5f);
        const bool isInView = HasLongitude(layout, direction, middle);
        for (int row = 0; isInView && row < rows; row++) {
            const int left = vertexAt(column, row), right = vertexAt(column + 1, row);
            VertexBufferSetTriangle(*buffer, count++, left, right, right + 1);
            VertexBufferSetTriangle(*buffer, count++, left, right + 1, left + 1);
        }
    }
    VertexBufferUnlockIndices(*buffer);
    buffer->drawIndexCount = 3 * count;
    return buffer;
}

ProbeBuffers& EnsureProbeBuffers(Session& session) {
    RenderDevice& device = *session.host->device;
    ProbeBuffers& buffers = SessionShare<ProbeBuffers>(session);
    if (buffers.composite == nullptr || buffers.composite->device != &device) {
        buffers.composite = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*buffers.composite, device);
        buffers.composite->name = "probe composite";
        SetProgramEffect(*buffers.composite, compositeSource);
        buffers.meshes.clear();
    }
    return buffers;
}

// ---- Drawing

bool TargetExists(const RenderDevice& device, int id) {
    const int index = RenderTargetIndex(id);
    return index >= 0 && device.renderTargets[index].target != nullptr;
}

void OpenTarget(RenderDevice& device, int id) {
    constexpr int squareTargets = 37;
    SetRenderState(device, renderTarget, id);
    SetRenderState(device, renderTargetSetup, squareTargets);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderBlend, blendOff);
}

// For as long as it lives the scene is seen from elsewhere.
struct BorrowedCamera {
    BorrowedCamera(SceneRecord& scene, const Vec3& from, const Vec3& to, const Mat4& matrix)
        : eye(scene.camera, from), target(scene.target, to), view(scene.viewMatrix, matrix) {}
    ScopedValue<Vec3> eye, target;
    ScopedValue<Mat4> view;
};

void CompositeFace(Session& session, const ProbeRequest& request, VertexBuffer* mesh) {
    RenderDevice& device = *session.host->device;
    const DeviceScope scope(device);
    OpenTarget(device, request.probeTarget);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderCull, cullNone);
    VertexBuffer* effect = EnsureProbeBuffers(session).composite.get();
    SetEffectTexture(effect, "Tex", RenderTargetTextureIndex(request.faceTarget));
    SetEffectConstant(effect, "SCALE",
                      {device.activeViewport.width, device.activeViewport.height, 1});
    SetEffectConstant(effect, "DECAL", {-device.viewportMatrix[12], -device.viewportMatrix[13], 0});
    SetEffectMatrix(effect, "PROJ", device.batch2D.projection2D);
    SetCurrentEffectBuffer(device, effect);
    SetCurrentVertexBuffer(device, mesh);
    DrawVertexBuffer(device);
}

void RenderProbe(Session& session, const ProbeRequest& request, const ProbeLayout& layout) {
    RenderDevice& device = *session.host->device;
    if (!TargetExists(device, request.probeTarget) || !TargetExists(device, request.faceTarget) ||
        request.probeTarget == request.faceTarget) {
        return;
    }
    const DeviceScope scope(device);
    OpenTarget(device, request.probeTarget);
    ClearTargetBlack(device);
    for (const Vec3& direction : layout.directions) {
        DrawProbeFace(session, request, direction, layout.projectionDistance);
        std::shared_ptr<VertexBuffer>& mesh = EnsureProbeBuffers(session).meshes[&direction];
        if (mesh == nullptr) {
            mesh = MakeFaceMesh(device, layout, direction);
        }
        CompositeFace(session, request, mesh.get());
    }
}

} // namespace

Vec3 ProbeDirection(float longitude, float latitude) {
    const float heading = longitudeOfX - longitude;
    return {std::cos(heading) * std::cos(latitude), std::sin(latitude),
            std::sin(heading) * std::cos(latitude)};
}

void DrawProbeFace(Session& session, const ProbeRequest& request, Vec3 direction,
                   float projectionDistance) {
    RenderDevice& device = *session.host->device;
    const DeviceScope scope(device);
    OpenTarget(device, request.faceTarget);
    ClearTargetBlack(device);
    device.projectionWidth = CurrentTargetWidth(device);
    device.projectionHeight = CurrentTargetHeight(device);
    device.projectionDistance = projectionDistance * static_cast<float>(device.projectionHeight);
    SetProjectionForSize(device, device.projectionWidth, device.projectionHeight);

    Vec3Normalize(direction);
    Mat4 view;
    Mat4LookAlong(view, request.position, direction, 0);
    SetViewMatrix(device, view);
    const Vec3 target = request.position + direction;
    const std::shared_ptr<SceneRecord> current = KeepCurrentScene(session);
    const BorrowedCamera ofMain(*session.scenes->mainScene, request.position, target, view);
    const BorrowedCamera ofCurrent(*current, request.position, target, view);
    if (request.draw) {
        RunCallback(session, request.draw);
    } else {
        DrawSceneToTarget(session, true);
    }
}

void RenderTetraProbe(Session& session, const ProbeRequest& request) {
    RenderProbe(session, request, tetraLayout);
}

void RenderCubeProbe(Session& session, const ProbeRequest& request) {
    RenderProbe(session, request, cubeLayout);
}

ProbeFace ProbeFaceView(const Vec3& position, int face) {
    struct Side {
        Vec3 direction;
        int column, row;
        bool isTurned = false;
    };
    constexpr Side sides[] = {{{0, 0, 1}, 1, 1},  {{0, 0, -1}, 1, 3, true}, {{1, 0, 0}, 2, 1},
                              {{-1, 0, 0}, 0, 1}, {{0, 1, 0}, 1, 2},        {{0, -1, 0}, 1, 0}};
    const Side& side = sides[face >= 0 && face < std::ssize(sides) ? face : 0];
    Mat4 view;
    Mat4LookAlong(view, position, side.direction, 0);
    return {view,          position,     position + side.direction, side.column, side.row,
            side.isTurned, side.isTurned};
}
