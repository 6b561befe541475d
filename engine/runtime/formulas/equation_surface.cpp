#include "engine/runtime/formulas/equation_surface.h"

#include <algorithm>
#include <array>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/weld.h"
#include "engine/runtime/volumes/implicit_surface.h"
#include "engine/script/call.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int64_t mostRounds = 1000000; // of the loops for one point

// Lines of errors are those of the declarations, and the equation stands in the next one.
AuxiliaryProgram Compile(const EquationSurface& surface, ScriptState& state) {
    state.log = [](std::string_view) {};
    return CompileAuxiliaryProgram(
        FormulaLanguage(), state,
        "float f; float x; float y; float z; " + surface.declarations +
            "\nvoid OPEN() {} void CLOSE() {} void LOOP() { f=" + surface.equation + "; }\n");
}

} // namespace

float CellSizeOfDivisions(int divisions) {
    constexpr float smallest = 0.5f, step = 0.075f;
    return std::max(smallest, static_cast<float>(divisions) * step + smallest);
}

std::vector<std::string> FindFormulaErrors(const EquationSurface& surface) {
    ScriptState state;
    std::vector<std::string> errors = Compile(surface, state).errors;
    const auto line = 2 + std::ranges::count(surface.declarations, '\n');
    const std::string places[] = {"In line " + std::to_string(line) + ", ", "In function LOOP, "};
    for (std::string& error : errors) {
        for (const std::string& place : places) {
            error.erase(0, error.starts_with(place) ? place.size() : 0);
        }
    }
    return errors;
}

std::unique_ptr<Object3D> BuildEquationSurface(const EquationSurface& surface,
                                               const FormulaSubjects& subjects,
                                               JobControl* control) {
    constexpr float reach = 16, levelOfThreshold = 0.01f;
    ScriptState state;
    const AuxiliaryProgram compiled = Compile(surface, state);
    if (compiled.program == nullptr) {
        return nullptr;
    }
    ScriptProgram& program = *compiled.program;
    std::array<float*, 4> values;
    constexpr std::array names = {"x", "y", "z", "f"};
    for (size_t i = 0; i < names.size(); i++) {
        values[i] = FindGlobalVariable(program, names[i])->Floats().data();
    }
    ScriptContext context(state, nullptr);
    const UseFormulaSubjects use(subjects);
    const auto valueAt = [&](const Vec3& point) -> std::optional<float> {
        *values[0] = point.x;
        *values[1] = point.y;
        *values[2] = point.z;
        context.roundsLeft = mostRounds;
        RunScriptFunction(context, *program.LOOP);
        if (context.failed || IsCancelled(control)) {
            return std::nullopt;
        }
        ReportProgress(control, std::max(control != nullptr ? control->progress.load() : 0.f,
                                         (point.x + reach) / (2 * reach)));
        return *values[3];
    };
    const std::unique_ptr<Object3D> built =
        BuildImplicitSurface({.lowerCorner = {-reach, -reach, -reach},
                              .upperCorner = {reach, reach, reach},
                              .cellSize = CellSizeOfDivisions(surface.divisions),
                              .isoLevel = static_cast<float>(surface.threshold) * levelOfThreshold,
                              .surfaceFunction = valueAt});
    if (built == nullptr) {
        return nullptr;
    }
    std::unique_ptr<Object3D> mesh =
        built->faces.empty() ? DuplicateObject3D(*built) : ClusterVerticesDefault(*built);
    if (mesh != nullptr) {
        InvertFaceOrientationAndNormals(*mesh);
        ClearObjectTags(*mesh);
    }
    return mesh;
}
