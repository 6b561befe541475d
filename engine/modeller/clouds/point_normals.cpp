#include "engine/modeller/clouds/point_normals.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <numeric>

#include "engine/geometry/point_tree.h"
#include "engine/modeller/clouds/decompositions.h"

namespace {

constexpr int grain = 1024; // points of a job

// Points at one place count as one: clouds that were meshes have some for each corner there, and
// these alone would tell nothing about the surface.
struct CloudPlaces {
    std::vector<Vec3> positions;
    std::vector<int> firstPoints; // of each place
    std::vector<int> ofPoints;
};

CloudPlaces FindPlaces(std::span<const Vec3> points) {
    const auto key = [&](int point) {
        return std::bit_cast<std::array<uint32_t, 3>>(points[point]); // orders what isn't a number
    };
    std::vector<int> sorted(points.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    std::ranges::stable_sort(sorted, {}, key);
    std::vector<int> firstHere(points.size());
    for (size_t i = 0; i < sorted.size(); i++) {
        const bool isNew = i == 0 || key(sorted[i]) != key(sorted[i - 1]);
        firstHere[sorted[i]] = isNew ? sorted[i] : firstHere[sorted[i - 1]];
    }
    CloudPlaces places;
    for (int i = 0; i < static_cast<int>(points.size()); i++) {
        if (firstHere[i] == i) {
            places.ofPoints.push_back(static_cast<int>(places.positions.size()));
            places.positions.push_back(points[i]);
            places.firstPoints.push_back(i);
        } else {
            places.ofPoints.push_back(places.ofPoints[firstHere[i]]);
        }
    }
    return places;
}

// Surfaces that grow together from the likest neighbours on. Each point knows whether its normal
// has to be turned to agree with that of its surface's first point.
class GrowingSurfaces {
public:
    explicit GrowingSurfaces(size_t count) : next(count), turned(count), sizes(count, 1) {
        std::iota(next.begin(), next.end(), 0);
    }

    struct Place {
        int surface;
        bool turned;
    };
    Place Find(int point) {
        int surface = point;
        bool isTurned = false;
        while (next[surface] != surface) {
            isTurned ^= turned[surface] != 0;
            surface = next[surface];
        }
        // Every point on the way then reaches the surface in one step.
        for (bool rest = isTurned; next[point] != surface && point != surface;) {
            const int after = next[point];
            const bool restAfter = rest ^ (turned[point] != 0);
            next[point] = surface;
            turned[point] = rest;
            point = after;
            rest = restAfter;
        }
        return {surface, isTurned};
    }

    void Join(int a, int b, bool agree) {
        Place first = Find(a), second = Find(b);
        if (first.surface == second.surface) {
            return;
        }
        if (sizes[first.surface] < sizes[second.surface]) {
            std::swap(first, second);
        }
        next[second.surface] = first.surface;
        turned[second.surface] = first.turned ^ second.turned ^ !agree;
        sizes[first.surface] += sizes[second.surface];
    }

private:
    std::vector<int> next; // a point of the same surface, nearer to its first one
    std::vector<uint8_t> turned;
    std::vector<int> sizes;
};

struct Link {
    float bend; // 0: the normals lie on one line; the more, the less the link tells
    int a, b;
};

// How steeply the way between two points leaves their surface: 0 within it, 1 across something
// thin.
float SteepnessBetween(const Vec3& way, const Vec3& normal, const Vec3& otherNormal) {
    const float length = Vec3Length(way);
    const float rise =
        std::max(std::abs(Vec3Dot(normal, way)), std::abs(Vec3Dot(otherNormal, way)));
    return length > 0 ? std::min(rise / length, 1.0f) : 0;
}

// What the normals say before they are compared.
enum class Known { Nothing, MostSides };

std::vector<Link> LinkNeighbours(std::span<const Vec3> points, std::span<const Vec3> normals,
                                 Known known, JobControl* control) {
    constexpr float doubt = 0.6f; // whether one of two opposite normals is wrong
    constexpr int neighbours = 9; // the point itself among them
    const CloudPlaces places = FindPlaces(points);
    const NearestPointTree tree(places.positions);
    const int count = static_cast<int>(points.size());
    std::vector<std::vector<Link>> parts((points.size() + grain - 1) / grain);
    ParallelFor(count, grain, [&](int begin, int end) {
        std::vector<NearPoint> found;
        std::vector<Link>& links = parts[begin / grain];
        const auto link = [&](int a, int b) {
            const float cosine = Vec3Dot(normals[a], normals[b]);
            float likeness = std::abs(cosine);
            if (known == Known::MostSides) {
                likeness *= 1 - SteepnessBetween(points[b] - points[a], normals[a], normals[b]);
            }
            const bool isDoubted = known == Known::MostSides && cosine < 0;
            links.push_back({1 - (likeness > 0 ? likeness : 0) + (isDoubted ? doubt : 0), a, b});
        };
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            if (const int first = places.firstPoints[places.ofPoints[i]]; first != i) {
                link(i, first);
                continue;
            }
            tree.Nearest(points[i], neighbours, found);
            for (const NearPoint& near : found) {
                if (const int other = places.firstPoints[near.number]; other != i) {
                    link(i, other);
                }
            }
        }
    });
    std::vector<Link> links;
    for (std::vector<Link>& part : parts) {
        links.insert(links.end(), part.begin(), part.end());
        part = {};
    }
    return links;
}

// False: cancelled.
bool GrowSurfaces(GrowingSurfaces& surfaces, std::span<const Vec3> points,
                  std::span<const Vec3> normals, Known known, JobControl* control) {
    assert(points.size() == normals.size());
    std::vector<Link> links = LinkNeighbours(points, normals, known, control);
    if (IsCancelled(control)) {
        return false;
    }
    std::ranges::stable_sort(links, {}, &Link::bend);
    for (const Link& link : links) {
        surfaces.Join(link.a, link.b, Vec3Dot(normals[link.a], normals[link.b]) >= 0);
    }
    return !IsCancelled(control);
}

} // namespace

