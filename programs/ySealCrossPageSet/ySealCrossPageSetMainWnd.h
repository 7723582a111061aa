// Asks which pages a seal across pages lies on and how it is divided among them.
#ifndef PROGRAMS_YSEALCROSSPAGESET_YSEALCROSSPAGESETMAINWND_H
#define PROGRAMS_YSEALCROSSPAGESET_YSEALCROSSPAGESETMAINWND_H

#include <array>

#include "seal/format/SealSplit.h"
#include "ui/widgets/KWDialog.h"

class QButtonGroup;
class QLabel;
class QLayout;
class QLineEdit;
class QTableWidget;

class ySealCrossPageSetMainWnd : public KWDialog {
    Q_OBJECT
public:
    // Without a request the user's last choice stands, for a document of 100 pages.
    explicit ySealCrossPageSetMainWnd(const QByteArray &request);

    QByteArray reply() const; // for the caller, once the window has closed

public slots:
    void accept() override; // keeps the user's choice

private:
    enum Field {
        TwoSideFirst,
        Strategy1First,
        Strategy3First,
        Strategy3Pages,
        Strategy4Pages
    }; // sealNumbers

    void readChoice(const QByteArray &request);
    void makeFields();
    QWidget *newRangeBox();
    QLayout *newWays();
    void showChoice();
    void showStrategy();
    void choose(int way);
    int way() const; // SealWay; -1 before a choice
    int number(int field) const;
    void updateShares();
    void fillShareTable();

    int m_pageCount = 100;
    int m_pageRange = AllPages, m_oneSide = 0, m_strategy = 0; // as they are kept and sent
    SealSplit m_split;
    QButtonGroup *m_ranges, *m_sides, *m_strategies;
    std::array<QLineEdit *, sealNumberCount> m_fields{};
    QTableWidget *m_table;
    QLabel *m_message;
};

#endif
