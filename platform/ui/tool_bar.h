#pragma once

// The main window's tool bar. For this folder's sources only.

#include "platform/ui/main_window.h"

#include <QtWidgets/QToolBar>

#include <map>
#include <string>
#include <vector>

class QComboBox;

void FillChoice(QComboBox& choice, const std::vector<std::string>& texts, int selected);

// Its icons have the size that suits the desktop, or a smaller one while the window is too narrow.
class ToolBar : public QToolBar {
public:
    // Nothing in it takes the keyboard from the viewport.
    ToolBar(std::span<const ToolItem> items, const MainWindowEvents& events);

    std::map<int, QAction*> tools; // by command
    std::map<int, QComboBox*> choices;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    class Choice;

    void AddChoice(const ToolItem& item, const MainWindowEvents& events);
    void FitButtons();
};
