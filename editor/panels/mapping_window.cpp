#include "editor/panels/mapping_window.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "editor/history/gestures.h"
#include "editor/history/run_edit.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/state/editor_program.h"
#include "editor/tools/selection_regions.h"
#include "editor/viewport/face_overlays.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/meshes/part_edits.h"
#include "engine/image/slot_pictures.h"
#include "engine/modeller/mapping/map_points.h"
#include "engine/modeller/painting/paint_surface.h"
#include "engine/render/batch_2d.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

enum class MapDrag { None, Region, ScaleFirst, ScaleLast, Move, Turn };

// The program's share.
struct MappingEdition {
    Vec2 uvMin, uvMax = {1, 1}; // that the square shows
    Vec2 mappingStoredPoint = {0.5f, 0.5f};
    bool hasPointer = false; // since the last frame

    MapDrag drag = MapDrag::None;
    int gesture = 0;
    Vec2 start;              // the pointer at its press
    std::vector<Vec2> lasso; // with Shift; else empty
    std::vector<Vec2> saved; // the map at the press
    MapBox box;              // around the selected points then
};

Object3D* CurrentMesh(EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    return object ? &ObjectOf(scene, *object) : nullptr;
}

// That of the last selected face whose texture exists.
int ShownTexture(const EditorProgram& program, const Object3D& mesh) {
    for (size_t i = mesh.faces.size(); i-- > 0;) {
        if (mesh.faces[i].mark != 0 && TextureExists(program.device, mesh.faces[i].nt)) {
            return mesh.faces[i].nt;
        }
    }
    return 0;
}

// That of the first face with a selected point.
int TextureOfPoints(const Object3D& mesh) {
    const auto isSelected = [&](int vertex) { return mesh.vertices[vertex].keyFlag != 0; };
    for (const ObjectFace& face : mesh.faces) {
        if (isSelected(face.n0) || isSelected(face.n1) || isSelected(face.n2)) {
            return face.nt;
        }
    }
    return 0;
}

// ---- What is shown

void ShowMapRange(MappingEdition& edition, Vec2 middle, float side) {
    constexpr float leastSide = 0.01f, mostSide = 32;
    const float half = std::clamp(side, leastSide, mostSide) / 2;
    edition.uvMin = middle - Vec2{half, half};
    edition.uvMax = middle + Vec2{half, half};
}

void MoveMapRange(EditorProgram& program, MapAction action) {
    constexpr float part = 0.05f;
    MappingEdition& edition = program.shares.Get<MappingEdition>();
    const float frames = std::clamp(program.input.frameStepFactor, 0.0f, 4.0f);
    float side = edition.uvMax.x - edition.uvMin.x;
    Vec2 middle = (edition.uvMin + edition.uvMax) * 0.5f;
    const float step = part * side * frames;
    middle.x += action == MapAction::Right ? step : action == MapAction::Left ? -step : 0;
    middle.y += action == MapAction::Down ? step : action == MapAction::Up ? -step : 0;
    const float zoom = std::pow(1 - 2 * part, frames);
    side *= action == MapAction::ZoomIn ? zoom : action == MapAction::ZoomOut ? 1 / zoom : 1;
    ShowMapRange(edition, middle, side);
    RequestFrame(program);
}

// Points that lie on one spot or line leave what is shown.
void FitMapRange(EditorProgram& program, MappingEdition& edition, const Object3D& mesh) {
    constexpr float margin = 1.1f, leastPart = 0.001f;
    ShowStatusText(program, "MAPPER FIT");
    if (const std::optional<MapBox> box = BoxOfMapPoints(mesh)) {
        const Vec2 size = box->most - box->least, shown = edition.uvMax - edition.uvMin;
        if (std::min(size.x, size.y) > leastPart * std::hypot(shown.x, shown.y)) {
            ShowMapRange(edition, box->Middle(), std::max(size.x, size.y) * margin);
        }
    }
}

// ---- Edits

void EditMap(EditorProgram& program, std::string_view tip, std::function<void(Object3D&)> change) {
    RunEdit(program, CommandId::MapperEdit,
            [tip = std::string(tip), change = std::move(change)](Edit& edit) {
                const std::vector<ObjectRef> target = CurrentTarget(edit.scene);
                if (target.empty() || !BoxOfMapPoints(ObjectOf(edit.scene, target.front()))) {
                    return NothingToDo();
                }
                return ChangeMeshes(edit, target, change, tip);
            },
            {.refusalAsTip = true});
}

