#include "editor/tools/measuring.h"

#include "editor/state/editor_program.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/look.h"

namespace {

// The program's share.
struct Measuring {
    std::vector<Vec3> points; // up to two
};

bool IsMeasuring(EditorProgram& program) {
    return Keys(program).keyStates['B'] != 0;
}

} // namespace

void TakeMeasurePoint(EditorProgram& program, const Vec3& point) {
    std::vector<Vec3>& points = program.shares.Get<Measuring>().points;
    if (IsMeasuring(program) && points.size() < 2) {
        points.push_back(point);
    }
}

void DrawMeasuring(EditorProgram& program) {
    constexpr float textPoints = 15;
    std::vector<Vec3>& points = program.shares.Get<Measuring>().points;
    if (!IsMeasuring(program)) {
        points.clear();
    }
    if (points.size() < 2) {
        return;
    }
    const RgbColour accent = AccentColour();
    const Vec3 colour = Vec3{static_cast<float>(accent.red), static_cast<float>(accent.green),
                             static_cast<float>(accent.blue)} *
                        (1.0f / 255);
    DrawSceneLines(program,
                   Lines{{points[0], points[1], {{}, 5}}, {points[0], points[1], {colour, 3}}},
                   LineDepth::Ignored);
    const ScreenPoint start = FindScreenPoint(program.device, points[0], {});
    if (start.distance > 0) {
        DrawViewLabel(program, {start.x, start.y},
                      FormatFixed(Vec3Length(points[1] - points[0]), 3), textPoints);
    }
}
