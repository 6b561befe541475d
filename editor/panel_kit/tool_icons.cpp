#include "editor/panel_kit/tool_icons.h"

#include <algorithm>
#include <span>

namespace {

constexpr std::string_view panelIcons[] = {
    "add",   "addm",   "anim",      "apply",    "arc",        "bump",   "center",  "cone",
    "cube",  "cube_i", "cube_s",    "cylindre", "detach",     "dup",    "flatten", "four",
    "grid",  "half",   "invert",    "linear",   "linearmesh", "merge",  "one",     "optim",
    "prism", "round",  "rxyz",      "size+",    "size-",      "sphere", "split",   "stairs",
    "sub",   "subm",   "tesselate", "tex",      "three",      "tore",   "tunnel",  "turningstairs",
    "two",   "xyz",    "zoom+",     "zoom-"};

constexpr std::string_view stripIcons[] = {"detach",   "down", "left",  "planar", "right",
                                           "selected", "up",   "zoom+", "zoom-"};

std::string Find(std::span<const std::string_view> icons, std::string_view fileName,
                 std::string_view family) {
    constexpr std::string_view extension = ".png";
    if (!fileName.ends_with(extension)) {
        return {};
    }
    fileName.remove_suffix(extension.size());
    return std::ranges::find(icons, fileName) != icons.end() ? std::string(family).append(fileName)
                                                             : "";
}

} // namespace

ToolIcon EditorToolIcons(std::string_view group, std::string_view fileName) {
    constexpr std::string_view stripPrefix = "tb_";
    if (group == "Graphics" && fileName.starts_with(stripPrefix)) {
        return {Find(stripIcons, fileName.substr(stripPrefix.size()), "strip-"), AccentColour()};
    }
    if (group == "Icons1" || group == "Icons2" || group == "Icons3") {
        return {FindPanelIcon(fileName), ColoursOfSkin(group.back() - '1').accent};
    }
    return {};
}

std::string FindPanelIcon(std::string_view fileName) {
    return Find(panelIcons, fileName, "panel-");
}
