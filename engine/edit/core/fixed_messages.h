#pragma once

// The texts of the box "Attention" that several operations share: Refused(cannotApplyMessage), or
// ShowMessageText(program, noBankMessage).

#include <string_view>

constexpr std::string_view scriptRunningMessage = "You cannot compile script when running.";
constexpr std::string_view limit64KMessage =
    "You can not apply this without overpassing face and vertex limitation of 64K saves.";
constexpr std::string_view limitMessage =
    "You can not apply this without overpassing face and vertex limitation.";
constexpr std::string_view boneLinkedTwiceMessage = "You can not link this bone twice.";
constexpr std::string_view hugeProcessingMessage =
    "Huge processing, please, convert big meshes into Added.";
constexpr std::string_view importRenderModeMessage =
    "You can not import meshes in this render mode.";
constexpr std::string_view animationPlayingMessage =
    "You can not access to this function when animation is playing.";
constexpr std::string_view selectVerticesMessage =
    "You can not apply such operation without select vertices.";
constexpr std::string_view linkNeedsVerticesMessage =
    "You can not link/unlink those objects, you must select vertices.";
constexpr std::string_view cannotLinkMessage = "You can not link/unlink those objects.";
constexpr std::string_view badParametersMessage = "You cannot apply those parameters.";
constexpr std::string_view selectFacesMessage =
    "You must select faces before applying such an operations.";
constexpr std::string_view cannotApplyMessage = "You can not apply this operation.";
constexpr std::string_view notWithAddedMessage =
    "You cannot apply this operation with added objects.";
constexpr std::string_view nothingToDoMessage = "There is nothing to do with your selection.";
constexpr std::string_view noBankMessage = "You must set up BANK objects first.";
constexpr std::string_view pictureSavedMessage =
    "An picture file (.png) has been saved with your choice.";
constexpr std::string_view noRaycastMessage =
    "You can not render a raycast within this mode of rendering.";
constexpr std::string_view selectFacesFirstMessage =
    "You can not apply such operation without selection of faces.";
constexpr std::string_view allTexturesUsedMessage =
    "All texture numbers are in use. Delete unused textures first.";
