#pragma once

// The menus as outlines, one entry on each line:
//
//     Operations [mesh cloud]       a sub-menu; its entries follow, two blanks further in
//       __General_____              a heading; only underscores: a line
//       40126                       a command, with the text of its row
//       315 (OEF) "Large"           one that this menu calls otherwise
//
// An entry with words in brackets is there only in a situation that has one of them; menu_tree.cpp
// says which words each has.

#include <string_view>

extern const std::string_view menuBarOutline;

extern const std::string_view createMenuOutline;
extern const std::string_view renderedMenuOutline;
extern const std::string_view vegetalMenuOutline;
extern const std::string_view lightMenuOutline;
extern const std::string_view textureMenuOutline;
extern const std::string_view scriptMenuOutline;
extern const std::string_view shaderMenuOutline;
