#include "editor/viewport/view_guides.h"

#include <algorithm>

#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/clouds/view_frustum.h"
#include "engine/physics/box_corners.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"
#include "engine/session/game_run.h"

namespace {

constexpr float gridReach = 128;
constexpr float boxScale = 1.05f; // so that the corners stand clear of the object
constexpr Vec3 red = {1, 0, 0}, blue = {0, 0, 1};
constexpr LineStyle extentStyle = {.colour = {0, 0.5f, 0.8f}, .width = 1.25f};

// The program's share. The grid lies at y = 0.
struct GuideBuffers {
    std::shared_ptr<VertexBuffer> gridLines, axisMarks, arrowEffect;
};

// ---- The grid

Lines GridLines() {
    constexpr int minorStep = 4, majorStep = 16, reach = static_cast<int>(gridReach);
    constexpr LineStyle minor = {.colour = {0.8f, 0.8f, 0.8f}, .width = 0.35f};
    constexpr LineStyle major = {.colour = {}, .width = 0.7f};
    Lines lines;
    const auto add = [&lines](int at, const LineStyle& alongZ, const LineStyle& alongX) {
        const auto place = static_cast<float>(at);
        lines.push_back({{place, 0, -gridReach}, {place, 0, gridReach}, alongZ});
        lines.push_back({{-gridReach, 0, place}, {gridReach, 0, place}, alongX});
    };
    for (int at = -reach; at <= reach; at += minorStep) {
        if (at % majorStep != 0) {
            add(at, minor, minor);
        }
    }
    for (int at = majorStep; at <= reach; at += majorStep) {
        add(at, major, major);
        add(-at, major, major);
    }
    add(0, {blue, 1.25f}, {red, 1.25f});
    return lines;
}

// Small pyramids that point along +z and +x.
std::shared_ptr<VertexBuffer> MakeAxisMarks(RenderDevice& device) {
    constexpr int marksOfAxis = 15, triangleCount = 2 * 4 * marksOfAxis;
    constexpr float step = 4, side = 0.0202073f, below = 0.035f, length = 0.14f;
    constexpr Vec3 corners[] = {
        {-side, below, -length}, {}, {side, below, -length}, {0, -2 * side, -length}};
    constexpr int order[] = {0, 3, 2, 3, 1, 2, 3, 0, 1, 2, 1, 0};
    std::shared_ptr<VertexBuffer> marks = MakeEditorBuffer(
        device, bufferPosition | bufferColor | bufferStatic, 3 * triangleCount, triangleCount);
    if (marks == nullptr) {
        return nullptr;
    }
    VertexBufferLock(*marks);
    VertexBufferCreateIndexResource(*marks);
    for (int vertex = 0; vertex < 3 * triangleCount; vertex++) {
        const int mark = vertex / 12, place = mark / 2 + 1;
        const Vec3 p = corners[order[vertex % 12]] + Vec3{0, 0, step * static_cast<float>(place)};
        const bool isAlongZ = mark % 2 == 0;
        const Vec3& colour = isAlongZ ? blue : red;
        VertexBufferSetPosition(*marks, vertex, isAlongZ ? p : Vec3{p.z, p.y, p.x});
        VertexBufferSetColorRGB(*marks, vertex, colour.x, colour.y, colour.z);
    }
    for (int i = 0; i < triangleCount; i++) {
        VertexBufferSetTriangle(*marks, i, 3 * i, 3 * i + 1, 3 * i + 2);
    }
    VertexBufferUnlock(*marks);
    VertexBufferUnlockIndices(*marks);
    return marks;
}

// ---- Arrows

void DrawArrow(EditorProgram& program, const Mat4& world, int texture, bool shines) {
    RenderDevice& device = program.device;
    std::shared_ptr<VertexBuffer>& effect = program.shares.Get<GuideBuffers>().arrowEffect;
    EnsureEditorEffect(device, effect, "arrow");
    ResetViewStates(device);
    SetWorldMatrix(device, world);
    Mat4 turn;
    SetEffectMatrix(effect.get(), "TURN", Mat4NormalMatrixTo(world, turn));
    SetEffectModel(effect.get(), "MODEL");
    SetEffectFloat(effect.get(), "SHINE", shines ? 1 : 0);
    SetEffectTexture(effect.get(), "Tex", texture);
    SetCurrentEffectBuffer(device, effect.get());
    SetCurrentVertexBuffer(device, program.buffers->arrow.get());
    DrawVertexBuffer(device);
    ResetViewStates(device);
}

void DrawAxisArrows(EditorProgram& program, const Mat4& placement) {
    constexpr Vec3 turns[] = {{0, 90, 0}, {90, 0, 0}, {0, 180, 0}};
    const float scale = CloseUpScale(CurrentScene(program));
    for (int axis = 0; axis < 3; axis++) {
        Mat4 world;
        Mat4RotateEulerDegreesVec(world, turns[axis]);
        Mat4Scale(world, scale, scale, scale);
        Mat4PostMultiply(world, placement);
        DrawArrow(program, world, redArrow + axis, true);
    }
}

// ---- Boxes

// From each corner along its three edges, by at most this much of each axis.
Lines CornerLines(const Vec3& low, const Vec3& high, const Vec3& reach, const LineStyle& style) {
    Lines lines;
    for (int i = 0; i < 8; i++) {
        const Vec3 corner = {i & 4 ? high.x : low.x, i & 1 ? high.y : low.y,
                             i & 2 ? high.z : low.z};
        lines.push_back({corner, corner + Vec3{i & 4 ? -reach.x : reach.x, 0, 0}, style});
        lines.push_back({corner, corner + Vec3{0, i & 1 ? -reach.y : reach.y, 0}, style});
        lines.push_back({corner, corner + Vec3{0, 0, i & 2 ? -reach.z : reach.z}, style});
    }
    return lines;
}

// The box is made a little larger around the position.
Lines CornerTicks(const PositionBox& box, float length) {
    const Vec3 size = (box.max - box.min) * boxScale;
    // Those of small boxes would reach beyond the next corner.
    const Vec3 reach = size * std::min(length / Vec3Length(size), 0.5f);
    return CornerLines(box.min * boxScale, box.max * boxScale, reach,
                       {.colour = {1, 1, 0}, .width = 1.25f});
}

// From where the object stands.
PositionBox BoxAroundPosition(EditorProgram& program, const Object3D& object) {
    // Games don't calculate the boxes of what they move, and at map coordinates these are coarse.
    if (IsGameShown(program) || EffectCentre(program.device) != Vec3()) {
        const Vec3 half = (object.boxMax - object.boxMin) * 0.5f;
        const BoundingTreeNode box = {.centre = object.boxMin + half,
                                      .maxExtent = {half.x, half.y, half.z}};
        Mat4 turn;
        return FindPositionBox(
            BoxCorners(box, 0, Mat4RotationPart(StandingPlacement(object), turn)));
    }
    const Vec3 place = ViewOf(program).dragStart.value_or(StandingPosition(object));
    const auto [low, high] = CalculatedBoxOf(object);
    return {low - place, high - place};
}

void DrawLinesAround(EditorProgram& program, const Vec3& position, const Lines& lines) {
    Mat4 world;
    Mat4TranslateVec(world, position);
    SetWorldMatrix(program.device, world);
    DrawSceneLines(program, lines);
    ResetWorldMatrix(program.device);
}

} // namespace

