#include "editor/viewport/bone_overlay.h"

#include <algorithm>
#include <cmath>

#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/bone_pose.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float jointOfRadius = 0.01875f; // of the object's
constexpr float smallestJointPoints = 4;
constexpr Vec3 red = {1, 0, 0}, yellow = {1, 1, 0}, hoveredBlue = {0, 0.4f, 1};

// What is drawn of one set of bones.
class BoneDrawing {
public:
    BoneDrawing(EditorProgram& program, const Object3D& mesh)
        : program(program),
          placement(StandingPlacement(mesh)),
          jointSize(std::max(ObjectRadius(mesh), 0.01f) * jointOfRadius) {}

    ScreenPoint Find(const Vec3& point) const {
        return FindScreenPoint(program.device, point, placement);
    }
    // Pixels.
    float SizeOf(const ScreenPoint& joint) const {
        return std::max(joint.unitSize * jointSize,
                        smallestJointPoints * program.layout.pixelsPerPoint);
    }

    void AddJoint(const ScreenPoint& joint, const Vec3& colour, float size = 1) {
        if (joint.distance > 0) {
            const float radius = SizeOf(joint) * size;
            const int pieces = 16 + std::min(static_cast<int>(radius / 8), 32);
            AddCircle(joints, {joint.x, joint.y, 0}, radius, pieces, {colour, 1.5f});
        }
    }
    void AddLink(const ScreenPoint& from, const ScreenPoint& to, const Vec3& rim) {
        if (from.distance > 0 && to.distance > 0) {
            const Vec3 a = {from.x, from.y, 0}, b = {to.x, to.y, 0};
            links.push_back({a, b, {{0, 0, 1}, 5}});
            links.push_back({a, b, {rim, 3}});
            links.push_back({a, b, {{1, 1, 1}, 1}});
        }
    }
    void AddPlainLink(const ScreenPoint& from, const ScreenPoint& to) {
        if (from.distance > 0 && to.distance > 0) {
            links.push_back({{from.x, from.y, 0}, {to.x, to.y, 0}, {{0.75f, 0.75f, 0.75f}}});
        }
    }
    void AddCross(const Vec3& place) {
        for (const Vec3& way : {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}}) {
            const ScreenPoint from = Find(place - way * (2 * jointSize));
            const ScreenPoint to = Find(place + way * (2 * jointSize));
            if (from.distance > 0 && to.distance > 0) {
                joints.push_back({{from.x, from.y, 0}, {to.x, to.y, 0}, {red}});
            }
        }
    }

    void Draw() {
        DrawScreenLines(program, links);
        DrawScreenLines(program, Outlined(joints));
        ResetViewStates(program.device);
    }

private:
    EditorProgram& program;
    Mat4 placement;
    float jointSize;
    Lines links, joints;
};

constexpr Vec3 linkRim = {0, 1, 1}, selectedLinkRim = {1, 0, 1};

void DrawNames(EditorProgram& program, const Skeleton& skeleton,
               const std::vector<ScreenPoint>& places, const std::vector<int>& bones) {
    constexpr float points = 10, beside = 8;
    for (const int bone : bones) {
        if (places[bone].distance > 0) {
            DrawViewLabel(program,
                          {places[bone].x + beside * program.layout.pixelsPerPoint, places[bone].y},
                          skeleton.bones[bone].name, points, false);
        }
    }
}

} // namespace

void DrawBonesOverlay(EditorProgram& program, int worldObject, BoneDisplay display) {
    const SceneRecord& scene = CurrentScene(program);
    const Skeleton* skeleton = scene.worldSkeletons[worldObject].get();
    if (skeleton == nullptr || !CurrentEditor(program).shares.Get<BoneTools>().drawBonesAndJoints) {
        return;
    }
    const ViewportState& view = ViewOf(program);
    const bool isFull = display == BoneDisplay::Full;
    BoneDrawing drawing(program, *scene.worldObjects[worldObject]);

    Skeleton posed;
    static_cast<KeptSkeleton&>(posed) = *skeleton;
    posed.boneMatrices.resize(posed.bones.size());
    ComputeRestPose(posed);
    const std::vector<int> bones = CollectSkeletonBones(posed, posed.root);
    std::vector<ScreenPoint> places(posed.bones.size());
    for (const int bone : bones) {
        places[bone] = drawing.Find(Transformed(posed.bones[bone].pivot, posed.boneMatrices[bone]));
    }
    for (const int bone : bones) {
        const bool isSelected = bone == view.selectedBoneId;
        for (const int child : posed.bones[bone].children) {
            if (isFull) {
                drawing.AddLink(places[bone], places[child],
                                isSelected ? selectedLinkRim : linkRim);
            } else {
                drawing.AddPlainLink(places[bone], places[child]);
            }
        }
        if (isSelected) {
            for (const float size : {1.0f, 2.0f, 6.0f}) {
                drawing.AddJoint(places[bone], red, size);
            }
        } else if (bone == view.previousBoneId) { // which Shift poses, too
            drawing.AddJoint(places[bone], red, 2);
        } else {
            drawing.AddJoint(places[bone], yellow);
        }
        if (isSelected && isFull) {
            drawing.AddCross(Transformed(posed.bones[bone].pivot, posed.boneMatrices[bone]));
        }
    }
    drawing.Draw();
    if (isFull && Keys(program).keyStates[Key::RightAlt] != 0) {
        DrawNames(program, posed, places, bones);
    }
}

void DrawTemporaryNodes(EditorProgram& program, int worldObject) {
    const SceneRecord& scene = CurrentScene(program);
    const Skeleton* nodes = scene.worldStates[worldObject].boneList.get();
    if (nodes == nullptr || !CurrentEditor(program).shares.Get<BoneTools>().drawBonesAndJoints) {
        return;
    }
    const int selected = ViewOf(program).currentBoneId, hovered = NodeUnderPointer(program);
    BoneDrawing drawing(program, *scene.worldObjects[worldObject]);
    std::vector<ScreenPoint> places;
    std::vector<int> numbers;
    for (const Bone& node : nodes->bones) {
        numbers.push_back(static_cast<int>(places.size()));
        places.push_back(drawing.Find(node.pivot));
    }
    for (const int node : numbers) {
        for (const int child : nodes->bones[node].children) {
            drawing.AddLink(places[node], places[child], linkRim);
        }
        drawing.AddJoint(places[node], node == selected  ? red
                                       : node == hovered ? hoveredBlue
                                                         : yellow);
        if (node == selected) {
            drawing.AddCross(nodes->bones[node].pivot);
        }
    }
    drawing.Draw();
    if (Keys(program).keyStates[Key::RightAlt] != 0) {
        DrawNames(program, *nodes, places, numbers);
    }
}

int NodeUnderPointer(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    const Skeleton* nodes =
        object && !object->added ? scene.worldStates[object->index].boneList.get() : nullptr;
    if (nodes == nullptr || !CurrentEditor(program).shares.Get<BoneTools>().drawBonesAndJoints) {
        return -1;
    }
    const BoneDrawing drawing(program, *scene.worldObjects[object->index]);
    int nearest = -1;
    float best = 0;
    for (int node = 0; node < CountBones(*nodes); node++) {
        const ScreenPoint place = drawing.Find(nodes->bones[node].pivot);
        const float away = std::hypot(place.x - static_cast<float>(program.input.mouseX),
                                      place.y - static_cast<float>(program.input.mouseY));
        if (place.distance > 0 && away < drawing.SizeOf(place) &&
            (nearest < 0 || place.distance < best)) {
            nearest = node;
            best = place.distance;
        }
    }
    return nearest;
}
