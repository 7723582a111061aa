// Typing in the text of a page, in the face that it has there.
#ifndef UI_EDIT_KWTEXTOBJECTEDITOR_H
#define UI_EDIT_KWTEXTOBJECTEDITOR_H

#include <functional>

#include <QHash>
#include <QPointer>
#include <QTextCharFormat>
#include <QTransform>

#include "document/DocumentRecords.h"
#include "document/IKWDocObjectManager.h"
#include "ui/edit/KWTextEdit.h"
#include "ui/edit/ObjectEditor.h"

// One text while it is typed.
struct KWTypedText {
    QPointer<KWTextEdit> m_edit;
    int m_page = 0, m_index = -1;
    QList<stTextObjectInfo> m_runs; // of the page; none: a new text
    QHash<int, int> m_newIds;       // that their objects have got since
    QString m_text;                 // all of it
    QPointF m_start;                // px: where the first baseline begins
    double m_rotation = 0, m_firstBaseline = 0;
    // Layout units from where its left end stood: as wide as the page has it, how far it may reach, and how
    // far it has moved.
    double m_width = 0, m_left = 0, m_right = 0, m_moved = 0;
    bool m_keepsRight = false; // its right end stays, not the left one
    bool m_wasModified = false, m_noted = false;
    QHash<QString, QStringList> m_families; // by which Qt knows the fonts
};

class KW_EXPORT KWTextObjectEditor : public ObjectEditor, private KWTypedText {
    Q_OBJECT
public:
    using ObjectEditor::ObjectEditor;

    int objectType() const override { return 0; }
    QString ribbonName() const override { return QStringLiteral("txtedit"); }
    bool begin(int page, int index, QPoint place) override;
    bool goOn(int page, int index, QPoint place) override;
    void end(bool keep) override;
    QPoint caret() const override { return m_edit->caret(); }

    // Of the selection, or of what is typed next.
    stTextObjectInfo looks() const;
    void setFamily(const QString &family);
    void setPointSize(double size);
    void setBold(bool on);
    void setItalic(bool on);
    void setColor(const QColor &color);
    Qt::Alignment alignment() const;
    void setAlignment(Qt::Alignment alignment);

    KWTextEdit *edit() const { return m_edit; } // null: nothing is typed

signals:
    void looksChanged();

private:
    struct Character {
        int run, index; // among the run's characters
        QPointF place;  // layout units
    };
    struct Line {
        double baseline, left;
        bool shaped;    // its font places the letters
        bool fromRight; // then; the way in which it is read
        QVector<Character> characters;
    };

    // What the formats of the typed text remember of the document's.
    enum { ObjectId = QTextFormat::UserProperty + 1, Family, PointSize, Raise, LineEms };
    static constexpr double parts = KWTextEdit::partsOfPx;
    static double emOf(const QFont &font) { return font.pointSizeF() * 96 / 72; } // px
    static stTextObjectInfo looksOf(const QTextCharFormat &format);

    QTransform toPage() const; // from the layout's units to px
    QTextCharFormat formatOf(const stTextObjectInfo &looks);
    void changeLooks(const std::function<void(stTextObjectInfo *)> &change);
    void place();
    bool open(int page, int index, QPoint place);
    void show();
    void openAgain(const KWTypedText &text);
    void forgetPast();
    void undoSaved();
    void renameEntries(const QString &before, const QString &now);
    void moveMarks(const QList<stTextObjectInfo> &before, const QList<stTextObjectInfo> &now);
    bool write();
    void hideOnceSeen();
    void noteEdit();
    void evenSpacing();
    int indexNow() const;
    void findAgain();

    // _Lines
    void orderAsTyped(QVector<Character> *line) const;
    void fill(const QList<stTextObjectInfo> &runs);
    QVector<double> blanksOf(const Line &line) const;
    void insertLine(QTextCursor *cursor, const Line &line);
    void setBaselines(const QVector<Line> &lines);
    double widthOf(const Line &line) const; // as the page has it, layout units
    void fitStandIns(const QVector<Line> &lines);
    void spreadWords(const QVector<Line> &lines);
    void fitLines();
    bool isColumn() const;
    QVector<stPageObject> restOfVertical() const;
    void moveRest(const QList<stTextObjectInfo> &runs);
    double widthOnPage() const;
    void findRoom();
    void keepToRoom();
    QList<stTextObjectInfo> typedRuns() const;

    KWTypedText m_ended;         // last; its text edit is hidden
    bool m_written = false;      // into the page
    QVector<KWTypedText> m_past; // each was written before the next one began: undo leads back to them
    stTextObjectInfo m_newText;  // what the next new text looks like
};

#endif
