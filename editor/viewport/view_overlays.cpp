#include "editor/viewport/view_overlays.h"

#include <algorithm>
#include <numbers>

#include "editor/canvas/canvas.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "engine/session/game_run.h"

namespace {

constexpr LineStyle linkStyle = {.colour = {1, 0, 0}};
constexpr float pi = std::numbers::pi_v<float>;

Vec3 OnScreen(Vec2 point) {
    return {point.x, point.y, 0};
}

void AddRing(EditorProgram& program, Lines& rings, const Vec3& centre, float points,
             const Vec3& colour) {
    constexpr int pieces = 32;
    const ScreenPoint point = FindScreenPoint(program.device, centre, {});
    if (point.distance > 0) {
        AddCircle(rings, {point.x, point.y, 0}, points * program.layout.pixelsPerPoint, pieces,
                  {colour, 1.25f});
    }
}

void AddCapsule(Lines& lines, const Object3D& first, const Object3D& second) {
    constexpr int meridians = 16, bands = 8;
    const Vec3 a = StandingPosition(first), b = StandingPosition(second);
    Vec3 axis = b - a, u, v;
    if (Vec3Normalize(axis) == 0) {
        return;
    }
    Vec3PerpendicularBasis(u, axis, 0);
    Vec3PerpendicularBasis(v, axis, 1);
    const auto around = [&](int meridian) {
        const float angle = 2 * pi * static_cast<float>(meridian) / meridians;
        return u * std::cos(angle) + v * std::sin(angle);
    };
    const auto addCap = [&](const Vec3& centre, float radius, const Vec3& outwards, int meridian) {
        const auto point = [&](int band) {
            const float height = static_cast<float>(band) / bands;
            const float width = std::sqrt(std::sin((1 - height) * pi / 2));
            return centre + (outwards * height + around(meridian) * width) * radius;
        };
        lines.push_back({point(0), centre + around(meridian + 1) * radius, linkStyle});
        for (int band = 0; band < bands; band++) {
            lines.push_back({point(band), point(band + 1), linkStyle});
        }
    };
    for (int i = 0; i < meridians; i++) {
        lines.push_back({a + around(i) * first.radius, b + around(i) * second.radius, linkStyle});
        addCap(a, first.radius, -axis, i);
        addCap(b, second.radius, axis, i);
    }
}

} // namespace

void DrawLassoRectangle(EditorProgram& program, Vec2 from, Vec2 to) {
    DrawLassoPolygon(program, {from, {to.x, from.y}, to, {from.x, to.y}});
}

void ExtendLasso(std::vector<Vec2>& polygon, Vec2 point) {
    if (polygon.empty() || Vec2Length(point - polygon.back()) > 4) {
        polygon.push_back(point);
    }
}

std::vector<float> FindLassoScanlineCrossings(const std::vector<Vec2>& polygon, float y) {
    std::vector<float> crossings;
    for (size_t i = 0; i < polygon.size(); i++) {
        const Vec2 a = polygon[i], b = polygon[(i + 1) % polygon.size()];
        if ((a.y <= y) != (b.y <= y)) {
            crossings.push_back(a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y));
        }
    }
    std::ranges::sort(crossings);
    return crossings;
}

void DrawLassoPolygon(EditorProgram& program, const std::vector<Vec2>& polygon, const Vec3& fill) {
    RenderDevice& device = program.device;
    ResetViewStates(device);
    SetRenderState(device, renderBlend, blendAlpha);
    SetCurrentTexture(device, whiteTexture);
    for (int row = 0; row < program.layout.viewportHeight; row++) {
        const auto y = static_cast<float>(row);
        const std::vector<float> xs = FindLassoScanlineCrossings(polygon, y);
        for (size_t i = 0; i + 1 < xs.size(); i += 2) {
            DrawQuad2DAlpha(device, xs[i], y, xs[i + 1] - xs[i], 1, 0, 0, 0, 0, fill.x, fill.y,
                            fill.z, 0.5f);
        }
    }
    constexpr Vec2 pixelMiddle = {0.5f, 0.5f};
    Lines outline;
    for (size_t i = 0; i < polygon.size(); i++) {
        outline.push_back({OnScreen(polygon[i] + pixelMiddle),
                           OnScreen(polygon[(i + 1) % polygon.size()] + pixelMiddle)});
    }
    DrawScreenLines(program, outline);
    ResetViewStates(device);
}

