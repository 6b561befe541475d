#include "platform/ui/viewport.h"
#include "platform/ui/key_numbers.h"
#include "platform/ui/qt_values.h"

#include <QtGui/QGuiApplication>
#include <QtGui/QKeyEvent>

#include <cmath>

namespace {

constexpr int firstX11KeyCode = 8; // X11's key codes are the scan codes moved by this
constexpr unsigned x11CapsLock = 2;
constexpr unsigned x11LevelShift = 0xfe03; // what the right Alt key is on most keyboards of Europe
constexpr unsigned x11PadChord = 1 | 4 | 16; // Shift, Ctrl and Num Lock

constexpr std::pair<Qt::MouseButton, MouseButton> mouseButtons[] = {
    {Qt::LeftButton, MouseButton::Left},       {Qt::RightButton, MouseButton::Right},
    {Qt::MiddleButton, MouseButton::Middle},   {Qt::BackButton, MouseButton::Back},
    {Qt::ForwardButton, MouseButton::Forward},
};

int ScanCodeOf(const QKeyEvent& event) {
    const bool x11 = event.nativeScanCode() >= firstX11KeyCode;
    return x11 ? static_cast<int>(event.nativeScanCode()) - firstX11KeyCode : 0;
}

// Qt rounds a widget's position to points, but not that in its window.
QPointF ExactPosition(const QSinglePointEvent& event) {
    const QPointF inWindow = event.scenePosition();
    return event.position().toPoint() + (inWindow - inWindow.toPoint());
}

} // namespace

Viewport::Viewport(MainWindowEvents& events, KeyTable& keys, std::function<void()> damaged)
    : events(events), keys(keys), damaged(std::move(damaged)) {
    // A native window of its own that Qt never paints.
    setAttribute(Qt::WA_NativeWindow);
    setAttribute(Qt::WA_DontCreateNativeAncestors);
    setAttribute(Qt::WA_PaintOnScreen);
    setAttribute(Qt::WA_NoSystemBackground);
    setAttribute(Qt::WA_OpaquePaintEvent);
    SetTextInput(false);
    setFocusPolicy(Qt::StrongFocus);
    setMouseTracking(true);
    setMinimumSize(64, 64);
}

void Viewport::SetTextInput(bool isWanted) {
    // Qt's own method only joins dead keys with letters. Others keep letters to compose text.
    const bool takesLetters =
        qEnvironmentVariable("QT_IM_MODULE", "compose") != QLatin1String("compose") ||
        qEnvironmentVariableIsSet("QT_IM_MODULES");
    const bool isOn = isWanted || !takesLetters;
    if (testAttribute(Qt::WA_InputMethodEnabled) != isOn) {
        setAttribute(Qt::WA_InputMethodEnabled, isOn);
    }
}

int Viewport::PixelWidth() const {
    return static_cast<int>(std::lround(width() * devicePixelRatioF()));
}

int Viewport::PixelHeight() const {
    return static_cast<int>(std::lround(height() * devicePixelRatioF()));
}

QPoint Viewport::PixelAt(const QPointF& points) const {
    // A pixel that was divided by the scale must come out as itself again.
    constexpr double roundingError = 0.01;
    const QPointF pixel = points * devicePixelRatioF();
    return {static_cast<int>(std::floor(pixel.x() + roundingError)),
            static_cast<int>(std::floor(pixel.y() + roundingError))};
}

bool Viewport::IsRepeated(const QKeyEvent& event) const {
    return event.isAutoRepeat() ||
           (event.type() == QEvent::KeyPress && heldPlace != 0 && ScanCodeOf(event) == heldPlace);
}

bool Viewport::TakePress(const QKeyEvent& event) {
    const bool isNew = !IsRepeated(event);
    heldPlace = ScanCodeOf(event);
    return isNew;
}

KeyEvent Viewport::Translate(const QKeyEvent& event) {
    KeyEvent result;
    result.scanCode = ScanCodeOf(event);
    result.down = event.type() == QEvent::KeyPress;
    result.repeated = IsRepeated(event);
    if (!result.down && !result.repeated && result.scanCode == heldPlace) {
        heldPlace = 0;
    }
    result.key =
        KeyNumber({.symbol = event.nativeVirtualKey(),
                   .scanCode = result.scanCode,
                   .qtKey = event.key(),
                   .meansPadDigit = (event.nativeModifiers() & x11PadChord) == x11PadChord});
    // Another modifier may have changed the symbol since the press; the key is the same.
    if (result.scanCode > 0 && result.scanCode < static_cast<int>(numberOfPlace.size())) {
        int& number = numberOfPlace[result.scanCode];
        if (result.down) {
            number = result.key;
        } else if (number != 0) {
            result.key = number;
        }
    }
    if (result.key == Key::RightAlt) {
        isRightAltUntold = event.nativeVirtualKey() == x11LevelShift;
    }
    // The system tells the lock's state before the event.
    result.capsLockOn = (event.nativeModifiers() & x11CapsLock) != 0;
    if (result.key == Key::CapsLock && result.down && !result.repeated) {
        result.capsLockOn = !result.capsLockOn;
    }
    if (result.down) {
        result.text = event.text().toStdU32String();
    }
    return result;
}

