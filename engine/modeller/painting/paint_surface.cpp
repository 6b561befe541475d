#include "engine/modeller/painting/paint_surface.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <unordered_map>
#include <unordered_set>

#include "engine/mesh/face_neighbours.h"
#include "platform/basics/convert.h"
#include "platform/basics/hash.h"

namespace {

// So that the texture's filter finds no old colour along seams.
constexpr float marginTexels = 1;
constexpr int spreadTexels = 6; // of filled faces, where the texture is free

std::vector<std::array<int, 3>> NeighboursByVertex(const Object3D& mesh, bool withMap) {
    // Zeros of both signs are one place.
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value + 0.0f); };
    std::unordered_map<uint64_t, int> numbers;
    std::vector<int> places;
    places.reserve(mesh.vertices.size());
    for (const ObjectVertex& v : mesh.vertices) {
        const uint64_t key = HashNumbers(bits(v.x), bits(v.y), bits(v.z), withMap ? bits(v.u) : 0,
                                         withMap ? bits(v.v) : 0);
        places.push_back(numbers.try_emplace(key, static_cast<int>(numbers.size())).first->second);
    }
    std::vector<std::array<int, 3>> corners;
    corners.reserve(mesh.faces.size());
    for (const ObjectFace& face : mesh.faces) {
        corners.push_back({places[face.n0], places[face.n1], places[face.n2]});
    }
    std::vector<std::array<int, 3>> neighbours(mesh.faces.size(), {-1, -1, -1});
    for (const SharedEdge& edge : FindSharedEdges(corners, static_cast<int>(numbers.size()))) {
        if (edge.otherFace < 0) {
            continue;
        }
        neighbours[edge.face][edge.edge] = edge.otherFace;
        const int end = corners[edge.face][(edge.edge + 1) % 3];
        const auto& other = corners[edge.otherFace];
        neighbours[edge.otherFace][std::ranges::find(other, end) - other.begin()] = edge.face;
    }
    return neighbours;
}

bool TakesPaint(const PaintSurface& surface, const ObjectFace& face, int texture) {
    return face.nt == texture && (!surface.onlySelected || face.mark != 0);
}

bool IsInPlane(const ObjectFace& face, const ObjectFace& first) {
    constexpr float sameDirection = 0.999f;
    return Vec3Dot(face.normal, first.normal) > sameDirection;
}

using Triangle = std::array<Vec2, 3>; // in texels

Triangle TexelsOfFace(const Object3D& mesh, const ObjectFace& face, const ImageBuffer& picture,
                      Vec2 shift) {
    Triangle texels;
    for (int corner = 0; corner < 3; corner++) {
        const ObjectVertex& vertex = mesh.vertices[Corner(face, corner)];
        texels[corner] = {(vertex.u - shift.x) * static_cast<float>(picture.width),
                          (vertex.v - shift.y) * static_cast<float>(picture.height)};
    }
    return texels;
}

// In the copy of the texture where its middle lies.
Triangle TexelsOfFace(const Object3D& mesh, const ObjectFace& face, const ImageBuffer& picture) {
    Vec2 middle;
    for (int corner = 0; corner < 3; corner++) {
        const ObjectVertex& vertex = mesh.vertices[Corner(face, corner)];
        middle += Vec2{vertex.u, vertex.v} * (1.0f / 3);
    }
    return TexelsOfFace(mesh, face, picture, {std::floor(middle.x), std::floor(middle.y)});
}

PictureRect BoxOf(const Triangle& texels) {
    const auto [left, right] = std::minmax({texels[0].x, texels[1].x, texels[2].x});
    const auto [top, bottom] = std::minmax({texels[0].y, texels[1].y, texels[2].y});
    const int x = TruncateToInt(std::floor(left - marginTexels));
    const int y = TruncateToInt(std::floor(top - marginTexels));
    // Faces that are far out don't overflow.
    const auto size = [](float from, float to) {
        return TruncateToInt(std::min(std::ceil(to - from + 2 * marginTexels) + 1, 1e8f));
    };
    return {x, y, size(left, right), size(top, bottom)};
}

