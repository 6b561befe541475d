#pragma once

// A dialog as a table of rows whose fields are bound to the values of a record.
//
//   DialogFlow AskForTorus(EditorProgram& program) {
//       TorusOptions options;
//       Form form = {.title = "Tore",
//                    .rows = {NumberField("Radius:", options.radius).Range(0.01f, 100),
//                             SliderField("Segments:", options.segments, 3, 128),
//                             CheckField("Smooth", options.smooth),
//                             NumberField("Angle:", options.angle).When(options.smooth)}};
//       if (co_await Ask(form)) {
//           RunEdit(program, ..., options);
//       }
//   }
//
// The record is the truth. What the user does is written into it at once, and after each such step
// all fields show it anew: to change a field, change its value. "Forget", Escape and the close box
// put back what the bound values were at the opening. Values must outlive the dialog, as the local
// ones of a DialogFlow do.
//
// tests/example_forms.cpp shows every kind of field; dialog_check.h tests a dialog in one line.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/math/vectors.h"
#include "platform/ui/dialog.h"

// Where a field's number lives: any number, bool or enum, or a pair of functions.
struct BoundNumber {
    BoundNumber() = default;
    BoundNumber(std::function<double()> get, std::function<void(double)> set)
        : get(std::move(get)), set(std::move(set)) {}

    template <typename Value>
    requires std::is_arithmetic_v<Value> || std::is_enum_v<Value> BoundNumber(Value& value)
        : get([&value] { return static_cast<double>(value); }), set([&value](double number) {
              using Between = std::conditional_t<std::is_floating_point_v<Value>, double, int64_t>;
              value = static_cast<Value>(static_cast<Between>(number));
          }) {}

    std::function<double()> get;
    std::function<void(double)> set;
};

// For a check that is set while its value is 0: "Don't save lightmaps".
BoundNumber Inverted(BoundNumber value);
// For a check that stands for bits of a word.
BoundNumber BitsOf(BoundNumber word, uint32_t mask);
// For checks that exclude each other and may all be off: set while the value is this one, and
// taking it off makes the value 0.
BoundNumber Equal(BoundNumber value, int chosen);

// A text that is made anew whenever the fields show the record.
using LiveText = std::function<std::string()>;

enum class FieldKind {
    Label,
    Link,
    Button,
    Check,
    Whole,
    Number,
    Text,
    TextBox,
    Slider,
    Choice,
    DropDown,
    List,
    Tiles,
    Picture,
    Swatch,
    Progress,
    Group,
    Row,
    Column
};

// One row of a form. Make it with the functions below, and refine it with its own.
struct Field {
    // Numbers: the limits, and what the arrows add. Sliders: how far one position is from the next.
    Field&& Range(double least, double most) &&;
    Field&& Step(double size) &&;
    // Sliders: what can be typed beside them, where their ends are no limits of the value.
    Field&& Typed(double least, double most) &&;
    // A slider shows this text beside it, not an edit with its number.
    Field&& Shown(LiveText value) &&;
    // Choices: the value of each item, when it isn't 0, 1, 2 ...
    Field&& Values(std::vector<int> ofItems) &&;
    // It can be used only while this holds, and so can all fields in it.
    Field&& When(std::function<bool()> condition) &&;
    Field&& When(const bool& condition) &&;
    Field&& ShownWhen(std::function<bool()> condition) &&;
    // Called when the user has changed its value.
    Field&& OnChange(std::function<void()> function) &&;
    // Lists and pictures: a double click. Texts: the Return key, which then doesn't mean "Ok".
    Field&& OnActivate(std::function<void()> function) &&;
    Field&& Lines(int count) &&;
    Field&& Letters(int count) &&;
    // In a row, it leaves spare width to the others.
    Field&& Narrow() &&;
    // Lists: their titles, with tabs between them as in the items' texts.
    Field&& Columns(std::string titles) &&;
    Field&& Icon(std::string name) &&;
    Field&& Monospaced() &&;
    Field&& Centred() &&;
    Field&& Focused() &&;
    // The number for Dialog's own functions, from 3 to 59,999. Tests may use Dialog::IdOf instead.
    Field&& Id(int id) &&;

    FieldKind kind = FieldKind::Label;
    std::string caption = {};
    DialogControl control = {}; // what the options above say about its look
    std::string columns = {};
    std::string icon = {};
    bool focused = false;
    double minimum = -1e9;
    double maximum = 1e9;
    double step = 1;
    std::optional<std::pair<double, double>> typed = {};

