#include "editor/tools/object_lasso.h"

#include <algorithm>

#include "editor/tools/selection_regions.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_visibility.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

// The program's share.
struct ObjectLasso {
    bool lassoActive = false;
    std::vector<Vec2> lassoPoints;
};

template <typename IsInside>
bool HasPointInside(const Object3D& mesh, bool withFaces, IsInside isInside) {
    const auto isVertexInside = [&](const ObjectVertex& vertex) {
        return isInside(Position(vertex));
    };
    const auto isFaceInside = [&](const ObjectFace& face) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const Vec3 sum = a + b + c;
        return isInside(sum * (1.0f / 3)) || isInside((sum + a) * 0.25f) ||
               isInside((sum + b) * 0.25f) || isInside((sum + c) * 0.25f);
    };
    return std::ranges::any_of(mesh.vertices, isVertexInside) ||
           (withFaces && std::ranges::any_of(mesh.faces, isFaceInside));
}

bool SelectObjects(EditorProgram& program, const SelectionRegion& region, bool toggles) {
    const RegionTest isInRegion(region, program.layout.viewportHeight);
    const bool withFaces = region.shape != RegionShape::Lasso;
    SceneRecord& scene = CurrentScene(program);
    bool isAny = false;
    for (ObjectRef object = {scene.editTargetAdded, 0}; ObjectExists(scene, object);
         object.index++) {
        const Projector project(program.device, StandingPlacement(ObjectOf(scene, object)));
        const auto isInside = [&](const Vec3& point) {
            const ScreenPoint seen = project(point);
            return seen.distance > 0 && isInRegion(seen.x, seen.y);
        };
        if (IsShownInView(program, object) &&
            HasPointInside(MeshOf(scene, object), withFaces, isInside)) {
            StateOf(scene, object).selected = !toggles || !StateOf(scene, object).selected;
            isAny = true;
        }
    }
    return isAny;
}

bool MayStart(const MousePass& pass) {
    const EditorModes& modes = pass.modes;
    const SceneRecord& scene = pass.scene;
    const bool isOtherMode = modes.mapperEditMode || modes.sprayMode || scene.vertexSelectMode ||
                             scene.faceSelectMode || modes.faceCreationMode ||
                             modes.shapeSelectMode || modes.pathSelectMode ||
                             modes.tagMappingMode || modes.codeEditorOpen || scene.vegetalEditMode;
    return !isOtherMode && pass.mouse.buttonHeld && IsKeyDown(pass, Key::Space) &&
           !IsKeyDown(pass, 'S') && !IsKeyDown(pass, Key::F1 + 3);
}

} // namespace

bool IsObjectLassoOn(const MousePass& pass) {
    return pass.program.shares.Get<ObjectLasso>().lassoActive || MayStart(pass);
}

PassGoes ApplyObjectLasso(MousePass& pass) {
    EditorProgram& program = pass.program;
    ObjectLasso& lasso = program.shares.Get<ObjectLasso>();
    const Vec2 start = {static_cast<float>(pass.mouse.pressX),
                        static_cast<float>(pass.mouse.pressY)};
    const Vec2 cursor = {static_cast<float>(program.input.mouseX),
                         static_cast<float>(program.input.mouseY)};
    const bool isFree = IsKeyDown(pass, Key::Shift);
    if (!lasso.lassoActive) {
        OpenToolStep(pass, CommandId::PanelStep);
    }
    ExtendLasso(lasso.lassoPoints, cursor);
    lasso.lassoActive = pass.mouse.selectionDragActive = pass.mouse.buttonHeld;
    if (lasso.lassoActive) {
        isFree ? DrawLassoPolygon(program, lasso.lassoPoints)
               : DrawLassoRectangle(program, start, cursor);
        pass.mouse.clickCountdown = 0;
        return PassGoes::NoFurther;
    }
    // Something may have covered the view since the drag began.
    if (!pass.mouse.leftReleaseEdge) {
        lasso = {};
        return PassGoes::On;
    }
    bool& isMultiple = pass.scene.multiSelectMode;
    if (isFree) {
        isMultiple |= SelectObjectsInLasso(program, lasso.lassoPoints);
    } else if (isMultiple) {
        ToggleObjectsInBox(program, start, cursor);
    } else {
        isMultiple = SelectObjectsInBox(program, start, cursor);
    }
    lasso = {};
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

bool SelectObjectsInBox(EditorProgram& program, Vec2 corner, Vec2 otherCorner) {
    return SelectObjects(program, {RegionShape::Rectangle, corner, otherCorner}, false);
}

void ToggleObjectsInBox(EditorProgram& program, Vec2 corner, Vec2 otherCorner) {
    SelectObjects(program, {RegionShape::Rectangle, corner, otherCorner}, true);
}

bool SelectObjectsInLasso(EditorProgram& program, const std::vector<Vec2>& polygon) {
    return SelectObjects(program, {RegionShape::Lasso, {}, {}, polygon}, false);
}
