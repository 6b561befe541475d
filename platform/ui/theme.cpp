#include "platform/ui/theme.h"

#include "platform/ui/qt_values.h"

#include <QtGui/QPainter>
#include <QtGui/QPalette>
#include <QtWidgets/QApplication>
#include <QtWidgets/QProxyStyle>
#include <QtWidgets/QStyleOption>

#include <utility>

namespace {

constexpr const char* styleSheet = R"(
QMainWindow { background: @frame; }
QMenuBar { background: @menu; color: @frameText; padding: 2px 4px; }
QMenuBar::item { padding: 4px 9px; border-radius: 4px; background: transparent; }
QMenuBar::item:selected { background: @menuChosen; color: @menuChosenText; }
QMenuBar QToolButton { background: transparent; border: none; border-radius: 4px; }
QMenuBar QToolButton:hover, QMenuBar QToolButton:pressed { background: @menuChosen; }
QMenu { background: @menu; color: @frameText; border: 1px solid @frame; padding: 4px; }
QMenu::item { padding: 3px 28px 3px 24px; border-radius: 4px; }
QMenu::item:selected { background: @menuChosen; color: @menuChosenText; }
QMenu::item:disabled { background: transparent; color: @frameFaint; }
QMenu::separator { height: 1px; background: @menuChosen; margin: 4px 6px; }

QToolBar { background: @frame; border: none; padding: 0 2px; spacing: 0; }
QToolBar::separator { background: @frameRaised; width: 1px; margin: 6px 3px; }
QToolBar QToolButton { color: @frameText; border: 1px solid transparent; border-radius: 4px; padding: 0; }
QToolBar QToolButton:hover { background: @frameRaised; }
QToolBar QToolButton:pressed { background: @menu; }
QToolBar QToolButton:checked { background: @accentOnFrame; border-color: @accent; }
QToolTip, QLabel#tip { background: @frame; color: @frameText; border: 1px solid @accent; padding: 4px 8px; }

QPushButton { background: @button; border: 1px solid @border; border-radius: 4px; padding: 4px 10px; min-width: 1em; outline: none; }
QPushButton[closes="true"] { padding: 5px 14px; min-width: 3.6em; }
QPushButton:hover { background: @field; }
QPushButton:pressed { background: @card; }
QPushButton:focus { border-color: @accentDark; }
QPushButton:default { background: @accentDark; border-color: @accentDark; color: @field; }
QPushButton:default:hover { background: @accent; }
QPushButton:default:pressed { background: @accentOnFrame; }
QPushButton:default:focus { border-color: @text; }
QPushButton:disabled { background: @card; color: @faint; border-color: @line; }

QLineEdit, QPlainTextEdit, QTreeView, QListView {
    background: @field; border: 1px solid @border; border-radius: 4px;
    selection-background-color: @accentLight; selection-color: @text;
}
QLineEdit { padding: 3px 5px; }
QPlainTextEdit { padding: 2px; }
QAbstractSpinBox QLineEdit { background: transparent; border: none; padding: 0; }
QLineEdit:focus, QPlainTextEdit:focus, QTreeView:focus, QListView:focus { border-color: @accentDark; }
QLineEdit:read-only, QPlainTextEdit[readOnly="true"] { background: @information; }
QLineEdit:disabled, QPlainTextEdit:disabled, QTreeView:disabled { background: @card; color: @faint; border-color: @line; }
QAbstractSpinBox QLineEdit:disabled { background: transparent; }

QTreeView, QListView { padding: 2px; outline: none; }
QTreeView::item { padding: 3px 4px; border: none; }
QTreeView::item:hover, QListWidget::item:hover { background: @button; }
QTreeView::item:selected, QListWidget::item:selected { background: @accentLight; color: @text; }
QListWidget::item { border-radius: 4px; padding: 3px; }
QHeaderView { background: @field; }
QHeaderView::section { background: @field; color: @muted; border: none; border-bottom: 1px solid @information; padding: 4px 6px; }

QGroupBox { background: @card; border: 1px solid @line; border-radius: 6px; font-weight: 600; }
QGroupBox::title { subcontrol-origin: padding; left: 10px; top: 7px; color: @muted; }

QComboBox QAbstractItemView { border-radius: 0; padding: 3px; }
QToolBar QComboBox QAbstractItemView { background: @menu; color: @frameText; border-color: @frame; selection-background-color: @menuChosen; selection-color: @menuChosenText; }

QProgressBar { background: @button; border: 1px solid @border; border-radius: 4px; min-height: 0.7em; max-height: 0.7em; }
QProgressBar::chunk { background: @accent; border-radius: 3px; }

QSlider:horizontal { min-height: 18px; }
QSlider::groove:horizontal { background: @border; height: 4px; border-radius: 2px; }
QSlider::sub-page:horizontal { background: @accentDark; height: 4px; border-radius: 2px; }
QSlider::handle:horizontal { background: @field; border: 1px solid @faint; width: 14px; margin: -6px 0; border-radius: 8px; }
QSlider::handle:horizontal:hover, QSlider::handle:horizontal:focus { border-color: @accentDark; background: @accentLight; }
QSlider::handle:horizontal:disabled { background: @card; border-color: @line; }
QSlider::groove:horizontal:disabled, QSlider::sub-page:horizontal:disabled { background: @line; }

QScrollBar { background: transparent; }
QScrollBar:vertical { width: 11px; }
QScrollBar:horizontal { height: 11px; }
QScrollBar::handle { background: @line; border-radius: 3px; margin: 2px; }
QScrollBar::handle:vertical { min-height: 24px; }
QScrollBar::handle:horizontal { min-width: 24px; }
QScrollBar::handle:hover { background: @faint; }
QScrollBar::add-line, QScrollBar::sub-line { width: 0; height: 0; }
QScrollBar::add-page, QScrollBar::sub-page { background: transparent; }
)";

