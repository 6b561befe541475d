#include "platform/ui/text_pictures.h"

#include "platform/ui/qt_values.h"
#include "platform/ui/theme.h"

#include <QtGui/QFontMetricsF>
#include <QtGui/QGuiApplication>
#include <QtGui/QPainter>

#include <algorithm>
#include <cmath>

namespace {

QFont FontOf(TextStyle style) {
    const bool isSlanted = style.face == Typeface::CodeSlanted;
    QFont font = isSlanted || style.face == Typeface::Code ? CodeFont() : QGuiApplication::font();
    font.setItalic(isSlanted);
    font.setPixelSize(std::max(style.pixels, 1));
    font.setWeight(style.face == Typeface::Bold ? QFont::DemiBold : QFont::Normal);
    return font;
}

RgbaPicture Draw(const QString& line, const QFont& font, QSize size, QPointF start) {
    QImage image(size, QImage::Format_RGBA8888_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(start, line);
    painter.end();

    RgbaPicture picture = FromQt(image);
    // White also where nothing is, so that filtering doesn't darken the edges.
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = i % 4 == 3 ? picture.pixels[i] : uint8_t{255};
    }
    return picture;
}

} // namespace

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
    return Draw(line, font, {width, height},
                {0, (height - metrics.height()) / 2 + metrics.ascent()});
}

RgbaPicture MakeTextPicture(std::string_view text, TextStyle style, int maximumWidth) {
    const QFont font = FontOf(style);
    const QFontMetricsF metrics(font);
    const QString line = metrics.elidedText(
        ToQt(text), style.keepsEnd ? Qt::ElideMiddle : Qt::ElideRight, maximumWidth);
    if (line.isEmpty()) {
        return {};
    }
    // As much room above the capitals, for accents, as below them.
    const int capitals = qRound(metrics.capHeight());
    const int room = style.pixels / 3 + 1;
    const int width = static_cast<int>(std::ceil(metrics.horizontalAdvance(line)));
    return Draw(line, font, {width + 2 * textPictureMargin, capitals + 2 * room},
                QPoint(textPictureMargin, room + capitals));
}

float MeasureText(std::string_view text, TextStyle style) {
    return static_cast<float>(QFontMetricsF(FontOf(style)).horizontalAdvance(ToQt(text)));
}

size_t FirstSeenByte(std::string_view text, size_t cursor, TextStyle style, float width) {
    const float room = width - static_cast<float>(style.pixels); // the cursor needs some, too
    const auto isWithinCharacter = [&](size_t i) { return i < cursor && (text[i] & 0xC0) == 0x80; };
    size_t first = 0, end = cursor; // it lies between them
    while (first < end) {
        const size_t middle = (first + end) / 2;
        if (MeasureText(text.substr(middle, cursor - middle), style) > room) {
            first = middle + 1;
        } else {
            end = middle;
        }
    }
    while (isWithinCharacter(first)) {
        first++;
    }
    return first;
}
