#include "engine/edit/textures/texture_selections.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "engine/image/slot_pictures.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/scene_record.h"

namespace {

using Colour = std::array<int, 3>;

constexpr int samplesAlong = 4;
using Samples = std::array<Colour, samplesAlong * samplesAlong>;

// In rows across the face, from its first corner to the opposite edge.
Samples SamplesOf(const ImageBuffer& picture, const MapTriangle& map) {
    constexpr float step = 1.0f / (samplesAlong - 1);
    Samples samples;
    for (int i = 0; i < samplesAlong; i++) {
        for (int j = 0; j < samplesAlong; j++) {
            const float down = static_cast<float>(i) * step;
            const float across = down * static_cast<float>(j) * step;
            const Vec2 place = {
                map[0].x + (map[1].x - map[0].x) * (down - across) + (map[2].x - map[0].x) * across,
                map[0].y + (map[1].y - map[0].y) * (down - across) +
                    (map[2].y - map[0].y) * across};
            const uint8_t* texel = TexelAt(picture, place);
            samples[i * samplesAlong + j] = {texel[0], texel[1], texel[2]};
        }
    }
    return samples;
}

// Colours sorted into cells, so that those near another one are in the cells around it.
class ColourList {
public:
    void Add(const Colour& colour) {
        std::vector<Colour>& cell = cells[CellOf(colour[0], colour[1], colour[2])];
        if (std::ranges::find(cell, colour) == cell.end()) {
            cell.push_back(colour);
        }
    }

    // The tolerance is up to the side of a cell.
    bool HasNear(const Colour& colour, int tolerance) const {
        for (int red = colour[0] - side; red <= colour[0] + side; red += side) {
            for (int green = colour[1] - side; green <= colour[1] + side; green += side) {
                for (int blue = colour[2] - side; blue <= colour[2] + side; blue += side) {
                    if (std::min({red, green, blue}) < 0 || std::max({red, green, blue}) > 255) {
                        continue;
                    }
                    for (const Colour& other : cells[CellOf(red, green, blue)]) {
                        if (std::abs(other[0] - colour[0]) + std::abs(other[1] - colour[1]) +
                                std::abs(other[2] - colour[2]) <
                            tolerance) {
                            return true;
                        }
                    }
                }
            }
        }
        return false;
    }

private:
    static constexpr int side = 8, cellsAlong = 256 / side;
    static size_t CellOf(int red, int green, int blue) {
        return (static_cast<size_t>(red / side) * cellsAlong + green / side) * cellsAlong +
               blue / side;
    }
    std::vector<std::vector<Colour>> cells =
        std::vector<std::vector<Colour>>(cellsAlong * cellsAlong * cellsAlong);
};

bool IsFinite(const MapTriangle& map) {
    return std::ranges::all_of(
        map, [](Vec2 corner) { return std::isfinite(corner.x) && std::isfinite(corner.y); });
}

} // namespace

Outcome SelectFacesFromColour(Edit& edit, const ColourSelection& options) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = SingleTarget(scene);
    if (objects.empty() || !scene.faceSelectMode) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(scene, objects[0]);
    SlotPictures pictures(scene);
    const auto samplesOf = [&](const ObjectFace& face) -> std::optional<Samples> {
        const ImageBuffer& picture = pictures[face.nt];
        const MapTriangle map = VertexMaps(mesh, face);
        return picture.pixels.empty() || !IsFinite(map) ? std::nullopt
                                                        : std::optional(SamplesOf(picture, map));
    };

    ColourList wanted;
    Vec3 normal;
    bool hasColours = false;
    for (const ObjectFace& face : mesh.faces) {
        const std::optional<Samples> samples = face.mark != 0 ? samplesOf(face) : std::nullopt;
        if (samples) {
            std::ranges::for_each(*samples, [&](const Colour& colour) { wanted.Add(colour); });
            normal = normal + face.normal;
            hasColours = true;
        }
    }
    if (!hasColours) {
        return Done();
    }
    const float length = std::sqrt(Vec3Dot(normal, normal));
    normal = length > 0 ? normal * (1 / length) : normal;

    constexpr float leastDot = 0.7f;
    const int tolerance = options.partial ? 8 : 4;
    std::vector<bool> matches(mesh.faces.size());
    for (size_t i = 0; i < mesh.faces.size(); i++) {
        const ObjectFace& face = mesh.faces[i];
        const bool looksThere = !options.sameNormals || Vec3Dot(face.normal, normal) > leastDot;
        const std::optional<Samples> samples = looksThere ? samplesOf(face) : std::nullopt;
        matches[i] = samples && std::ranges::any_of(*samples, [&](const Colour& colour) {
                         return wanted.HasNear(colour, tolerance);
                     });
    }

    // The neighbours are found on a copy: the tags of the faces are the user's.
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    (options.allFaces ? BuildFaceNeighbours : BuildFaceNeighboursWelded)(*copy);
    const auto matchesWithNeighbours = [&](int face) {
        return matches[face] && std::ranges::all_of(copy->faces[face].neighbour, [&](int other) {
                   return other < 0 || matches[other];
               });
    };
    if (options.allFaces) {
        for (int i = 0; i < FaceCount(mesh); i++) {
            if (matchesWithNeighbours(i)) {
                mesh.faces[i].mark = 1;
            }
        }
        return Done();
    }
    std::vector<int> reached;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].mark != 0 && !pictures[mesh.faces[i].nt].pixels.empty()) {
            reached.push_back(i);
        }
    }
    while (!reached.empty()) {
        const int face = reached.back();
        reached.pop_back();
        for (const int next : copy->faces[face].neighbour) {
            if (next >= 0 && mesh.faces[next].mark == 0 && matchesWithNeighbours(next)) {
                mesh.faces[next].mark = 1;
                reached.push_back(next);
            }
        }
    }
    return Done();
}

Outcome SelectPointsUnderIntensity(Edit& edit, float intensity) {
    const std::vector<ObjectRef> objects = SingleTarget(edit.scene);
    if (objects.empty() || objects[0].added) {
        return NothingToDo();
    }
    for (ObjectVertex& vertex : ObjectOf(edit.scene, objects[0]).vertices) {
        const Vec4 colour = VertexColour(vertex);
        if (0.6f * colour.y + 0.3f * colour.x + 0.1f * colour.z < intensity) {
            vertex.keyFlag = 1;
        }
    }
    edit.scene.vertexSelectMode = true;
    edit.scene.faceSelectMode = false;
    return Done("COLOR INTENSITY POINT CLOUD");
}
