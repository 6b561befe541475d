#include "engine/runtime/formulas/equation_surface.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <vector>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/weld.h"
#include "engine/runtime/volumes/implicit_surface.h"
#include "engine/script/call.h"
#include "engine/script/program.h"
#include "platform/jobs/jobs.h"
#include "platform/jobs/lent_items.h"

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

// One thread at a time computes with it.
struct Formula {
    explicit Formula(const EquationSurface& surface) : compiled(Compile(surface, state)) {
        constexpr std::array names = {"x", "y", "z", "f"};
        for (size_t i = 0; i < names.size() && compiled.program != nullptr; i++) {
            values[i] = FindGlobalVariable(*compiled.program, names[i])->Floats().data();
        }
    }

    // The variables begin anew, so the values don't depend on what was computed before.
    bool Evaluate(const FormulaSubjects& subjects, std::span<const Vec3> points,
                  std::span<float> results, const JobControl* control) {
        const UseFormulaSubjects use(subjects);
        ResetScriptGlobals(*compiled.program);
        ResetProgramVariables(*compiled.program);
        for (size_t i = 0; i < points.size(); i++) {
            *values[0] = points[i].x;
            *values[1] = points[i].y;
            *values[2] = points[i].z;
            context.roundsLeft = mostRounds;
            RunScriptFunction(context, *compiled.program->LOOP);
            if (context.failed || IsCancelled(control)) {
                return false;
            }
            results[i] = *values[3];
        }
        return true;
    }

    ScriptState state;
    AuxiliaryProgram compiled;
    ScriptContext context{state, nullptr};
    std::array<float*, 4> values = {};
};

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
    constexpr int grain = 256;
    auto first = std::make_unique<Formula>(surface);
    if (first->compiled.program == nullptr) {
        return nullptr;
    }
    LentItems<Formula> formulas;
    formulas.PutBack(std::move(first));
    const auto evaluate = [&](std::span<const Vec3> points, std::span<float> values) {
        std::atomic<bool> hasFailed = false;
        ParallelFor(static_cast<int>(points.size()), grain, [&](int begin, int end) {
            std::unique_ptr<Formula> formula =
                formulas.Take([&] { return std::make_unique<Formula>(surface); });
            if (hasFailed || !formula->Evaluate(subjects, points.subspan(begin, end - begin),
                                                values.subspan(begin), control)) {
                hasFailed = true;
            }
            formulas.PutBack(std::move(formula));
        });
        ReportProgress(control, std::max(control != nullptr ? control->progress.load() : 0.f,
                                         (points.front().x + reach) / (2 * reach)));
        return !hasFailed;
    };
    const std::unique_ptr<Object3D> built =
        BuildImplicitSurface({.lowerCorner = {-reach, -reach, -reach},
                              .upperCorner = {reach, reach, reach},
                              .cellSize = CellSizeOfDivisions(surface.divisions),
                              .isoLevel = static_cast<float>(surface.threshold) * levelOfThreshold,
                              .surfaceFunction = evaluate});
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
