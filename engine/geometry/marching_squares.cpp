#include "engine/geometry/marching_squares.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <utility>
#include <vector>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/convert.h"

namespace {

constexpr float meshSize = 8;

bool IsComplete(const MarchingPicture& picture) {
    return picture.width > 0 && picture.height > 0 &&
           picture.pixels.size() / 4 / picture.width >= static_cast<size_t>(picture.height);
}

uint8_t PixelAt(const MarchingPicture& picture, int x, int y) {
    return picture.pixels[4 * (static_cast<size_t>(y) * picture.width + x)];
}

// ---- The cells

struct GridPoint {
    int column, row;
};

class OutlineMesher {
public:
    OutlineMesher(const MarchingPicture& picture, int grid)
        : picture(picture),
          grid(grid),
          columns(picture.width / grid),
          rows(picture.height / grid),
          crossings(static_cast<size_t>(columns) * rows, {-1, -1, -1}) {
        for (int row = 0; row < rows; row++) {
            for (int column = 0; column < columns; column++) {
                AddVertex(column * grid, row * grid);
            }
        }
    }

    // Adds the filled part of a polygon of grid points as a fan around its first or last corner.
    void AddFilledPart(std::span<const GridPoint> polygon, bool aroundFirst) {
        std::array<int, 8> corners;
        int count = 0;
        for (size_t i = 0; i < polygon.size(); i++) {
            const GridPoint& from = polygon[i];
            const GridPoint& to = polygon[(i + 1) % polygon.size()];
            if (IsFilled(from)) {
                corners[count++] = from.column + columns * from.row;
            }
            if (IsFilled(from) != IsFilled(to)) {
                corners[count++] = FindCrossing(from, to);
            }
        }
        if (!aroundFirst && count > 0) {
            std::rotate(corners.begin(), corners.begin() + count - 1, corners.begin() + count);
        }
        for (int i = 2; i < count; i++) {
            SetFaceIndices(faces.emplace_back(), corners[0], corners[i - 1], corners[i]);
        }
    }

    const MarchingPicture& picture;
    int grid, columns, rows;
    std::vector<ObjectVertex> vertices; // the grid's, then those of the outline; pixels in x and z
    std::vector<ObjectFace> faces;

private:
    int AddVertex(int x, int y) {
        SetPosition(vertices.emplace_back(), {static_cast<float>(x), 0, static_cast<float>(y)});
        return static_cast<int>(vertices.size()) - 1;
    }

    bool IsFilled(const GridPoint& point) const {
        return PixelAt(picture, point.column * grid, point.row * grid) != 0;
    }

    // The vertex between two grid points, which the cells on both sides share. The search starts at
    // the upper one, on a row at the left one.
    int FindCrossing(GridPoint from, GridPoint to) {
        if (to.row < from.row || (to.row == from.row && to.column < from.column)) {
            std::swap(from, to);
        }
        const int stepX = to.column - from.column, stepY = to.row - from.row;
        const int direction = stepY == 0 ? 0 : stepX == 0 ? 1 : 2;
        int& vertex = crossings[from.column + columns * from.row][direction];
        if (vertex < 0) {
            int x = from.column * grid, y = from.row * grid;
            const uint8_t start = PixelAt(picture, x, y);
            while (PixelAt(picture, x, y) == start) {
                x += stepX;
                y += stepY;
            }
            vertex = AddVertex(x, y);
        }
        return vertex;
    }

    std::vector<std::array<int, 3>> crossings; // right, down, and down to the left of a grid point
};

// Takes over the mesh and sets maps and places for a picture that starts at this pixel.
std::unique_ptr<Object3D> FinishMarchingMesh(OutlineMesher& mesher, int originX, int originZ,
                                             int texture) {
    if (mesher.faces.empty()) {
        return nullptr;
    }
    auto mesh = std::make_unique<Object3D>();
    mesh->vertices = std::move(mesher.vertices);
    mesh->faces = std::move(mesher.faces);
    for (ObjectVertex& vertex : mesh->vertices) {
        vertex.u =
            (vertex.x - static_cast<float>(originX)) / static_cast<float>(mesher.picture.width);
        vertex.v =
            (vertex.z - static_cast<float>(originZ)) / static_cast<float>(mesher.picture.height);
        SetPosition(vertex, {meshSize * vertex.u, 0, meshSize * vertex.v});
    }
    for (ObjectFace& face : mesh->faces) {
        face.nt = static_cast<int16_t>(texture);
    }
    mesh->status = 2;
    mesh->status2 = 2;
    return mesh;
}

// ---- Heights

// One byte for each sample of a picture.
struct Heights {
    int columns, rows;
    std::vector<uint8_t> samples;

