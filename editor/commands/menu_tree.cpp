#include "editor/commands/menu_tree.h"

#include <algorithm>
#include <optional>

#include "editor/commands/command.h"
#include "editor/commands/menu_outlines.h"
#include "engine/edit/core/targets.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/text_scan.h"

namespace {

struct Situation {
    ContextMenu menu;
    const std::string_view& outline;
    std::string_view words;
};

const Situation situations[] = {
    {ContextMenu::CreateEmpty, createMenuOutline, "empty"},
    {ContextMenu::CreateSingle, createMenuOutline, "mesh world"},
    {ContextMenu::CreatePair, createMenuOutline, "mesh world pair"},
    {ContextMenu::CreateAlikeSingle, createMenuOutline, "mesh world alike"},
    {ContextMenu::CreateAlikePair, createMenuOutline, "mesh world alike pair"},
    {ContextMenu::CreateKeyedSingle, createMenuOutline, "mesh world keyed keyedSingle"},
    {ContextMenu::CreateKeyedPair, createMenuOutline, "mesh world keyed keyedPair pair"},
    {ContextMenu::CreateSeveral, createMenuOutline, "mesh world several"},
    {ContextMenu::CreateAdded, createMenuOutline, "mesh added"},
    {ContextMenu::CreateAddedKeyed, createMenuOutline, "mesh added addedKeyed"},
    {ContextMenu::CreatePointCloud, createMenuOutline, "cloud"},
    {ContextMenu::RenderedWorld, renderedMenuOutline, "world"},
    {ContextMenu::RenderedAdded, renderedMenuOutline, "added"},
    {ContextMenu::Vegetals, vegetalMenuOutline, ""},
    {ContextMenu::Lights, lightMenuOutline, ""},
    {ContextMenu::TextureOptions, textureMenuOutline, ""},
    {ContextMenu::Script, scriptMenuOutline, "unmarked text"},
    {ContextMenu::ScriptOnName, scriptMenuOutline, "name"},
    {ContextMenu::ScriptOnFile, scriptMenuOutline, "file"},
    {ContextMenu::ScriptMarked, scriptMenuOutline, "marked text"},
    {ContextMenu::ScriptMarkedOnName, scriptMenuOutline, "marked name"},
    {ContextMenu::ScriptMarkedOnFile, scriptMenuOutline, "marked file"},
    {ContextMenu::Shader, shaderMenuOutline, ""},
};

struct OutlineLine {
    int level = 0;
    std::optional<int> id;
    std::string_view text;
    std::string_view words; // empty: in every situation
};

OutlineLine ReadLine(std::string_view text) {
    OutlineLine line;
    const size_t indent = text.find_first_not_of(' ');
    line.level = static_cast<int>(indent / 2);
    text.remove_prefix(indent);
    if (text.ends_with(']')) {
        line.words = *TextInsideBrackets(text);
        text = text.substr(0, text.find(" ["));
    }
    if (text.front() >= '0' && text.front() <= '9') {
        line.id = TakeInt(text);
        text.remove_prefix(std::min<size_t>(text.size(), 1));
    }
    line.text = text;
    return line;
}

bool ShareAWord(std::string_view these, std::string_view those) {
    size_t at = 0;
    while (const std::optional<std::string_view> word = NextTokenUntil(these, at, ' ')) {
        size_t otherAt = 0;
        while (const std::optional<std::string_view> other = NextTokenUntil(those, otherAt, ' ')) {
            if (*word == *other) {
                return true;
            }
        }
    }
    return false;
}

// Those of the situation.
std::vector<OutlineLine> ReadOutline(std::string_view outline, std::string_view words) {
    std::vector<OutlineLine> lines;
    constexpr int none = 1000;
    int skippedLevel = none; // of a sub-menu that is left out
    size_t at = 0;
    while (const std::optional<std::string_view> text = NextTextLine(outline, at)) {
        if (text->empty()) {
            continue;
        }
        const OutlineLine line = ReadLine(*text);
        if (line.level > skippedLevel) {
            continue;
        }
        skippedLevel = none;
        if (line.words.empty() || ShareAWord(line.words, words)) {
            lines.push_back(line);
        } else {
            skippedLevel = line.level;
        }
    }
    return lines;
}

bool IsHeading(std::string_view text) {
    return text.empty() || text.starts_with('_');
}

// From the end on, so that it is known what a heading or a sub-menu has below it.
std::vector<MenuItem> BuildItems(const std::vector<OutlineLine>& lines, bool withoutRows) {
    std::vector<MenuItem> items;
    for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
        const MenuItem* below = items.empty() ? nullptr : &items.back();
        if (line->id) {
            const Command* row = FindCommand(*line->id);
            if (row != nullptr || (withoutRows && !line->text.empty())) {
                const int command = *line->id != 0 ? *line->id : menuNumberOfCommandZero;
                items.push_back(
                    {line->level, command, line->text.empty() ? row->text : line->text});
            }
        } else if (!IsHeading(line->text)) {
            if (below != nullptr && below->level > line->level) {
                items.push_back({line->level, 0, line->text});
            }
        } else if (below != nullptr && below->level == line->level && !IsHeading(below->text)) {
            const bool isLine = line->text.find_first_not_of('_') == std::string_view::npos;
            items.push_back({line->level, 0, isLine ? std::string_view() : line->text});
        }
    }
    std::ranges::reverse(items);
    return items;
}

