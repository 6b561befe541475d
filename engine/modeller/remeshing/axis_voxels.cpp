#include "engine/modeller/remeshing/axis_voxels.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

namespace {

// ---- Where rays meet faces. Rays run along w; u and v are the axes after it.

struct Corner3 {
    double u = 0, v = 0, w = 0;
};

struct RayHit3 {
    int ray = 0;
    float w = 0;
    int face = 0;
    bool isExit = false; // the face looks the way the ray goes
};

std::array<Corner3, 3> CornersOnGrid(const Object3D& mesh, const ObjectFace& face,
                                     const VoxelGrid& grid, int axis) {
    std::array<Corner3, 3> corners;
    for (int i = 0; i < 3; i++) {
        const Vec3 p = grid.ToGrid(Position(mesh.vertices[Corner(face, i)]));
        corners[i] = {AxisValue(p, (axis + 1) % 3), AxisValue(p, (axis + 2) % 3),
                      AxisValue(p, axis)};
    }
    return corners;
}

// Where an edge crosses a row. Both faces at the edge get the same number, so that each ray between
// them meets exactly one.
double CrossRow(Corner3 a, Corner3 b, int row) {
    if (a.v > b.v || (a.v == b.v && a.u > b.u)) {
        std::swap(a, b);
    }
    return a.u + (b.u - a.u) * ((row - a.v) / (b.v - a.v));
}

int FirstAtOrAbove(double place, int n) {
    return place <= 0 ? 0 : place > n ? n : static_cast<int>(std::ceil(place));
}

void MeetFace(const std::array<Corner3, 3>& corners, int face, int firstRow, int endRow, int n,
              std::vector<RayHit3>& hits) {
    const auto& [a, b, c] = corners;
    const double area = (c.u - a.u) * (b.v - a.v) - (c.v - a.v) * (b.u - a.u);
    if (!(std::abs(area) > 0) || !std::isfinite(area)) {
        return;
    }
    const auto [low, high] = std::minmax({a.v, b.v, c.v});
    const auto [nearest, farthest] = std::minmax({a.w, b.w, c.w});
    const double byU = ((c.w - a.w) * (b.v - a.v) - (c.v - a.v) * (b.w - a.w)) / area;
    const double byV = ((c.u - a.u) * (b.w - a.w) - (c.w - a.w) * (b.u - a.u)) / area;
    const int end = std::min(endRow, FirstAtOrAbove(high, n));
    for (int row = std::max(firstRow, FirstAtOrAbove(low, n)); row < end; row++) {
        std::array<double, 2> ends = {0, 0};
        int count = 0;
        for (int edge = 0; edge < 3 && count < 2; edge++) {
            const Corner3 &from = corners[edge], &to = corners[(edge + 1) % 3];
            if ((from.v <= row) != (to.v <= row)) {
                ends[count++] = CrossRow(from, to, row);
            }
        }
        if (count < 2) {
            continue;
        }
        const int endOfRow = FirstAtOrAbove(std::max(ends[0], ends[1]), n);
        for (int i = FirstAtOrAbove(std::min(ends[0], ends[1]), n); i < endOfRow; i++) {
            const double w = a.w + byU * (i - a.u) + byV * (row - a.v);
            hits.push_back({i + n * row, static_cast<float>(std::clamp(w, nearest, farthest)), face,
                            area > 0});
        }
    }
}

// ---- What lies between the hits of a ray

struct RayRules {
    const Object3D& mesh;
    const VoxelGrid& grid;
    int axis = 0;
    bool facesOutward = true;
    float low = 0, high = 0; // of the mesh along the ray
};

// As far as the edges of the face are long together, measured along its normal.
RaySpan SpanBehindFace(const RayRules& rules, const RayHit3& hit) {
    const std::array<Vec3, 3> corners = FaceCorners(rules.mesh, rules.mesh.faces[hit.face]);
    Vec3 normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
    Vec3Normalize(normal);
    const float edges = Vec3Length(corners[1] - corners[0]) + Vec3Length(corners[2] - corners[1]) +
                        Vec3Length(corners[0] - corners[2]);
    const float depth =
        edges * std::fabs(AxisValue(normal, rules.axis)) / AxisValue(rules.grid.step, rules.axis);
    return hit.isExit == rules.facesOutward
               ? RaySpan{std::max(hit.w - depth, rules.low), hit.w, hit.face, hit.face}
               : RaySpan{hit.w, std::min(hit.w + depth, rules.high), hit.face, hit.face};
}

// Every face has another one that looks the other way, at the same place.
bool IsTwoSided(std::span<const RayHit3> hits) {
    constexpr float rounding = 1e-3f; // of a cell
    for (size_t i = 0; i + 1 < hits.size(); i += 2) {
        if (hits[i].isExit == hits[i + 1].isExit || hits[i + 1].w - hits[i].w > rounding) {
            return false;
        }
    }
    return hits.size() % 2 == 0;
}

// The hits of one ray, from the first to the last.
void FindSpans(const RayRules& rules, std::span<const RayHit3> hits, std::vector<RaySpan>& spans) {
    if (hits.size() == 1) {
        spans.push_back(SpanBehindFace(rules, hits[0]));
        return;
    }
    const auto isExit = [&](const RayHit3& hit) { return hit.isExit == rules.facesOutward; };
    const auto add = [&](const RayHit3& from, const RayHit3& to, bool isSure = true) {
        spans.push_back({from.w, to.w, from.face, to.face, isSure});
    };

    // Inside is what lies between two such surfaces. A single one, as a leaf, is a cell thick.
    if (IsTwoSided(hits)) {
        if (hits.size() == 2) {
            const auto& [ray, w, face, isExit] = hits[0];
            spans.push_back({w - 0.5f, w + 0.5f, face, face});
        }
        for (size_t i = 0; i + 3 < hits.size(); i += 4) {
            add(hits[i], hits[i + 2]);
        }
        return;
    }
    // Closed parts that may overlap: inside of any of them.
    int depth = 0;
    bool isSound = true;
    for (const RayHit3& hit : hits) {
        depth += isExit(hit) ? -1 : 1;
        isSound = isSound && depth >= 0;
    }
    if (isSound && depth == 0) {
        const RayHit3* from = nullptr;
        for (const RayHit3& hit : hits) {
            from = depth == 0 ? &hit : from;
            depth += isExit(hit) ? -1 : 1;
            if (depth == 0) {
                add(*from, hit);
            }
        }
        return;
    }
    // Parts that face different ways.
    if (hits.size() % 2 == 0) {
        for (size_t i = 0; i < hits.size(); i += 2) {
            add(hits[i], hits[i + 1], false);
        }
        return;
    }
    // There are holes: from the first of several entries to the last of several exits.
    const RayHit3 *from = nullptr, *to = nullptr;
    for (const RayHit3& hit : hits) {
        if (isExit(hit)) {
            to = from != nullptr ? &hit : nullptr;
        } else if (to != nullptr) {
            add(*from, *to, false);
            from = &hit;
            to = nullptr;
        } else if (from == nullptr) {
            from = &hit;
        }
    }
    if (to != nullptr) {
        add(*from, *to, false);
    }
}

// ---- All rays of an axis, in strips that one thread works on

constexpr int stripRows = 8;

struct Strip {
    std::vector<int> faces; // that reach into its rows
    std::vector<int> spanCounts;
    std::vector<RaySpan> spans;
};

void FillStrip(const RayRules& rules, int firstRow, Strip& strip) {
    const int n = rules.grid.n, endRow = std::min(firstRow + stripRows, n);
    std::vector<RayHit3> hits;
    for (const int face : strip.faces) {
        MeetFace(CornersOnGrid(rules.mesh, rules.mesh.faces[face], rules.grid, rules.axis), face,
                 firstRow, endRow, n, hits);
    }
    strip.faces = {};

    // By ray, then along it.
    std::vector<int> begin(static_cast<size_t>(endRow - firstRow) * n + 1);
    const int firstRay = firstRow * n;
    for (const RayHit3& hit : hits) {
        begin[hit.ray - firstRay + 1]++;
    }
    for (size_t i = 1; i < begin.size(); i++) {
        begin[i] += begin[i - 1];
    }
    std::vector<RayHit3> sorted(hits.size());
    std::vector<int> next(begin.begin(), begin.end() - 1);
    for (const RayHit3& hit : hits) {
        sorted[next[hit.ray - firstRay]++] = hit;
    }
    for (size_t ray = 0; ray + 1 < begin.size(); ray++) {
        const std::span own = std::span(sorted).subspan(begin[ray], begin[ray + 1] - begin[ray]);
        const size_t before = strip.spans.size();
        if (!own.empty()) {
            // Where faces lie on each other, entries come first.
            std::ranges::stable_sort(own, [&](const RayHit3& a, const RayHit3& b) {
                return a.w != b.w
                           ? a.w < b.w
                           : (a.isExit != rules.facesOutward) && (b.isExit == rules.facesOutward);
            });
            FindSpans(rules, own, strip.spans);
        }
        strip.spanCounts.push_back(static_cast<int>(strip.spans.size() - before));
    }
}

AxisRays FollowRays(const RayRules& rules, JobControl* control) {
    const int n = rules.grid.n;
    std::vector<Strip> strips((n + stripRows - 1) / stripRows);
    for (int i = 0; i < FaceCount(rules.mesh); i++) {
        const auto [a, b, c] =
            CornersOnGrid(rules.mesh, rules.mesh.faces[i], rules.grid, rules.axis);
        const auto [low, high] = std::minmax({a.v, b.v, c.v});
        if (!std::isfinite(low) || !std::isfinite(high)) {
            continue;
        }
        const int end = FirstAtOrAbove(high, n);
        for (int row = FirstAtOrAbove(low, n); row < end; row += stripRows - row % stripRows) {
            strips[row / stripRows].faces.push_back(i);
        }
    }
    ParallelFor(static_cast<int>(strips.size()), 1, [&](int i, int) {
        if (!IsCancelled(control)) {
            FillStrip(rules, i * stripRows, strips[i]);
        }
    });

    AxisRays rays = {{0}, {}};
    for (const Strip& strip : strips) {
        for (const int count : strip.spanCounts) {
            rays.firstSpan.push_back(rays.firstSpan.back() + count);
        }
        rays.spans.insert(rays.spans.end(), strip.spans.begin(), strip.spans.end());
    }
    rays.firstSpan.resize(static_cast<size_t>(n) * n + 1, rays.firstSpan.back());
    return rays;
}

bool FacesOutward(const Object3D& mesh, const Vec3& centre) {
    constexpr float leastOpen = 0.3f; // part of the area that nothing faces from the other side
    constexpr double rounding = 1e-4; // the volumes of two-sided faces cancel each other out
    double volume = 0, volumes = 0, area = 0;
    Vec3 oneSided;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const Vec3 normal = Cross(c - a, b - a);
        const double sixfold = Vec3Dot(a - centre, Cross(c - centre, b - centre));
        if (std::isfinite(sixfold)) {
            volume += sixfold;
            volumes += std::abs(sixfold);
            area += Vec3Length(normal);
            oneSided += normal;
        }
    }
    // Open surfaces, such as land, have no inside that could tell: their faces show their fronts.
    return volume >= -rounding * volumes || Vec3Length(oneSided) > leastOpen * area;
}

