#include "tools/pages/pages.h"

#include <gmock/gmock.h>

#include <set>

#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

using testing::HasSubstr;

TEST(Pages, ShowWhatTextsHold) {
    struct Case {
        const char* name;
        const char* text;
        const char* html;
    };
    for (const Case& c : {
             Case{"title", "# Bones & joints", "<title>Bones &amp; joints"},
             Case{"named heading", "## The *second* `LOOP`, again",
                  "<h2 id=\"the-second-loop-again\">The <em>second</em>"},
             Case{"page", "[b](../b.md#c-d)", "<a href=\"../b.html#c-d\">b</a>"},
             Case{"page elsewhere", "[b](https://b.org/b.md)", "<a href=\"https://b.org/b.md\">"},
             Case{"code", "```c\na < b \\| c;\n```", ">a &lt; b \\| c;\n</code></pre>"},
             Case{"signs", "a <b> & 2 \\* 3", "<p>a &lt;b&gt; &amp; 2 * 3</p>"},
             Case{"bar in a cell", "|a|b|\n|---|---|\n|1|`a \\|\\| b`|",
                  "<td><code>a || b</code></td>"},
             Case{"related functions", "|a|b|\n|---|---|\n|`f()`, `g()`|`h()`, `i()`|",
                  "<code>f()</code><br><code>g()</code></td>\n<td><code>h()</code>, <code>i()"},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_THAT(MakePage(c.text, "../"), HasSubstr(c.html));
    }
}

// The page at this path, which may not be built yet.
std::string PageAt(const std::string& path) {
    const std::string text = path.substr(0, path.rfind('.')) + ".md";
    const bool isInside = FileNameOfPath(FolderOfPath(path)) != "docs";
    return FileExists(text) ? MakePage(*ReadTextFile(text), isInside ? "../" : "")
                            : ReadTextFile(path).value_or("");
}

std::vector<std::string> AddressesIn(const std::string& page) {
    std::vector<std::string> addresses;
    for (const std::string_view begin : {" href=\"", " src=\""}) {
        for (size_t at = 0; (at = page.find(begin, at)) != page.npos;) {
            at += begin.size();
            addresses.push_back(page.substr(at, page.find('"', at) - at));
        }
    }
    return addresses;
}

// Whoever starts at the tutorials reaches every page, and no link leads nowhere.
TEST(Pages, AreLinked) {
    const std::string documents = ResolvePath("../docs", ShippedFolder());
    std::vector<std::string> open = {documents + "/tutorials/index.html"};
    std::set<std::string> reached(open.begin(), open.end());
    while (!open.empty()) {
        const std::string path = open.back();
        open.pop_back();
        SCOPED_TRACE(path);
        const std::string page = PageAt(path);
        for (const std::string& address : AddressesIn(page)) {
            if (address.starts_with("https://")) {
                continue;
            }
            const size_t hash = std::min(address.find('#'), address.size());
            const std::string target =
                hash == 0 ? path : ResolvePath(address.substr(0, hash), FolderOfPath(path));
            const std::string content =
                target.ends_with(".html") ? PageAt(target) : ReadTextFile(target).value_or("");
            EXPECT_FALSE(content.empty()) << address;
            if (hash < address.size()) {
                EXPECT_THAT(content, HasSubstr(" id=\"" + address.substr(hash + 1) + "\""));
            }
            if (target.ends_with(".html") && reached.insert(target).second) {
                open.push_back(target);
            }
        }
    }
    for (const char* folder : {"/script-functions", "/tutorials", ""}) {
        const auto entries = ListFolder(documents + folder).value_or(std::vector<FolderEntry>());
        for (const FolderEntry& entry : entries) {
            const std::string path = JoinPath(documents + folder, entry.name);
            const bool isText = path.ends_with(".md") && entry.name != "contributing.md";
            const std::string page = isText ? path.substr(0, path.size() - 2) + "html" : path;
            EXPECT_TRUE(!isText || reached.contains(page)) << path << " is linked nowhere";
        }
    }
}

} // namespace
