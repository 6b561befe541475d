#pragma once

// Between Qt's values and those of the interface. For this folder's sources only.

#include "platform/ui/look.h"
#include "platform/ui/rgba_picture.h"

#include <QtCore/QString>
#include <QtGui/QIcon>
#include <QtGui/QImage>

#include <string>
#include <string_view>

class QWheelEvent;

QString ToQt(std::string_view text);
std::string FromQt(const QString& text);
// Text for menus and buttons, where Qt takes a single & for a mark.
QString ToQtLabel(std::string_view text);
// The same, cut in the middle where a menu would grow too wide for a small screen.
QString ToQtMenuItem(std::string_view text);
// Where a word is longer than this, it may go on in the next line.
QString WithBreaksInWords(QString text, int longestWord);
constexpr QChar breakInWord(0x200b);

// An empty picture when the sizes and the pixels don't fit together.
QImage ToQt(const RgbaPicture& picture);
RgbaPicture FromQt(const QImage& image);

inline QColor ToQt(RgbColour colour) {
    return {colour.red, colour.green, colour.blue};
}

// One of icons.h, drawn with this ink; no icon for an empty name. It fills this share of its place.
QIcon NamedIcon(std::string_view name, RgbColour ink, double share = 1);

// Away from the user is positive.
float WheelNotches(const QWheelEvent& event);