    uint8_t& At(int column, int row) {
        return samples[column + static_cast<size_t>(columns) * row];
    }
    // At map coordinates.
    float Lookup(const ObjectVertex& vertex) {
        const int column =
            TruncateToRange(static_cast<float>(columns - 1) * vertex.u, 0, columns - 1);
        const int row = TruncateToRange(static_cast<float>(rows - 1) * vertex.v, 0, rows - 1);
        return At(column, row);
    }
};

Heights SampleHeights(const MarchingPicture& picture, int columns, int rows) {
    Heights heights = {columns, rows, std::vector<uint8_t>(static_cast<size_t>(columns) * rows)};
    for (int row = 0; row < rows; row++) {
        const int y = static_cast<int>(static_cast<int64_t>(row) * picture.height / rows);
        for (int column = 0; column < columns; column++) {
            const int x = static_cast<int>(static_cast<int64_t>(column) * picture.width / columns);
            heights.At(column, row) = PixelAt(picture, x, y);
        }
    }
    return heights;
}

// A finer grid the brighter the picture is.
Heights SampleByBrightness(const MarchingPicture& picture) {
    double bright = 0;
    for (int y = 0; y < picture.height; y++) {
        for (int x = 0; x < picture.width; x++) {
            bright += PixelAt(picture, x, y) > 128 ? 1 : 0;
        }
    }
    const double share = bright / picture.width / picture.height;
    const auto count = [&](int size) {
        return std::max({static_cast<int>(size * share * share * 0.5), size / 16, 1});
    };
    return SampleHeights(picture, count(picture.width), count(picture.height));
}

// Each sample becomes a weighted mean of those around it.
void BlurHeightSamples(Heights& heights) {
    constexpr int reach = 3;
    constexpr std::array<std::array<int, 4>, 4> weights = {
        {{8, 6, 5, 2}, {6, 5, 3, 1}, {5, 3, 2, 1}, {2, 1, 1, 0}}}; // by distance in x and y
    Heights source = heights;
    for (int y = 0; y < heights.rows; y++) {
        for (int x = 0; x < heights.columns; x++) {
            int sum = 0, total = 0;
            for (int row = std::max(y - reach, 0); row <= std::min(y + reach, heights.rows - 1);
                 row++) {
                for (int column = std::max(x - reach, 0);
                     column <= std::min(x + reach, heights.columns - 1); column++) {
                    const int weight = weights[std::abs(row - y)][std::abs(column - x)];
                    sum += weight * source.At(column, row);
                    total += weight;
                }
            }
            heights.At(x, y) = static_cast<uint8_t>(sum / total);
        }
    }
}

// Each sample becomes the mean of the 11 by 11 around it. Sums move along with the window.
void BoxBlurBytes(Heights& heights) {
    constexpr int reach = 5;
    const int columns = heights.columns, rows = heights.rows;
    Heights source = heights;
    std::vector<int> columnSums(columns);
    const auto addRow = [&](int row, int sign) {
        for (int x = 0; row >= 0 && row < rows && x < columns; x++) {
            columnSums[x] += sign * source.At(x, row);
        }
    };
    for (int row = 0; row < reach; row++) {
        addRow(row, 1);
    }
    for (int y = 0; y < rows; y++) {
        addRow(y + reach, 1);
        addRow(y - reach - 1, -1);
        const int height = std::min(y + reach, rows - 1) - std::max(y - reach, 0) + 1;
        int sum = 0;
        for (int x = 0; x < std::min(reach, columns); x++) {
            sum += columnSums[x];
        }
        for (int x = 0; x < columns; x++) {
            sum += x + reach < columns ? columnSums[x + reach] : 0;
            sum -= x > reach ? columnSums[x - reach - 1] : 0;
            const int width = std::min(x + reach, columns - 1) - std::max(x - reach, 0) + 1;
            heights.At(x, y) = static_cast<uint8_t>(sum / (width * height));
        }
    }
}

// The height at a place from 0 to 1 along x and z.
float ProfileHeight(int profile, float x, float z) {
    constexpr float halfTurn = std::numbers::pi_v<float>;
    const float radius = std::min(1.0f, 2 * std::hypot(x - 0.5f, z - 0.5f));
    const auto ridge = [](float along) { return 1 - 2 * std::fabs(along - 0.5f); };
    float height = 0.5f;
    switch (profile) {
        case 1:
            height = 1 - radius;
            break;
        case 2:
            height = ridge(x);
            break;
        case 3:
            height = ridge(z);
            break;
        case 4:
            height = std::sin((radius + 1) * halfTurn / 2);
            break;
        case 5:
            height = std::sin(x * halfTurn);
            break;
        case 6:
            height = std::sin(z * halfTurn);
            break;
        default:
            break;
    }
    return (height - 0.5f) * 1.5f;
}

void RaiseByProfile(Object3D& mesh, const MarchingPicture& picture, int profile) {
    constexpr int profileOfPicture = 7;
    if (profile == profileOfPicture) {
        Heights heights = SampleByBrightness(picture);
        BlurHeightSamples(heights);
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.y = heights.Lookup(vertex) * 0.005882353f - 0.75f;
        }
        return;
    }
    // The first grid point lies at 0, and the last one on each axis ends the mesh.
    Vec3 size;
    for (const ObjectVertex& vertex : mesh.vertices) {
        size = {std::max(size.x, vertex.x), 0, std::max(size.z, vertex.z)};
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.y = ProfileHeight(profile, vertex.x / size.x, vertex.z / size.z);
    }
}

