#include "engine/geometry/point_tree.h"

#include <cmath>
#include <limits>
#include <nanoflann.hpp>
#include <tuple>

#include "engine/math/axes.h"

namespace {

constexpr float noLimit = std::numeric_limits<float>::infinity();

struct StoredPoints {
    std::vector<Vec3> places;
    std::vector<int> numbers; // in the caller's list

    size_t kdtree_get_point_count() const { return places.size(); }
    float kdtree_get_pt(size_t i, size_t axis) const {
        return AxisValue(places[i], static_cast<int>(axis));
    }
    template <class Box>
    bool kdtree_get_bbox(Box&) const {
        return false;
    }
};

using Tree = nanoflann::KDTreeSingleIndexAdaptor<nanoflann::L2_Simple_Adaptor<float, StoredPoints>,
                                                 StoredPoints, 3, uint32_t>;

bool IsNearer(const NearPoint& a, const NearPoint& b) {
    return std::tie(a.distanceSquared, a.number) < std::tie(b.distanceSquared, b.number);
}

// The tree hands over what is nearer than `worstDist`, so that lets equally near points in, too.
float JustBeyond(float distance) {
    return std::nextafter(distance, noLimit);
}

struct NearestOne {
    const std::vector<int>& numbers;
    NearPoint best = {-1, noLimit};

    size_t size() const { return best.number >= 0 ? 1 : 0; }
    bool full() const { return best.number >= 0; }
    float worstDist() const { return JustBeyond(best.distanceSquared); }
    bool addPoint(float distance, uint32_t i) {
        const NearPoint point = {numbers[i], distance};
        if (IsNearer(point, best)) {
            best = point;
        }
        return true;
    }
};

struct NearestFew {
    const std::vector<int>& numbers;
    std::vector<NearPoint>& found;
    size_t count;

    size_t size() const { return found.size(); }
    bool full() const { return found.size() == count; }
    float worstDist() const { return full() ? JustBeyond(found.back().distanceSquared) : noLimit; }
    bool addPoint(float distance, uint32_t i) {
        const NearPoint point = {numbers[i], distance};
        if (full()) {
            if (!IsNearer(point, found.back())) {
                return true;
            }
            found.pop_back();
        }
        found.push_back(point);
        for (size_t at = found.size() - 1; at > 0 && IsNearer(found[at], found[at - 1]); at--) {
            std::swap(found[at], found[at - 1]);
        }
        return true;
    }
};

struct AllWithin {
    const std::vector<int>& numbers;
    std::vector<NearPoint>& found;
    float limit; // squared

    size_t size() const { return found.size(); }
    bool full() const { return true; }
    float worstDist() const { return JustBeyond(limit); }
    bool addPoint(float distance, uint32_t i) {
        found.push_back({numbers[i], distance});
        return true;
    }
};

bool IsPlace(const Vec3& p) {
    return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z);
}

} // namespace

struct NearestPointTree::Index {
    StoredPoints points;
    Tree tree;

    explicit Index(StoredPoints stored) : points(std::move(stored)), tree(3, points) { Reorder(); }

    // Puts the points of each leaf side by side in memory: queries take half the time.
    void Reorder() {
        StoredPoints inOrder;
        inOrder.places.reserve(points.places.size());
        inOrder.numbers.reserve(points.places.size());
        for (uint32_t& i : tree.vAcc) {
            inOrder.places.push_back(points.places[i]);
            inOrder.numbers.push_back(points.numbers[i]);
            i = static_cast<uint32_t>(inOrder.places.size() - 1);
        }
        points = std::move(inOrder);
    }

    template <class Found>
    void Search(const Vec3& place, Found& found) const {
        // A little less than exact pruning, which would lose equally near points by rounding.
        static const nanoflann::SearchParams careful(0, -1e-5f, false);
        const float at[3] = {place.x, place.y, place.z};
        tree.findNeighbors(found, at, careful);
    }
};

NearestPointTree::NearestPointTree(std::span<const Vec3> points) {
    StoredPoints stored;
    stored.places.reserve(points.size());
    stored.numbers.reserve(points.size());
    for (size_t i = 0; i < points.size(); i++) {
        if (IsPlace(points[i])) {
            stored.places.push_back(points[i]);
            stored.numbers.push_back(static_cast<int>(i));
        }
    }
    if (!stored.places.empty()) {
        index = std::make_unique<Index>(std::move(stored));
    }
}

NearestPointTree::NearestPointTree(NearestPointTree&&) noexcept = default;
NearestPointTree& NearestPointTree::operator=(NearestPointTree&&) noexcept = default;
NearestPointTree::~NearestPointTree() = default;

int NearestPointTree::Nearest(const Vec3& place) const {
    if (!index) {
        return -1;
    }
    NearestOne found = {index->points.numbers};
    index->Search(place, found);
    // From where every distance is too large for a number, all points are as good.
    return found.full() ? found.best.number : index->points.numbers.front();
}

void NearestPointTree::Nearest(const Vec3& place, int count, std::vector<NearPoint>& found) const {
    found.clear();
    if (index && count > 0) {
        NearestFew nearest = {index->points.numbers, found, static_cast<size_t>(count)};
        index->Search(place, nearest);
    }
}

void NearestPointTree::Within(const Vec3& place, float radius,
                              std::vector<NearPoint>& found) const {
    found.clear();
    if (index && radius >= 0) {
        AllWithin all = {index->points.numbers, found, radius * radius};
        index->Search(place, all);
    }
}