void AlignToTexels(EditorProgram& program, std::string_view tip, int texels) {
    const Object3D* mesh = CurrentMesh(program);
    const int slot = mesh != nullptr ? TextureOfPoints(*mesh) : -1;
    if (!IsTextureSlot(slot) || !CurrentScene(program).textureSlots[slot].used) {
        return;
    }
    const PictureShape picture = *CurrentScene(program).textureSlots[slot].picture;
    EditMap(program, tip, [=, width = picture.width, height = picture.height](Object3D& object) {
        AlignMapPoints(object, width, height, texels);
    });
}

void ShrinkMap(EditorProgram& program, std::string_view tip, float factor) {
    EditMap(program, tip, [factor](Object3D& object) {
        ScaleMapPoints(object, SaveMap(object), *MeanOfMapPoints(object), {factor, factor});
    });
}

void SelectAllPoints(Object3D& mesh) {
    const std::vector<bool> isShown = ShownMapPoints(mesh);
    for (size_t i = 0; i < isShown.size(); i++) {
        mesh.vertices[i].keyFlag = isShown[i] ? 1 : 0;
    }
}

// ---- Drags

Vec2 MapAt(const MappingWindow& window, Vec2 pixel) {
    const Vec2 range = window.viewMax - window.viewMin, way = pixel - window.origin;
    return window.viewMin + Vec2{way.x * range.x, way.y * range.y} * (1 / window.side);
}

Vec2 PixelAt(const MappingWindow& window, Vec2 map) {
    const Vec2 range = window.viewMax - window.viewMin, way = map - window.viewMin;
    return window.origin + Vec2{way.x / range.x, way.y / range.y} * window.side;
}

bool IsNear(Vec2 a, Vec2 b, float distance) {
    return std::hypot(a.x - b.x, a.y - b.y) < distance;
}

// The box around the selected points, in pixels. Its first and last corner are the handles.
struct HandleBox {
    Vec2 first, last;
};

std::optional<HandleBox> HandlesOf(const EditorProgram& program, const MappingWindow& window,
                                   const Object3D& mesh) {
    const float edge = 2 * program.layout.pixelsPerPoint;
    const std::optional<MapBox> box = BoxOfMapPoints(mesh);
    return box ? std::optional(HandleBox{PixelAt(window, box->least) - Vec2{edge, edge},
                                         PixelAt(window, box->most) + Vec2{edge, edge}})
               : std::nullopt;
}

bool IsOnHandle(const EditorProgram& program, Vec2 handle, Vec2 pointer) {
    constexpr float reachPoints = 4;
    return IsNear(handle, pointer, reachPoints * program.layout.pixelsPerPoint);
}

void BeginDrag(EditorProgram& program, MappingEdition& edition, const MappingWindow& window,
               const Object3D& mesh, const WindowMouse& mouse) {
    constexpr float leastBoxPoints = 10;
    edition.start = mouse.pointer;
    edition.lasso.clear();
    const std::optional<HandleBox> handles = HandlesOf(program, window, mesh);
    int handle = 0;
    if (handles &&
        !IsNear(handles->first, handles->last, leastBoxPoints * program.layout.pixelsPerPoint)) {
        handle = IsOnHandle(program, handles->last, mouse.pointer)    ? 2
                 : IsOnHandle(program, handles->first, mouse.pointer) ? 1
                                                                      : 0;
    }
    const bool isRegion = mouse.pressed && handle == 0;
    edition.gesture = handles || isRegion ? BeginGesture(program, CommandId::MapperEdit) : 0;
    if (edition.gesture == 0) {
        return;
    }
    if (isRegion) {
        edition.drag = MapDrag::Region;
        return;
    }
    edition.drag = mouse.rightPressed ? (handle != 0 ? MapDrag::Turn : MapDrag::Move)
                   : handle == 1      ? MapDrag::ScaleFirst
                                      : MapDrag::ScaleLast;
    edition.box = *BoxOfMapPoints(mesh);
    edition.saved = SaveMap(mesh);
}

// The corners of the dragged box, in the map's space.
struct ScaledBox {
    Vec2 fixed, before, now;
};

ScaledBox BoxOfScaling(const MappingEdition& edition, Vec2 way) {
    const bool isFirst = edition.drag == MapDrag::ScaleFirst;
    const Vec2 fixed = isFirst ? edition.box.most : edition.box.least;
    const Vec2 corner = isFirst ? edition.box.least : edition.box.most;
    return {fixed, corner, corner + way};
}

