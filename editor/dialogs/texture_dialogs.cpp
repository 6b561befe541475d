#include "editor/dialogs/texture_dialogs.h"

#include <algorithm>

#include "editor/dialog_kit/pictures.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/dialogs/scene_forms.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/modules.h"
#include "editor/state/editor_program.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int previewSide = 256;

// What an open dialog shows.
struct TextureView {
    EditorProgram& program;
    int id; // of its undo steps
    Form form = {};
    std::vector<int> slots = {}; // that the list names
    int chosen = -1;             // in it
    bool showsBump = false;
    TextureSettings settings = {}; // of the sliders, until "Apply"
    int mode = 0;
    RgbaPicture preview = {};
};

int SlotOf(const TextureView& view) {
    return view.chosen >= 0 && view.chosen < std::ssize(view.slots) ? view.slots[view.chosen] : -1;
}

bool HasBump(const TextureView& view) {
    const int slot = SlotOf(view);
    return slot >= 0 && CurrentScene(view.program).bumpSlots[slot].used;
}

const SceneTextureSlot* ShownSlot(const TextureView& view) {
    const int slot = SlotOf(view);
    const SceneRecord& scene = CurrentScene(view.program);
    return slot < 0                          ? nullptr
           : view.showsBump && HasBump(view) ? &scene.bumpSlots[slot]
                                             : &scene.textureSlots[slot];
}

void ShowSlot(TextureView& view) {
    const int slot = SlotOf(view);
    const SceneTextureSlot* shown = ShownSlot(view);
    view.preview =
        shown != nullptr ? PictureForDialog(PictureOf(*shown), previewSide) : RgbaPicture();
    if (slot >= 0) {
        const SceneTextureSlot& texture = CurrentScene(view.program).textureSlots[slot];
        view.settings = TextureSettingsOf(texture);
        view.mode = texture.storedFlags & 3;
    }
}

// After the scene's slots have changed. -1: none is chosen then.
void ListSlots(TextureView& view, int chosenSlot) {
    const SceneRecord& scene = CurrentScene(view.program);
    view.slots.clear();
    for (int i = 0; i < textureSlotCount; i++) {
        if (scene.textureSlots[i].used) {
            view.slots.push_back(i);
        }
    }
    const auto found = std::ranges::find(view.slots, chosenSlot);
    view.chosen = found != view.slots.end() ? static_cast<int>(found - view.slots.begin()) : -1;
    ShowSlot(view);
}

// Within the dialog's undo step.
bool Run(TextureView& view, const Operation& operation) {
    Edit edit = CurrentEdit(view.program);
    const Outcome outcome = RunToEnd(edit, operation);
    if (!outcome.message.empty()) {
        ShowMessageText(view.program, outcome.message);
    }
    return IsDone(outcome);
}

// A button that works on the chosen slot.
Field SlotButton(TextureView& view, const char* text, Outcome (*work)(Edit&, int slot)) {
    return ButtonField(text,
                       [&view, work] {
                           const int slot = SlotOf(view);
                           Run(view, [=](Edit& edit) { return work(edit, slot); });
                           ListSlots(view, slot);
                       })
        .When([&view] { return SlotOf(view) >= 0; });
}

std::string FormatRawSize(const PictureShape& picture) {
    constexpr const char* units[] = {"o", "Ko", "Mo", "Go"};
    double size = 4.0 * picture.width * picture.height;
    size_t unit = 0;
    for (; size >= 1024 && unit + 1 < std::size(units); unit++) {
        size /= 1024;
    }
    return FormatFixed(size, 1) + " " + units[unit];
}

