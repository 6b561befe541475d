#include "platform/ui/splash.h"
#include "platform/ui/qt_values.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QThread>
#include <QtGui/QPainter>
#include <QtGui/QScreen>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>

namespace {

constexpr int pixelsPerPoint = 2;
constexpr int bandHeight = 76, margin = 18; // points

void WriteTexts(QPixmap& picture, std::string_view title, std::string_view note) {
    constexpr int iconSide = 48, titlePoints = 28;
    const QSize size = picture.size() / pixelsPerPoint;
    const QRect band(0, size.height() - bandHeight, size.width(), bandHeight);
    QPainter painter(&picture);
    painter.fillRect(band, ToQt(Look::frame));
    NamedIcon("brackfen", Look::frameText)
        .paint(&painter, margin, band.center().y() - iconSide / 2, iconSide, iconSide);
    const QRect texts = band.adjusted(margin + iconSide + margin / 2, 0, -margin, 0);
    QFont font = QApplication::font();
    painter.setFont(font);
    painter.setPen(ToQt(Look::frameMuted));
    painter.drawText(texts, Qt::AlignRight | Qt::AlignVCenter, ToQt(note));
    font.setPixelSize(titlePoints);
    font.setWeight(QFont::DemiBold);
    painter.setFont(font);
    painter.setPen(ToQt(Look::frameText));
    painter.drawText(texts, Qt::AlignLeft | Qt::AlignVCenter, ToQt(title));
}

} // namespace

Splash::Splash(const RgbaPicture& picture, std::string_view title, std::string_view note)
    : window(std::make_unique<QLabel>(nullptr, Qt::SplashScreen | Qt::WindowStaysOnTopHint)) {
    QPixmap shown = QPixmap::fromImage(ToQt(picture));
    shown.setDevicePixelRatio(pixelsPerPoint);
    WriteTexts(shown, title, note);
    window->setPixmap(shown);
    window->adjustSize();
    window->move(window->screen()->geometry().center() - window->rect().center());
    window->show();

    // No events are served while the program starts, so it has to be painted now.
    constexpr int longestWaitMilliseconds = 200;
    QElapsedTimer waited;
    waited.start();
    while (!window->windowHandle()->isExposed() && waited.elapsed() < longestWaitMilliseconds) {
        QThread::msleep(2);
        QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    }
    window->repaint();
}

Splash::~Splash() = default;
