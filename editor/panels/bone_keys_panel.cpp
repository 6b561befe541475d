// The lower part of the panel "Bones Edit".

#include "editor/panels/panel_buttons.h"

std::span<const PanelButton> BoneKeysButtons() {
    return {};
}