std::string Information(const TextureView& view) {
    const SceneTextureSlot* shown = ShownSlot(view);
    if (shown == nullptr) {
        return "";
    }
    const PictureShape picture = *shown->picture;
    const std::string size = Joined("n°", SlotOf(view), "\nW: ", picture.width,
                                    " H: ", picture.height, " RAW: ", FormatRawSize(picture));
    if (picture.grey) {
        return "Bump " + size;
    }
    const bool isJp2 = !shown->jp2Data.empty();
    const double copySize =
        static_cast<double>((isJp2 ? shown->jp2Data : shown->encodedData).size()) / 1024;
    return Joined("Texture ", size, "\nOpacité : ", shown->opacity, "\n", isJp2 ? "JP2" : "PNG",
                  " as ", FormatFixed(copySize, 1), " Ko\n", HasBump(view) ? "Has Bumpmap." : "");
}

// ---- Dialogs above this one

DialogFlow AskForNumber(TextureView& view, const char* title, const char* button,
                        Outcome (*work)(Edit&, int slot, int number)) {
    int number = 0;
    const int slot = SlotOf(view);
    Form form = {
        .title = title,
        .rows = {WholeField("Texture number :", number).Range(0, textureSlotCount - 1).Focused()},
        .buttons = {button}};
    if (co_await Ask(form)) {
        const bool done = Run(view, [=](Edit& edit) { return work(edit, slot, number); });
        const bool moved = done && !CurrentScene(view.program).textureSlots[slot].used;
        ListSlots(view, moved ? number : slot);
    }
}

// The user is told that the object is there, so "Forget" takes back only what follows.
void MakeObjectOfBump(TextureView& view, const BumpGrid& grid) {
    if (Run(view, [grid](Edit& edit) { return BumpToObject(edit, grid); })) {
        RecordUndoStep(view.program, view.id);
    }
}

DialogFlow AskForBumpGrid(TextureView& view) {
    BumpGrid grid = {.slot = SlotOf(view)};
    Form form = {
        .title = "Parameters for dumping bump to object",
        .rows = {ChoiceField("Rendering", grid.side, {"8x8", "16x16", "32x32", "64x64", "128x128"})
                     .Values({8, 16, 32, 64, 128}),
                 SliderField("Cut level:", grid.cut, 0, 255)},
        .buttons = {"Create Object"}};
    if (co_await Ask(form)) {
        MakeObjectOfBump(view, grid);
    }
}

DialogFlow ReloadTexture(TextureView& view) {
    if (const std::optional<TextureFile> file =
            co_await AskForTextureFile(view.program, SlotOf(view))) {
        Run(view, [file](Edit& edit) { return LoadTextureFile(edit, *file); });
        ListSlots(view, file->slot);
    }
}

DialogFlow ReloadBump(TextureView& view) {
    if (const std::optional<BumpFile> file = co_await AskForBumpFile(view.program, SlotOf(view))) {
        Run(view, [file](Edit& edit) { return LoadBumpFile(edit, file->path, file->slot); });
        ListSlots(view, SlotOf(view));
    }
}

// ---- Fields

Field SlotList(TextureView& view) {
    const auto items = [&view] {
        std::vector<ListItem> texts;
        for (const int slot : view.slots) {
            texts.push_back({Joined("Texture n°", slot)});
        }
        return texts;
    };
    return ListField("", view.chosen, items).Lines(20).Letters(18).Focused().OnChange([&view] {
        view.showsBump = false;
        ShowSlot(view);
    });
}

Field PictureColumn(TextureView& view) {
    const auto hasSlot = [&view] { return SlotOf(view) >= 0; };
    const auto showOther = [&view] {
        view.showsBump = !view.showsBump;
        ShowSlot(view);
    };
    return FieldColumn(
        {PictureField(view.preview).Lines(14).Letters(34),
         InfoBoxField("Informations:", [&view] { return Information(view); }).Lines(5),
         ButtonField("Show", showOther).When([&view] { return HasBump(view); }),
         FieldRow({ButtonField("Dump Texture",
                               [&view] {
                                   const int slot = SlotOf(view);
                                   Run(view, [&](Edit& edit) {
                                       return DumpTexture(edit, slot,
                                                          view.program.settings.textureDirectory);
                                   });
                               })
                       .When(hasSlot),
                   ButtonField("Dump Bump", [&view] {
                       const int slot = SlotOf(view);
                       Run(view, [&](Edit& edit) {
                           return DumpBumpMap(edit, slot, view.program.settings.textureDirectory);
                       });
                   }).When([&view] { return HasBump(view); })})});
}

