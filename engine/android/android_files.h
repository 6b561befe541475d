#pragma once

// The texts that an unpacked Android player needs to become a certain game.

#include <string>
#include <string_view>

constexpr std::string_view playerTree = "OVQPlayerBuild-fat-release"; // the base package's name

std::string AndroidManifestText(std::string_view company, bool isPortrait);

// Lets apktool pack the tree again.
[[nodiscard]] bool WriteApktoolYml(std::string_view path, int versionCode,
                                   std::string_view versionName);

// What the player reads when it starts; the splash picture may be missing.
std::string PlayerConfText(std::string_view startingProject, std::string_view packageName,
                           std::string_view splashPicture);

// Writes the names of a game and its maker wherever the tree's texts and the names of its files and
// folders say "OVQPlayerBuild" and "Company". Pictures and compiled code keep their bytes. False: a
// file could not be changed; the error names it.
[[nodiscard]] bool RenamePlayerTree(const std::string& folder, std::string_view name,
                                    std::string_view company, std::string& error);