void ScaleByHandle(const KeyTable& keys, const MappingEdition& edition, Vec2 way, Object3D& mesh) {
    const auto [fixed, before, now] = BoxOfScaling(edition, way);
    const auto ratio = [](float now, float before) { return before != 0 ? now / before : 1; };
    Vec2 factors = {ratio(now.x - fixed.x, before.x - fixed.x),
                    ratio(now.y - fixed.y, before.y - fixed.y)};
    if (keys.keyStates[Key::Shift] != 0) {
        factors.x = factors.y = std::min(factors.x, factors.y);
    }
    ScaleMapPoints(mesh, edition.saved, fixed, factors);
}

void MoveByPointer(const KeyTable& keys, const MappingEdition& edition, Vec2 way, Object3D& mesh) {
    constexpr float grid = 1 / 256.0f;
    if (keys.keyStates[Key::Shift] != 0) {
        way.y = 0;
    } else if (keys.keyStates[Key::Ctrl] != 0) {
        way.x = 0;
    } else if (keys.keyStates['W'] != 0) {
        const Vec2 least = edition.box.least;
        way = {std::round((least.x + way.x) / grid) * grid - least.x,
               std::round((least.y + way.y) / grid) * grid - least.y};
    }
    MoveMapPoints(mesh, edition.saved, way);
}

float TurnOfDrag(const MappingEdition& edition, Vec2 from, Vec2 to) {
    const Vec2 middle = edition.box.Middle();
    const auto angle = [&](Vec2 map) { return std::atan2(map.y - middle.y, map.x - middle.x); };
    return angle(to) - angle(from);
}

void SelectInRegion(const EditorProgram& program, const MappingEdition& edition,
                    const MappingWindow& window, Vec2 end, Object3D& mesh) {
    constexpr float clickPoints = 3, reachPoints = 1.5f;
    const float scale = program.layout.pixelsPerPoint;
    const Vec2 way = end - edition.start, middle = (edition.start + end) * 0.5f;
    const bool isClick = edition.lasso.size() <= 2 &&
                         std::max(std::abs(way.x), std::abs(way.y)) < clickPoints * scale;
    const SelectionRegion region = {
        .shape = edition.lasso.size() > 2 ? RegionShape::Lasso : RegionShape::Rectangle,
        .start = edition.start,
        .end = end,
        .lassoPoints = edition.lasso};
    const RegionTest isInside(region, program.layout.screenHeight);
    const std::vector<bool> isShown = ShownMapPoints(mesh);
    for (size_t i = 0; i < isShown.size(); i++) {
        ObjectVertex& vertex = mesh.vertices[i];
        const Vec2 pixel = PixelAt(window, {vertex.u, vertex.v});
        // A click adds to the selection.
        const bool isMet = isClick
                               ? vertex.keyFlag != 0 || IsNear(pixel, middle, reachPoints * scale)
                               : isInside(pixel.x, pixel.y);
        vertex.keyFlag = isShown[i] && isMet ? 1 : 0;
    }
}

void ContinueDrag(EditorProgram& program, MappingEdition& edition, const MappingWindow& window,
                  Object3D& mesh, const WindowMouse& mouse) {
    if (!GoesOn(program, edition.gesture)) {
        edition.drag = MapDrag::None;
        return;
    }
    const bool goesOn = mouse.held || mouse.rightHeld;
    const KeyTable& keys = Keys(program);
    if (edition.drag == MapDrag::Region) {
        if (goesOn && (keys.keyStates[Key::Shift] != 0 || !edition.lasso.empty())) {
            ExtendLasso(edition.lasso, mouse.pointer);
        } else if (!goesOn) {
            SelectInRegion(program, edition, window, mouse.pointer, mesh);
        }
    } else if (goesOn) {
        const Vec2 from = MapAt(window, edition.start), to = MapAt(window, mouse.pointer);
        if (edition.drag == MapDrag::Move) {
            MoveByPointer(keys, edition, to - from, mesh);
        } else if (edition.drag == MapDrag::Turn) {
            RotateMapPoints(mesh, edition.saved, edition.box.Middle(),
                            TurnOfDrag(edition, from, to));
        } else {
            ScaleByHandle(keys, edition, to - from, mesh);
        }
    }
    if (!goesOn) {
        edition.drag = MapDrag::None;
        EndGesture(program);
    }
    RequestFrame(program);
}

// ---- Keys, while the pointer is on the map

