#pragma once

// What Qt doesn't offer of the X11 display. For this folder's sources only. Without such a display
// these do nothing, or give no value.

#include <QtCore/QPoint>

#include <cstdint>
#include <optional>

// False: the user's QT_QPA_PLATFORM names another kind of display than Wayland, and that holds.
bool MayChoosePlatform();

// A held key then repeats its press alone. Else the server sends a release before each, which Qt
// can't always tell from a real one.
void AskForRepeatsWithoutReleases();

// In pixels, from the window's corner and from the screen's. Qt's own functions round to points.
struct X11PointerPosition {
    QPoint inWindow;
    QPoint onScreen;
};
bool MoveX11Pointer(uint32_t window, QPoint pixel);
std::optional<X11PointerPosition> FindX11Pointer(uint32_t window);
// False: it is over none, or over one that XWayland doesn't know.
bool IsX11PointerOverAnyWindow();
