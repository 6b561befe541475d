#include "platform/ui/theme.h"

#include <QtGui/QPainter>
#include <QtGui/QPalette>
#include <QtWidgets/QApplication>
#include <QtWidgets/QProxyStyle>
#include <QtWidgets/QStyleOption>
#include <QtWidgets/QToolTip>

#include <utility>

namespace {

// Neutral greys, so that the colours of a scene are judged rightly beside them.
constexpr QColor deep(0x23, 0x24, 0x27);   // menu bar, tool bar
constexpr QColor window(0x2c, 0x2d, 0x31); // dialogs
constexpr QColor field(0x1e, 0x1f, 0x22);  // edits, lists
constexpr QColor raised(0x3b, 0x3d, 0x43); // buttons, menus
constexpr QColor hover(0x47, 0x49, 0x50);
constexpr QColor border(0x50, 0x52, 0x5a);
constexpr QColor text(0xe6, 0xe7, 0xea);
constexpr QColor muted(0xa0, 0xa2, 0xab); // headings, captions
constexpr QColor faint(0x74, 0x76, 0x7f); // what can't be used now

constexpr const char* styleSheet = R"(
QMenuBar { background: @deep; padding: 2px 4px; }
QMenuBar::item { padding: 4px 9px; border-radius: 4px; }
QMenuBar::item:selected { background: @raised; }
QMenu { background: @raised; border: 1px solid @border; padding: 4px; }
QMenu::item { padding: 4px 26px 4px 22px; border-radius: 3px; }
QMenu::item:selected { background: @accent; color: @onAccent; }
QMenu::item:disabled { color: @faint; }
QMenu::separator { height: 1px; background: @border; margin: 4px 8px; }
QMenu::indicator { width: 14px; height: 14px; margin-left: 4px; }
QLabel#menuHeading { color: @muted; padding: 5px 12px 2px 8px; }

QToolBar { background: @deep; border: none; border-bottom: 1px solid @field; padding: 3px 6px; spacing: 1px; }
QToolBar::separator { background: @border; width: 1px; margin: 4px 5px; }
QToolBar QToolButton { border: 1px solid transparent; border-radius: 4px; padding: 2px; }
QToolBar QToolButton:hover { background: @raised; }
QToolBar QToolButton:pressed { background: @hover; }
QToolBar QToolButton:checked { background: @accentDark; border-color: @accent; }
QToolTip, QLabel#tip { background: @raised; color: @text; border: 1px solid @border; padding: 4px 7px; }

QPushButton { background: @raised; border: 1px solid @border; border-radius: 4px; padding: 5px 14px; min-width: 4.2em; }
QPushButton:hover { background: @hover; }
QPushButton:pressed { background: @field; }
QPushButton:focus { border-color: @accent; }
QPushButton:default { background: @accent; border-color: @accent; color: @onAccent; }
QPushButton:default:hover { background: @accentLight; }
QPushButton:default:pressed { background: @accentDark; }
QPushButton:default:focus { border-color: @text; }
QPushButton:disabled { background: @window; color: @faint; border-color: @raised; }

QLineEdit, QPlainTextEdit, QTreeView {
    background: @field; border: 1px solid @border; border-radius: 4px;
    selection-background-color: @accent; selection-color: @onAccent;
}
QLineEdit { padding: 4px 6px; }
QPlainTextEdit { padding: 2px; }
QAbstractSpinBox QLineEdit { background: transparent; border: none; padding: 0; }
QLineEdit:focus, QPlainTextEdit:focus, QTreeView:focus { border-color: @accent; }
QLineEdit:read-only, QPlainTextEdit[readOnly="true"] { background: @window; }
QLineEdit:disabled, QPlainTextEdit:disabled { color: @faint; border-color: @raised; }

QTreeView { padding: 2px; outline: none; }
QTreeView::item { padding: 3px 4px; border: none; }
QTreeView::item:hover { background: @raised; }
QTreeView::item:selected { background: @accentDark; color: @text; }
QTreeView::item:selected:active { background: @accent; color: @onAccent; }
QHeaderView { background: @field; }
QHeaderView::section { background: @field; color: @muted; border: none; border-bottom: 1px solid @border; padding: 4px 6px; }

QGroupBox { border: 1px solid @border; border-radius: 6px; margin-top: 0.65em; padding: 0.75em 4px 2px 4px; }
QGroupBox::title { subcontrol-origin: margin; left: 10px; padding: 0 4px; color: @muted; }

QComboBox QAbstractItemView { background: @raised; border: 1px solid @border; padding: 3px; outline: none; }
QComboBox QAbstractItemView::item { padding: 4px 6px; }

QProgressBar { background: @field; border: 1px solid @border; border-radius: 4px; text-align: center; min-height: 0.9em; max-height: 0.9em; }
QProgressBar::chunk { background: @accent; border-radius: 3px; }

QSlider::groove:horizontal { background: @field; border: 1px solid @border; height: 4px; border-radius: 3px; }
QSlider::sub-page:horizontal { background: @accent; border: 1px solid @accent; height: 4px; border-radius: 3px; }
QSlider::handle:horizontal { background: @text; border: 2px solid @window; width: 12px; margin: -6px 0; border-radius: 8px; }
QSlider::handle:horizontal:hover { background: white; }
QSlider::handle:horizontal:focus { border-color: @accent; }
QSlider::handle:horizontal:disabled { background: @faint; }
QSlider::sub-page:horizontal:disabled { background: @border; border-color: @border; }

QScrollBar { background: transparent; }
QScrollBar:vertical { width: 11px; }
QScrollBar:horizontal { height: 11px; }
QScrollBar::handle { background: @border; border-radius: 4px; margin: 2px; }
QScrollBar::handle:vertical { min-height: 24px; }
QScrollBar::handle:horizontal { min-width: 24px; }
QScrollBar::handle:hover { background: @faint; }
QScrollBar::add-line, QScrollBar::sub-line { width: 0; height: 0; }
QScrollBar::add-page, QScrollBar::sub-page { background: transparent; }
)";

