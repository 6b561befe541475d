#include "tools/pages/pages.h"

#include <md4c-html.h>

#include <cstdio>
#include <vector>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr std::string_view textEnding = ".md", pageEnding = ".html";

std::string ToHtml(std::string_view markdown) {
    std::string html;
    const auto append = [](const MD_CHAR* text, MD_SIZE size, void* result) {
        static_cast<std::string*>(result)->append(text, size);
    };
    md_html(markdown.data(), static_cast<MD_SIZE>(markdown.size()), append, &html,
            MD_DIALECT_GITHUB | MD_FLAG_NOHTML, 0);
    return html;
}

// "The lamps of the scene" has the name "the-lamps-of-the-scene". Tags and signs are left out.
std::string AnchorName(std::string_view heading) {
    std::string name;
    bool isInTag = false;
    for (const char c : heading) {
        const bool isLetter = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
        if (c == '<' || c == '>') {
            isInTag = c == '<';
        } else if (isInTag) {
            continue;
        } else if (c >= 'A' && c <= 'Z') {
            name += static_cast<char>(c - 'A' + 'a');
        } else if (isLetter || c == '-' || c == ' ') {
            name += c == ' ' ? '-' : c;
        }
    }
    return name;
}

void NameHeadings(std::string& html) {
    constexpr std::string_view begin = "<h2>";
    for (size_t at = 0; (at = html.find(begin, at)) != html.npos; at += begin.size()) {
        const size_t text = at + begin.size();
        const std::string_view heading(&html[text], html.find("</h2>", text) - text);
        html.insert(text - 1, " id=\"" + AnchorName(heading) + "\"");
    }
}

void LinkToPages(std::string& html) {
    constexpr std::string_view begin = "<a href=\"";
    for (size_t at = 0; (at = html.find(begin, at)) != html.npos;) {
        at += begin.size();
        const std::string_view address(&html[at], html.find('"', at) - at);
        const std::string_view file = address.substr(0, address.find('#'));
        if (file.ends_with(textEnding) && file.find(':') == file.npos) {
            html.replace(at + file.size() - textEnding.size(), textEnding.size(), pageEnding);
        }
    }
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
        text.replace(at, from.size(), to);
    }
}

// A bar in a cell is written with a backslash, which the library leaves in code. What a row is
// about, such as related functions, gets a line each.
void TidyCells(std::string& html) {
    constexpr std::string_view begin = "<td>";
    for (size_t at = 0; (at = html.find(begin, at)) != html.npos; at += begin.size()) {
        const size_t size = html.find("</td>", at) - at;
        std::string cell = html.substr(at, size);
        ReplaceAll(cell, "\\|", "|");
        if (std::string_view(html).substr(0, at).ends_with("<tr>\n")) {
            ReplaceAll(cell, "</code>, <code>", "</code><br><code>");
        }
        html.replace(at, size, cell);
    }
}

std::string TitleOf(std::string_view html) {
    constexpr std::string_view begin = "<h1>";
    const size_t heading = html.find(begin);
    if (heading == html.npos) {
        return {};
    }
    const size_t text = heading + begin.size();
    return std::string(html.substr(text, html.find("</h1>", text) - text));
}

} // namespace

std::string MakePage(std::string_view markdown, std::string_view documents) {
    std::string body = ToHtml(markdown);
    NameHeadings(body);
    LinkToPages(body);
    TidyCells(body);
    const std::string up(documents);
    std::string page =
        "<!DOCTYPE html>\n<html lang=\"en\">\n<head>\n<meta charset=\"utf-8\">\n"
        "<meta name=\"viewport\" content=\"width=device-width\">\n<title>" +
        TitleOf(body) +
        " · Brackfen</title>\n"
        "<link rel=\"stylesheet\" href=\"" +
        up +
        "tutorials/style.css\">\n</head>\n"
        "<body class=\"reference\">\n<nav><a href=\"" +
        up + "tutorials/index.html\">Tutorials</a>";
    if (!up.empty()) {
        page += " <a href=\"README.html\">All pages</a>";
    }
    return page + "</nav>\n" + body + "</body>\n</html>\n";
}

bool MakePages(const std::string& folder, const std::string& documents) {
    const auto entries = ListFolder(folder);
    if (!entries) {
        std::fprintf(stderr, "%s can't be read\n", folder.c_str());
        return false;
    }
    for (const FolderEntry& entry : *entries) {
        const std::string path = JoinPath(folder, entry.name);
        if (entry.isFolder) {
            if (!MakePages(path, documents + "../")) {
                return false;
            }
        } else if (path.ends_with(textEnding)) {
            const std::string page =
                path.substr(0, path.size() - textEnding.size()).append(pageEnding);
            const auto text = ReadTextFile(path);
            if (!text || !SaveTextFile(page, MakePage(*text, documents), Durability::Scratch)) {
                std::fprintf(stderr, "%s can't be made\n", page.c_str());
                return false;
            }
        }
    }
    return true;
}
