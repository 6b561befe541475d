#include "platform/ui/dialog_state.h"

#include <QtCore/QTimer>
#include <QtGui/QResizeEvent>
#include <QtGui/QScreen>
#include <QtWidgets/QAbstractSpinBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QGroupBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QSlider>
#include <QtWidgets/QStyle>

#include <map>

namespace {

constexpr int margin = 16;
constexpr int groupMargin = 10;
constexpr int gap = 7;
constexpr int captionGap = 10;
constexpr int leastWidth = 300;

bool IsTall(ControlKind kind) {
    return kind == ControlKind::TextBox || kind == ControlKind::List || kind == ControlKind::Tree ||
           kind == ControlKind::Tiles || kind == ControlKind::Picture;
}

bool IsBox(ControlKind kind) {
    return kind == ControlKind::Group || kind == ControlKind::Row || kind == ControlKind::Column ||
           kind == ControlKind::ButtonRow;
}

bool IsNumber(ControlKind kind) {
    return kind == ControlKind::NumberEdit || kind == ControlKind::FloatEdit;
}

// Whether it takes a share of the spare width of a row.
bool Grows(const DialogControl& control) {
    const ControlKind kind = control.kind;
    return !control.narrow &&
           (IsTall(kind) || IsBox(kind) || IsNumber(kind) || kind == ControlKind::Edit ||
            kind == ControlKind::Slider || kind == ControlKind::Combo ||
            kind == ControlKind::Progress || kind == ControlKind::Button);
}

int UsualLetters(ControlKind kind) {
    if (IsTall(kind)) {
        return 30;
    }
    if (kind == ControlKind::Slider || kind == ControlKind::Progress) {
        return 24;
    }
    return kind == ControlKind::Edit     ? 20
           : IsNumber(kind)              ? 12
           : kind == ControlKind::Swatch ? 8
                                         : 0;
}

void SetUsualSize(QWidget& widget, const DialogControl& control) {
    const QFontMetrics letters = widget.fontMetrics();
    const int count = control.letters > 0 ? control.letters : UsualLetters(control.kind);
    int width = count * letters.horizontalAdvance('0');
    if (IsTall(control.kind)) {
        const int usualLines = control.kind == ControlKind::TextBox ? 6 : 12;
        const int lines = control.lines > 0 ? control.lines : usualLines;
        const int height = lines * letters.lineSpacing() + 2 * gap;
        widget.setMinimumHeight(height);
        width = control.kind == ControlKind::Picture && control.letters == 0 ? height : width;
    }
    if (width == 0) {
        return;
    }
    widget.setMinimumWidth(width);
    if (control.narrow) {
        widget.setMaximumWidth(width);
    }
}

// An open Group, Row or Column. A column has captions on the left and fields on the right.
struct Box {
    QGridLayout* column = nullptr;
    QBoxLayout* row = nullptr;
    bool holdsClosingButtons = false;
    int lines = 0;      // used of the column
    bool tall = false;  // holds something that takes spare height
    bool grows = false; // holds something that takes spare width
    int radioGroup = 0; // of the radios in it
    // Columns that stand one below the other have the same lane, and their fields begin in a line.
    int lane = 0;
    int indent = 0;       // from the lane's left edge
    int captionWidth = 0; // of its widest caption
};

void AddToRow(Box& box, QWidget* caption, QWidget* widget, QLayout* layout, bool grows, bool tall) {
    const int share = grows && !box.holdsClosingButtons ? 1 : 0;
    box.grows = box.grows || share > 0;
    if (box.holdsClosingButtons && dynamic_cast<QLabel*>(widget) != nullptr) {
        box.row->insertWidget(0, widget);
        return;
    }
    if (caption != nullptr && tall) {
        auto* stacked = new QVBoxLayout;
        stacked->addWidget(caption);
        box.row->addLayout(stacked, share);
        widget != nullptr ? stacked->addWidget(widget, 1) : stacked->addLayout(layout, 1);
        return;
    }
    if (caption != nullptr) {
        box.row->addWidget(caption);
    }
    widget != nullptr ? box.row->addWidget(widget, share) : box.row->addLayout(layout, share);
}

void AddToColumn(Box& box, QWidget* caption, QWidget* widget, QLayout* layout, bool tall) {
    const bool beside = caption != nullptr && !tall;
    if (beside) {
        const bool manyLines = dynamic_cast<QGridLayout*>(layout) != nullptr;
        box.column->addWidget(caption, box.lines, 0, manyLines ? Qt::AlignTop : Qt::Alignment());
        box.captionWidth = std::max(box.captionWidth, caption->sizeHint().width());
    } else if (caption != nullptr) {
        box.column->addWidget(caption, box.lines++, 0, 1, 2);
    }
    const int first = beside ? 1 : 0;
    if (widget != nullptr) {
        box.column->addWidget(widget, box.lines, first, 1, 2 - first);
    } else {
        box.column->addLayout(layout, box.lines, first, 1, 2 - first);
    }
    if (tall) {
        box.column->setRowStretch(box.lines,
                                  widget != nullptr ? std::max(widget->minimumHeight(), 1) : 1);
        box.tall = true;
    }
    box.lines++;
}

QGridLayout* NewColumn() {
    auto* column = new QGridLayout;
    column->setVerticalSpacing(gap);
    column->setHorizontalSpacing(0); // the gap is a part of the captions' column
    column->setColumnStretch(1, 1);
    return column;
}

// True when the control is tall, or is a box that holds a tall one.
bool HoldsTall(std::span<const DialogControl> controls, size_t start) {
    int depth = 0;
    for (size_t i = start; i < controls.size() && (i == start || depth > 0); i++) {
        if (IsTall(controls[i].kind)) {
            return true;
        }
        depth += controls[i].kind == ControlKind::End ? -1 : IsBox(controls[i].kind) ? 1 : 0;
    }
    return false;
}

// The box that the control opens inside the outer one. The number is one that no box has yet.
Box OpenBox(const Box& outer, DialogWidget& control, int number) {
    const bool inLane = outer.column != nullptr && control.caption == nullptr;
    Box box = {.radioGroup = control.kind == ControlKind::Group ? number : outer.radioGroup,
               .lane = inLane ? outer.lane : number,
               .indent = inLane ? outer.indent : 0};
    if (control.kind == ControlKind::Row || control.kind == ControlKind::ButtonRow) {
        box.row = new QHBoxLayout;
        box.row->setSpacing(captionGap);
        box.holdsClosingButtons = control.kind == ControlKind::ButtonRow;
        if (box.holdsClosingButtons) {
            box.row->setContentsMargins(0, gap, 0, 0);
            box.row->addStretch(1);
        }
        return box;
    }
    box.column = NewColumn();
    if (control.kind == ControlKind::Group) {
        const int title = control.text.empty() ? 0 : control.widget->fontMetrics().height() + 4;
        box.column->setContentsMargins(groupMargin, groupMargin + title, groupMargin, groupMargin);
        box.indent += groupMargin + 1;
        control.widget->setLayout(box.column);
        control.widget->setContentsMargins(1, 1, 1, 1);
    }
    return box;
}

void FinishBoxes(std::span<const Box> boxes) {
    std::map<int, int> captionsEnd; // of each lane
    for (const Box& box : boxes) {
        if (box.captionWidth > 0) {
            captionsEnd[box.lane] = std::max(captionsEnd[box.lane], box.indent + box.captionWidth);
        }
    }
    for (const Box& box : boxes) {
        if (box.captionWidth > 0) {
            box.column->setColumnMinimumWidth(0, captionsEnd[box.lane] - box.indent + captionGap);
        }
        if (box.column != nullptr && !box.tall) {
            box.column->setRowStretch(box.lines, 1);
        }
        if (box.row != nullptr && !box.grows && !box.holdsClosingButtons) {
            box.row->addStretch(1);
        }
    }
}

void LayOutInBoxes(DialogState& state, std::span<const DialogControl> controls) {
    std::vector<Box> boxes = {{.column = NewColumn()}};
    std::vector<size_t> open = {0};
    QGridLayout* whole = boxes[0].column;
    whole->setContentsMargins(margin, margin, margin, margin);
    state.window->setLayout(whole);

    for (size_t i = 0; i < controls.size(); i++) {
        DialogWidget& control = state.controls[i];
        if (control.kind == ControlKind::End) {
            open.resize(std::max<size_t>(open.size() - 1, 1));
            continue;
        }
        const size_t outer = open.back();
        QLayout* layout = nullptr;
        if (IsBox(control.kind)) {
            open.push_back(boxes.size());
            boxes.push_back(OpenBox(boxes[outer], control, static_cast<int>(boxes.size())));
            const Box& inner = boxes.back();
            layout = inner.row != nullptr ? static_cast<QLayout*>(inner.row) : inner.column;
        } else {
            SetUsualSize(*control.widget, controls[i]);
            control.radioGroup = boxes[outer].radioGroup;
            control.widget->setProperty("closes", boxes[outer].holdsClosingButtons);
        }
        const bool tall = HoldsTall(controls, i);
        if (boxes[outer].row != nullptr) {
            AddToRow(boxes[outer], control.caption, control.widget, layout, Grows(controls[i]),
                     tall);
        } else {
            AddToColumn(boxes[outer], control.caption, control.widget, layout, tall);
        }
    }
    FinishBoxes(boxes);
    // Leaves room for the title.
    const int titleWidth =
        state.window->fontMetrics().horizontalAdvance(state.window->windowTitle());
    whole->addItem(new QSpacerItem(std::max(leastWidth, titleWidth + leastWidth / 2), 0,
                                   QSizePolicy::Minimum, QSizePolicy::Fixed),
                   0, 0, 1, 2);
    // Without anything that could use more room, the window fits its content.
    whole->setSizeConstraint(boxes[0].tall ? QLayout::SetMinimumSize : QLayout::SetFixedSize);
}

void LayOutAtPlaces(DialogState& state, const DialogDescription& description) {
    const QFontMetricsF letters(state.window->font());
    constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    const double unitX = letters.horizontalAdvance(alphabet) / 52 / 4;
    const double unitY = letters.height() / 8;
    const auto pixels = [&](const DialogPlace& place) {
        return QRectF(place.x * unitX, place.y * unitY, place.width * unitX, place.height * unitY)
            .toRect();
    };

    for (size_t i = 0; i < description.controls.size(); i++) {
        DialogWidget& control = state.controls[i];
        delete control.caption; // placed controls have labels of their own
        control.caption = nullptr;
        if (control.widget == nullptr) {
            continue;
        }
        const QRect place = pixels(description.controls[i].place);
        control.widget->setParent(state.window);
        control.widget->setGeometry(place);

        // Radios belong to the smallest frame around them.
        int smallest = 0;
        for (size_t g = 0; g < description.controls.size(); g++) {
            const QRect frame = pixels(description.controls[g].place);
            if (description.controls[g].kind == ControlKind::Group && frame.contains(place) &&
                (smallest == 0 || frame.width() * frame.height() < smallest)) {
                smallest = frame.width() * frame.height();
                control.radioGroup = static_cast<int>(g) + 1;
            }
        }
    }
    for (const DialogWidget& control : state.controls) {
        if (control.kind == ControlKind::Group) {
            control.widget->lower();
        }
    }
    state.window->setFixedSize(pixels({0, 0, description.width, description.height}).size());
}

// The row of closing buttons at the end of a dialog. Null: there is none.
QLayout* TakeClosingButtons(QLayout& whole) {
    for (int i = whole.count() - 1; i >= 0; i--) {
        QLayout* row = whole.itemAt(i)->layout();
        for (int k = 0; row != nullptr && k < row->count(); k++) {
            const QWidget* widget = row->itemAt(k)->widget();
            if (widget != nullptr && widget->property("closes").toBool()) {
                return whole.takeAt(i)->layout();
            }
        }
    }
    return nullptr;
}

// Another ground for the controls that have places. They keep these, and their order.
void MovePlacedControls(QWidget& window, QWidget& ground) {
    ground.setFixedSize(window.size());
    const QObjectList children = window.children();
    for (QObject* child : children) {
        if (auto* control = qobject_cast<QWidget*>(child)) {
            const QRect place = control->geometry();
            const bool isHidden = control->isHidden();
            control->setParent(&ground);
            control->setGeometry(place);
            control->setVisible(!isHidden);
        }
    }
}

// Lets the wheel scroll the dialog also where the pointer meets a number, which would change
// unseen. One that has the keyboard takes it.
class WheelGuard : public QObject {
public:
    explicit WheelGuard(QWidget& content) : QObject(&content) {
        for (QWidget* control : content.findChildren<QWidget*>()) {
            if (qobject_cast<QAbstractSpinBox*>(control) != nullptr ||
                qobject_cast<QComboBox*>(control) != nullptr ||
                qobject_cast<QSlider*>(control) != nullptr) {
                control->setFocusPolicy(Qt::StrongFocus); // not by the wheel
                control->installEventFilter(this);
            }
        }
    }

