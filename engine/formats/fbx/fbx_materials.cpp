#include "engine/formats/fbx/fbx_materials.h"

#include <algorithm>
#include <map>

#include "engine/formats/model/base64.h"

namespace {

int EntryAt(const std::vector<int>& list, int place) {
    return place >= 0 && place < std::ssize(list) ? list[place] : -1;
}

const std::string& PictureName(const FbxImportState& state, const FbxTextureEntry& texture) {
    return texture.fileName.empty() && texture.video >= 0 ? state.videos[texture.video].fileName
                                                          : texture.fileName;
}

// The texture itself or its first layer; -1: it names no picture.
int TextureWithPicture(const FbxImportState& state, int texture) {
    if (texture >= 0 && state.textures[texture].firstLayer >= 0) {
        texture = state.textures[texture].firstLayer;
    }
    return texture >= 0 && !PictureName(state, state.textures[texture]).empty() ? texture : -1;
}

// Text files hold it in Base64, in one or more pieces. Empty: there is none.
std::vector<uint8_t> ReadContent(const FbxNode& content) {
    std::vector<uint8_t> bytes;
    for (std::string_view values = content.values; !values.empty();) {
        const std::string_view piece = TakeFbxValue(values, content.encoding).text;
        if (content.encoding != FbxEncoding::Text) {
            bytes.insert(bytes.end(), piece.begin(), piece.end());
        } else if (const std::optional<std::vector<uint8_t>> decoded = DecodeBase64(piece)) {
            bytes.insert(bytes.end(), decoded->begin(), decoded->end());
        } else {
            return {};
        }
    }
    return bytes;
}

// Of the videos that show one file only the first holds it.
std::vector<uint8_t> EmbeddedPicture(const FbxImportState& state, const FbxTextureEntry& texture) {
    const FbxVideoEntry* own = texture.video < 0 ? nullptr : &state.videos[texture.video];
    std::vector<uint8_t> bytes = own ? ReadContent(*own->content) : std::vector<uint8_t>();
    for (const FbxVideoEntry& video : state.videos) {
        if (bytes.empty() && video.fileName == (own ? own->fileName : texture.fileName)) {
            bytes = ReadContent(*video.content);
        }
    }
    return bytes;
}

// Modelling programs put one grey material on whatever was given none.
bool IsUnpainted(const FbxImportState& state, const std::set<FbxLook>& looks) {
    if (looks.size() != 1 || looks.begin()->material < 0) {
        return false;
    }
    const Vec3& colour = state.materials[looks.begin()->material].colour;
    return colour.x == colour.y && colour.y == colour.z;
}

} // namespace

FbxLook LookOfPolygon(const FbxImportState& state, const FbxModelSlot& slot, int materialPlace,
                      int texturePlace) {
    int material = EntryAt(slot.materialList, materialPlace);
    if (material < 0) {
        material = EntryAt(slot.materialList, 0);
    }
    int texture = material < 0 ? -1 : TextureWithPicture(state, state.materials[material].texture);
    if (texture < 0) {
        texture = TextureWithPicture(state, EntryAt(slot.textureList, texturePlace));
    }
    return {texture, texture < 0 ? material : -1};
}

FbxMaterialIds AddFbxMaterials(const FbxImportState& state, const std::set<FbxLook>& looks,
                               ModelResult& result) {
    ModelScene& scene = result.scene;
    FbxMaterialIds ids = {std::vector(state.textures.size(), -1),
                          std::vector(state.materials.size(), -1)};
    const auto nextId = [&] {
        if (std::ssize(scene.materials) < maximumModelMaterials) {
            return static_cast<int>(scene.materials.size());
        }
        AddRemark(result, tooManyMaterials);
        return -1;
    };

    // Pictures come first, as a scene may have no room for all.
    std::map<std::string_view, int> idOfPicture;
    for (const FbxLook& look : looks) {
        if (look.texture >= 0) {
            const FbxTextureEntry& texture = state.textures[look.texture];
            const auto [entry, isNew] = idOfPicture.try_emplace(PictureName(state, texture), -1);
            if (isNew && (entry->second = nextId()) >= 0) {
                ModelSceneAddTexture(scene, entry->second, entry->first).embedded =
                    EmbeddedPicture(state, texture);
            }
            ids.ofTexture[look.texture] = entry->second;
        }
    }
    std::map<std::array<int, 3>, int> idOfColour;
    for (const FbxLook& look : looks) {
        if (look.material >= 0 && !IsUnpainted(state, looks)) {
            const Vec3& colour = state.materials[look.material].colour;
            const auto [entry, isNew] =
                idOfColour.try_emplace(std::bit_cast<std::array<int, 3>>(colour), -1);
            if (isNew && (entry->second = nextId()) >= 0) {
                ModelSceneAddColour(scene, entry->second, colour, state.colourScale);
            }
            ids.ofMaterial[look.material] = entry->second;
        }
    }
    return ids;
}
