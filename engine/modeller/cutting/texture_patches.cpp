#include "engine/modeller/cutting/texture_patches.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>

#include "engine/math/unit_length.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/cutting/object_cutters.h"
#include "engine/shapes/primitives.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;
using Square = std::array<Vec3, 4>;

constexpr float heightAboveSurface = 0.01f;

void FinishPatch(Object3D& patch, const PatchBrush& brush) {
    for (ObjectFace& face : patch.faces) {
        face.nt = brush.texture;
        face.tag = face.mark = 0;
        face.ref = 0;
    }
    patch.keys.clear();
    patch.changed = true;
}

Mesh MakeSquare(const Square& corners, const Vec3& normal) {
    auto square = std::make_unique<Object3D>();
    CreateQuadMesh(*square, corners[0], corners[1], corners[2], corners[3]);
    BakeObjectTransform(*square);
    square->x = square->y = square->z = 0;
    if (Vec3Dot(square->faces[0].normal, normal) < 0) {
        InvertFaceOrientationAndNormals(*square);
        CopyVertexMapsToFaces(*square);
    }
    for (ObjectVertex& vertex : square->vertices) {
        SetPosition(vertex, Position(vertex) + normal * heightAboveSurface);
    }
    TransformObjectVertices(*square);
    return square;
}

float DistanceToBox(const std::array<Vec3, 3>& corners, const Vec3& point) {
    const auto beyond = [&](float Vec3::*axis) {
        const auto [low, high] =
            std::minmax({corners[0].*axis, corners[1].*axis, corners[2].*axis});
        return std::max({low - point.*axis, point.*axis - high, 0.0f});
    };
    return Vec3Length(Vec3{beyond(&Vec3::x), beyond(&Vec3::y), beyond(&Vec3::z)});
}

// Faces that look elsewhere or are far away would only cut the square a second time.
Mesh ClipToPart(Object3D& surface, std::span<const int> parts, int part, const Object3D& square,
                const Vec3& normal, const Vec3& middle, float reach) {
    for (int i = 0; i < FaceCount(surface); i++) {
        ObjectFace& face = surface.faces[i];
        const bool takesPart = parts[i] == part && Vec3Dot(face.normal, normal) > SMALL_EPSILON &&
                               DistanceToBox(FaceCorners(surface, face), middle) <= reach;
        face.tag = takesPart ? 1 : 0;
    }
    const Mesh around = ExtractTaggedFaces(surface, 1);
    if (around == nullptr) {
        return nullptr;
    }
    for (ObjectFace& face : around->faces) {
        face.tag = 1;
    }
    // Flat, they cut side by side: along the normals of a round surface gaps would stay.
    for (ObjectVertex& vertex : around->vertices) {
        SetPosition(vertex, Position(vertex) - normal * Vec3Dot(Position(vertex) - middle, normal));
    }
    return CutObjectByTaggedFaces(square, *around);
}

// Where the corners of the square meet a plane along a direction.
std::optional<Square> ProjectOntoPlane(const Square& corners, const Vec3& direction,
                                       const Vec3& point, const Vec3& normal) {
    constexpr float reach = 100, flattest = 0.01f;
    const float slope = Vec3Dot(direction, normal);
    if (!(std::abs(slope) > flattest)) {
        return std::nullopt;
    }
    Square moved;
    for (int i = 0; i < 4; i++) {
        const float way = Vec3Dot(point - corners[i], normal) / slope;
        if (!(std::abs(way) <= reach)) {
            return std::nullopt;
        }
        moved[i] = corners[i] + direction * way;
    }
    return moved;
}

} // namespace

