// The functions of the menu "Textures" that work on all textures of the project.

#include "editor/commands/command.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/colour_backup.h"
#include "editor/state/editor_program.h"
#include "engine/edit/textures/probe_textures.h"
#include "engine/edit/textures/texture_cleaning.h"
#include "engine/edit/textures/texture_filtering.h"
#include "engine/edit/textures/texture_lights.h"
#include "engine/edit/textures/texture_shaping.h"
#include "engine/scene/scene_record.h"

namespace {

// The level is the rate of JPEG 2000; 0: PNG.
Outcome Pack(Edit& edit, const CommandCall& call) {
    return PackAllTextures(edit, call.level);
}

template <bool onlySelected, bool isHalving>
Outcome Limit(Edit& edit, const CommandCall& call) {
    return LimitTextureSizes(edit, {call.level, onlySelected, isHalving});
}

template <bool textures, bool bumps>
Outcome Upscale(Edit& edit, const CommandCall& call) {
    return UpscaleTextures(
        edit,
        {.limit = call.level, .textures = textures, .bumps = bumps, .withDetail = call.keys.shift});
}

template <Relief relief>
Outcome MakeRelief(Edit& edit) {
    return MakeReliefBumpMaps(edit, relief);
}

Outcome FinetuneFromDaylight(Edit& edit) {
    return FinetuneTextures(edit, {edit.scene.ambient, edit.scene.lightColor});
}

void FinetuneFromBackup(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [backup = ColourBackupOf(program)](Edit& edit) {
        return backup ? FinetuneTextures(edit, {backup->ambient, backup->lightColor})
                      : NothingToDo();
    });
}

template <Outcome (*load)(Edit&, const std::string&)>
DialogFlow AskForProbe(EditorProgram& program, int id) {
    if (const std::optional<std::string> path = co_await AskForPictureFile(program)) {
        RunEdit(program, id, [path = *path](Edit& edit) { return load(edit, path); });
    }
}

template <Outcome (*load)(Edit&, const std::string&)>
void LoadProbe(EditorProgram& program, const CommandCall& call) {
    AskForProbe<load>(program, call.id);
}

constexpr Command rows[] = {
    {57027, "Pack Textures to 20%", Needs::Textures, Pack, 20},
    {57002, "Pack Textures to 10%", Needs::Textures | Needs::NoModule, Pack, 10},
    {57023, "Pack Textures to 7%", Needs::Textures | Needs::NoModule, Pack, 7},
    {57022, "Pack Textures to 5%", Needs::Textures | Needs::NoModule, Pack, 5},
    {57277, "Pack Textures to PNG", Needs::Textures | Needs::NoModule, Pack, 0},

    {15791, "Pack to 4096x4096", Needs::Textures, Limit<false, false>, 4096},
    {15792, "Pack to 2048x2048", Needs::Textures, Limit<false, false>, 2048},
    {57123, "Pack to 1024x1024", Needs::Textures, Limit<false, false>, 1024},
    {57120, "Pack to 512x512", Needs::Textures | Needs::NoModule, Limit<false, false>, 512},
    {57121, "Pack to 256x256", Needs::Textures | Needs::NoModule, Limit<false, false>, 256},
    {57122, "Pack to 128x128", Needs::Textures | Needs::NoModule, Limit<false, false>, 128},
    {15824, "Pack to 4096x4096", Needs::Textures, Limit<true, false>, 4096},
    {15825, "Pack to 2048x2048", Needs::Textures, Limit<true, false>, 2048},
    {15826, "Pack to 1024x1024", Needs::Textures, Limit<true, false>, 1024},
    {15827, "Pack to 512x512", Needs::Textures, Limit<true, false>, 512},
    {15793, "Pack Half-size > 4096", Needs::Textures, Limit<false, true>, 4096},
    {15794, "Pack Half-size > 2048", Needs::Textures, Limit<false, true>, 2048},
    {15795, "Pack Half-size > 1024", Needs::Textures, Limit<false, true>, 1024},
    {15796, "Pack Half-size > 512", Needs::Textures, Limit<false, true>, 512},

    {57285, "Suppress Unused Textures", Needs::Textures | Needs::NoModule, SuppressUnusedTextures},
    {15010, "Reorder Textures", Needs::Textures, ReorderTextures},
    {57200, "Normal Relief", Needs::Textures | Needs::NoModule, MakeRelief<Relief::Normal>},
    {15321, "Low Relief", Needs::Textures, MakeRelief<Relief::Low>},
    {15322, "Mini Relief", Needs::Textures, MakeRelief<Relief::Mini>},
    {57016, "Suppress Bump Maps", Needs::Textures | Needs::NoModule, SuppressAllBumpMaps},
    {15727, "Load Probe Textures", Needs::Textures, LoadProbe<LoadProbeTextures>},
    {16076, "Load Probe Texture As Cylindrical", Needs::Textures,
     LoadProbe<LoadProbeTextureAsCylindrical>},
    {15817, "from Actual Daylight", Needs::Textures, FinetuneFromDaylight},
    {15818, "from Backup Colors", Needs::Textures, FinetuneFromBackup},
    {16234, "Extend Scene to Separate Normal Maps", Needs::Textures, SeparateNormalMaps},

    {16056, "Textures Only <= 256x256", Needs::Textures, Upscale<true, false>, 256},
    {16057, "Bumps Only <= 256x256", Needs::Textures, Upscale<false, true>, 256},
    {16058, "Textures and Bumps <= 256x256", Needs::Textures, Upscale<true, true>, 256},
    {16059, "Textures Only <= 512x512", Needs::Textures, Upscale<true, false>, 512},
    {16060, "Bumps Only <= 512x512", Needs::Textures, Upscale<false, true>, 512},
    {16061, "Textures and Bumps <= 512x512", Needs::Textures, Upscale<true, true>, 512},
};

} // namespace

std::span<const Command> TextureCommands() {
    return rows;
}
