#include "engine/formats/all/model_disk.h"

#include <algorithm>
#include <limits>
#include <map>
#include <memory>
#include <set>

#include "engine/image/picture_files.h"
#include "platform/files/file_streams.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

// Models often name a picture that was converted since.
constexpr std::string_view otherEndings[] = {"png", "tiff", "tif", "jp2", "j2k", "jpg",    "jpeg",
                                             "tga", "pcx",  "lbm", "dds", "bmp", "tga.png"};
constexpr int mostFoldersKept = 3;

// Where a picture of this name may be, from the model's folder.
std::vector<std::string> PlacesOfPicture(std::string_view name) {
    std::vector<std::string> places = {FileNameOfPath(name)};
    std::string folders = FolderOfPath(name);
    for (int i = 0; i < mostFoldersKept && !FileNameOfPath(folders).empty(); i++) {
        places.insert(places.begin(), JoinPath(FileNameOfPath(folders), places.front()));
        folders = FolderOfPath(folders);
    }
    if (places.front() != name) {
        places.emplace(places.begin(), name);
    }
    places.push_back(JoinPath("textures", FileNameOfPath(name)));
    return places;
}

// The first that is there, from the model's folder or else from the one above it; empty: none is.
std::string FindFirstFile(std::string_view folder, std::span<const std::string> places) {
    for (const std::string& base : {std::string(folder), FolderOfPath(folder)}) {
        for (const std::string& place : places) {
            const std::string path = ResolvePath(place, base);
            if (FileExists(path)) {
                return path;
            }
        }
    }
    return {};
}

std::vector<int> ShownTextures(const ModelScene& scene) {
    std::vector<bool> named(std::numeric_limits<uint16_t>::max() + 1);
    for (const ModelNode* node : NodesWithObjects(scene)) {
        for (const ObjectFace& face : node->object->faces) {
            named[static_cast<uint16_t>(face.nt)] = true;
        }
    }
    std::vector<int> ids;
    for (const ModelMaterial& material : scene.materials) {
        if (named[static_cast<uint16_t>(material.id)]) {
            ids.insert(ids.end(), {material.textureId, material.secondTextureId});
        }
    }
    return ids;
}

} // namespace

std::string FindModelSideFile(std::string_view folder, std::string_view name) {
    const bool mayLieOutside =
        FileExtensionUpper(name) == "MTL" || FileExtensionUpper(name) == "BIN";
    for (const std::string& path :
         {mayLieOutside ? ResolvePath(name, folder) : ResolvePathInside(folder, name),
          ResolvePathInside(folder, FileNameOfPath(name))}) {
        if (FileExists(path)) {
            return path;
        }
    }
    return {};
}

std::string FindModelPicture(std::string_view folder, std::string_view name) {
    std::vector<std::string> candidates = PlacesOfPicture(name);
    for (const std::string& place : PlacesOfPicture(name)) {
        for (const std::string_view ending : otherEndings) {
            candidates.push_back(WithExtension(place, ending));
        }
    }
    std::erase_if(candidates, [](const std::string& path) { return !IsPictureExtension(path); });
    return FindFirstFile(folder, candidates);
}

std::vector<std::string> FindModelPictures(ModelScene& scene, std::string_view folder) {
    const std::vector<int> shown = ShownTextures(scene);
    std::map<std::string, std::string> found;
    std::set<std::string> told;
    std::vector<std::string> missing;
    for (ModelTexture& texture : scene.textures) {
        const std::string& name = texture.path;
        if (name.empty() || name == generatedPicturePath || !texture.embedded.empty() ||
            !texture.picture.pixels.empty()) {
            continue;
        }
        if (!found.contains(name)) {
            found[name] = FindModelPicture(folder, name);
        }
        texture.foundPath = found[name];
        if (texture.foundPath.empty() && !texture.isGuessed &&
            std::count(shown.begin(), shown.end(), texture.id) > 0 && told.insert(name).second) {
            const bool isThere = !FindFirstFile(folder, PlacesOfPicture(name)).empty();
            missing.push_back(name + (isThere ? ": this format is not read, save it as PNG" : ""));
        }
    }
    return missing;
}

bool LoadModelPicture(const ModelTexture& texture, ImageBuffer& picture) {
    if (!texture.picture.pixels.empty()) {
        picture = texture.picture;
        return true;
    }
    if (!(texture.embedded.empty() ? LoadImageByExtension(texture.foundPath, picture)
                                   : DecodeAnyPicture(texture.embedded, picture))) {
        return false;
    }
    if (texture.tint != Vec3{1, 1, 1}) {
        TintPicture(picture, texture.tint);
    }
    return true;
}

std::optional<std::string> SaveModelFiles(std::string_view folder,
                                          std::span<const ModelFile> files) {
    // Pictures may be many, and are replaced one by one. The model and its data only go together.
    std::vector<std::pair<std::string, std::unique_ptr<FileWriter>>> waiting;
    for (const ModelFile& file : files) {
        const std::string path = ResolvePathInside(folder, file.name);
        if (path.empty() || !MakeFolder(FolderOfPath(path))) {
            return JoinPath(folder, file.name);
        }
        auto writer = std::make_unique<FileWriter>(path);
        writer->Write(file.bytes.data(), file.bytes.size());
        const bool isPicture = IsPictureExtension(file.name);
        if (isPicture ? !writer->Commit() : !writer->Sync()) {
            return JoinPath(folder, file.name);
        }
        if (!isPicture) {
            waiting.emplace_back(file.name, std::move(writer));
        }
    }
    for (const auto& [name, writer] : waiting) {
        if (!writer->Commit()) {
            return JoinPath(folder, name);
        }
    }
    return std::nullopt;
}
