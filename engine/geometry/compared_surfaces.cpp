#include "engine/geometry/compared_surfaces.h"

#include <algorithm>
#include <cassert>
#include <span>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/world_mesh.h"

namespace {

// No place moves farther than this many times the distance, however sharp its corner is.
constexpr double farthestMove = 8;

// How a place has to move so that every plane that meets there moves by 1 along its normal, as far
// as that is possible.
Real3 FindMove(std::span<const Real3> normals) {
    Real3 move;
    constexpr int rounds = 16;
    for (int round = 0; round < rounds; round++) {
        bool settled = true;
        for (const Real3& normal : normals) {
            const double missing = 1 - Dot(normal, move);
            if (missing > 0.01) {
                move = move + normal * missing;
                settled = false;
            }
        }
        if (settled) {
            break;
        }
    }
    const double length = Length(move);
    return length > farthestMove ? move * (farthestMove / length) : move;
}

RoundingGrid MakeCommonGrid(const Surface& a, const Surface& b) {
    return MakeRoundingGrid(std::max(FarthestCoordinate(a), FarthestCoordinate(b)));
}

double MoveLength(const CrossingRules& rules, MovedSurface which) {
    return rules.moved == which ? rules.direction * rules.distance : 0;
}

} // namespace

GridSurface::GridSurface(const Surface& surface, const RoundingGrid& grid, double moveLength)
    : surface(surface), grid(grid), moveLength(moveLength) {
    if (moveLength != 0) {
        moved.resize(surface.positions.size());
        isMoved.resize(surface.positions.size());
    }
}

void GridSurface::Prepare(std::vector<char> wanted) {
    if (moveLength == 0) {
        return;
    }
    assert(wanted.size() == surface.positions.size());
    for (size_t i = 0; i < wanted.size(); i++) {
        wanted[i] = wanted[i] && !isMoved[i];
    }
    struct Corner {
        int place;
        Real3 normal;
    };
    const std::vector<Corner> corners = CollectInOrder<Corner>(
        static_cast<int>(surface.faces.size()), parallelGrain,
        [&](int begin, int end, std::vector<Corner>& found) {
            for (int i = begin; i < end; i++) {
                const FaceVertices& face = surface.faces[i];
                if (IsCollapsed(face) || !(wanted[face[0]] || wanted[face[1]] || wanted[face[2]])) {
                    continue;
                }
                const Real3 normal = NormalOf(surface, face);
                for (const int place : face) {
                    if (wanted[place]) {
                        found.push_back({place, normal});
                    }
                }
            }
        });
    std::vector<int> placeOfCorner;
    placeOfCorner.reserve(corners.size());
    for (const Corner& corner : corners) {
        placeOfCorner.push_back(corner.place);
    }
    const int placeCount = static_cast<int>(wanted.size());
    const GroupedItems<Real3> normals =
        GroupItems(placeOfCorner, placeCount, [&](int i) { return corners[i].normal; });
    ParallelFor(placeCount, parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (!normals[i].empty()) {
                moved[i] =
                    grid.Place(Real3(surface.positions[i]) + FindMove(normals[i]) * moveLength);
                isMoved[i] = 1;
            }
        }
    });
}

ComparedSurfaces::ComparedSurfaces(const Surface& surface, const Surface& cutter,
                                   const CrossingRules& rules)
    : surface(surface),
      cutter(cutter),
      surfaceGrid(surface, MakeCommonGrid(surface, cutter),
                  MoveLength(rules, MovedSurface::Surface)),
      cutterGrid(cutter, MakeCommonGrid(surface, cutter), MoveLength(rules, MovedSurface::Cutter)),
      tests(rules.moved),
      tolerance(rules.tolerance),
      margin(static_cast<float>(farthestMove * rules.distance + 2 * rules.tolerance)) {
    assert(rules.distance >= 0 && rules.tolerance >= 0);
}
