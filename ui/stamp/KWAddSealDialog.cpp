#include "ui/stamp/KWAddSealDialog.h"

#include <QFormLayout>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

#include "base/PictureFile.h"
#include "ui/signing/KWSignatureDlg.h"
#include "ui/signing/SealProviders.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWAddSealDialog::KWAddSealDialog(QWidget *parent)
    : KWDialog(parent)
    , m_preview(new QLabel)
    , m_name(new QLineEdit)
    , m_id(new QLineEdit)
    , m_width(new QLineEdit)
    , m_height(new QLineEdit)
{
    setWindowTitle(QStringLiteral("添加印模"));
    auto *content = new QWidget;
    QVBoxLayout *column = newStampColumn(content);
    auto *sources = new QHBoxLayout;
    const auto addSource = [&](const QString &text, void (KWAddSealDialog::*slot)()) {
        auto *button = new QPushButton(text);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, slot);
        sources->addWidget(button);
    };
    addSource(QStringLiteral("上传印模图片"), &KWAddSealDialog::onBtnAddSeal);
    addSource(QStringLiteral("从签章组件导入"), &KWAddSealDialog::onBtnExportSeal);
    sources->addStretch(1);

    m_preview->setAlignment(Qt::AlignCenter);
    m_preview->setFixedSize(dpiScaled(200), dpiScaled(200));
    m_preview->setStyleSheet(QStringLiteral("QLabel { background: #f5f5f5; border-radius: 3px; }"));
    auto *form = new QFormLayout;
    form->setVerticalSpacing(dpiScaled(16));
    form->setHorizontalSpacing(dpiScaled(10));
    form->addRow(QStringLiteral("名称："), m_name);
    form->addRow(QStringLiteral("ID："), m_id);
    auto *whose = new QLabel(QStringLiteral("将来在这里盖章的那枚印章的编号，即持有人在“管理中心”的"
                                            "“印章查看”里看到的“印章序列”。"));
    whose->setWordWrap(true);
    form->addRow(QString(), whose);
    const auto addLength = [&](const QString &name, QLineEdit *edit) {
        edit->setValidator(new QIntValidator(1, 999, edit));
        edit->setFixedWidth(dpiScaled(80));
        auto *row = new QHBoxLayout;
        row->setSpacing(dpiScaled(6));
        row->addWidget(edit);
        row->addWidget(new QLabel(QStringLiteral("mm")));
        row->addStretch(1);
        form->addRow(name, row);
    };
    addLength(QStringLiteral("宽："), m_width);
    addLength(QStringLiteral("高："), m_height);
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(24));
    row->addWidget(m_preview);
    row->addLayout(form, 1);

    column->addLayout(sources);
    column->addWidget(new QLabel(QStringLiteral("预览：")));
    column->addLayout(row, 1);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    findChild<QPushButton *>(QStringLiteral("dlgOK"))->setText(QStringLiteral("添加"));
    setFixedSize(dpiScaled(570), dpiScaled(430));
}

void KWAddSealDialog::setPicture(const QPixmap &picture, bool fromProvider)
{
    m_picture = picture;
    const double density = devicePixelRatioF();
    QPixmap shown = picture.scaled(
        (m_preview->size() - QSize(20, 20)) * density, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    shown.setDevicePixelRatio(density);
    m_preview->setPixmap(shown);
    for (QLineEdit *edit : { m_name, m_id, m_width, m_height }) {
        edit->clear();
        edit->setEnabled(!fromProvider); // it is stored as its maker describes it
    }
}

void KWAddSealDialog::onBtnAddSeal()
{
    const QPixmap picture = choosePicture(this);
    if (!picture.isNull())
        setPicture(picture, false);
}

void KWAddSealDialog::onBtnExportSeal()
{
    if (!sealProviders() || sealProviders()->loadProviders() != 0)
        return KWMessageBox::tell(this, QStringLiteral("签章插件没有安装或安装失败！"));
    KWSignatureDlg chooser(false, true, true, this); // unlocks the key of the provider that is chosen in it
    if (chooser.isReady() == 0)
        return KWMessageBox::tell(this, QStringLiteral("没有找到可用的印章。"));
    chooser.leaveOutSigning();
    if (chooser.exec() != Accepted)
        return;
    const stSealData seal = chooser.selectedSeal();
    sealProviders()->logoutProvider(); // its picture is all that is wanted
    const QPixmap picture = QPixmap::fromImage(pictureOf(
        seal.sealImage.isEmpty() ? QByteArray::fromBase64(seal.sealImageBase64.toLatin1()) : seal.sealImage));
    if (picture.isNull())
        return KWMessageBox::tell(this, QStringLiteral("印章图片无法读取。"));
    setPicture(picture, true);
    m_name->setText(seal.sealName);
    m_id->setText(QString::fromUtf8(seal.sealId.isEmpty() ? seal.sealIdBytes : seal.sealId));
    m_width->setText(QString::number(double(seal.widthMM)));
    m_height->setText(QString::number(double(seal.heightMM)));
}

StampRecord KWAddSealDialog::record() const
{
    return { { "name", m_name->text() }, { "id", m_id->text() }, { "widthMM", m_width->text() },
        { "heightMM", m_height->text() } };
}

void KWAddSealDialog::accept()
{
    const QPair<bool, QString> checks[] = { { m_picture.isNull(), QStringLiteral("请添加印模图片") },
        { m_name->text().isEmpty(), QStringLiteral("印模名称不能为空！") },
        { m_id->text().isEmpty(), QStringLiteral("印模ID不能为空！") },
        { !(m_width->text().toDouble() > 0), QStringLiteral("印模宽度不能为空！") },
        { !(m_height->text().toDouble() > 0), QStringLiteral("印模高度不能为空！") } };
    for (const auto &check : checks) {
        if (check.first)
            return KWMessageBox::tell(this, check.second);
    }
    KWDialog::accept();
}
