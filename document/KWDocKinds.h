// What kinds of document differ in. Windows ask IKWDocument::can(); the answers stand in
// model/KWDocKinds.cpp.
#ifndef DOCUMENT_KWDOCKINDS_H
#define DOCUMENT_KWDOCKINDS_H

#include <QString>
#include <QVector>

#include "base/KWExport.h"
#include "document/DocumentRecords.h"

enum class KWDocAbility {
    // Sealing and verifying.
    SignWithoutSeal,
    SealRemoteFile,     // one that came from an address
    ChooseSealProvider, // else the user's own name stands in the dialog
    VerifyOnline,
    HoldSealsOfStrangers, // a certificate is all that is there, and often nobody here knows the signer
    ReorganiseWhenSealed, // the outline and the attachments
    // Editing and properties.
    TieNewEntries,  // of the outline, to where the reader is
    LinkToFiles,    // attachments, sounds and films
    WriteInTextBox, // where it stands on the page
    Revise, // marks for changes of the text have a panel of their own; else they are comments like others
    DescribeItself,  // number, abstract and data with names of their own
    AnswerMetaData,  // to hosts
    SetRights,       // with a password and a period
    SwitchDocuments, // of one package
    // Copies.
    EmbedFonts,
    ExportAsItself, // into a file of its own format
    // Printing.
    PrintAnyPart,     // each can be left out
    PrintFieldsAlone, // of a form
    PrintBothSides,   // unless the host says otherwise
    // Pictures.
    Play, // and cannot be turned therefore
};

// What files of one kind are called. Kinds that differ within a format share it.
struct KWDocFormat {
    int kind; // the first of them
    const char *name, *suffix;
    const char *files; // for file dialogs
};
KW_EXPORT const KWDocFormat &docFormat(int kind);
KW_EXPORT QVector<KWDocFormat> docFormats(); // that can be converted into each other

// A KWDocKind, by the suffix of a file name.
KW_EXPORT int docKindOfName(const QString &fileName);
// The suffix of such a file by its first bytes; empty for what is none of them.
KW_EXPORT QString docSuffixOfBytes(const QByteArray &head);

#endif
