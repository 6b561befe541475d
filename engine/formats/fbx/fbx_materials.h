#pragma once

// From the materials, textures and embedded pictures of an FBX file to those of a ModelScene.

#include <compare>
#include <set>
#include <vector>

#include "engine/formats/fbx/fbx_import_state.h"
#include "engine/formats/model/model_files.h"

// What a polygon shows: a texture with a picture, else the colour of a material. -1: none.
struct FbxLook {
    int texture = -1, material = -1;
    auto operator<=>(const FbxLook&) const = default;
};

// The polygon names places in the model's two lists.
FbxLook LookOfPolygon(const FbxImportState& state, const FbxModelSlot& slot, int materialPlace,
                      int texturePlace);

// The ids of the scene's materials; -1: no face shows it.
struct FbxMaterialIds {
    std::vector<int> ofTexture, ofMaterial;
};

// Gives the scene a material and a texture for each picture and each colour among the looks.
FbxMaterialIds AddFbxMaterials(const FbxImportState& state, const std::set<FbxLook>& looks,
                               ModelResult& result);

inline int MaterialIdOfLook(const FbxMaterialIds& ids, const FbxLook& look) {
    return look.texture >= 0    ? ids.ofTexture[look.texture]
           : look.material >= 0 ? ids.ofMaterial[look.material]
                                : -1;
}
