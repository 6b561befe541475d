#include "platform/ui/x11.h"

#include "platform/ui/application.h"

#include <QtGui/QGuiApplication>

#include <xcb/xcb.h>
// The header has a field of this name.
#define explicit explicitField
#include <xcb/xkb.h>
#undef explicit

#include <cstdlib>

namespace {

xcb_connection_t* Connection() {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 != nullptr ? x11->connection() : nullptr;
}

template <typename Reply>
auto Owned(Reply* reply) {
    return std::unique_ptr<Reply, decltype(&std::free)>(reply, std::free);
}

} // namespace

void AskForRepeatsWithoutReleases() {
    if (xcb_connection_t* connection = Connection()) {
        constexpr uint32_t flag = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
        const auto request =
            xcb_xkb_per_client_flags(connection, XCB_XKB_ID_USE_CORE_KBD, flag, flag, 0, 0, 0);
        Owned(xcb_xkb_per_client_flags_reply(connection, request, nullptr));
    }
}

bool MoveX11Pointer(uint32_t window, QPoint pixel) {
    xcb_connection_t* connection = Connection();
    if (connection != nullptr) {
        xcb_warp_pointer(connection, XCB_NONE, window, 0, 0, 0, 0, static_cast<int16_t>(pixel.x()),
                         static_cast<int16_t>(pixel.y()));
        xcb_flush(connection);
    }
    return connection != nullptr;
}

std::optional<X11PointerPosition> FindX11Pointer(uint32_t window) {
    xcb_connection_t* connection = Connection();
    if (connection == nullptr) {
        return std::nullopt;
    }
    const auto reply =
        Owned(xcb_query_pointer_reply(connection, xcb_query_pointer(connection, window), nullptr));
    if (reply == nullptr) {
        return std::nullopt;
    }
    return {{{reply->win_x, reply->win_y}, {reply->root_x, reply->root_y}}};
}

bool IsX11PointerOverAnyWindow() {
    xcb_connection_t* connection = Connection();
    if (connection == nullptr) {
        return true;
    }
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    const auto reply =
        Owned(xcb_query_pointer_reply(connection, xcb_query_pointer(connection, root), nullptr));
    return reply != nullptr && reply->child != XCB_NONE;
}

bool MayChoosePlatform() {
    const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
    return platform.isEmpty() || platform.startsWith("wayland");
}

std::string DisplayProblem() {
    const std::string display = qgetenv("DISPLAY").toStdString();
    if (!MayChoosePlatform() && !qgetenv("QT_QPA_PLATFORM").startsWith("xcb")) {
        return {};
    }
    if (display.empty()) {
        return "There is no display to open a window on: DISPLAY is not set (X11 or XWayland is "
               "needed).";
    }
    // It stays open: some servers start anew when their last client leaves.
    static std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> trial(nullptr,
                                                                              xcb_disconnect);
    trial.reset(xcb_connect(display.c_str(), nullptr));
    return xcb_connection_has_error(trial.get()) == 0
               ? ""
               : "The display \"" + display + "\" can't be opened: check DISPLAY.";
}
