#pragma once

// Gives all windows the look of look.h. For this folder's sources only.

class QApplication;
class QFont;
class QPalette;

// Style, font and colours; once, at the start.
void ApplyTheme(QApplication& application);
// Again when the skin changes.
void ApplyColours(QApplication& application);

// For controls that stand on the dark frame.
QPalette FramePalette();
QFont CodeFont();
