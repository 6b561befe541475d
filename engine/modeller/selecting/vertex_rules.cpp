#include "engine/modeller/selecting/vertex_rules.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>

#include "engine/math/axes.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_grid.h"
#include "engine/mesh/vertex_places.h"
#include "engine/modeller/selecting/selection_queries.h"
#include "platform/jobs/jobs.h"

namespace {

using Flags = std::vector<char>;

// Points by their place.
class NearPoints {
public:
    NearPoints(std::vector<Vec3> places, float distance)
        : points(std::move(places)), reach(distance) {
        BuildPointGrid(grid, points, reach);
    }

    // Whether visit(number) holds for any point closer than the distance.
    template <typename Visit>
    bool Any(const Vec3& place, Visit visit) const {
        const auto range = [&](float offset, int count) {
            const float low = (offset - reach) / grid.cellSize,
                        high = (offset + reach) / grid.cellSize;
            // Also false for what is no number.
            if (!(high >= 0 && low <= static_cast<float>(count))) {
                return std::array{0, -1};
            }
            return std::array{std::max(static_cast<int>(std::max(low, 0.0f)), 0),
                              static_cast<int>(std::min(high, static_cast<float>(count - 1)))};
        };
        const Vec3 offset = place - grid.min;
        const auto [x0, x1] = range(offset.x, grid.nx);
        const auto [y0, y1] = range(offset.y, grid.ny);
        const auto [z0, z1] = range(offset.z, grid.nz);
        for (int z = z0; z <= z1; z++) {
            for (int y = y0; y <= y1; y++) {
                for (int x = std::min(x0, grid.nx - 1); x <= x1; x++) {
                    for (const int number : grid.cells[x + grid.nx * (y + grid.ny * z)]) {
                        const Vec3 way = points[number] - place;
                        if (Vec3Dot(way, way) < reach * reach && visit(number)) {
                            return true;
                        }
                    }
                }
            }
        }
        return false;
    }
    bool Any(const Vec3& place) const {
        return Any(place, [](int) { return true; });
    }

private:
    std::vector<Vec3> points;
    float reach;
    PointGrid grid;
};

std::vector<Vec3> SelectedPlaces(const Object3D& object) {
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : object.vertices) {
        if (vertex.keyFlag != 0) {
            places.push_back(Position(vertex));
        }
    }
    return places;
}

// Those that lie close to one of the places.
Flags FindVerticesNear(const Object3D& object, std::vector<Vec3> places, float distance) {
    Flags isNear(object.vertices.size());
    if (places.empty()) {
        return isNear;
    }
    const NearPoints points(std::move(places), distance);
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            isNear[i] = points.Any(Position(object.vertices[i])) ? 1 : 0;
        }
    });
    return isNear;
}

// In small objects less than the usual one, so that their vertices stay apart.
float SamePlaceDistance(const Object3D& object) {
    constexpr float partOfRadius = 1e-4f;
    return std::min(std::sqrt(TINY_EPSILON), ObjectRadius(object) * partOfRadius);
}

Flags FindCloseVertices(const Object3D& object) {
    if (object.faces.empty()) {
        constexpr float partOfRadius = 1.0f / 128;
        Flags isClose =
            FindVerticesNear(object, SelectedPlaces(object), ObjectRadius(object) * partOfRadius);
        for (int i = 0; i < VertexCount(object); i++) {
            isClose[i] = object.vertices[i].keyFlag != 0 ? 0 : isClose[i];
        }
        return isClose;
    }
    const Flags isThere =
        FindVerticesNear(object, SelectedPlaces(object), SamePlaceDistance(object));
    Flags isClose(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            if (isThere[Corner(face, corner)] != 0) {
                isClose[Corner(face, (corner + 1) % 3)] = 1;
                isClose[Corner(face, (corner + 2) % 3)] = 1;
            }
        }
    }
    return isClose;
}

void SelectVertices(Object3D& object, const Flags& isChosen) {
    assert(isChosen.size() == object.vertices.size());
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag = isChosen[i];
    }
    object.changed = true;
}

void AddVertices(Object3D& object, const Flags& isChosen) {
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag = isChosen[i] != 0 ? 1 : object.vertices[i].keyFlag;
    }
    object.changed = true;
}

// Of the open edges for which takes(face, a, b) holds.
template <typename Takes>
Flags FindBorderVertices(const Object3D& object, Takes takes) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object); // keeps the stored tags
    BuildFaceNeighboursWelded(*copy);
    Flags isBorder(object.vertices.size());
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = copy->faces[i];
        for (int edge = 0; edge < 3; edge++) {
            const int a = Corner(face, edge), b = Corner(face, (edge + 1) % 3);
            if (face.neighbour[edge] < 0 && takes(i, a, b)) {
                isBorder[a] = isBorder[b] = 1;
            }
        }
    }
    return isBorder;
}

// With all vertices at their places. Where a seam of the map meets a border, only some of them end
// an open edge: the mesh would tear there when the border moves.
Flags WithTwins(const Object3D& object, const Flags& isChosen) {
    const std::vector<int> places = FindVertexPlaces(object);
    Flags isPlaceChosen(isChosen.size()), result(isChosen.size());
    for (size_t i = 0; i < places.size(); i++) {
        isPlaceChosen[places[i]] |= isChosen[i];
    }
    for (size_t i = 0; i < places.size(); i++) {
        result[i] = isPlaceChosen[places[i]];
    }
    return result;
}

} // namespace

