#include "editor/tools/click_pickers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "editor/history/run_edit.h"
#include "editor/state/active_modes.h"
#include "editor/state/command_ids.h"
#include "editor/tools/object_clicks.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/selection_regions.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/rigging/bone_trees.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

// The scene's own picks count pixels from the top of the view, which lies below the tabs.
template <typename Pick>
int PickInView(MousePass& pass, Pick pick) {
    const EditorLayout& layout = pass.program.layout;
    const EditorInput& input = pass.program.input;
    const ScopedValue width(pass.scene.viewportWidth, layout.viewportWidth);
    const ScopedValue height(pass.scene.viewportHeight, layout.viewportHeight - layout.viewTop);
    return pick(static_cast<float>(input.mouseX), static_cast<float>(input.mouseY - layout.viewTop),
                CurrentEditor(pass.program).camera.cameraEye);
}

float ScreenDistance(const ScreenPoint& point, Vec2 place) {
    return Vec2Length(Vec2{point.x, point.y} - place);
}

// How far the surface under the cursor is from the eye.
float DistanceOfSurface(MousePass& pass) {
    const std::optional<Vec3> surface =
        PickObjectForPlacing(pass.scene, CursorRay(pass.program), PlacingFilter(pass.program))
            .pickedPoint;
    return surface ? FindScreenPoint(pass.program.device, *surface, {}).distance
                   : std::numeric_limits<float>::max();
}

// From afar a lamp's body is a few pixels, and its icon all that can be hit. -1: none.
int LampIconUnderCursor(MousePass& pass) {
    constexpr Vec2 halfBulb = {26, 40}; // points
    if (!CurrentEditor(pass.program).viewOptions.informationsOn) {
        return -1; // no icons are shown
    }
    const EditorInput& input = pass.program.input;
    const Vec2 cursor = {static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)};
    const float scale = pass.program.layout.pixelsPerPoint;
    float nearest = std::numeric_limits<float>::max();
    std::optional<float> surface; // looked for once, and only where a lamp is
    int lamp = -1;
    for (int i = 0; i < pass.scene.lightCount; i++) {
        const ScreenPoint point =
            FindScreenPoint(pass.program.device, pass.scene.lights[i].fixed.position, {});
        const bool isHit = std::abs(point.x - cursor.x) < halfBulb.x * scale &&
                           std::abs(point.y - cursor.y) < halfBulb.y * scale;
        if (!isHit || point.distance <= 0 || ScreenDistance(point, cursor) >= nearest) {
            continue;
        }
        surface = surface ? surface : DistanceOfSurface(pass);
        if (point.distance < *surface) {
            nearest = ScreenDistance(point, cursor);
            lamp = i;
        }
    }
    return lamp;
}

} // namespace

bool SelectLightUnderCursor(MousePass& pass) {
    SceneRecord& scene = pass.scene;
    int light = PickInView(pass, [&scene](float x, float y, const Vec3& eye) {
        for (int i = 0; i < scene.lightCount; i++) {
            if (IsBoxUnderCursor(scene, scene.lights[i].fixed.position, 1, 1, 1, x, y, eye)) {
                return i;
            }
        }
        return -1;
    });
    light = light < 0 ? LampIconUnderCursor(pass) : light;
    const int previous = std::exchange(scene.selectedLightIndex, light);
    if (light < 0) {
        return false;
    }
    if (light != previous) {
        Edit edit = CurrentEdit(pass.program);
        JournalCommandInt(edit, "SELECTLIGHT", light);
    }
    if (std::exchange(pass.mouse.doubleClickTimer, 0.0f) > 0) {
        PostCommand(pass.program, CommandId::LightParameters);
    }
    return true;
}

bool IsBoneClick(const MousePass& pass) {
    const std::optional<ObjectRef> object = CurrentObject(pass.scene);
    return IsClick(pass) && pass.mouse.pickSuppressFrames >= 0 && object && !object->added &&
           pass.scene.worldSkeletons[object->index] != nullptr &&
           !InAnyMode(pass.program, Mode::MeshParts | Mode::Vegetals | Mode::Pasting);
}