struct MapKey {
    int key;
    MapAction action;
    int with = 0; // another one that is held
};
// Those with another key come first.
constexpr MapKey mapKeys[] = {
    {Key::Left, MapAction::ToLeft, 'W'},
    {Key::Right, MapAction::ToRight, 'W'},
    {Key::Up, MapAction::ToTop, 'W'},
    {Key::Down, MapAction::ToBottom, 'W'},
    {'P', MapAction::PlanarView, Key::Shift},
    {'A', MapAction::SelectAll, Key::Ctrl},
    {Key::PageDown, MapAction::ZoomIn},
    {Key::PageUp, MapAction::ZoomOut},
    {Key::Left, MapAction::Left},
    {Key::Right, MapAction::Right},
    {Key::Up, MapAction::Up},
    {Key::Down, MapAction::Down},
    {'A', MapAction::Gather},
    {'D', MapAction::Detach},
    {'P', MapAction::Planar},
    {'O', MapAction::Cylindrical},
    {'1', MapAction::Align4},
    {'2', MapAction::Align8},
    {'3', MapAction::Align16},
    {'4', MapAction::Align32},
    {'5', MapAction::Half},
    {'6', MapAction::Quarter},
    {'M', MapAction::Merge},
    {'S', MapAction::Store},
    {'R', MapAction::Read},
    {Key::Space, MapAction::Fit},
    {Key::Return, MapAction::Plain},
};

bool MovesView(MapAction action) {
    return action <= MapAction::Right;
}

bool IsMeant(const KeyTable& keys, const MapKey& row) {
    return row.with != 0 ? keys.keyStates[row.with] != 0 : keys.keyStates[Key::Ctrl] == 0;
}

void UseKeys(EditorProgram& program) {
    KeyTable& keys = Keys(program);
    for (const MapKey& row : mapKeys) {
        if (!IsMeant(keys, row)) {
            continue;
        }
        const bool isPressed = std::exchange(keys.keyStates[row.key], 0) != 0;
        const bool isRepeated = std::erase(program.input.repeatedKeys, row.key) > 0;
        if (isPressed || (isRepeated && MovesView(row.action))) {
            RunMapAction(program, row.action);
        }
    }
    if (const int notches = TakeWheelSteps(program.input); notches != 0) {
        RunMapAction(program, notches > 0 ? MapAction::ZoomOut : MapAction::ZoomIn);
    }
}

// ---- Buttons

struct MapButton {
    std::string_view icon, text;
    MapAction action;
    bool repeats = false;
};
constexpr MapButton mapButtons[] = {
    {"strip-zoom+", "", MapAction::ZoomIn, true},
    {"strip-zoom-", "", MapAction::ZoomOut, true},
    {"strip-up", "", MapAction::Up, true},
    {"strip-down", "", MapAction::Down, true},
    {"strip-left", "", MapAction::Left, true},
    {"strip-right", "", MapAction::Right, true},
    {"strip-detach", "", MapAction::Detach},
    {"strip-planar", "", MapAction::Planar},
    {"strip-planar", "", MapAction::Cylindrical},
    {"", "_4", MapAction::Align4},
    {"", "_8", MapAction::Align8},
    {"", "_16", MapAction::Align16},
    {"", "_32", MapAction::Align32},
    {"", "/2", MapAction::Half},
    {"", "/4", MapAction::Quarter},
};

constexpr int mapButtonCount = static_cast<int>(std::size(mapButtons));

// The buttons at the lower edge, in one row or two.
struct MapButtonBar {
    PixelBox body;
    int columns = mapButtonCount;
    float scale = 1;

    PixelBox Button(int index) const {
        const int rowsBelow = (mapButtonCount - 1) / columns - index / columns;
        const float width = widthPoints * scale, height = heightPoints * scale;
        return {body.x + static_cast<float>(index % columns) * width,
                body.y + body.height - static_cast<float>(rowsBelow + 1) * height, width, height};
    }

    static constexpr float widthPoints = 25, heightPoints = 22;
};

MapButtonBar PlaceButtons(const EditorProgram& program, const PixelBox& body) {
    MapButtonBar bar = {body};
    const float inOneRow = MapButtonBar::widthPoints * mapButtonCount;
    if (inOneRow * program.layout.pixelsPerPoint > body.width) {
        bar.columns = (mapButtonCount + 1) / 2;
    }
    bar.scale = ScaleWithin(program, MapButtonBar::widthPoints * static_cast<float>(bar.columns),
                            body.width);
    return bar;
}

