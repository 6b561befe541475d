#include "editor/tools/vertex_probe.h"

#include <cmath>

#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr float pickRadiusPoints = 8, markerPoints = 24;

std::string DescribeVertex(const ObjectVertex& vertex, int number, bool hasBones) {
    std::string text = std::to_string(number) + " ";
    if (hasBones) {
        text += "IW:";
        for (const int i : {0, 1}) {
            text += " " + std::to_string(vertex.bones[i]) + " " + FormatFixed(vertex.weights[i], 3);
        }
    }
    return text;
}

} // namespace

void DrawVertexProbe(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const HeldKeys keys = HeldKeysOf(Keys(program));
    if (!keys.shift || keys.space || !scene.vertexSelectMode || !current ||
        InAnyMode(program, Mode::Locked)) {
        return;
    }
    Object3D& mesh = ObjectOf(scene, *current);
    Skeleton* skeleton = BendingSkeleton(scene, *current);
    if (skeleton != nullptr) {
        ApplySkeletonPoseToObject(mesh, *skeleton);
    } else {
        TransformObjectVertices(mesh);
    }
    std::string& information = CurrentEditor(program).infoStatusText;
    information.clear();
    const Projector project(program.device);
    const float scale = program.layout.pixelsPerPoint;
    for (int i = 0; i < VertexCount(mesh); i++) {
        const ScreenPoint point = project(mesh.vertices[i].calcPosition);
        const float distance = std::hypot(point.x - static_cast<float>(program.input.mouseX),
                                          point.y - static_cast<float>(program.input.mouseY));
        if (point.distance > 0 && distance < pickRadiusPoints * scale) {
            DrawViewIcon(
                program.device, point,
                {.texture = discTexture, .side = markerPoints * scale, .isAlwaysSeen = true});
            ResetViewStates(program.device);
            information = DescribeVertex(mesh.vertices[i], i, skeleton != nullptr);
            return;
        }
    }
}