void ApplySettings(TextureView& view) {
    const int slot = SlotOf(view);
    if (Run(view, [&](Edit& edit) { return SetTextureSettings(edit, slot, view.settings); })) {
        ShowMessageText(view.program, "Settings have been saved.");
    }
    ShowSlot(view);
}

Field SettingsGroup(TextureView& view) {
    const auto hasSlot = [&view] { return SlotOf(view) >= 0; };
    const auto setMode = [&view] {
        const int slot = SlotOf(view);
        Run(view, [&](Edit& edit) { return SetTextureMode(edit, slot, view.mode); });
    };
    TextureSettings& settings = view.settings;
    return FieldGroup(
               "Parameters",
               {SliderField("Opacity", settings.opacity, 0, 100),
                SliderField("OverGlow", settings.glowMode, 0, 3),
                SliderField("R", settings.red, 0, 15), SliderField("G", settings.green, 0, 15),
                SliderField("B", settings.blue, 0, 15),
                FieldRow({CheckField("Fog", Equal(view.mode, 1)).OnChange(setMode),
                          CheckField("Emit", Equal(view.mode, 2)).OnChange(setMode),
                          ButtonField("Apply", [&view] { ApplySettings(view); })})})
        .When(hasSlot);
}

Field StorageGroup(TextureView& view) {
    std::vector<Field> buttons = {SlotButton(view, "PNG", PackSlotToPng)};
    for (const int rate : jp2Rates) {
        buttons.push_back(ButtonField(Joined(rate, "%"), [&view, rate] {
                              const int slot = SlotOf(view);
                              Run(view,
                                  [=](Edit& edit) { return PackSlotToJp2(edit, slot, rate); });
                          }).When([&view] { return SlotOf(view) >= 0; }));
    }
    buttons.insert(buttons.begin() + 1, LabelField("JP2").Narrow());
    return FieldGroup("Storage", {FieldRow(std::move(buttons))});
}

Field OperationsGroup(TextureView& view) {
    const auto hasSlot = [&view] { return SlotOf(view) >= 0; };
    const auto assign = [&view] {
        AskForNumber(view, "Assign a new number to texture", "Ok", AssignTextureNumber);
    };
    const auto replace = [&view] {
        AskForNumber(view, "Replace Selected Texture with Numbered One", "Replace",
                     ReplaceTextureNumber);
    };
    return FieldGroup(
        "Texture",
        {FieldRow({ButtonField("Reload Texture", [&view] { ReloadTexture(view); }).When(hasSlot),
                   SlotButton(view, "Erase", EraseTexture)}),
         FieldRow({ButtonField("Replace", replace).When(hasSlot),
                   SlotButton(view, "Insert new texture", InsertTextureSlot)}),
         ButtonField("Assign texture to new number", assign).When(hasSlot)});
}

Field BumpGroup(TextureView& view, std::function<void(const char*)> startModule) {
    const auto hasSlot = [&view] { return SlotOf(view) >= 0; };
    const auto toObject = [&view] {
        if (HasBump(view)) {
            AskForBumpGrid(view);
        } else {
            ShowMessageText(view.program, "No bump defined.");
        }
    };
    return FieldGroup(
        "Bump Map",
        {FieldRow({ButtonField("Reload Bump", [&view] { ReloadBump(view); }).When(hasSlot),
                   ButtonField("Edit bump", [startModule] { startModule("Bump Mapping"); })
                       .When(hasSlot)}),
         FieldRow({SlotButton(view, "Bump from object", BumpFromObject),
                   ButtonField("Bump to object", toObject).When(hasSlot)}),
         FieldRow({SlotButton(view, "Fit texture", FitTextureToBump),
                   ButtonField("Generate Trees", [startModule] { startModule("Leaves"); })})});
}

