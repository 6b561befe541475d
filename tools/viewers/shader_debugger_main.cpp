// Edits an effect file and tells what is wrong with it:
//
//   ShaderDebugger11 FILE     for hardware with shader model 5
//   ShaderDebugger10 FILE     for shader model 4

#include <cstdio>

#include "platform/basics/help_option.h"
#include "tools/viewers/shader_debugger.h"

int main(int argumentCount, char** arguments) {
    constexpr ShaderModel model = SHADER_MODEL == 4 ? ShaderModel::Four : ShaderModel::Five;
    if (AsksForHelp(argumentCount, arguments)) {
        std::printf("Usage: %s [FILE]\n",
                    model == ShaderModel::Four ? "ShaderDebugger10" : "ShaderDebugger11");
        return 0;
    }
    if (const std::string problem = DisplayProblem(); !problem.empty()) {
        std::fprintf(stderr, "%s\n", problem.c_str());
        return 1;
    }
    const std::string path = argumentCount > 1 ? PathFromCommandLine(arguments[1]) : "";
    Application application("Shader Debugger");
    ShaderDebugger debugger(path, model);
    std::string error;
    if (!debugger.Open(error)) {
        std::fprintf(stderr, "%s\n", error.c_str());
        return 1;
    }
    return application.Run();
}
