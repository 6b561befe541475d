#include "platform/ui/dialog_state.h"

#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QLabel>
#include <QtWidgets/QScrollArea>

namespace {

// What a screen of 1,366 x 768 leaves beside its panel and the window's title.
constexpr QSize largestDialog(1340, 700);

struct PlacedWidget {
    std::string name;
    QWidget* widget;
    const QWidget* ground; // the window, or what scrolls in it
    QRect place;
};

bool IsCut(const QWidget& widget) {
    const auto* label = dynamic_cast<const QLabel*>(&widget);
    if (label != nullptr && label->wordWrap()) {
        return label->heightForWidth(label->width()) > label->height();
    }
    const bool hasText =
        label != nullptr || dynamic_cast<const QAbstractButton*>(&widget) != nullptr;
    return hasText && (widget.sizeHint().width() > widget.width() ||
                       widget.sizeHint().height() > widget.height());
}

} // namespace

std::string Dialog::LayoutFaults() {
    QWidget& window = *state->window;
    const auto* area =
        window.findChild<QScrollArea*>(); // of a dialog that is larger than the screen
    const QWidget* content = area != nullptr ? area->widget() : nullptr;
    const QSize size =
        content != nullptr
            ? window.size() - area->size() + content->sizeHint().expandedTo(content->minimumSize())
            : window.size();
    std::vector<PlacedWidget> widgets;
    for (const DialogWidget& control : state->controls) {
        for (QWidget* widget : {control.widget, control.caption}) {
            if (widget != nullptr && widget->isVisibleTo(&window) &&
                control.kind != ControlKind::Group) {
                const QWidget* ground =
                    content != nullptr && content->isAncestorOf(widget) ? content : &window;
                widgets.push_back({'"' + control.text + "\" (" + std::to_string(control.id) + ")",
                                   widget, ground,
                                   QRect(widget->mapTo(ground, QPoint()), widget->size())});
            }
        }
    }
    std::string faults;
    if (size.width() > largestDialog.width() || size.height() > largestDialog.height()) {
        faults += "It is too large for a small screen: " + std::to_string(size.width()) + " x " +
                  std::to_string(size.height()) + ".\n";
    }
    for (size_t i = 0; i < widgets.size(); i++) {
        if (IsCut(*widgets[i].widget) || !widgets[i].ground->rect().contains(widgets[i].place)) {
            faults += widgets[i].name + " is cut.\n";
        }
        for (size_t k = 0; k < i; k++) {
            if (widgets[i].ground == widgets[k].ground &&
                widgets[i].place.intersects(widgets[k].place)) {
                faults += widgets[i].name + " overlaps " + widgets[k].name + ".\n";
            }
        }
    }
    return faults;
}
