#pragma once

// What colour something has at a point: a textured face, the points of a cloud, or pictures that
// stand around an object.

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "engine/geometry/point_tree.h"
#include "engine/mesh/face_tree.h"
#include "engine/modeller/mapping/texture_islands.h"

using TexelColour = std::array<uint8_t, 4>; // R, G, B, A

// The texel at these coordinates; the picture repeats. White: there is no picture.
TexelColour SampleTexel(const ImageBuffer* picture, Vec2 map);

// What a face shows at a point, by its vertices' map.
struct FaceTexel {
    Vec2 map;
    TexelColour colour;
};
FaceTexel SampleFaceTexel(const Object3D& object, const ObjectFace& face, const Vec3& point,
                          const ImageBuffer* picture);

// The colours of a cloud's points (VertexColour), mixed from those nearest to a place. Any number
// of threads may ask it.
class CloudColours {
public:
    explicit CloudColours(const Object3D& cloud);
    std::optional<TexelColour> At(const Vec3& place) const; // nothing: there are no points

private:
    NearestPointTree tree;
    std::vector<Vec3> colours; // 0 to 1
};

// ---- Pictures of an object that were taken around it: textured faces, and as the first vertex the
// place that each was taken from.

struct TakenPicture {
    struct Face {
        std::array<Vec3, 3> corners;
        std::array<Vec2, 3> map;
        Vec3 normal;
        const ImageBuffer* picture = nullptr;
    };
    Vec3 eye;
    std::vector<Face> faces;
    FaceTree tree; // over them

    // All of them lie within a cone from the eye.
    Vec3 middle;       // its axis
    float cosine = -1; // of half its angle
};
// By stored positions; objects without faces are left out.
std::vector<TakenPicture> FindTakenPictures(std::span<const Object3D* const> objects,
                                            const PictureOfTexture& pictureOf);

// The colour of a point whose surface looks this way: from the five nearest pictures that face it,
// whose middles count most. Nothing: no picture shows it.
std::optional<TexelColour> SampleTakenPictures(std::span<const TakenPicture> pictures,
                                               const Vec3& point, const Vec3& outward);
