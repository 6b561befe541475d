#pragma once

// The window of long work: a bar, and maybe a line of text and a picture.
// Interface thread only.

#include <functional>
#include <memory>
#include <string_view>

#include "engine/image/image_buffer.h"

class Dialog;

struct ProgressOptions {
    std::string_view caption = "Going...";
    bool hasText = false;
    const ImageBuffer* picture = nullptr; // null: it has no frame for one; an empty one is black
    // Called when "Forget" or Escape has closed it. Without this it has no button and stays.
    std::function<void()> cancelled = {};
    bool modal = true; // the other windows take no input; their frames go on in any case
};

// It closes with its record, too.
struct ProgressDialog {
    ProgressDialog() = default;
    ProgressDialog(const ProgressDialog&) = delete;
    ProgressDialog& operator=(const ProgressDialog&) = delete;
    ~ProgressDialog();

    std::shared_ptr<Dialog> dialog; // null: not open, and the functions below do nothing
};

// Takes the place of one that is open.
void OpenProgressDialog(ProgressDialog& progress, const ProgressOptions& options = {});
// From 0 to 1; the bar never moves back. Work on the interface thread adds KeepWindowsAlive.
void SetProgress(ProgressDialog& progress, float fraction);
void SetProgressWithText(ProgressDialog& progress, std::string_view text, float fraction);
void CloseProgressDialog(ProgressDialog& progress);
