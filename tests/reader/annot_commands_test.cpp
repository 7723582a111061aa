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
