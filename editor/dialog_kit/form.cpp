#include "editor/dialog_kit/form.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr int okControl = 1;
constexpr int forgetControl = 2;
constexpr int noteControl = 60000;
constexpr int firstOwnControl = 60001;
constexpr int progressEnd = 1000;

// A field with the controls that show it.
struct PlacedField {
    const Field* field = nullptr;
    int outer = -1;       // the placed field that holds it
    std::vector<int> ids; // its own; then a slider's value, or the other radios of a choice
    int boxId = 0;        // of the row or column around them; 0: none

    // What its value was at the opening.
    double oldNumber = 0;
    std::string oldText;
    std::vector<int> oldChosen;

    std::vector<ListItem> shownItems;
    RgbaPicture shownPicture;
};

} // namespace

struct OpenedForm {
    Form form;
    std::vector<PlacedField> fields; // outer ones first
    std::vector<DialogControl> controls;
    std::vector<int> buttonIds;
    int nextId = firstOwnControl;
    std::weak_ptr<Dialog> dialog;
    bool touched = false; // by the user
};

namespace {

std::vector<std::weak_ptr<OpenedForm>> openForms;

int Rounded(double number) {
    using Limits = std::numeric_limits<int>;
    return std::isnan(number) ? 0
                              : static_cast<int>(std::lround(
                                    std::clamp<double>(number, Limits::min(), Limits::max())));
}

bool HasWholeSteps(const Field& field) {
    return field.step == std::floor(field.step) && field.minimum == std::floor(field.minimum);
}

int ValueOfItem(const Field& field, int item) {
    return item >= 0 && item < std::ssize(field.values) ? field.values[item] : item;
}

int ChosenItem(const Field& field) {
    for (int item = 0; item < std::ssize(field.items); item++) {
        if (ValueOfItem(field, item) == field.number.get()) {
            return item;
        }
    }
    return -1;
}

// Adds a control of the newest field.
DialogControl& AddControl(OpenedForm& opened, ControlKind kind, std::string_view text) {
    PlacedField& placed = opened.fields.back();
    DialogControl control = placed.ids.empty() ? placed.field->control : DialogControl();
    control.id = control.id != 0 ? control.id : opened.nextId++;
    control.kind = kind;
    control.text = text;
    control.columns = placed.field->columns;
    control.icon = placed.field->icon;
    placed.ids.push_back(control.id);
    return opened.controls.emplace_back(control);
}

// Opens the box around the controls of the newest field.
void AddCaptionedBox(OpenedForm& opened, ControlKind kind, std::string_view caption) {
    opened.fields.back().boxId = opened.nextId++;
    opened.controls.push_back({opened.fields.back().boxId, kind, caption});
}

void AddSlider(OpenedForm& opened, const Field& field) {
    AddCaptionedBox(opened, ControlKind::Row, field.caption);
    AddControl(opened, ControlKind::Slider, {}).maximum =
        std::max(Rounded((field.maximum - field.minimum) / field.step), 1);
    const ControlKind kind = field.liveText         ? ControlKind::Label
                             : HasWholeSteps(field) ? ControlKind::NumberEdit
                                                    : ControlKind::FloatEdit;
    DialogControl& value = AddControl(opened, kind, {});
    value.letters = 10;
    value.narrow = !field.liveText;
    opened.controls.push_back({.kind = ControlKind::End});
}

// Short choices stand in a line.
void AddChoice(OpenedForm& opened, const Field& field) {
    constexpr size_t longestLine = 40, roomOfMark = 4;
    size_t letters = 0;
    for (const std::string& item : field.items) {
        letters += item.size() + roomOfMark;
    }
    AddCaptionedBox(opened, letters <= longestLine ? ControlKind::Row : ControlKind::Column,
                    field.caption);
    for (const std::string& item : field.items) {
        AddControl(opened, ControlKind::Radio, item);
    }
    opened.controls.push_back({.kind = ControlKind::End});
}

ControlKind ControlKindOf(FieldKind kind) {
    constexpr std::pair<FieldKind, ControlKind> kinds[] = {
        {FieldKind::Link, ControlKind::Link},         {FieldKind::Button, ControlKind::Button},
        {FieldKind::Check, ControlKind::Check},       {FieldKind::Whole, ControlKind::NumberEdit},
        {FieldKind::Number, ControlKind::FloatEdit},  {FieldKind::Text, ControlKind::Edit},
        {FieldKind::TextBox, ControlKind::TextBox},   {FieldKind::DropDown, ControlKind::Combo},
        {FieldKind::List, ControlKind::List},         {FieldKind::Tiles, ControlKind::Tiles},
        {FieldKind::Picture, ControlKind::Picture},   {FieldKind::Swatch, ControlKind::Swatch},
        {FieldKind::Progress, ControlKind::Progress}, {FieldKind::Group, ControlKind::Group},
        {FieldKind::Row, ControlKind::Row},           {FieldKind::Column, ControlKind::Column}};
    const auto found = std::ranges::find(kinds, kind, &std::pair<FieldKind, ControlKind>::first);
    return found != std::end(kinds) ? found->second : ControlKind::Label;
}

void PlaceField(OpenedForm& opened, const Field& field, int outer) {
    const int index = static_cast<int>(opened.fields.size());
    PlacedField& placed = opened.fields.emplace_back();
    placed.field = &field;
    placed.outer = outer;
    placed.oldNumber = field.number.get ? field.number.get() : 0;
    placed.oldText = field.text != nullptr ? *field.text : "";
    placed.oldChosen = field.chosen != nullptr ? *field.chosen : std::vector<int>();

    if (field.kind == FieldKind::Slider) {
        AddSlider(opened, field);
    } else if (field.kind == FieldKind::Choice) {
        AddChoice(opened, field);
    } else if (field.kind == FieldKind::Label && field.liveText && !field.caption.empty()) {
        AddCaptionedBox(opened, ControlKind::Row, field.caption);
        AddControl(opened, ControlKind::Label, {});
        opened.controls.push_back({.kind = ControlKind::End});
    } else {
        AddControl(opened, ControlKindOf(field.kind), field.caption);
    }
    if (field.kind >= FieldKind::Group) {
        for (const Field& inner : field.fields) {
            PlaceField(opened, inner, index);
        }
        opened.controls.push_back({.kind = ControlKind::End});
    }
}

void PlaceButtons(OpenedForm& opened) {
    const Form& form = opened.form;
    if (form.buttons.empty() && form.forget.empty()) {
        return;
    }
    opened.controls.push_back({.kind = ControlKind::ButtonRow});
    if (form.note) {
        opened.controls.push_back({noteControl, ControlKind::Label});
    }
    for (const std::string& text : form.buttons) {
        const bool first = opened.buttonIds.empty();
        opened.buttonIds.push_back(first ? okControl : opened.nextId++);
        opened.controls.push_back({opened.buttonIds.back(),
                                   first ? ControlKind::DefaultButton : ControlKind::Button, text});
    }
    if (!form.forget.empty()) {
        opened.controls.push_back({forgetControl, ControlKind::Button, form.forget});
    }
}

// What doesn't change while the form is open.
void PrepareField(Dialog& dialog, const PlacedField& placed) {
    const Field& field = *placed.field;
    if (placed.ids.empty()) {
        return;
    }
    const int id = placed.ids.back();
    if (field.kind == FieldKind::Progress) {
        dialog.SetRange(id, 0, progressEnd);
    } else if (field.kind == FieldKind::DropDown) {
        for (const std::string& item : field.items) {
            dialog.AddItem(id, {item});
        }
    } else if (field.number.get) {
        const auto [least, most] = field.typed.value_or(std::pair(field.minimum, field.maximum));
        dialog.SetRange(id, Rounded(least), Rounded(most));
        dialog.SetNumberRange(id, static_cast<float>(least), static_cast<float>(most),
                              static_cast<float>(field.step));
    }
    if (field.focused) {
        dialog.Focus(placed.ids.front());
    }
}

// An edit is left alone while it says the same, so that typing isn't disturbed.
void ShowNumber(Dialog& dialog, int id, double number, bool whole) {
    if (whole && dialog.Value(id) != Rounded(number)) {
        dialog.SetValue(id, Rounded(number));
    } else if (!whole && dialog.Number(id) != static_cast<float>(number)) {
        dialog.SetNumber(id, static_cast<float>(number));
    }
}

void ShowText(Dialog& dialog, int id, const std::string& text) {
    if (dialog.Text(id) != text) {
        dialog.SetText(id, text);
    }
}

void ShowList(Dialog& dialog, PlacedField& placed) {
    const Field& field = *placed.field;
    const int id = placed.ids.front();
    if (std::vector<ListItem> items = field.liveItems(); items != placed.shownItems) {
        placed.shownItems = std::move(items);
        dialog.SetItems(id, placed.shownItems);
    }
    std::vector<int> chosen;
    if (field.chosen != nullptr) {
        chosen = *field.chosen;
    } else if (field.number.get() >= 0) {
        chosen = {Rounded(field.number.get())};
    }
    if (dialog.AllSelected(id) != chosen) {
        dialog.SelectAll(id, chosen);
    }
}

RgbaPicture PictureOfColour(const Vec3& colour) {
    const auto level = [](float part) {
        return static_cast<uint8_t>(std::clamp(Rounded(part * 255.0), 0, 255));
    };
    return {1, 1, {level(colour.x), level(colour.y), level(colour.z), 255}};
}

void ShowValue(Dialog& dialog, PlacedField& placed) {
    const Field& field = *placed.field;
    const int id = placed.ids.empty() ? 0 : placed.ids.front();
    const double number = field.number.get ? field.number.get() : 0;
    if (field.liveText || field.text != nullptr) {
        ShowText(dialog, placed.ids.back(), field.liveText ? field.liveText() : *field.text);
    }
    switch (field.kind) {
        case FieldKind::Check:
            dialog.SetChecked(id, number != 0);
            break;
        case FieldKind::Whole:
        case FieldKind::Number:
            ShowNumber(dialog, id, number, field.kind == FieldKind::Whole);
            break;
        case FieldKind::Slider:
            dialog.SetValue(id, Rounded((number - field.minimum) / field.step));
            if (!field.liveText) {
                ShowNumber(dialog, placed.ids.back(), number, HasWholeSteps(field));
            }
            break;
        case FieldKind::Choice:
            for (int item = 0; item < std::ssize(placed.ids); item++) {
                dialog.SetChecked(placed.ids[item], item == ChosenItem(field));
            }
            break;
        case FieldKind::DropDown:
            dialog.Select(id, ChosenItem(field));
            break;
        case FieldKind::List:
        case FieldKind::Tiles:
            ShowList(dialog, placed);
            break;
        case FieldKind::Picture:
            if (field.picture->width != placed.shownPicture.width ||
                field.picture->pixels != placed.shownPicture.pixels) {
                placed.shownPicture = *field.picture;
                dialog.SetPicture(id, placed.shownPicture);
            }
            break;
        case FieldKind::Swatch:
            dialog.SetPicture(id, PictureOfColour(field.liveColour()));
            break;
        case FieldKind::Progress:
            dialog.SetValue(id, Rounded(std::clamp(number, 0.0, 1.0) * progressEnd));
            break;
        default:
            break;
    }
}

void ShowRecord(OpenedForm& opened, Dialog& dialog) {
    if (opened.form.note) {
        ShowText(dialog, noteControl, opened.form.note());
    }
    std::vector<bool> enabled, visible;
    std::vector<int> appearing;
    for (PlacedField& placed : opened.fields) {
        const Field& field = *placed.field;
        const bool inside = placed.outer >= 0;
        enabled.push_back((!inside || enabled[placed.outer]) &&
                          (!field.enabled || field.enabled()));
        visible.push_back((!inside || visible[placed.outer]) &&
                          (!field.visible || field.visible()));
        ShowValue(dialog, placed);
        std::vector<int> ids = placed.ids;
        ids.push_back(placed.boxId);
        for (const int id : ids) {
            dialog.SetEnabled(id, enabled.back());
            if (visible.back()) {
                appearing.push_back(id);
            } else {
                dialog.SetVisible(id, false);
            }
        }
    }
    // Last, as the dialog would grow to hold them beside those that they replace.
    for (const int id : appearing) {
        dialog.SetVisible(id, true);
    }
}

// What one of the field's controls says.
double NumberOfControl(const Dialog& dialog, const PlacedField& placed, int id) {
    const Field& field = *placed.field;
    const int place = static_cast<int>(std::ranges::find(placed.ids, id) - placed.ids.begin());
    switch (field.kind) {
        case FieldKind::Check:
            return dialog.Checked(id);
        case FieldKind::Choice:
            return ValueOfItem(field, place);
        case FieldKind::DropDown:
            return ValueOfItem(field, dialog.Selected(id));
        case FieldKind::List:
        case FieldKind::Tiles:
            return dialog.Selected(id);
        case FieldKind::Whole:
            return dialog.Value(id);
        case FieldKind::Slider:
            if (place == 0) {
                return std::min(field.minimum + dialog.Value(id) * field.step, field.maximum);
            }
            return HasWholeSteps(field) ? static_cast<double>(dialog.Value(id)) : dialog.Number(id);
        default:
            return dialog.Number(id);
    }
}

void TakeEvent(OpenedForm& opened, Dialog& dialog, int index, const ControlEvent& event) {
    const PlacedField& placed = opened.fields[index];
    const Field& field = *placed.field;
    if (field.pointer) {
        field.pointer(event);
    }
    if (event.action == ControlAction::DoubleClicked || event.action == ControlAction::Entered ||
        field.kind == FieldKind::Button || field.kind == FieldKind::Link) {
        if (field.activated) {
            field.activated();
        }
    } else if (field.text != nullptr) {
        *field.text = dialog.Text(event.id);
    } else if (field.chosen != nullptr) {
        *field.chosen = dialog.AllSelected(event.id);
    } else if (field.number.set) {
        field.number.set(NumberOfControl(dialog, placed, event.id));
    }
    // A button may have closed the dialog, and the record may be gone with it.
    const bool changes =
        event.action == ControlAction::Clicked || event.action == ControlAction::Changed;
    for (int i = index; i >= 0 && changes && dialog.Open(); i = opened.fields[i].outer) {
        if (opened.fields[i].field->changed) {
            opened.fields[i].field->changed();
        }
    }
    opened.touched = true;
    if (dialog.Open() && opened.form.changed) {
        opened.form.changed();
    }
}

int ButtonOfControl(const OpenedForm& opened, int id) {
    const auto found = std::ranges::find(opened.buttonIds, id);
    return found != opened.buttonIds.end() ? static_cast<int>(found - opened.buttonIds.begin())
                                           : -1;
}

void HandleControl(OpenedForm& opened, Dialog& dialog, const ControlEvent& event) {
    int button = ButtonOfControl(opened, event.id);
    if (event.id == forgetControl && button < 0 && opened.form.escapeAccepts) {
        button = 0;
    }
    if (button >= 0) {
        if (!opened.form.accepts || opened.form.accepts(button)) {
            dialog.Close(opened.buttonIds[button]);
        }
        dialog.KeepOpen();
    }
    for (int i = 0; i < std::ssize(opened.fields); i++) {
        if (std::ranges::count(opened.fields[i].ids, event.id) > 0) {
            TakeEvent(opened, dialog, i, event);
        }
    }
    if (dialog.Open()) {
        ShowRecord(opened, dialog);
    }
}

// In the order of the rows, so that a list gives back its choice before the fields that it chooses.
void PutValuesBack(const OpenedForm& opened) {
    for (const PlacedField& placed : opened.fields) {
        const Field& field = *placed.field;
        if (field.text != nullptr) {
            *field.text = placed.oldText;
        } else if (field.chosen != nullptr) {
            *field.chosen = placed.oldChosen;
        } else if (field.number.set && field.kind != FieldKind::Progress &&
                   field.number.get() != placed.oldNumber) {
            field.number.set(placed.oldNumber);
        }
    }
    if (opened.form.changed) {
        opened.form.changed();
    }
}

} // namespace

