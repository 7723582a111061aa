// Feeds damaged documents to the engine, for libFuzzer. Run it by hand (preset "fuzz"):
//
//     export ASAN_OPTIONS=allocator_may_return_null=1
//     fuzz_engine -max_len=20000 -rss_limit_mb=4096 -timeout=20 some-folder
//
// The first byte of an input says which part of a package the others are, or that they are a whole file (a
// line feed), and from 128 on that the document is changed and written, too. Parts of whole packages change
// best when they are not packed and state no sum. What it finds becomes a test.
#include "tests/engine/package_builder.h"

#include "engine/table/handles.h"
#include "engine/table/oes_entries.h"

#include <cstdint>

namespace {

void ignoreLog(const char *, ...) { }

kwpw_ops *start()
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    ops->set_log_callback(ignoreLog);
    ops->disable_crash_handler();
    ops->library_init(1, 0);
    return ops;
}

// A package in which one part is the input; else the input is the whole file.
std::string document(uint8_t kind, const std::string &input)
{
    static const char *const parts[] = { "Doc_0/Pages/Page_0/Content.xml", "Doc_0/PublicRes.xml",
        "Doc_0/Document.xml", "OFD.xml", "Doc_0/Annots/Page_0.xml", "Doc_0/Res/picture",
        "Doc_0/Signatures.xml", "Doc_0/Signature.xml", "Doc_0/Seal.esl" };
    const size_t which = kind % 128 % (std::size(parts) + 2);
    PackageBuilder package;
    package.commonData = "<ofd:PublicRes>PublicRes.xml</ofd:PublicRes>";
    package.documentTail = "<ofd:Annotations>Annots/Annotations.xml</ofd:Annotations>";
    package.bodyTail = "<ofd:Signatures>Doc_0/Signatures.xml</ofd:Signatures>";
    package.part("Doc_0/Signatures.xml",
        PackageBuilder::root("Signatures")
            + "<ofd:Signature ID=\"1\" BaseLoc=\"Signature.xml\"/></ofd:Signatures>");
    package.part("Doc_0/Signature.xml",
        PackageBuilder::root("Signature")
            + "<ofd:SignedInfo><ofd:StampAnnot ID=\"1\" PageRef=\"100\" Boundary=\"5 5 20 "
              "20\"/></ofd:SignedInfo>"
              "</ofd:Signature>");
    package.part("Doc_0/PublicRes.xml",
        PackageBuilder::root("Res", " BaseLoc=\"Res\"")
            + "<ofd:Fonts><ofd:Font ID=\"1\" FontName=\"宋体\"/></ofd:Fonts><ofd:MultiMedias>"
              "<ofd:MultiMedia ID=\"2\" "
              "Type=\"Image\"><ofd:MediaFile>picture</ofd:MediaFile></ofd:MultiMedia>"
              "</ofd:MultiMedias></ofd:Res>");
    package.part("Doc_0/Annots/Annotations.xml",
        PackageBuilder::root("Annotations")
            + "<ofd:Page PageID=\"100\"><ofd:FileLoc>Page_0.xml</ofd:FileLoc></ofd:Page></ofd:Annotations>");
    // Without its frame most inputs would not even be XML.
    const std::string objects = "<ofd:TextObject ID=\"5\" Boundary=\"1 1 50 9\" Font=\"1\" "
                                "Size=\"5\"><ofd:TextCode "
                                "X=\"0\" Y=\"5\">文</ofd:TextCode></ofd:TextObject><ofd:ImageObject ID=\"6\" "
                                "Boundary=\"0 0 9 9\" CTM=\"9 0 0 9 0 0\" ResourceID=\"2\"/>";
    package.page(which == std::size(parts) ? input : objects);
    if (which < std::size(parts))
        package.part(parts[which], input);
    return which > std::size(parts) ? input : package.bytes();
}

void readAllParts(fz_context *ctx, fz_archive *archive)
{
    for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
        fz_try(ctx)
            fz_drop_buffer(ctx, fz_read_archive_entry(ctx, archive, fz_list_archive_entry(ctx, archive, i)));
        fz_catch(ctx) { }
    }
}

void use(kwpw_ops *ops, kwpw_document *doc)
{
    if (doc->ofd)
        readAllParts(doc->ctx, doc->ofd->archive);
    for (int number = 1; number <= std::min(3, ops->count_pages(doc)); ++number) {
        kwpw_page *page = ops->load_page(doc, number);
        kwpw_pixmap *pixmap = nullptr;
        kwpw_text *text = nullptr;
        ops->page_get_custom_pixmap(page, 0, 0, 300, 300, 0.5f, 0, &pixmap);
        ops->drop_pixmap(doc, pixmap);
        if (ops->page_load_text(page, &text) == KWPW_OK)
            ops->search_drop_hits(doc, ops->search_text(doc, text, "文", 0, 0, 0));
        ops->page_drop_text(page, text);
        ops->page_first_annot(page);
        ops->drop_page(page);
    }
    static const ofd_sign_interface provider = {}; // it can nothing, so no signature is good
    for (kwpw_sign *sign = ops->get_sign_list(doc); sign; sign = ops->sign_get_next(doc, sign))
        if (ops->verify_signature(doc, &provider, sign, 0) == KWPW_OK)
            abort();
    void *bytes = nullptr;
    ops->document_url_get_content(doc, &bytes);
    ops->free(bytes);
}

// What scripts and windows ask besides.
void change(kwpw_ops *ops, kwpw_document *doc)
{
    for (kwpw_outline *item = ops->outline_first(doc); item; item = ops->outline_next(item))
        ops->document_release_actions(ops->outline_get_actions(doc, item));
    for (const char *format : { "pdf", "ofd", "txt" }) {
        void *bytes = nullptr;
        int length = 0;
        ops->document_convert_to_buffer(doc, &bytes, &length, format, 1, "1-2", 0);
        ops->free(bytes);
    }
    ops->get_signing_refusal(doc);
    ops->copy_pages_to(doc, "1", 1);
    ops->delete_page(doc, 2);
    void *bytes = nullptr;
    ops->document_url_get_content(doc, &bytes);
    ops->free(bytes);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t length)
{
    static kwpw_ops *const ops = start();
    if (length < 2)
        return 0;
    const std::string file = document(
        data[0], std::string(reinterpret_cast<const char *>(data) + 1, length - 1));
    kwpw_document *doc = nullptr;
    ops->document_url_new(&doc);
    ops->document_url_append(doc, file.data(), int(file.size()));
    if (ops->document_url_download_finished(doc) == KWPW_OK) {
        use(ops, doc);
        if (data[0] >= 128)
            change(ops, doc);
    }
    ops->close_document(doc);
    return 0;
}
