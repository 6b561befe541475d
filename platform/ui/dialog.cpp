#include "platform/ui/dialog.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/application.h"
#include "platform/ui/application_state.h"
#include "platform/ui/dialog_state.h"
#include "platform/ui/qt_values.h"

#include <QtCore/QTimer>
#include <QtGui/QPainter>
#include <QtGui/QScreen>
#include <QtGui/QWindow>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QSlider>
#include <QtWidgets/QSpinBox>
#include <QtWidgets/QTreeWidget>

#include <algorithm>

namespace {

constexpr int okButton = 1;
constexpr int cancelButton = 2;

// The widget as what it is, or null when the id has another kind or doesn't exist.
template <typename Widget>
Widget* As(DialogState& state, int id) {
    const DialogWidget* control = state.Find(id);
    return control != nullptr ? dynamic_cast<Widget*>(control->widget) : nullptr;
}

// The control and its caption. A row or column has only the latter.
std::vector<QWidget*> WidgetsOf(const DialogState& state, int id) {
    const auto control = std::ranges::find(state.controls, id, &DialogWidget::id);
    if (id == 0 || control == state.controls.end()) {
        return {};
    }
    std::vector<QWidget*> widgets = {control->widget, control->caption};
    std::erase(widgets, nullptr);
    return widgets;
}

// While it lives, changes of controls are not reported.
class Silence {
public:
    explicit Silence(DialogState& state) : state(state) { state.silent++; }
    ~Silence() { state.silent--; }
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;

private:
    DialogState& state;
};

void ActivateLayouts(QWidget& window) {
    window.ensurePolished();
    window.adjustSize();
    if (window.layout() != nullptr) {
        window.layout()->activate();
    }
    for (QWidget* child : window.findChildren<QWidget*>()) {
        if (child->layout() != nullptr) {
            child->layout()->activate();
        }
    }
}

QIcon IconOf(const DialogWidget& control, const ListItem& item) {
    return NamedIcon(item.iconName, Look::muted, control.kind == ControlKind::Tiles ? 2.0 / 3 : 1);
}

QTreeWidgetItem* NewItem(DialogWidget& control, const ListItem& item) {
    auto* row = new QTreeWidgetItem;
    const QStringList texts = ToQt(item.text).split('\t');
    for (int column = 0; column < texts.size(); column++) {
        row->setText(column, texts[column]);
    }
    row->setIcon(0, IconOf(control, item));
    if (control.sizesColumn) {
        row->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
        row->setForeground(1, ToQt(Look::fileSize));
    }
    control.items.push_back(row);
    return row;
}

// The first column takes what the others leave.
void FitColumns(QTreeWidget& list) {
    for (int column = 1; column < list.columnCount(); column++) {
        list.resizeColumnToContents(column);
    }
}

void AddItems(DialogState& state, int id, std::span<const ListItem> items) {
    DialogWidget* control = state.Find(id);
    if (control == nullptr) {
        return;
    }
    const Silence silence(state);
    if (auto* combo = dynamic_cast<QComboBox*>(control->widget)) {
        for (const ListItem& item : items) {
            combo->addItem(IconOf(*control, item), ToQt(item.text));
        }
    } else if (auto* tiles = dynamic_cast<QListWidget*>(control->widget)) {
        for (const ListItem& item : items) {
            const QString name = ToQt(item.text).section('\t', 0, 0);
            auto* tile = new QListWidgetItem(IconOf(*control, item), name, tiles);
            tile->setToolTip(name.toHtmlEscaped());
            tile->setSizeHint(tiles->gridSize() - QSize(2, 2));
        }
    } else if (auto* list = dynamic_cast<QTreeWidget*>(control->widget)) {
        QList<QTreeWidgetItem*> top;
        for (const ListItem& item : items) {
            const bool below =
                item.parent >= 0 && item.parent < static_cast<int>(control->items.size());
            QTreeWidgetItem* parent = below ? control->items[item.parent] : nullptr;
            QTreeWidgetItem* row = NewItem(*control, item);
            if (parent != nullptr) {
                parent->addChild(row);
            } else {
                top.push_back(row);
            }
        }
        list->addTopLevelItems(top);
        FitColumns(*list);
    }
}

// What is typed then takes the place of its text. False: the widget is no edit.
bool SelectText(QWidget& widget) {
    if (auto* edit = dynamic_cast<QLineEdit*>(&widget)) {
        edit->selectAll();
        return true;
    }
    if (auto* number = dynamic_cast<QAbstractSpinBox*>(&widget)) {
        number->selectAll();
        return true;
    }
    return false;
}

// The control in which the keyboard begins, unless the dialog's owner has said it. Qt selects the
// text only where Tab leads. A slider leaves it to the number beside it.
void SelectFirstText(const DialogState& state) {
    const auto first = std::ranges::find_if(state.controls, [](const DialogWidget& control) {
        return control.widget != nullptr && control.kind != ControlKind::Slider &&
               control.widget->isEnabled() && !control.widget->isHidden() &&
               (control.widget->focusPolicy() & Qt::TabFocus) != 0;
    });
    if (state.window->focusWidget() == nullptr && first != state.controls.end() &&
        SelectText(*first->widget)) {
        first->widget->setFocus(Qt::TabFocusReason);
    }
}

} // namespace

