#include "programs/common/ChildChannel.h"

ChildChannel channelOf(int argc, char **argv)
{
    ChildChannel channel;
    for (int i = 1; i < argc; ++i) {
        const QByteArray word = argv[i];
        if (word == "-pipe" || word == "-shm") {
            channel.mode = word;
            channel.name = ++i < argc ? argv[i] : "";
        }
    }
    return channel;
}
