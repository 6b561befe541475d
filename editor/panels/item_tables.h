#pragma once

// What the editor's panels hold, from the top. What their buttons do is in panel_buttons.h.

#include <array>
#include <span>
#include <string>

#include "editor/panel_kit/panels.h"

constexpr std::string_view informationsTitle = "Informations";
constexpr std::string_view scriptOptionsTitle = "Animation Script Options";
constexpr std::string_view optionsViewerTitle = "Options Viewer";
constexpr std::string_view modesTitle = "Modes";
constexpr std::string_view bonesEditTitle = "Bones Edit";
constexpr std::string_view paintingTitle = "Mapper/Painting";
constexpr std::string_view attributesTitle = "Events/Animations/Attribs";
constexpr std::string_view bonesAndPropsTitle = "Bones and Props";
constexpr std::string_view animationTitle = "Render Parameters / Animations";
constexpr std::string_view metaballsTitle = "Metaballs Generation";
constexpr std::string_view contextualTitle = "Contextual Informations";

// The program's share: the texts that items show, and frames rewrite.
struct PanelTexts {
    std::array<std::string, 31> informationLines; // by item; those of separators stay empty
    std::string contextualInfoText;
    std::string scriptDisplayName, scriptCompileSummary;
    std::string decalText, glowModeText, secondaryScenesText;
    std::array<std::string, 24> shortcutLines;
    // Of bones; bone_texts.cpp.
    std::string boneSelectionText, boneKeyNumberText, boneOffsetText, boneActionText,
        boneChildrenText, boneModeText, boneRotationText, bonePivotText, boneEulersText,
        boneTransText, boneNameText, bonePositionText, treeKeyText;
    std::string animKeyText, animSpeedText, animFrameCountText;
};

struct ItemLabel {
    constexpr ItemLabel(const char* text) : text(text) {}
    constexpr ItemLabel(std::string PanelTexts::*line) : line(line) {}

    const char* text = "";
    std::string PanelTexts::*line = nullptr;
};

struct ItemRow {
    int id;
    ItemLabel label;
    int kind;
    int mask = PANEL_VOID;
    std::array<std::string_view, 3> icons = {};
    std::array<int, 4> start = {}; // the item's value and its three params
};

std::span<const ItemRow> ScriptOptionsItems();
std::span<const ItemRow> OptionsViewerItems();
std::span<const ItemRow> CreateObjectsItems();
std::span<const ItemRow> ModesItems();
std::span<const ItemRow> ObjectFunctionsItems();
std::span<const ItemRow> MapperPaintingItems();
std::span<const ItemRow> AttributesItems();
std::span<const ItemRow> BonesEditItems();
std::span<const ItemRow> BonesAndPropsItems();
std::span<const ItemRow> MetaballsItems();
std::span<const ItemRow> AnimationItems();
