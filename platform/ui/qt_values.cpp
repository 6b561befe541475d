#include "platform/ui/qt_values.h"

#include <QtGui/QFontMetrics>
#include <QtGui/QGuiApplication>
#include <QtGui/QWheelEvent>

#include <cstring>

QString ToQt(std::string_view text) {
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

std::string FromQt(const QString& text) {
    return text.toStdString();
}

QString ToQtLabel(std::string_view text) {
    return ToQt(text).replace('&', "&&");
}

QString ToQtMenuItem(std::string_view text) {
    constexpr int widest = 560; // points
    const QFontMetrics letters(QGuiApplication::font());
    return letters.elidedText(ToQt(text), Qt::ElideMiddle, widest).replace('&', "&&");
}

QString WithBreaksInWords(QString text, int longestWord) {
    int length = 0;
    for (qsizetype i = 0; i < text.size(); i++) {
        length = text[i].isSpace() ? 0 : length + 1;
        if (length > longestWord && !text[i].isLowSurrogate() && !text[i].isMark()) {
            text.insert(i++, breakInWord);
            length = 1;
        }
    }
    return text;
}

QImage ToQt(const RgbaPicture& picture) {
    if (picture.width <= 0 || picture.height <= 0 ||
        picture.pixels.size() / 4 / picture.width < static_cast<size_t>(picture.height)) {
        return {};
    }
    const QImage borrowed(picture.pixels.data(), picture.width, picture.height, picture.width * 4,
                          QImage::Format_RGBA8888);
    return borrowed.copy();
}

RgbaPicture FromQt(const QImage& image) {
    const QImage rgba = image.convertToFormat(QImage::Format_RGBA8888);
    RgbaPicture picture{rgba.width(), rgba.height(), {}};
    const size_t rowBytes = static_cast<size_t>(rgba.width()) * 4;
    picture.pixels.resize(rowBytes * rgba.height());
    for (int y = 0; y < rgba.height(); y++) {
        std::memcpy(picture.pixels.data() + rowBytes * y, rgba.constScanLine(y), rowBytes);
    }
    return picture;
}

float WheelNotches(const QWheelEvent& event) {
    constexpr float unitsPerNotch = 120;
    return static_cast<float>(event.angleDelta().y()) / unitsPerNotch;
}
