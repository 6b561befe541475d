#pragma once

// A chooser of files: the folders and files of a folder in columns, a field for a name, and a line
// that says what is chosen.

#include "engine/runtime/toolkit/toolkit_drawing.h"

// Lists the folder. If it can't be read, only the way up is left.
void FileBrowserChangeDir(DialogItem& item, std::string_view path);

// "Pictures|*.png;*.jpg": the line below the names, and which files are shown.
void SetFileControlFilter(DialogItem& item, std::string_view filter);

// "*" stands for any characters and "?" for one, whatever the letter case. "*.*" means all names.
bool MatchesWildcard(std::string_view name, std::string_view pattern);

int FileIconTexture(std::string_view name);

// The folder above; a root is its own.
std::string FolderAbove(std::string_view folder);

// Goes into a folder of the list, or chooses a file. Gives folderChanged or fileChosen.
int OpenListedFolder(DialogItem& item, std::string_view name);
int ChooseFile(DialogItem& item, std::string_view path);
// What the user has typed: the path of a file, or else of a folder.
int OpenTypedPath(DialogItem& item);

// Draws it and takes its clicks and keys. Gives folderChanged, fileChosen or 0.
int RunFileControl(Toolkit& toolkit, const bwDialog& dialog, DialogItem& item,
                   const WidgetArea& area);
// Where names are typed.
WidgetArea NameFieldArea(const Toolkit& toolkit, const WidgetArea& area);