    bool eventFilter(QObject* control, QEvent* event) override {
        const bool isStray =
            event->type() == QEvent::Wheel && !static_cast<QWidget*>(control)->hasFocus();
        if (isStray) {
            event->ignore(); // so what lies around it gets the event
        }
        return isStray;
    }
};

// All but the closing buttons, which stay in view.
void LetContentScroll(QWidget& window) {
    QWidget* focused = window.focusWidget(); // it loses the keyboard when it gets another parent
    auto* content = new QWidget;
    QLayout* buttons = nullptr;
    if (QLayout* whole = window.layout()) {
        buttons = TakeClosingButtons(*whole);
        whole->setSizeConstraint(QLayout::SetMinimumSize);
        content->setLayout(whole);
    } else {
        MovePlacedControls(window, *content);
    }
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setWidget(content);
    window.setMinimumSize(0, 0); // the layout had set them
    window.setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    auto* outer = new QVBoxLayout(&window);
    outer->setContentsMargins(0, 0, 0, 0);
    outer->setSpacing(0);
    outer->addWidget(area, 1);
    if (buttons != nullptr) {
        buttons->setContentsMargins(margin, gap, margin, margin);
        outer->addLayout(buttons);
    }
    content->show();
    new WheelGuard(*content);
    if (focused != nullptr) {
        focused->setFocus(Qt::TabFocusReason);
    }
}

} // namespace

