#include "platform/ui/menus.h"
#include "platform/ui/application.h"
#include "platform/ui/qt_values.h"

#include <QtGui/QAction>
#include <QtGui/QKeySequence>
#include <QtWidgets/QLabel>
#include <QtWidgets/QMenu>
#include <QtWidgets/QWidgetAction>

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

void AddHeading(QWidget& menu, std::string_view text) {
    const QString heading = HeadingText(text);
    if (heading.isEmpty()) {
        auto* line = new QAction(&menu);
        line->setSeparator(true);
        menu.addAction(line);
        return;
    }
    auto* label = new QLabel(heading);
    label->setObjectName("menuHeading");
    label->setTextFormat(Qt::PlainText);
    QFont font = label->font();
    font.setPixelSize(Look::fontPoints - 1);
    font.setBold(true);
    label->setFont(font);
    auto* action = new QWidgetAction(&menu);
    action->setDefaultWidget(label);
    action->setEnabled(false);
    menu.addAction(action);
}

} // namespace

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
            auto* subMenu = new QMenu(ToQtLabel(item.text), &parent);
            subMenu->setEnabled(item.enabled);
            parent.addAction(subMenu->menuAction());
            menus.push_back(subMenu);
            continue;
        }
        if (item.command == 0) {
            AddHeading(parent, item.text);
            continue;
        }

        auto* action = new QAction(ToQtLabel(item.text), &parent);
        action->setData(item.command);
        action->setEnabled(item.enabled);
        action->setCheckable(item.checked);
        action->setChecked(item.checked);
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