int ButtonAt(const MapButtonBar& bar, Vec2 pointer) {
    for (int i = 0; i < mapButtonCount; i++) {
        if (Contains(bar.Button(i), pointer.x, pointer.y)) {
            return i;
        }
    }
    return -1;
}

void DrawButtons(Canvas& canvas, const MapButtonBar& bar, int hovered) {
    const TextStyle style = PanelTextStyle({.interfaceScale = bar.scale});
    for (int i = 0; i < mapButtonCount; i++) {
        const PixelBox box = bar.Button(i);
        FillFramedBox(canvas, box, i == hovered ? Look::menuChosen : Look::frameRaised, Look::frame,
                      0);
        if (mapButtons[i].icon.empty()) {
            DrawLabel(canvas, box, mapButtons[i].text, style, Look::frameText, TextAlign::Centre);
        } else {
            DrawCanvasIcon(canvas, Inset(box, 3 * bar.scale, 3 * bar.scale), mapButtons[i].icon);
        }
    }
}

// ---- The picture

class MapLines {
public:
    explicit MapLines(const MappingWindow& window) : window(window) {}

    // What lies outside the square is cut off.
    void AddPixels(Vec2 from, Vec2 to, const LineStyle& style) {
        if (Clip(from, to)) {
            lines.push_back({{from.x, from.y, 0}, {to.x, to.y, 0}, style});
        }
    }
    void Add(Vec2 from, Vec2 to, const LineStyle& style) {
        AddPixels(PixelAt(window, from), PixelAt(window, to), style);
    }
    void AddDashed(Vec2 from, Vec2 to, const LineStyle& style) {
        constexpr float dash = 12; // pixels
        if (!Clip(from, to)) {
            return;
        }
        const int pieces = TruncateToInt(std::hypot(to.x - from.x, to.y - from.y) / dash);
        const Vec2 piece = (to - from) * (1 / static_cast<float>(std::max(pieces, 1)));
        for (int i = 0; i < pieces; i += 2) {
            const Vec2 a = from + piece * static_cast<float>(i), b = a + piece;
            lines.push_back({{a.x, a.y, 0}, {b.x, b.y, 0}, style});
        }
    }
    void AddDashedBox(Vec2 from, Vec2 to, const LineStyle& style) {
        AddDashed(from, {to.x, from.y}, style);
        AddDashed({to.x, from.y}, to, style);
        AddDashed({from.x, to.y}, to, style);
        AddDashed(from, {from.x, to.y}, style);
    }

    Lines lines;

private:
    // False: nothing of it is left.
    bool Clip(Vec2& from, Vec2& to) const {
        const Vec2 way = to - from;
        float first = 0, last = 1;
        for (const auto& [start, along, least] :
             {std::array{from.x, way.x, window.origin.x}, {from.y, way.y, window.origin.y}}) {
            const float most = least + window.side;
            if (along == 0) {
                last = start <= least || start >= most ? -1 : last;
                continue;
            }
            const auto [enter, leave] =
                std::minmax({(least - start) / along, (most - start) / along});
            first = std::max(first, enter);
            last = std::min(last, leave);
        }
        to = from + way * last;
        from += way * first;
        return first < last;
    }

    const MappingWindow& window;
};

void AddGrid(MapLines& lines, const MappingWindow& window) {
    constexpr int cellsOfTexture = 4;
    constexpr float lastCell = 64; // in each direction
    const auto cell = [&](float value) {
        return TruncateToInt(
            std::clamp(std::floor(value * cellsOfTexture), -lastCell - 1, lastCell));
    };
    const auto style = [](int line) {
        return line % cellsOfTexture == 0 ? LineStyle{.colour = {0, 0, 0}}
                                          : LineStyle{.colour = {0.35f, 0.35f, 0.35f}};
    };
    for (int i = cell(window.viewMin.x) + 1; i <= cell(window.viewMax.x); i++) {
        const float u = static_cast<float>(i) / cellsOfTexture;
        lines.Add({u, window.viewMin.y}, {u, window.viewMax.y}, style(i));
    }
    for (int i = cell(window.viewMin.y) + 1; i <= cell(window.viewMax.y); i++) {
        const float v = static_cast<float>(i) / cellsOfTexture;
        lines.Add({window.viewMin.x, v}, {window.viewMax.x, v}, style(i));
    }
}

