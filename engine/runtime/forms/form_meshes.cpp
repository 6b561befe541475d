#include "engine/runtime/forms/form_meshes.h"

#include <algorithm>
#include <numeric>
#include <tuple>

#include "engine/mesh/mapping.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/triangulate_polygon.h"

namespace {

constexpr size_t mostVertices = 1'000'000;

void AddVertex(Object3D& mesh, const Vec3& place) {
    SetPosition(mesh.vertices.emplace_back(), place);
}

void AddFace(Object3D& mesh, int a, int b, int c) {
    ObjectFace& face = mesh.faces.emplace_back();
    face.n0 = a;
    face.n1 = b;
    face.n2 = c;
}

enum class Turn { AsOutline, AgainstOutline };

// Triangles with vertices of their own, so that the outline's edge is sharp.
void AddCap(Object3D& mesh, std::span<const Vec3> outline, Turn turn) {
    if (outline.size() < 3) {
        return;
    }
    Vec3 normal;
    std::vector<ObjectVertex> points(outline.size());
    for (size_t i = 0; i < outline.size(); i++) {
        normal =
            normal + Cross(outline[i] - outline[0], outline[(i + 1) % outline.size()] - outline[0]);
        SetPosition(points[i], outline[i]);
    }
    if (!(Vec3Length(normal) > 0)) {
        return;
    }
    Vec3Normalize(normal);
    Contour contour(outline.size());
    std::iota(contour.begin(), contour.end(), 0);
    std::vector<std::array<int, 3>> triangles;
    // An outline that crosses itself still gets the best triangles that can be had.
    std::ignore = TriangulateContours(points, {contour}, normal * -1, triangles);
    const int first = VertexCount(mesh);
    mesh.vertices.insert(mesh.vertices.end(), points.begin(), points.end());
    for (const auto& [a, b, c] : triangles) {
        const bool isSame = turn == Turn::AsOutline;
        AddFace(mesh, first + a, first + (isSame ? b : c), first + (isSame ? c : b));
    }
}

// Between two rings of vertices, which are closed.
void AddWall(Object3D& mesh, int ring, int nextRing, int count) {
    for (int i = 0; i < count; i++) {
        const int j = (i + 1) % count;
        AddFace(mesh, ring + i, nextRing + j, ring + j);
        AddFace(mesh, ring + i, nextRing + i, nextRing + j);
    }
}

int AddRow(Object3D& mesh, std::span<const Vec3> row) {
    const int first = VertexCount(mesh);
    for (const Vec3& place : row) {
        AddVertex(mesh, place);
    }
    return first;
}

// Scripts number the vertices. Those of a single form start with both caps, the top one first; in
// an object of many each slab has the bottom cap and row, then those of the top.
void AddSlab(Object3D& mesh, const Form2D& form, Vec2 position, bool isOfMany) {
    std::vector<Vec3> bottom, top;
    for (const Vec2& point : PointsOf(form)) {
        bottom.emplace_back(point.x + position.x, -1.0f, point.y + position.y);
        top.emplace_back(point.x + position.x, 1.0f, point.y + position.y);
    }
    const std::vector<Vec3> bottomCap(bottom.rbegin(), bottom.rend());
    int low = 0;
    if (isOfMany) {
        AddCap(mesh, bottomCap, Turn::AgainstOutline);
        low = AddRow(mesh, bottom);
        AddCap(mesh, top, Turn::AgainstOutline);
    } else {
        AddCap(mesh, top, Turn::AgainstOutline);
        AddCap(mesh, bottomCap, Turn::AgainstOutline);
        low = AddRow(mesh, bottom);
    }
    AddWall(mesh, low, AddRow(mesh, top), form.count);
}

std::unique_ptr<Object3D> FinishMesh(Object3D mesh) {
    auto object = std::make_unique<Object3D>(std::move(mesh));
    ComputeVertexNormals(*object);
    MapPlanarBoundsByVertices(*object);
    object->changed = true;
    return object;
}

} // namespace

std::unique_ptr<Object3D> ExtrudeForm(const Form2D& form) {
    Object3D mesh;
    AddSlab(mesh, form, {}, false);
    return FinishMesh(std::move(mesh));
}

std::unique_ptr<Object3D> ExtrudeAllForms(const FormEditorState& forms) {
    Object3D mesh;
    for (const auto& group : forms.formGroups) {
        for (const auto& form : group->forms) {
            AddSlab(mesh, *form, form->position, true);
            if (mesh.vertices.size() > mostVertices) {
                return nullptr;
            }
        }
    }
    return mesh.faces.empty() ? nullptr : FinishMesh(std::move(mesh));
}

std::unique_ptr<Object3D> SweepForm(const Form2D& section, const Form2D& path) {
    const std::span<const Vec2> points = PointsOf(path);
    const int steps = path.count, count = section.count;
    if (static_cast<size_t>(steps) * static_cast<size_t>(count) > mostVertices) {
        return nullptr;
    }
    const bool isOpen = path.tag == openForm;
    std::vector<Vec3> places;
    for (int i = 0; i < steps; i++) {
        const int before = isOpen ? std::max(i - 1, 0) : (i - 1 + steps) % steps;
        const int after = isOpen ? std::min(i + 1, steps - 1) : (i + 1) % steps;
        const Vec2 along = points[after] - points[before];
        Vec3 side = {-along.y, 0, along.x};
        Vec3Normalize(side);
        for (const Vec2& point : PointsOf(section)) {
            const Vec2 scaled = point * path.len[i];
            places.push_back(Vec3{points[i].x, scaled.y, points[i].y} + side * scaled.x);
        }
    }
    Object3D mesh;
    for (const Vec3& place : places) {
        AddVertex(mesh, place);
    }
    for (int i = 0; i + (isOpen ? 1 : 0) < steps; i++) {
        AddWall(mesh, i * count, (i + 1) % steps * count, count);
    }
    if (isOpen && steps > 0) {
        AddCap(mesh, std::span(places).first(count), Turn::AsOutline);
        std::vector<Vec3> end(places.end() - count, places.end());
        std::ranges::reverse(end);
        AddCap(mesh, end, Turn::AsOutline);
    }
    return FinishMesh(std::move(mesh));
}