void DrawBackgroundPicture(EditorProgram& program, int texture) {
    constexpr Vec3 top = {0.33f, 0.37f, 0.43f}, bottom = {0.13f, 0.14f, 0.16f};
    RenderDevice& device = program.device;
    if (texture < 0) {
        ReloadBackgroundPicture(program.wallpaper, device);
        texture = program.wallpaper.wallpaperLoaded ? wallpaperTexture : -1;
    }
    ResetViewStates(device);
    const std::shared_ptr<VertexBuffer> scriptEffect = device.batch2D.custom2DEffect;
    Set2DBatchEffect(device, nullptr);
    const GpuViewport& view = device.activeViewport;
    if (texture >= 0) {
        SetCurrentTexture(device, texture);
        DrawQuad2D(device, view.x, view.y, view.width, view.height, 0, 0, 1, 1, 1, 1, 1);
    } else {
        SetCurrentTexture(device, whiteTexture);
        DrawQuad2DColors(device, view.x, view.y, view.width, view.height, 0, 0, 1, 1, top.x, top.y,
                         top.z, 1, bottom.x, bottom.y, bottom.z, 1, false);
    }
    Set2DBatchEffect(device, scriptEffect);
}

float GroundLevel(const SceneRecord& scene) {
    float level = 0;
    for (const std::unique_ptr<Object3D>& mesh : scene.worldObjects) {
        level = std::max(level, mesh->calcBox[3]);
    }
    return level;
}

void DrawGroundGrid(EditorProgram& program) {
    DrawGroundGrid(program, CurrentScene(program));
}

