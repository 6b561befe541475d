// Works on project files without the editor:
//
//     projects list FILE...
//     projects check FILE...
//     projects convert [OPTION]... FILE NEW_FILE
//     projects sample SCRIPT NEW_FILE              the project that ships with Brackfen
//     projects banks FOLDER                        the objects that ship with it
//
// It ends with 0 if all went well, 1 if a file was refused, and 2 if it wasn't understood.

#include <cstdio>
#include <span>

#include "engine/scene/projects/project_reader.h"
#include "platform/basics/help_option.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"
#include "tools/projects/bank_projects.h"
#include "tools/projects/island_project.h"
#include "tools/projects/project_tool.h"

namespace {

int ExplainUse(bool isAsked = false) {
    std::fprintf(isAsked ? stdout : stderr,
                 "usage: projects list FILE...\n"
                 "       projects check FILE...\n"
                 "       projects convert [OPTION]... FILE NEW_FILE\n"
                 "       projects sample SCRIPT NEW_FILE\n"
                 "       projects banks FOLDER\n\n"
                 "A damaged file:\n"
                 "    --ignore-seal         what stands in front of the damage is converted\n"
                 "What the new file may be:\n%s",
                 SaveOptionsHelp().c_str());
    return isAsked ? 0 : 2;
}

int ListFiles(std::span<char*> files) {
    int result = 0;
    for (const char* file : files) {
        std::string error;
        const std::optional<Project> project =
            ReadProjectFile(PathFromCommandLine(file), {}, error);
        if (project) {
            std::printf("%s\n", DescribeProject(file, *project).c_str());
        } else {
            std::fprintf(stderr, "%s: %s\n", file, error.c_str());
            result = 1;
        }
    }
    return result;
}

int CheckFiles(std::span<char*> files) {
    int result = 0;
    for (const char* file : files) {
        const std::string problem = CheckProjectFile(PathFromCommandLine(file));
        std::printf("%s: %s\n", file, problem.empty() ? "ok" : problem.c_str());
        result = problem.empty() ? result : 1;
    }
    return result;
}

int Convert(std::span<char*> arguments) {
    ProjectSaveOptions options;
    bool ignoreSeal = false;
    for (; !arguments.empty() && arguments[0][0] == '-'; arguments = arguments.subspan(1)) {
        if (std::string_view(arguments[0]) == "--ignore-seal") {
            ignoreSeal = true;
        } else if (!SetSaveOption(options, arguments[0])) {
            std::fprintf(stderr, "There is no option %s.\n", arguments[0]);
            return ExplainUse();
        }
    }
    if (arguments.size() != 2) {
        return ExplainUse();
    }
    const std::string error = ConvertProjectFile(
        PathFromCommandLine(arguments[0]), PathFromCommandLine(arguments[1]), options, ignoreSeal);
    std::fprintf(stderr, "%s", error.empty() ? "" : (error + "\n").c_str());
    return error.empty() ? 0 : 1;
}

int MakeSample(std::span<char*> arguments) {
    if (arguments.size() != 2) {
        return ExplainUse();
    }
    std::optional<std::string> script = ReadTextFile(PathFromCommandLine(arguments[0]));
    std::string error = "The script can't be read.";
    if (script) {
        std::optional<Project> project = MakeIslandProject(std::move(*script), error);
        if (project && SaveProjectFile(*project, PathFromCommandLine(arguments[1]),
                                       {.jpeg2000 = true}, error)) {
            return 0;
        }
    }
    std::fprintf(stderr, "%s\n", error.c_str());
    return 1;
}

int MakeBanks(std::span<char*> arguments) {
    const std::string error = WriteBankProjects(PathFromCommandLine(arguments[0]));
    std::fprintf(stderr, "%s", error.empty() ? "" : (error + "\n").c_str());
    return error.empty() ? 0 : 1;
}

} // namespace

int main(int count, char** values) {
    const std::span<char*> arguments(values + 1, static_cast<size_t>(count > 0 ? count - 1 : 0));
    const std::string_view command = arguments.empty() ? "" : arguments[0];
    const bool isAsked = AsksForHelp(count, values);
    if (isAsked || arguments.size() < 2) {
        return ExplainUse(isAsked);
    }
    return command == "list"      ? ListFiles(arguments.subspan(1))
           : command == "check"   ? CheckFiles(arguments.subspan(1))
           : command == "convert" ? Convert(arguments.subspan(1))
           : command == "sample"  ? MakeSample(arguments.subspan(1))
           : command == "banks"   ? MakeBanks(arguments.subspan(1))
                                  : ExplainUse();
}
