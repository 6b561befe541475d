#include "platform/ui/tool_bar.h"

#include "platform/ui/application.h"
#include "platform/ui/qt_values.h"
#include "platform/ui/theme.h"

#include <QtGui/QScreen>
#include <QtGui/QWheelEvent>
#include <QtWidgets/QAbstractItemView>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QToolButton>

namespace {

constexpr int choiceWidth = 130;
constexpr int narrowestChoice = 90, widestChoice = 200;

struct BarSize {
    int height;
    int icon;
};

BarSize SizeForDesktop(int width) {
    return width > 2500 ? BarSize{36, 28} : width > 1900 ? BarSize{33, 24} : BarSize{30, 16};
}

} // namespace

// A list that is filled when it opens.
class ToolBar::Choice : public QComboBox {
public:
    std::function<std::vector<std::string>()> texts;

    void showPopup() override {
        if (texts) {
            const QString selected = currentText();
            FillChoice(*this, texts(), 0);
            setCurrentIndex(std::max(findText(selected), 0));
        }
        QComboBox::showPopup();
    }

protected:
    void wheelEvent(QWheelEvent* event) override { event->ignore(); } // it would choose unseen
};

void FillChoice(QComboBox& choice, const std::vector<std::string>& texts, int selected) {
    choice.clear();
    for (const std::string& text : texts) {
        choice.addItem(ToQt(text));
    }
    choice.setCurrentIndex(selected);
    // The list may be wider than the closed box.
    constexpr int listBorders = 24;
    choice.view()->setMinimumWidth(choice.view()->sizeHintForColumn(0) + listBorders);
}

ToolBar::ToolBar(std::span<const ToolItem> items, const MainWindowEvents& events) {
    setMovable(false);
    for (const ToolItem& item : items) {
        if (item.kind == ToolKind::Gap) {
            addSeparator();
        } else if (item.kind == ToolKind::Choice) {
            AddChoice(item, events);
        } else {
            QAction* action =
                addAction(NamedIcon(item.icon, Look::frameText), ToQtLabel(item.text));
            action->setEnabled(item.enabled);
            action->setCheckable(item.kind == ToolKind::Toggle);
            action->setChecked(item.pressed);
            connect(action, &QAction::triggered, [run = events.command, command = item.command] {
                RunOnInterfaceThread([run, command] { run(command); });
            });
            tools[item.command] = action;
        }
    }
    // The button that shows what a very narrow window has no room for.
    if (auto* more = findChild<QToolButton*>("qt_toolbar_ext_button")) {
        more->setIcon(NamedIcon("more", Look::frameText));
    }
    FitButtons();
}

void ToolBar::AddChoice(const ToolItem& item, const MainWindowEvents& events) {
    auto* choice = new Choice;
    if (events.choices) {
        choice->texts = [ask = events.choices, command = item.command] { return ask(command); };
    }
    choice->setPalette(FramePalette());
    choice->setFocusPolicy(Qt::NoFocus); // an open list has the keyboard all the same
    choice->setAccessibleName(ToQt(item.text));
    choice->setPlaceholderText(ToQt(item.text));
    choice->setEnabled(item.enabled);
    choice->setFixedWidth(choiceWidth);
    connect(choice, &QComboBox::activated, this,
            [chosen = events.choice, command = item.command](int index) {
                if (chosen) {
                    RunOnInterfaceThread([chosen, command, index] { chosen(command, index); });
                }
            });
    addWidget(choice);
    choices[item.command] = choice;
}

void ToolBar::resizeEvent(QResizeEvent* event) {
    FitButtons();
    QToolBar::resizeEvent(event);
}

void ToolBar::FitButtons() {
    constexpr int gapWidth = 7, edges = 16;
    constexpr int smallestIcon = 16, iconStep = 4, leastBorder = 4;
    const BarSize size = SizeForDesktop(screen()->size().width());
    const int buttons = std::max(static_cast<int>(tools.size()), 1);
    const int gaps = static_cast<int>(actions().size() - tools.size() - choices.size());
    const int room =
        width() - edges - gaps * gapWidth - static_cast<int>(choices.size()) * choiceWidth;
    const int height = size.height - leastBorder;
    const int side = std::clamp(room / buttons, smallestIcon + leastBorder, height + 2);
    const int icon = std::min(size.icon, (side - leastBorder) / iconStep * iconStep);
    setMinimumHeight(size.height); // the button for more opens further rows
    setIconSize({icon, icon});
    for (const auto& [command, choice] : choices) {
        const int spare = (room - side * buttons) / static_cast<int>(choices.size());
        choice->setFixedWidth(std::clamp(choiceWidth + spare, narrowestChoice, widestChoice));
    }
    for (const auto& [command, action] : tools) {
        if (!action->icon().isNull()) {
            widgetForAction(action)->setFixedSize(side, height);
        }
    }
}