// Those of the user's sliders that "Apply" has not stored yet.
void KeepMovedSliders(TextureView& view) {
    const int slot = SlotOf(view);
    if (slot < 0) {
        return;
    }
    const TextureSettings stored = TextureSettingsOf(CurrentScene(view.program).textureSlots[slot]);
    const auto values = [](const TextureSettings& s) {
        return std::array{s.opacity, s.glowMode, s.red, s.green, s.blue};
    };
    if (values(view.settings) != values(stored)) {
        Run(view, [&](Edit& edit) { return SetTextureSettings(edit, slot, view.settings); });
    }
}

bool CanOpen(EditorProgram& program) {
    if (program.workerDone) {
        return true;
    }
    ShowStatusText(program, workInProgressTip);
    return false;
}

} // namespace

DialogFlow TexturesDialog(EditorProgram& program, int id, int texture) {
    if (!CanOpen(program)) {
        co_return;
    }
    TextureView view = {program, id};
    ListSlots(view, texture);
    if (view.chosen < 0 && !view.slots.empty()) {
        ListSlots(view, view.slots.front());
    }
    std::string module;
    const auto startModule = [&](const char* name) {
        RefreshModules(program);
        if (FindModuleByName(*program.modules, name) < 0) {
            ShowMessageText(program, Joined("The module \"", name, "\" is not installed."));
            return;
        }
        CurrentEditor(program).modes.currentTexture = SlotOf(view); // what the module works on
        module = name;
        CloseForm(view.form);
    };
    view.form = {
        .title = "Textures",
        .rows = {FieldRow({SlotList(view), PictureColumn(view),
                           FieldColumn({SettingsGroup(view), StorageGroup(view),
                                        OperationsGroup(view), BumpGroup(view, startModule)})})},
        .buttons = {"Ok", "Create New"},
        .accepts = [&view](int button) {
            KeepMovedSliders(view);
            return button == 0 || Run(view, CreateNewTexture);
        }};
    co_await AskAtOnce(program, id, view.form);
    if (!module.empty()) {
        LoadModuleByIndex(program, FindModuleByName(*program.modules, module));
        if (program.modules->running != nullptr) {
            program.modules->running->ended = [&program, id] { PostCommand(program, id); };
        }
    }
}

DialogFlow TextureSetDialog(EditorProgram& program, int id, TextureAssignment assignment) {
    if (!CanOpen(program)) {
        co_return;
    }
    TextureView view = {program, id};
    ListSlots(view, TextureOfTarget(CurrentScene(program), assignment));
    const auto toObject = [&view] {
        constexpr int side = 128;
        constexpr float scale = -0.25f; // what is bright stands up
        MakeObjectOfBump(view, {.slot = SlotOf(view), .side = side, .scale = scale});
    };
    const auto accept = [&view, assignment](int button) {
        constexpr int setButton = 0, environmentButton = 1;
        TextureAssignment chosen = assignment;
        chosen.texture = SlotOf(view);
        chosen.environment = button == environmentButton;
        if (button > environmentButton) {
            const std::optional<int> created = CreateBlankTexture(CurrentScene(view.program));
            if (!created) {
                return Run(view, CreateNewTexture); // says why
            }
            chosen.texture = *created;
        }
        if (chosen.texture < 0) {
            ShowMessageText(view.program, "Choose a texture first.");
            return false;
        }
        return Run(view, [chosen](Edit& edit) { return ApplyTextureToSelection(edit, chosen); }) ||
               button == setButton;
    };
    view.form = {.title = "Textures",
                 .rows = {FieldRow({SlotList(view), PictureColumn(view)}),
                          FieldRow({SlotButton(view, "Erase", EraseTexture),
                                    ButtonField("Bump to object", toObject).When([&view] {
                                        return SlotOf(view) >= 0;
                                    })})},
                 .buttons = {"Set", "Set Env", "Create New"},
                 .accepts = accept};
    co_await AskAtOnce(program, id, view.form);
}
