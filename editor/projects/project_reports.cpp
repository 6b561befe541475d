#include "editor/projects/project_reports.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <set>

#include "editor/projects/project_commands.h"
#include "editor/state/editor_program.h"
#include "engine/game/game_files.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/projects/referenced_files.h"
#include "engine/scene/secondary_scene.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"
#include "platform/jobs/run_in_memory.h"
#include "platform/ui/messages.h"

namespace {

constexpr double kilo = 1 << 10, mega = 1 << 20, giga = 1 << 30;

std::string WithSlashes(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return path;
}

// ---- What scenes hold

// "name:" and what fills its column.
std::string NameColumn(const std::string& name, size_t width) {
    return "'" + name + "':" + std::string(width - std::min(name.size(), width), ' ');
}

std::string CountsOf(const Object3D& object) {
    return " nv:" + std::to_string(VertexCount(object)) +
           " nf:" + std::to_string(FaceCount(object));
}

std::set<int> TexturesOf(const Object3D& object) {
    std::set<int> textures;
    for (const ObjectFace& face : object.faces) {
        if (face.nt >= 0 && face.nt < textureSlotCount) {
            textures.insert(face.nt);
        }
    }
    return textures;
}

std::string TextureList(const std::set<int>& textures) {
    std::string text = " -> [ ";
    for (const int texture : textures) {
        text += std::to_string(texture) + " ";
    }
    return text + "]\n";
}

std::string WorldObjectLine(const SceneRecord& scene, int number) {
    Object3D& object = *scene.worldObjects[number];
    EnsureObjectLoaded(object);
    const Skeleton* const skeleton = scene.worldSkeletons[number].get();
    const std::set<int> textures = TexturesOf(object);
    std::string line = "\t\t# [" + std::to_string(number) + "]\t" + NameColumn(object.name, 12) +
                       CountsOf(object) + " nt:" + std::to_string(textures.size());
    if (skeleton != nullptr) {
        line += ", " + std::to_string(CountBones(*skeleton)) + " nodes (TREE)";
    }
    return line + "\t\t" + TextureList(textures);
}

std::string AddedObjectLine(const SceneRecord& scene, int number) {
    Object3D& object = *scene.addedObjects[number];
    EnsureObjectLoaded(object);
    const std::set<int> textures = TexturesOf(object);
    std::string line = "\t\t# [" + std::to_string(number) + "]\t" + NameColumn(object.name, 16) +
                       CountsOf(object) + " nt:" + std::to_string(textures.size());
    if (object.lod != nullptr) {
        line += " LOD:" + CountsOf(*object.lod);
    }
    return line + "\t" + TextureList(textures);
}

// With all smaller versions.
int64_t MemoryOf(const PictureShape& picture) {
    int64_t bytes = 0;
    for (int64_t w = picture.width, h = picture.height; w > 0 || h > 0; w /= 2, h /= 2) {
        bytes += w * h * 4;
    }
    return bytes;
}

std::string PictureMemory(int64_t bytes) {
    const auto size = static_cast<double>(bytes);
    return bytes > 1000000 ? FormatFixed(size / mega, 1) + "Mo"
                           : FormatFixed(size / kilo, 1) + "Ko";
}

std::string SizeText(const PictureShape& picture) {
    const int64_t bytes = int64_t{4} * picture.width * picture.height;
    return "w:" + std::to_string(picture.width) + " h:" + std::to_string(picture.height) + " (" +
           PictureMemory(bytes) + "/" + PictureMemory(MemoryOf(picture)) + ")";
}

std::string TotalMemory(int64_t bytes) {
    const auto size = static_cast<double>(bytes);
    if (bytes > 1000000000) {
        return FormatFixed(size / giga, 2) + "Go";
    }
    return bytes > 1000000 ? FormatFixed(size / mega, 2) + "Mo"
                           : FormatFixed(size / kilo, 2) + "Ko";
}

std::string TextureLines(const SceneTextures& scene) {
    constexpr size_t sizeColumn = 36;
    struct SizeClass {
        int from;
        int count = 0;
    };
    std::array<SizeClass, 3> classes = {{{1024}, {2048}, {3072}}};
    int64_t textureMemory = 0, bumpMemory = 0;
    std::string text =
        "\n\t# Number of Textures: " +
        std::to_string(std::ranges::count(scene.textureSlots, true, &SceneTextureSlot::used)) +
        "\n";
    for (int i = 0; i < textureSlotCount; i++) {
        const SceneTextureSlot &texture = scene.textureSlots[i], &bump = scene.bumpSlots[i];
        if (!texture.used) {
            continue;
        }
        for (SizeClass& sizeClass : classes) {
            sizeClass.count +=
                std::max(texture.picture->width, texture.picture->height) >= sizeClass.from ? 1 : 0;
        }
        textureMemory += MemoryOf(*texture.picture);
        std::string size = SizeText(*texture.picture);
        if (bump.used) {
            bumpMemory += MemoryOf(*bump.picture);
            size.resize(std::max(size.size(), sizeColumn), ' ');
            size += "bump-> " + SizeText(*bump.picture);
        }
        text += "\t\t# [" + std::to_string(i) + "]\ttex-> " + size + "\n";
    }
    text += "\n\t# textures : more than 1024 : " + std::to_string(classes[0].count) +
            ", 2k : " + std::to_string(classes[1].count) +
            ", 4k : " + std::to_string(classes[2].count) + "\n";
    return text + "\t# texture memory : " + TotalMemory(textureMemory) +
           "\n\t# bump memory : " + TotalMemory(bumpMemory) + "\n\n";
}

// ---- Files

// Loaded ones, in the order of their slots.
std::vector<const SecondaryScene*> SecondaryScenesOf(const Session& session) {
    std::vector<const SecondaryScene*> loaded;
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            loaded.push_back(secondary.get());
        }
    }
    return loaded;
}