PassGoes ApplyBonesEditTool(MousePass& pass) {
    constexpr float jointOfRadius = 0.1f;
    const ObjectRef object = *CurrentObject(pass.scene);
    const Object3D& mesh = ObjectOf(pass.scene, object);
    const Skeleton& skeleton = *pass.scene.worldSkeletons[object.index];
    const auto pick = [&](float x, float y, const Vec3& eye) {
        return PickBoneMarker(pass.scene, skeleton, StandingPlacement(mesh), x, y, eye,
                              jointOfRadius * ObjectRadius(mesh));
    };
    const int bone = pass.scene.multiSelectMode ? -1 : PickInView(pass, pick);
    const int previous = std::exchange(ViewOf(pass.program).selectedBoneId, bone);
    if (bone < 0) {
        return PassGoes::On;
    }
    if (bone != previous) {
        ViewOf(pass.program).previousBoneId = previous;
        HideStatusTip(pass.program);
        ShowStatusText(pass.program, skeleton.bones[bone].name);
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

bool IsNodeClick(const MousePass& pass) {
    return IsClick(pass) && !pass.scene.multiSelectMode &&
           !CurrentEditor(pass.program).shares.Get<BoneTools>().paintWeightsMode &&
           NodeUnderPointer(pass.program) >= 0;
}

PassGoes EditNodeLinks(MousePass& pass) {
    BoneTools& tools = CurrentEditor(pass.program).shares.Get<BoneTools>();
    constexpr Outcome (*linkEdits[])(Edit&, int, int) = {DeleteNodeLink, ReduceNodeLink, MergeSon};
    int& selected = ViewOf(pass.program).currentBoneId;
    const int clicked = NodeUnderPointer(pass.program);
    const auto change = [&](Outcome (*operation)(Edit&, int, int)) {
        if (clicked != selected) {
            RunEdit(pass.program, CommandId::PanelStep,
                    [operation, parent = selected, child = clicked](Edit& edit) {
                        return operation(edit, parent, child);
                    });
        }
    };
    const bool isLinking = std::exchange(tools.createLinkPending, false);
    const bool isUnlinking = std::exchange(tools.linkEditPending, false);
    if (isLinking) {
        change(LinkNodes);
    }
    if (isUnlinking) {
        change(linkEdits[tools.linkEditMode]);
    }
    // The nodes that are left may have other numbers.
    if (!isUnlinking || tools.linkEditMode == BoneTools::Delete) {
        selected = clicked;
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void SelectObjectByTexture(EditorProgram& program, int texture) {
    const SceneRecord& scene = CurrentScene(program);
    const Vec3 target = CurrentEditor(program).camera.cameraTarget;
    std::optional<ObjectRef> nearest;
    float best = std::numeric_limits<float>::infinity();
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const float distance = Vec3Length(StandingPosition(ObjectOf(scene, object)) - target);
            const std::vector<ObjectFace>& faces = MeshOf(scene, object).faces;
            if (distance < best && std::ranges::count(faces, texture, &ObjectFace::nt) > 0) {
                best = distance;
                nearest = object;
            }
        }
    }
    if (nearest) {
        ChooseObject(program, *nearest);
    }
    ShowStatusText(program, "SELECT FROM TEXTURE");
}

int FindGuideVertexNearPoint(EditorProgram& program, const Object3D& guide, const Vec3& point,
                             float pickRadius) {
    const Projector project(program.device);
    const ScreenPoint place = project(point);
    for (int i = 0; i < VertexCount(guide); i++) {
        const ScreenPoint seen = project(Position(guide.vertices[i]));
        if (seen.distance > 0 && ScreenDistance(seen, {place.x, place.y}) < pickRadius) {
            return i;
        }
    }
    return -1;
}

std::optional<int> PickVertexNearBoxCentre(EditorProgram& program, Vec2 corner, Vec2 otherCorner) {
    const SceneRecord& scene = CurrentScene(program);
    const RegionTest isInside({RegionShape::Rectangle, corner, otherCorner}, 0);
    std::optional<int> nearest;
    float best = std::numeric_limits<float>::infinity();
    for (const bool isSecond : {false, true}) {
        const std::optional<ObjectRef> object = (isSecond ? SecondObject : CurrentObject)(scene);
        if (!object) {
            continue;
        }
        const Object3D& shape = ShownShape(program, ShownObject(scene, *object));
        const Projector project(program.device, StandingPlacement(ObjectOf(scene, *object)));
        for (int i = 0; i < VertexCount(shape); i++) {
            const ScreenPoint seen = project(Position(shape.vertices[i]));
            const float distance = ScreenDistance(seen, (corner + otherCorner) * 0.5f);
            if (seen.distance > 0 && isInside(seen.x, seen.y) && distance < best) {
                best = distance;
                nearest = isSecond ? ~i : i;
            }
        }
    }
    return nearest;
}
