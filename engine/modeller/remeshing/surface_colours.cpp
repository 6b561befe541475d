#include "engine/modeller/remeshing/surface_colours.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>

#include "engine/geometry/face_pieces.h"
#include "engine/math/unit_length.h"
#include "engine/mesh/face_probe.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "platform/basics/convert.h"

TexelColour SampleTexel(const ImageBuffer* picture, Vec2 map) {
    if (picture == nullptr || picture->pixels.empty()) {
        return {255, 255, 255, 255};
    }
    const auto texel = [](float coordinate, int size) {
        const float inside = coordinate - std::floor(coordinate);
        return static_cast<size_t>(TruncateToRange(inside * static_cast<float>(size), 0, size - 1));
    };
    const size_t pixel =
        texel(map.y, picture->height) * picture->width + texel(map.x, picture->width);
    if (picture->grey) {
        const uint8_t grey = picture->pixels[pixel];
        return {grey, grey, grey, 255};
    }
    const uint8_t* bytes = &picture->pixels[pixel * 4];
    return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

FaceTexel SampleFaceTexel(const Object3D& object, const ObjectFace& face, const Vec3& point,
                          const ImageBuffer* picture) {
    const Vec2 map = Blend(VertexMaps(object, face), FindShares(FaceCorners(object, face), point));
    return {map, SampleTexel(picture, map)};
}

namespace {

uint8_t ColourByte(float value) {
    return static_cast<uint8_t>(TruncateToRange(value * 255 + 0.5f, 0, 255));
}

} // namespace

CloudColours::CloudColours(const Object3D& cloud) : tree(PackPositions(cloud)) {
    for (const ObjectVertex& vertex : cloud.vertices) {
        const Vec4 colour = VertexColour(vertex);
        colours.push_back({colour.x, colour.y, colour.z});
    }
}

std::optional<TexelColour> CloudColours::At(const Vec3& place) const {
    constexpr int mixed = 4;
    thread_local std::vector<NearPoint> near;
    tree.Nearest(place, mixed, near);
    if (near.empty()) {
        return std::nullopt;
    }
    // The farthest of them counts least, so that colours change without steps.
    const float reach = near.back().distanceSquared * 1.1f + 1e-20f;
    Vec3 sum;
    float total = 0;
    for (const NearPoint& point : near) {
        const float weight = reach / (point.distanceSquared + reach * 1e-3f) - 0.9f;
        sum += colours[point.number] * weight;
        total += weight;
    }
    sum = sum * (1 / total);
    return TexelColour{ColourByte(sum.x), ColourByte(sum.y), ColourByte(sum.z), 255};
}

namespace {

void FindCone(TakenPicture& taken) {
    std::vector<Vec3> directions;
    for (const TakenPicture::Face& face : taken.faces) {
        for (const Vec3& corner : face.corners) {
            Vec3 direction = corner - taken.eye;
            if (Vec3Normalize(direction) > 0) {
                directions.push_back(direction);
                taken.middle += direction;
            }
        }
    }
    Vec3Normalize(taken.middle);
    constexpr float rounding = 1e-4f;
    taken.cosine = 1;
    for (const Vec3& direction : directions) {
        taken.cosine = std::min(taken.cosine, Vec3Dot(direction, taken.middle) - rounding);
    }
    taken.cosine = taken.cosine > 0 ? taken.cosine : -1; // wider ones aren't convex
}

} // namespace

std::vector<TakenPicture> FindTakenPictures(std::span<const Object3D* const> objects,
                                            const PictureOfTexture& pictureOf) {
    std::vector<TakenPicture> pictures;
    for (const Object3D* object : objects) {
        if (object->faces.empty()) {
            continue;
        }
        TakenPicture& taken = pictures.emplace_back();
        taken.eye = Position(object->vertices[0]);
        for (const ObjectFace& face : object->faces) {
            taken.faces.push_back({FaceCorners(*object, face), VertexMaps(*object, face),
                                   face.normal, pictureOf ? pictureOf(face.nt) : nullptr});
        }
        taken.tree = BuildFaceTree(*object, FacePositions::Stored);
        FindCone(taken);
    }
    return pictures;
}

std::optional<TexelColour> SampleTakenPictures(std::span<const TakenPicture> pictures,
                                               const Vec3& point, const Vec3& outward) {
    assert(HasUnitLength(outward));
    constexpr int mostMixed = 5;
    constexpr float leastFacing = 0.3f; // cosine between the picture and the surface
    struct Hit {
        float distance = 0, weight = 0;
        TexelColour colour = {};
    };
    std::array<Hit, mostMixed + 1> hits;
    int count = 0;
    for (const TakenPicture& taken : pictures) {
        const Vec3 way = point - taken.eye;
        if (Vec3Dot(way, taken.middle) < taken.cosine * Vec3Length(way)) {
            continue;
        }
        FaceProbe probe = MakeFaceProbe(taken.eye, point);
        probe.beyond = 0; // the eye is a corner of some faces
        for (const FaceMeeting& meeting : FindAllFaces(taken.tree, probe)) {
            const TakenPicture::Face& face = taken.faces[meeting.face];
            if (!(Vec3Dot(face.normal, outward) < -leastFacing)) {
                continue;
            }
            const Vec3 place = taken.eye + probe.direction * meeting.distance;
            const Vec2 map = Blend(face.map, FindShares(face.corners, place));
            const float fromMiddle = std::min(
                std::hypot(map.x - 0.5f, map.y - 0.5f) * std::numbers::sqrt2_v<float>, 1.0f);
            const float weight = std::clamp(
                std::sin(2 * std::numbers::pi_v<float> * fromMiddle) + 1 - fromMiddle, 0.0f, 1.0f);
            const Hit hit = {Vec3Length(place - point), weight, SampleTexel(face.picture, map)};
            int slot = count;
            for (; slot > 0 && hits[slot - 1].distance > hit.distance; slot--) {
                hits[slot] = hits[slot - 1];
            }
            hits[slot] = hit;
            count = std::min(count + 1, mostMixed);
        }
    }
    if (count == 0) {
        return std::nullopt;
    }
    float total = 0;
    for (int i = 0; i < count; i++) {
        total += hits[i].weight;
    }
    TexelColour colour = {0, 0, 0, 255};
    for (int channel = 0; channel < 3; channel++) {
        float sum = 0;
        for (int i = 0; i < count; i++) {
            const float share = total > 0 ? hits[i].weight / total : 1 / static_cast<float>(count);
            sum += static_cast<float>(hits[i].colour[channel]) * share;
        }
        colour[channel] = static_cast<uint8_t>(TruncateToRange(sum + 0.01f, 0, 255));
    }
    return colour;
}
