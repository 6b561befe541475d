#include "engine/shapes/landscape.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <span>

#include "engine/mesh/normals.h"
#include "engine/shapes/mesh_building.h"
#include "platform/basics/random.h"

namespace {

constexpr int stampSide = 256;
constexpr int snowLine = 200, rockLine = 140;

struct HeightMap {
    std::span<const uint8_t> heights;
    int width = 0, height = 0;

    int At(int x, int y) const {
        return heights[static_cast<size_t>(std::clamp(y, 0, height - 1)) * width +
                       std::clamp(x, 0, width - 1)];
    }
};

// ---- Rain

// How deep each pixel of a pattern is carved, 0 to 255.
using Stamp = std::vector<uint8_t>;

class StampPainter {
public:
    StampPainter(float depth, int width) : deepest(depth), reach(width) {}

    // A line that turns a little at each step. `split`: the steps between its branches.
    void DrawStream(Vec2 place, float angle, float turn, int length, int split) {
        for (int i = 0; i < length; i++) {
            angle += (NextRandomFraction(random) - 0.5f) * turn;
            place += {std::cos(angle), std::sin(angle)};
            Dot(place);
            if (split > 0 && i % split == split - 1) {
                const float side = NextRandom(random) % 2 == 0 ? 0.7f : -0.7f;
                DrawStream(place, angle + side, turn, (length - i) / 2, split);
            }
        }
    }

    Stamp Finish() const {
        Stamp stamp(depths.size());
        std::ranges::transform(depths, stamp.begin(), [&](float depth) {
            return static_cast<uint8_t>(depth * deepest * 255);
        });
        return stamp;
    }

    RandomGenerator random;

private:
    void Dot(Vec2 place) {
        const int x = static_cast<int>(place.x), y = static_cast<int>(place.y);
        for (int row = std::max(y - reach, 0); row <= std::min(y + reach, stampSide - 1); row++) {
            for (int column = std::max(x - reach, 0); column <= std::min(x + reach, stampSide - 1);
                 column++) {
                const Vec2 away = {static_cast<float>(column) - place.x,
                                   static_cast<float>(row) - place.y};
                float& depth = depths[static_cast<size_t>(row) * stampSide + column];
                depth = std::max(depth, 1 - Vec2Length(away) / static_cast<float>(reach));
            }
        }
    }

    float deepest; // in the middle of a line
    int reach;     // of a line to each side
    std::vector<float> depths = std::vector<float>(size_t{stampSide} * stampSide);
};

// Ravines that run down from a summit.
Stamp DrawRavines() {
    constexpr int count = 7, length = 120;
    constexpr float middle = stampSide / 2.0f;
    StampPainter painter(0.25f, 9);
    for (int i = 0; i < count; i++) {
        const float angle = static_cast<float>(i) * 2 * std::numbers::pi_v<float> / count;
        painter.DrawStream({middle, middle}, angle, 0.5f, length, 40);
    }
    return painter.Finish();
}

// Brooks that wind through low land.
Stamp DrawBrooks() {
    constexpr int count = 3, length = 200;
    StampPainter painter(0.5f, 6);
    for (int i = 0; i < count; i++) {
        const Vec2 start = {NextRandomFraction(painter.random) * stampSide,
                            NextRandomFraction(painter.random) * stampSide};
        painter.DrawStream(start, NextRandomFraction(painter.random) * 6, 0.9f, length, 0);
    }
    return painter.Finish();
}

void Carve(LandscapeOptions& map, const Stamp& stamp, int x, int y, int strength) {
    for (int i = 0; i < stampSide; i++) {
        const int row = y + i - stampSide / 2;
        for (int j = 0; row >= 0 && row < map.height && j < stampSide; j++) {
            const int column = x + j - stampSide / 2;
            if (column >= 0 && column < map.width) {
                uint8_t& height = map.heights[static_cast<size_t>(row) * map.width + column];
                const int depth = strength * stamp[static_cast<size_t>(i) * stampSide + j] / 200;
                height = static_cast<uint8_t>(std::max(height - depth, 0));
            }
        }
    }
}

void LetItRain(LandscapeOptions& map) {
    constexpr int showers = 150, mountain = 99, ravineDepth = 19, brookDepth = 5;
    const Stamp ravines = DrawRavines(), brooks = DrawBrooks();
    RandomGenerator random;
    for (int i = 0; i < showers; i++) {
        const int x = NextRandom(random) % map.width, y = NextRandom(random) % map.height;
        const bool isHigh = map.heights[static_cast<size_t>(y) * map.width + x] > mountain;
        Carve(map, isHigh ? ravines : brooks, x, y, isHigh ? ravineDepth : brookDepth);
    }
}

// ---- The mesh

// Cells of the map that are flat enough for one fan of triangles.
struct Block {
    int x0 = 0, y0 = 0, x1 = 0, y1 = 0;
};

class TerrainBuilder {
public:
    explicit TerrainBuilder(const HeightMap& map)
        : map(map),
          tolerance(ToleranceFor(map)),
          blockOfCell(static_cast<size_t>(map.width) * map.height),
          vertexOfPoint(static_cast<size_t>(map.width + 1) * (map.height + 1), -1) {
        Divide({0, 0, map.width, map.height});
    }