DialogState::~DialogState() {
    if (window != nullptr) {
        // It goes later, as one of its buttons may be calling us. A key or click that comes in the
        // meantime must not reach its controls, which report to us.
        window->isAbandoned = true;
        window->setEnabled(false);
        window->hide();
        window->deleteLater();
    }
}

DialogWidget* DialogState::Find(int id) {
    for (DialogWidget& control : controls) {
        if (control.id == id && id != 0 && control.widget != nullptr) {
            return &control;
        }
    }
    return nullptr;
}

void DialogState::Report(const ControlEvent& event) {
    const std::shared_ptr<Dialog> current = dialog.lock();
    if (silent > 0 || !open || current == nullptr) {
        return;
    }
    const bool isPressed = event.id != cancelButton && As<QPushButton>(*this, event.id) != nullptr;
    if (isPressed && RefuseFraction(*this)) {
        return;
    }
    keepOpen = false;
    if (events.control) {
        events.control(*current, event);
    }
    const bool closes = event.id == okButton || event.id == cancelButton;
    if (closes && event.action == ControlAction::Clicked && !keepOpen) {
        current->Close(event.id);
    }
}

Dialog::Dialog(std::unique_ptr<DialogState> state) : state(std::move(state)) {}

Dialog::~Dialog() = default;

std::shared_ptr<Dialog> OpenDialog(const DialogDescription& description, DialogEvents events) {
    auto newState = std::make_unique<DialogState>();
    DialogState& state = *newState;
    state.window = new DialogWindow;
    state.window->escaped = [&state] {
        if (!applicationState->keepingWindowsAlive) {
            state.Report({.id = cancelButton});
        }
    };
    state.window->setWindowTitle(ToQt(description.title));
    state.window->setWindowModality(description.modal ? Qt::ApplicationModal : Qt::NonModal);
    state.events = std::move(events);
    for (const DialogControl& control : description.controls) {
        state.controls.push_back(MakeControl(state, control));
    }
    LayOutDialog(state, description);
    ActivateLayouts(*state.window);

    const auto dialog = std::make_shared<Dialog>(std::move(newState));
    state.dialog = dialog;
    QWidget* owner = applicationState->mainWindow;
    for (const std::shared_ptr<Dialog>& below : applicationState->dialogs) {
        owner = below->state->window->isModal() ? below->state->window : owner;
    }
    applicationState->dialogs.push_back(dialog);
    state.open = true;
    if (state.events.opened) {
        const Silence silence(state);
        state.events.opened(*dialog);
    }
    if (!state.open) {
        return dialog;
    }

    // Over the middle of the window that it belongs to.
    FitDialog(*state.window);
    const QRect around = owner != nullptr && owner->isVisible()
                             ? owner->geometry()
                             : state.window->screen()->availableGeometry();
    QRect place = state.window->rect();
    place.moveCenter(around.center());
    state.window->move(place.topLeft());
    KeepOnScreen(*state.window);
    state.window->winId();
    if (owner != nullptr) {
        state.window->windowHandle()->setTransientParent(owner->windowHandle());
    }
    SelectFirstText(state);
    state.window->show();
    if (auto* area = state.window->findChild<QScrollArea*>()) {
        // Its content has a size after the first layout.
        QTimer::singleShot(0, area, [area] {
            QWidget* focused = area->window()->focusWidget();
            if (area->isAncestorOf(focused)) {
                area->ensureWidgetVisible(focused);
            }
        });
    }
    return dialog;
}