RgbColour LineColour() {
    return MixColours(Look::dialog, Look::border, 0.4f);
}

// Dark enough for white letters.
RgbColour DarkAccent() {
    return MixColours(AccentColour(), {}, 0.2f);
}

// Draws the few things that the style sheet can't.
class Style : public QProxyStyle {
public:
    Style() : QProxyStyle("Fusion") {}

    // Some desktops have fonts of their own for these.
    void polish(QWidget* widget) override {
        QProxyStyle::polish(widget);
        if (widget->inherits("QMenuBar") || widget->inherits("QMenu") ||
            widget->inherits("QToolButton")) {
            widget->setFont(QApplication::font());
        }
    }
    using QProxyStyle::polish;

    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override {
        switch (element) {
            case PE_IndicatorCheckBox:
            case PE_IndicatorRadioButton:
                DrawIndicator(*option, *painter, element == PE_IndicatorRadioButton);
                break;
            case PE_FrameFocusRect:
                painter->save();
                painter->setRenderHint(QPainter::Antialiasing);
                painter->setPen(option->palette.color(QPalette::Highlight));
                painter->drawRoundedRect(QRectF(option->rect).adjusted(0.5, 0.5, -0.5, -0.5), 3, 3);
                painter->restore();
                break;
            default:
                QProxyStyle::drawPrimitive(element, option, painter, widget);
        }
    }

    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                            QPainter* painter, const QWidget* widget) const override {
        if (control == CC_ComboBox) {
            const bool pointedAt = (option->state & State_MouseOver) != 0;
            DrawFrame(*option, *painter,
                      option->palette.color(pointedAt ? QPalette::Midlight : QPalette::Button));
            const QRect arrow = subControlRect(control, option, SC_ComboBoxArrow, widget);
            DrawArrow(*option, *painter, arrow, true);
        } else if (control == CC_SpinBox) {
            DrawFrame(*option, *painter, option->palette.color(QPalette::Base));
            for (const SubControl part : {SC_SpinBoxUp, SC_SpinBoxDown}) {
                const QRect arrow = subControlRect(control, option, part, widget);
                DrawArrow(*option, *painter, arrow, part == SC_SpinBoxDown);
            }
        } else {
            QProxyStyle::drawComplexControl(control, option, painter, widget);
        }
    }

    QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                         const QWidget* widget) const override {
        const QRect rect = QProxyStyle::subControlRect(control, option, part, widget);
        const bool text = (control == CC_ComboBox && part == SC_ComboBoxEditField) ||
                          (control == CC_SpinBox && part == SC_SpinBoxEditField);
        return text ? rect.adjusted(textInset, 0, 0, 0) : rect;
    }

    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& content,
                           const QWidget* widget) const override {
        QSize size = QProxyStyle::sizeFromContents(type, option, content, widget);
        if (type == CT_ComboBox || type == CT_SpinBox) {
            size.rwidth() += 2 * textInset;
            size.setHeight(std::max(size.height(), option->fontMetrics.height() + 10));
        }
        return size;
    }

    int pixelMetric(PixelMetric metric, const QStyleOption* option,
                    const QWidget* widget) const override {
        switch (metric) {
            case PM_IndicatorWidth:
            case PM_IndicatorHeight:
            case PM_ExclusiveIndicatorWidth:
            case PM_ExclusiveIndicatorHeight: {
                const int letterHeight = widget != nullptr ? widget->fontMetrics().ascent() : 12;
                return std::max(15, letterHeight + 2);
            }
            case PM_MenuScrollerHeight:
                return 20;
            case PM_MenuDesktopFrameWidth:
                // An open menu scrolls in its place; Qt would let it grow over the menu bar.
                if (widget != nullptr && widget->isVisible()) {
                    return QWIDGETSIZE_MAX;
                }
                return QProxyStyle::pixelMetric(metric, option, widget);
            default:
                return QProxyStyle::pixelMetric(metric, option, widget);
        }
    }

    QIcon standardIcon(StandardPixmap icon, const QStyleOption* option,
                       const QWidget* widget) const override {
        // What a menu bar or tool bar has no room for stands behind it.
        return icon == SP_ToolBarHorizontalExtensionButton
                   ? NamedIcon("more", Look::frameText)
                   : QProxyStyle::standardIcon(icon, option, widget);
    }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* result) const override {
        switch (hint) {
            case SH_EtchDisabledText:
            case SH_ComboBox_Popup:
            case SH_ItemView_ActivateItemOnSingleClick:
            case SH_DialogButtonBox_ButtonsHaveIcons:
                return 0;
            case SH_Menu_Scrollable:
                return 1;
            default:
                return QProxyStyle::styleHint(hint, option, widget, result);
        }
    }

