#pragma once

// Saves the project of the tab that is shown. A game that runs there is stopped first.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct EditorProgram;
struct ProjectSaveOptions;

constexpr const char* projectFilePatterns = "*.ovq *.ovqvr *.bank";

// Called at the end with whether the file was written.
using SavingEnded = std::function<void(bool saved)>;

// Asks for the file and its options.
void ShowSaveDialog(EditorProgram& program, SavingEnded ended = {});
// Under its own name. A new project gets the dialog, and so does one that began as a bank or whose
// file is its own only in part.
void SaveShownProject(EditorProgram& program, SavingEnded ended = {});

// The recent project that an opened backup is an older version of. Empty: there is none.
std::string OriginalOf(const EditorProgram& program, const std::string& backup);

// As a version among the backups, whatever becomes of the tab. Its own file stays. False: there is
// no room, which the user is told.
[[nodiscard]] bool SaveAmongBackups(EditorProgram& program);

// Without questions; baked light only while it is shown. The thumbnail is a PNG file, or empty for
// none; without a value it is taken of the view. False: the error says why, and an old file is as
// it was.
[[nodiscard]] bool SaveProjectNow(EditorProgram& program, std::string_view path,
                                  const ProjectSaveOptions& options, std::string& error,
                                  std::optional<std::vector<uint8_t>> thumbnail = {});

// A small PNG file of the scene as the camera sees it; empty: nothing can be drawn.
std::vector<uint8_t> CaptureViewThumbnail(EditorProgram& program);
