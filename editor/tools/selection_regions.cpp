#include "editor/tools/selection_regions.h"

#include <algorithm>

#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/mesh_building.h"

namespace {

constexpr Vec3 regionFill = {0.5f, 0.5f, 0.5f};
constexpr Vec3 white = {1, 1, 1}, magenta = {1, 0, 1}, blue = {0, 0, 1};

std::vector<Vec2> OutlineOf(const SelectionRegion& region) {
    constexpr int circlePoints = 48;
    const Vec2 a = region.start, b = region.end;
    if (region.shape == RegionShape::Rectangle) {
        return {a, {b.x, a.y}, b, {a.x, b.y}};
    }
    if (region.shape == RegionShape::Lasso) {
        return region.lassoPoints;
    }
    std::vector<Vec2> points = MakeCircle(circlePoints);
    for (Vec2& point : points) {
        point = (a + b + Vec2{point.x * (b.x - a.x), point.y * (b.y - a.y)}) * 0.5f;
    }
    return points;
}

float MarkerSide(const EditorProgram& program) {
    constexpr float sidePoints = 5;
    return sidePoints * program.layout.pixelsPerPoint;
}

void DrawMarker(EditorProgram& program, const ScreenPoint& point, const Vec3& colour) {
    DrawViewIcon(program.device, point,
                 {.texture = whiteTexture,
                  .side = MarkerSide(program),
                  .colour = colour,
                  .isAlwaysSeen = true});
}

template <typename IsWanted>
std::vector<char> VerticesOfFaces(const Object3D& mesh, IsWanted isWanted) {
    std::vector<char> found(mesh.vertices.size());
    for (const ObjectFace& face : mesh.faces) {
        if (isWanted(face)) {
            found[face.n0] = found[face.n1] = found[face.n2] = true;
        }
    }
    return found;
}

// Tells of the object's faces whether a region can take them.
auto ReachOf(EditorProgram& program, ObjectRef object, bool onlyTurnedToEye) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorState& editor = CurrentEditor(program);
    Mat4 turn, back;
    Mat4RotationPart(StandingPlacement(ObjectOf(scene, object)), turn);
    Mat4Transpose(back, turn);
    const float side = CullingOf(scene, object) == cullBack ? 1 : -1;
    const Vec3 sight =
        Transformed(editor.camera.cameraTarget - editor.camera.cameraEye, back) * side;
    return [sight, reachesAll = !onlyTurnedToEye](const ObjectFace& face) {
        return reachesAll || Vec3Dot(sight, face.normal) < 0;
    };
}

std::vector<char> ReachableVertices(EditorProgram& program, ObjectRef object) {
    const Object3D& shape = ShownShape(program, object);
    return CurrentEditor(program).viewOptions.drawCullFaces
               ? VerticesOfFaces(shape, ReachOf(program, object, true))
               : std::vector<char>(shape.vertices.size(), 1);
}

struct VertexMark {
    bool isSelected = false, hasMarker = false;
    Vec3 colour = white;
};

VertexMark Combine(SelectionCombine combine, RegionShape shape, bool wasSelected, bool isTaken) {
    switch (combine) {
        case SelectionCombine::Intersect:
            return {wasSelected && isTaken, wasSelected, isTaken ? white : magenta};
        case SelectionCombine::Add:
            return {wasSelected || isTaken, wasSelected || isTaken, wasSelected ? blue : white};
        case SelectionCombine::Remove:
            // The lasso shows what goes, the others show what stays.
            return {wasSelected && !isTaken,
                    wasSelected && isTaken == (shape == RegionShape::Lasso)};
        default:
            return {isTaken, isTaken};
    }
}

} // namespace

RegionTest::RegionTest(const SelectionRegion& region, int viewHeight)
    : shape(region.shape),
      centre((region.start + region.end) * 0.5f),
      halfSize{std::abs(region.end.x - centre.x), std::abs(region.end.y - centre.y)} {
    for (int row = 0; row < viewHeight && shape == RegionShape::Lasso; row++) {
        lassoRows.push_back(
            FindLassoScanlineCrossings(region.lassoPoints, static_cast<float>(row)));
    }
}