std::shared_ptr<Dialog> TopDialog() {
    return applicationState->dialogs.empty() ? nullptr : applicationState->dialogs.back();
}

bool IsModalDialogOpen() {
    // Qt calls it active only when the other windows have heard of it and said so.
    return applicationState != nullptr &&
           std::ranges::any_of(applicationState->dialogs,
                               [](const std::shared_ptr<Dialog>& dialog) {
                                   return dialog->state->window->isModal();
                               });
}

bool Dialog::Open() const {
    return state->open;
}

void Dialog::Close(int result) {
    if (!state->open || applicationState == nullptr) {
        return;
    }
    state->open = false;
    state->window->hide();
    const std::shared_ptr<Dialog> self = state->dialog.lock();
    std::erase(applicationState->dialogs, self);
    if (state->events.closed) {
        state->events.closed(*this, result);
    }
    // The functions may hold this dialog; they can't go while one of them runs.
    RunOnInterfaceThread([self] { self->state->events = {}; });
}

void Dialog::KeepOpen() {
    state->keepOpen = true;
}

void Dialog::SetTitle(std::string_view title) {
    state->window->setWindowTitle(ToQt(title));
}

std::string Dialog::Title() const {
    return FromQt(state->window->windowTitle());
}

bool Dialog::Has(int id) const {
    return state->Find(id) != nullptr;
}

int Dialog::IdOf(std::string_view text) const {
    bool found = false;
    for (const DialogWidget& control : state->controls) {
        // The caption of a row stands for the first control in it.
        found = found || control.text == text;
        if (found && control.id != 0 && control.widget != nullptr &&
            control.kind != ControlKind::Group) {
            return control.id;
        }
    }
    return 0;
}

void Dialog::SetEnabled(int id, bool enabled) {
    for (QWidget* widget : WidgetsOf(*state, id)) {
        widget->setEnabled(enabled);
    }
}

void Dialog::SetVisible(int id, bool visible) {
    for (QWidget* widget : WidgetsOf(*state, id)) {
        widget->setVisible(visible);
    }
}

bool Dialog::Enabled(int id) const {
    const DialogWidget* control = state->Find(id);
    return control != nullptr && control->widget->isEnabled();
}

void Dialog::Focus(int id) {
    if (const DialogWidget* control = state->Find(id)) {
        control->widget->setFocus(Qt::TabFocusReason);
        SelectText(*control->widget);
    }
}

void Dialog::SetText(int id, std::string_view text) {
    const Silence silence(*state);
    if (auto* label = As<QLabel>(*state, id)) {
        if (state->Find(id)->kind == ControlKind::Link) {
            SetLinkText(*label, text);
        } else {
            SetLabelText(*label, text);
        }
    } else if (auto* button = As<QAbstractButton>(*state, id)) {
        button->setText(ToQtLabel(text));
    } else if (auto* edit = As<QLineEdit>(*state, id)) {
        edit->setText(ToQt(text));
    } else if (auto* box = As<QPlainTextEdit>(*state, id)) {
        box->setPlainText(ToQt(text));
    }
}

std::string Dialog::Text(int id) const {
    if (const auto* label = As<QLabel>(*state, id)) {
        const bool link = state->Find(id)->kind == ControlKind::Link;
        return FromQt(link ? label->accessibleName() : label->text().remove(breakInWord));
    }
    if (const auto* button = As<QAbstractButton>(*state, id)) {
        return FromQt(button->text().replace("&&", "&"));
    }
    if (const auto* edit = As<QLineEdit>(*state, id)) {
        return FromQt(edit->text());
    }
    if (const auto* box = As<QPlainTextEdit>(*state, id)) {
        return FromQt(box->toPlainText());
    }
    if (const auto* number = As<QSpinBox>(*state, id)) {
        return std::to_string(number->value());
    }
    if (const auto* number = As<QDoubleSpinBox>(*state, id)) {
        return FromQt(number->text());
    }
    return ItemText(id, Selected(id));
}

void Dialog::SetChecked(int id, bool checked) {
    if (auto* button = As<QAbstractButton>(*state, id)) {
        button->setChecked(checked);
    }
}

bool Dialog::Checked(int id) const {
    const auto* button = As<QAbstractButton>(*state, id);
    return button != nullptr && button->isChecked();
}

