#include "engine/modeller/rigging/bone_words.h"

#include <algorithm>
#include <array>

namespace {

enum class Side { Middle, Left, Right };

bool Has(std::string_view name, std::string_view word) {
    return name.find(word) != std::string_view::npos;
}

Side SideOf(std::string_view name) {
    struct SideWord {
        std::string_view word;
        Side side;
    };
    Side side = Side::Middle;
    for (const SideWord& each : {SideWord{"left", Side::Left}, SideWord{"right", Side::Right},
                                 SideWord{"l_", Side::Left}, SideWord{"r_", Side::Right}}) {
        side = Has(name, each.word) ? each.side : side;
    }
    return side;
}

// Empty: it has no known word.
std::string_view LimbOf(std::string_view name) {
    struct LimbWord {
        std::string_view word, second; // both, if there are two
        std::string_view limb;
    };
    static constexpr LimbWord words[] = {
        {"hip", "", "hip"},      {"thigh", "", "hip"},   {"hand", "", "hand"},
        {"foot", "", "foot"},    {"heel", "", "foot"},   {"knee", "", "knee"},
        {"calf", "", "knee"},    {"elbow", "", "elbow"}, {"leg", "up", "hip"},
        {"leg", "", "knee"},     {"shin", "", "knee"},   {"arm", "fore", "elbow"},
        {"arm", "", "shoulder"},
    };
    const auto found = std::ranges::find_if(words, [&](const LimbWord& each) {
        return Has(name, each.word) && Has(name, each.second);
    });
    return found == std::end(words) ? std::string_view() : found->limb;
}

std::string_view TrunkOf(std::string_view name, size_t children) {
    if (children > 2) {
        return Has(name, "spine") || Has(name, "chest") ? "torso" : "";
    }
    if (Has(name, "hip") || (children == 2 && Has(name, "spine"))) {
        return "basin";
    }
    if (children == 2) {
        return "";
    }
    return Has(name, "head")                         ? "head"
           : Has(name, "lower") || Has(name, "back") ? "abdomen"
           : Has(name, "neck")                       ? "neck"
                                                     : "";
}

} // namespace

void ConvertBoneNames(Skeleton& tree) {
    for (Bone& bone : tree.bones) {
        for (char& letter : bone.name) {
            letter =
                letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
        }
        const Side side = SideOf(bone.name);
        const std::string_view part =
            side == Side::Middle ? TrunkOf(bone.name, bone.children.size()) : LimbOf(bone.name);
        if (!part.empty()) {
            const std::string_view prefix = side == Side::Left    ? "L_"
                                            : side == Side::Right ? "R_"
                                                                  : "";
            bone.name = std::string(prefix) + std::string(part);
        }
    }
}