// Without what the game writes itself, which earlier versions have packed, and without old copies
// of what lies beside the project.
bool CopyProject(const std::string& source, const std::string& target,
                 const ReferencedFiles& referenced) {
    const auto unpackFiles = [&](SceneRecord& scene) {
        const bool hasWritten = !UnpackWrittenFiles(scene, referenced).empty();
        return UnpackOutgrownFiles(scene, referenced) || hasWritten;
    };
    std::string error;
    std::optional<Project> project = ReadProjectFile(source, {.withTextures = false}, error);
    if (!project || !unpackFiles(*project->scene)) {
        return CopyFileTo(source, target);
    }
    project = ReadProjectFile(source, {}, error);
    if (!project) {
        return false;
    }
    unpackFiles(*project->scene);
    return SaveProjectFile(*project, target, {}, error);
}

// Names that lead out of a folder are no names in it.
void CopyInto(const std::string& release, const std::string& folder, const std::string& name,
              const std::string& newName, const ReferencedFiles& referenced,
              std::vector<std::string>& failures) {
    const std::string source = ResolvePathInside(folder, name);
    const std::string target = ResolvePathInside(release, newName);
    bool isCopied = false;
    const auto copy = [&] {
        isCopied = IsProjectFile(source) ? CopyProject(source, target, referenced)
                                         : CopyFileTo(source, target);
    };
    if (source.empty() || target.empty() || !MakeFolder(FolderOfPath(target)) ||
        !RunInMemory(copy) || !isCopied) {
        failures.push_back(name);
    }
}

std::string LinesOf(const ReferencedFiles& files) {
    std::string text;
    for (const ReferencedFile& file : files.files) {
        text += "\t" + file.name + "\n";
    }
    return text + "\n";
}

// Saves the text under the project's name, or the other one if it has none.
void SaveReport(EditorProgram& program, std::string_view extension, std::string_view nameWithout,
                std::string_view text) {
    const OpenProject& project = CurrentSession(program).project;
    const std::string name = project.path.empty() ? std::string(nameWithout)
                                                  : ProjectName(project) + std::string(extension);
    // A project that was never saved may have no folder yet.
    const std::string folder = ProjectFolder(project);
    const std::string path = JoinPath(folder.empty() ? program.folders.data : folder, name);
    ShowMessage({.text = SaveTextFile(path, text) ? "Saved: " + path
                                                  : "The file " + path + " can't be written."});
}

} // namespace

std::string DumpSceneReport(const SceneRecord& scene, std::string_view name) {
    const std::string line = std::string(55, '#') + "\n";
    std::string text = line + "# File: " + std::string(name) + "\n" + line + "\n";
    text += "\t# Number of World: " + std::to_string(WorldObjectCount(scene)) + "\n";
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        text += WorldObjectLine(scene, i);
    }
    text += "\n\t# Number of Added: " + std::to_string(AddedObjectCount(scene)) + "\n";
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        text += AddedObjectLine(scene, i);
    }
    return text + TextureLines(scene);
}

std::string ProjectDump(const Session& session) {
    std::string text = DumpSceneReport(*session.scenes->mainScene, ProjectName(session.project));
    for (const SecondaryScene* secondary : SecondaryScenesOf(session)) {
        text += DumpSceneReport(*secondary->scene, WithSlashes(secondary->path));
    }
    return text;
}

std::string WithShortList(std::string text, const std::vector<std::string>& lines) {
    constexpr size_t longestList = 12;
    if (lines.empty()) {
        return {};
    }
    text += "\n";
    for (size_t i = 0; i < std::min(lines.size(), longestList); i++) {
        text += "\n" + lines[i];
    }
    if (lines.size() > longestList) {
        text += "\nand " + std::to_string(lines.size() - longestList) + " more";
    }
    return text;
}

std::string MissingFilesQuestion(const std::vector<std::string>& missing) {
    return WithShortList("The game needs these files, but they can't be found:", missing);
}

