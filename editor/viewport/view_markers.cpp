#include "editor/viewport/view_markers.h"

#include <algorithm>

#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/game/scene_render.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float smallIconPoints = 54;

bool AreIconsShown(EditorProgram& program) {
    return CurrentEditor(program).viewOptions.informationsOn && !IsGameShown(program);
}

bool HasFirstWord(std::string_view name, std::string_view word) {
    return name.substr(0, name.find(' ')) == word;
}

// With its side in points.
std::optional<ViewIcon> IconOfMarker(const Object3D& mesh, bool isCurrent, float pulse) {
    if (mesh.name == "TAG") {
        const bool isCamera = mesh.objectText.find("CAMERA") != std::string::npos;
        return ViewIcon{isCamera ? cameraIconTexture : tagIconTexture,
                        80,
                        {1, isCurrent ? 0.5f + 0.2f * pulse : 0, 0},
                        isCurrent ? 0.5f : 0.3f};
    }
    if (HasFirstWord(mesh.name, "CAMERA")) {
        return ViewIcon{cameraIconTexture, 104, {1, 1, 1}, 0.9f + 0.1f * pulse};
    }
    const bool isBot = HasFirstWord(mesh.name, "BOT");
    if (isBot || mesh.name == "PLAYER") {
        return ViewIcon{tagIconTexture, 104, {0, 0.6f + 0.2f * pulse, isBot ? 1.0f : 0.0f}, 0.6f};
    }
    return std::nullopt;
}

ScreenPoint FootOf(EditorProgram& program, const Object3D& mesh) {
    return FindScreenPoint(program.device, {}, StandingPlacement(mesh));
}

bool IsCursorAtFoot(EditorProgram& program, const ScreenPoint& foot) {
    const float x =
        (static_cast<float>(program.input.mouseX) - foot.x) / program.layout.pixelsPerPoint;
    const float y =
        (static_cast<float>(program.input.mouseY) - foot.y) / program.layout.pixelsPerPoint;
    return foot.distance > 0 && std::abs(x) < 4 && y > -8 && y < 1;
}

// At the top of the shape that it borrows.
void DrawImpostorMarker(EditorProgram& program, const Object3D& instance) {
    const Vec3 place = StandingPosition(instance), top = {place.x, instance.calcBox[2], place.z};
    DrawViewIcon(
        program.device, FindScreenPoint(program.device, top, {}),
        {tagIconTexture, smallIconPoints * program.layout.pixelsPerPoint, {1, 0.1f, 1}, 0.6f});
}

// ---- Lamps

void DrawCarriedLampIcons(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const auto& [first, second] = scene.addedStates[i].attachedLights;
        if (first.attenuation < 0 && second.attenuation < 0) {
            continue;
        }
        const Mat4 world = StandingPlacement(*scene.addedObjects[i]);
        const Vec3 place = Transformed(first.position, world);
        DrawViewIcon(program.device, FindScreenPoint(program.device, place, {}),
                     {.texture = lightIconTexture,
                      .side = smallIconPoints * program.layout.pixelsPerPoint,
                      .alpha = 0.8f,
                      .isUpsideDown = TranslationOf(world).y <= place.y});
    }
}

void AddLampCircle(Lines& lines, const ScreenPoint& point, float radius, const Vec3& colour) {
    constexpr float largest = 100000, fewestPieces = 24, mostPieces = 160;
    if (radius > 0 && radius < largest) {
        const float pieces = std::clamp(6 * std::sqrt(radius), fewestPieces, mostPieces);
        AddCircle(lines, {point.x, point.y, point.depth}, radius, static_cast<int>(pieces),
                  {colour});
    }
}

