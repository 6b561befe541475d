#pragma once

// The folders that users start from when they look for a file.

#include <string>
#include <string_view>
#include <vector>

enum class FolderPlaceKind { Start, Home, Desktop, Documents, Downloads, Pictures, Drive };

struct FolderPlace {
    FolderPlaceKind kind = FolderPlaceKind::Drive;
    std::string name;
    std::string folder;
};

std::string HomeFolder();

// The folder that the XDG variable names, or else this one in the home folder.
std::string XdgFolder(const char* variable, const char* inHome);

// One of the desktop's folders by its key, such as "PICTURES"; empty: there is none.
std::string DesktopFolder(std::string_view key);

// The start folder, the user's folders, the topmost one and mounted drives; each once.
std::vector<FolderPlace> ListPlaces(std::string_view startFolder);
