#include "engine/modeller/remeshing/texture_transfer.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "engine/modeller/remeshing/surface_colours.h"

namespace {

constexpr int largeSize = 6144, largestOfTextures = 4096; // pixels along the target's diagonal

int SizeFor(const TextureTransfer& transfer) {
    if (transfer.source == nullptr || transfer.isLarge || !transfer.takenPictures.empty()) {
        return largeSize;
    }
    if (transfer.fromPoints) {
        constexpr double texelsBesidePoint = 8; // along the diagonal
        const double side = std::sqrt(static_cast<double>(transfer.source->vertices.size()));
        return static_cast<int>(std::min<double>(texelsBesidePoint * side, largestOfTextures));
    }
    std::set<int> textures;
    for (const ObjectFace& face : transfer.source->faces) {
        textures.insert(face.nt);
    }
    double texels = 0;
    for (const int texture : textures) {
        const ImageBuffer* picture = transfer.pictureOf ? transfer.pictureOf(texture) : nullptr;
        texels += picture != nullptr ? double{1} * picture->width * picture->height : 0;
    }
    return static_cast<int>(std::min<double>(2 * std::sqrt(texels), largestOfTextures));
}

} // namespace

BakedSurface TransferTexturesAfterRemesh(Object3D& target, const TextureTransfer& transfer,
                                         int texture) {
    const std::vector<TakenPicture> taken =
        FindTakenPictures(transfer.takenPictures, transfer.pictureOf);
    std::optional<CloudColours> cloud;
    if (transfer.fromPoints && transfer.source != nullptr) {
        cloud.emplace(*transfer.source);
    }
    SurfaceBake bake = {.source = transfer.fromPoints ? nullptr : transfer.source,
                        .pictureOf = transfer.pictureOf,
                        .previous = transfer.previous,
                        .previousPicture = transfer.previousPicture,
                        .size = std::max(SizeFor(transfer), 16),
                        .withHeights = transfer.withHeights,
                        .control = transfer.control};
    if (!taken.empty() || cloud) {
        bake.colourAt = [&](const Vec3& point, const Vec3& outward) -> std::optional<TexelColour> {
            const std::optional<TexelColour> seen = SampleTakenPictures(taken, point, outward);
            return seen || !cloud ? seen : cloud->At(point);
        };
    }
    return BakeSurface(target, bake, texture);
}
