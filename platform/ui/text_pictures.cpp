#include "platform/ui/text_pictures.h"

#include "platform/ui/qt_values.h"

#include <QtGui/QFontMetricsF>
#include <QtGui/QGuiApplication>
#include <QtGui/QPainter>

#include <algorithm>
#include <cmath>

RgbaPicture MakeTextPicture(std::string_view text, int height, int maximumWidth) {
    constexpr int probeSize = 100;
    QFont font = QGuiApplication::font();
    font.setPixelSize(probeSize);
    const double heightOfSize = QFontMetricsF(font).height() / probeSize;
    font.setPixelSize(std::max(static_cast<int>(height / heightOfSize), 1));

    const QFontMetricsF metrics(font);
    const QString line = metrics.elidedText(ToQt(text).simplified(), Qt::ElideRight, maximumWidth);
    const int width =
        std::min(static_cast<int>(std::ceil(metrics.horizontalAdvance(line))), maximumWidth);
    if (width <= 0 || height <= 0) {
        return {};
    }
    QImage image(width, height, QImage::Format_RGBA8888_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(QPointF(0, (height - metrics.height()) / 2 + metrics.ascent()), line);
    painter.end();

    RgbaPicture picture = FromQt(image);
    // White also where nothing is, so that filtering doesn't darken the edges.
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = i % 4 == 3 ? picture.pixels[i] : uint8_t{255};
    }
    return picture;
}