// ---- How much of a cell lies inside

// Adds what the spans cover of each cell, in 255ths; `stride` leads from one cell to the next.
void AddCover(std::span<const RaySpan> spans, int n, uint8_t* cells, int stride) {
    for (const RaySpan& span : spans) {
        const float from = std::max(span.from + 0.5f, 0.0f);
        const float to = std::min(span.to + 0.5f, static_cast<float>(n));
        if (!(to > from)) {
            continue;
        }
        const int first = static_cast<int>(from), last = std::min(static_cast<int>(to), n - 1);
        for (int cell = first; cell <= last; cell++) {
            const float cover = std::min(to, static_cast<float>(cell + 1)) -
                                std::max(from, static_cast<float>(cell));
            uint8_t& sum = cells[cell * stride];
            sum = static_cast<uint8_t>(std::min(sum + static_cast<int>(cover * 255 + 0.5f), 255));
        }
    }
}

uint8_t CoverOfCell(std::span<const RaySpan> spans, int cell, bool onlySure = false) {
    const float low = static_cast<float>(cell) - 0.5f;
    float cover = 0;
    for (const RaySpan& span : spans) {
        if (span.isSure || !onlySure) {
            cover += std::max(std::min(span.to, low + 1) - std::max(span.from, low), 0.0f);
        }
    }
    return static_cast<uint8_t>(std::min(cover, 1.0f) * 255 + 0.5f);
}

} // namespace