void DrawViewLabel(EditorProgram& program, Vec2 place, std::string_view text, float points,
                   bool isCentred) {
    const float pixels = points * program.layout.pixelsPerPoint;
    const TextStyle style = {.pixels = static_cast<int>(std::lround(pixels))};
    Canvas& canvas = program.shares.Get<Canvas>();
    const float width = TextWidth(canvas, text, style) + pixels;
    const PixelBox box = {place.x - (isCentred ? width / 2 : 0), place.y, width, 1.6f * pixels};
    BeginCanvas(canvas, program.device);
    FillBox(canvas, box, {}, pixels / 3, 0.55f);
    DrawLabel(canvas, box, text, style, {255, 255, 255}, TextAlign::Centre);
    EndCanvas(canvas);
    ResetViewStates(program.device);
}

void DrawPlayMarks(EditorProgram& program) {
    constexpr std::string_view marks[] = {"PLAY", "PLAY>", "PLAY>>", "PLAY>>>"};
    const GameRun& game = *CurrentSession(program).game;
    if (!game.gameRunActive || !game.options.showAnimationInfo) {
        return;
    }
    const float scale = program.layout.pixelsPerPoint;
    const Vec2 corner = {10 * scale, static_cast<float>(program.layout.viewTop) + 6 * scale};
    const auto quarter = static_cast<size_t>(ViewOf(program).playProgress / 25) % 4;
    DrawViewLabel(program, corner, marks[quarter], 16);
    DrawViewLabel(program, corner + Vec2{0, 30 * scale},
                  game.options.singlePlay ? "(single)" : "(looping)", 12);
}

void DrawViewMessages(EditorProgram& program) {
    constexpr float stripPoints = 140;
    const ViewportState& view = ViewOf(program);
    const EditorLayout& layout = program.layout;
    if (view.viewMessageTimer > 0) {
        const float above = (layout.textureStripShown ? stripPoints : 0) + 34;
        DrawViewLabel(program,
                      {static_cast<float>(layout.viewportWidth) / 2,
                       static_cast<float>(layout.screenHeight) - above * layout.pixelsPerPoint},
                      view.viewMessageText, 15, true);
    }
    Lines stroke;
    for (size_t i = 1; i < view.shapeStroke.size(); i++) {
        stroke.push_back({OnScreen(view.shapeStroke[i - 1]),
                          OnScreen(view.shapeStroke[i]),
                          {{0, 0, 0.7f}, 1.5f}});
    }
    DrawScreenLines(program, stroke);
}

void DrawLinkDisplays(EditorProgram& program) {
    constexpr float ringPoints = 10;
    const SceneRecord& scene = CurrentScene(program);
    Lines rings, lines;
    for (const ObjectLink& link : scene.addedLinks) {
        if (IsAddedObject(scene, link.parent) && IsAddedObject(scene, link.child)) {
            const Vec3 joint =
                Transformed(link.offset, StandingPlacement(*scene.addedObjects[link.parent]));
            AddRing(program, rings, joint, ringPoints, {1, 1, 0});
            lines.push_back({joint, StandingPosition(*scene.addedObjects[link.child]), linkStyle});
        }
    }
    for (const WorldObjectLink& link : scene.worldLinks) {
        if (IsWorldObject(scene, link.parent) && IsWorldObject(scene, link.child)) {
            const Object3D &parent = *scene.worldObjects[link.parent],
                           &child = *scene.worldObjects[link.child];
            for (const Object3D* ball : {&parent, &child}) {
                AddRing(program, rings, StandingPosition(*ball), ringPoints * ball->radius,
                        linkStyle.colour);
            }
            AddCapsule(lines, parent, child);
        }
    }
    DrawSceneLines(program, lines, LineDepth::Ignored);
    DrawScreenLines(program, rings);
}
