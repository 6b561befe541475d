#include "engine/modeller/painting/paint_surface.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <limits>
#include <unordered_set>
#include <utility>

#include "engine/math/segments.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "platform/basics/convert.h"
#include "platform/basics/hash.h"
#include "platform/basics/number_table.h"

namespace {

// So that the texture's filter finds no old colour along seams.
constexpr float marginTexels = 1.45f;
// The small copies of a texture that distant faces show mix its texels, so painted faces would have
// a rim of the old colour. The paint goes on so far beyond them where the texture is free.
constexpr float spreadTexels = 6;
constexpr int cellsPerSide = 64;       // of the grid that finds the faces around a brush
constexpr float wholeTexture = 1.001f; // faces with a larger map share texels
// A texture that is shown more often, as one that repeats on the ground, counts as full: the grid
// would grow without end.
constexpr float fullTexture = 4;

std::vector<std::array<int, 3>> NeighboursByVertex(const Object3D& mesh, bool withMap) {
    // Zeros of both signs are one place.
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value + 0.0f); };
    NumberTable numbers;
    int count = 0;
    std::vector<int> places;
    places.reserve(mesh.vertices.size());
    for (const ObjectVertex& v : mesh.vertices) {
        const uint64_t key = HashNumbers(bits(v.x), bits(v.y), bits(v.z), withMap ? bits(v.u) : 0,
                                         withMap ? bits(v.v) : 0);
        int& number = numbers[key];
        number = number < 0 ? count++ : number;
        places.push_back(number);
    }
    std::vector<std::array<int, 3>> corners;
    corners.reserve(mesh.faces.size());
    for (const ObjectFace& face : mesh.faces) {
        corners.push_back({places[face.n0], places[face.n1], places[face.n2]});
    }
    std::vector<std::array<int, 3>> neighbours(mesh.faces.size(), {-1, -1, -1});
    for (const SharedEdge& edge : FindSharedEdges(corners, count)) {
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

Triangle TexelsOfMap(const MapTriangle& map, const PictureShape& picture, Vec2 shift) {
    Triangle texels;
    for (int corner = 0; corner < 3; corner++) {
        texels[corner] = {(map[corner].x - shift.x) * static_cast<float>(picture.width),
                          (map[corner].y - shift.y) * static_cast<float>(picture.height)};
    }
    return texels;
}

// In the copy of the texture where its middle lies.
Triangle TexelsOfMap(const MapTriangle& map, const PictureShape& picture) {
    const Vec2 middle = (map[0] + map[1] + map[2]) * (1.0f / 3);
    return TexelsOfMap(map, picture, {std::floor(middle.x), std::floor(middle.y)});
}

// With the margin around it.
PictureRect BoxOf(const Triangle& texels, float margin) {
    const auto [left, right] = std::minmax({texels[0].x, texels[1].x, texels[2].x});
    const auto [top, bottom] = std::minmax({texels[0].y, texels[1].y, texels[2].y});
    const int x = TruncateToInt(std::floor(left - margin));
    const int y = TruncateToInt(std::floor(top - margin));
    // Faces that are far out don't overflow.
    const auto size = [margin](float from, float to) {
        return TruncateToInt(std::min(std::ceil(to - from + 2 * margin) + 1, 1e8f));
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

Vec2 NearestOnOutline(const Triangle& texels, Vec2 point) {
    const auto flat = [](Vec2 p) { return Vec3{p.x, p.y, 0}; };
    Vec2 nearest;
    float shortest = std::numeric_limits<float>::max();
    for (int edge = 0; edge < 3; edge++) {
        const Vec3 place =
            NearestOnSegment(flat(point), flat(texels[edge]), flat(texels[(edge + 1) % 3]));
        const float distance = Vec3LengthSquared(flat(point) - place);
        if (distance < shortest) {
            shortest = distance;
            nearest = {place.x, place.y};
        }
    }
    return nearest;
}

// 0 where the map goes on over every edge: the texels beside the face are those of its neighbours.
// A mirrored map may be folded along an edge.
float MarginOf(const PaintSurface& surface, const Object3D& mesh, int number, float margin) {
    const ObjectFace& face = mesh.faces[number];
    const float area = MapAreaOf(VertexMaps(mesh, face));
    const bool goesOn = std::ranges::all_of(surface.mapNeighbours[number], [&](int next) {
        return next >= 0 && mesh.faces[next].nt == face.nt &&
               MapAreaOf(VertexMaps(mesh, mesh.faces[next])) * area > 0;
    });
    return goesOn ? 0 : margin;
}

// visit(place in the area, point, distance) for the texels of the box whose middle lies in the
// triangle or at most the margin outside. The point is the one of the triangle next to that middle,
// and the distance, in texels, is 0 inside.
template <typename Function>
void VisitTriangle(const PictureRect& area, const PictureRect& box, const Triangle& texels,
                   float margin, Function visit) {
    constexpr float rounding = 0.01f; // a middle on the edge between two faces lies in both
    const Vec2 ab = texels[1] - texels[0], ac = texels[2] - texels[0];
    const float size = ab.x * ac.y - ab.y * ac.x;
    const float turn = size < 0 ? -1.0f : 1.0f;
    // Of each edge the line a x + b y + c, which is positive inside, in texels.
    std::array<Vec3, 3> lines;
    for (int edge = 0; edge < 3; edge++) {
        const Vec2 from = texels[edge], way = texels[(edge + 1) % 3] - from;
        const float length = std::hypot(way.x, way.y);
        const Vec2 inward = length > 0 ? Vec2{-way.y, way.x} * (turn / length) : Vec2{};
        lines[edge] = {inward.x, inward.y, -(inward.x * from.x + inward.y * from.y)};
    }
    for (int y = box.y; y < box.y + box.height; y++) {
        const size_t row = size_t{1} * (y - area.y) * area.width;
        for (int x = box.x; x < box.x + box.width; x++) {
            const Vec2 middle = {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
            float depth = 0;
            for (const Vec3& line : lines) {
                depth = std::min(depth, line.x * middle.x + line.y * middle.y + line.z);
            }
            if (depth >= -rounding && std::abs(size) > 0) {
                visit(row + x - area.x, middle, 0.0f);
            } else if (depth >= -margin) {
                const Vec2 nearest = NearestOnOutline(texels, middle);
                const float distance = Vec2Length(middle - nearest);
                if (distance <= margin) {
                    visit(row + x - area.x, nearest, distance);
                }
            }
        }
    }
}

// A mask that is being made.
struct MaskDraft {
    PaintMask mask;
    std::vector<float> distances; // of each texel to the painted faces
};

MaskDraft ClosedMask(const PictureRect& area) {
    const size_t size = size_t{1} * area.width * area.height;
    return {{area, std::vector<uint8_t>(size), {}},
            std::vector<float>(size, std::numeric_limits<float>::max())};
}

void OpenTriangle(MaskDraft& draft, const Triangle& texels, float margin) {
    const PictureRect& area = draft.mask.area;
    VisitTriangle(area, Overlap(BoxOf(texels, margin), area), texels, margin,
                  [&](size_t place, Vec2, float distance) {
                      draft.mask.isOpen[place] = 1;
                      draft.distances[place] = std::min(draft.distances[place], distance);
                  });
}

// Numbers of the parts that show texels of the area or beside it, and of some more.
std::vector<int> FindPartsAround(const ShownParts& shown, const PictureRect& area,
                                 const PictureShape& picture) {
    std::vector<int> parts;
    constexpr int reach = static_cast<int>(spreadTexels);
    const auto cellOf = [](int texel, int size) {
        return static_cast<int>(int64_t{std::clamp(texel, 0, size - 1)} * cellsPerSide / size);
    };
    const int left = cellOf(area.x - reach, picture.width);
    const int right = cellOf(area.x + area.width + reach, picture.width);
    const int bottom = cellOf(area.y + area.height + reach, picture.height);
    for (int row = cellOf(area.y - reach, picture.height); row <= bottom; row++) {
        for (int column = left; column <= right; column++) {
            const std::vector<int>& cell = shown.cells[row * cellsPerSide + column];
            parts.insert(parts.end(), cell.begin(), cell.end());
        }
    }
    std::ranges::sort(parts);
    parts.erase(std::unique(parts.begin(), parts.end()), parts.end());
    return parts;
}

// Around the open texels beside the painted faces.
PictureRect FindOpenMargin(const MaskDraft& draft) {
    const PictureRect& area = draft.mask.area;
    int left = area.width, right = 0, top = area.height, bottom = 0;
    for (int y = 0; y < area.height; y++) {
        for (int x = 0; x < area.width; x++) {
            const size_t place = size_t{1} * y * area.width + x;
            if (draft.mask.isOpen[place] != 0 && draft.distances[place] > 0) {
                left = std::min(left, x);
                right = std::max(right, x + 1);
                top = std::min(top, y);
                bottom = y + 1;
            }
        }
    }
    return {area.x + left, area.y + top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

// Texels farther from the painted faces than `kept` belong to a part that lies nearer.
void CloseTexelsOf(const ShownParts& shown, int texture, float kept, const PictureRect& margin,
                   const PictureShape& picture, MaskDraft& draft) {
    const auto area = shown.mapAreas.find(texture);
    if (area == shown.mapAreas.end()) {
        return;
    }
    if (area->second > fullTexture) {
        for (size_t i = 0; i < draft.distances.size(); i++) {
            draft.mask.isOpen[i] &= draft.distances[i] > kept ? 0 : 1;
        }
        return;
    }
    for (const int number : FindPartsAround(shown, margin, picture)) {
        const ShownPart& part = shown.parts[number];
        if (part.texture != texture) {
            continue;
        }
        const Triangle texels = TexelsOfMap(part.map, picture);
        VisitTriangle(draft.mask.area, Overlap(BoxOf(texels, spreadTexels), margin), texels,
                      spreadTexels, [&](size_t place, Vec2, float distance) {
                          const float own = draft.distances[place];
                          draft.mask.isOpen[place] &= own > kept && own > distance ? 0 : 1;
                      });
    }
}

PaintMask WithoutTexelsOfOthers(MaskDraft draft, const PaintSurface& surface, int texture,
                                const PictureShape& picture) {
    const PictureRect margin = FindOpenMargin(draft);
    if (margin.width > 0) {
        CloseTexelsOf(surface.own, texture, 0, margin, picture, draft);
        // Where objects share texels, the filter still needs the margin.
        CloseTexelsOf(surface.others, texture, marginTexels, margin, picture, draft);
    }
    return std::move(draft.mask);
}

// ---- Round on the object

// How far one texel to the right and one down lead on the object.
struct TexelWays {
    Vec3 right, down;
};

// Nothing: the face's map or the face has no area.
std::optional<TexelWays> FindTexelWays(const Object3D& mesh, const ObjectFace& face,
                                       const PictureShape& picture) {
    const Triangle texels = TexelsOfMap(VertexMaps(mesh, face), picture, {});
    const Vec2 b = texels[1] - texels[0], c = texels[2] - texels[0];
    const Vec3 first = Position(mesh.vertices[face.n0]);
    const Vec3 wayB = Position(mesh.vertices[face.n1]) - first;
    const Vec3 wayC = Position(mesh.vertices[face.n2]) - first;
    const float area = b.x * c.y - b.y * c.x;
    if (!(std::abs(area) > TINY_EPSILON) || !(Vec3Length(Cross(wayB, wayC)) > 0)) {
        return std::nullopt;
    }
    return TexelWays{(wayB * c.y - wayC * b.y) * (1 / area),
                     (wayC * b.x - wayB * c.x) * (1 / area)};
}

// In the mean, on a texture of which each texel shows up once. 0: there are others.
float TexelsPerUnit(const PaintSurface& surface, int texture, const PictureShape& picture) {
    const auto use = surface.textureUses.find(texture);
    if (use == surface.textureUses.end() || !(use->second.mapArea <= wholeTexture) ||
        !(use->second.surfaceArea > 0)) {
        return 0;
    }
    const float texels = static_cast<float>(picture.width) * static_cast<float>(picture.height);
    return static_cast<float>(std::sqrt(use->second.mapArea * texels / use->second.surfaceArea));
}

// The two vectors of the plane of a and b whose products with them are 1 and 0, and 0 and 1.
std::array<Vec3, 2> DualVectors(const Vec3& a, const Vec3& b) {
    const Vec3 normal = Cross(a, b);
    const float square = Vec3Dot(normal, normal);
    return {Cross(b, normal) * (1 / square), Cross(normal, a) * (1 / square)};
}

struct RoundBrush {
    Vec3 middle;
    float radius = 0; // in units of the object
};

// Where the brush may touch the face's texels, and how they lie around its middle.
struct ReachedFace {
    Triangle texels;
    float margin = 0;
    PictureRect box;
    Vec3 first, right, down; // of texel 0, 0, and on to the next ones
};

std::optional<ReachedFace> ReachFace(const PaintSurface& surface, const Object3D& mesh, int number,
                                     const RoundBrush& brush, const PictureShape& picture) {
    const ObjectFace& face = mesh.faces[number];
    const std::optional<TexelWays> ways = FindTexelWays(mesh, face, picture);
    if (!ways) {
        return std::nullopt;
    }
    ReachedFace reached = {.texels = TexelsOfMap(VertexMaps(mesh, face), picture),
                           .margin = MarginOf(surface, mesh, number, spreadTexels),
                           .right = ways->right,
                           .down = ways->down};
    const Vec2 corner = reached.texels[0];
    reached.first = Position(mesh.vertices[face.n0]) - brush.middle - reached.right * corner.x -
                    reached.down * corner.y;
    const auto [toRight, toDown] = DualVectors(reached.right, reached.down);
    const Vec2 middle = {-Vec3Dot(toRight, reached.first), -Vec3Dot(toDown, reached.first)};
    const Vec2 reach = Vec2{Vec3Length(toRight), Vec3Length(toDown)} * brush.radius;
    reached.box = Overlap(BoxOf(reached.texels, reached.margin),
                          BoxOf({middle - reach, middle + reach, middle}, reached.margin));
    reached.box = Overlap(reached.box, {0, 0, picture.width, picture.height});
    return reached;
}

// The faces that the brush reaches from the first one over any edge.
std::vector<int> FindFacesAround(const PaintSurface& surface, const Object3D& mesh, int first,
                                 const RoundBrush& brush, bool onlyCoplanar) {
    constexpr float turnedAway = -0.1f; // thin things aren't painted on both sides
    const ObjectFace& hit = mesh.faces[first];
    std::vector<int> found = {first};
    std::unordered_set<int> seen = {first};
    for (size_t i = 0; i < found.size(); i++) {
        const int number = found[i];
        for (int edge = 0; edge < 3; edge++) {
            const int next = surface.neighbours[number][edge];
            if (next < 0 || seen.contains(next) || !TakesPaint(surface, mesh.faces[next], hit.nt) ||
                Vec3Dot(mesh.faces[next].normal, hit.normal) < turnedAway ||
                (onlyCoplanar && !IsInPlane(mesh.faces[next], hit))) {
                continue;
            }
            const auto corner = [&](int place) {
                return Position(mesh.vertices[Corner(mesh.faces[number], place % 3)]);
            };
            if (DistanceToSegment(brush.middle, corner(edge), corner(edge + 1)) < brush.radius) {
                seen.insert(next);
                found.push_back(next);
            }
        }
    }
    return found;
}

// Faces whose maps hang together share a mask: their margins overlap, and are painted once.
MaskDraft MaskOfPart(const std::vector<ReachedFace>& part, float radius) {
    PictureRect area = part.front().box;
    for (const ReachedFace& face : part) {
        area = Union(area, face.box);
    }
    MaskDraft draft = ClosedMask(area);
    PaintMask& mask = draft.mask;
    mask.nearness.resize(mask.isOpen.size());
    for (const ReachedFace& face : part) {
        const auto open = [&](size_t place, Vec2 texel, float distance) {
            if (distance > draft.distances[place]) {
                return;
            }
            // Beyond the face's edge it is as at the edge.
            const Vec3 way = face.first + face.right * texel.x + face.down * texel.y;
            const float nearness = 1 - Vec3Length(way) / radius;
            const bool isNearer = distance < draft.distances[place];
            mask.nearness[place] = isNearer ? nearness : std::max(mask.nearness[place], nearness);
            mask.isOpen[place] = mask.nearness[place] > 0 ? 1 : 0;
            draft.distances[place] = distance;
        };
        VisitTriangle(area, face.box, face.texels, face.margin, open);
    }
    return draft;
}

std::vector<PaintMask> MasksOfRoundBrush(const PaintSurface& surface, const Object3D& mesh,
                                         int first, const RoundBrush& brush,
                                         const PictureShape& picture, bool onlyCoplanar) {
    const std::vector<int> around = FindFacesAround(surface, mesh, first, brush, onlyCoplanar);
    std::unordered_set<int> waiting(around.begin(), around.end());
    std::vector<PaintMask> masks;
    for (const int seed : around) {
        if (waiting.erase(seed) == 0) {
            continue;
        }
        std::vector<int> part = {seed};
        std::vector<ReachedFace> reached;
        for (size_t i = 0; i < part.size(); i++) {
            const std::optional<ReachedFace> face =
                ReachFace(surface, mesh, part[i], brush, picture);
            if (face && face->box.width > 0 && face->box.height > 0) {
                reached.push_back(*face);
            }
            for (const int next : surface.mapNeighbours[part[i]]) {
                if (waiting.erase(next) != 0) {
                    part.push_back(next);
                }
            }
        }
        if (!reached.empty()) {
            masks.push_back(WithoutTexelsOfOthers(MaskOfPart(reached, brush.radius), surface,
                                                  mesh.faces[first].nt, picture));
        }
    }
    return masks;
}

// ---- Round on the texture

PaintMask MaskOnTexture(const PaintSurface& surface, const Object3D& mesh,
                        const PaintCentre& centre, const PictureShape& picture, int radius,
                        bool onlyCoplanar) {
    const ObjectFace& first = mesh.faces[centre.face];
    const Texel middle = TexelOfMap(centre.map, picture.width, picture.height);
    MaskDraft draft =
        ClosedMask(Overlap({middle.x - radius, middle.y - radius, 2 * radius + 1, 2 * radius + 1},
                           {0, 0, picture.width, picture.height}));
    const Vec2 shift = {std::floor(centre.map.x), std::floor(centre.map.y)};
    std::vector<int> found = {centre.face};
    std::unordered_set<int> seen = {centre.face};
    for (size_t i = 0; i < found.size(); i++) {
        const Triangle texels = TexelsOfMap(VertexMaps(mesh, mesh.faces[found[i]]), picture, shift);
        const PictureRect shared = Overlap(BoxOf(texels, marginTexels), draft.mask.area);
        if (shared.width == 0 || shared.height == 0) {
            continue;
        }
        OpenTriangle(draft, texels, MarginOf(surface, mesh, found[i], marginTexels));
        for (const int next : surface.mapNeighbours[found[i]]) {
            if (next >= 0 && TakesPaint(surface, mesh.faces[next], first.nt) &&
                (!onlyCoplanar || IsInPlane(mesh.faces[next], first)) && seen.insert(next).second) {
                found.push_back(next);
            }
        }
    }
    return std::move(draft.mask);
}

void AddToGrid(ShownParts& shown, const ShownPart& part) {
    const int number = static_cast<int>(shown.parts.size());
    shown.parts.push_back(part);
    const Triangle corners = TexelsOfMap(part.map, ImageBuffer{{}, cellsPerSide, cellsPerSide});
    const PictureRect box = Overlap(BoxOf(corners, 0), {0, 0, cellsPerSide, cellsPerSide});
    for (int row = box.y; row < box.y + box.height; row++) {
        for (int column = box.x; column < box.x + box.width; column++) {
            shown.cells[row * cellsPerSide + column].push_back(number);
        }
    }
}

} // namespace

bool IsSurfaceOf(const PaintSurface& surface, const Object3D& mesh) {
    return surface.stamp == mesh.changed.Stamp() && surface.neighbours.size() == mesh.faces.size();
}

PaintSurface MakePaintSurface(const Object3D& mesh) {
    assert(IsSoundMesh(mesh));
    PaintSurface surface = {.stamp = mesh.changed.Stamp(),
                            .mapNeighbours = NeighboursByVertex(mesh, true),
                            .neighbours = NeighboursByVertex(mesh, false)};
    for (const ObjectFace& face : mesh.faces) {
        const auto [first, second, third] = FaceCorners(mesh, face);
        TextureUse& use = surface.textureUses[face.nt];
        use.mapArea += std::abs(MapAreaOf(VertexMaps(mesh, face)));
        use.surfaceArea += Vec3Length(Cross(second - first, third - first)) / 2;
        surface.onlySelected |= face.mark != 0;
    }
    surface.own = FindShownParts(surface, std::array{&mesh});
    return surface;
}

ShownParts FindShownParts(const PaintSurface& surface, std::span<const Object3D* const> objects) {
    ShownParts shown;
    shown.cells.resize(size_t{1} * cellsPerSide * cellsPerSide);
    NumberTable known; // the leaves of a wood all show the same part
    for (const Object3D* object : objects) {
        for (const ObjectFace& face : object->faces) {
            if (!surface.textureUses.contains(face.nt)) {
                continue;
            }
            float& area = shown.mapAreas[face.nt];
            if (area > fullTexture) {
                continue;
            }
            const MapTriangle map = VertexMaps(*object, face);
            const auto bits = std::bit_cast<std::array<uint32_t, 6>>(map);
            const uint64_t key =
                HashNumbers(face.nt, bits[0], bits[1], bits[2], bits[3], bits[4], bits[5]);
            if (std::exchange(known[key], 1) != 1) {
                area += std::abs(MapAreaOf(map));
                AddToGrid(shown, {face.nt, map});
            }
        }
    }
    return shown;
}

bool HasFreeTexels(const PaintSurface& surface, int texture) {
    return std::ranges::all_of(std::array{&surface.own, &surface.others}, [&](const auto* shown) {
        const auto area = shown->mapAreas.find(texture);
        return area == shown->mapAreas.end() || area->second <= fullTexture;
    });
}

std::vector<int> FindCoplanarFaces(const PaintSurface& surface, const Object3D& mesh, int face) {
    assert(IsSurfaceOf(surface, mesh));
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
    assert(width > 0 && height > 0);
    const auto texel = [](float value, int size) {
        const float part = value - std::floor(value); // NaN gives 0
        return std::clamp(TruncateToInt(part * static_cast<float>(size)), 0, size - 1);
    };
    return {texel(map.x, width), texel(map.y, height)};
}

std::vector<PaintMask> FindPaintMasks(const PaintSurface& surface, const Object3D& mesh,
                                      const PaintCentre& centre, const PictureShape& picture,
                                      int radius, bool onlyCoplanar) {
    assert(IsSurfaceOf(surface, mesh) && picture.width > 0 && picture.height > 0);
    const ObjectFace& first = mesh.faces[centre.face];
    if (!TakesPaint(surface, first, first.nt)) {
        return {};
    }
    const float texelsPerUnit = TexelsPerUnit(surface, first.nt, picture);
    const std::optional<TexelWays> ways = FindTexelWays(mesh, first, picture);
    if (texelsPerUnit > 0 && ways) {
        const ObjectVertex& corner = mesh.vertices[first.n0];
        const Vec2 texels = {(centre.map.x - corner.u) * static_cast<float>(picture.width),
                             (centre.map.y - corner.v) * static_cast<float>(picture.height)};
        const RoundBrush brush = {Position(corner) + ways->right * texels.x + ways->down * texels.y,
                                  static_cast<float>(radius) / texelsPerUnit};
        return MasksOfRoundBrush(surface, mesh, centre.face, brush, picture, onlyCoplanar);
    }
    return {MaskOnTexture(surface, mesh, centre, picture, radius, onlyCoplanar)};
}

std::optional<BrushWays> FindBrushWays(const PaintSurface& surface, const Object3D& mesh, int face,
                                       const PictureShape& picture) {
    const std::optional<TexelWays> ways = FindTexelWays(mesh, mesh.faces[face], picture);
    const float texelsPerUnit = TexelsPerUnit(surface, mesh.faces[face].nt, picture);
    if (!ways) {
        return std::nullopt;
    }
    if (texelsPerUnit == 0) {
        return BrushWays{ways->right, ways->down};
    }
    Vec3 right = ways->right, down = Cross(Cross(right, ways->down), right);
    Vec3Normalize(right);
    Vec3Normalize(down);
    return BrushWays{right * (1 / texelsPerUnit), down * (1 / texelsPerUnit)};
}

PaintMask MaskOfFaces(const PaintSurface& surface, const Object3D& mesh,
                      const std::vector<int>& faces, const PictureShape& picture) {
    if (faces.empty()) {
        return {};
    }
    const PictureRect whole = {0, 0, picture.width, picture.height};
    std::vector<Triangle> triangles;
    PictureRect area;
    for (const int face : faces) {
        triangles.push_back(TexelsOfMap(VertexMaps(mesh, mesh.faces[face]), picture));
        const PictureRect box = Overlap(BoxOf(triangles.back(), spreadTexels), whole);
        area = triangles.size() == 1 ? box : Union(area, box);
    }
    MaskDraft draft = ClosedMask(Overlap(area, whole));
    for (size_t i = 0; i < faces.size(); i++) {
        OpenTriangle(draft, triangles[i], MarginOf(surface, mesh, faces[i], spreadTexels));
    }
    return WithoutTexelsOfOthers(std::move(draft), surface, mesh.faces[faces.front()].nt, picture);
}
