/*
 * A QMainWindow base that claims to have whatever command is asked for.
 */
#include "ui/window/IKWChildFrame.h"

IKWChildFrame::IKWChildFrame(QWidget *parent)
    : QMainWindow(parent)
{
}

IKWChildFrame::~IKWChildFrame() = default;

bool IKWChildFrame::hasCommand(const QString &) { return true; }
