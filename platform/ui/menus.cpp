#include "platform/ui/menus.h"
#include "platform/ui/application.h"
#include "platform/ui/qt_values.h"

#include <QtGui/QAction>
#include <QtGui/QKeyEvent>
#include <QtGui/QKeySequence>
#include <QtGui/QPainter>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>
#include <QtWidgets/QMenuBar>

namespace {

// "__Exporter________" is a heading with a line drawn in underscores.
QString HeadingText(std::string_view text) {
    const QString drawn = ToQt(text);
    qsizetype first = 0;
    qsizetype last = drawn.size();
    const auto isLine = [](QChar c) { return c == '_' || c == QChar(0x2014) || c.isSpace(); };
    while (first < last && isLine(drawn[first])) {
        first++;
    }
    while (last > first && isLine(drawn[last - 1])) {
        last--;
    }
    return drawn.mid(first, last - first);
}

constexpr const char* headingMark = "heading";

// Paints headings and the items that open sub-menus, which a style sheet can't tell from others.
// Escape in a menu of the bar gives the keyboard back at once; Qt would leave it to the bar.
// Menus that are too tall for their side of the bar scroll there; Qt would cover the bar with them.
class Menu : public QMenu {
public:
    using QMenu::QMenu;

    QSize sizeHint() const override {
        QSize size = QMenu::sizeHint();
        if (IsTooTall(size.height(), RoomBesideBar())) {
            // Qt scrolls only what is higher than the whole screen.
            size.setHeight(std::max(size.height(), screen()->size().height() + 1));
        }
        return size;
    }

protected:
    // Qt has chosen the place, and nothing is seen yet.
    void showEvent(QShowEvent* event) override {
        const QRect room = RoomBesideBar();
        setMaximumHeight(QWIDGETSIZE_MAX);
        if (IsTooTall(QMenu::sizeHint().height(), room)) {
            setMaximumHeight(room.height());
            move(std::min(room.left(), room.right() + 1 - width()), room.top());
        }
        QMenu::showEvent(event);
    }

    // It comes to the sub-menu that is open, but turns the menu under the pointer.
    void wheelEvent(QWheelEvent* event) override {
        const QPointF place = event->globalPosition();
        auto* pointed = dynamic_cast<Menu*>(QApplication::widgetAt(place.toPoint()));
        if (pointed == nullptr || pointed == this) {
            QMenu::wheelEvent(event);
            return;
        }
        QWidget* open = QApplication::activePopupWidget();
        while (open != nullptr && open != pointed) {
            open->hide();
            QWidget* next = QApplication::activePopupWidget();
            open = next != open ? next : nullptr;
        }
        QWheelEvent moved(pointed->mapFromGlobal(place), place, event->pixelDelta(),
                          event->angleDelta(), event->buttons(), event->modifiers(), event->phase(),
                          event->inverted());
        pointed->wheelEvent(&moved);
    }

    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Escape && qobject_cast<QMenuBar*>(parentWidget()) != nullptr) {
            hide();
        } else {
            QMenu::keyPressEvent(event);
        }
    }

    void paintEvent(QPaintEvent* event) override {
        QMenu::paintEvent(event);
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setClipRect(rect().adjusted(1, 1, -1, -1)); // the border stays
        for (QAction* action : actions()) {
            if (action->property(headingMark).toBool()) {
                PaintHeading(painter, *action);
            } else if (action->menu() != nullptr && action->isEnabled()) {
                PaintSubMenu(painter, *action);
            } else if (action->property(checkedMark).toBool()) {
                QRect place = actionGeometry(action);
                place.setWidth(textStart);
                NamedIcon("checked", Look::frameText).paint(&painter, place.adjusted(4, 3, -4, -3));
            }
        }
        if (!actions().empty() && HidesItemsAbove()) {
            PaintScrollArrow(painter, 1, -5);
        }
        if (!actions().empty() && HidesItemsBelow()) {
            PaintScrollArrow(painter, height() - 1 - ArrowHeight(), 5);
        }
    }