bool AreAllAlike(const SceneRecord& scene, const Object3D& current) {
    return WorldObjectCount(scene) >= 2 &&
           std::ranges::all_of(scene.worldObjects, [&](const std::unique_ptr<Object3D>& mesh) {
               return VertexCount(*mesh) == VertexCount(current) &&
                      FaceCount(*mesh) == FaceCount(current);
           });
}

ContextMenu WorldCreateMenu(const SceneRecord& scene, ObjectRef current) {
    const Object3D& mesh = ObjectOf(scene, current);
    const bool hasSecond = SecondObject(scene).value_or(current) != current;
    if (!mesh.keys.empty()) {
        return hasSecond ? ContextMenu::CreateKeyedPair : ContextMenu::CreateKeyedSingle;
    }
    // An object with bones takes no part in operations on two.
    const bool isAlike = AreAllAlike(scene, mesh);
    if (hasSecond && scene.worldSkeletons[current.index] != nullptr) {
        return isAlike ? ContextMenu::CreateAlikeSingle : ContextMenu::CreateSingle;
    }
    if (isAlike && hasSecond) {
        return ContextMenu::CreateAlikePair;
    }
    if (scene.multiSelectMode) {
        return ContextMenu::CreateSeveral;
    }
    if (hasSecond) {
        return ContextMenu::CreatePair;
    }
    return isAlike ? ContextMenu::CreateAlikeSingle : ContextMenu::CreateSingle;
}

} // namespace

std::vector<MenuItem> MenuBarItems(bool withoutRows) {
    return BuildItems(ReadOutline(menuBarOutline, {}), withoutRows);
}

std::vector<MenuItem> ContextMenuItems(ContextMenu menu, bool withoutRows) {
    const Situation& situation = *std::ranges::find(situations, menu, &Situation::menu);
    return BuildItems(ReadOutline(situation.outline, situation.words), withoutRows);
}

ContextMenu ViewContextMenu(const SceneRecord& scene) {
    if (scene.superRender) {
        return scene.editTargetAdded ? ContextMenu::RenderedAdded : ContextMenu::RenderedWorld;
    }
    if (scene.lightEditMode) {
        return ContextMenu::Lights;
    }
    if (scene.vegetalEditMode) {
        return ContextMenu::Vegetals;
    }
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current) {
        return ContextMenu::CreateEmpty;
    }
    const Object3D& mesh = MeshOf(scene, *current);
    if (mesh.faces.empty()) {
        return ContextMenu::CreatePointCloud;
    }
    if (current->added) {
        return mesh.keys.empty() ? ContextMenu::CreateAdded : ContextMenu::CreateAddedKeyed;
    }
    return WorldCreateMenu(scene, *current);
}
