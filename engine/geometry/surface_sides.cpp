#include "engine/geometry/surface_sides.h"

#include <algorithm>
#include <atomic>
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

class BehindFinder {
public:
    BehindFinder(const Surface& surface, const SurfaceCrossing& crossing)
        : surface(surface),
          crossing(crossing),
          groups(static_cast<int>(surface.positions.size())) {}

    // Places whose side has to be found by CountBehind, one for each part of the surface.
    const std::vector<int>& FindSeeds() {
        const int faceCount = static_cast<int>(surface.faces.size());
        std::vector<char> isCrossed(faceCount);
        for (const CrossingSeam& seam : crossing.seams) {
            isCrossed[seam.face] = 1;
        }
        ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                if (!isCrossed[i] && !IsFlatFace(surface.faces[i])) {
                    const auto [a, b, c] = surface.faces[i];
                    groups.Join(a, b);
                    groups.Join(b, c);
                }
            }
        });
        for (size_t i = 0; i < crossing.seams.size(); i++) {
            if (i > 0 && crossing.seams[i].face == crossing.seams[i - 1].face) {
                continue;
            }
            const FaceVertices& face = surface.faces[crossing.seams[i].face];
            for (int edge = 0; edge < 3; edge++) {
                const int a = std::min(face[edge], face[(edge + 1) % 3]);
                const int b = std::max(face[edge], face[(edge + 1) % 3]);
                const std::span<const EdgePoint> points = PointsOnEdge(crossing.edgePoints, a, b);
                if (points.empty()) {
                    groups.Join(a, b);
                } else {
                    int step = 0;
                    for (const EdgePoint& point : points) {
                        step += point.step;
                    }
                    links.push_back({a, b, step});
                    links.push_back({b, a, -step});
                }
            }
        }
        for (Link& link : links) {
            link = {groups.Find(link.from), groups.Find(link.to), link.step};
        }
        std::sort(links.begin(), links.end(),
                  [](const Link& a, const Link& b) { return a.from < b.from; });

        // Every group that faces use, in the order of their numbers.
        std::vector<char> isUsed(surface.positions.size());
        ParallelFor(faceCount, parallelGrain, [&](int begin, int end) {
            for (int i = begin; i < end; i++) {
                if (!IsFlatFace(surface.faces[i])) {
                    std::atomic_ref<char>(isUsed[groups.Find(surface.faces[i][0])])
                        .store(1, std::memory_order_relaxed);
                }
            }
        });
        // Through crossed faces alone a group may be reached too.
        for (const Link& link : links) {
            isUsed[link.from] = 1;
        }
        relative.assign(surface.positions.size(), 0);
        seedOf.assign(surface.positions.size(), -1);
        for (const int group : SelectNumbers(static_cast<int>(isUsed.size()),
                                             [&](int i) { return isUsed[i] != 0; })) {
            if (seedOf[group] < 0) {
                Spread(group);
                seeds.push_back(group);
            }
        }
        return seeds;
    }

    // Takes how often each seed lies behind the cutter.
    PackedArray<int> Finish(const std::vector<int>& behindOfSeed) {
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
    // An edge that crosses the cutter, between the groups of its ends.
    struct Link {
        int from, to, step;
    };

    void Spread(int firstGroup) {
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
    const SurfaceCrossing& crossing;
    PlaceGroups groups;
    std::vector<Link> links;
    std::vector<int> seeds;
    std::vector<int> seedOf;   // of each group; -1: none
    std::vector<int> relative; // to its seed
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
    if (places.size() > fewRays) {
        const BoxTree tree = BuildBoxTree(cutter);
        return CollectInOrder<RayFace>(static_cast<int>(places.size()), 64,
                                       [&](int begin, int end, std::vector<RayFace>& found) {
                                           for (int i = begin; i < end; i++) {
                                               ForEachFaceInBounds(tree, rayFrom(places[i]),
                                                                   [&](int face) {
                                                                       found.push_back({i, face});
                                                                   });
                                           }
                                       });
    }
    return CollectInOrder<RayFace>(
        static_cast<int>(cutter.faces.size()), parallelGrain,
        [&](int begin, int end, std::vector<RayFace>& found) {
            for (int i = 0; i < static_cast<int>(places.size()); i++) {
                const PositionBox ray = rayFrom(places[i]);
                for (int face = begin; face < end; face++) {
                    const PositionBox box = BoundsOfFace(cutter, face);
                    if (BoxesOverlap(box.min, box.max, ray.min, ray.max) &&
                        !IsFlatFace(cutter.faces[face])) {
                        found.push_back({i, face});
                    }
                }
            }
        });
}

// How often each place of the surface lies behind the cutter, by the faces that a ray along x meets
// on its way out.
std::vector<int> CountBehind(const std::vector<int>& places, ComparedSurfaces& compared) {
    const std::vector<RayFace> rayFaces = FindRayFaces(places, compared);
    std::vector<int> cutterPlaces;
    for (const RayFace& rayFace : rayFaces) {
        const FaceVertices& face = compared.cutter.faces[rayFace.face];
        cutterPlaces.insert(cutterPlaces.end(), face.begin(), face.end());
    }
    compared.surfaceGrid.Prepare(places);
    compared.cutterGrid.Prepare(cutterPlaces);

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
    BehindFinder finder(compared.surface, crossing);
    return finder.Finish(CountBehind(finder.FindSeeds(), compared));
}
