#include "editor/dialog_kit/form.h"

BoundNumber Inverted(BoundNumber value) {
    return {[value] { return value.get() == 0; }, [value](double on) { value.set(on == 0); }};
}

BoundNumber BitsOf(BoundNumber word, uint32_t mask) {
    const auto bits = [word] { return static_cast<int64_t>(word.get()); };
    return {[=] { return (bits() & mask) != 0; },
            [=](double on) {
                word.set(static_cast<double>(on != 0 ? bits() | mask : bits() & ~int64_t{mask}));
            }};
}

BoundNumber Equal(BoundNumber value, int chosen) {
    return {[=] { return value.get() == chosen; },
            [=](double on) {
                if (on != 0 || value.get() == chosen) {
                    value.set(on != 0 ? chosen : 0);
                }
            }};
}

Field&& Field::Range(double least, double most) && {
    minimum = least;
    maximum = most;
    // The three edits of a vector.
    for (Field& field : fields) {
        std::move(field).Range(least, most);
    }
    return std::move(*this);
}

Field&& Field::Step(double size) && {
    step = size;
    for (Field& field : fields) {
        std::move(field).Step(size);
    }
    return std::move(*this);
}

Field&& Field::Typed(double least, double most) && {
    typed = {least, most};
    return std::move(*this);
}

Field&& Field::When(const bool& condition) && {
    enabled = [&condition] { return condition; };
    return std::move(*this);
}

Field&& Field::OnChange(std::function<void()> function) && {
    changed = std::move(function);
    return std::move(*this);
}

Field&& Field::OnActivate(std::function<void()> function) && {
    activated = std::move(function);
    control.takesReturn = true;
    return std::move(*this);
}

Field&& Field::Shown(LiveText value) && {
    liveText = std::move(value);
    return std::move(*this);
}

Field&& Field::Values(std::vector<int> ofItems) && {
    values = std::move(ofItems);
    return std::move(*this);
}

Field&& Field::When(std::function<bool()> condition) && {
    enabled = std::move(condition);
    return std::move(*this);
}

Field&& Field::ShownWhen(std::function<bool()> condition) && {
    visible = std::move(condition);
    return std::move(*this);
}

Field&& Field::Lines(int count) && {
    control.lines = count;
    return std::move(*this);
}

Field&& Field::Letters(int count) && {
    control.letters = count;
    return std::move(*this);
}

Field&& Field::Narrow() && {
    control.narrow = true;
    return std::move(*this);
}

Field&& Field::Columns(std::string titles) && {
    columns = std::move(titles);
    return std::move(*this);
}

Field&& Field::Icon(std::string name) && {
    icon = std::move(name);
    return std::move(*this);
}

Field&& Field::Monospaced() && {
    control.monospaced = true;
    return std::move(*this);
}

Field&& Field::Centred() && {
    control.centred = true;
    return std::move(*this);
}

Field&& Field::Focused() && {
    focused = true;
    return std::move(*this);
}

Field&& Field::Id(int id) && {
    control.id = id;
    return std::move(*this);
}

Field WholeField(std::string caption, BoundNumber value) {
    return {.kind = FieldKind::Whole, .caption = caption, .number = value};
}

Field NumberField(std::string caption, BoundNumber value) {
    return {.kind = FieldKind::Number, .caption = caption, .step = 0.1, .number = value};
}

Field VectorField(std::string caption, Vec3& value) {
    return FieldRow(
        caption, {NumberField("X", value.x), NumberField("Y", value.y), NumberField("Z", value.z)});
}

Field TextField(std::string caption, std::string& value) {
    return {.kind = FieldKind::Text, .caption = caption, .text = &value};
}

Field TextBoxField(std::string caption, std::string& value) {
    return {.kind = FieldKind::TextBox, .caption = caption, .text = &value};
}

Field CheckField(std::string text, BoundNumber value) {
    return {.kind = FieldKind::Check, .caption = text, .number = value};
}

Field SliderField(std::string caption, BoundNumber value, double minimum, double maximum) {
    return {.kind = FieldKind::Slider,
            .caption = caption,
            .minimum = minimum,
            .maximum = maximum,
            .number = value};
}

Field ChoiceField(std::string caption, BoundNumber value, std::vector<std::string> items) {
    return {.kind = FieldKind::Choice, .caption = caption, .number = value, .items = items};
}

Field DropDownField(std::string caption, BoundNumber value, std::vector<std::string> items) {
    return {.kind = FieldKind::DropDown, .caption = caption, .number = value, .items = items};
}

Field ColourField(std::string title, BoundNumber red, BoundNumber green, BoundNumber blue) {
    constexpr double full = 255;
    const auto slider = [](std::string caption, BoundNumber part) {
        // Unrounded, so that forgetting puts back the very value.
        return SliderField(caption,
                           {[part] { return part.get() * full; },
                            [part](double level) { part.set(level / full); }},
                           0, full);
    };
    Field swatch = {.kind = FieldKind::Swatch, .liveColour = [=] {
                        return Vec3{static_cast<float>(red.get()), static_cast<float>(green.get()),
                                    static_cast<float>(blue.get())};
                    }};
    return FieldGroup(
        title, {FieldRow({FieldColumn({slider("R", red), slider("G", green), slider("B", blue)}),
                          swatch})});
}

Field ColourField(std::string title, Vec3& colour) {
    return ColourField(title, colour.x, colour.y, colour.z);
}

Field ListField(std::string caption, BoundNumber chosen,
                std::function<std::vector<ListItem>()> items) {
    return {.kind = FieldKind::List, .caption = caption, .number = chosen, .liveItems = items};
}

Field ListField(std::string caption, std::vector<int>& chosen,
                std::function<std::vector<ListItem>()> items) {
    return {.kind = FieldKind::List,
            .caption = caption,
            .control = {.several = true},
            .chosen = &chosen,
            .liveItems = items};
}

Field LabelField(std::string text) {
    return {.kind = FieldKind::Label, .caption = text};
}

Field InfoField(std::string caption, LiveText text) {
    return {.kind = FieldKind::Label, .caption = caption, .liveText = text};
}

Field InfoBoxField(std::string caption, LiveText text) {
    return {.kind = FieldKind::TextBox,
            .caption = caption,
            .control = {.readOnly = true},
            .liveText = text};
}

Field PictureField(const RgbaPicture& picture) {
    return {.kind = FieldKind::Picture, .picture = &picture};
}

Field ProgressField(BoundNumber fraction) {
    return {.kind = FieldKind::Progress, .number = fraction};
}

Field ButtonField(std::string text, std::function<void()> pressed) {
    return {.kind = FieldKind::Button, .caption = text, .activated = pressed};
}

Field LinkField(std::string text, std::function<void()> clicked) {
    return {.kind = FieldKind::Link, .caption = text, .activated = clicked};
}

Field FieldGroup(std::string title, std::vector<Field> fields) {
    return {.kind = FieldKind::Group, .caption = title, .fields = std::move(fields)};
}

Field FieldRow(std::vector<Field> fields) {
    return FieldRow({}, std::move(fields));
}

Field FieldRow(std::string caption, std::vector<Field> fields) {
    return {.kind = FieldKind::Row, .caption = caption, .fields = std::move(fields)};
}

Field FieldColumn(std::vector<Field> fields) {
    return {.kind = FieldKind::Column, .fields = std::move(fields)};
}
