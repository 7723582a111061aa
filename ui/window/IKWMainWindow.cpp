/*
 * A widget base that only hands its parent on to QWidget.
 */
#include "ui/window/IKWMainWindow.h"

IKWMainWindow::IKWMainWindow(QWidget *parent)
    : QWidget(parent)
{
}

IKWMainWindow::~IKWMainWindow() = default;