    void Build(Object3D& object) {
        for (const Block& block : blocks) {
            for (const Vec2& corner : {Vec2{0, 0}, Vec2{1, 1}, Vec2{0, 1}, Vec2{1, 0}}) {
                VertexAt(corner.x > 0 ? block.x1 : block.x0, corner.y > 0 ? block.y1 : block.y0);
            }
            VertexAt((block.x0 + block.x1) / 2, (block.y0 + block.y1) / 2);
        }
        for (const Block& block : blocks) {
            AddFan(block);
        }
        BeginMesh(object, static_cast<int>(points.size()), static_cast<int>(triangles.size()));
        for (size_t i = 0; i < triangles.size(); i++) {
            SetFaceIndices(object.faces[i], triangles[i][0], triangles[i][1], triangles[i][2]);
        }
    }

    struct Point {
        int x, y;
    };
    std::vector<Point> points; // of each vertex

private:
    static constexpr int smallestSide = 3;

    // What a flat block may leave out, in steps of height. Gentle hills would vanish in what high
    // mountains can spare.
    static int ToleranceFor(const HeightMap& map) {
        constexpr int least = 6, most = 10, mountains = 150;
        const auto [low, high] = std::ranges::minmax(map.heights);
        return std::clamp((high - low) * most / mountains, least, most);
    }

    void Divide(const Block& block) {
        if (IsRugged(block)) {
            // A side of 3 cells stays whole, so that each block has a point in its middle.
            const bool cutsColumns = block.x1 - block.x0 > smallestSide;
            const bool cutsRows = block.y1 - block.y0 > smallestSide;
            const int x = cutsColumns ? (block.x0 + block.x1) / 2 : block.x1;
            const int y = cutsRows ? (block.y0 + block.y1) / 2 : block.y1;
            Divide({block.x0, block.y0, x, y});
            if (cutsRows) {
                Divide({block.x0, y, x, block.y1});
            }
            if (cutsColumns) {
                Divide({x, block.y0, block.x1, y});
            }
            if (cutsRows && cutsColumns) {
                Divide({x, y, block.x1, block.y1});
            }
            return;
        }
        for (int y = block.y0; y < block.y1; y++) {
            std::fill_n(&blockOfCell[CellAt(block.x0, y)], block.x1 - block.x0,
                        static_cast<int>(blocks.size()));
        }
        blocks.push_back(block);
    }

    // Whether it differs much from the sloping plane between its corners.
    bool IsRugged(const Block& block) const {
        const int columns = block.x1 - block.x0, rows = block.y1 - block.y0;
        if (std::max(columns, rows) <= smallestSide) {
            return false;
        }
        const int upperLeft = map.At(block.x0, block.y0),
                  upperRight = map.At(block.x1 - 1, block.y0);
        const int lowerLeft = map.At(block.x0, block.y1 - 1);
        const int lowerRight = map.At(block.x1 - 1, block.y1 - 1);
        int low = 1000, high = -1000;
        for (int row = 0; row < rows; row++) {
            const int left = upperLeft + row * (lowerLeft - upperLeft) / rows;
            const int right = upperRight + row * (lowerRight - upperRight) / rows;
            for (int column = 0; column < columns; column++) {
                const int estimate = left + column * (right - left) / columns;
                const int difference = map.At(block.x0 + column, block.y0 + row) - estimate;
                low = std::min(low, difference);
                high = std::max(high, difference);
            }
        }
        return high - low >= tolerance;
    }

