#include "platform/basics/text_numbers.h"
#include "platform/ui/dialog_state.h"
#include "platform/ui/qt_values.h"
#include "platform/ui/theme.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtGui/QValidator>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QGroupBox>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QRadioButton>
#include <QtWidgets/QSlider>
#include <QtWidgets/QSpinBox>
#include <QtWidgets/QToolTip>
#include <QtWidgets/QTreeWidget>

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

namespace {

// Asks for no more than the least size that the layout gives it. Qt would make room for the largest
// number, and for a list of a size of its own.
template <typename Widget>
class Compact : public Widget {
public:
    QSize sizeHint() const override {
        const int height = this->minimumHeight();
        return {this->minimumWidth(), height > 0 ? height : Widget::sizeHint().height()};
    }
    QSize minimumSizeHint() const override { return sizeHint(); }
};

// Input methods leave one alone that can only be read. Qt lets them write into it.
class TextBox : public Compact<QPlainTextEdit> {
protected:
    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override {
        return query == Qt::ImEnabled ? !isReadOnly() : QPlainTextEdit::inputMethodQuery(query);
    }
};

// A number beyond the limits stays while it is typed, under a tip that names them. Whoever leaves
// the edit gets the nearest one within.
template <typename SpinBox>
class LimitedEdit : public Compact<SpinBox> {
public:
    LimitedEdit() {
        QObject::connect(this->lineEdit(), &QLineEdit::textEdited, this, [this](QString text) {
            int position = 0;
            if (SpinBox::validate(text, position) == QValidator::Invalid && NumberOf(text)) {
                TellLimits();
            }
        });
    }

    QValidator::State validate(QString& text, int& position) const override {
        const QValidator::State state = SpinBox::validate(text, position);
        return state == QValidator::Invalid && NumberOf(text) ? QValidator::Intermediate : state;
    }

    void fixup(QString& text) const override {
        if (const std::optional<double> number = NumberOf(text)) {
            const double least = this->minimum(), most = this->maximum();
            text = this->textFromValue(
                static_cast<decltype(this->value())>(std::clamp(*number, least, most)));
        } else {
            SpinBox::fixup(text);
        }
    }

protected:
    bool event(QEvent* event) override {
        if (event->type() == QEvent::ToolTip) {
            TellLimits();
            return true;
        }
        return SpinBox::event(event);
    }

private:
    void TellLimits() {
        constexpr double unlimited = 1e9;
        const double least = this->minimum(), most = this->maximum();
        const QString low = this->textFromValue(this->minimum());
        const QString high = this->textFromValue(this->maximum());
        const QString limits = least <= -unlimited ? "At most " + high + "."
                               : most >= unlimited ? "At least " + low + "."
                                                   : "From " + low + " to " + high + ".";
        const bool isLimited = least > -unlimited || most < unlimited;
        QToolTip::showText(this->mapToGlobal(this->rect().bottomLeft()),
                           isLimited ? limits : QString(), this);
    }

    static std::optional<double> NumberOf(const QString& text) {
        bool isNumber = false;
        const double number = text.toDouble(&isNumber);
        return isNumber && std::isfinite(number) ? std::optional(number) : std::nullopt;
    }
};

// Shows no more digits than a float has, and takes a comma for the point.
class FloatEdit : public LimitedEdit<QDoubleSpinBox> {
public:
    QString textFromValue(double value) const override {
        const double shortest = ParseDouble(FormatShortest(static_cast<float>(value)));
        return QString::number(shortest, 'f', QLocale::FloatingPointShortest);
    }

    QValidator::State validate(QString& text, int& position) const override {
        text.replace(',', '.');
        return LimitedEdit::validate(text, position);
    }
};

bool IsReturn(const QKeyEvent& event) {
    return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
}

// Shows the point that is typed, since 0.5 would be 5 without it. Such a text stays until the user
// corrects it; its number is the one before it, and no button takes it.
class WholeEdit : public LimitedEdit<QSpinBox> {
public:
    WholeEdit() {
        connect(lineEdit(), &QLineEdit::textEdited, this, [this] {
            if (HoldsFraction()) {
                Explain();
            }
        });
    }

    bool HoldsFraction() const { return IsFraction(lineEdit()->text()); }

    void Explain() {
        QToolTip::showText(mapToGlobal(rect().bottomLeft()), "Only whole numbers, please.", this);
    }

    QValidator::State validate(QString& text, int& position) const override {
        return IsFraction(text) ? QValidator::Intermediate : LimitedEdit::validate(text, position);
    }