void AddFaces(MapLines& lines, const Object3D& mesh) {
    constexpr LineStyle magenta = {.colour = {1, 0.33f, 1}};
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
            const ObjectVertex& a = mesh.vertices[Corner(face, corner)];
            const ObjectVertex& b = mesh.vertices[Corner(face, (corner + 1) % 3)];
            lines.Add({a.u, a.v}, {b.u, b.v}, magenta);
        }
    }
}

// Those that the pointer is on in the view.
void AddMetFaces(MapLines& lines, const Object3D& mesh, const std::vector<int>& faces) {
    constexpr LineStyle red = {.colour = {1, 0, 0}, .width = 1.5f};
    for (const int face : faces) {
        // An edit may have taken faces away since the view was drawn.
        for (int corner = 0; corner < 3 && face < FaceCount(mesh); corner++) {
            const ObjectVertex& a = mesh.vertices[Corner(mesh.faces[face], corner)];
            const ObjectVertex& b = mesh.vertices[Corner(mesh.faces[face], (corner + 1) % 3)];
            lines.Add({a.u, a.v}, {b.u, b.v}, red);
        }
    }
}

// The box from which a drag began, as it is turned or scaled now.
void AddDraggedBox(MapLines& lines, const MappingWindow& window, const MappingEdition& edition,
                   Vec2 pointer, bool isSquare) {
    constexpr LineStyle red = {.colour = {1, 0, 0}};
    const Vec2 least = edition.box.least, most = edition.box.most;
    if (edition.drag == MapDrag::ScaleFirst || edition.drag == MapDrag::ScaleLast) {
        const ScaledBox box =
            BoxOfScaling(edition, MapAt(window, pointer) - MapAt(window, edition.start));
        Vec2 sides = box.now - box.fixed;
        if (isSquare) {
            const float side = std::min(std::abs(sides.x), std::abs(sides.y));
            sides = {std::copysign(side, sides.x), std::copysign(side, sides.y)};
        }
        lines.AddDashedBox(PixelAt(window, box.fixed), PixelAt(window, box.fixed + sides), red);
    } else if (edition.drag == MapDrag::Turn) {
        const Vec2 middle = edition.box.Middle();
        const float angle =
            TurnOfDrag(edition, MapAt(window, edition.start), MapAt(window, pointer));
        const float c = std::cos(angle), s = std::sin(angle);
        std::array<Vec2, 4> corners = {{least, {most.x, least.y}, most, {least.x, most.y}}};
        for (Vec2& corner : corners) {
            const Vec2 way = corner - middle;
            corner = middle + Vec2{way.x * c - way.y * s, way.x * s + way.y * c};
        }
        for (int i = 0; i < 4; i++) {
            lines.AddDashed(PixelAt(window, corners[i]), PixelAt(window, corners[(i + 1) % 4]),
                            red);
        }
    }
}

void AddSelection(const EditorProgram& program, MapLines& lines, const MappingWindow& window,
                  const Object3D& mesh, Vec2 pointer) {
    constexpr LineStyle blue = {.colour = {0, 0, 1}}, white = {.colour = {1, 1, 1}};
    const float scale = program.layout.pixelsPerPoint, arm = 2 * scale;
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (vertex.keyFlag != 0) {
            const Vec2 pixel = PixelAt(window, {vertex.u, vertex.v});
            lines.AddPixels(pixel - Vec2{arm, 0}, pixel + Vec2{arm, 0}, blue);
            lines.AddPixels(pixel - Vec2{0, arm}, pixel + Vec2{0, arm}, blue);
        }
    }
    if (const std::optional<HandleBox> handles = HandlesOf(program, window, mesh)) {
        lines.AddDashedBox(handles->first, handles->last, white);
        for (const Vec2& handle : {handles->first, handles->last}) {
            const bool isMet = IsOnHandle(program, handle, pointer);
            const LineStyle square = {.colour = {1, isMet ? 0.0f : 1.0f, 0},
                                      .width = isMet ? 6.0f : 4.0f};
            const Vec2 half = {square.width / 2 * scale, 0};
            lines.AddPixels(handle - half, handle + half, square);
        }
    }
}

