#include "engine/geometry/surface_sides.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <limits>
#include <numeric>
#include <utility>

#include "engine/geometry/box_tree.h"

namespace {

// Places that the crossing line doesn't part. Any thread may join them; the lowest place of a group
// stands for it.
class PlaceGroups {
public:
    explicit PlaceGroups(int placeCount) : parents(placeCount) {
        ParallelFor(placeCount, parallelGrain, [&](int begin, int end) {
            std::iota(parents.begin() + begin, parents.begin() + end, begin);
        });
    }

    int Find(int place) {
        for (;;) {
            const int parent = At(place).load(std::memory_order_relaxed);
            if (parent == place) {
                return place;
            }
            const int next = At(parent).load(std::memory_order_relaxed);
            At(place).store(next, std::memory_order_relaxed);
            place = next;
        }
    }

    void Join(int a, int b) {
        for (;;) {
            a = Find(a);
            b = Find(b);
            if (a == b) {
                return;
            }
            if (a < b) {
                std::swap(a, b);
            }
            int expected = a;
            if (At(a).compare_exchange_strong(expected, b, std::memory_order_relaxed)) {
                return;
            }
        }
    }

private:
    std::atomic_ref<int> At(int place) { return std::atomic_ref<int>(parents[place]); }

    PackedArray<int> parents;
};

// Spreads what is known of a few places over the surface: an edge changes sides as often as it goes
// through the cutter.
class SideSpreader {
public:
    SideSpreader(const Surface& surface, const SurfaceCrossing& crossing)
        : surface(surface), groups(static_cast<int>(surface.positions.size())) {
        std::vector<char> isCrossed(surface.faces.size());
        for (const CrossingSeam& seam : crossing.seams) {
            isCrossed[seam.face] = 1;
        }
        JoinUncrossedFaces(isCrossed);
        for (size_t i = 0; i < isCrossed.size(); i++) {
            if (isCrossed[i]) {
                AddCrossedFace(surface.faces[i], crossing.edgePoints);
            }
        }
        for (Link& link : links) {
            link = {groups.Find(link.from), groups.Find(link.to), link.step};
        }
        std::sort(links.begin(), links.end(),
                  [](const Link& a, const Link& b) { return a.from < b.from; });

        relative.resize(surface.positions.size());
        seedOf.assign(surface.positions.size(), -1);
        for (const int group : FindUsedGroups()) {
            if (seedOf[group] < 0) {
                SpreadFrom(group);
                seeds.push_back(group);
            }
        }
        // Whichever way round: the cutter is closed.
        assert(std::ranges::all_of(links, [&](const Link& link) {
            return relative[link.to] == relative[link.from] + link.step;
        }));
    }

    // Places whose sides have to be found, one for each part of the surface.
    const std::vector<int>& Seeds() const { return seeds; }

    // Takes how often each seed lies behind the cutter, and gives the same for all places.
    PackedArray<int> Spread(const std::vector<int>& behindOfSeed) {
        PackedArray<int> behind(surface.positions.size());
        ParallelFor(static_cast<int>(behind.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                const int group = groups.Find(i);
                behind[i] = seedOf[group] < 0 ? 0 : behindOfSeed[seedOf[group]] + relative[group];
            }
        });
        return behind;
    }

private:
    // An edge that goes through the cutter, between the groups of its ends.
    struct Link {
        int from, to, step;
    };

