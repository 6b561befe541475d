// Shows the scripts of a project:  Peekwell FILE

#include <cstdio>

#include "platform/basics/help_option.h"
#include "platform/ui/application.h"
#include "tools/viewers/peekwell.h"

int main(int argumentCount, char** arguments) {
    if (AsksForHelp(argumentCount, arguments)) {
        std::printf("Usage: Peekwell [FILE]\n");
        return 0;
    }
    if (const std::string problem = DisplayProblem(); !problem.empty()) {
        std::fprintf(stderr, "%s\n", problem.c_str());
        return 1;
    }
    const std::string path = argumentCount > 1 ? PathFromCommandLine(arguments[1]) : "";
    Application application("Peekwell");
    Peekwell viewer(path);
    std::string error;
    if (!viewer.Open(error)) {
        std::fprintf(stderr, "%s\n", error.c_str());
        return 1;
    }
    return application.Run();
}