void SelectSymmetricVertices(Object3D& object, int axis) {
    assert(axis == 0 || axis == 2);
    constexpr float partOfRadius = 0.01f / 4;
    std::vector<Vec3> images = SelectedPlaces(object);
    for (Vec3& image : images) {
        AxisValue(image, axis) *= -1;
    }
    Flags isImage =
        FindVerticesNear(object, std::move(images), ObjectRadius(object) * partOfRadius);
    for (int i = 0; i < VertexCount(object); i++) {
        isImage[i] = object.vertices[i].keyFlag != 0 ? 0 : isImage[i];
    }
    SelectVertices(object, isImage);
}

void SelectCoincidingVertices(Object3D& object) {
    AddVertices(object,
                FindVerticesNear(object, SelectedPlaces(object), SamePlaceDistance(object)));
}

void SelectJustCloseVertices(Object3D& object) {
    AddVertices(object, FindCloseVertices(object));
}

void SelectOnlyCloseVertices(Object3D& object) {
    Flags isClose = FindCloseVertices(object);
    for (int i = 0; i < VertexCount(object); i++) {
        isClose[i] = object.vertices[i].keyFlag != 0 ? 0 : isClose[i];
    }
    SelectVertices(object, isClose);
}

void KeepOnlyBorderEdgeVertices(Object3D& object) {
    Flags isKept =
        WithTwins(object, FindBorderVertices(object, [&](int, int a, int b) {
                      return object.vertices[a].keyFlag != 0 && object.vertices[b].keyFlag != 0;
                  }));
    for (int i = 0; i < VertexCount(object); i++) {
        isKept[i] = object.vertices[i].keyFlag != 0 ? isKept[i] : 0;
    }
    SelectVertices(object, isKept);
}

float SelectedVerticesExtent(const Object3D& object) {
    const std::vector<Vec3> places = SelectedPlaces(object);
    float longest = 0;
    for (int axis = 0; axis < 3 && !places.empty(); axis++) {
        const auto coordinate = [axis](const Vec3& place) { return AxisValue(place, axis); };
        const auto [least, most] = std::ranges::minmax_element(places, {}, coordinate);
        longest = std::max(longest, coordinate(*most) - coordinate(*least));
    }
    return longest;
}

void SelectUnclosed(Object3D& object, const OpenEdgeOptions& options) {
    std::optional<FacesAtPlaces> faces;
    if (options.strict) {
        faces.emplace(object, SamePlaceDistance(object));
    }
    const auto isBorder = [&](int face, int a, int b) {
        return !faces || IsBorderEdge(object, Position(object.vertices[a]),
                                      Position(object.vertices[b]), face, faces->AtEither(a, b));
    };
    const Flags isChosen = FindBorderVertices(object, [&](int face, int a, int b) {
        return (!options.ofSelectedFaces || object.faces[face].mark != 0) && isBorder(face, a, b);
    });
    SelectVertices(object, options.ofSelectedFaces ? isChosen : WithTwins(object, isChosen));
}

void CloseSelectedFaces(Object3D& object, float factor) {
    assert(factor >= 0);
    std::vector<Vec3> centres, selectedCentres;
    double distances = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        const Vec3 centre = (a + b + c) * (1.0f / 3);
        distances += Vec3Length(a - centre) + Vec3Length(b - centre) + Vec3Length(c - centre);
        centres.push_back(centre);
        if (face.mark != 0) {
            selectedCentres.push_back(centre);
        }
    }
    Flags isClose(object.vertices.size());
    if (!selectedCentres.empty()) {
        const double mean = distances / (3 * static_cast<double>(centres.size()));
        const NearPoints points(std::move(selectedCentres),
                                static_cast<float>(mean * std::sqrt(factor)));
        for (int i = 0; i < FaceCount(object); i++) {
            const ObjectFace& face = object.faces[i];
            if (face.mark == 0 && points.Any(centres[i])) {
                isClose[face.n0] = isClose[face.n1] = isClose[face.n2] = 1;
            }
        }
    }
    SelectVertices(object, isClose);
}

void SelectSameFromSelected(Object3D& object, float distance, bool full) {
    constexpr float oppositeCosine = -0.9f, perpendicularCosine = 0.1f;
    std::vector<Vec3> places;
    for (const ObjectVertex& vertex : object.vertices) {
        places.push_back(Position(vertex));
    }
    Flags isSame(object.vertices.size());
    if (!places.empty() && distance > 0) {
        const NearPoints points(std::move(places), distance);
        ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const ObjectVertex& vertex = object.vertices[i];
                bool hasOpposite = false, hasPerpendicular = !full;
                isSame[i] = points.Any(Position(vertex), [&](int other) {
                    const float cosine = Vec3Dot(vertex.normal, object.vertices[other].normal);
                    hasOpposite |= cosine < oppositeCosine;
                    hasPerpendicular |= other != i && std::abs(cosine) < perpendicularCosine;
                    return hasOpposite && hasPerpendicular;
                });
            }
        });
    }
    SelectVertices(object, isSame);
}

void SelectVerticesByMapV(Object3D& object, bool up, bool wide) {
    const float border = wide ? 0.25f : 0.05f;
    for (ObjectVertex& vertex : object.vertices) {
        if (up ? vertex.v > 1 - border : vertex.v < border) {
            vertex.keyFlag = 1;
        }
    }
    object.changed = true;
}
