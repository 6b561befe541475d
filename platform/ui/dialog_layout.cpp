#include "platform/ui/dialog_state.h"

#include <QtWidgets/QGridLayout>
#include <QtWidgets/QGroupBox>

namespace {

constexpr int margin = 16;
constexpr int gap = 8;
constexpr int columnGap = 16;

bool IsTall(ControlKind kind) {
    return kind == ControlKind::TextBox || kind == ControlKind::List || kind == ControlKind::Tree ||
           kind == ControlKind::Picture;
}

int UsualLines(ControlKind kind) {
    return kind == ControlKind::TextBox ? 6 : 12;
}

void SetUsualSize(QWidget& widget, const DialogControl& control) {
    const QFontMetrics letters = widget.fontMetrics();
    const int letterWidth = letters.averageCharWidth();
    if (IsTall(control.kind)) {
        const int lines = control.lines > 0 ? control.lines : UsualLines(control.kind);
        const int height = lines * letters.lineSpacing() + 2 * gap;
        widget.setMinimumHeight(height);
        widget.setMinimumWidth(control.kind == ControlKind::Picture ? height : 36 * letterWidth);
    } else if (control.kind == ControlKind::Edit) {
        widget.setMinimumWidth(20 * letterWidth);
    } else if (control.kind == ControlKind::Slider || control.kind == ControlKind::Progress) {
        widget.setMinimumWidth(24 * letterWidth);
    }
}

// An open Group, Row or Column. A column has captions on the left and fields on the right.
struct Box {
    QGridLayout* column = nullptr;
    QBoxLayout* row = nullptr;
    int lines = 0;      // used of the column
    bool tall = false;  // holds something that takes spare height
    int radioGroup = 0; // of the radios in it
};

void FinishBox(const Box& box) {
    if (box.column != nullptr && !box.tall) {
        box.column->setRowStretch(box.lines, 1);
    }
}

void AddToRow(Box& box, QWidget* caption, QWidget* widget, QLayout* layout, bool grows) {
    if (caption != nullptr) {
        box.row->addWidget(caption);
    }
    if (widget != nullptr) {
        box.row->addWidget(widget, grows ? 1 : 0);
    } else {
        box.row->addLayout(static_cast<QBoxLayout*>(layout), grows ? 1 : 0);
    }
}

void AddToColumn(Box& box, QWidget* caption, QWidget* widget, QLayout* layout, bool tall) {
    const bool beside = caption != nullptr && !tall;
    if (caption != nullptr) {
        box.column->addWidget(caption, box.lines, 0, 1, beside ? 1 : 2);
        if (!beside) {
            box.lines++;
        }
    }
    const int first = beside ? 1 : 0;
    if (widget != nullptr) {
        box.column->addWidget(widget, box.lines, first, 1, 2 - first);
    } else {
        box.column->addLayout(layout, box.lines, first, 1, 2 - first);
    }
    if (tall) {
        box.column->setRowStretch(box.lines, 1);
        box.tall = true;
    }
    box.lines++;
}

QGridLayout* NewColumn() {
    auto* column = new QGridLayout;
    column->setVerticalSpacing(gap);
    column->setHorizontalSpacing(gap);
    column->setColumnStretch(1, 1);
    return column;
}

// True when the box that starts behind the index holds a tall control.
bool HoldsTall(std::span<const DialogControl> controls, size_t start) {
    int depth = 1;
    for (size_t i = start + 1; i < controls.size() && depth > 0; i++) {
        const ControlKind kind = controls[i].kind;
        if (IsTall(kind)) {
            return true;
        }
        depth += kind == ControlKind::End ? -1
                 : kind == ControlKind::Group || kind == ControlKind::Row ||
                         kind == ControlKind::Column || kind == ControlKind::ButtonRow
                     ? 1
                     : 0;
    }
    return false;
}

void LayOutInBoxes(DialogState& state, std::span<const DialogControl> controls) {
    std::vector<Box> boxes(1);
    boxes[0].column = NewColumn();
    boxes[0].column->setContentsMargins(margin, margin, margin, margin);
    state.window->setLayout(boxes[0].column);
    int radioGroups = 0;

    const auto add = [&](DialogWidget& control, QLayout* layout, bool grows, bool tall) {
        Box& box = boxes.back();
        if (box.row != nullptr) {
            AddToRow(box, control.caption, control.widget, layout, grows);
        } else {
            AddToColumn(box, control.caption, control.widget, layout, tall);
        }
    };

    for (size_t i = 0; i < controls.size(); i++) {
        DialogWidget& control = state.controls[i];
        switch (control.kind) {
            case ControlKind::Group: {
                QGridLayout* column = NewColumn();
                control.widget->setLayout(column);
                add(control, nullptr, true, HoldsTall(controls, i));
                boxes.push_back({.column = column, .radioGroup = ++radioGroups});
                break;
            }
            case ControlKind::Column: {
                QGridLayout* column = NewColumn();
                add(control, column, HoldsTall(controls, i), HoldsTall(controls, i));
                boxes.push_back({.column = column, .radioGroup = boxes.back().radioGroup});
                break;
            }
            case ControlKind::Row:
            case ControlKind::ButtonRow: {
                auto* row = new QHBoxLayout;
                row->setSpacing(control.kind == ControlKind::Row ? columnGap : gap);
                add(control, row, true, HoldsTall(controls, i));
                if (control.kind == ControlKind::ButtonRow) {
                    row->setContentsMargins(0, gap, 0, 0);
                    row->addStretch(1);
                }
                boxes.push_back({.row = row, .radioGroup = boxes.back().radioGroup});
                break;
            }
            case ControlKind::End:
                if (boxes.size() > 1) {
                    FinishBox(boxes.back());
                    boxes.pop_back();
                }
                break;
            default: {
                SetUsualSize(*control.widget, controls[i]);
                control.radioGroup = boxes.back().radioGroup;
                const bool grows = control.caption != nullptr || IsTall(control.kind) ||
                                   control.kind == ControlKind::Edit;
                add(control, nullptr, grows, IsTall(control.kind));
            }
        }
    }
    for (size_t i = 1; i < boxes.size(); i++) {
        FinishBox(boxes[i]);
    }
    // Without anything that could use more room, the window fits its content.
    state.window->layout()->setSizeConstraint(boxes[0].tall ? QLayout::SetDefaultConstraint
                                                            : QLayout::SetFixedSize);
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

} // namespace

void LayOutDialog(DialogState& state, const DialogDescription& description) {
    if (description.width > 0 && description.height > 0) {
        LayOutAtPlaces(state, description);
    } else {
        LayOutInBoxes(state, description.controls);
    }
}
