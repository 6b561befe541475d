#include "engine/edit/objects/shape_path.h"

#include <cmath>

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"

std::vector<Vec3> DefaultShapePath() {
    constexpr int segments = 36;
    constexpr float radius = 8, degreesEach = 10;
    std::vector<Vec3> path;
    for (int i = 0; i <= segments; i++) {
        const float angle = static_cast<float>(i % segments) * degreesEach * degreesToRadians;
        path.push_back({radius * std::cos(angle), 0, radius * std::sin(angle)});
    }
    return path;
}

void ResetShapePath(Workbench& bench, const std::optional<std::vector<Vec3>>& stored) {
    bench.shapePath = stored ? *stored : DefaultShapePath();
    bench.shapePathSelection.assign(bench.shapePath.size(), 0);
}

std::optional<std::vector<Vec3>> ShapePathToStore(const Workbench& bench) {
    return bench.shapePath == DefaultShapePath() ? std::nullopt : std::optional(bench.shapePath);
}

Outcome TransformShapePath(Edit& edit, const ShapeStep& step) {
    constexpr float fineMove = 0.05f, fineDegrees = 1, coarseFactor = 10;
    constexpr float larger = 1.05f, smaller = 0.95f;
    Workbench& bench = edit.bench;
    bench.shapePathSelection.resize(bench.shapePath.size());
    Vec3 middle;
    for (const Vec3& point : bench.shapePath) {
        middle += point * (1 / static_cast<float>(bench.shapePath.size()));
    }
    const float amount = (step.isPositive ? 1.f : -1.f) * (step.isCoarse ? coarseFactor : 1);
    Mat4 matrix;
    if (step.change == ShapeChange::Move) {
        matrix = ShiftMatrix(UnitAxis(step.axis) * (-fineMove * amount * step.length));
    } else if (step.change == ShapeChange::Turn) {
        matrix = AboutPoint(TurnMatrix(UnitAxis(step.axis) * (-fineDegrees * amount)), middle);
    } else {
        Vec3 factors = {1, 1, 1};
        AxisValue(factors, step.axis) = step.isPositive ? larger : smaller;
        matrix = AboutPoint(ScaleMatrix(factors), middle);
    }
    bool isAnyChanged = false;
    for (size_t i = 0; i < bench.shapePath.size(); i++) {
        if (bench.shapePathSelection[i] != 0) {
            bench.shapePath[i] = Transformed(bench.shapePath[i], matrix);
            isAnyChanged = true;
        }
    }
    return isAnyChanged ? Done() : Refused("Select points of the shape first.");
}