    // Qt would take the comma out of it.
    void fixup(QString& text) const override {
        if (!IsFraction(text)) {
            LimitedEdit::fixup(text);
        }
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        if (IsReturn(*event) && HoldsFraction()) {
            event->ignore(); // the default button gets it
        } else {
            QSpinBox::keyPressEvent(event);
        }
    }

    void focusOutEvent(QFocusEvent* event) override {
        if (HoldsFraction()) {
            lineEdit()->event(event);
            QWidget::focusOutEvent(event);
        } else {
            QSpinBox::focusOutEvent(event);
        }
    }

private:
    static bool IsFraction(const QString& text) { return text.contains('.') || text.contains(','); }
};

// Line breaks of pasted texts become blanks, as which the edit shows them anyway. Those at the end
// only came along. What the program has set keeps its own: files' names may hold some. Letters for
// which a limited edit has no room are not taken.
class OneLine : public QValidator {
public:
    OneLine(QObject* edit, const DialogState& state, int mostBytes)
        : QValidator(edit), state(state), mostBytes(mostBytes) {}

    State validate(QString& text, int& cursor) const override {
        if (state.silent > 0) {
            given = text;
        }
        // What the user has changed lies between these.
        qsizetype begin = 0, end = text.size(), givenEnd = given.size();
        while (end > 0 && givenEnd > 0 && text[end - 1] == given[givenEnd - 1]) {
            end--;
            givenEnd--;
        }
        while (begin < std::min(end, givenEnd) && text[begin] == given[begin]) {
            begin++;
        }
        for (; end > begin && IsLineBreak(text[end - 1]); end--) {
            text.remove(end - 1, 1);
            cursor -= cursor >= end ? 1 : 0;
        }
        for (; begin < end; begin++) {
            text[begin] = IsLineBreak(text[begin]) ? QChar(' ') : text[begin];
        }
        return mostBytes > 0 && text.toUtf8().size() > mostBytes ? Invalid : Acceptable;
    }

private:
    static bool IsLineBreak(QChar character) {
        return character == '\n' || character == '\r' || character == QChar::LineSeparator ||
               character == QChar::ParagraphSeparator;
    }

    const DialogState& state;
    int mostBytes;         // 0: any number
    mutable QString given; // by the program
};

// Keeps Return from the dialog's default button.
class EnteredEdit : public QLineEdit {
protected:
    void keyPressEvent(QKeyEvent* event) override {
        QLineEdit::keyPressEvent(event);
        if (IsReturn(*event)) {
            event->accept();
        }
    }
};

// Return presses the button that has the keyboard, and not the dialog's default one.
class DialogButton : public QPushButton {
public:
    using QPushButton::QPushButton;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        if (IsReturn(*event)) {
            click();
        } else {
            QPushButton::keyPressEvent(event);
        }
    }
};

// A key that moves also selects the entry that it can't leave, such as the only one.
template <typename Widget>
class SelectableList : public Compact<Widget> {
protected:
    void keyPressEvent(QKeyEvent* event) override {
        constexpr int movers[] = {Qt::Key_Up,   Qt::Key_Down, Qt::Key_Left,   Qt::Key_Right,
                                  Qt::Key_Home, Qt::Key_End,  Qt::Key_PageUp, Qt::Key_PageDown};
        if (event->key() == Qt::Key_End && !this->currentIndex().isValid()) {
            // From no entry, Qt goes to the first one.
            this->selectionModel()->setCurrentIndex(this->model()->index(0, 0),
                                                    QItemSelectionModel::NoUpdate);
        }
        Widget::keyPressEvent(event);
        const bool moves = std::ranges::count(movers, event->key()) != 0 &&
                           (event->modifiers() & ~Qt::KeypadModifier) == 0;
        if (moves && !this->selectionModel()->hasSelection() && this->currentIndex().isValid()) {
            this->setCurrentIndex(this->currentIndex());
        }
    }
};

QPushButton* MakeButton(DialogState& state, const DialogControl& control) {
    auto* button = new DialogButton(ToQtLabel(control.text));
    button->setAutoDefault(false);
    button->setDefault(control.kind == ControlKind::DefaultButton);
    button->setIcon(NamedIcon(control.icon, Look::text));
    QObject::connect(button, &QPushButton::clicked,
                     [&state, id = control.id] { state.Report({.id = id}); });
    return button;
}

