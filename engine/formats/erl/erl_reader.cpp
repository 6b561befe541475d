#include <cmath>
#include <numbers>

#include "engine/animation/keyframe_track.h"
#include "engine/formats/erl/erl_files.h"
#include "engine/formats/model/byte_reader.h"
#include "engine/formats/model/far_places.h"
#include "engine/geometry/iso_surface.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr std::string_view markOfVersion10 = "ERLv1.0(c)GUX", markOfVersion11 = "ERLv1.1(c)GUX";
constexpr float surfaceLevel = 15.1f; // of 255
constexpr int colourMapSize = 16;

struct ColouredVoxel {
    Vec3 place;
    uint16_t colour = 0;
};

struct Volume : ErlVolume {
    std::vector<ColouredVoxel> colours; // where columns enter and leave
};

void ReadColumn(ByteReader& file, std::string_view mark, int x, int y, Volume& volume) {
    const size_t n = volume.n;
    const int count = file.Read<uint16_t>();
    ColouredVoxel entry;
    int firstUnfilled = 0;
    for (int i = 0; i < count && !file.failed; i++) {
        const int z = std::min<int>(file.Read<uint16_t>(), volume.n - 1);
        const ColouredVoxel crossing = {
            {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)},
            mark == markOfVersion11 ? uint16_t{0} : file.Read<uint16_t>()};
        file.Take(i == 0 && mark == markOfVersion10 ? 1 : 0);
        if (i % 2 == 0) {
            entry = crossing;
            firstUnfilled = z;
            continue;
        }
        for (int layer = firstUnfilled; layer < z; layer++) {
            volume.filled[x + n * (y + n * layer)] = 255;
        }
        volume.colours.insert(volume.colours.end(), {entry, crossing});
    }
}

struct BlurTap {
    int x = 0, y = 0, z = 0;
    float weight = 0;
};

// Their weights add up to 1.
std::vector<BlurTap> MakeBlurTaps() {
    constexpr int reach = 3;
    constexpr float centreWeight = 5;
    std::vector<BlurTap> taps;
    float total = 0;
    for (int z = -reach; z <= reach; z++) {
        for (int y = -reach; y <= reach; y++) {
            for (int x = -reach; x <= reach; x++) {
                const float distance = std::sqrt(static_cast<float>(x * x + y * y + z * z)) / reach;
                if (distance < 1) {
                    taps.push_back(
                        {x, y, z, distance == 0 ? centreWeight : std::pow(1 - distance, 0.25f)});
                    total += taps.back().weight;
                }
            }
        }
    }
    for (BlurTap& tap : taps) {
        tap.weight /= total;
    }
    return taps;
}

std::vector<uint8_t> BlurVolume(const Volume& volume) {
    const int n = volume.n;
    const std::vector<BlurTap> taps = MakeBlurTaps();
    const auto rowOf = [&](int row) {
        return std::span(volume.filled).subspan(static_cast<size_t>(row) * n, n);
    };
    std::vector<bool> isEmpty(n * n);
    for (int row = 0; row < n * n; row++) {
        isEmpty[row] = std::ranges::count(rowOf(row), 0) == n;
    }
    std::vector<uint8_t> field(volume.filled.size());
    ParallelFor(n * n, n, [&](int firstRow, int endRow) {
        std::vector<float> sums;
        for (int row = firstRow; row < endRow; row++) {
            sums.assign(n, 0);
            for (const BlurTap& tap : taps) {
                const int y = row % n + tap.y, z = row / n + tap.z;
                if (y < 0 || y >= n || z < 0 || z >= n || isEmpty[y + n * z]) {
                    continue;
                }
                const uint8_t* source = rowOf(y + n * z).data();
                for (int x = std::max(0, -tap.x); x < std::min(n, n - tap.x); x++) {
                    sums[x] += tap.weight * source[x + tap.x];
                }
            }
            std::ranges::transform(
                sums, field.begin() + static_cast<ptrdiff_t>(row) * n,
                [](float sum) { return static_cast<uint8_t>(std::min(sum, 255.0f)); });
        }
    });
    return field;
}

// As MapSpherical maps a vertex.
Vec2 SphericalMapPoint(const Vec3& point) {
    constexpr float pi = std::numbers::pi_v<float>;
    const float turns = std::atan2(point.x, point.z) / (2 * pi);
    return {turns < 0 ? turns + 1 : turns,
            std::atan2(point.y, std::hypot(point.x, point.z)) / pi + 0.5f};
}

