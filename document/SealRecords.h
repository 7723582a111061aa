// Records of seals and signatures.
#ifndef DOCUMENT_SEALRECORDS_H
#define DOCUMENT_SEALRECORDS_H

#include <functional>
#include <QByteArray>
#include <QMetaType>
#include <QPixmap>
#include <QRect>
#include <QString>
#include <QVector>

struct kwpw_annot;
struct kwpw_sign; // a signature of the document, as the engine knows it
struct ofd_sign_interface;
Q_DECLARE_OPAQUE_POINTER(kwpw_sign *)
Q_DECLARE_METATYPE(kwpw_sign *)

struct stOESRef { // a seal provider; whoever loaded it keeps its entries
    ofd_sign_interface *oesEntries = nullptr;
    QString name;
};
using stOESRefs = QVector<stOESRef>; // the current provider first

enum SealPlacement {
    PlacedOnce,
    PlacedAgain,   // one click after another
    PlacedOnPages, // on every page of pageRange
};

struct stSealData {                           // a chosen seal and where it goes
    ofd_sign_interface *oesEntries = nullptr; // the provider that signs
    int closedSeal = 0; // 1: covers every file of the package, so nothing can be signed after it
    std::function<bool()> mayBeDoubtful; // asks the user where the page shows a part of the seal
    int sealIndex = 0;                   // in the provider's seal list
    int kind = 0;                        // 0 ordinary, 1 cross-page, 2 keyword
    QByteArray sealData;                 // the seal structure
    QByteArray sealId;
    QByteArray sealImage; // PNG
    float widthMM = 0, heightMM = 0;
    QByteArray extraData; // handed to the provider
    QString providerName;
    QString sealDataBase64; // a seal given as text: used when sealImage is empty and both texts are not
    QString sealImageBase64;
    float widthMMCopy = 0, heightMMCopy = 0; // size before a turn of the seal
    QByteArray sealIdBytes;                  // identifier of a seal given as text

    // Ordinary seals.
    int placementMode = PlacedOnce;
    QString pageRange;  // "1,3,5-8"
    QString sealIdText; // cross-page seals too, as the name
    QString sealName;

    // Cross-page seals.
    int oddOrEven = 0;       // 0 all pages, 1 odd, 2 even
    int oneSide = 0;         // 0: a seal across each pair of edges; 5: shares from oneSideSplit
    int firstSideScale = 30; // percent of the seal on the first page
    int reservedCross = 2;   // pages a seal, for edge styles 3 and 4
    QByteArray oneSideSplit; // "1-0.3,2-0.7,": page and share; all shares make 1

    // Keyword seals.
    QString keywordPages; // "all", "odd", "even" or a page list
    QString keyword;
    int firstOnly = 0; // 1: the first hit only

    // A fresh record that keeps its place in the provider's list.
    void reset()
    {
        const int index = sealIndex;
        *this = stSealData();
        sealIndex = index;
    }
};

struct KWOESSealData {              // one seal as a provider delivers it
    QByteArray sealId, sealName;    // UTF-8
    QByteArray sealData, sealImage; // structure; PNG
    float widthMM = 0, heightMM = 0;
};

struct stMakeSealData { // a seal to be made from a picture
    QString sealName;   // "署名签" for a name stamp, else empty
    QPixmap picture;
    int widthMM = 0, heightMM = 0;
    QString pictureType; // "PNG"
    int reserved = 0;
    bool makeFromPicture = false; // false: the user chooses a seal for the annotation
};
Q_DECLARE_METATYPE(stMakeSealData)

enum SignatureStatus {
    NotVerified = -1,
    SignatureInvalid = 0,
    SignatureValid = 1,
    SignatureDoubtful = 2, // nothing speaks against it, but not all could be found out
    SignedContentChanged = 3,
};

enum { TimestampUnconfirmed = 2 }; // a sound one, of an authority that nobody here knows

struct stSignInfo { // one signature, as listed
    int status = NotVerified;
    QString sealName, providerName, sealVersion, sealId;
    QString signKind; // "Seal" or "Sign"
    QString signerName;
    QString signTime;                  // "yyyy-MM-dd hh:mm:ss", local time; empty without a timestamp
    QString pages;                     // "1,3"
    QString displayName;               // never empty
    QVector<QPair<int, QRect>> places; // page and rectangle of each seal, as far as its page shows it
    QString ownerName;
    bool closes = false;            // nobody can sign after it
    kwpw_sign *signature = nullptr; // null: no such record

    QRect stampRect() const { return places.value(0).second; } // on the first page of pages
};

struct stSignVerifyInfo { // the report of one verification
    int status = SignatureInvalid;
    bool isUnconfirmed = false; // doubtful only because nobody here knows who made the seal or signed
    bool hasAnnot = false;      // an annotation is its stamp
    bool closes = false;        // nobody can sign after it
    QString openParts;          // what it does not protect, in words
    QByteArray certData;        // the signer's certificate, DER
    QByteArray sealData, signedValue;
    QString docId, sealName;
    QString signTime;     // as in stSignInfo
    QString signZone;     // "UTC+08:00"; empty where the signature leaves it open
    QString providerName; // that signed
    QString usedProvider; // that verified
    QString message;      // for the user
    QString findings;     // all that speaks for or against it, one to a line
    QString signKind, signMethod;
    QString signReason;      // that the document states, if it does
    int timestampState = -1; // 0 good; -1 and 1 none; TimestampUnconfirmed; else bad
    QByteArray timestampToken;
    qint64 timestampTime = 0; // seconds since 1970, UTC
};

#endif