QCheckBox* MakeCheck(DialogState& state, const DialogControl& control) {
    auto* check = new QCheckBox(ToQtLabel(control.text));
    QObject::connect(check, &QCheckBox::clicked,
                     [&state, id = control.id] { state.Report({.id = id}); });
    return check;
}

QRadioButton* MakeRadio(DialogState& state, const DialogControl& control) {
    auto* radio = new QRadioButton(ToQtLabel(control.text));
    radio->setAutoExclusive(false); // the program may check any of them
    QObject::connect(radio, &QRadioButton::clicked, [&state, radio, id = control.id] {
        int group = 0;
        for (const DialogWidget& other : state.controls) {
            group = other.widget == radio ? other.radioGroup : group;
        }
        for (const DialogWidget& other : state.controls) {
            if (other.kind == ControlKind::Radio && other.radioGroup == group) {
                static_cast<QRadioButton*>(other.widget)->setChecked(other.widget == radio);
            }
        }
        state.Report({.id = id});
    });
    return radio;
}

QLineEdit* MakeEdit(DialogState& state, const DialogControl& control) {
    auto* edit = control.takesReturn ? new EnteredEdit : new QLineEdit;
    edit->setMaxLength(std::numeric_limits<int>::max());
    edit->setValidator(new OneLine(edit, state, control.maximum));
    if (control.takesReturn) {
        QObject::connect(edit, &QLineEdit::returnPressed, [&state, id = control.id] {
            state.Report({.id = id, .action = ControlAction::Entered});
        });
    }
    edit->setReadOnly(control.readOnly);
    QObject::connect(edit, &QLineEdit::textEdited, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    return edit;
}

QSpinBox* MakeNumberEdit(DialogState& state, const DialogControl& control) {
    auto* edit = new WholeEdit;
    edit->setLocale(QLocale::c());
    edit->setCorrectionMode(QAbstractSpinBox::CorrectToNearestValue);
    if (control.minimum == 0 && control.maximum == 0) {
        edit->setRange(std::numeric_limits<int>::min(), std::numeric_limits<int>::max());
    } else {
        edit->setRange(control.minimum, control.maximum);
    }
    edit->setReadOnly(control.readOnly);
    QObject::connect(edit, &QSpinBox::valueChanged, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    return edit;
}

FloatEdit* MakeFloatEdit(DialogState& state, const DialogControl& control) {
    constexpr int decimals = 12;
    constexpr double largest = 1e15;
    auto* edit = new FloatEdit;
    edit->setLocale(QLocale::c());
    edit->setCorrectionMode(QAbstractSpinBox::CorrectToNearestValue);
    edit->setDecimals(decimals);
    edit->setRange(-largest, largest);
    edit->setReadOnly(control.readOnly);
    QObject::connect(edit, &QDoubleSpinBox::valueChanged, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    return edit;
}

QPlainTextEdit* MakeTextBox(DialogState& state, const DialogControl& control) {
    auto* box = new TextBox;
    box->setReadOnly(control.readOnly);
    box->setTabChangesFocus(!control.typesTab);
    QObject::connect(box, &QPlainTextEdit::textChanged, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    return box;
}

QSlider* MakeSlider(DialogState& state, const DialogControl& control) {
    auto* slider = new QSlider(Qt::Horizontal);
    slider->setRange(control.minimum, control.maximum);
    if (control.minimum == 0 && control.maximum == 0) {
        slider->setMaximum(100);
    }
    slider->setPageStep(std::max((slider->maximum() - slider->minimum()) / 10, 1));
    QObject::connect(slider, &QSlider::valueChanged, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    return slider;
}

QTreeWidget* MakeList(DialogState& state, const DialogControl& control) {
    auto* list = new SelectableList<QTreeWidget>;
    const QStringList titles = ToQt(control.columns).split('\t');
    list->setColumnCount(static_cast<int>(titles.size()));
    list->setHeaderLabels(titles);
    list->setHeaderHidden(control.columns.empty());
    list->setRootIsDecorated(control.kind == ControlKind::Tree);
    list->setUniformRowHeights(true);
    list->setIconSize({16, 16});
    list->setExpandsOnDoubleClick(control.kind == ControlKind::Tree);
    list->setAllColumnsShowFocus(true);
    list->setTextElideMode(Qt::ElideMiddle);
    list->header()->setStretchLastSection(false);
    list->header()->setSectionResizeMode(0, control.kind == ControlKind::Tree
                                                ? QHeaderView::ResizeToContents
                                                : QHeaderView::Stretch);
    list->setSelectionMode(control.several ? QAbstractItemView::ExtendedSelection
                                           : QAbstractItemView::SingleSelection);
    QObject::connect(list, &QTreeWidget::itemSelectionChanged, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    QObject::connect(list, &QTreeWidget::itemDoubleClicked, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::DoubleClicked});
    });
    return list;
}

QListWidget* MakeTiles(DialogState& state, const DialogControl& control) {
    constexpr int room = 28; // beside and below a picture
    auto* tiles = new SelectableList<QListWidget>;
    tiles->setViewMode(QListView::IconMode);
    tiles->setMovement(QListView::Static);
    tiles->setResizeMode(QListView::Adjust);
    tiles->setIconSize({tilePoints, tilePoints});
    tiles->setGridSize({tilePoints + room, tilePoints + room});
    tiles->setTextElideMode(Qt::ElideMiddle);
    tiles->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    tiles->setSelectionMode(control.several ? QAbstractItemView::ExtendedSelection
                                            : QAbstractItemView::SingleSelection);
    QObject::connect(tiles, &QListWidget::itemSelectionChanged, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    QObject::connect(tiles, &QListWidget::itemDoubleClicked, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::DoubleClicked});
    });
    return tiles;
}

QComboBox* MakeCombo(DialogState& state, const DialogControl& control) {
    auto* combo = new QComboBox;
    QObject::connect(combo, &QComboBox::activated, [&state, id = control.id] {
        state.Report({.id = id, .action = ControlAction::Changed});
    });
    return combo;
}

QProgressBar* MakeProgress(const DialogControl& control) {
    auto* progress = new QProgressBar;
    progress->setRange(control.minimum, control.maximum);
    if (control.minimum == 0 && control.maximum == 0) {
        progress->setMaximum(100);
    }
    progress->setValue(progress->minimum());
    progress->setTextVisible(false);
    return progress;
}

PictureView* MakePicture(DialogState& state, const DialogControl& control) {
    auto* view = new Compact<PictureView>;
    view->fills = control.kind == ControlKind::Swatch;
    view->used = [&state, id = control.id](ControlAction action, QPoint pixel, float wheel) {
        state.Report({id, action, pixel.x(), pixel.y(), wheel});
    };
    return view;
}

QLabel* MakeLabel(std::string_view text) {
    auto* label = new QLabel;
    label->setTextFormat(Qt::PlainText);
    SetLabelText(*label, text);
    return label;
}

QLabel* MakeLink(DialogState& state, const DialogControl& control) {
    auto* link = new QLabel;
    SetLinkText(*link, control.text);
    link->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    QObject::connect(link, &QLabel::linkActivated,
                     [&state, id = control.id] { state.Report({.id = id}); });
    return link;
}

// The controls whose text is a caption before them.
bool HasCaption(ControlKind kind) {
    switch (kind) {
        case ControlKind::Edit:
        case ControlKind::NumberEdit:
        case ControlKind::FloatEdit:
        case ControlKind::Tiles:
        case ControlKind::Swatch:
        case ControlKind::TextBox:
        case ControlKind::Slider:
        case ControlKind::List:
        case ControlKind::Tree:
        case ControlKind::Combo:
        case ControlKind::Progress:
        case ControlKind::Picture:
        case ControlKind::Row:
        case ControlKind::Column:
            return true;
        default:
            return false;
    }
}

QWidget* MakeWidget(DialogState& state, const DialogControl& control) {
    switch (control.kind) {
        case ControlKind::Label:
            return MakeLabel(control.text);
        case ControlKind::Link:
            return MakeLink(state, control);
        case ControlKind::Button:
        case ControlKind::DefaultButton:
            return MakeButton(state, control);
        case ControlKind::Check:
            return MakeCheck(state, control);
        case ControlKind::Radio:
            return MakeRadio(state, control);
        case ControlKind::Edit:
            return MakeEdit(state, control);
        case ControlKind::NumberEdit:
            return MakeNumberEdit(state, control);
        case ControlKind::FloatEdit:
            return MakeFloatEdit(state, control);
        case ControlKind::Tiles:
            return MakeTiles(state, control);
        case ControlKind::TextBox:
            return MakeTextBox(state, control);
        case ControlKind::Slider:
            return MakeSlider(state, control);
        case ControlKind::List:
        case ControlKind::Tree:
            return MakeList(state, control);
        case ControlKind::Combo:
            return MakeCombo(state, control);
        case ControlKind::Progress:
            return MakeProgress(control);
        case ControlKind::Picture:
        case ControlKind::Swatch:
            return MakePicture(state, control);
        case ControlKind::Group:
            return new QGroupBox(ToQtLabel(control.text));
        case ControlKind::Row:
        case ControlKind::Column:
        case ControlKind::ButtonRow:
        case ControlKind::End:
            return nullptr;
    }
    return nullptr;
}

} // namespace