void DrawLamp(EditorProgram& program, int number) {
    constexpr float iconPoints = 96;
    RenderDevice& device = program.device;
    const SceneRecord& scene = CurrentScene(program);
    const float glowTowardsEye = 0.4f * CloseUpScale(scene);
    const DeviceLight& lamp = device.lights[number];
    const ScreenPoint point = FindScreenPoint(device, lamp.position, {}, glowTowardsEye);
    if (!(point.distance > glowTowardsEye)) {
        return;
    }
    const bool isSelected = number == scene.selectedLightIndex;
    if (!IsGameShown(program) && !scene.superRender) {
        const float reach = point.unitSize / (scene.lightAttenuationScale * lamp.attenuation);
        Lines circles;
        AddLampCircle(circles, point, reach, {0, 1, 1});
        AddLampCircle(circles, point, 0.9f * reach, {0.5f, 0.5f, 0.5f});
        DrawScreenLines(program, Outlined(circles), LineDepth::Tested);
    }
    if (isSelected && scene.lightEditMode) {
        Lines circle;
        AddLampCircle(circle, point, point.unitSize / 2, {1, 1, 0});
        DrawScreenLines(program, Outlined(circle));
    }
    if (AreIconsShown(program)) {
        DrawViewIcon(device, FindScreenPoint(device, lamp.position, {}),
                     {lightIconTexture, iconPoints * program.layout.pixelsPerPoint,
                      isSelected ? Vec3{1, 0.7f, 0.7f} : Vec3{1, 1, 1}, 0.8f});
    }
}

} // namespace

bool IsBodilessMarker(const Object3D& object) {
    return object.name == "TAG" || HasFirstWord(object.name, "CAMERA") ||
           HasFirstWord(object.name, "BOT");
}

void DrawNamedMarkers(EditorProgram& program) {
    constexpr float hoveredGrowth = 20;
    if (!AreIconsShown(program)) {
        return;
    }
    const SceneRecord& scene = CurrentScene(program);
    const float pulse = std::sin(0.1f * ViewOf(program).markerPulsePhase);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const Object3D& mesh = *scene.addedObjects[i];
        const bool isCurrent = IsCurrentInView(scene, {true, i});
        if (std::optional<ViewIcon> icon = IconOfMarker(mesh, isCurrent, pulse)) {
            const ScreenPoint foot = FootOf(program, mesh);
            icon->side += IsCursorAtFoot(program, foot) ? hoveredGrowth : 0;
            icon->side *= program.layout.pixelsPerPoint;
            icon->standsOnPoint = true;
            DrawViewIcon(program.device, foot, *icon);
        }
        if (isCurrent && SourceOfInstance(scene, i) >= 0) {
            DrawImpostorMarker(program, mesh);
        }
    }
    ResetViewStates(program.device);
}

std::optional<int> MarkerUnderCursor(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    for (int i = AddedObjectCount(scene) - 1; i >= 0 && AreIconsShown(program); i--) {
        const Object3D& mesh = *scene.addedObjects[i];
        if (IconOfMarker(mesh, false, 0) && IsCursorAtFoot(program, FootOf(program, mesh))) {
            return i;
        }
    }
    return std::nullopt;
}

void DrawLightDisplays(EditorProgram& program) {
    if (AreIconsShown(program)) {
        DrawCarriedLampIcons(program);
    }
    ResetViewStates(program.device);
    DrawLightCoronas(CurrentScene(program));
    for (int i = 0; i < CurrentScene(program).lightCount; i++) {
        DrawLamp(program, i);
    }
    ResetViewStates(program.device);
}

void DrawCursorRing(EditorProgram& program, const Vec3& point, float radiusPoints,
                    const Vec3& colour) {
    const ScreenPoint seen = FindScreenPoint(program.device, point, {});
    if (seen.distance > 0) {
        Lines ring;
        AddCircle(ring, {seen.x, seen.y, 0}, radiusPoints * program.layout.pixelsPerPoint, 48,
                  {.colour = colour, .width = 1.5f, .alpha = 0.75f});
        DrawScreenLines(program, ring);
    }
}
