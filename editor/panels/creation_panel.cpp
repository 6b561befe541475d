// The panel "Create Objects". All its buttons are commands of the menus.

#include "editor/panels/panel_buttons.h"

std::span<const PanelButton> CreateObjectsButtons() {
    static constexpr PanelButton buttons[] = {
        // Primitives.
        {1, 1, 40069},
        {1, 2, 40070},
        {1, 3, 40071},
        {2, 1, 626},
        {2, 2, 40170},
        {2, 3, 40212},
        {3, 1, 40074},
        {3, 2, 342},
        {3, 3, 592},
        {4, 1, 40072},
        {4, 2, 40073},
        {4, 3, 593},
        {5, 0, 40203},
        // From the banks.
        {7, 1, 40100},
        {7, 2, 40101},
        {8, 1, 40102},
        {8, 2, 40103},
        // Into the banks.
        {10, 1, 254},
        {10, 2, 258},
        {11, 1, 259},
        {11, 2, 260},
        // Files into the banks.
        {13, 1, 40172},
        {13, 2, 40173},
        {14, 1, 40174},
        {14, 2, 40175},
        // Deleting, converting and replacing.
        {16, 0, 40110},
        {17, 0, 261},
        {18, 0, 277},
        {20, 1, 16571},
        {20, 2, 16572},
    };
    return buttons;
}