DialogWidget MakeControl(DialogState& state, const DialogControl& control) {
    DialogWidget result;
    result.id = control.id;
    result.kind = control.kind;
    result.text = control.text;
    result.sizesColumn = control.sizesColumn;
    result.widget = MakeWidget(state, control);
    if (result.widget != nullptr && control.monospaced) {
        result.widget->setFont(CodeFont());
    }
    if (control.kind == ControlKind::Label && control.centred) {
        static_cast<QLabel*>(result.widget)->setAlignment(Qt::AlignCenter);
    }
    if (HasCaption(control.kind) && !control.text.empty()) {
        QLabel* caption = MakeLabel(control.text);
        result.caption = caption;
        if (result.widget != nullptr) {
            result.widget->setAccessibleName(caption->text());
        }
    }
    return result;
}

bool RefuseFraction(const DialogState& state) {
    for (const DialogWidget& control : state.controls) {
        auto* edit = dynamic_cast<WholeEdit*>(control.widget);
        if (edit != nullptr && edit->isEnabled() && edit->isVisible() && edit->HoldsFraction()) {
            edit->setFocus();
            edit->selectAll();
            edit->Explain();
            return true;
        }
    }
    return false;
}

void SetLabelText(QLabel& label, std::string_view text) {
    constexpr int lettersPerLine = 64;
    label.setText(WithBreaksInWords(ToQt(text), lettersPerLine / 2));
    const int widest = lettersPerLine * label.fontMetrics().averageCharWidth();
    if (label.fontMetrics().size(0, label.text()).width() > widest) {
        label.setWordWrap(true);
        label.setMinimumWidth(widest);
    }
}