Mesh MakeSpongePatch(Object3D& surface, const PatchSpot& spot, const PatchBrush& brush) {
    assert(IsSoundMesh(surface) && !(brush.size < 0));
    const float reach = 2 * brush.size;
    const auto isNear = [&](int vertex) {
        return Vec3Length(Position(surface.vertices[vertex]) - spot.point) <= reach;
    };
    std::vector<char> isTaken(surface.vertices.size());
    for (ObjectFace& face : surface.faces) {
        face.tag = isNear(face.n0) || isNear(face.n1) || isNear(face.n2) ? 1 : 0;
        if (face.tag != 0) {
            isTaken[face.n0] = isTaken[face.n1] = isTaken[face.n2] = 1;
        }
    }
    const Vec3 normal = surface.faces[spot.face].normal;
    Mesh patch = ExtractTaggedFaces(surface, 1);
    if (patch == nullptr) {
        return nullptr;
    }
    // The taken ones are still in their order.
    for (int i = 0, source = 0; i < VertexCount(*patch); i++, source++) {
        while (isTaken[source] == 0) {
            source++;
        }
        patch->vertices[i].tag = source;
    }
    Vec3 across, along;
    Vec3PerpendicularBasis(across, -normal, 0);
    Vec3PerpendicularBasis(along, -normal, 1);
    // The texture turns by half the angle.
    const float turn = brush.angleDegrees * std::numbers::pi_v<float> / 360;
    const float c = std::cos(turn), s = std::sin(turn);
    for (ObjectVertex& vertex : patch->vertices) {
        SetPosition(vertex, Position(vertex) + vertex.normal * heightAboveSurface);
        const Vec3 way = (spot.point - Position(vertex)) * (1 / reach);
        const float a = Vec3Dot(across, way) / 2, b = Vec3Dot(along, way) / 2;
        vertex.u = c * a + s * b + 0.5f;
        vertex.v = c * b - s * a + 0.5f;
        vertex.bones = {}; // the patch of a figure has none
        SetVertexColour(vertex, {1, 1, 1, 1 - std::min(Vec3Length(way), 1.0f)});
    }
    CopyVertexMapsToFaces(*patch);
    FinishPatch(*patch, brush);
    return patch;
}

std::vector<int> LabelSurfaceParts(Object3D& surface) {
    for (ObjectFace& face : surface.faces) {
        face.mark = 0;
    }
    TagConnectedParts(surface);
    std::vector<int> parts(surface.faces.size());
    std::ranges::transform(surface.faces, parts.begin(),
                           [](const ObjectFace& face) { return face.tag - 1; });
    return parts;
}

Mesh MakeFlatPatch(Object3D& surface, const PatchSpot& spot, const PatchBrush& brush,
                   const FlatPatchLimits& limits) {
    assert(limits.parts.empty() || limits.parts.size() == surface.faces.size());
    const Vec3 normal = surface.faces[spot.face].normal;
    assert(HasUnitLength(normal));
    Mat4 turn;
    Mat4RotateAxisDegrees(turn, normal, brush.angleDegrees);
    Vec3 across, along;
    Vec3PerpendicularBasis(across, -normal, 0);
    Vec3PerpendicularBasis(along, -normal, 1);
    const Vec3 u = Transformed(across, turn) * brush.size,
               v = Transformed(along, turn) * brush.size;
    const Square corners = {spot.point + u - v, spot.point + u + v, spot.point - u + v,
                            spot.point - u - v};
    Mesh patch = MakeSquare(corners, normal);
    const float near = 1.5f * brush.size; // a little more than to its corners
    if (!limits.parts.empty()) {
        const int hitPart = limits.parts[spot.face];
        Mesh clipped = ClipToPart(surface, limits.parts, hitPart, *patch, normal, spot.point, near);
        patch = clipped != nullptr ? std::move(clipped) : std::move(patch);
        const Vec3 outward = spot.point - limits.middle, view = spot.point - limits.eye;
        const float distance = Vec3Length(outward);
        const Vec3 direction = distance > SMALL_EPSILON ? outward * (1 / distance) : normal;
        std::vector<bool> isDone(surface.faces.size()); // by part
        isDone[hitPart] = true;
        for (int i = 0; i < FaceCount(surface) && limits.continues; i++) {
            const int part = limits.parts[i];
            const Vec3 facing = surface.faces[i].normal;
            const std::array<Vec3, 3> ends = FaceCorners(surface, surface.faces[i]);
            const bool isNear = std::ranges::any_of(
                ends, [&](const Vec3& end) { return Vec3Length(end - spot.point) < near; });
            if (isDone[part] || !isNear || !(Vec3Dot(view, facing) < 0)) {
                continue;
            }
            isDone[part] = true;
            const auto moved = ProjectOntoPlane(corners, direction, ends[0], facing);
            if (moved) {
                const Mesh piece =
                    ClipToPart(surface, limits.parts, part, *MakeSquare(*moved, facing), facing,
                               spot.point, 2 * near);
                MergeObjectInto(*patch, piece.get());
            }
        }
    }
    FinishPatch(*patch, brush);
    return patch;
}