VoxelGrid GridAround(const Object3D& object, int n, float margin) {
    assert(n >= 2 && margin >= 0);
    const ObjectBounds box = object.vertices.empty() ? ObjectBounds() : VertexBounds(object);
    const Vec3 size = box.max - box.min;
    const float room = std::max(Vec3Length(size) / 2 * margin, 1e-9f);
    const Vec3 around = {room, room, room};
    return {n, box.min - around, (size + around * 2) * (1 / static_cast<float>(n - 1))};
}

VoxelisedMesh VoxeliseByAxisRays(const Object3D& mesh, const VoxelGrid& grid, JobControl* control) {
    VoxelisedMesh voxels;
    const ObjectBounds box = mesh.vertices.empty() ? ObjectBounds() : VertexBounds(mesh);
    voxels.facesOutward = FacesOutward(mesh, (box.min + box.max) * 0.5f);
    const Vec3 low = grid.ToGrid(box.min), high = grid.ToGrid(box.max);
    for (int axis = 0; axis < 3; axis++) {
        voxels.rays[axis] = FollowRays(
            {mesh, grid, axis, voxels.facesOutward, AxisValue(low, axis), AxisValue(high, axis)},
            control);
    }
    return voxels;
}

std::vector<uint8_t> CountInside(const VoxelisedMesh& voxels, const VoxelGrid& grid, VoxelVote vote,
                                 JobControl* control) {
    const int n = grid.n;
    const size_t layerSize = static_cast<size_t>(n) * n;
    std::vector<uint8_t> inside(layerSize * n);
    const auto& [alongX, alongY, alongZ] = voxels.rays;
    assert(IsCancelled(control) || std::ranges::all_of(voxels.rays, [&](const AxisRays& rays) {
               return rays.firstSpan.size() == layerSize + 1;
           }));
    ParallelFor(n, 1, [&](int z, int) {
        if (IsCancelled(control)) {
            return;
        }
        std::vector<uint8_t> byX(layerSize), byY(layerSize);
        for (int i = 0; i < n; i++) {
            AddCover(alongX.Ray(i + n * z), n, &byX[static_cast<size_t>(i) * n], 1);
            AddCover(alongY.Ray(z + n * i), n, &byY[i], n);
        }
        uint8_t* layer = &inside[layerSize * z];
        for (int cell = 0; cell < n * n; cell++) {
            const uint8_t a = byX[cell], b = byY[cell], c = CoverOfCell(alongZ.Ray(cell), z);
            layer[cell] = std::max(std::min(a, b), std::min(std::max(a, b), c));
            if (vote == VoxelVote::TwoAxesOrHanging && layer[cell] == 0 && cell >= n &&
                layer[cell - n] != 0 && std::max({a, b, c}) > 0) {
                const int x = cell % n, y = cell / n;
                layer[cell] = std::max({CoverOfCell(alongX.Ray(y + n * z), x, true),
                                        CoverOfCell(alongY.Ray(z + n * x), y, true),
                                        CoverOfCell(alongZ.Ray(cell), z, true)});
            }
        }
    });
    return IsCancelled(control) ? std::vector<uint8_t>() : std::move(inside);
}
