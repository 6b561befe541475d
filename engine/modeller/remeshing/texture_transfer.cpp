#include "engine/modeller/remeshing/texture_transfer.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <set>

#include "engine/mesh/mesh_claims.h"
#include "engine/modeller/remeshing/surface_colours.h"

namespace {

constexpr int largeSize = 6144, largestOfTextures = 4096; // pixels along the target's diagonal

// As large as one picture of all textures that the objects show.
double SideOfTextures(const TextureTransfer& transfer, std::vector<const Object3D*> objects) {
    std::set<int> textures;
    for (const Object3D* object : objects) {
        for (const ObjectFace& face : object->faces) {
            textures.insert(face.nt);
        }
    }
    double texels = 0;
    for (const int texture : textures) {
        const ImageBuffer* picture = transfer.pictureOf ? transfer.pictureOf(texture) : nullptr;
        texels += picture != nullptr ? double{1} * picture->width * picture->height : 0;
    }
    return std::sqrt(texels);
}

int SizeFor(const TextureTransfer& transfer) {
    // More would only repeat what the textures, or the points, tell.
    constexpr double finest = 8;
    double size = 0;
    if (!transfer.takenPictures.empty()) {
        size =
            std::min<double>(finest * SideOfTextures(transfer, transfer.takenPictures), largeSize);
    }
    if (transfer.source != nullptr && transfer.fromPoints) {
        const double points = std::sqrt(static_cast<double>(transfer.source->vertices.size()));
        size = std::max(size, std::min<double>(finest * points, largestOfTextures));
    } else if (transfer.source != nullptr) {
        const double side = SideOfTextures(transfer, {transfer.source});
        size = std::max(size, transfer.isLarge ? std::min<double>(finest * side, largeSize)
                                               : std::min<double>(2 * side, largestOfTextures));
    }
    return static_cast<int>(size);
}

} // namespace

BakedSurface TransferTexturesAfterRemesh(Object3D& target, const TextureTransfer& transfer,
                                         int texture) {
    assert(IsSoundMesh(target) && (transfer.source == nullptr || IsSoundMesh(*transfer.source)));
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
            if (IsCancelled(transfer.control)) {
                return std::nullopt;
            }
            const std::optional<TexelColour> seen = SampleTakenPictures(taken, point, outward);
            return seen || !cloud ? seen : cloud->At(point);
        };
    }
    return BakeSurface(target, bake, texture);
}
