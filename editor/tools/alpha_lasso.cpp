#include "editor/tools/alpha_lasso.h"

#include <map>
#include <utility>

#include "editor/state/command_ids.h"
#include "editor/tools/selection_regions.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_record.h"

namespace {

// The program's share.
struct AlphaLasso {
    std::vector<Vec2> points;
};

// The texels of these faces that are seen in the lasso become transparent.
void EraseFaces(const Object3D& seen, const std::vector<int>& faces, const RegionTest& isInLasso,
                const Projector& project, ImageBuffer& picture) {
    for (const int number : faces) {
        const ObjectFace& face = seen.faces[number];
        const std::array<Vec3, 3> corners = FaceCalcCorners(seen, face);
        ForEachTexel(VertexMaps(seen, face), picture.width, picture.height,
                     [&](int x, int y, const std::array<float, 3>& weights) {
                         const ScreenPoint point =
                             project(corners[0] * weights[0] + corners[1] * weights[1] +
                                     corners[2] * weights[2]);
                         if (point.distance > 0 && isInLasso(point.x, point.y)) {
                             picture.pixels[4 * (size_t{1} * y * picture.width + x) + 3] = 0;
                         }
                     });
    }
    picture.hasAlpha = true;
}

// A face may be hit although no corner of it is.
bool MayBeSeenIn(const std::array<ScreenPoint, 3>& corners, const Vec2& least, const Vec2& most) {
    const auto beyond = [&](auto isBeyond) { return std::ranges::all_of(corners, isBeyond); };
    return !beyond([&](const ScreenPoint& p) { return p.distance <= 0; }) &&
           !beyond([&](const ScreenPoint& p) { return p.distance > 0 && p.x < least.x; }) &&
           !beyond([&](const ScreenPoint& p) { return p.distance > 0 && p.x > most.x; }) &&
           !beyond([&](const ScreenPoint& p) { return p.distance > 0 && p.y < least.y; }) &&
           !beyond([&](const ScreenPoint& p) { return p.distance > 0 && p.y > most.y; });
}

void EraseInLasso(MousePass& pass, ObjectRef object, const std::vector<Vec2>& lasso) {
    SceneRecord& scene = pass.scene;
    const DrawnCopy drawn = CopyAsDrawn(scene, object);
    const Object3D& seen = *drawn.mesh;
    const Projector project(pass.program.device);
    const RegionTest isInLasso({.shape = RegionShape::Lasso, .lassoPoints = lasso},
                               pass.program.layout.viewportHeight);
    Vec2 least = lasso.front(), most = least;
    for (const Vec2& point : lasso) {
        least = {std::min(least.x, point.x), std::min(least.y, point.y)};
        most = {std::max(most.x, point.x), std::max(most.y, point.y)};
    }
    const Vec3 eye = CurrentEditor(pass.program).camera.cameraEye;
    const bool spareBackFaces = CurrentEditor(pass.program).viewOptions.drawCullFaces;
    std::map<int, std::vector<int>> facesOfSlots;
    for (int i = 0; i < FaceCount(seen); i++) {
        const ObjectFace& face = seen.faces[i];
        const std::array<Vec3, 3> corners = FaceCalcCorners(seen, face);
        const bool isTurnedAway = Vec3Dot(face.calcNormal, corners[0] - eye) * drawn.side >= 0;
        if (IsSlotUsed(scene, {face.nt}) && !(spareBackFaces && isTurnedAway) &&
            MayBeSeenIn({project(corners[0]), project(corners[1]), project(corners[2])}, least,
                        most)) {
            facesOfSlots[face.nt].push_back(i);
        }
    }
    if (facesOfSlots.empty()) {
        return;
    }
    for (const auto& [slot, faces] : facesOfSlots) {
        (void)ChangePicture(scene, {slot}, [&](ImageBuffer& picture) {
            EraseFaces(seen, faces, isInLasso, project, picture);
            FillGapsAroundFaces(picture, scene, seen, slot, GapChannels::Alpha);
        });
    }
}

} // namespace

void ToggleAlphaLasso(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    EditorModes& modes = CurrentEditor(program).modes;
    modes.faceCreationMode = scene.faceSelectMode = scene.vertexSelectMode = false;
    modes.alphaPaintSelectState = modes.alphaPaintSelectState >= 0 ? -1 : 0;
    RequestFrame(program);
}

bool IsAlphaLassoOn(const MousePass& pass) {
    return pass.modes.alphaPaintSelectState >= 0;
}

PassGoes ApplyAlphaPaintLasso(MousePass& pass) {
    EditorProgram& program = pass.program;
    std::vector<Vec2>& points = program.shares.Get<AlphaLasso>().points;
    const float scale = program.layout.pixelsPerPoint;
    DrawViewLabel(program, {10 * scale, static_cast<float>(program.layout.viewTop) + 30 * scale},
                  "ALPHA PAINT SELECT", 13);
    if (!IsKeyDown(pass, Key::Shift)) { // also gives up a lasso
        points.clear();
        return ApplyLeftDragOrbit(pass), PassGoes::NoFurther;
    }
    if (pass.mouse.buttonHeld || pass.mouse.leftReleaseEdge) {
        OpenToolStep(pass, CommandId::PanelStep);
        ExtendLasso(points, {static_cast<float>(program.input.mouseX),
                             static_cast<float>(program.input.mouseY)});
    }
    if (pass.mouse.buttonHeld) {
        DrawLassoPolygon(program, points, {0.5f, 0.2f, 0.2f});
        pass.mouse.toolConsumed = pass.mouse.selectionDragActive = true;
        RequestFrame(program);
        return PassGoes::NoFurther;
    }
    const std::vector<Vec2> lasso = std::exchange(points, {});
    const std::optional<ObjectRef> object = CurrentObject(pass.scene);
    if (pass.mouse.leftReleaseEdge && lasso.size() > 2 && object) {
        EraseInLasso(pass, *object, lasso);
        RequestFrame(program);
    }
    return PassGoes::NoFurther;
}