void SetLinkText(QLabel& link, std::string_view text) {
    link.setAccessibleName(ToQt(text));
    link.setText("<a href=\"#\">" + ToQt(text).toHtmlEscaped() + "</a>");
}

QBrush ChequeredBrush() {
    constexpr int cell = 8, light = 170, dark = 100;
    QImage cells(2 * cell, 2 * cell, QImage::Format_RGB32);
    cells.fill(qRgb(dark, dark, dark));
    QPainter painter(&cells);
    painter.fillRect(cell, 0, cell, cell, qRgb(light, light, light));
    painter.fillRect(0, cell, cell, cell, qRgb(light, light, light));
    painter.end();
    return QBrush(cells);
}

void PictureView::SetImage(const QImage& newImage) {
    image = newImage;
    fitted = {};
    update();
}

QRectF PictureView::ImageArea() const {
    if (fills) {
        return rect();
    }
    const QSizeF size = QSizeF(image.size()).scaled(QSizeF(this->size()), Qt::KeepAspectRatio);
    return {QPointF((width() - size.width()) / 2, (height() - size.height()) / 2), size};
}

QPoint PictureView::PixelAt(const QPointF& position) const {
    const QRectF area = ImageArea();
    if (image.isNull() || area.isEmpty()) {
        return {};
    }
    const double x = (position.x() - area.x()) / area.width() * image.width();
    const double y = (position.y() - area.y()) / area.height() * image.height();
    return {std::clamp(static_cast<int>(x), 0, image.width() - 1),
            std::clamp(static_cast<int>(y), 0, image.height() - 1)};
}

void PictureView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), palette().alternateBase());
    const QRect area = ImageArea().toRect();
    if (!image.isNull() && !area.isEmpty()) {
        // The painter's own scaling skips pixels of large pictures.
        const QSize pixels = area.size() * devicePixelRatioF();
        if (fitted.size() != pixels) {
            fitted = image.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        }
        painter.fillRect(area, ChequeredBrush());
        painter.drawImage(area, fitted);
    }
    painter.setPen(ToQt(Look::border));
    painter.drawRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5));
}

void PictureView::mousePressEvent(QMouseEvent* event) {
    used(ControlAction::Clicked, PixelAt(event->position()), 0);
}

void PictureView::mouseDoubleClickEvent(QMouseEvent* event) {
    used(ControlAction::DoubleClicked, PixelAt(event->position()), 0);
}

void PictureView::wheelEvent(QWheelEvent* event) {
    used(ControlAction::Wheel, PixelAt(event->position()), WheelNotches(*event));
}
