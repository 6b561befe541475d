#pragma once

// The look of all windows. For this folder's sources only.

#include <QtGui/QColor>

class QApplication;

void ApplyTheme(QApplication& application, const QColor& accent);
