#pragma once

// The part of the main window that the GPU draws into. It turns Qt's events into the interface's.
// For this folder's sources only.

#include "platform/ui/main_window.h"

#include <QtWidgets/QWidget>

class Viewport : public QWidget {
public:
    Viewport(MainWindowEvents& events, KeyTable& keys, std::function<void()> damaged);

    void SetTextInput(bool isWanted); // see MainWindow
    // Keeps the key table true while another window or a menu of the program has the keyboard.
    void WatchKey(const QKeyEvent& event);
    int PixelWidth() const;
    int PixelHeight() const;
    QPoint PixelAt(const QPointF& points) const;

    QPaintEngine* paintEngine() const override { return nullptr; }

    // Qt takes repetitions that come without releases for new presses.
    bool IsRepeated(const QKeyEvent& event) const;
    // For a press that goes no further. False: it is a repetition, as those that follow will be.
    bool TakePress(const QKeyEvent& event);

protected:
    void paintEvent(QPaintEvent*) override { damaged(); }
    void resizeEvent(QResizeEvent*) override { damaged(); }
    bool focusNextPrevChild(bool) override { return false; } // Tab is a key like others
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    KeyEvent Translate(const QKeyEvent& event);
    void ReleaseLostModifiers(Qt::KeyboardModifiers held);
    void SendKey(const KeyEvent& event);
    void SendMouse(MouseEvent event, const QPointF& position);
    void SendButton(MouseAction action, Qt::MouseButton button, const QPointF& position,
                    bool doubleClick = false);
    void ReleaseLostButtons(Qt::MouseButtons held, const QPointF& position);

    MainWindowEvents& events;
    KeyTable& keys;
    std::function<void()> damaged;
    std::array<int, 256> numberOfPlace{}; // the key number of the last press of each scan code
    int heldPlace = 0;                    // the scan code of the key that may repeat; 0: none
    bool isRightAltUntold = false;        // it is a level key, which Qt's modifiers leave out
    Qt::MouseButtons pressedButtons;
};
