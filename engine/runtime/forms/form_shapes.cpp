#include "engine/runtime/forms/form_shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

Form2D FormOf(std::initializer_list<Vec2> points) {
    Form2D form;
    for (const Vec2& point : points) {
        AddFormPoint(form, point);
    }
    return form;
}

Vec2 OnCircle(double angle, double radius) {
    return {static_cast<float>(radius * std::cos(angle)),
            static_cast<float>(radius * std::sin(angle))};
}

} // namespace

Form2D CircleForm(int points, float radius) {
    Form2D form;
    points = std::min(points, mostFormPoints);
    for (int i = 0; i < points; i++) {
        AddFormPoint(form, OnCircle(2 * std::numbers::pi * i / points, radius));
    }
    return form;
}

Form2D SquareForm(float halfSize) {
    const float r = halfSize;
    return FormOf({{-r, -r}, {r, -r}, {r, r}, {-r, r}});
}

Form2D SpiralForm(int points, int turns, float radius) {
    Form2D form;
    form.tag = openForm;
    points = std::min(points, mostFormPoints);
    for (int i = 0; i < points; i++) {
        AddFormPoint(form, OnCircle(2 * std::numbers::pi * i * turns / points,
                                    static_cast<double>(radius) * (i + 1) / points));
    }
    return form;
}

Form2D TriangleForm(float side) {
    const float r = side, height = 0.8660254f * r;
    return FormOf({{0, -0.5f * r}, {0.5f * r, height - 0.5f * r}, {-0.5f * r, height - 0.5f * r}});
}

Form2D CopyOfPoints(const Form2D& form) {
    Form2D copy;
    for (const Vec2& point : PointsOf(form)) {
        AddFormPoint(copy, point);
    }
    return copy;
}

Form2D SubdividedForm(const Form2D& form) {
    Form2D result;
    result.tag = form.tag;
    const std::span<const Vec2> points = PointsOf(form);
    const size_t segments =
        form.tag == openForm && !points.empty() ? points.size() - 1 : points.size();
    for (size_t i = 0; i < segments; i++) {
        const Vec2 &a = points[i], &b = points[(i + 1) % points.size()];
        AddFormPoint(result, (a * 2 + b) * (1.0f / 3));
        AddFormPoint(result, (a + b * 2) * (1.0f / 3));
    }
    return result;
}

void RotateForm(Form2D& form, float degrees) {
    const double angle = degrees * 0.017453292, c = std::cos(angle), s = std::sin(angle);
    for (int i = 0; i < form.count; i++) {
        const Vec2 p = form.points[i];
        form.points[i] = {static_cast<float>(p.x * c + p.y * s),
                          static_cast<float>(p.y * c - p.x * s)};
    }
}

void ScaleForm(Form2D& form, Vec2 factors) {
    for (int i = 0; i < form.count; i++) {
        form.points[i] = {form.points[i].x * factors.x, form.points[i].y * factors.y};
    }
}

void InvertForm(Form2D& form) {
    std::reverse(form.points.begin(), form.points.begin() + form.count);
    std::ranges::fill(form.len, 1.0f);
}
