#include "editor/tools/mapping_marks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "editor/state/requests.h"
#include "editor/tools/selection_regions.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/targets.h"
#include "engine/render/batch_2d.h"
#include "engine/render/quad_states.h"
#include "engine/scene/scene_record.h"

namespace {

// A tab's share.
struct MappingMarks {
    bool isDragged = false;
    bool hasMarked = false; // in this drag
    SelectionRegion region;
};

struct MapSquare {
    Vec2 corner; // upper left, in pixels
    float side = 0;

    Vec2 Place(Vec2 map) const { return corner + map * side; }
    // A little around it, too.
    bool Reaches(Vec2 place) const {
        constexpr float reach = 0.7f;
        const Vec2 way = place - Place({0.5f, 0.5f});
        return std::max(std::abs(way.x), std::abs(way.y)) < reach * side;
    }
};

MapSquare SquareInView(const EditorProgram& program) {
    const auto width = static_cast<float>(program.layout.viewportWidth);
    const auto height = static_cast<float>(program.layout.viewportHeight);
    const float side = width / 2;
    return {{(width - side) / 2, (height - side) / 2}, side};
}

Vec2 MapOf(const ObjectVertex& vertex) {
    return {vertex.u, vertex.v};
}

void DrawSquare(EditorProgram& program, const MapSquare& square, int texture, const Vec3& colour,
                float alpha) {
    const QuadStatesScope scope(program.device, {.blend = true});
    SetCurrentTexture(program.device, texture);
    DrawQuad2DAlpha(program.device, square.corner.x, square.corner.y, square.side, square.side, 0,
                    0, 1, 1, colour.x, colour.y, colour.z, alpha);
}

Lines FrameAround(const MapSquare& square) {
    const Vec2 least = square.corner - Vec2{1, 1};
    const Vec2 most = square.corner + Vec2{square.side + 1, square.side + 1};
    const std::array<Vec2, 4> corners = {{least, {most.x, least.y}, most, {least.x, most.y}}};
    Lines lines;
    for (size_t i = 0; i < corners.size(); i++) {
        const Vec2 from = corners[i], to = corners[(i + 1) % corners.size()];
        lines.push_back({{from.x, from.y, 0}, {to.x, to.y, 0}, {.colour = {0, 0, 0}}});
    }
    return lines;
}

void DrawMap(EditorProgram& program, const MapSquare& square, const Object3D& mesh) {
    constexpr Vec3 magenta = {1, 0, 1}, darkMagenta = {0.5f, 0, 0.5f};
    DrawSquare(program, square, whiteTexture, {}, 0.7f);
    DrawSquare(program, square, mesh.faces.front().nt, {1, 1, 1}, 0.5f);
    Lines lines = FrameAround(square), selected; // those over the others
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const Vec2 from = square.Place(MapOf(mesh.vertices[Corner(face, corner)]));
            const Vec2 to = square.Place(MapOf(mesh.vertices[Corner(face, (corner + 1) % 3)]));
            const bool isSelected = face.mark != 0;
            (isSelected ? selected : lines)
                .push_back({{from.x, from.y, 0},
                            {to.x, to.y, 0},
                            {.colour = isSelected ? darkMagenta : magenta}});
        }
    }
    lines.insert(lines.end(), selected.begin(), selected.end());
    DrawScreenLines(program, lines);
    ResetViewStates(program.device);
}

void SelectFaces(EditorProgram& program, const MapSquare& square, const SelectionRegion& region,
                 Object3D& mesh) {
    const RegionTest isInside(region, program.layout.viewportHeight);
    for (ObjectFace& face : mesh.faces) {
        const Vec2 middle = (MapOf(mesh.vertices[face.n0]) + MapOf(mesh.vertices[face.n1]) +
                             MapOf(mesh.vertices[face.n2])) *
                            (1.0f / 3);
        const Vec2 place = square.Place(middle);
        face.mark = isInside(place.x, place.y) ? 1 : 0;
    }
}

void ExtendRegion(MousePass& pass, const MapSquare& square, const Vec2& pointer, Object3D& mesh) {
    MappingMarks& marks = CurrentEditor(pass.program).shares.Get<MappingMarks>();
    SelectionRegion& region = marks.region;
    if (!std::exchange(marks.isDragged, true)) {
        region = {.start = pointer};
    }
    const bool isLasso = IsKeyDown(pass, Key::Shift);
    if (!isLasso && !IsKeyDown(pass, Key::Space)) {
        return;
    }
    if (!std::exchange(marks.hasMarked, true)) {
        OpenToolStep(pass, CommandId::PanelStep);
    }
    region.shape = isLasso ? RegionShape::Lasso : RegionShape::Rectangle;
    region.end = pointer;
    ExtendLasso(region.lassoPoints, region.end);
    SelectFaces(pass.program, square, region, mesh);
    DrawSelectionRegion(pass.program, region);
}

void DragRegion(MousePass& pass, const MapSquare& square, Object3D& mesh) {
    MappingMarks& marks = CurrentEditor(pass.program).shares.Get<MappingMarks>();
    const Vec2 pointer = {static_cast<float>(pass.program.input.mouseX),
                          static_cast<float>(pass.program.input.mouseY)};
    const bool isInSquare = square.Reaches(pointer);
    const bool isLastWay = marks.isDragged && pass.mouse.leftReleaseEdge;
    if (isInSquare && (pass.mouse.buttonHeld || isLastWay)) {
        ExtendRegion(pass, square, pointer, mesh);
    }
    if (!isInSquare || !pass.mouse.buttonHeld) {
        marks.isDragged = false;
        if (std::exchange(marks.hasMarked, false)) {
            mesh.changed = true;
        }
    }
}

void LeaveMappingMarks(SceneRecord& scene, EditorModes& modes) {
    modes.tagMappingMode = false;
    scene.faceSelectMode = true;
    scene.vertexSelectMode = false;
}

} // namespace

void ToggleMappingMarks(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    EditorModes& modes = CurrentEditor(program).modes;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty() || ObjectOf(scene, target.front()).faces.empty()) {
        ShowMessageText(program, nothingToDoMessage);
        return;
    }
    const std::vector<ObjectFace>& faces = ObjectOf(scene, target.front()).faces;
    if (std::ranges::any_of(faces,
                            [&](const ObjectFace& face) { return face.nt != faces.front().nt; })) {
        ShowMessageText(program, "Multi-textured object can not be edited like this.");
    } else if (modes.tagMappingMode) {
        LeaveMappingMarks(scene, modes);
    } else {
        modes.tagMappingMode = true;
    }
    RequestFrame(program);
}

bool IsMarkingByMapping(const MousePass& pass) {
    return pass.modes.tagMappingMode;
}

PassGoes ApplyMappingMarks(MousePass& pass) {
    const std::vector<ObjectRef> target = SingleTarget(pass.scene);
    if (target.empty() || ObjectOf(pass.scene, target.front()).faces.empty()) {
        pass.modes.tagMappingMode = false;
        return PassGoes::On;
    }
    if (IsKeyDown(pass, Key::Escape)) {
        LeaveMappingMarks(pass.scene, pass.modes);
        return PassGoes::NoFurther;
    }
    Object3D& mesh = ObjectOf(pass.scene, target.front());
    const MapSquare square = SquareInView(pass.program);
    DrawMap(pass.program, square, mesh);
    DragRegion(pass, square, mesh);
    return PassGoes::NoFurther;
}