    BoundNumber number = {};
    std::string* text = nullptr;
    std::vector<int>* chosen = nullptr;
    const RgbaPicture* picture = nullptr;
    LiveText liveText = {};
    std::function<std::vector<ListItem>()> liveItems = {};
    std::function<Vec3()> liveColour = {};
    std::vector<std::string> items = {};
    std::vector<int> values = {};
    std::vector<Field> fields = {};

    std::function<bool()> enabled = {};
    std::function<bool()> visible = {};
    std::function<void()> changed = {};
    std::function<void()> activated = {};
    std::function<void(const ControlEvent&)> pointer = {};
};

// Values that the user changes. Captions are aligned by themselves; they may be empty.
Field WholeField(std::string caption, BoundNumber value);
Field NumberField(std::string caption, BoundNumber value);
Field VectorField(std::string caption, Vec3& value); // X, Y and Z side by side
Field TextField(std::string caption, std::string& value);
Field TextBoxField(std::string caption, std::string& value);
Field CheckField(std::string text, BoundNumber value);
// With its value beside it, which can also be typed. For floats, add Step.
Field SliderField(std::string caption, BoundNumber value, double minimum, double maximum);
Field ChoiceField(std::string caption, BoundNumber value, std::vector<std::string> items);
Field DropDownField(std::string caption, BoundNumber value, std::vector<std::string> items);
// Red, green and blue from 0 to 1, as sliders from 0 to 255 beside the colour.
Field ColourField(std::string title, BoundNumber red, BoundNumber green, BoundNumber blue);
Field ColourField(std::string title, Vec3& colour);
// The chosen item's index, -1 for none; or those of several.
Field ListField(std::string caption, BoundNumber chosen,
                std::function<std::vector<ListItem>()> items);
Field ListField(std::string caption, std::vector<int>& chosen,
                std::function<std::vector<ListItem>()> items);

// What is only shown or clicked.
Field LabelField(std::string text);
Field InfoField(std::string caption, LiveText text);
Field InfoBoxField(std::string caption, LiveText text); // many lines, which can be copied
Field PictureField(const RgbaPicture& picture);
Field ProgressField(BoundNumber fraction);
Field ButtonField(std::string text, std::function<void()> pressed);
Field LinkField(std::string text, std::function<void()> clicked);

// Fields in a titled frame, side by side, or one below the other.
Field FieldGroup(std::string title, std::vector<Field> fields);
Field FieldRow(std::vector<Field> fields);
Field FieldRow(std::string caption, std::vector<Field> fields);
Field FieldColumn(std::vector<Field> fields);

struct FormAnswer {
    int button = -1; // index in Form::buttons; -1: forgotten
    explicit operator bool() const { return button >= 0; }
};

struct Form {
    std::string title = {};
    std::vector<Field> rows = {};
    // Those that accept. The first is control 1 and also answers Return.
    std::vector<std::string> buttons = {"Ok"};
    std::string forget = "Forget"; // control 2; empty: Escape and the close box alone forget
    // Called after each change by the user, for a dialog that acts at once; and once more when
    // forgetting has put changed values back.
    std::function<void()> changed = {};
    // Called with the accepting button; false keeps the dialog open. Say why with ShowMessage.
    std::function<bool(int button)> accepts = {};
    // Escape and the close box do as the first button does, for a dialog without "Forget".
    bool escapeAccepts = false;
    LiveText note = {}; // a short line to the left of the buttons
    bool modal = true;

    // While it is open, for what its own buttons or a job want to do to it.
    std::weak_ptr<struct OpenedForm> opened = {};
};

// Shows a copy of the form and returns at once.
std::shared_ptr<Dialog> OpenForm(Form& form, std::function<void(FormAnswer)> answered = {});
// The same in a DialogFlow. Give the form a name first: a compiler that we use mishandles records
// that are written out inside co_await.
Awaited<FormAnswer> Ask(Form& form);

// Shows values that changed without the user. Open forms do so by themselves when a form, message
// or file browser that was opened over them has been answered.
void RefreshForm(const Form& form);
void RefreshOpenForms();
// Closes it as this accepting button does; -1 as "Forget" does.
void CloseForm(const Form& form, int button = 0);
// Null when it is not open.
std::shared_ptr<Dialog> DialogOfForm(const Form& form);