std::vector<Vec3> EstimateNormals(std::span<const Vec3> points, int neighbours,
                                  JobControl* control) {
    assert(neighbours > 0);
    const CloudPlaces places = FindPlaces(points);
    const NearestPointTree tree(places.positions);
    std::vector<Vec3> ofPlaces(places.positions.size());
    ParallelFor(static_cast<int>(ofPlaces.size()), grain, [&](int begin, int end) {
        std::vector<NearPoint> found;
        std::vector<Vec3> near;
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            tree.Nearest(places.positions[i], neighbours, found);
            near.clear();
            for (const NearPoint& point : found) {
                near.push_back(places.positions[point.number]);
            }
            ofPlaces[i] = NormalOfPoints(near);
        }
    });
    std::vector<Vec3> normals;
    for (const int place : places.ofPoints) {
        normals.push_back(ofPlaces[place]);
    }
    return IsCancelled(control) ? std::vector<Vec3>() : normals;
}

bool TurnNormalsOutward(std::span<const Vec3> points, std::span<Vec3> normals,
                        JobControl* control) {
    GrowingSurfaces surfaces(points.size());
    if (!GrowSurfaces(surfaces, points, normals, Known::Nothing, control)) {
        return false;
    }
    struct Bulge {
        std::array<double, 3> middle = {};
        double count = 0, outward = 0, size = 0, up = 0;

        // Land is nearly flat, and seen from above.
        bool IsTurnedInward() const {
            constexpr double leastBulge = 0.2, leastSlope = 0.5;
            const bool isLand =
                std::abs(outward) < leastBulge * size && std::abs(up) > leastSlope * count;
            return (isLand ? up : outward) < 0;
        }
    };
    std::vector<Bulge> bulges(points.size());
    for (int i = 0; i < static_cast<int>(points.size()); i++) {
        const auto place = surfaces.Find(i);
        normals[i] = place.turned ? -normals[i] : normals[i];
        Bulge& bulge = bulges[place.surface];
        bulge.count++;
        bulge.middle[0] += points[i].x;
        bulge.middle[1] += points[i].y;
        bulge.middle[2] += points[i].z;
    }
    for (int i = 0; i < static_cast<int>(points.size()); i++) {
        Bulge& bulge = bulges[surfaces.Find(i).surface];
        const double x = points[i].x - bulge.middle[0] / bulge.count;
        const double y = points[i].y - bulge.middle[1] / bulge.count;
        const double z = points[i].z - bulge.middle[2] / bulge.count;
        bulge.outward += x * normals[i].x + y * normals[i].y + z * normals[i].z;
        bulge.size += std::sqrt(x * x + y * y + z * z);
        bulge.up -= normals[i].y;
    }
    for (int i = 0; i < static_cast<int>(points.size()); i++) {
        if (bulges[surfaces.Find(i).surface].IsTurnedInward()) {
            normals[i] = -normals[i];
        }
    }
    return true;
}

std::vector<Vec3> EstimateOutwardNormals(std::span<const Vec3> points, JobControl* control) {
    constexpr int neighbours = 12;
    std::vector<Vec3> normals = EstimateNormals(points, neighbours, control);
    return !IsCancelled(control) && TurnNormalsOutward(points, normals, control)
               ? normals
               : std::vector<Vec3>();
}

std::vector<uint8_t> FindOpposedNormals(std::span<const Vec3> points, std::span<const Vec3> normals,
                                        JobControl* control) {
    GrowingSurfaces surfaces(points.size());
    if (!GrowSurfaces(surfaces, points, normals, Known::MostSides, control)) {
        return {};
    }
    const int count = static_cast<int>(points.size());
    std::vector<int> excess(points.size()); // of each surface: turned ones more than others
    for (int i = 0; i < count; i++) {
        const auto place = surfaces.Find(i);
        excess[place.surface] += place.turned ? 1 : -1;
    }
    std::vector<uint8_t> opposed(points.size());
    for (int i = 0; i < count; i++) {
        const auto place = surfaces.Find(i);
        opposed[i] = normals[i] != Vec3() && place.turned == (excess[place.surface] < 0);
    }
    return opposed;
}
