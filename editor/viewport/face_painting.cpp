#include "editor/viewport/face_painting.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>

#include "platform/basics/convert.h"

namespace {

struct Texel {
    int64_t x = 0, y = 0;
};

// Of a picture: from the first to one past the last.
struct TexelBox {
    int64_t left = 100000, top = 100000;
    int64_t right = 0, bottom = 0;
};

struct TexelRow {
    int64_t start, end;
};

SceneTextureSlot* PaintedSlot(SceneTextures& textures, const ObjectFace& face) {
    if (face.mark == 0 || face.nt < 0 || face.nt >= textureSlotCount) {
        return nullptr;
    }
    SceneTextureSlot& slot = textures.textureSlots[face.nt];
    return slot.used && !slot.picture->grey && !slot.picture->pixels.empty() ? &slot : nullptr;
}

std::array<Texel, 3> TexelsOf(const Object3D& object, const ObjectFace& face,
                              const ImageBuffer& picture) {
    std::array<Texel, 3> texels;
    for (int corner = 0; corner < 3; corner++) {
        const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
        texels[corner] = {TruncateToInt(vertex.u * static_cast<float>(picture.width)),
                          TruncateToInt(vertex.v * static_cast<float>(picture.height))};
    }
    return texels;
}

void Extend(TexelBox& box, const Texel& texel) {
    box.left = std::min(box.left, texel.x);
    box.top = std::min(box.top, texel.y);
    box.right = std::max(box.right, texel.x);
    box.bottom = std::max(box.bottom, texel.y);
}

PaintedRegion CopyRegion(int slot, const ImageBuffer& picture, const TexelBox& box) {
    const auto left = static_cast<int>(std::clamp<int64_t>(box.left, 0, picture.width));
    const auto top = static_cast<int>(std::clamp<int64_t>(box.top, 0, picture.height));
    // The lowest row is painted, too.
    const auto right = static_cast<int>(std::clamp<int64_t>(box.right, left, picture.width));
    const auto bottom = static_cast<int>(std::clamp<int64_t>(box.bottom + 1, top, picture.height));
    PaintedRegion region = {.slot = slot, .x = left, .y = top};
    region.before.width = right - left;
    region.before.height = bottom - top;
    region.before.hasAlpha = picture.hasAlpha;
    for (int y = top; y < bottom; y++) {
        const auto row = picture.pixels.begin() + int64_t{4} * picture.width * y;
        region.before.pixels.insert(region.before.pixels.end(), row + int64_t{4} * left,
                                    row + int64_t{4} * right);
    }
    return region;
}

void ScanEdgeIntoRows(std::vector<TexelRow>& rows, const Texel& from, const Texel& to) {
    const int64_t height = std::abs(to.y - from.y);
    const int64_t first = std::max<int64_t>(std::min(from.y, to.y), 0);
    const int64_t last = std::min(std::max(from.y, to.y), static_cast<int64_t>(rows.size()) - 1);
    for (int64_t y = first; y <= last; y++) {
        const int64_t x =
            from.x + (height > 0 ? (to.x - from.x) * std::abs(y - from.y) / height : 0);
        rows[y].start = std::min(rows[y].start, x);
        rows[y].end = std::max(rows[y].end, x);
    }
}

void PaintTriangle(ImageBuffer& picture, const std::array<Texel, 3>& texels,
                   const std::array<uint8_t, 3>& colour) {
    std::vector<TexelRow> rows(picture.height, {picture.width, 0});
    for (int edge = 0; edge < 3; edge++) {
        ScanEdgeIntoRows(rows, texels[edge], texels[(edge + 1) % 3]);
    }
    for (int y = 0; y < picture.height; y++) {
        const int64_t end = std::min<int64_t>(rows[y].end, picture.width);
        for (int64_t x = std::max<int64_t>(rows[y].start, 0); x < end; x++) {
            std::ranges::copy(colour, &picture.pixels[4 * (int64_t{picture.width} * y + x)]);
        }
    }
}

} // namespace

std::vector<PaintedRegion> PaintSelectedFaces(const Object3D& object, SceneTextures& textures,
                                              const Vec3& colour) {
    std::map<int, TexelBox> boxes;
    for (const ObjectFace& face : object.faces) {
        if (const SceneTextureSlot* slot = PaintedSlot(textures, face)) {
            for (const Texel& texel : TexelsOf(object, face, *slot->picture)) {
                Extend(boxes[face.nt], texel);
            }
        }
    }
    std::vector<PaintedRegion> regions;
    for (const auto& [slot, box] : boxes) {
        regions.push_back(CopyRegion(slot, *textures.textureSlots[slot].picture, box));
    }
    const auto byte = [](float part) {
        return static_cast<uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255);
    };
    const std::array<uint8_t, 3> bytes = {byte(colour.x), byte(colour.y), byte(colour.z)};
    for (const ObjectFace& face : object.faces) {
        if (SceneTextureSlot* slot = PaintedSlot(textures, face)) {
            ImageBuffer& picture = EditSlotPixels(*slot);
            PaintTriangle(picture, TexelsOf(object, face, picture), bytes);
        }
    }
    return regions;
}