    void JoinUncrossedFaces(const std::vector<char>& isCrossed) {
        ParallelFor(static_cast<int>(surface.faces.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                if (!isCrossed[i] && !IsCollapsed(surface.faces[i])) {
                    const auto [a, b, c] = surface.faces[i];
                    groups.Join(a, b);
                    groups.Join(b, c);
                }
            }
        });
    }

    void AddCrossedFace(const FaceVertices& face, const std::vector<EdgePoint>& edgePoints) {
        for (int edge = 0; edge < 3; edge++) {
            const int a = std::min(face[edge], face[(edge + 1) % 3]);
            const int b = std::max(face[edge], face[(edge + 1) % 3]);
            const std::span<const EdgePoint> points = PointsOnEdge(edgePoints, a, b);
            if (points.empty()) {
                groups.Join(a, b);
                continue;
            }
            int step = 0;
            for (const EdgePoint& point : points) {
                step += point.step;
            }
            links.push_back({a, b, step});
            links.push_back({b, a, -step});
        }
    }

    // In the order of their numbers.
    std::vector<int> FindUsedGroups() {
        std::vector<char> isUsed(surface.positions.size());
        ParallelFor(static_cast<int>(surface.faces.size()), parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                if (!IsCollapsed(surface.faces[i])) {
                    std::atomic_ref<char>(isUsed[groups.Find(surface.faces[i][0])])
                        .store(1, std::memory_order_relaxed);
                }
            }
        });
        for (const Link& link : links) {
            isUsed[link.from] = 1;
        }
        return SelectNumbers(static_cast<int>(isUsed.size()),
                             [&](int i) { return isUsed[i] != 0; });
    }

    void SpreadFrom(int firstGroup) {
        const int seed = static_cast<int>(seeds.size());
        seedOf[firstGroup] = seed;
        std::vector<int> open = {firstGroup};
        while (!open.empty()) {
            const int group = open.back();
            open.pop_back();
            auto link = std::lower_bound(
                links.begin(), links.end(), group,
                [](const Link& candidate, int number) { return candidate.from < number; });
            for (; link != links.end() && link->from == group; ++link) {
                if (seedOf[link->to] < 0) {
                    seedOf[link->to] = seed;
                    relative[link->to] = relative[group] + link->step;
                    open.push_back(link->to);
                }
            }
        }
    }

    const Surface& surface;
    PlaceGroups groups;
    std::vector<Link> links; // by the first group
    std::vector<int> seeds;
    std::vector<int> seedOf;   // of each group; -1: none
    std::vector<int> relative; // how much more often than its seed a group lies behind the cutter
};

// A ray along x from one of some places, and a face of the cutter that it may meet.
struct RayFace {
    int place, face; // the place by its position in the list
};

std::vector<RayFace> FindRayFaces(const std::vector<int>& places,
                                  const ComparedSurfaces& compared) {
    const Surface& cutter = compared.cutter;
    const auto rayFrom = [&](int place) {
        const Vec3& p = compared.surface.positions[place];
        PositionBox ray = WidenedBox({p, p}, compared.margin);
        ray.max.x = std::numeric_limits<float>::infinity();
        return ray;
    };
    // For a few rays a look at every face is quicker than the tree.
    constexpr size_t fewRays = 8;
    if (places.size() <= fewRays) {
        return CollectInOrder<RayFace>(
            static_cast<int>(cutter.faces.size()), parallelGrain,
            [&](int begin, int end, std::vector<RayFace>& found) {
                for (int i = 0; i < static_cast<int>(places.size()); i++) {
                    const PositionBox ray = rayFrom(places[i]);
                    for (int face = begin; face < end; face++) {
                        const PositionBox box = BoundsOfFace(cutter, face);
                        if (BoxesOverlap(box.min, box.max, ray.min, ray.max) &&
                            !IsCollapsed(cutter.faces[face])) {
                            found.push_back({i, face});
                        }
                    }
                }
            });
    }
    const BoxTree tree = BuildBoxTree(cutter);
    const auto collect = [&](int begin, int end, std::vector<RayFace>& found) {
        for (int i = begin; i < end; i++) {
            ForEachFaceInBounds(tree, rayFrom(places[i]), [&](int face) {
                found.push_back({i, face});
            });
        }
    };
    return CollectInOrder<RayFace>(static_cast<int>(places.size()), 64, collect);
}

// How often each place of the surface lies behind the cutter, by the faces that a ray along x meets
// on its way out.
std::vector<int> CountBehind(const std::vector<int>& places, ComparedSurfaces& compared) {
    const std::vector<RayFace> rayFaces = FindRayFaces(places, compared);
    std::vector<char> wanted(compared.surface.positions.size());
    for (const int place : places) {
        wanted[place] = 1;
    }
    std::vector<char> wantedOfCutter(compared.cutter.positions.size());
    for (const RayFace& rayFace : rayFaces) {
        for (const int place : compared.cutter.faces[rayFace.face]) {
            wantedOfCutter[place] = 1;
        }
    }
    compared.surfaceGrid.Prepare(std::move(wanted));
    compared.cutterGrid.Prepare(std::move(wantedOfCutter));

    // Far outside a surface that is turned inside out everything lies behind it.
    std::vector<int> behind(places.size(), EnclosedVolume(compared.cutter) < 0 ? 1 : 0);
    for (const RayFace& rayFace : rayFaces) {
        const GridPoint start = compared.surfaceGrid[places[rayFace.place]];
        const GridPoint end = {beyondGrid, start.y, start.z};
        behind[rayFace.place] -=
            compared.tests.StepThrough(start, end, compared.cutterGrid.Face(rayFace.face));
    }
    return behind;
}

} // namespace

PackedArray<int> CountTimesBehind(ComparedSurfaces& compared, const SurfaceCrossing& crossing) {
    SideSpreader spreader(compared.surface, crossing);
    return spreader.Spread(CountBehind(spreader.Seeds(), compared));
}
