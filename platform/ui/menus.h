#pragma once

// Builds Qt's menus from tables. For this folder's sources only.

#include "platform/ui/main_window.h"

class QMenu;
class QWidget;

// An empty menu that belongs to the widget.
QMenu* NewMenu(QWidget& parent);

// Shows a mark before the item. Qt's own would move the menu's texts, and change with each click.
constexpr const char* checkedMark = "marked";

// Adds the items to a menu bar or menu. Each command goes to the function from the event loop,
// never from inside the menu. A context menu's shortcuts are only shown.
void AddMenuItems(QWidget& menu, std::span<const MenuItem> items,
                  const std::function<void(int command)>& command, bool shortcutsWork);