// A new pixel is the mean of an old one and its neighbour on that side.
ImageBuffer UpscaleImage2x(const ImageBuffer& picture) {
    ImageBuffer doubled = {.width = picture.width * 2, .height = picture.height * 2};
    for (int y = 0; y < doubled.height; y++) {
        for (int x = 0; x < doubled.width; x++) {
            const int own = y / 2 * picture.width + x / 2;
            const int nextX = (x + 1) / 2, nextY = (y + 1) / 2;
            const bool hasNext = nextX < picture.width && nextY < picture.height;
            const int next = hasNext ? nextY * picture.width + nextX : own;
            for (int i = 0; i < 4; i++) {
                const int sum = picture.pixels[own * 4 + i] + picture.pixels[next * 4 + i];
                doubled.pixels.push_back(static_cast<uint8_t>(sum / 2));
            }
        }
    }
    return doubled;
}

ImageBuffer PaintColourMap(const Volume& volume, const Mat4& voxelToObject) {
    ImageBuffer map = {std::vector<uint8_t>(colourMapSize * colourMapSize * 4, 255), colourMapSize,
                       colourMapSize};
    const auto texel = [](float coordinate) {
        return TruncateToRange(coordinate * colourMapSize, 0, colourMapSize) % colourMapSize;
    };
    for (const ColouredVoxel& voxel : volume.colours) {
        const Vec2 at = SphericalMapPoint(Transformed(voxel.place, voxelToObject));
        uint8_t* pixel = &map.pixels[(texel(at.y) * colourMapSize + texel(at.x)) * 4];
        for (int i = 0; i < 3; i++) {
            pixel[i] = static_cast<uint8_t>((voxel.colour >> (8 - 4 * i) & 15) * 16);
        }
    }
    return UpscaleImage2x(UpscaleImage2x(map));
}

// Behind the file's mark. Why it is refused; empty: it isn't.
std::string_view ReadVolume(ByteReader& file, std::string_view mark, Volume& volume) {
    const int n = volume.n = file.Read<int32_t>();
    volume.min = file.ReadVec3();
    volume.max = file.ReadVec3();
    if (n < 2 || n > maximumErlResolution) {
        return "The file is no ERL file, or its resolution is above 512.";
    }
    if (!file.Holds(n * n, sizeof(uint16_t))) {
        return fileCutShort;
    }
    volume.filled.resize(static_cast<size_t>(n) * n * n);
    for (int column = 0; column < n * n; column++) {
        ReadColumn(file, mark, column / n, column % n, volume);
    }
    return file.failed ? fileCutShort : std::string_view();
}

} // namespace

std::optional<ErlVolume> ReadErlVolume(std::span<const uint8_t> bytes) {
    ByteReader file = {bytes};
    const std::string_view mark = file.ReadText(erlMark.size());
    const bool isKnown = mark == erlMark || mark == markOfVersion10;
    Volume volume;
    if (!ReadVolume(file, isKnown ? mark : markOfVersion11, volume).empty()) {
        return std::nullopt;
    }
    return std::move(static_cast<ErlVolume&>(volume));
}

ModelResult ReadErlFile(const ModelSource& source, int erlDivision) {
    ByteReader file = {source.bytes};
    const std::string_view mark = file.ReadText(erlMark.size());
    Volume volume;
    if (const std::string_view problem = ReadVolume(file, mark, volume); !problem.empty()) {
        return RefuseModel(std::string(problem));
    }
    const int n = volume.n;
    const Vec3 min = volume.min, max = volume.max;

    const std::vector<uint8_t> field = BlurVolume(volume);
    const std::unique_ptr<Object3D> surface =
        PolygonizeIsoSurface({.field = field,
                              .n = n,
                              .level = surfaceLevel,
                              .cellSize = static_cast<float>(erlDivision) / 100});
    if (surface == nullptr || surface->faces.empty()) {
        return RefuseModel("The file's volume is empty.");
    }

    ModelResult result;
    const Vec3 voxelSize = (max - min) * (1 / static_cast<float>(n - 1));
    const std::string name = "Object ERL(resolution:" + std::to_string(n) + ")";
    Object3D& object = *ModelSceneAddObject(result.scene, name, std::move(*surface),
                                            ComposeMatrix(min, {}, voxelSize))
                            .object;
    Vec3 centroid;
    CenterObjectOnCentroid(object, centroid);
    MoveModelObject(object, centroid);
    ComputeVertexNormals(object);
    MapSpherical(object);
    if (mark != markOfVersion10 && mark != markOfVersion11) {
        ModelSceneAddTexture(result.scene, 0, "colours.png").picture =
            PaintColourMap(volume, ComposeMatrix(min - PlaceOf(object).position, {}, voxelSize));
    }
    return result;
}