    size_t CellAt(int x, int y) const { return static_cast<size_t>(y) * map.width + x; }

    int VertexAt(int x, int y) {
        int& vertex = vertexOfPoint[static_cast<size_t>(y) * (map.width + 1) + x];
        if (vertex < 0) {
            vertex = static_cast<int>(points.size());
            points.push_back({x, y});
        }
        return vertex;
    }

    void AddFan(const Block& block) {
        const int centre = VertexAt((block.x0 + block.x1) / 2, (block.y0 + block.y1) / 2);
        AddUpright(centre, block, block.x1, block.x1);
        AddUpright(centre, block, block.x0, block.x0 - 1);
        AddLevel(centre, block, block.y0, block.y0 - 1);
        AddLevel(centre, block, block.y1, block.y1);
    }

    // A side ends a triangle wherever a smaller neighbour has a corner, so there are no cracks.
    void AddUpright(int centre, const Block& block, int x, int neighbourColumn) {
        const bool isEdge = neighbourColumn < 0 || neighbourColumn >= map.width;
        for (int y = block.y0; y < block.y1;) {
            const int end =
                isEdge ? block.y1
                       : std::min(block.y1, blocks[blockOfCell[CellAt(neighbourColumn, y)]].y1);
            AddTriangle(centre, VertexAt(x, y), VertexAt(x, end));
            y = end;
        }
    }
    void AddLevel(int centre, const Block& block, int y, int neighbourRow) {
        const bool isEdge = neighbourRow < 0 || neighbourRow >= map.height;
        for (int x = block.x0; x < block.x1;) {
            const int end =
                isEdge ? block.x1
                       : std::min(block.x1, blocks[blockOfCell[CellAt(x, neighbourRow)]].x1);
            AddTriangle(centre, VertexAt(x, y), VertexAt(end, y));
            x = end;
        }
    }

    void AddTriangle(int c, int a, int b) {
        const Point &pc = points[c], &pa = points[a], &pb = points[b];
        const int turn = (pb.y - pa.y) * (pb.x - pc.x) - (pb.y - pc.y) * (pb.x - pa.x);
        if (turn != 0) {
            triangles.push_back(turn > 0 ? std::array{c, b, a} : std::array{c, a, b});
        }
    }

    HeightMap map;
    int tolerance;
    std::vector<Block> blocks;
    std::vector<int> blockOfCell, vertexOfPoint;
    std::vector<std::array<int, 3>> triangles;
};

// ---- Colours

// Twice as many pixels each way, with the means of neighbours between them.
std::vector<uint8_t> Upsample(const HeightMap& map) {
    std::vector<uint8_t> result(map.heights.size() * 4);
    for (int y = 0; y < map.height; y++) {
        for (int x = 0; x < map.width; x++) {
            const int here = map.At(x, y);
            uint8_t* upper = &result[(static_cast<size_t>(2 * y) * map.width + x) * 2];
            uint8_t* lower = upper + size_t{2} * map.width;
            upper[0] = static_cast<uint8_t>(here);
            upper[1] = static_cast<uint8_t>((here + map.At(x + 1, y)) / 2);
            lower[0] = static_cast<uint8_t>((here + map.At(x, y + 1)) / 2);
            lower[1] = static_cast<uint8_t>((here + map.At(x + 1, y + 1)) / 2);
        }
    }
    return result;
}

using Colour = std::array<int, 3>;

Colour ColourOfGround(int height, int drop, int rise, RandomGenerator& random) {
    const auto draw = [&](int range) { return NextRandom(random) % range; };
    const auto grey = [](int shade) { return Colour{shade, shade, shade}; };
    constexpr Colour earth = {50, 35, 15}, dryGrass = {60, 75, 30};
    constexpr int steep = 3, valley = 60;
    if (drop == 0 && height < valley) {
        if (rise >= steep) {
            return grey(draw(50) + 130);
        }
        NextRandom(random); // one number of the sequence is left out
        const int c = draw(8);
        return draw(100) <= 60 ? earth : Colour{10 * c / 8 + 50, 5 * c + 35, 15 * c / 8 + 15};
    }
    if (drop >= steep || rise >= steep) {
        return grey(draw(50) + 100);
    }
    const int zone = height + draw(50) - 25, c = draw(32);
    if (zone > snowLine) {
        return grey(255);
    }
    if (zone > rockLine) {
        return grey(100);
    }
    if (zone > 120) {
        return {40 * c / 32 + 60, 25 * c / 32 + 75, 70 * c / 32 + 30};
    }
    if (zone > 30) {
        return {c + 60, c + 75, c + 30};
    }
    return zone > 25 && draw(100) > 70 ? dryGrass : earth;
}

} // namespace

