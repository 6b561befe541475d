#pragma once

// Messages and questions. They return at once.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct MessageDescription {
    std::string_view title = "Attention";
    std::string_view text = {};
    std::vector<std::string> buttons = {"Ok"}; // the last one also answers Escape
    int defaultButton = 0;                     // answers Return; never one that loses work
    bool isLong = false; // in a box that scrolls, as texts of many lines are in any case
};

// The answer is the button's index. A message waits for its turn while another one is open. It is a
// dialog (see TopDialog) whose buttons are 1, 3, 4 ... and for the last of several 2.
void ShowMessage(const MessageDescription& message, std::function<void(int button)> answered = {});
