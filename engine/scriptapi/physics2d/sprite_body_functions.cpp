// Bodies of a plane in the shape of a picture.

#include "engine/geometry/marching_squares.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/physics2d/selection_2d.h"
#include "platform/basics/convert.h"

namespace {

// A part of a picture, where 1 is opaque.
struct Mask {
    std::vector<uint8_t> pixels; // of 4 bytes, of which only the first counts
    int width = 0, height = 0;
};

// The corners are shares of the picture's width and height.
Mask CutMask(const ImageBuffer& picture, Vec2 from, Vec2 to) {
    constexpr int opaqueAbove = 16;
    const auto pixelAt = [](float share, int size) {
        return TruncateToRange(share * static_cast<float>(size), 0, size);
    };
    const int left = pixelAt(from.x, picture.width), top = pixelAt(from.y, picture.height);
    Mask mask = {{}, pixelAt(to.x, picture.width) - left, pixelAt(to.y, picture.height) - top};
    if (mask.width <= 0 || mask.height <= 0) {
        return {};
    }
    mask.pixels.resize(size_t{4} * mask.width * mask.height);
    for (int y = 0; y < mask.height; y++) {
        for (int x = 0; x < mask.width; x++) {
            const size_t source = size_t{4} * (size_t{1} * (top + y) * picture.width + left + x);
            mask.pixels[size_t{4} * (size_t{1} * y * mask.width + x)] =
                picture.pixels[source + 3] > opaqueAbove ? 1 : 0;
        }
    }
    return mask;
}

// The sides of the mesh that belong to one face only.
void AddOutline(Body2D& body, Object3D& mesh, float scale) {
    BuildFaceNeighboursWelded(mesh);
    const auto pointOf = [&](int vertex) {
        return Vec2{scale * mesh.vertices[vertex].x, -scale * mesh.vertices[vertex].z};
    };
    for (const ObjectFace& face : mesh.faces) {
        for (int side = 0; side < 3; side++) {
            if (face.neighbour[side] < 0) {
                const Vec2 from = pointOf(Corner(face, side));
                const Vec2 to = pointOf(Corner(face, (side + 1) % 3));
                Add2DSegment(body, to.x, to.y, from.x, from.y); // counterclockwise
            }
        }
    }
}

int32_t AddSprite(ScriptCall& call) {
    Body2D* body = FindBody2D(call);
    if (body == nullptr) {
        return -1;
    }
    const SceneTextureSlot* texture = TextureAt(call, 0);
    const int cells = call.Int(5);
    if (texture == nullptr || cells <= 0) {
        return 0;
    }
    const CopyOnWrite<ImageBuffer> picture = SlotPixels(*texture);
    if (picture->pixels.empty() || picture->grey) {
        return 0;
    }
    const Mask mask =
        CutMask(*picture, {call.Float(1), call.Float(2)}, {call.Float(3), call.Float(4)});
    const int grid = mask.width / cells + 1;
    if (const std::unique_ptr<Object3D> mesh =
            BuildSpriteOutlineMesh({mask.pixels, mask.width, mask.height}, grid)) {
        AddOutline(*body, *mesh, call.Float(6));
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {{"addSprite", AddSprite}};

} // namespace

void BindPhysics2dSpriteBodyFunctions(Session& session) {
    BindHandlers(session, handlers);
}