// Beside the buttons, or above them where it has no room there.
void DrawReadout(EditorProgram& program, Canvas& canvas, const MapButtonBar& bar, Vec2 map,
                 int texture) {
    constexpr float margin = 4;
    const SceneRecord& scene = CurrentScene(program);
    std::string text = Joined("(", FormatFixed(map.x, 3), ",", FormatFixed(map.y, 3), ")");
    if (IsTextureSlot(texture) && scene.textureSlots[texture].used &&
        scene.textureSlots[texture].picture->width > 0) {
        const CopyOnWrite<ImageBuffer> shared = TexturePixels(scene, texture);
        const ImageBuffer& picture = *shared;
        const PictureShape shape = *scene.textureSlots[texture].picture;
        const Texel texel = TexelOfMap(map, shape.width, shape.height);
        text += Joined(" (", texel.x, ",", texel.y, ")");
        if (!picture.pixels.empty()) {
            constexpr std::string_view digits = "0123456789ABCDEF";
            text += " [";
            for (int i = 0; i < 4; i++) {
                const uint8_t byte =
                    picture.pixels[4 * (size_t{1} * texel.y * picture.width + texel.x) + i];
                text += {digits[byte / 16], digits[byte % 16]};
            }
            text += "]";
        }
    }
    const KeyTable& keys = Keys(program);
    text += keys.keyStates[Key::Ctrl] != 0 ? " -X" : keys.keyStates[Key::Shift] != 0 ? " -Y" : "";
    const TextStyle style = PanelTextStyle({.interfaceScale = bar.scale});
    PixelBox place = bar.Button(mapButtonCount - 1);
    place.x += place.width;
    place.width = bar.body.x + bar.body.width - place.x;
    if (TextWidth(canvas, text, style) + 2 * margin > place.width) {
        place = bar.Button(0);
        place.y -= place.height;
        place.width = bar.body.width;
    }
    FillBox(canvas, place, {}, 0, 0.5f);
    DrawLabel(canvas, Inset(place, margin, 0), text, style, {255, 255, 255});
}

} // namespace

void RunMapAction(EditorProgram& program, MapAction action) {
    MappingEdition& edition = program.shares.Get<MappingEdition>();
    Object3D* mesh = CurrentMesh(program);
    if (mesh == nullptr || !CurrentEditor(program).modes.mapperEditMode) {
        return;
    }
    RequestFrame(program);
    const EditorCamera& camera = CurrentEditor(program).camera;
    const Vec3 direction = camera.cameraTarget - camera.cameraEye;
    switch (action) {
        case MapAction::ZoomIn:
        case MapAction::ZoomOut:
        case MapAction::Up:
        case MapAction::Down:
        case MapAction::Left:
        case MapAction::Right:
            return MoveMapRange(program, action);
        case MapAction::Detach:
            return RunEdit(program, CommandId::MapperEdit, [](Edit& edit) {
                return ChangeMeshes(edit, CurrentTarget(edit.scene), DetachMapPoints,
                                    "DETACH VERTICES");
            });
        case MapAction::Planar:
            return EditMap(program, "APPLY PLANAR", MapPointsPlanar);
        case MapAction::PlanarView:
            return EditMap(program, "APPLY PLANAR", [direction](Object3D& object) {
                MapPointsPlanarAlong(object, direction);
            });
        case MapAction::Cylindrical:
            return EditMap(program, "APPLY MAPPING", [direction](Object3D& object) {
                MapPointsCylindrical(object, direction);
            });
        case MapAction::Align4:
            return AlignToTexels(program, "ALIGN 4 PIXELS", 4);
        case MapAction::Align8:
            return AlignToTexels(program, "ALIGN 8 PIXELS", 8);
        case MapAction::Align16:
            return AlignToTexels(program, "ALIGN 16 PIXELS", 16);
        case MapAction::Align32:
            return AlignToTexels(program, "ALIGN 32 PIXELS", 32);
        case MapAction::Half:
            return ShrinkMap(program, "SQUARE /2", 0.5f);
        case MapAction::Quarter:
            return ShrinkMap(program, "SQUARE /4", 0.25f);
        case MapAction::Fit:
            return FitMapRange(program, edition, *mesh);
        case MapAction::Plain:
            ShowStatusText(program, "MAPPER BASE");
            return ShowMapRange(edition, {0.5f, 0.5f}, 1);
        case MapAction::Merge:
            return EditMap(program, "", [](Object3D& object) {
                SetMapPoints(object, *MeanOfMapPoints(object));
            });
        case MapAction::Store:
            edition.mappingStoredPoint =
                MeanOfMapPoints(*mesh).value_or(edition.mappingStoredPoint);
            return;
        case MapAction::Read:
            return EditMap(program, "", [point = edition.mappingStoredPoint](Object3D& object) {
                SetMapPoints(object, point);
            });
        case MapAction::Gather:
            return RunEdit(
                program, CommandId::MapperEdit, [point = edition.mappingStoredPoint](Edit& edit) {
                    return ChangeMeshes(edit, CurrentTarget(edit.scene), [point](Object3D& object) {
                        GatherFaceMaps(object, point);
                    });
                });
        case MapAction::ToLeft:
        case MapAction::ToRight:
            return EditMap(program, "",
                           [u = action == MapAction::ToRight ? 1.0f : 0.0f](Object3D& object) {
                               SetMapPointsU(object, u);
                           });
        case MapAction::ToTop:
        case MapAction::ToBottom:
            return EditMap(program, "",
                           [v = action == MapAction::ToBottom ? 1.0f : 0.0f](Object3D& object) {
                               SetMapPointsV(object, v);
                           });
        case MapAction::SelectAll:
            return SelectAllPoints(*mesh);
    }
}