QColor Mixed(const QColor& a, const QColor& b, double partOfB) {
    return QColor::fromRgbF(a.redF() + (b.redF() - a.redF()) * partOfB,
                            a.greenF() + (b.greenF() - a.greenF()) * partOfB,
                            a.blueF() + (b.blueF() - a.blueF()) * partOfB);
}

// Black or white, whichever can be read on the colour.
QColor ReadableOn(const QColor& colour) {
    return qGray(colour.rgb()) > 118 ? QColor(0x10, 0x11, 0x13) : QColor(Qt::white);
}

// Draws the few things that the style sheet can't.
class Style : public QProxyStyle {
public:
    Style() : QProxyStyle("Fusion") {}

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
            DrawFrame(*option, *painter, pointedAt ? hover : raised);
            const QRect arrow = subControlRect(control, option, SC_ComboBoxArrow, widget);
            DrawArrow(*option, *painter, arrow, true);
        } else if (control == CC_SpinBox) {
            DrawFrame(*option, *painter, field);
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
            size.setHeight(std::max(size.height(), option->fontMetrics.height() + 11));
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
            default:
                return QProxyStyle::pixelMetric(metric, option, widget);
        }
    }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* result) const override {
        switch (hint) {
            case SH_EtchDisabledText:
            case SH_ComboBox_Popup:
            case SH_DialogButtonBox_ButtonsHaveIcons:
                return 0;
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
        painter.setPen(!enabled  ? raised
                       : focused ? option.palette.color(QPalette::Highlight)
                                 : border);
        painter.setBrush(enabled ? inside : window);
        painter.drawRoundedRect(QRectF(option.rect).adjusted(0.5, 0.5, -0.5, -0.5), 4, 4);
        painter.restore();
    }

    static void DrawArrow(const QStyleOption& option, QPainter& painter, const QRect& place,
                          bool down) {
        const double half = std::min(4.0, place.height() / 2.5);
        const double rise = down ? half / 2 : -half / 2;
        const QPointF middle = QRectF(place).center();
        const QPointF points[] = {middle + QPointF(-half, -rise), middle + QPointF(0, rise),
                                  middle + QPointF(half, -rise)};
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        const bool enabled = (option.state & State_Enabled) != 0;
        painter.setPen(QPen(enabled ? muted : faint, 1.5, Qt::SolidLine, Qt::RoundCap));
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
        const QColor frame = !enabled ? raised : checked ? accent : pointedAt ? muted : faint;
        painter.setPen(frame);
        painter.setBrush(checked && enabled ? accent : field);
        const double radius = round ? box.width() / 2 : 3;
        painter.drawRoundedRect(box, radius, radius);
        if (checked) {
            const QColor mark = enabled ? ReadableOn(accent) : faint;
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

QPalette Palette(const QColor& accent) {
    QPalette palette;
    palette.setColor(QPalette::Window, window);
    palette.setColor(QPalette::Base, field);
    palette.setColor(QPalette::AlternateBase, window);
    palette.setColor(QPalette::Button, raised);
    palette.setColor(QPalette::ToolTipBase, raised);
    for (const QPalette::ColorRole role :
         {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        palette.setColor(role, text);
        palette.setColor(QPalette::Disabled, role, faint);
    }
    palette.setColor(QPalette::PlaceholderText, faint);
    palette.setColor(QPalette::BrightText, Qt::white);
    palette.setColor(QPalette::Highlight, accent);
    palette.setColor(QPalette::HighlightedText, ReadableOn(accent));
    palette.setColor(QPalette::Link, Mixed(accent, text, 0.25));
    palette.setColor(QPalette::LinkVisited, Mixed(accent, text, 0.25));
    palette.setColor(QPalette::Light, border);
    palette.setColor(QPalette::Midlight, hover);
    palette.setColor(QPalette::Mid, border);
    palette.setColor(QPalette::Dark, field);
    palette.setColor(QPalette::Shadow, Qt::black);
    return palette;
}

} // namespace

void ApplyTheme(QApplication& application, const QColor& accent) {
    QString sheet = styleSheet;
    // Longer names first: "@accent" also begins "@accentDark".
    const std::pair<const char*, QColor> colours[] = {
        {"@accentDark", Mixed(accent, window, 0.55)},
        {"@accentLight", Mixed(accent, Qt::white, 0.15)},
        {"@onAccent", ReadableOn(accent)},
        {"@accent", accent},
        {"@deep", deep},
        {"@window", window},
        {"@field", field},
        {"@raised", raised},
        {"@hover", hover},
        {"@border", border},
        {"@text", text},
        {"@muted", muted},
        {"@faint", faint},
    };
    for (const auto& [name, colour] : colours) {
        sheet.replace(name, colour.name());
    }
    application.setStyle(new Style);
    application.setPalette(Palette(accent));
    QToolTip::setPalette(Palette(accent));
    application.setStyleSheet(sheet);
}