void DrawGroundGrid(EditorProgram& program, const SceneRecord& scene) {
    constexpr float lightening = 0.2f;
    constexpr Vec3 ground[] = {{-gridReach, 0, -gridReach},
                               {gridReach, 0, -gridReach},
                               {gridReach, 0, gridReach},
                               {-gridReach, 0, gridReach}};
    if (!CurrentEditor(program).viewOptions.guidesVisible ||
        (IsGameShown(program) && !CurrentSession(program).game->options.drawGrid)) {
        return;
    }
    RenderDevice& device = program.device;
    GuideBuffers& buffers = program.shares.Get<GuideBuffers>();
    if (buffers.gridLines == nullptr || buffers.gridLines->device == nullptr) {
        buffers.gridLines = MakeLineBuffer(device, GridLines());
        buffers.axisMarks = MakeAxisMarks(device);
    }
    ResetViewStates(device);
    Mat4 world;
    Mat4Translate(world, 0, GroundLevel(scene), 0);
    SetWorldMatrix(device, world);
    SetRenderState(device, renderCull, cullNone);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderBlend, blendAlphaAdd);
    DrawQuad3D(device, ground, lightening, lightening, lightening);
    SetRenderState(device, renderBlend, blendOff);
    if (buffers.gridLines != nullptr) {
        DrawLineBuffer(program, *buffers.gridLines);
    }
    SetCurrentVertexBuffer(device, buffers.axisMarks.get());
    DrawVertexBuffer(device);
    ResetViewStates(device);
}

void DrawArrowMeshScaled(EditorProgram& program, const Vec3& from, const Vec3& to,
                         const ArrowShape& shape, int texture) {
    constexpr float shortest = 0.01f;
    if (Vec3Length(to - from) > shortest * CloseUpScale(CurrentScene(program))) {
        Mat4 world;
        Mat4Scale(world, shape.width, shape.width, shape.length);
        Mat4OrientZAlong(world, from, to - from);
        DrawArrow(program, world, texture, shape.shines);
    }
}

void DrawCameraTargetAxes(EditorProgram& program) {
    constexpr Vec3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const SceneRecord& scene = CurrentScene(program);
    const Vec3 offset = CurrentEditor(program).camera.cameraFocusOffset;
    const float scale = CloseUpScale(scene);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || !(Vec3Length(offset) > scale)) {
        return;
    }
    const Vec3 origin = StandingPosition(ObjectOf(scene, *object)) + offset;
    const ArrowShape ahead = Scaled(WideArrow(1), scale), back = Scaled(ThinArrow(0.5f), scale);
    for (int i = 0; i < 3; i++) {
        DrawArrowMeshScaled(program, origin, origin + axes[i], ahead, redArrow + i);
        DrawArrowMeshScaled(program, origin, origin - axes[i], back, redArrow + i);
    }
}

void DrawSelectionAxesAndBox(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    if (scene.vegetalEditMode) {
        const auto index = static_cast<size_t>(scene.selectedObjectIndex[0]);
        if (index < scene.vegetals.size() && scene.vegetals[index].displayed != nullptr) {
            const VegetationObject& plant = *scene.vegetals[index].displayed;
            Mat4 placement;
            Mat4TranslateVec(placement, plant.position);
            DrawAxisArrows(program, placement);
            DrawVegetationBoxCorners(program, plant);
        }
    } else if (const std::optional<ObjectRef> object = CurrentObject(scene)) {
        const Object3D& mesh = ObjectOf(scene, *object);
        DrawAxisArrows(program, StandingPlacement(mesh));
        if (!object->added || !IsBodilessMarker(mesh)) {
            DrawSelectionBoxCorners(program, mesh);
        }
    }
}

void DrawSelectionBoxCorners(EditorProgram& program, const Object3D& object) {
    if (object.vertices.empty()) {
        return;
    }
    DrawLinesAround(program, StandingPosition(object),
                    Outlined(CornerTicks(BoxAroundPosition(program, object),
                                         CloseUpScale(CurrentScene(program)))));
}

void DrawVegetationBoxCorners(EditorProgram& program, const VegetationObject& plant) {
    const Vec3 &low = plant.boxMin, &high = plant.boxMax;
    DrawLinesAround(
        program, plant.position,
        CornerTicks({{std::min(low.x, 0.0f), std::min(low.y, 0.0f), std::min(low.z, 0.0f)},
                     {std::max(high.x, 0.0f), std::max(high.y, 0.0f), std::max(high.z, 0.0f)}},
                    1));
}

void DrawObjectBoundingBox(EditorProgram& program, const Object3D& object) {
    const auto [low, high] = BoxAroundPosition(program, object);
    DrawLinesAround(program, StandingPosition(object),
                    CornerLines(low, high, (high - low) * 0.5f, extentStyle));
}

void DrawObjectPyramid(EditorProgram& program, const Object3D& object) {
    const std::array<Vec3, 5> corners = ObjectViewFrustum(object);
    Lines lines;
    for (int i = 1; i <= 4; i++) {
        lines.push_back({corners[0], corners[i], extentStyle});
        lines.push_back({corners[i], corners[i % 4 + 1], extentStyle});
    }
    ResetWorldMatrix(program.device);
    DrawSceneLines(program, lines);
}
