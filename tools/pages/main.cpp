// Makes web pages of the documents:
//
//     make_pages FOLDER

#include <cstdio>

#include "platform/files/program_folders.h"
#include "tools/pages/pages.h"

int main(int count, char** values) {
    if (count != 2) {
        std::fprintf(stderr, "Usage: make_pages FOLDER\n");
        return 2;
    }
    return MakePages(PathFromCommandLine(values[1])) ? 0 : 1;
}
