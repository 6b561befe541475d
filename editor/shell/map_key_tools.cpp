#include "editor/shell/map_key_tools.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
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
    int mouseX = 0, mouseY = 0;
};

Vec2 Turned(Vec2 point, float dx, float) {
    const float cosine = std::cos(dx * radiansOfPixel), sine = std::sin(dx * radiansOfPixel);
    const float u = point.x - mapCentre.x, v = point.y - mapCentre.y;
    return {u * cosine + v * sine + mapCentre.x, v * cosine - u * sine + mapCentre.y};
}

Vec2 Scaled(Vec2 point, float dx, float dy) {
    return {(point.x - mapCentre.x) * (1 + shareOfPixel * dx) + mapCentre.x,
            (point.y - mapCentre.y) * (1 + shareOfPixel * dy) + mapCentre.y};
}

Vec2 Moved(Vec2 point, float dx, float dy) {
    return {point.x + shareOfPixel * dx, point.y + shareOfPixel * dy};
}

void Start(EditorProgram& program, MapChange change) {
    if (CurrentObject(CurrentScene(program))) {
        RecordUndoStep(program, CommandId::QuickTransformStep);
        CurrentEditor(program).shares.Get<MapKeyTool>() = {change, program.input.mouseX,
                                                           program.input.mouseY};
    }
}

void ChangeSelectedMap(Object3D& mesh, MapChange change, float dx, float dy) {
    std::vector<uint8_t> isChanged(mesh.vertices.size());
    for (const ObjectFace& face : mesh.faces) {
        for (const int number : {face.n0, face.n1, face.n2}) {
            if (face.mark != 0 && !std::exchange(isChanged[number], 1)) {
                ObjectVertex& vertex = mesh.vertices[number];
                const Vec2 point = change({vertex.u, vertex.v}, dx, dy);
                vertex.u = point.x;
                vertex.v = point.y;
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
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (tool.change == nullptr || !current || !IsUndoStepOpen(program)) {
        tool = {};
        return;
    }
    const int dx = input.mouseX - std::exchange(tool.mouseX, input.mouseX);
    const int dy = input.mouseY - std::exchange(tool.mouseY, input.mouseY);
    if (dx != 0 || dy != 0) {
        ChangeSelectedMap(ObjectOf(scene, *current), tool.change, static_cast<float>(dx),
                          static_cast<float>(dy));
    }
    if (std::exchange(Keys(program).keyStates[Key::Escape], 0) != 0) {
        tool = {};
        RevokeUndoStep(program);
    } else if (input.pressed != std::array<bool, 3>{}) {
        tool = {};
        input.pressed = input.released = input.mouseButtons = {};
        CloseUndoStep(program);
    }
    input.panelMouseCapture = true;
}
