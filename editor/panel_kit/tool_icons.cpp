#include "editor/panel_kit/tool_icons.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr std::string_view panelIcons[] = {
    "add",   "addm",   "anim",      "apply",    "arc",        "bump",   "center",  "cone",
    "cube",  "cube_i", "cube_s",    "cylindre", "detach",     "dup",    "flatten", "four",
    "grid",  "half",   "invert",    "linear",   "linearmesh", "merge",  "one",     "optim",
    "prism", "round",  "rxyz",      "size+",    "size-",      "sphere", "split",   "stairs",
    "sub",   "subm",   "tesselate", "tex",      "three",      "tore",   "tunnel",  "turningstairs",
    "two",   "xyz",    "zoom+",     "zoom-"};

} // namespace

std::string FindPanelIcon(std::string_view fileName) {
    constexpr std::string_view extension = ".png";
    if (!fileName.ends_with(extension)) {
        return {};
    }
    fileName.remove_suffix(extension.size());
    const bool exists = std::ranges::find(panelIcons, fileName) != std::end(panelIcons);
    return exists ? "panel-" + std::string(fileName) : "";
}
