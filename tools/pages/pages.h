#pragma once

// Web pages of the documents, which "? > Tutorials" leads to.

#include <string>
#include <string_view>

// Of a text in Markdown. Links to other such texts lead to their pages, and headings can be linked
// to. `documents` leads from the page's folder to that of all documents, such as "../".
std::string MakePage(std::string_view markdown, std::string_view documents);

// Puts a page beside each text in the folder and in those inside of it.
[[nodiscard]] bool MakePages(const std::string& folder, const std::string& documents = {});
