#pragma once

// The inside of a dialog. For this folder's sources only.

#include "platform/ui/dialog.h"

#include <QtCore/QPointer>
#include <QtGui/QIcon>
#include <QtWidgets/QDialog>

class QLabel;
class QTreeWidgetItem;

struct DialogWidget {
    int id = 0;
    ControlKind kind = ControlKind::Label;
    std::string text; // as in the table
    bool sizesColumn = false;
    QWidget* widget = nullptr;           // null: the control only arranges others
    QWidget* caption = nullptr;          // null: none
    int radioGroup = 0;                  // radios with the same number exclude each other
    std::vector<QTreeWidgetItem*> items; // of lists and trees
};

// Tells that Escape or the close button was used, which doesn't close the window yet.
class DialogWindow : public QDialog {
public:
    std::function<void()> escaped;
    bool isAbandoned = false; // its state is gone
    void reject() override {
        if (!isAbandoned) {
            escaped();
        }
    }

protected:
    void resizeEvent(QResizeEvent* event) override; // rows that appear may make it too tall
};

struct DialogState {
    ~DialogState();

    QPointer<DialogWindow> window;      // null after the application's end
    std::vector<DialogWidget> controls; // as in the table
    DialogEvents events;
    std::weak_ptr<Dialog> dialog;
    bool open = false;
    bool keepOpen = false;
    int silent = 0; // above 0 while the program itself changes controls

    DialogWidget* Find(int id);
    void Report(const ControlEvent& event);
};

// Makes the control's widget, which reports to the state. dialog_controls.cpp
DialogWidget MakeControl(DialogState& state, const DialogControl& control);
// True: the text of a number edit has a point, which the user is told.
bool RefuseFraction(const DialogState& state);

// Shows a text; long ones get several lines.
void SetLabelText(QLabel& label, std::string_view text);
void SetLinkText(QLabel& link, std::string_view text);

// What shows through transparent pictures.
QBrush ChequeredBrush();

// A control that shows a picture as large as it fits.
class PictureView : public QWidget {
public:
    std::function<void(ControlAction action, QPoint pixel, float wheel)> used;
    bool fills = false; // the picture is stretched over all of it
    void SetImage(const QImage& newImage);

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    QRectF ImageArea() const;
    QPoint PixelAt(const QPointF& position) const;

    QImage image;
    QImage fitted; // as it was last drawn
};

// Puts the widgets at their places or into rows and columns. dialog_layout.cpp
void LayOutDialog(DialogState& state, const DialogDescription& description);
// Gives the window the size that its filled controls need. On a smaller screen they scroll, and the
// closing buttons stay in view.
void FitDialog(QWidget& window);
void KeepOnScreen(QWidget& window);
// What the screen has below the window's title.
QSize RoomForDialog(const QWidget& window);
