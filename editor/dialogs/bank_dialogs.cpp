#include "editor/dialogs/bank_dialogs.h"

#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/banks/replacing_faces.h"
#include "engine/edit/core/workbench.h"
#include "platform/basics/text_numbers.h"

DialogFlow ProceduralMeshDialog(EditorProgram& program, int id, int bank) {
    constexpr int mostScale = 1000, neutralScale = 500, leastGrid = 100, mostGrid = 700,
                  mostDecal = 1000;
    constexpr float scaleStep = 0.02f, gridStep = 0.01f, decalStep = 0.002f;
    ReliefOptions options = CurrentSession(program).workbench->shares.Get<LastRelief>().options;
    Form form = {
        .title = "Procedural Mesh",
        .rows = {CheckField("Keep actual mapping", options.keepsMapping),
                 SliderField("Scale:", options.scale, 0, mostScale).Shown([&] {
                     return FormatFixed(
                         static_cast<float>(options.scale - neutralScale) * scaleStep, 3);
                 }),
                 SliderField("Grid elements:", options.grid, leastGrid, mostGrid).Shown([&] {
                     return FormatFixed(static_cast<float>(options.grid) * gridStep, 3);
                 }),
                 SliderField("Decal:", options.decal, 0, mostDecal).Shown([&] {
                     return FormatFixed(static_cast<float>(options.decal) * decalStep, 3);
                 })}};
    if (co_await Ask(form)) {
        RunEdit(program, id,
                [options, bank](Edit& edit) { return CarveBankDetails(edit, bank, options); });
    }
}