void CreateLandscapeMesh(Object3D& object, LandscapeOptions& options) {
    BeginMesh(object, 0, 0);
    if (options.width < 1 || options.height < 1 || options.width > maximumLandscapeSide ||
        options.height > maximumLandscapeSide ||
        options.heights.size() != static_cast<size_t>(options.width) * options.height) {
        return;
    }
    LetItRain(options);

    constexpr float pixelSize = 0.5f, heightStep = -0.25f, textureRepeats = 12;
    constexpr int grassLine = 30, mountainLine = 80;
    const HeightMap map = {options.heights, options.width, options.height};
    TerrainBuilder terrain(map);
    terrain.Build(object);
    const float repeats = options.hasColours ? 1 : textureRepeats;
    std::vector<int> heights;
    for (int i = 0; i < VertexCount(object); i++) {
        const auto [x, y] = terrain.points[i];
        heights.push_back(map.At(x, y));
        SetMappedVertex(object.vertices[i],
                        {static_cast<float>(x - map.width / 2) * pixelSize,
                         static_cast<float>(heights[i]) * heightStep,
                         static_cast<float>(y - map.height / 2) * pixelSize},
                        {repeats * static_cast<float>(x) / static_cast<float>(map.width),
                         repeats * static_cast<float>(y) / static_cast<float>(map.height)});
    }
    for (ObjectFace& face : object.faces) {
        const int top = std::max({heights[face.n0], heights[face.n1], heights[face.n2]});
        const int zone = options.hasColours || top < grassLine ? 0 : top < mountainLine ? 1 : 2;
        face.nt = static_cast<int16_t>(options.textures[zone]);
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
            face.map[corner] = {vertex.u, vertex.v};
        }
    }
    ComputeVertexNormals(object);
}

LandscapeColours PaintLandscape(const LandscapeOptions& options) {
    constexpr int largestSide = 4096, finest = 8; // texels a pixel
    int scale = finest;
    while (scale > 1 && scale * std::max(options.width, options.height) > largestSide) {
        scale /= 2;
    }
    std::vector<uint8_t> fine = options.heights;
    HeightMap map = {fine, options.width, options.height};
    for (int i = scale; i > 2; i /= 2) {
        fine = Upsample(map);
        map = {fine, 2 * map.width, 2 * map.height};
    }
    LandscapeColours colours = {{}, scale * options.width, scale * options.height};
    colours.rgba.resize(size_t{4} * colours.width * colours.height);
    RandomGenerator random;
    for (int i = 0; i < colours.width; i++) {
        for (int j = 0; j < colours.height; j++) {
            const int x = i * map.width / colours.width, y = j * map.height / colours.height;
            const int here = map.At(x, y);
            const auto [low, high] = std::minmax(
                {map.At(x - 1, y), map.At(x + 1, y), map.At(x, y - 1), map.At(x, y + 1)});
            const Colour colour =
                ColourOfGround(here, std::abs(here - low), std::abs(here - high), random);
            uint8_t* texel = &colours.rgba[(static_cast<size_t>(j) * colours.width + i) * 4];
            std::ranges::copy(colour, texel);
            texel[3] = 255;
        }
    }
    return colours;
}