std::string UnsavedLevelsQuestion(EditorProgram& program, const std::vector<std::string>& paths) {
    const std::filesystem::path folder = ProjectFolder(CurrentSession(program).project);
    std::vector<std::string> names;
    for (const std::string& path : paths) {
        // Levels in different folders may have the same file name.
        const std::string name = std::filesystem::path(path).lexically_proximate(folder).string();
        const bool isUnsaved = std::ranges::any_of(program.tabs.tabs, [&path](const auto& tab) {
            return tab->session->project.hasChanges && tab->session->project.path == path;
        });
        if (isUnsaved && std::ranges::count(names, name) == 0) { // scripts may name it twice
            names.push_back(name);
        }
    }
    return WithShortList(
        "The game needs these projects, and their tabs have changes that aren't "
        "saved. It would get them as they were saved last:",
        names);
}

ReleaseFiles ListReleaseFiles(Session& session) {
    const SceneRecord& scene = *session.scenes->mainScene;
    const std::string folder = ProjectFolder(session.project);
    const std::string mainName = WithSlashes(session.project.path);
    const std::string line = std::string(66, '#') + "\n";
    const ReferencedFileSearch search = {.folders = {folder}, .packed = &scene};
    ReleaseFiles files;
    files.report = line + "Main: " + mainName + "\n";
    std::set<std::string> names, missing;
    std::set<std::string> written; // by the game itself: others start without them
    std::string lists;
    const auto listFilesOf = [&](const std::string& title, const std::string& script) {
        const ReferencedFiles found = FindReferencedFiles(script, search);
        lists += title + "\n" + LinesOf(found);
        for (const ReferencedFile& file : found.files) {
            (file.isWritten ? written : names).insert(file.name);
            files.referenced.files.push_back(file);
        }
        for (const std::string& name : found.written) { // it may be packed alone
            files.referenced.files.push_back({.name = name, .path = {}, .isWritten = true});
        }
        missing.insert(found.missing.begin(), found.missing.end());
    };
    for (size_t i = 0; i < scene.scripts.size(); i++) {
        listFilesOf(mainName + " : script " + std::to_string(i), scene.scripts[i]);
    }
    for (const auto& [name, played] : SessionShare<PlayedLevels>(session).paths) {
        const std::string beside = ResolvePath(name, folder);
        const std::string& path = FileExists(beside) ? beside : played;
        // The game has changed since, or has another name for it, too.
        if (!FileExists(path) || std::ranges::count(files.paths, path) > 0) {
            continue;
        }
        std::string error;
        const std::optional<Project> level = ReadProjectFile(path, {.withTextures = false}, error);
        listFilesOf(path, level ? level->scene->scripts[0] : "");
        files.report += "\tSecondary: " + path + "\n";
        files.paths.push_back(path);
        files.names.push_back(NameInFolder(folder, path));
    }
    files.report += line + lists;
    files.missing.assign(missing.begin(), missing.end());
    for (const std::string& name : names) {
        const std::string path = ResolvePathInside(folder, name);
        const bool isListed = !path.empty() && std::ranges::count(files.paths, path) > 0;
        if (!written.contains(name) && !isListed) { // scripts also name the loaded projects
            files.paths.push_back(path);
            files.names.push_back(name);
        }
    }
    return files;
}

std::vector<std::string> CopyReleaseFiles(const Session& session, const ReleaseFiles& files) {
    const std::string folder = ProjectFolder(session.project);
    const std::string release = JoinPath(folder, "Release");
    std::vector<std::string> failures;
    CopyInto(release, folder, ProjectName(session.project), "gameprod.ovq", files.referenced,
             failures);
    for (const std::string& name : files.names) {
        CopyInto(release, folder, name, name, files.referenced, failures);
    }
    return failures;
}

void WriteProjectDump(EditorProgram& program) {
    // Until a texture is decoded nobody knows its size.
    if (CurrentSession(program).scenes->mainScene->textureLoading != nullptr) {
        ShowMessage({.text = "The textures are still being loaded. Please try again in a moment."});
        return;
    }
    SaveReport(program, ".txt", "scene_infos.txt", ProjectDump(CurrentSession(program)));
}

DialogFlow WriteReleaseFileList(EditorProgram& program, bool copyFiles) {
    Session& session = CurrentSession(program);
    if (copyFiles && session.project.path.empty()) {
        ShowMessage({.text = "Save the project first: its files are looked for beside it."});
        co_return;
    }
    ReleaseFiles files = ListReleaseFiles(session);
    std::vector<std::string> failures;
    if (copyFiles) {
        if (!co_await AskQuestion("Attention", MissingFilesQuestion(files.missing), "Copy")) {
            co_return;
        }
        if (!files.missing.empty()) { // the user may have brought them meanwhile
            files = ListReleaseFiles(CurrentSession(program));
        }
        std::vector<std::string> levels = files.paths;
        std::erase(levels, CurrentSession(program).project.path); // its user was asked before
        if (!co_await AskQuestion("Attention", UnsavedLevelsQuestion(program, levels),
                                  "Copy anyway")) {
            co_return;
        }
        failures = CopyReleaseFiles(CurrentSession(program), files);
    }
    if (!failures.empty()) {
        std::string text = "These files can't be copied:\n";
        for (const std::string& name : failures) {
            text += "\n" + name;
        }
        ShowMessage({.text = text});
    }
    SaveReport(program, ".files.txt", "includes_infos.txt", files.report);
}
