#include "platform/basics/text_rows.h"

#include <algorithm>

#include "platform/basics/utf8.h"

std::vector<std::string_view> BreakIntoRows(std::string_view text, size_t longest) {
    std::vector<std::string_view> rows;
    for (;;) {
        size_t end = std::min(text.find('\n'), text.size());
        if (end > longest) {
            const size_t blank = text.rfind(' ', longest);
            const bool isUseful = blank != text.npos && blank > longest / 2;
            end = isUseful ? blank : std::max<size_t>(CutUtf8(text, longest).size(), 1);
        }
        rows.push_back(text.substr(0, end));
        if (end == text.size()) {
            return rows;
        }
        text.remove_prefix(text[end] == ' ' || text[end] == '\n' ? end + 1 : end);
    }
}
