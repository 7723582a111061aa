// Commands that other programs send to the reader as JSON.
#ifndef READER_MAINFRAME_JSONCOMMAND_H
#define READER_MAINFRAME_JSONCOMMAND_H

#include <QByteArray>

class IKWMainWindow;

// {"interface": name, "params": [...]} in, {"ret_code": n, "ret_msg": text} out.
QByteArray runJsonCommand(IKWMainWindow *window, const QByteArray &request);

#endif
