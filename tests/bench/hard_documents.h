// Documents that hold a careless window: very many of something, very large, or made to harm.
#ifndef TESTS_BENCH_HARD_DOCUMENTS_H
#define TESTS_BENCH_HARD_DOCUMENTS_H

#include <functional>

#include <QByteArray>
#include <QVector>

struct HardDocument {
    const char *name; // of its file
    std::function<QByteArray()> bytes;
};

const QVector<HardDocument> &hardDocuments();

#endif
