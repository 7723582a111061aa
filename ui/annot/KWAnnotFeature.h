// Annotations and marks for changes of the text: their tools in the ribbon, their menus, and what hosts do
// with them.
#ifndef UI_ANNOT_KWANNOTFEATURE_H
#define UI_ANNOT_KWANNOTFEATURE_H

#include <QPoint>
#include <QSet>
#include <QVector>

#include "document/AnnotRecords.h"
#include "ui/frame/KWFrameFeature.h"

class HWWacom;
class IKWDocAnnotManager;
class KWAnnotPanel;
class QMenu;

class KW_EXPORT KWAnnotFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void partsMade() override;
    void documentShown() override;
    void documentEnds() override;
    void updateControls(int parts) override;
    // Comments that are hidden in the list go along with the file: the user is asked once for each way.
    bool maySave() override;
    bool maySeal(); // asked before the user chooses a seal

    // Its number among the ribbon's tools; all others lie below.
    static int toolOf(int annotType) { return 100 + annotType; }
    void triggeredAnnotPanel(int annotType); // chooses the tool for this kind
    void triggeredClearAnnot();
    void setPenWidth(int width);
    void addTextAnnot(int page, const QString &text, const QString &fontName, const QString &fontSize, int x,
        int y, const QString &colour);
    bool insertHandWriting(int page, int x, int y, int width, int height, int sourceWidth, int sourceHeight,
        int penWidth, const QString &points); // as HWWacom does

private:
    IKWDocAnnotManager *annots() const;
    bool hostMayAnnotate() const;
    bool agreed(const QString &question);

    void showPen(int page, const char *control);
    void showPenColor();
    void onRightAnnotMenu(QPoint global, int annotType);
    void onAddLinkAnnot(const QVector<QPoint> &points, int page);

    QList<stAnnotProp> hiddenAnnots() const;
    bool deleteHidden();
    bool mayTakeHidden(const QString &verb, QSet<kwpw_annot *> *accepted);

    void showRevisions(bool shown);
    void goToRevision(bool next);
    void clearRevisions();

    bool setSelectState(int state);
    int cursorState() const;
    void deleteAnnotAt(int page, int x, int y);
    bool maskKeyWord(const QString &keyword, int extent);

    KWAnnotPanel *m_pen = nullptr;
    HWWacom *m_ink = nullptr;
    QMenu *m_penMenu = nullptr;
    QSet<int> m_changedPages;             // where an annotation may be hidden
    QSet<kwpw_annot *> m_saved, m_sealed; // hidden ones that may go along
};

#endif