private:
    static constexpr int textInset = 4;

    static void DrawFrame(const QStyleOption& option, QPainter& painter, const QColor& inside) {
        const bool enabled = (option.state & State_Enabled) != 0;
        const bool focused = (option.state & State_HasFocus) != 0;
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(!enabled
                           ? ToQt(LineColour())
                           : option.palette.color(focused ? QPalette::Highlight : QPalette::Mid));
        painter.setBrush(enabled ? inside : ToQt(Look::card));
        painter.drawRoundedRect(QRectF(option.rect).adjusted(0.5, 0.5, -0.5, -0.5), 4, 4);
        painter.restore();
    }

    static void DrawArrow(const QStyleOption& option, QPainter& painter, const QRect& place,
                          bool down) {
        const double half = std::min(3.5, place.height() / 2.5);
        const double rise = down ? half / 2 : -half / 2;
        const QPointF middle = QRectF(place).center();
        const QPointF points[] = {middle + QPointF(-half, -rise), middle + QPointF(0, rise),
                                  middle + QPointF(half, -rise)};
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(
            QPen(option.palette.color(QPalette::ButtonText), 1.5, Qt::SolidLine, Qt::RoundCap));
        painter.drawPolyline(points, 3);
        painter.restore();
    }

    static void DrawIndicator(const QStyleOption& option, QPainter& painter, bool round) {
        const bool enabled = (option.state & State_Enabled) != 0;
        const bool checked = (option.state & State_On) != 0;
        const bool pointedAt = (option.state & State_MouseOver) != 0;
        const QColor accent = option.palette.color(QPalette::Highlight);
        const QRectF box = QRectF(option.rect).adjusted(0.5, 0.5, -0.5, -0.5);

        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(!enabled               ? ToQt(LineColour())
                       : checked || pointedAt ? accent
                                              : ToQt(Look::faint));
        painter.setBrush(!enabled ? ToQt(Look::card) : checked ? accent : ToQt(Look::field));
        const double radius = round ? box.width() / 2 : 3;
        painter.drawRoundedRect(box, radius, radius);
        if (checked) {
            const QColor mark = ToQt(enabled ? Look::field : Look::faint);
            if (round) {
                const double inset = box.width() * 0.3;
                painter.setPen(Qt::NoPen);
                painter.setBrush(mark);
                painter.drawEllipse(box.adjusted(inset, inset, -inset, -inset));
            } else {
                const double w = box.width();
                const QPointF tick[] = {box.topLeft() + QPointF(w * 0.23, w * 0.52),
                                        box.topLeft() + QPointF(w * 0.42, w * 0.71),
                                        box.topLeft() + QPointF(w * 0.78, w * 0.3)};
                painter.setPen(QPen(mark, w * 0.13, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
                painter.setBrush(Qt::NoBrush);
                painter.drawPolyline(tick, 3);
            }
        }
        painter.restore();
    }
};

QPalette DialogPalette() {
    QPalette palette(ToQt(Look::button), ToQt(Look::dialog));
    for (const QPalette::ColorRole role :
         {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        palette.setColor(role, ToQt(Look::text));
        palette.setColor(QPalette::Disabled, role, ToQt(Look::faint));
    }
    const std::pair<QPalette::ColorRole, RgbColour> colours[] = {
        {QPalette::Base, Look::field},
        {QPalette::AlternateBase, Look::information},
        {QPalette::PlaceholderText, Look::faint},
        {QPalette::Highlight, DarkAccent()},
        {QPalette::HighlightedText, Look::field},
        {QPalette::Link, Look::link},
        {QPalette::LinkVisited, Look::link},
        {QPalette::Midlight, Look::field},
        {QPalette::Mid, Look::border}};
    for (const auto& [role, colour] : colours) {
        palette.setColor(role, ToQt(colour));
    }
    return palette;
}

} // namespace

void ApplyTheme(QApplication& application) {
    QFont font(ToQt(Look::fontFamily));
    font.setPixelSize(Look::fontPoints);
    font.setHintingPreference(QFont::PreferVerticalHinting);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    application.setStyle(new Style);
    application.setFont(font);
    application.setWindowIcon(NamedIcon("brackfen", Look::frameText));
    ApplyColours(application);
}

void ApplyColours(QApplication& application) {
    const RgbColour accent = AccentColour();
    // Longer names first: "@accent" also begins "@accentDark".
    const std::pair<const char*, RgbColour> colours[] = {
        {"@accentOnFrame", MixColours(accent, Look::frame, 0.7f)},
        {"@accentLight", MixColours(accent, Look::field, 0.65f)},
        {"@accentDark", DarkAccent()},
        {"@accent", accent},
        {"@frameRaised", Look::frameRaised},
        {"@frameText", Look::frameText},
        {"@frameFaint", Look::frameFaint},
        {"@frame", Look::frame},
        {"@menuChosenText", Look::menuChosenText},
        {"@menuChosen", Look::menuChosen},
        {"@menu", Look::menu},
        {"@card", Look::card},
        {"@information", Look::information},
        {"@button", Look::button},
        {"@field", Look::field},
        {"@border", Look::border},
        {"@line", LineColour()},
        {"@text", Look::text},
        {"@muted", Look::muted},
        {"@faint", Look::faint},
    };
    QString sheet = styleSheet;
    for (const auto& [name, colour] : colours) {
        sheet.replace(name, ToQt(colour).name());
    }
    application.setPalette(DialogPalette());
    application.setStyleSheet(sheet);
}

QPalette FramePalette() {
    QPalette palette;
    palette.setColor(QPalette::Button, ToQt(Look::frameRaised));
    palette.setColor(QPalette::Midlight, ToQt(Look::menu));
    palette.setColor(QPalette::Mid, ToQt(Look::menu));
    palette.setColor(QPalette::ButtonText, ToQt(Look::frameText));
    palette.setColor(QPalette::Text, ToQt(Look::frameText));
    return palette;
}

QFont CodeFont() {
    QFont font = QApplication::font();
    font.setFamily(ToQt(Look::codeFontFamily));
    font.setStyleHint(QFont::Monospace, font.styleStrategy());
    return font;
}
