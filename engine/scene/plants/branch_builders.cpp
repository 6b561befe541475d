#include "engine/scene/plants/branch_builders.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/tree_segments.h"
#include "platform/basics/convert.h"
#include "platform/basics/random.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Limits for parameters from files.
constexpr int mostSegments = 200000; // with those that are only thought of
constexpr int mostChildren = 1000;
constexpr int mostSides = 256;

enum class Builder { Fine, Coarse, Metaballs };

struct VegetalRandomTable {
    int position = 0;

    int Draw(int step = 10) {
        const auto& values = OperationRandomTable();
        const int value = values[position];
        position = (position + step) % static_cast<int>(values.size());
        return value;
    }
    float Fraction(int step = 10) { return static_cast<float>(Draw(step) % 100) * 0.01f; }
    // Three whole numbers from -range on, and below range.
    Vec3 Angles(int range) {
        const auto angle = [&] {
            const int64_t value = Draw();
            return range != 0 ? static_cast<float>(value % (int64_t{2} * range) - range) : 0;
        };
        return {angle(), angle(), angle()};
    }
    Vec3 Direction(int range) {
        Vec3 direction = Angles(range);
        Vec3Normalize(direction);
        return direction;
    }
    Vec3 Turned(const Vec3& direction, int range) {
        Mat4 turn;
        Mat4RotateEulerDegreesVec(turn, Angles(range));
        return Transformed(direction, turn);
    }
};

struct Segment {
    int level = 0;
    Vec3 start, direction;
    float length = 0;

    Vec3 At(float share) const { return start + direction * (share * length); }
};

struct Growth {
    const VegetalParams& params;
    Builder builder;
    VegetalRandomTable random;
    RandomGenerator roots = {}; // of three-sided trunks
    Object3D leaf = {};
    int segmentCount = 0;
    PlantParts parts = {};

    int TipRange() const { return params.distort / 5; }
    float BottomRadius(const Segment& segment) const { return params.strength * segment.length; }
    float TopRadius(const Segment& segment) const { return BottomRadius(segment) * params.scale; }
};

// ---- Polygons

void AddToLevel(Growth& growth, int level, const Object3D& shape, const Mat4& place) {
    MeshMerger& merger = growth.parts.levels[level];
    if (std::ssize(merger.faces) + FaceCount(shape) <= maximumLevelFaces) {
        MeshMergerAddObjectTransformed(merger, shape, place);
    }
}

// With both its sides.
void AddLeaf(Growth& growth, const Segment& segment, const Vec3& facing) {
    for (const Vec3& side : {facing, -facing}) {
        Mat4 place;
        Mat4OrientYAlong(place, segment.At(0.5f), side);
        AddToLevel(growth, segment.level, growth.leaf, place);
    }
}

void AddLeafCluster(Growth& growth, const Segment& segment) {
    const auto [x, y, z] = segment.direction;
    for (const Vec3& facing : {Vec3{x, y, z}, Vec3{y, z, x}, Vec3{z, x, y}}) {
        AddLeaf(growth, segment, facing);
    }
}

void AddWoodSegment(Growth& growth, const Segment& segment) {
    const bool isCoarse = growth.builder == Builder::Coarse;
    const int fineSides = (std::clamp(growth.params.lod, 0, 2 * mostSides) - segment.level) / 2;
    const int sides = isCoarse ? 3 : std::max(3, fineSides);
    const float top = growth.TopRadius(segment), bottom = growth.BottomRadius(segment);
    Object3D wood;
    if (segment.level == 0) {
        const float flare = isCoarse ? 2.4f : 2;
        CreateTrunkMesh(wood, segment.length, top, flare * bottom, sides, growth.roots);
    } else {
        CreateTaperedTubeMesh(wood, segment.length, top, bottom, sides);
    }
    Mat4 place;
    Mat4OrientZAlong(place, segment.At(0.5f), segment.direction);
    AddToLevel(growth, segment.level, wood, place);
}

// ---- Wood of balls and tubes. It takes its random numbers from a copy of the table, so that the
// branching doesn't depend on it.

struct Wood {
    Growth& growth;
    const Segment& segment;
    VegetalRandomTable random = growth.random;
    float bottom = growth.BottomRadius(segment), top = growth.TopRadius(segment);
    int tubeCount = 2 * growth.params.depth + 1;
    float gain = segment.level > 0 ? 0.7f : 0.5f; // of all strengths and offsets

    Vec3 Aside(float distance) { return random.Direction(growth.TipRange()) * distance; }
    void AddTube(const Vec3& a, const Vec3& b, float strengthA, float strengthB) {
        growth.parts.isWoodCutOff |=
            !MetaballAddTube(growth.parts.wood, a, b, strengthA * gain, strengthB * gain);
    }
};

// Loose tubes from one point to the other, which lie closer together towards the leaves.
void AddBundle(Wood& wood, const Vec3& from, const Vec3& to) {
    const bool isTrunk = wood.segment.level == 0;
    const float spread =
        static_cast<float>(wood.growth.params.depth - wood.segment.level) * wood.gain;
    for (int i = 0; i < wood.tubeCount; i++) {
        const Vec3 a = from + wood.Aside(spread * (isTrunk ? 0.35f : 0.5f) * wood.bottom);
        const Vec3 b = to + wood.Aside(spread * 0.35f * wood.top);
        wood.AddTube(a, b, wood.bottom * (isTrunk ? 0.416f : 0.13f), wood.top * 0.13f);
    }
}