void Dialog::SetValue(int id, int value) {
    const Silence silence(*state);
    if (auto* number = As<QSpinBox>(*state, id)) {
        // What is being typed stays.
        if (number->value() != value) {
            number->setValue(value);
        }
    } else if (auto* slider = As<QSlider>(*state, id)) {
        slider->setValue(value);
    } else if (auto* progress = As<QProgressBar>(*state, id)) {
        progress->setValue(value);
    } else {
        SetText(id, std::to_string(value));
    }
}

int Dialog::Value(int id) const {
    if (const auto* number = As<QSpinBox>(*state, id)) {
        return number->value();
    }
    if (const auto* slider = As<QSlider>(*state, id)) {
        return slider->value();
    }
    if (const auto* progress = As<QProgressBar>(*state, id)) {
        return progress->value();
    }
    return ParseInt(Text(id));
}

void Dialog::SetRange(int id, int minimum, int maximum) {
    const Silence silence(*state);
    if (auto* number = As<QSpinBox>(*state, id)) {
        number->setRange(minimum, maximum);
    } else if (auto* slider = As<QSlider>(*state, id)) {
        slider->setRange(minimum, maximum);
    } else if (auto* progress = As<QProgressBar>(*state, id)) {
        progress->setRange(minimum, maximum);
    }
}

void Dialog::SetNumber(int id, float number) {
    const Silence silence(*state);
    if (auto* edit = As<QDoubleSpinBox>(*state, id)) {
        edit->setValue(ParseDouble(FormatShortest(number)));
    }
}

float Dialog::Number(int id) const {
    const auto* edit = As<QDoubleSpinBox>(*state, id);
    return edit != nullptr ? static_cast<float>(edit->value()) : ParseFloat(Text(id));
}

void Dialog::SetNumberRange(int id, float minimum, float maximum, float step) {
    const Silence silence(*state);
    if (auto* edit = As<QDoubleSpinBox>(*state, id)) {
        edit->setRange(ParseDouble(FormatShortest(minimum)), ParseDouble(FormatShortest(maximum)));
        edit->setSingleStep(ParseDouble(FormatShortest(step)));
    }
}

void Dialog::SetItems(int id, const std::vector<ListItem>& items) {
    const Silence silence(*state);
    if (auto* combo = As<QComboBox>(*state, id)) {
        combo->clear();
    } else if (auto* tiles = As<QListWidget>(*state, id)) {
        tiles->clear();
    } else if (auto* list = As<QTreeWidget>(*state, id)) {
        list->clear();
        state->Find(id)->items.clear();
    }
    AddItems(*state, id, items);
}

void Dialog::AddItem(int id, const ListItem& item) {
    AddItems(*state, id, {&item, 1});
}

