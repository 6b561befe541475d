#include "editor/viewport/hovering.h"

#include <algorithm>

#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr LineStyle outlineStyle = {.colour = {1, 0.5f, 0}, .width = 1.75f};

// The ends count their y in bands.
void ScanEdgeIntoRowSpans(Vec2 a, Vec2 b, std::vector<RowSpan>& spans) {
    if (a.y > b.y) {
        std::swap(a, b);
    }
    const float last = std::min(b.y, static_cast<float>(spans.size() - 1));
    for (float band = std::ceil(std::max(a.y, 0.0f)); band <= last && a.y < b.y; band++) {
        const float x = a.x + (b.x - a.x) * (band - a.y) / (b.y - a.y);
        RowSpan& span = spans[static_cast<size_t>(band)];
        span = {std::min(span.left, x), std::max(span.right, x)};
    }
}

// Dashes run on around the corners of the closed path.
void AddDashes(Lines& lines, const std::vector<Vec2>& path, float dash, float phase) {
    float along = (2 - phase) * dash;
    for (size_t i = 0; i < path.size(); i++) {
        const Vec2 from = path[i], way = path[(i + 1) % path.size()] - from;
        const float length = Vec2Length(way);
        const auto point = [&](float distance) {
            const Vec2 place = from + way * (std::clamp(distance, 0.0f, length) / length);
            return Vec3{place.x, place.y, 0};
        };
        for (float start = -std::fmod(along, 2 * dash); start < length; start += 2 * dash) {
            if (start + dash > 0 && length > 0) {
                lines.push_back({point(start), point(start + dash), outlineStyle});
            }
        }
        along += length;
    }
}

// Down the right side and up the left one, of each run of bands that the shape is in.
std::vector<std::vector<Vec2>> PathsAround(const std::vector<RowSpan>& spans, float bandHeight,
                                           const GpuViewport& viewport) {
    const auto point = [&](float x, size_t band) {
        return Vec2{std::clamp(x, viewport.x - 2, viewport.x + viewport.width + 2),
                    static_cast<float>(band) * bandHeight};
    };
    std::vector<std::vector<Vec2>> paths;
    for (size_t first = 0, end = 0; first < spans.size(); first = end + 1) {
        std::vector<Vec2> path;
        for (end = first; end < spans.size() && spans[end].left < spans[end].right; end++) {
            path.push_back(point(spans[end].right, end));
        }
        for (size_t band = end; band-- > first;) {
            path.push_back(point(spans[band].left, band));
        }
        if (!path.empty()) {
            paths.push_back(std::move(path));
        }
    }
    return paths;
}

} // namespace

std::optional<ObjectRef> PickObjectUnderCursor(EditorProgram& program) {
    Picked picked =
        PickHoveredObject(CurrentScene(program), CursorRay(program), ShownObjectsFilter(program));
    Picked& hover = ViewOf(program).hover;
    if (picked.object < 0) {
        hover.object = hover.pickedFaceIndex = -1;
        return std::nullopt;
    }
    hover = std::move(picked);
    return ObjectRef{hover.pickedTableAdded, hover.object};
}

void UpdateHover(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = CurrentEditor(program).modes;
    const bool isTaken = modes.bendAxis != 0 || modes.stretchAxis != 0 || modes.mapperEditMode ||
                         scene.faceSelectMode || scene.vertexSelectMode || modes.codeEditorOpen ||
                         ViewOf(program).toolDragActive || program.input.panelMouseCapture ||
                         modes.gizmoDragActive || IsGameShown(program);
    if (isTaken || program.input.cursorRegion != CursorRegion::Viewport) {
        ViewOf(program).hover.object = -1;
    } else {
        PickObjectUnderCursor(program);
    }
}

std::vector<RowSpan> FindRowSpans(const RenderDevice& device, const Object3D& shape,
                                  const Mat4& world, float bandHeight) {
    const GpuViewport& viewport = device.activeViewport;
    std::vector<RowSpan> spans(static_cast<size_t>((viewport.y + viewport.height) / bandHeight) +
                               2);
    const Projector project(device, world);
    std::vector<std::optional<Vec2>> points;
    points.reserve(shape.vertices.size());
    for (const ObjectVertex& vertex : shape.vertices) {
        const ScreenPoint point = project(Position(vertex));
        points.push_back(point.distance > 0 ? std::optional(Vec2{point.x, point.y / bandHeight})
                                            : std::nullopt);
    }
    for (const ObjectFace& face : shape.faces) {
        const auto &a = points[face.n0], &b = points[face.n1], &c = points[face.n2];
        if (a && b && c) {
            ScanEdgeIntoRowSpans(*a, *b, spans);
            ScanEdgeIntoRowSpans(*b, *c, spans);
            ScanEdgeIntoRowSpans(*c, *a, spans);
        }
    }
    return spans;
}

void DrawHoverOutline(EditorProgram& program, ObjectRef object) {
    constexpr float bandPoints = 2, dashPoints = 5, nearestInRadii = 0.2f;
    const SceneRecord& scene = CurrentScene(program);
    const RenderDevice& device = program.device;
    const ObjectRef shown = ShownObject(scene, object);
    const Mat4 world = StandingPlacement(ObjectOf(scene, object));
    const float radius = ObjectOf(scene, shown).radius;
    const ScreenPoint centre = FindScreenPoint(device, {}, world);
    if (!(centre.distance > nearestInRadii * radius) ||
        !(centre.unitSize * radius < static_cast<float>(program.layout.viewportWidth) / 2)) {
        return;
    }
    const float scale = program.layout.pixelsPerPoint;
    const std::vector<RowSpan> spans =
        FindRowSpans(device, ShownShape(program, shown), world, bandPoints * scale);
    Lines lines;
    for (const auto& path : PathsAround(spans, bandPoints * scale, device.activeViewport)) {
        AddDashes(lines, path, dashPoints * scale, ViewOf(program).viewportPhase);
    }
    DrawScreenLines(program, lines);
}