PictureRect Overlap(const PictureRect& a, const PictureRect& b) {
    const int64_t left = std::max(a.x, b.x), top = std::max(a.y, b.y);
    const int64_t right = std::min(int64_t{a.x} + a.width, int64_t{b.x} + b.width);
    const int64_t bottom = std::min(int64_t{a.y} + a.height, int64_t{b.y} + b.height);
    return {static_cast<int>(left), static_cast<int>(top),
            static_cast<int>(std::max<int64_t>(right - left, 0)),
            static_cast<int>(std::max<int64_t>(bottom - top, 0))};
}

// Opens the texels whose middle lies in the triangle or less than the margin outside.
void OpenTriangle(PaintMask& mask, const Triangle& texels) {
    const PictureRect box = Overlap(BoxOf(texels), mask.area);
    const Vec2 ab = texels[1] - texels[0], ac = texels[2] - texels[0];
    const float turn = ab.x * ac.y - ab.y * ac.x < 0 ? -1.0f : 1.0f;
    // Of each edge the line a x + b y + c, which is positive inside, in texels.
    std::array<Vec3, 3> lines;
    for (int edge = 0; edge < 3; edge++) {
        const Vec2 from = texels[edge], way = texels[(edge + 1) % 3] - from;
        const float length = std::hypot(way.x, way.y);
        const Vec2 inward = length > 0 ? Vec2{-way.y, way.x} * (turn / length) : Vec2{};
        lines[edge] = {inward.x, inward.y, -(inward.x * from.x + inward.y * from.y)};
    }
    for (int y = box.y; y < box.y + box.height; y++) {
        uint8_t* row = mask.isOpen.data() + size_t{1} * (y - mask.area.y) * mask.area.width;
        for (int x = box.x; x < box.x + box.width; x++) {
            const float px = static_cast<float>(x) + 0.5f, py = static_cast<float>(y) + 0.5f;
            const bool isInside = std::ranges::all_of(lines, [&](const Vec3& line) {
                return line.x * px + line.y * py + line.z >= -marginTexels;
            });
            row[x - mask.area.x] |= isInside ? 1 : 0;
        }
    }
}

PaintMask ClosedMask(const PictureRect& area) {
    return {area, std::vector<uint8_t>(size_t{1} * area.width * area.height)};
}

// The small copies of a texture that distant faces show mix its texels, so a filled face would have
// a rim of the old colour. Texels that other faces show stay as they are.
void SpreadIntoEmptyTexels(PaintMask& mask, const Object3D& mesh, const std::vector<int>& faces,
                           const ImageBuffer& picture) {
    const std::unordered_set<int> own(faces.begin(), faces.end());
    PaintMask others = ClosedMask(mask.area);
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].nt == mesh.faces[faces.front()].nt && !own.contains(i)) {
            OpenTriangle(others, TexelsOfFace(mesh, mesh.faces[i], picture));
        }
    }
    const int width = mask.area.width, height = mask.area.height;
    for (int step = 0; step < spreadTexels; step++) {
        const std::vector<uint8_t> before = mask.isOpen;
        for (int y = 0; y < height; y++) {
            for (int x = 0; x < width; x++) {
                const int texel = y * width + x;
                const bool isBeside = (x > 0 && before[texel - 1] != 0) ||
                                      (x + 1 < width && before[texel + 1] != 0) ||
                                      (y > 0 && before[texel - width] != 0) ||
                                      (y + 1 < height && before[texel + width] != 0);
                mask.isOpen[texel] |= isBeside && others.isOpen[texel] == 0 ? 1 : 0;
            }
        }
    }
}

} // namespace

bool IsSurfaceOf(const PaintSurface& surface, const Object3D& mesh) {
    return surface.stamp == mesh.changed.Stamp() && surface.neighbours.size() == mesh.faces.size();
}

