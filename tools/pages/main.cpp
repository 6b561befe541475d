// Makes web pages of the documents:
//
//     make_pages FOLDER

#include <cstdio>

#include "platform/basics/help_option.h"
#include "platform/files/program_folders.h"
#include "tools/pages/pages.h"

int main(int count, char** values) {
    const bool isAsked = AsksForHelp(count, values);
    if (isAsked || count != 2) {
        std::fprintf(isAsked ? stdout : stderr, "Usage: make_pages FOLDER\n");
        return isAsked ? 0 : 2;
    }
    return MakePages(PathFromCommandLine(values[1])) ? 0 : 1;
}
