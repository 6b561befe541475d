#pragma once

// The editor's tool bar. Its buttons give their commands to MainWindowEvents::command; whoever
// changes a mode shows it with MainWindow::SetToolPressed.

#include <span>
#include <string>
#include <vector>

#include "platform/ui/main_window.h"

// MainWindowEvents::choice gets this number, and the index of the module's name.
constexpr int moduleChooser = 16172;

std::span<const ToolItem> ToolbarButtons();

void CreateRebarAndToolbar(MainWindow& window, const std::vector<std::string>& moduleNames);
