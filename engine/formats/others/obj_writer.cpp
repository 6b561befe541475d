#include <algorithm>
#include <map>

#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/others/obj_files.h"
#include "engine/image/png.h"
#include "platform/files/path_names.h"

namespace {

constexpr int pngFilter = 2;

// The material of each texture that faces name, numbered as they appear.
std::map<int, int> NumberMaterials(const ModelScene& scene) {
    std::map<int, int> numbers;
    for (const ModelNode* node : NodesWithObjects(scene)) {
        for (const ObjectFace& face : ShownMesh(scene, *node).faces) {
            numbers.try_emplace(face.nt, static_cast<int>(numbers.size()));
        }
    }
    return numbers;
}

void WriteLibrary(const ModelScene& scene, const std::map<int, int>& materials,
                  std::string_view fileName, std::vector<ModelFile>& files) {
    // Readers pass over blanks before a name.
    fileName.remove_prefix(std::min(fileName.find_first_not_of(' '), fileName.size()));
    TextWriter text;
    for (const auto& [id, number] : materials) {
        text << "newmtl tex" << number << '\n';
        const ModelTexture* texture = ModelSceneFindTexture(scene, id);
        if (texture == nullptr || texture->picture.pixels.empty()) {
            continue;
        }
        const ImageBuffer& picture = texture->picture;
        const std::string name = std::string(fileName) + "_tex_" + std::to_string(number) + ".png";
        const bool hasAlpha = picture.hasAlpha && !picture.grey;
        text << "map_Kd " << name << '\n' << (hasAlpha ? "map_d " + name + "\n" : "");
        files.push_back({name, (hasAlpha ? EncodePngRgba : EncodePngRgb)(picture, pngFilter)});
    }
    files.push_back({WithExtension(fileName, "mtl"), std::move(text.bytes)});
}

} // namespace

std::vector<ModelFile> WriteObjFile(const ModelScene& scene, std::string_view fileName,
                                    bool withTextures) {
    std::vector<ModelFile> files = {{std::string(fileName), {}}};
    TextWriter text;
    std::map<int, int> materials;
    if (withTextures) {
        materials = NumberMaterials(scene);
        WriteLibrary(scene, materials, fileName, files);
        text << "mtllib " << files.back().name << '\n';
    }
    int first = 1;
    std::optional<int> lastTexture;
    std::map<std::string, int> takenNames; // many programs join objects with equal names
    for (const ModelNode* node : NodesWithObjects(scene)) {
        const FileMesh mesh = MeshForFile(scene, *node, FileAxes::YUp);
        const Object3D& object = mesh.object;
        const std::string name = NameAsWord(node->object->name);
        text << "g " << NameAsWord(node->name) << "\no "
             << MakeUniqueModelName(name.empty() ? NameAsWord(node->name) : name, takenNames)
             << '\n';
        for (const ObjectVertex& vertex : object.vertices) {
            text << "v " << mesh.PointOf(vertex) << '\n';
        }
        text << '\n';
        for (const ObjectVertex& vertex : object.vertices) {
            text << "vt " << FlipMap({vertex.u, vertex.v}) << '\n';
        }
        // Vertices stand apart along hard edges, so all faces are of one smoothing group.
        text << "\ns 1\n";
        for (const ObjectFace& face : object.faces) {
            if (withTextures && lastTexture != face.nt) {
                text << "usemtl tex" << materials[face.nt] << '\n';
                lastTexture = face.nt;
            }
            text << 'f';
            for (const int corner : FileCorners(face)) {
                text << ' ' << first + corner << '/' << first + corner;
            }
            text << '\n';
        }
        text << '\n';
        first += VertexCount(object);
    }
    files[0].bytes = std::move(text.bytes);
    return files;
}
