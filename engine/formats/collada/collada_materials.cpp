#include "engine/formats/collada/collada_document.h"
#include "engine/formats/model/model_text.h"

namespace {

pugi::xml_node FindBelow(pugi::xml_node parent, std::string_view kind) {
    return parent.find_node([kind](pugi::xml_node node) { return node.name() == kind; });
}

// A texture names a sampler, which names a surface, which names the image; any step may be missing.
pugi::xml_node ImageOfTexture(const ColladaDocument& document, pugi::xml_node effect,
                              pugi::xml_node texture) {
    std::string_view name = texture.attribute("texture").value();
    for (const char* step : {"source", "init_from"}) {
        const pugi::xml_node parameter = effect.find_node(
            [&](pugi::xml_node node) { return node.attribute("sid").value() == TrimBlanks(name); });
        if (const pugi::xml_node instance = FindBelow(parameter, "instance_image")) {
            name = instance.attribute("url").value();
        } else if (const pugi::xml_node next = FindBelow(parameter, step)) {
            name = next.child_value();
        }
    }
    return FindElement(document, "image", name);
}

// Some programs tie a picture to its material only by giving both the same name.
pugi::xml_node ImageOfSameName(const ColladaDocument& document, pugi::xml_node material,
                               pugi::xml_node effect) {
    for (const pugi::xml_attribute name :
         {material.attribute("name"), material.attribute("id"), effect.attribute("id")}) {
        if (const pugi::xml_node image = FindElement(document, "image", name.value())) {
            return image;
        }
    }
    return {};
}

void AddPicture(ModelScene& scene, int id, pugi::xml_node image) {
    const pugi::xml_node from = image.child("init_from"), reference = from.child("ref");
    const pugi::xml_node hex = from.child("hex") ? from.child("hex") : image.child("data");
    const std::string path = PathOfUri(TrimBlanks((reference ? reference : from).child_value()));
    ModelSceneAddTexture(scene, id, path.empty() ? image.attribute("id").value() : path).embedded =
        BytesOfHex(hex.child_value());
}

} // namespace

void ReadColladaMaterials(ColladaDocument& document) {
    ModelScene& scene = document.result.scene;
    const ColourScale scale = ScaleOfColours(document.xml.document_element()
                                                 .child("asset")
                                                 .child("contributor")
                                                 .child_value("authoring_tool"));
    std::vector<int> withoutLook;
    bool anyPicture = false;
    for (const pugi::xml_node library :
         document.xml.document_element().children("library_materials")) {
        for (const pugi::xml_node material : library.children("material")) {
            const int id = static_cast<int>(document.materialIds.size());
            if (id == maximumModelMaterials) {
                return AddRemark(document.result, tooManyMaterials);
            }
            document.materialIds[material] = id;
            const pugi::xml_node effect = FindElement(
                document, "effect", material.child("instance_effect").attribute("url").value());
            const pugi::xml_node common = effect.child("profile_COMMON");
            pugi::xml_node look = FindBelow(common, "diffuse");
            look = look ? look : FindBelow(common, "emission");
            const std::vector<float> colour = FloatsOf(look.child("color"));
            const pugi::xml_node texture = look.child("texture");
            const pugi::xml_node named =
                texture ? ImageOfTexture(document, effect, texture) : pugi::xml_node();
            if (const pugi::xml_node image =
                    named ? named : ImageOfSameName(document, material, effect)) {
                AddPicture(scene, id, image);
                anyPicture = true;
                continue;
            }
            if (texture) {
                AddRemark(document.result,
                          "A material names a picture that the file doesn't list.");
            }
            if (colour.size() >= 3) {
                ModelSceneAddColour(scene, id, {colour[0], colour[1], colour[2]}, scale);
            } else {
                withoutLook.push_back(id);
            }
        }
    }
    for (const int id : anyPicture ? std::vector<int>() : withoutLook) {
        ModelSceneAddTexture(scene, id, generatedPicturePath);
    }
}