std::shared_ptr<Dialog> OpenForm(Form& form, std::function<void(FormAnswer)> answered) {
    const auto opened = std::make_shared<OpenedForm>();
    opened->form = form;
    form.opened = opened;
    for (const Field& field : opened->form.rows) {
        PlaceField(*opened, field, -1);
    }
    PlaceButtons(*opened);
    std::erase_if(openForms, [](const auto& other) { return other.expired(); });
    openForms.push_back(opened);

    DialogEvents events;
    events.opened = [opened](Dialog& dialog) {
        for (const PlacedField& placed : opened->fields) {
            PrepareField(dialog, placed);
        }
        ShowRecord(*opened, dialog);
    };
    events.control = [opened](Dialog& dialog, const ControlEvent& event) {
        HandleControl(*opened, dialog, event);
    };
    events.closed = [opened, answered](Dialog&, int result) {
        const FormAnswer answer = {ButtonOfControl(*opened, result)};
        if (!answer && opened->touched) {
            PutValuesBack(*opened);
        }
        if (answered) {
            answered(answer);
        }
        RefreshOpenForms();
    };
    const std::shared_ptr<Dialog> dialog =
        OpenDialog({.title = form.title, .controls = opened->controls, .modal = form.modal},
                   std::move(events));
    opened->dialog = dialog;
    return dialog;
}

Awaited<FormAnswer> Ask(Form& form) {
    return Awaited<FormAnswer>(
        [&form](std::function<void(FormAnswer)> answered) { OpenForm(form, std::move(answered)); });
}

void RefreshForm(const Form& form) {
    if (const std::shared_ptr<Dialog> dialog = DialogOfForm(form)) {
        ShowRecord(*form.opened.lock(), *dialog);
    }
}

void RefreshOpenForms() {
    for (const std::weak_ptr<OpenedForm>& opened : std::vector(openForms)) {
        RefreshForm({.opened = opened});
    }
}

void CloseForm(const Form& form, int button) {
    if (const std::shared_ptr<Dialog> dialog = DialogOfForm(form)) {
        const std::vector<int>& ids = form.opened.lock()->buttonIds;
        dialog->Close(button >= 0 && button < std::ssize(ids) ? ids[button] : forgetControl);
    }
}

std::shared_ptr<Dialog> DialogOfForm(const Form& form) {
    const std::shared_ptr<OpenedForm> opened = form.opened.lock();
    const std::shared_ptr<Dialog> dialog = opened != nullptr ? opened->dialog.lock() : nullptr;
    return dialog != nullptr && dialog->Open() ? dialog : nullptr;
}
