#include "editor/viewport/view_handles.h"

#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/bone_pose.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float radiusOfDistance = 0.1875f;
constexpr int strokeCount = 31;

void AddArrowhead(Lines& lines, const Vec3& base, const Vec3& tip, const LineStyle& style) {
    const Vec3 way = tip - base, across = {way.y, -way.x, 0};
    lines.push_back({tip, base + across, style});
    lines.push_back({tip, base - across, style});
    // Bars fill it: how far up each one lies, and how wide it is.
    for (const Vec2 bar : {Vec2{0, 1}, Vec2{0.25f, 0.6f}, Vec2{0.5f, 0.36f}, Vec2{0.75f, 0.18f}}) {
        const Vec3 middle = base + way * bar.x;
        lines.push_back({middle + across * bar.y, middle - across * bar.y, style});
    }
}

Vec3 CentreOfRings(EditorProgram& program, ObjectRef object) {
    SceneRecord& scene = CurrentScene(program);
    Skeleton* skeleton = object.added ? nullptr : scene.worldSkeletons[object.index].get();
    const int id = ViewOf(program).selectedBoneId;
    Vec3 centre;
    if (const Bone* bone = skeleton != nullptr ? FindBoneById(*skeleton, id) : nullptr) {
        ComputeRestPose(*skeleton);
        centre = Transformed(bone->pivot, skeleton->boneMatrices[id]);
    }
    return Transformed(centre, StandingPlacement(ObjectOf(scene, object)));
}

} // namespace

HandlePoints RotationHandlePoints(const Vec3& axis, float orbitDistance) {
    constexpr float firstDegrees = -60, stepDegrees = 5.625f;
    Vec3 u, v;
    Vec3PerpendicularBasis(u, axis, 0);
    Vec3PerpendicularBasis(v, axis, 1);
    HandlePoints points;
    for (size_t i = 0; i < points.size(); i++) {
        const float angle = (firstDegrees + stepDegrees * static_cast<float>(i)) * degreesToRadians;
        points[i] = (u * std::cos(angle) + v * std::sin(angle)) * radiusOfDistance * orbitDistance;
    }
    return points;
}

HandlePoints MoveHandlePoints(const Vec3& axis, float orbitDistance) {
    HandlePoints points;
    for (size_t i = 0; i < points.size(); i++) {
        points[i] = axis * (static_cast<float>(i) / 16 - 1) * radiusOfDistance * orbitDistance;
    }
    return points;
}

void DrawHandle(EditorProgram& program, const Vec3& centre, const HandlePoints& points,
                const HandleLook& look) {
    constexpr float widest = 8, lightestWithHead = 0.9f;
    constexpr float overlap = 0.08f; // of a stroke, so that no gap opens where it bends
    Mat4 world;
    Mat4TranslateVec(world, centre);
    const Projector project(program.device, world);
    HandlePoints pixels;
    for (size_t i = 0; i < points.size(); i++) {
        const ScreenPoint point = project(points[i]);
        if (!(point.distance > 0)) {
            return;
        }
        pixels[i] = {point.x, point.y, 0};
    }
    const Vec3 colour = look.colour * (1 / look.dimming);
    Lines lines;
    for (int i = 1; i < strokeCount; i++) {
        const auto step = static_cast<float>(i);
        lines.push_back(
            {pixels[i] - (pixels[i + 1] - pixels[i]) * overlap,
             pixels[i + 1],
             {colour * (0.5f + step / 64), widest * look.weight * (step - 0.5f) / strokeCount}});
    }
    if (look.weight > lightestWithHead) {
        AddArrowhead(lines, pixels[strokeCount], pixels.back(), {colour, widest / 2 * look.weight});
    }
    DrawScreenLines(program, lines);
}

void DrawSelectionRotationRings(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object) {
        return;
    }
    Mat4 turn;
    Mat4RotationPart(StandingPlacement(ObjectOf(scene, *object)), turn);
    const Vec3 centre = CentreOfRings(program, *object);
    for (const Vec3& axis : {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}}) {
        DrawHandle(program, centre,
                   RotationHandlePoints(Transformed(-axis, turn), scene.orbitAngles.distance),
                   {.colour = axis});
    }
}
