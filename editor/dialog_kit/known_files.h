#pragma once

// Files that are open here while another program, or another tab, may write them, too. What others
// have written is never replaced unasked, nor without a copy. Copies of one moment lie in a folder
// of their own among the backups, "replaced 2026-12-28 18.40.55". The newest ones of each kind of
// file stay, so that effects never push out a project.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "editor/dialog_kit/dialog_flow.h"

struct KnownFile {
    std::string path;                      // empty: there is none
    std::optional<uint32_t> checksum = {}; // when it was read or written here last; none: no file
};
// As it is now.
KnownFile KnowFile(std::string path);
bool HasChangedSince(const KnownFile& file);

// Asks if any has changed, and copies those. False: they must stay as they are.
Awaited<bool> AskToReplace(std::vector<KnownFile> files, std::string backups);

// ---- For those who ask or copy themselves

// Where the copies of this moment go. It isn't made yet.
std::string FolderOfReplaced(const std::string& backups);
std::string ReplacingQuestion(std::string_view paths, std::string_view folder);
// Returns the copy's folder: this one or, if it is read-only or full, one of its name beside the
// file. Empty: it can't be copied. A given content is kept in place of the file's own.
std::string KeepReplacedFile(const std::string& path, const std::string& folder,
                             std::optional<std::span<const uint8_t>> content = {});
// Those that have changed. False: one can't be copied, which the user is told.
bool KeepReplacedFiles(const std::vector<KnownFile>& files, const std::string& folder);
void TellNothingWasSaved(const std::string& path); // since its old file can't be copied
void RemoveOldReplacedFiles(const std::string& backups);
