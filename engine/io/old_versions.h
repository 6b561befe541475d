#pragma once

// What saving has replaced. Each version of a file has a name of its own among the backups, with
// the time when it was saved: "house (123456) 2026-12-28 18.40.55.ovq". So none takes the place of
// an older one.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// "house (123456).ovq": files of the same name from different folders have one each, and so have
// those whose names are cut.
std::string BackupPath(std::string_view path, const std::string& folder);

// Whether the version is one of this file.
bool IsVersionOf(std::string_view version, std::string_view path);

// For what was saved at this time, in seconds since 1970. It comes behind all others of the file,
// also if it is older: it took their place.
std::string NewVersionPath(std::string_view path, const std::string& folder, int64_t seconds);
// Before the file is replaced. Returns the version's path; empty: there is no room for it.
[[nodiscard]] std::string KeepOldVersion(std::string_view path, const std::string& folder);
// The newest ten stay, fewer if they are large, and those that are still needed.
void RemoveOldVersions(std::string_view path, const std::string& folder,
                       const std::function<bool(const std::string& version)>& isNeeded);
