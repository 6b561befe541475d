#include "editor/shell/map_key_tools.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "editor/history/gestures.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/map_points.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr Vec2 mapCentre = {0.5f, 0.5f};
constexpr float radiansOfPixel = std::numbers::pi_v<float> / 200;
constexpr float shareOfPixel = 0.02f;

// Where a point of the texture goes when the mouse has moved by these pixels.
using MapChange = Vec2 (*)(Vec2 point, float dx, float dy);

// A tab's share.
struct MapKeyTool {
    MapChange change = nullptr; // null: none is in use
    int gesture = 0;
    int mouseX = 0, mouseY = 0; // when it began
    std::vector<Vec2> map;      // of the object then
    int dx = 0, dy = 0;         // the way that the map shows
};

Vec2 Turned(Vec2 point, float dx, float) {
    const float cosine = std::cos(dx * radiansOfPixel), sine = std::sin(dx * radiansOfPixel);
    const float u = point.x - mapCentre.x, v = point.y - mapCentre.y;
    return {u * cosine + v * sine + mapCentre.x, v * cosine - u * sine + mapCentre.y};
}

// Pixel by pixel, so that the points never meet in the middle.
Vec2 Scaled(Vec2 point, float dx, float dy) {
    return {(point.x - mapCentre.x) * std::pow(1 + shareOfPixel, dx) + mapCentre.x,
            (point.y - mapCentre.y) * std::pow(1 + shareOfPixel, dy) + mapCentre.y};
}

Vec2 Moved(Vec2 point, float dx, float dy) {
    return {point.x + shareOfPixel * dx, point.y + shareOfPixel * dy};
}

void Start(EditorProgram& program, MapChange change) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const int gesture = current ? BeginGesture(program, CommandId::QuickTransformStep) : 0;
    if (gesture != 0) {
        CurrentEditor(program).shares.Get<MapKeyTool>() = {
            .change = change,
            .gesture = gesture,
            .mouseX = program.input.mouseX,
            .mouseY = program.input.mouseY,
            .map = SaveMap(ObjectOf(scene, *current))};
    }
}

void ChangeSelectedMap(Object3D& mesh, const MapKeyTool& tool) {
    const bool isBack = tool.dx == 0 && tool.dy == 0;
    for (const ObjectFace& face : mesh.faces) {
        for (const int number : {face.n0, face.n1, face.n2}) {
            if (face.mark != 0) {
                const Vec2 start = tool.map[number];
                const Vec2 point = isBack ? start
                                          : tool.change(start, static_cast<float>(tool.dx),
                                                        static_cast<float>(tool.dy));
                mesh.vertices[number].u = point.x;
                mesh.vertices[number].v = point.y;
            }
        }
    }
    mesh.changed = true;
}

} // namespace

void StartMapRotation(EditorProgram& program) {
    Start(program, Turned);
}

void StartMapScaling(EditorProgram& program) {
    Start(program, Scaled);
}

void StartMapMove(EditorProgram& program) {
    Start(program, Moved);
}

void ApplyMapKeyTool(EditorProgram& program) {
    MapKeyTool& tool = CurrentEditor(program).shares.Get<MapKeyTool>();
    SceneRecord& scene = CurrentScene(program);
    EditorInput& input = program.input;
    if (!GoesOn(program, tool.gesture)) {
        tool = {};
        return;
    }
    const int dx = input.mouseX - tool.mouseX, dy = input.mouseY - tool.mouseY;
    if (dx != tool.dx || dy != tool.dy) {
        tool.dx = dx;
        tool.dy = dy;
        ChangeSelectedMap(ObjectOf(scene, *CurrentObject(scene)), tool);
    }
    if (input.pressed != std::array<bool, 3>{}) {
        tool = {};
        input.pressed = input.released = input.mouseButtons = {};
        EndGesture(program);
    }
    input.panelMouseCapture = true;
}
