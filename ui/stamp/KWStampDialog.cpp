#include "ui/stamp/KWStampDialog.h"

#include <QCheckBox>
#include <QDir>
#include <QPushButton>
#include <QVBoxLayout>

#include "base/PictureFile.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/stamp/StampList.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWStampDialog::KWStampDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_folder(stampFolder(QStringLiteral("stamp")))
    , m_shelf(new StampShelf({ QStringLiteral("选择图章"), QStringLiteral("图章列表"),
          QStringLiteral("添加图章"), QStringLiteral("删除图章") }))
    , m_size(new StampSize(documentOf(window)))
    , m_sign(new QCheckBox(QStringLiteral("应用签名")))
{
    setWindowTitle(QStringLiteral("图章管理"));
    auto *direct = new QPushButton(QStringLiteral("直接选择"));
    direct->setToolTip(QStringLiteral("使用其他图片，不加入图章列表"));
    direct->setAutoDefault(false);
    auto *content = new QWidget;
    QVBoxLayout *column = newStampColumn(content);
    column->addWidget(m_shelf, 1);
    column->addWidget(m_size);
    column->addWidget(m_sign);
    QHBoxLayout *buttons = newDialogButtons(this, true);
    buttons->insertWidget(0, direct);
    column->addLayout(buttons);
    setContentWidget(content);
    setFixedSize(dpiScaled(540), dpiScaled(500));

    connect(m_shelf, &StampShelf::chosen, this, &KWStampDialog::onChosen);
    connect(m_shelf, &StampShelf::addWanted, this, &KWStampDialog::onAddStamp);
    connect(m_shelf, &StampShelf::removeWanted, this, &KWStampDialog::onDeleteStamp);
    connect(direct, &QPushButton::clicked, this, &KWStampDialog::onDirectAddStamp);
    updateStampTree();
}

void KWStampDialog::updateStampTree(const QString &current)
{
    m_files = QDir(m_folder).entryList({ QStringLiteral("*.png") }, QDir::Files | QDir::Readable, QDir::Name);
    QStringList names;
    for (int i = 1; i <= m_files.size(); ++i)
        names += QStringLiteral("图章 %1").arg(i);
    m_shelf->setNames(names, m_files.indexOf(current));
}

void KWStampDialog::onChosen(int index)
{
    m_picture = index < 0 ? QPixmap()
                          : QPixmap::fromImage(pictureInFile(m_folder + QLatin1Char('/') + m_files[index]));
    m_shelf->showPicture(m_picture);
    m_size->setPicture(m_picture);
}

void KWStampDialog::onAddStamp()
{
    const QPixmap picture = choosePicture(this);
    if (picture.isNull())
        return;
    const QString name = savePictureIn(m_folder, picture);
    if (name.isEmpty())
        return KWMessageBox::tell(this, QStringLiteral("图章保存失败！"));
    updateStampTree(name);
}

void KWStampDialog::onDeleteStamp()
{
    const int index = m_shelf->current();
    if (index < 0)
        return KWMessageBox::tell(this, QStringLiteral("请选择要删除的图章！"));
    if (!KWMessageBox::ask(this, QStringLiteral("是否要删除该图章？")))
        return;
    if (!QFile::remove(m_folder + QLatin1Char('/') + m_files[index]))
        KWMessageBox::tell(this, QStringLiteral("图章删除失败！"));
    updateStampTree();
}

void KWStampDialog::acceptPicture(const QPixmap &picture)
{
    if (picture.isNull())
        return KWMessageBox::tell(this, QStringLiteral("请选择动态章！"));
    if (!m_size->objection().isEmpty())
        return KWMessageBox::tell(this, m_size->objection());
    m_picture = picture;
    KWDialog::accept();
}

void KWStampDialog::accept() { acceptPicture(m_picture); }

void KWStampDialog::onDirectAddStamp()
{
    const QPixmap picture = choosePicture(this);
    if (!picture.isNull())
        acceptPicture(picture);
}

AffixPlacement KWStampDialog::stampData() const
{
    AffixPlacement placement;
    placement.picture = m_picture;
    placement.customSize = m_size->isCustom();
    placement.widthMM = m_size->millimetres().width();
    placement.heightMM = m_size->millimetres().height();
    placement.sign = m_sign->isChecked();
    return placement;
}