bool RegionTest::operator()(float x, float y) const {
    if (shape == RegionShape::Lasso) {
        if (!(y >= 0 && y < static_cast<float>(lassoRows.size()))) {
            return false;
        }
        const std::vector<float>& crossings = lassoRows[static_cast<size_t>(y)];
        return (std::ranges::lower_bound(crossings, x) - crossings.begin()) % 2 == 1;
    }
    const Vec2 away = Vec2{x, y} - centre;
    return std::abs(away.x) < halfSize.x && std::abs(away.y) < halfSize.y &&
           (shape == RegionShape::Rectangle ||
            Vec2Length({away.x / halfSize.x, away.y / halfSize.y}) < 1);
}

std::optional<RegionShape> RegionShapeOfKeys(const KeyTable& keys) {
    const HeldKeys held = HeldKeysOf(keys);
    if (held.shift || held.ctrl) {
        return held.shift ? RegionShape::Lasso : RegionShape::Circle;
    }
    return held.space ? std::optional(RegionShape::Rectangle) : std::nullopt;
}

void DrawSelectionRegion(EditorProgram& program, const SelectionRegion& region) {
    DrawLassoPolygon(program, OutlineOf(region), regionFill);
}

void DrawRegionName(EditorProgram& program, RegionShape shape) {
    constexpr const char* names[] = {"Selection Quad", "Selection Circle", "Selection Lasso"};
    constexpr float leftPoints = 5, abovePoints = 56, textPoints = 13;
    const float scale = program.layout.pixelsPerPoint;
    const std::string prefix = Keys(program).keyStates['D'] != 0 ? "Add " : "";
    DrawViewLabel(program,
                  {leftPoints * scale,
                   static_cast<float>(program.layout.viewportHeight) - abovePoints * scale},
                  prefix + names[static_cast<int>(shape)], textPoints);
}

void MarkVerticesInRegion(EditorProgram& program, ObjectRef object, const SelectionRegion& region,
                          const VertexMarking& marking) {
    Object3D& mesh = ObjectOf(CurrentScene(program), object);
    const Object3D& shape = ShownShape(program, object);
    const std::vector<char> isReachable = ReachableVertices(program, object);
    const RegionTest isInside(region, program.layout.viewportHeight);
    const Projector project(program.device, StandingPlacement(mesh));
    PackedArray<ScreenPoint> places(mesh.vertices.size());
    PackedArray<VertexMark> marks(mesh.vertices.size());
    ParallelFor(VertexCount(mesh), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ScreenPoint& seen = places[i] = project(Position(shape.vertices[i]));
            const bool isTaken =
                isReachable[i] != 0 && seen.distance > 0 && isInside(seen.x, seen.y);
            const bool wasSelected =
                i < std::ssize(marking.savedMarks) && marking.savedMarks[i] != 0;
            marks[i] = Combine(marking.combine, region.shape, wasSelected, isTaken);
            mesh.vertices[i].keyFlag = marks[i].isSelected;
            seen.distance = marks[i].hasMarker ? seen.distance : 0;
        }
    });
    if (!marking.dualSelectionPass) {
        for (const int i : PointsToMark(places, MarkerSide(program))) {
            DrawMarker(program, places[i], marks[i].colour);
        }
        ResetViewStates(program.device);
    }
}

std::vector<char> FacesInRegion(EditorProgram& program, ObjectRef object,
                                const SelectionRegion& region, bool onlyTurnedToEye) {
    const Object3D& shape = ShownShape(program, object);
    const bool culls = CurrentEditor(program).viewOptions.drawCullFaces;
    const auto isReachable = ReachOf(program, object, culls || onlyTurnedToEye);
    const RegionTest isInRegion(region, program.layout.viewportHeight);
    const Projector project(program.device,
                            StandingPlacement(ObjectOf(CurrentScene(program), object)));
    PackedArray<Vec3> places(shape.vertices.size());
    ParallelFor(VertexCount(shape), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            places[i] = project.Unscaled(Position(shape.vertices[i]));
        }
    });
    const auto isInside = [&](const Vec3& place) {
        return place.z > 0 && isInRegion(place.x / place.z, place.y / place.z);
    };
    std::vector<char> found(shape.faces.size());
    ParallelFor(FaceCount(shape), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = shape.faces[i];
            const Vec3 &a = places[face.n0], &b = places[face.n1], &c = places[face.n2];
            const Vec3 middle = (a + b + c) * (1.0f / 3);
            found[i] = isReachable(face) &&
                       (isInside(middle) || isInside((middle + a) * 0.5f) ||
                        isInside((middle + b) * 0.5f) || isInside((middle + c) * 0.5f));
        }
    });
    return found;
}
