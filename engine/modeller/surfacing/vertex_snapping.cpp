#include "engine/modeller/surfacing/vertex_snapping.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <set>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_bounds.h"
#include "engine/modeller/remeshing/surface_colours.h"
#include "engine/modeller/surfacing/cell_points.h"
#include "engine/modeller/surfacing/colour_textures.h"

namespace {

// For each vertex the first one in its cell.
std::vector<int> FindRepresentatives(const Object3D& object) {
    constexpr float cells = 255;
    const ObjectBounds bounds = VertexBounds(object);
    const auto cellOn = [&](float place, float least, float most) {
        const float part = (place - least) / (most - least); // no number in a flat box
        return part > 0 ? static_cast<int>(std::min(part, 1.0f) * cells) : 0;
    };
    NumberTable firstOfCell(object.vertices.size());
    std::vector<int> representatives;
    for (int i = 0; i < VertexCount(object); i++) {
        const Vec3 place = Position(object.vertices[i]);
        int& first = firstOfCell[CellKey({cellOn(place.x, bounds.min.x, bounds.max.x),
                                          cellOn(place.y, bounds.min.y, bounds.max.y),
                                          cellOn(place.z, bounds.min.z, bounds.max.z)})];
        first = first < 0 ? i : first;
        representatives.push_back(first);
    }
    return representatives;
}

Colour Between(const Colour& a, const Colour& b) {
    Colour mean;
    std::ranges::transform(a, b, mean.begin(),
                           [](int x, int y) { return static_cast<uint8_t>((x + y) / 2); });
    return mean;
}

} // namespace

ImageBuffer TopologizeObject(Object3D& object, const PictureOfTexture& pictureOf, int texture) {
    assert(IsSoundMesh(object));
    const std::vector<int> representatives = FindRepresentatives(object);
    const auto isSnapped = [&](const ObjectFace& face) {
        return representatives[face.n0] != face.n0 || representatives[face.n1] != face.n1 ||
               representatives[face.n2] != face.n2;
    };
    const auto snapped = static_cast<int>(std::ranges::count_if(object.faces, isSnapped));
    ColourBlocks blocks(snapped);
    if (snapped == 0 || !blocks.HasPicture()) {
        return {};
    }
    CopyVertexMapsToFaces(object);

    std::vector<ObjectFace> kept, rebuilt;
    std::set<std::array<int, 3>> known;
    int block = 0;
    for (const ObjectFace& face : object.faces) {
        if (!isSnapped(face)) {
            kept.push_back(face);
            continue;
        }
        std::array<Colour, 3> colours;
        ObjectFace moved = face;
        for (int corner = 0; corner < 3; corner++) {
            const TexelColour texel = SampleTexel(pictureOf(face.nt), face.map[corner]);
            colours[corner] = {texel[0], texel[1], texel[2]};
            Corner(moved, corner) = representatives[Corner(face, corner)];
        }
        blocks.Paint(block, colours, Between(colours[1], colours[2]));
        moved.map = blocks.MapOf(block++);
        moved.nt = static_cast<int16_t>(texture);
        std::array<int, 3> corners = {moved.n0, moved.n1, moved.n2};
        std::ranges::sort(corners);
        const bool hasArea = corners[0] != corners[1] && corners[1] != corners[2];
        if (hasArea && known.insert(corners).second) {
            rebuilt.push_back(moved);
        }
    }
    kept.insert(kept.end(), rebuilt.begin(), rebuilt.end());
    object.faces = std::move(kept);
    object.hasNeighbours = false;
    ShareVerticesByFaceMaps(object);
    ComputeVertexNormals(object);
    object.changed = true;
    return std::move(blocks.picture);
}
