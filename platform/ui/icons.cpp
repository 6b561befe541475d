#include "platform/ui/icons.h"

#include "platform/files/files.h"
#include "platform/files/program_folders.h"
#include "platform/ui/qt_values.h"

#include <QtGui/QIconEngine>
#include <QtGui/QPainter>
#include <QtGui/QPixmapCache>
#include <QtSvg/QSvgRenderer>

namespace {

QImage DrawImage(std::string_view name, int pixels, const IconColours& colours, double opacity,
                 double share) {
    static const std::string folder = ShippedFolder() + "/icons";
    const std::optional<std::string> text =
        ReadTextFile(ResolvePathInside(folder, std::string(name) + ".svg"));
    if (!text || pixels <= 0) {
        return {};
    }
    const std::pair<const char*, RgbColour> replacements[] = {{"currentColor", colours.ink},
                                                              {"\"orange", colours.accent},
                                                              {"\"red", Look::axisX},
                                                              {"\"green", Look::axisY},
                                                              {"\"blue", Look::axisZ}};
    QByteArray drawing = QByteArray::fromStdString(*text);
    for (const auto& [word, colour] : replacements) {
        drawing.replace(word, (word[0] == '"' ? "\"" : "") + ToQt(colour).name().toLatin1());
    }
    QImage image(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    QSvgRenderer(drawing).render(
        &painter, QRectF(image.rect()).marginsRemoved(QMarginsF() + pixels * (1 - share) / 2));
    painter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
    painter.fillRect(image.rect(), QColor::fromRgbF(0, 0, 0, static_cast<float>(opacity)));
    return image;
}

// Follows the screen's scale and the skin without being told.
class IconEngine : public QIconEngine {
public:
    IconEngine(std::string_view name, RgbColour ink, double share)
        : name(name), ink(ink), share(share) {}

    QIconEngine* clone() const override { return new IconEngine(name, ink, share); }

    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
        constexpr double disabledOpacity = 0.3;
        const int pixels = std::min(size.width(), size.height());
        const bool disabled = mode == QIcon::Disabled;
        const QString key =
            ToQt(name) + ToQt(ink).name() +
            QString(" %1 %2 %3 %4").arg(share).arg(pixels).arg(disabled).arg(CurrentSkin());
        QPixmap picture;
        if (!QPixmapCache::find(key, &picture)) {
            picture = QPixmap::fromImage(
                DrawImage(name, pixels, {.ink = ink}, disabled ? disabledOpacity : 1, share));
            QPixmapCache::insert(key, picture);
        }
        return picture;
    }

    void paint(QPainter* painter, const QRect& place, QIcon::Mode mode,
               QIcon::State state) override {
        const double scale = painter->device()->devicePixelRatioF();
        QPixmap picture = pixmap(place.size() * scale, mode, state);
        picture.setDevicePixelRatio(scale);
        const QSizeF spare = QSizeF(place.size()) - picture.deviceIndependentSize();
        painter->drawPixmap(
            place.topLeft() + QPoint(qRound(spare.width() / 2), qRound(spare.height() / 2)),
            picture);
    }

private:
    std::string name;
    RgbColour ink;
    double share;
};

} // namespace

RgbaPicture DrawIcon(std::string_view name, int pixels, const IconColours& colours) {
    return FromQt(DrawImage(name, pixels, colours, 1, 1));
}

QIcon NamedIcon(std::string_view name, RgbColour ink, double share) {
    return name.empty() ? QIcon() : QIcon(new IconEngine(name, ink, share));
}