void Dialog::SetItemPicture(int id, int index, const RgbaPicture& picture) {
    const auto* tiles = As<QListWidget>(*state, id);
    if (tiles == nullptr || tiles->item(index) == nullptr || picture.pixels.empty()) {
        return;
    }
    // In the middle of a square, so that all names stand on one line.
    const int side = qRound(tilePoints * tiles->devicePixelRatioF());
    const QImage fitted =
        ToQt(picture).scaled(side, side, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QPixmap square(side, side);
    square.fill(Qt::transparent);
    {
        QPainter painter(&square);
        const QPoint corner((side - fitted.width()) / 2, (side - fitted.height()) / 2);
        painter.fillRect(QRect(corner, fitted.size()), ChequeredBrush());
        painter.drawImage(corner, fitted);
    }
    QIcon icon(square);
    icon.addPixmap(square, QIcon::Selected);
    tiles->item(index)->setIcon(icon);
}

int Dialog::ItemCount(int id) const {
    if (const auto* tiles = As<QListWidget>(*state, id)) {
        return tiles->count();
    }
    if (const auto* combo = As<QComboBox>(*state, id)) {
        return combo->count();
    }
    const DialogWidget* control = state->Find(id);
    return control != nullptr ? static_cast<int>(control->items.size()) : 0;
}

std::string Dialog::ItemText(int id, int index) const {
    if (index < 0 || index >= ItemCount(id)) {
        return {};
    }
    if (const auto* combo = As<QComboBox>(*state, id)) {
        return FromQt(combo->itemText(index));
    }
    if (const auto* tiles = As<QListWidget>(*state, id)) {
        return FromQt(tiles->item(index)->text());
    }
    const QTreeWidgetItem& item = *state->Find(id)->items[index];
    QString text = item.text(0);
    for (int column = 1; column < item.columnCount(); column++) {
        text += '\t' + item.text(column);
    }
    return FromQt(text);
}

int Dialog::Selected(int id) const {
    if (const auto* combo = As<QComboBox>(*state, id)) {
        return combo->currentIndex();
    }
    const std::vector<int> selected = AllSelected(id);
    return selected.empty() ? -1 : selected.front();
}

std::vector<int> Dialog::AllSelected(int id) const {
    std::vector<int> selected;
    if (const auto* tiles = As<QListWidget>(*state, id)) {
        for (const QModelIndex& index : tiles->selectionModel()->selectedIndexes()) {
            selected.push_back(index.row());
        }
        std::ranges::sort(selected);
    } else if (const DialogWidget* control = state->Find(id)) {
        for (size_t i = 0; i < control->items.size(); i++) {
            if (control->items[i]->isSelected()) {
                selected.push_back(static_cast<int>(i));
            }
        }
    }
    return selected;
}

void Dialog::Select(int id, int index) {
    if (auto* combo = As<QComboBox>(*state, id)) {
        const Silence silence(*state);
        combo->setCurrentIndex(index);
    } else {
        SelectAll(id, {index});
    }
}

void Dialog::SelectAll(int id, const std::vector<int>& indices) {
    const Silence silence(*state);
    if (auto* tiles = As<QListWidget>(*state, id)) {
        tiles->clearSelection();
        for (const int index : indices) {
            tiles->setCurrentRow(index, QItemSelectionModel::Select);
        }
    }
    auto* list = As<QTreeWidget>(*state, id);
    if (list == nullptr) {
        return;
    }
    list->clearSelection();
    const std::vector<QTreeWidgetItem*>& items = state->Find(id)->items;
    bool first = true;
    for (const int index : indices) {
        if (index < 0 || index >= static_cast<int>(items.size())) {
            continue;
        }
        if (first) {
            list->setCurrentItem(items[index]);
            first = false;
        }
        items[index]->setSelected(true);
    }
}

void Dialog::SetPicture(int id, const RgbaPicture& picture) {
    if (auto* view = As<PictureView>(*state, id)) {
        view->SetImage(ToQt(picture));
    }
}

void Dialog::PixelSize(int id, int& width, int& height) const {
    width = 0;
    height = 0;
    if (const DialogWidget* control = state->Find(id)) {
        const QSizeF size = QSizeF(control->widget->size()) * control->widget->devicePixelRatioF();
        width = qRound(size.width());
        height = qRound(size.height());
    }
}

void Dialog::Press(int id) {
    if (auto* button = As<QAbstractButton>(*state, id)) {
        button->click();
    } else if (Enabled(id)) {
        state->Report({.id = id});
    }
}

void Dialog::Enter(int id, std::string_view text, bool thenReturn) {
    if (!Enabled(id)) {
        return;
    }
    SetText(id, text);
    SetNumber(id, ParseFloat(text));
    if (As<QSpinBox>(*state, id) != nullptr) {
        SetValue(id, ParseInt(text));
    }
    state->Report({.id = id, .action = ControlAction::Changed});
    if (thenReturn) {
        state->Report({.id = id, .action = ControlAction::Entered});
    }
}

void Dialog::Drag(int id, int value) {
    if (Enabled(id)) {
        SetValue(id, value);
        state->Report({.id = id, .action = ControlAction::Changed});
    }
}

void Dialog::Choose(int id, int index, bool doubleClick) {
    if (!Enabled(id)) {
        return;
    }
    Select(id, index);
    state->Report({.id = id, .action = ControlAction::Changed});
    if (doubleClick) {
        state->Report({.id = id, .action = ControlAction::DoubleClicked});
    }
}

void Dialog::PressReturn() {
    const QList<QPushButton*> buttons = state->window->findChildren<QPushButton*>();
    const auto usual = std::ranges::find_if(buttons, &QPushButton::isDefault);
    if (usual != buttons.end()) {
        (*usual)->click();
    }
}

void Dialog::PressEscape() {
    state->window->reject();
}

RgbaPicture Dialog::Photograph() {
    return FromQt(state->window->grab().toImage());
}