PaintSurface MakePaintSurface(const Object3D& mesh) {
    return {.stamp = mesh.changed.Stamp(),
            .mapNeighbours = NeighboursByVertex(mesh, true),
            .neighbours = NeighboursByVertex(mesh, false),
            .onlySelected = std::ranges::any_of(
                mesh.faces, [](const ObjectFace& face) { return face.mark != 0; })};
}

std::vector<int> FindCoplanarFaces(const PaintSurface& surface, const Object3D& mesh, int face) {
    const ObjectFace& first = mesh.faces[face];
    std::vector<int> found;
    if (!TakesPaint(surface, first, first.nt)) {
        return found;
    }
    found.push_back(face);
    std::unordered_set<int> seen = {face};
    for (size_t i = 0; i < found.size(); i++) {
        for (const int next : surface.neighbours[found[i]]) {
            if (next >= 0 && TakesPaint(surface, mesh.faces[next], first.nt) &&
                IsInPlane(mesh.faces[next], first) && seen.insert(next).second) {
                found.push_back(next);
            }
        }
    }
    return found;
}

Texel TexelOfMap(Vec2 map, int width, int height) {
    const auto texel = [](float value, int size) {
        const float part = value - std::floor(value); // NaN gives 0
        return std::clamp(TruncateToInt(part * static_cast<float>(size)), 0, size - 1);
    };
    return {texel(map.x, width), texel(map.y, height)};
}

PaintMask FindPaintMask(const PaintSurface& surface, const Object3D& mesh,
                        const PaintCentre& centre, const ImageBuffer& picture, int radius,
                        bool onlyCoplanar) {
    const Texel middle = TexelOfMap(centre.map, picture.width, picture.height);
    PaintMask mask = ClosedMask(ClippedToPicture(
        {middle.x - radius, middle.y - radius, 2 * radius + 1, 2 * radius + 1}, picture));
    const ObjectFace& first = mesh.faces[centre.face];
    if (!TakesPaint(surface, first, first.nt)) {
        return mask;
    }
    const Vec2 shift = {std::floor(centre.map.x), std::floor(centre.map.y)};
    std::vector<int> found = {centre.face};
    std::unordered_set<int> seen = {centre.face};
    for (size_t i = 0; i < found.size(); i++) {
        const Triangle texels = TexelsOfFace(mesh, mesh.faces[found[i]], picture, shift);
        const PictureRect shared = Overlap(BoxOf(texels), mask.area);
        if (shared.width == 0 || shared.height == 0) {
            continue;
        }
        OpenTriangle(mask, texels);
        for (const int next : surface.mapNeighbours[found[i]]) {
            if (next >= 0 && TakesPaint(surface, mesh.faces[next], first.nt) &&
                (!onlyCoplanar || IsInPlane(mesh.faces[next], first)) && seen.insert(next).second) {
                found.push_back(next);
            }
        }
    }
    return mask;
}

PaintMask MaskOfFaces(const Object3D& mesh, const std::vector<int>& faces,
                      const ImageBuffer& picture) {
    const PictureRect whole = {0, 0, picture.width, picture.height};
    std::vector<Triangle> triangles;
    int left = picture.width, top = picture.height, right = 0, bottom = 0;
    for (const int number : faces) {
        triangles.push_back(TexelsOfFace(mesh, mesh.faces[number], picture));
        const PictureRect box = Overlap(BoxOf(triangles.back()), whole);
        left = std::min(left, box.x);
        top = std::min(top, box.y);
        right = std::max(right, box.x + box.width);
        bottom = std::max(bottom, box.y + box.height);
    }
    const PictureRect around = {left - spreadTexels, top - spreadTexels,
                                std::max(right - left, 0) + 2 * spreadTexels,
                                std::max(bottom - top, 0) + 2 * spreadTexels};
    PaintMask mask = ClosedMask(Overlap(around, whole));
    for (const Triangle& triangle : triangles) {
        OpenTriangle(mask, triangle);
    }
    if (!faces.empty()) {
        SpreadIntoEmptyTexels(mask, mesh, faces, picture);
    }
    return mask;
}