void Viewport::WatchKey(const QKeyEvent& event) {
    if (event.isAutoRepeat()) {
        return;
    }
    KeyEvent key = Translate(event);
    if (!key.down || IsModifier(key.key)) {
        key.text.clear();
        ApplyKeyEvent(keys, key);
    }
}

// The release of a modifier goes unseen when the desktop takes the key combination, when another
// program has the keyboard, and between the moment in which a dialog blocks the window and that in
// which it gets the keyboard.
void Viewport::ReleaseLostModifiers(Qt::KeyboardModifiers held) {
    const struct {
        bool held;
        int left;
        int right;
    } modifiers[] = {
        {held.testFlag(Qt::ShiftModifier), Key::LeftShift, Key::RightShift},
        {held.testFlag(Qt::ControlModifier), Key::LeftCtrl, Key::RightCtrl},
        {(held & (Qt::AltModifier | Qt::GroupSwitchModifier)) != 0, Key::LeftAlt, Key::RightAlt},
    };
    for (const auto& modifier : modifiers) {
        for (const int key : {modifier.left, modifier.right}) {
            if (!modifier.held && keys.keyStates[key] != 0 &&
                !(key == Key::RightAlt && isRightAltUntold)) {
                ApplyKeyEvent(keys, {.key = key, .capsLockOn = keys.capsLockOn});
            }
        }
    }
}

void Viewport::SendKey(const KeyEvent& event) {
    ApplyKeyEvent(keys, event);
    if (events.key) {
        events.key(event);
    }
}

void Viewport::keyPressEvent(QKeyEvent* event) {
    const KeyEvent key = Translate(*event);
    heldPlace = key.scanCode;
    if (!IsModifier(key.key)) {
        ReleaseLostModifiers(event->modifiers());
    }
    SendKey(key);
}

void Viewport::keyReleaseEvent(QKeyEvent* event) {
    if (!event->isAutoRepeat()) {
        SendKey(Translate(*event));
    }
}

void Viewport::inputMethodEvent(QInputMethodEvent* event) {
    if (!event->commitString().isEmpty()) {
        SendKey({.down = true,
                 .capsLockOn = keys.capsLockOn,
                 .text = event->commitString().toStdU32String()});
    }
    event->accept();
}

void Viewport::focusInEvent(QFocusEvent* event) {
    ReleaseLostModifiers(QGuiApplication::queryKeyboardModifiers());
    QWidget::focusInEvent(event);
}

void Viewport::focusOutEvent(QFocusEvent* event) {
    // Commands chosen from a menu look at the modifiers that are held.
    ReleaseKeys(keys, false);
    heldPlace = 0;
    ReleaseLostButtons({}, mapFromGlobal(QPointF(QCursor::pos())));
    QWidget::focusOutEvent(event);
}

void Viewport::SendMouse(MouseEvent event, const QPointF& position) {
    event.x = PixelAt(position).x();
    event.y = PixelAt(position).y();
    if (events.mouse) {
        events.mouse(event);
    }
}

void Viewport::SendButton(MouseAction action, Qt::MouseButton button, const QPointF& position,
                          bool doubleClick) {
    for (const auto& [qtButton, ownButton] : mouseButtons) {
        if (qtButton == button) {
            pressedButtons.setFlag(button, action == MouseAction::Press);
            SendMouse({.action = action, .button = ownButton, .doubleClick = doubleClick},
                      position);
        }
    }
}

// A menu or dialog that opens while a button is held gets its release.
void Viewport::ReleaseLostButtons(Qt::MouseButtons held, const QPointF& position) {
    for (const auto& [button, ownButton] : mouseButtons) {
        if (pressedButtons.testFlag(button) && !held.testFlag(button)) {
            SendButton(MouseAction::Release, button, position);
        }
    }
}

void Viewport::mouseMoveEvent(QMouseEvent* event) {
    ReleaseLostModifiers(event->modifiers());
    ReleaseLostButtons(event->buttons(), ExactPosition(*event));
    SendMouse({.action = MouseAction::Move}, ExactPosition(*event));
}

void Viewport::mousePressEvent(QMouseEvent* event) {
    ReleaseLostModifiers(event->modifiers());
    SendButton(MouseAction::Press, event->button(), ExactPosition(*event));
}

void Viewport::mouseDoubleClickEvent(QMouseEvent* event) {
    SendButton(MouseAction::Press, event->button(), ExactPosition(*event), true);
}

void Viewport::mouseReleaseEvent(QMouseEvent* event) {
    if (pressedButtons.testFlag(event->button())) {
        SendButton(MouseAction::Release, event->button(), ExactPosition(*event));
    }
}

void Viewport::wheelEvent(QWheelEvent* event) {
    ReleaseLostModifiers(event->modifiers());
    const float notches = WheelNotches(*event);
    if (notches != 0) {
        SendMouse({.action = MouseAction::Wheel, .wheel = notches}, ExactPosition(*event));
    }
}

// Also when a dialog closes and the pointer rests.
void Viewport::enterEvent(QEnterEvent* event) {
    SendMouse({.action = MouseAction::Move}, event->position());
}

void Viewport::leaveEvent(QEvent*) {
    SendMouse({.action = MouseAction::Leave}, mapFromGlobal(QPointF(QCursor::pos())));
}
