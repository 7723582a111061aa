// How hosts annotate documents by commands, also with arguments that mean nothing.
#include "tests/reader/document_window.h"

#include "document/IKWDocAnnotManager.h"

TEST_F(DocumentWindow, hostsAnnotateByCommands)
{
    const QString line = "{\"header\":\"AddAnnot_Point\",\"data\":{\"pageno\":\"%1\",\"points\":[\"300,700\","
                         "\"nowhere\",\"400,700\"],\"annotparam\":{\"type\":5,\"linewidth\":2}}}";
    const struct {
        const char *name;
        QVariantList args;
        int count; // annotations of the first page afterwards
    } cases[] = {
        { "addTextAnnot", { 1, "first\nsecond", "宋体", "12", 100, 600, "#ff0000" }, 1 },
        { "addTextAnnot", { 9, "nowhere", "宋体", "12", 100, 600, "#ff0000" }, 1 },
        { "addTextAnnot", { 1, "", "宋体", "12", 100, 600, "#ff0000" }, 1 },
        { "addTextAnnot", { 1, "half of it" }, 1 },
        { "setOpeParam", { "no JSON" }, 1 },
        { "setOpeParam", { line.arg(77) }, 1 },
        { "setOpeParam", { line.arg(1) }, 2 },
        { "deleteAnnot", { 1, 700, 900 }, 2 },
        { "deleteAnnot", { 0, 350, 700 }, 2 },
        { "deleteAnnot", { 1, 350, 700 }, 1 },
        { "maskKeyWord", { "", 2 }, 1 },
    };
    for (const char *file : { "a.ofd", "a.pdf" }) {
        IKWFixedChildFrame *frame = openPages(2, file);
        IKWDocAnnotManager *annots = frame->getDoc()->annotManager();
        for (const auto &test : cases) {
            frame->invoke(test.name, test.args);
            EXPECT_EQ(annots->loadAnnot(1).size(), test.count)
                << file << ", " << test.name << " " << test.args.value(0).toString().toStdString();
        }
        EXPECT_EQ(annots->getAnnotProperty(annots->loadAnnot(1).value(0).handle, 13), "first\nsecond");
    }
}

TEST_F(DocumentWindow, eachToolDrawsWhatItIsNamedFor)
{
    IKWFixedChildFrame *frame = openPages(1, "tools.ofd");
    click(frame, "ribb_btn_annot_pen");
    stAnnotParam *const style = frame->getDoc()->annotManager()->annotStyle();
    ASSERT_TRUE(style);
    QMap<int, QString> tools;
    for (const auto *control : frame->ribbonBar()->findChildren<KWRibbonControl *>()) {
        const QString id = control->objectName();
        if (!id.startsWith("ribb_btn_annot_") && !id.startsWith("ribb_btn_review_"))
            continue;
        if (id.contains("setting") || id.contains("clear"))
            continue;
        const int untouched = -1;
        style->type = untouched;
        click(frame, id.toUtf8().constData());
        if (style->type == untouched)
            continue;
        EXPECT_NE(style->type, AnnotNone) << id.toStdString() << " has no record in KWAnnotKinds.cpp";
        EXPECT_FALSE(tools.contains(style->type)) << id.toStdString();
        tools[style->type] = id;
    }
    EXPECT_GT(tools.size(), 25);
}