private:
    static constexpr int edge = 6;
    static constexpr int textStart = 24;
    static constexpr int textFlags = Qt::AlignVCenter | Qt::TextHideMnemonic;

    static bool IsTooTall(int height, const QRect& room) {
        return !room.isNull() && height > room.height();
    }

    // Of a menu whose title is seen in the bar: the larger part of the screen above or below the
    // bar, from the title to the right edge. Null: it opens elsewhere.
    QRect RoomBesideBar() const {
        const auto* bar = qobject_cast<const QMenuBar*>(parentWidget());
        const QRect title = bar != nullptr ? bar->actionGeometry(menuAction()) : QRect();
        if (title.isEmpty()) {
            return {};
        }
        const QRect area = bar->screen()->availableGeometry();
        const QRect place(bar->mapToGlobal(title.topLeft()), title.size());
        QRect below = area, above = area;
        below.setTopLeft({place.left(), place.bottom() + 1});
        above.setBottomLeft({place.left(), place.top() - 1});
        return below.height() >= above.height() ? below : above;
    }

    // The ends that the menu can be scrolled to lie under arrows.
    bool HidesItemsAbove() const { return actionGeometry(actions().front()).top() < 0; }
    bool HidesItemsBelow() const { return actionGeometry(actions().back()).bottom() >= height(); }

    // The arrows of the style are hard to see.
    void PaintScrollArrow(QPainter& painter, int top, double rise) const {
        const QRect place(1, top, width() - 2, ArrowHeight());
        const QPointF tip = QRectF(place).center() + QPointF(0, rise / 2);
        const QPointF arrow[] = {tip + QPointF(-5, -rise), tip, tip + QPointF(5, -rise)};
        painter.fillRect(place, ToQt(Look::menu));
        painter.setPen(QPen(ToQt(Look::frameText), 1.5, Qt::SolidLine, Qt::RoundCap));
        painter.drawPolyline(arrow, 3);
    }

    int ArrowHeight() const {
        constexpr int padding = 4; // of the style sheet
        return style()->pixelMetric(QStyle::PM_MenuScrollerHeight, nullptr, this) + padding;
    }

    void PaintHeading(QPainter& painter, QAction& action) const {
        const QRect place = actionGeometry(&action);
        QFont small = font();
        small.setPixelSize(Look::fontPoints - 2);
        small.setWeight(QFont::DemiBold);
        painter.fillRect(place, ToQt(Look::menu));
        painter.setFont(small);
        painter.setPen(ToQt(Look::frameMuted));
        QRect written;
        painter.drawText(place.adjusted(edge, 0, 0, 0), textFlags, action.text(), &written);
        const int start = written.right() + 2 * edge;
        painter.fillRect(start, place.center().y() + 1, std::max(place.right() - edge - start, 0),
                         1, ToQt(Look::menuChosen));
    }

    void PaintSubMenu(QPainter& painter, QAction& action) const {
        const QRect place = actionGeometry(&action);
        const bool chosen = activeAction() == &action;
        const SkinColours skin = ColoursOfSkin(CurrentSkin());
        painter.fillRect(place, ToQt(Look::menu));
        painter.setPen(Qt::NoPen);
        painter.setBrush(ToQt(chosen ? skin.subMenuChosen : skin.accent));
        painter.drawRoundedRect(place.adjusted(0, 1, 0, -1), 4, 4);
        painter.setFont(font());
        painter.setPen(QPen(ToQt(chosen ? Look::subMenuChosenText : Look::subMenuText), 1.5,
                            Qt::SolidLine, Qt::RoundCap));
        painter.drawText(place.adjusted(textStart, 0, 0, 0), textFlags, action.text());
        const QPointF tip(place.right() - edge - 2, QRectF(place).center().y());
        const QPointF arrow[] = {tip + QPointF(-3.5, -3.5), tip, tip + QPointF(-3.5, 3.5)};
        painter.drawPolyline(arrow, 3);
    }
};

void AddHeading(QWidget& menu, std::string_view text) {
    auto* action = new QAction(HeadingText(text).replace('&', "&&"), &menu);
    action->setSeparator(action->text().isEmpty());
    action->setProperty(headingMark, !action->isSeparator());
    action->setEnabled(action->isSeparator());
    menu.addAction(action);
}

} // namespace

QMenu* NewMenu(QWidget& parent) {
    return new Menu(&parent);
}

void AddMenuItems(QWidget& menu, std::span<const MenuItem> items,
                  const std::function<void(int command)>& command, bool shortcutsWork) {
    // One shortcut on two actions would start neither.
    std::vector<QKeySequence> taken;
    std::vector<QWidget*> menus = {&menu}; // the open menu of each level

    for (size_t i = 0; i < items.size(); i++) {
        const MenuItem& item = items[i];
        const size_t level = std::min<size_t>(std::max(item.level, 0), menus.size() - 1);
        menus.resize(level + 1);
        QWidget& parent = *menus[level];

        if (i + 1 < items.size() && items[i + 1].level > item.level) {
            auto* subMenu = new Menu(ToQtMenuItem(item.text), &parent);
            subMenu->setEnabled(item.enabled);
            parent.addAction(subMenu->menuAction());
            menus.push_back(subMenu);
            continue;
        }
        if (item.command == 0) {
            AddHeading(parent, item.text);
            continue;
        }

        auto* action = new QAction(ToQtMenuItem(item.text), &parent);
        action->setData(item.command);
        action->setEnabled(item.enabled);
        action->setProperty(checkedMark, item.checked);
        const QKeySequence shortcut(ToQt(item.shortcut), QKeySequence::PortableText);
        if (!shortcut.isEmpty()) {
            if (shortcutsWork && std::find(taken.begin(), taken.end(), shortcut) == taken.end()) {
                taken.push_back(shortcut);
                action->setShortcut(shortcut);
            } else {
                action->setText(action->text() + '\t' +
                                shortcut.toString(QKeySequence::NativeText));
            }
        }
        QObject::connect(action, &QAction::triggered, [command, number = item.command] {
            RunOnInterfaceThread([command, number] { command(number); });
        });
        parent.addAction(action);
    }
}