bool IsPointerOnMap(EditorProgram& program) {
    return CurrentEditor(program).modes.mapperEditMode &&
           program.shares.Get<MappingEdition>().hasPointer;
}

bool IsKeyOfMap(EditorProgram& program, int key) {
    return IsPointerOnMap(program) && std::ranges::any_of(mapKeys, [&](const MapKey& row) {
               return row.key == key && IsMeant(Keys(program), row);
           });
}

Vec2 MappingWindowSize(EditorProgram& program) {
    constexpr float partOfHeight = 0.8f, partOfWidth = 0.6f;
    const EditorLayout& layout = program.layout;
    const float side = std::round(
        std::min(partOfHeight * static_cast<float>(layout.viewportHeight - layout.viewTop),
                 partOfWidth * static_cast<float>(layout.viewportWidth)));
    return {side, side};
}

void DrawMappingWindow(EditorProgram& program, Canvas& canvas, const PixelBox& body,
                       const WindowMouse& mouse) {
    Object3D* mesh = CurrentMesh(program);
    if (mesh == nullptr) {
        return;
    }
    MappingEdition& edition = program.shares.Get<MappingEdition>();
    edition.hasPointer = mouse.isOver;
    const MapButtonBar bar = PlaceButtons(program, body);
    const int button = mouse.isOver ? ButtonAt(bar, mouse.pointer) : -1;
    const MappingWindow window = {{body.x, body.y}, body.width, edition.uvMin, edition.uvMax};
    if (edition.drag != MapDrag::None) {
        ContinueDrag(program, edition, window, *mesh, mouse);
    } else if (button >= 0 && (mouse.pressed || (mouse.held && mapButtons[button].repeats))) {
        RunMapAction(program, mapButtons[button].action);
    } else if (button < 0 && (mouse.pressed || mouse.rightPressed)) {
        BeginDrag(program, edition, window, *mesh, mouse);
    } else if (mouse.isOver) {
        UseKeys(program);
    }
    mesh = CurrentMesh(program); // an edit may have replaced it
    if (mesh == nullptr) {
        return;
    }

    const int texture = ShownTexture(program, *mesh);
    FillBox(canvas, body, {90, 90, 92});
    if (TextureExists(program.device, texture)) {
        SetCurrentTexture(program.device, texture);
        DrawQuad2D(program.device, body.x, body.y, body.width, body.height, edition.uvMin.x,
                   edition.uvMin.y, edition.uvMax.x, edition.uvMax.y, 0.7f, 0.7f, 0.7f);
    }
    MapLines lines(window);
    AddGrid(lines, window);
    AddFaces(lines, *mesh);
    AddMetFaces(lines, *mesh, CurrentEditor(program).shares.Get<MetFaces>().faces);
    AddSelection(program, lines, window, *mesh, mouse.pointer);
    AddDraggedBox(lines, window, edition, mouse.pointer, Keys(program).keyStates[Key::Shift] != 0);
    if (edition.drag == MapDrag::Region && edition.lasso.empty()) {
        lines.AddDashedBox(edition.start, mouse.pointer, {.colour = {1, 1, 0}});
    }
    for (size_t i = 0; edition.drag == MapDrag::Region && i < edition.lasso.size(); i++) {
        lines.AddPixels(edition.lasso[i], edition.lasso[(i + 1) % edition.lasso.size()],
                        {.colour = {1, 1, 0}});
    }
    EndCanvas(canvas);
    DrawScreenLines(program, lines.lines);
    BeginCanvas(canvas, program.device);
    DrawButtons(canvas, bar, button);
    if (mouse.isOver) {
        DrawReadout(program, canvas, bar, MapAt(window, mouse.pointer), texture);
        RequestFrame(program);
    }
}