void LayOutDialog(DialogState& state, const DialogDescription& description) {
    if (description.width > 0 && description.height > 0) {
        LayOutAtPlaces(state, description);
    } else {
        LayOutInBoxes(state, description.controls);
    }
}

void FitDialog(QWidget& window) {
    QSize size = window.size(), least = size;
    if (QLayout* layout = window.layout()) {
        // Qt's adjustSize would stop at two thirds of the screen.
        layout->activate();
        size = layout->totalSizeHint();
        if (layout->hasHeightForWidth()) {
            size.setHeight(layout->totalHeightForWidth(size.width()));
        }
        const bool isFixed = layout->sizeConstraint() == QLayout::SetFixedSize;
        least = isFixed ? size : layout->totalMinimumSize();
    }
    const QSize room = RoomForDialog(window);
    if (least.height() > room.height() || least.width() > room.width()) {
        LetContentScroll(window);
        const int bar = window.style()->pixelMetric(QStyle::PM_ScrollBarExtent);
        size += QSize(bar, least.width() > room.width() ? bar : 0);
    }
    window.resize(size.boundedTo(room));
}

QSize RoomForDialog(const QWidget& window) {
    const int title = window.style()->pixelMetric(QStyle::PM_TitleBarHeight);
    return window.screen()->availableSize() - QSize(0, title);
}

void KeepOnScreen(QWidget& window) {
    const QRect screen = window.screen()->availableGeometry();
    const QSize room = RoomForDialog(window);
    const int top = screen.y() + screen.height() - room.height();
    window.move(
        std::clamp(window.x(), screen.x(), screen.x() + std::max(room.width() - window.width(), 0)),
        std::clamp(window.y(), screen.y(), top + std::max(room.height() - window.height(), 0)));
}

void DialogWindow::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    const bool isFixed = layout() != nullptr && layout()->sizeConstraint() == QLayout::SetFixedSize;
    if (isVisible() && isFixed && event->size().height() > RoomForDialog(*this).height()) {
        QTimer::singleShot(0, this, [this] {
            FitDialog(*this);
            KeepOnScreen(*this);
        });
    }
}