void AddWindingBranch(Wood& wood) {
    const Segment& segment = wood.segment;
    const float twirl = wood.growth.params.twirl;
    wood.gain /= twirl * 3.5f + 0.35f;
    const float steps = twirl * 10 + 1;
    const float swing = (static_cast<float>(segment.level) + 2.5f) * 2 * wood.bottom;
    Vec3 side;
    Vec3PerpendicularBasis(side, segment.direction, 0);
    const auto placeAt = [&](int step) {
        const float t = static_cast<float>(step) / steps;
        return segment.At(1.5f * t) + side * (std::sin(pi * t) * swing);
    };
    for (int k = 0; static_cast<float>(k) < steps && !wood.growth.parts.isWoodCutOff; k++) {
        AddBundle(wood, placeAt(k), placeAt(k + 1));
    }
}

void AddKnots(Wood& wood) {
    PlantParts& parts = wood.growth.parts;
    const float count = static_cast<float>(wood.tubeCount) * wood.growth.params.scale * 2 + 2;
    for (int i = 0; static_cast<float>(i) < count && !parts.isWoodCutOff; i++) {
        const Vec3 aside = wood.Aside(1.5f * wood.bottom);
        const Vec3 centre = wood.segment.At(std::max(wood.random.Fraction(), 0.2f)) + aside;
        parts.isWoodCutOff = !MetaballAdd(parts.wood, centre, wood.bottom * 0.6f * wood.gain);
    }
}

void AddRoots(Wood& wood) {
    constexpr std::array<float, 10> headings = {0, 67, 125, 245, 133, 14, 177, 329, 276, 89};
    const Vec3 foot = wood.segment.start + Vec3{0, -2 * wood.top, 0};
    for (int i = 0; i < 4 * wood.growth.params.depth; i++) {
        const float heading = headings[wood.random.Draw() % headings.size()] * pi / 180;
        const float down = static_cast<float>(wood.random.Draw() % 200 + 20) * 0.02f * wood.top;
        const Vec3 way = {std::cos(heading), down, std::sin(heading)};
        wood.AddTube(foot, foot + way * (wood.top * 12 * wood.gain), wood.top * 1.56f,
                     wood.top * 1.04f);
    }
}

void AddMetaballWood(Growth& growth, const Segment& segment) {
    Wood wood = {growth, segment};
    if (segment.level == 0) {
        AddKnots(wood);
        AddRoots(wood);
        AddBundle(wood, segment.start, segment.At(1));
    } else if (growth.params.twirl > 0) {
        AddWindingBranch(wood);
    } else {
        AddBundle(wood, segment.start, segment.At(1.5f));
    }
}

// ---- Branching

void AddOwnGeometry(Growth& growth, const Segment& segment) {
    if (segment.level >= growth.params.leafLevel) {
        AddLeafCluster(growth, segment);
    } else if (growth.builder == Builder::Metaballs) {
        AddMetaballWood(growth, segment);
    } else {
        AddWoodSegment(growth, segment);
    }
}

void Grow(Growth& growth, Segment segment) {
    const VegetalParams& params = growth.params;
    Vec3Normalize(segment.direction);
    if (segment.level == params.depth) {
        AddLeaf(growth, segment, segment.direction);
        return;
    }
    const bool isCoarse = growth.builder == Builder::Coarse;
    const bool bearsLeaves = segment.level + 1 == params.depth;
    const bool hasLeaves = params.sizeLeaf > 0;
    if (!isCoarse || !bearsLeaves) {
        AddOwnGeometry(growth, segment);
    }

    const auto child = [&](float share, int range) {
        return Segment{segment.level + 1, segment.At(share),
                       growth.random.Turned(segment.direction, range),
                       segment.length * params.scale};
    };
    const int count =
        std::min(TruncateToInt(params.leaf * (bearsLeaves ? 2 : 5)), mostChildren) + 1;
    for (int i = 0; i < count && growth.segmentCount++ < mostSegments; i++) {
        const float along = growth.random.Fraction(1);
        const Segment branch = child((1 - along) * params.noding + along, params.distort);
        if (!bearsLeaves || (hasLeaves && i % (isCoarse ? 6 : 4) != 0)) {
            Grow(growth, branch);
        }
    }
    const Segment tip = child(1, growth.TipRange());
    if (bearsLeaves && hasLeaves) {
        Grow(growth, tip);
    }
}

PlantParts Build(const VegetalParams& params, int seed, Builder builder) {
    const auto position = static_cast<unsigned>(seed) % OperationRandomTable().size();
    Growth growth = {params, builder, {static_cast<int>(position)}};
    CreateTiledPlaneMesh(growth.leaf, params.sizeLeaf);
    ScaleVertexMaps(growth.leaf, 0.1f, 0.1f);
    Grow(growth, {.start = {}, .direction = {1e-5f, -1, 0}, .length = params.size});
    return std::move(growth.parts);
}

} // namespace

PlantParts BuildBranchesFine(const VegetalParams& params, int seed) {
    return Build(params, seed, Builder::Fine);
}

PlantParts BuildBranchesCoarse(const VegetalParams& params, int seed) {
    return Build(params, seed, Builder::Coarse);
}

PlantParts BuildMetaballBranches(const VegetalParams& params, int seed) {
    return Build(params, seed, Builder::Metaballs);
}
