#include "engine/runtime/particles/petal_faces.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/object3d.h"
#include "platform/basics/convert.h"

void SamplePetalsOnFaces(PetalSystem& system, const Object3D& object,
                         std::span<const Vec3> positions, std::span<const uint8_t> marks,
                         const PetalCover& cover) {
    assert(positions.size() == object.vertices.size());
    assert(marks.empty() || marks.size() == positions.size());
    const auto stepsAlong = [&cover](const Vec3& edge) {
        return std::clamp(TruncateToInt(Vec3Length(edge) * cover.density), 0, maximumPetals);
    };
    NewPetal petal = cover.petal;
    for (const ObjectFace& face : object.faces) {
        if (!marks.empty() && !(marks[face.n0] | marks[face.n1] | marks[face.n2])) {
            continue;
        }
        const Vec3& corner = positions[face.n0];
        const Vec3 edge1 = positions[face.n1] - corner, edge2 = positions[face.n2] - corner;
        const int rows = stepsAlong(edge1), columns = std::max(stepsAlong(edge2), 1);
        for (int j = 0; j < rows && cover.goesOn(); j++) {
            const float t = static_cast<float>(j) / static_cast<float>(rows);
            for (int k = 0; k < columns; k++) {
                if (HasNoRoom(system, petal)) {
                    return;
                }
                const float s = static_cast<float>(k) / static_cast<float>(columns) * (1 - t);
                petal.position = corner + edge1 * t + edge2 * s;
                if (cover.colourOf) {
                    const Vec2 place = face.map[0] + (face.map[1] - face.map[0]) * t +
                                       (face.map[2] - face.map[0]) * s;
                    const Vec3 share = cover.colourOf(face.nt, place);
                    petal.colour = {cover.petal.colour.x * share.x, cover.petal.colour.y * share.y,
                                    cover.petal.colour.z * share.z};
                }
                EmitPetal(system, petal);
            }
        }
    }
}
