#include "engine/modeller/remeshing/regrouped_textures.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "platform/basics/convert.h"

std::vector<CornerColours> FindCornerColours(const Object3D& object,
                                             const PictureOfTexture& pictureOf) {
    std::vector<CornerColours> colours;
    colours.reserve(object.faces.size());
    for (const ObjectFace& face : object.faces) {
        const ImageBuffer* picture = pictureOf ? pictureOf(face.nt) : nullptr;
        const MapTriangle map = VertexMaps(object, face);
        colours.push_back({SampleTexel(picture, map[0]), SampleTexel(picture, map[1]),
                           SampleTexel(picture, map[2])});
    }
    return colours;
}

ImageBuffer PaintCornerColours(const Object3D& object, std::span<const CornerColours> colours,
                               const ImageBuffer& texture, ColourMixing mixing) {
    assert(colours.size() == object.faces.size() && !texture.grey);
    ImageBuffer painted = texture;
    for (int i = 0; i < FaceCount(object); i++) {
        const auto paint = [&](int x, int y, const std::array<float, 3>& weights) {
            const size_t pixel = (static_cast<size_t>(y) * texture.width + x) * 4;
            const uint8_t* texel = &texture.pixels[pixel];
            const float brightness = (0.3f * texel[0] + 0.6f * texel[1] + 0.1f * texel[2]) / 255;
            TexelColour mixed = {0, 0, 0, 255};
            for (int channel = 0; channel < 3; channel++) {
                float own = 0;
                for (int corner = 0; corner < 3; corner++) {
                    own += static_cast<float>(colours[i][corner][channel]) * weights[corner];
                }
                const float value = mixing == ColourMixing::Brightness
                                        ? own * brightness
                                        : (own + static_cast<float>(texel[channel])) / 2;
                mixed[channel] = static_cast<uint8_t>(TruncateToRange(value + 0.01f, 0, 255));
            }
            if (mixed[0] != 0 && mixed[1] != 0 && mixed[2] != 0) {
                std::ranges::copy(mixed, painted.pixels.begin() + static_cast<ptrdiff_t>(pixel));
            }
        };
        ForEachTexel(VertexMaps(object, object.faces[i]), texture.width, texture.height, paint);
    }
    return painted;
}

std::unique_ptr<Object3D> RegroupFacesByTexture(const Object3D& object) {
    assert(IsSoundMesh(object));
    if (object.faces.empty()) {
        return nullptr;
    }
    auto regrouped = std::make_unique<Object3D>();
    CopyObjectHeader(*regrouped, object);
    regrouped->faces = object.faces;
    std::ranges::stable_sort(regrouped->faces, {}, &ObjectFace::nt);

    std::vector<int> copied;                             // for each new vertex the old one
    std::vector<int> newest(object.vertices.size(), -1); // for each old vertex its last copy
    int firstOfTexture = 0, texture = regrouped->faces[0].nt;
    for (ObjectFace& face : regrouped->faces) {
        if (face.nt != texture) {
            texture = face.nt;
            firstOfTexture = static_cast<int>(copied.size());
        }
        for (int corner = 0; corner < 3; corner++) {
            int& vertex = Corner(face, corner);
            int& copy = newest[vertex];
            if (copy < firstOfTexture) {
                copy = static_cast<int>(copied.size());
                copied.push_back(vertex);
            }
            vertex = copy;
        }
    }
    CopyVertices(*regrouped, object, copied);
    return regrouped;
}