// Turns every connected piece by a random angle.
void ScatterPieces(Object3D& mesh, bool aboutMiddle, RandomGenerator& random) {
    const int pieceCount = TagConnectedPartsWelded(mesh) - 1;
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.tag = 0;
    }
    for (const ObjectFace& face : mesh.faces) {
        for (int i = 0; i < 3; i++) {
            mesh.vertices[Corner(face, i)].tag = face.tag;
        }
    }
    struct Piece {
        Vec3 sum;
        float count = 0;
        Mat4 matrix;
    };
    std::vector<Piece> pieces(pieceCount + 1); // the first one stays: no face uses it
    for (const ObjectVertex& vertex : mesh.vertices) {
        pieces[vertex.tag].sum += Position(vertex);
        pieces[vertex.tag].count++;
    }
    for (size_t i = 1; i < pieces.size(); i++) {
        Piece& piece = pieces[i];
        const auto randomDegrees = [&] { return static_cast<float>(NextRandom(random) % 360); };
        const float z = randomDegrees();
        if (aboutMiddle && piece.count > 0) {
            const Vec3 middle = piece.sum * (1 / piece.count);
            Mat4TranslateVec(piece.matrix, -middle);
            Mat4RotateEulerDegrees(piece.matrix, randomDegrees(), 0, z);
            Mat4TranslateVec(piece.matrix, middle);
        } else if (!aboutMiddle) {
            Mat4RotateEulerDegrees(piece.matrix, 0, 0, z);
        }
    }
    for (ObjectVertex& vertex : mesh.vertices) {
        SetPosition(vertex, Transformed(Position(vertex), pieces[vertex.tag].matrix));
    }
}

} // namespace

std::unique_ptr<Object3D> BuildMarchingMesh(const MarchingPicture& picture, int grid, int texture,
                                            int profile) {
    if (!IsComplete(picture) || grid < 1) {
        return nullptr;
    }
    OutlineMesher mesher(picture, grid);
    for (int row = 0; row + 1 < mesher.rows; row++) {
        for (int column = 0; column + 1 < mesher.columns; column++) {
            const GridPoint right = {column + 1, row}, below = {column, row + 1};
            mesher.AddFilledPart(std::array{GridPoint{column, row}, right, below}, true);
            mesher.AddFilledPart(std::array{right, GridPoint{column + 1, row + 1}, below}, false);
        }
    }
    std::unique_ptr<Object3D> mesh = FinishMarchingMesh(mesher, 0, 0, texture);
    if (mesh) {
        RaiseByProfile(*mesh, picture, profile);
        ComputeVertexNormals(*mesh);
        Vec3 middle;
        CenterObjectOnCentroid(*mesh, middle);
    }
    return mesh;
}

std::unique_ptr<Object3D> BuildSpriteOutlineMesh(const MarchingPicture& picture, int grid) {
    if (!IsComplete(picture) || grid < 1) {
        return nullptr;
    }
    OutlineMesher mesher(picture, grid);
    for (int row = 0; row + 1 < mesher.rows; row++) {
        for (int column = 0; column + 1 < mesher.columns; column++) {
            mesher.AddFilledPart(
                std::array{GridPoint{column, row}, GridPoint{column + 1, row},
                           GridPoint{column + 1, row + 1}, GridPoint{column, row + 1}},
                true);
        }
    }
    std::unique_ptr<Object3D> mesh =
        FinishMarchingMesh(mesher, picture.width / 2, picture.height / 2, 0);
    if (mesh) {
        ComputeVertexNormals(*mesh);
    }
    return mesh;
}

void ApplyMarchingOption(Object3D& mesh, const MarchingPicture& picture, int option,
                         RandomGenerator& random) {
    if (option == marchingRelief && IsComplete(picture)) {
        Heights heights = SampleHeights(picture, picture.width, picture.height);
        const int passes = static_cast<int>(
            static_cast<float>(std::max(picture.width, picture.height)) * 0.08203125f);
        for (int i = 0; i < passes; i++) {
            BoxBlurBytes(heights);
        }
        for (ObjectVertex& vertex : mesh.vertices) {
            vertex.y += heights.Lookup(vertex) / 255;
        }
    }
    if (option == marchingScatterPieces || option == marchingFanPieces) {
        ScatterPieces(mesh, option == marchingScatterPieces, random);
    }
    ComputeVertexNormals(mesh);
    mesh.changed = true;
}
