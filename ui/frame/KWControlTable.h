// The controls of a ribbon: a row says all that the code knows of one.
//
//     { "ribb_btn_first", control(this, &KWPagesFeature::triggeredHeadPage) },
//     { "ribb_btn_stamp_sign", control(this, &KWSigningFeature::triggeredSignStamp)
//                                  .isTool(5).needs(KWRight::Signs).switchedBy("SealSignEnable") },
//     { "ribb_btn_textfind", control(this, &KWTextFeature::triggeredTextFind).byKeys("Ctrl+F") },
//
// The ribbon (KWFrameRibbon) sends the clicks, shows the chosen tool and disables what is not allowed. A
// control without a row, or whose row does nothing, is disabled and says so.
#ifndef UI_FRAME_KWCONTROLTABLE_H
#define UI_FRAME_KWCONTROLTABLE_H

#include <functional>

#include <QHash>

#include "document/KWRight.h"

struct KWControl {
    // `text`: what stands in a box, or the file chosen from a list. False: nothing happened, as after a
    // dialog that was cancelled.
    std::function<bool(const QString &text)> run;
    const char *signal = "clicked()"; // several: "a()|b(int)"
    int tool = -1;                    // is checked while this is the window's tool
    const char *keys = nullptr;       // several: "F3|Ctrl+G"; they work without a control, too
    bool ofMenu = false;              // opens or closes documents: without a menu the keys do nothing
    KWRight right = KWRight::None;    // that the document and the host must grant
    const char *hostSwitch = nullptr; // the setting by which a host switches it off

    KWControl on(const char *name) const { return with(&KWControl::signal, name); }
    KWControl isTool(int number) const { return with(&KWControl::tool, number); }
    KWControl byKeys(const char *sequences) const { return with(&KWControl::keys, sequences); }
    KWControl byMenuKeys(const char *sequences) const
    {
        return byKeys(sequences).with(&KWControl::ofMenu, true);
    }
    KWControl needs(KWRight needed) const { return with(&KWControl::right, needed); }
    KWControl switchedBy(const char *setting) const { return with(&KWControl::hostSwitch, setting); }

private:
    template <class T> KWControl with(T KWControl::*member, T value) const
    {
        KWControl changed = *this;
        changed.*member = value;
        return changed;
    }
};
using KWControlTable = QHash<QString, KWControl>; // by id

// What KWControl::signal is for boxes in which one can type.
constexpr const char *textEntered = "editingFinished()",
                     *choiceMade = "editingFinished()|currentIndexChanged(int)";

// What answers nothing always happens.
template <class Function> KWControl control(Function run)
{
    KWControl made;
    if constexpr (!std::is_invocable_v<Function, const QString &>)
        return control([run](const QString &) { return run(); });
    else if constexpr (std::is_void_v<std::invoke_result_t<Function, const QString &>>)
        made.run = [run](const QString &text) {
            run(text);
            return true;
        };
    else
        made.run = run;
    return made;
}

template <class Object, class Class, class Result> KWControl control(Object *object, Result (Class::*slot)())
{
    return control([object, slot] { return (object->*slot)(); });
}

template <class Object, class Class> KWControl control(Object *object, void (Class::*slot)(const QString &))
{
    return control([object, slot](const QString &text) { (object->*slot)(text); });
}

#endif
