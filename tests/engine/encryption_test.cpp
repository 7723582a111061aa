/*
 * Checks SM4 key wrapping and the password protection of OFD packages, for whole documents and for
 * chosen pages. Most tests build a small package in memory, protect it, serialise it and open the
 * bytes as a second document, which shows what a reader without the password gets. They then
 * unlock that second document and compare its parts with the originals. Protecting or removing
 * protection acts on the open document, and a save carries the result into the package. The last
 * test repeats the cycle on files through the function table, which has to be loaded first and
 * unloaded at the end.
 */
#include "crypto/sm4crypto.h"
#include "engine/ofd/edit/page_ops.h"
#include "engine/ofd/protect/encryption.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/write/save.h"
#include "engine/table/kwpw_ops.h"
#include "tests/engine/open_package.h"

#include <gtest/gtest.h>

// Two pages and three resources, with texts that tests compare byte for byte. Tests call it again
// to get the expected parts, so it has to give the same content on each call.
static PackageBuilder secretPackage()
{
    PackageBuilder package;
    package.size = "0 0 70 50";
    // Parts that differ in extension or letter case alone need different names once they are encrypted.
    return package.page("<!--secret one-->")
        .page("secret two")
        .part("Doc_0/Res/a.png", "picture one")
        .part("Doc_0/Res/a.jpg", "picture two")
        .part("Doc_0/Res/data.dat", "secret data");
}

// Serialises the document to memory, with unsaved changes included. Opening the returned bytes
// gives a document that shares no unlocked state with this one, so it must supply the password
// itself.
static std::string saved(const OpenPackage &doc)
{
    return textOf(doc.ctx, ofd_write_document_to_buffer(doc.ctx, doc));
}

// Lists the entry names as the archive stores them, one per line, so a test can search for a name
// that should be hidden and print the whole list when it fails.
static std::string names(const OpenPackage &doc)
{
    std::string all;
    for (int i = 0; i < fz_count_archive_entries(doc.ctx, doc->archive); ++i)
        all += std::string(fz_list_archive_entry(doc.ctx, doc->archive, i)) + "\n";
    return all;
}

// The data is encrypted under a work key, and a password only wraps that key. Rewrapping under
// another password therefore leaves the key as it was, and data encrypted before can still be
// read.
TEST(Sm4, WrapsKeysUnderPasswords)
{
    sm4crypto crypto, other;
    std::string iv, wrapped, again;
    ASSERT_TRUE(sm4crypto_get_iv(&crypto, &iv));
    ASSERT_TRUE(sm4crypto_get_encryptwk(&crypto, &wrapped, "secret"));
    ASSERT_TRUE(sm4crypto_rewrap_encryptwk(&crypto, &again, "other"));
    EXPECT_EQ(wrapped.size(), 44u);
    ASSERT_TRUE(sm4crypto_set_iv(&other, iv.c_str()));
    // Both refused calls must leave the object usable: the IV set just before still serves the
    // decryptions below. The second one shows that passwords are case-sensitive.
    EXPECT_FALSE(sm4crypto_set_iv(&other, "MDEyMzQ1Njc4OTAx"));
    EXPECT_FALSE(sm4crypto_set_encryptwk(&other, wrapped.c_str(), "Secret"));
    ASSERT_TRUE(sm4crypto_set_encryptwk(&other, again.c_str(), "other"));
    EXPECT_EQ(other.wk, crypto.wk);
    // Padding always adds 1 to 16 bytes, so a full block grows by another one: lengths 0, 1, 16
    // and 100 become 16, 16, 32 and 112. One object encrypts and the other decrypts, which proves
    // that IV and key both came across.
    for (const size_t length : { 0, 1, 16, 100 }) {
        const sm4_bytes text(length, 'x');
        sm4_bytes encrypted, plain;
        ASSERT_TRUE(sm4crypto_encrypt(&crypto, text.data(), length, &encrypted));
        EXPECT_EQ(encrypted.size(), (length / 16 + 1) * 16);
        ASSERT_TRUE(sm4crypto_decrypt(&other, encrypted.data(), encrypted.size(), &plain));
        EXPECT_EQ(plain, text);
    }
}

// Follows a wholly protected package through refused attempts, unlocking, an edit and a second
// save.
TEST(Encryption, HidesThePackageUntilItsPasswordIsGiven)
{
    OpenPackage plain(secretPackage());
    ASSERT_EQ(ofd_document_pwd_encrypt(plain.ctx, plain, "admin", "secret"), 0);
    // Protecting does not lock out the document it was applied to; its parts still read as plain
    // text.
    EXPECT_EQ(plain.text("/Doc_0/Res/data.dat"), "secret data");

    OpenPackage doc(saved(plain));
    EXPECT_EQ(
        plain.text("/Doc_0/Res/a.jpg"), "picture two"); // a copy was written: this one reads its own file
    // Before unlocking, the package opens without error but shows no pages, and neither the entry
    // names nor the page count give its structure away. The user list can be read without a
    // password.
    EXPECT_EQ(doc->encryption_state, int(KWPW_PROTECTED));
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 0);
    EXPECT_EQ(names(doc).find("Document.xml"), std::string::npos) << names(doc);
    EXPECT_EQ(names(doc).find("OFD.xml"), std::string::npos) << names(doc);
    EXPECT_NE(names(doc).find("Doc_0/document.dat"), std::string::npos) << names(doc);
    EXPECT_EQ(ofd_get_encrypt_user_list(doc.ctx, doc), "admin");
    EXPECT_EQ(ofd_get_encrypt_case_id(doc.ctx, doc, "admin"), "1.1.1");

    // A locked document cannot be protected anew (17). A wrong password gives 16 and an unknown
    // user 15; user names are case-sensitive, so "Admin" is not "admin".
    EXPECT_EQ(ofd_document_pwd_encrypt(doc.ctx, doc, "admin", "new"), 17);
    EXPECT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "wrong"), 16);
    EXPECT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "Admin", "secret"), 15);
    EXPECT_EQ(ofd_count_pages(doc.ctx, doc), 0);
    ASSERT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "secret"), 0);
    // The password is checked even when the document is already open, and a failed check does not
    // lock it again: the pages can still be counted.
    EXPECT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "wrong"), 16);
    ASSERT_EQ(ofd_count_pages(doc.ctx, doc), 2);
    // Compares each part the builder made, structure files included, under its original name,
    // although the archive stores them under others.
    for (const auto &[name, bytes] : secretPackage().parts())
        EXPECT_EQ(doc.text(("/" + name).c_str()), bytes) << name;

    // Saved again, changed parts stay protected and the others keep their bytes.
    ASSERT_EQ(ofd_insert_empty_page(doc.ctx, doc, 1, ofd_parse_box("0 0 30 40")), 0);
    OpenPackage changed(saved(doc));
    // "Encryptions" has 11 letters, so this holds when the first ".xml" in the list is the one
    // that ends "Encryptions.xml". A part listed before it under its plain XML name would be found
    // sooner and fail the check.
    EXPECT_EQ(names(changed).find(".xml"), names(changed).find("Encryptions.xml") + 11) << names(changed);
    ASSERT_EQ(ofd_open_encrypt_document(changed.ctx, changed, "admin", "secret"), 0);
    EXPECT_EQ(ofd_count_pages(changed.ctx, changed), 3);
}

// Keeps one document open while its own file is replaced four times: protected, given a new
// password, freed and protected again.
TEST(Encryption, GoesOnWithTheSavedFile)
{
    const std::string path = secretPackage().file("protected.ofd");
    const TestContext ctx;
    ofd_document *doc = ofd_open_document(ctx, path.c_str());
    // Reads the part afresh on each call, so the checks below see the state after the latest save
    // and not an earlier copy.
    const auto text = [&](const char *part) { return textOf(ctx, ofd_read_entry_buffer(ctx, doc, part)); };
    const std::string content = text("/Doc_0/Pages/Page_0/Content.xml");

    // Each step is saved over the file; the document stays whole, and so does what another one reads.
    const struct {
        const char *password; // null: removes the protection
        int pages;            // that a reader without password sees
    } steps[] = { { "one", 0 }, { "two", 0 }, { nullptr, 2 }, { "three", 0 } };
    // Holds the password of the step before, which removing the protection needs. The first step
    // sets a password and so never uses the empty one; the third removes "two".
    const char *last = "";
    for (const auto &step : steps) {
        EXPECT_EQ(step.password ? ofd_document_pwd_encrypt(ctx, doc, "admin", step.password)
                                : ofd_document_pwd_decrypt(ctx, doc, "admin", last),
            0);
        // The save replaces the file the document was reading from. The two reads after it fail if
        // the document still looks for its parts where the old file had them.
        ASSERT_EQ(ofd_save_document(ctx, doc), 0);
        EXPECT_EQ(text("/Doc_0/Pages/Page_0/Content.xml"), content);
        EXPECT_EQ(text("/Doc_0/Res/a.png"), "picture one");
        // Opened from the bytes on disk, this reader starts locked whenever the step set a
        // password.
        OpenPackage other(readFile(path));
        EXPECT_EQ(ofd_count_pages(other.ctx, other), step.pages);
        if (step.password)
            EXPECT_EQ(ofd_open_encrypt_document(other.ctx, other, "admin", step.password), 0);
        else
            EXPECT_EQ(names(other).find("crypt"), std::string::npos) << names(other);
        // Holds on both paths: after unlocking when there is a password, and directly when the
        // protection is gone.
        EXPECT_EQ(other.text("/Doc_0/Pages/Page_0/Content.xml"), content);
        EXPECT_EQ(other.text("/Doc_0/Res/data.dat"), "secret data");
        // Becomes null after the removing step. That does no harm because the next step sets a
        // password; two removals in a row would pass null as the password.
        last = step.password;
    }
    // A save that fails changes nothing.
    EXPECT_NE(ofd_save_document_as(ctx, doc, "/nowhere/a.ofd"), 0);
    EXPECT_EQ(text("/Doc_0/Res/a.png"), "picture one");
    EXPECT_EQ(ofd_count_pages(ctx, doc), 2);
    fz_drop_document(ctx, &doc->super);
}

// Protection belongs to the page and not to its number, so the reported list follows inserts,
// copies and deletions.
TEST(Encryption, ProtectsChosenPagesWhereverTheyMove)
{
    OpenPackage plain(secretPackage());
    const int second = 2;
    ASSERT_EQ(ofd_document_pwd_encrypt_pages(plain.ctx, plain, "admin", "secret", &second, 1), 0);
    EXPECT_EQ(ofd_get_page_encrypt(plain.ctx, plain), "2");
    // Page protection already exists under "secret", so the same user with a different password is
    // refused with 16.
    EXPECT_EQ(ofd_document_pwd_encrypt_pages(plain.ctx, plain, "admin", "other", &second, 1), 16);
    ASSERT_EQ(ofd_insert_empty_page(plain.ctx, plain, 1, ofd_parse_box("0 0 30 40")), 0);
    // The inserted page moves the protected one from 2 to 3. Copying page 3 to the front then
    // gives "1,4": the copy is protected too, and the source moves on by one. Deleting page 1
    // leaves three pages with the last one protected.
    EXPECT_EQ(ofd_get_page_encrypt(plain.ctx, plain), "3");
    ASSERT_EQ(ofd_copy_page_to(plain.ctx, plain, 3, 1), 0);
    EXPECT_EQ(ofd_get_page_encrypt(plain.ctx, plain), "1,4");
    ASSERT_EQ(ofd_delete_page(plain.ctx, plain, 1), 0);

    OpenPackage doc(saved(plain));
    EXPECT_EQ(doc->encryption_state, int(KWPW_PAGES_PROTECTED));
    ASSERT_EQ(ofd_count_pages(doc.ctx, doc), 3);
    EXPECT_EQ(names(doc).find("Page_1/Content.xml"), std::string::npos) << names(doc);
    // Loading counts from 0, while the page operations and lists above count from 1: index 2 is
    // page 3, the protected one.
    ofd_page *open = ofd_load_page(doc.ctx, doc, 1), *locked = ofd_load_page(doc.ctx, doc, 2);
    EXPECT_FALSE(open->encrypted);
    EXPECT_TRUE(locked->encrypted);
    // A locked page can be loaded, but its content comes back as null, so callers have to check
    // for it.
    EXPECT_EQ(ofd_read_page_content(doc.ctx, locked), nullptr);
    ASSERT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "secret"), 0);
    // Unlocking also updates pages that were loaded before; the same page object becomes readable
    // without being loaded again.
    EXPECT_FALSE(locked->encrypted);
    ofd_entry *content = ofd_read_page_content(doc.ctx, locked);
    EXPECT_NE(content, nullptr);
    // The caller owns the entry and both pages and has to release them while the document still
    // exists.
    ofd_drop_entry(doc.ctx, content);
    fz_drop_page(doc.ctx, &open->super);
    fz_drop_page(doc.ctx, &locked->super);
}

// A scanned page is its picture. What open pages show as well stays readable.
TEST(Encryption, TakesPackagesThatNameTheirPartsCarelessly)
{
    // The page names a picture whose file is not in the package. Protecting must get past the gap
    // instead of failing.
    PackageParts parts = PackageBuilder()
                             .page("<ofd:ImageObject ID=\"9\" Boundary=\"0 0 9 9\" ResourceID=\"8\"/>")
                             .part("Doc_0/Res.xml",
                                 PackageBuilder::root("Res")
                                     + "<ofd:MultiMedias><ofd:MultiMedia ID=\"8\" Type=\"Image\">"
                                       "<ofd:MediaFile>missing.png</ofd:MediaFile></ofd:MultiMedia>"
                                       "</ofd:MultiMedias></ofd:Res>")
                             .parts();
    // Refers to the document part, second in the builder's list, so the edits below change what
    // gets zipped.
    std::string &document = parts[1].second;
    // "Pages/Page_0" has 12 characters. Only the reference turns to lower case; the part keeps its
    // name, so the page is found only if letter case is ignored.
    document.replace(document.find("Pages/Page_0"), 12, "pages/page_0");
    document.insert(document.find("</ofd:CommonData>"), "<ofd:DocumentRes>Res.xml</ofd:DocumentRes>");
    for (const bool whole : { true, false }) {
        OpenPackage plain(zipOf(parts));
        const int first = 1;
        ASSERT_EQ(whole ? ofd_document_pwd_encrypt(plain.ctx, plain, "admin", "secret")
                        : ofd_document_pwd_encrypt_pages(plain.ctx, plain, "admin", "secret", &first, 1),
            0);
        OpenPackage doc(saved(plain));
        ASSERT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "secret"), 0);
        ASSERT_EQ(ofd_count_pages(doc.ctx, doc), 1);
        // Takes the path from the page itself, as its spelling may differ from the part's name.
        // Pages count from 1 here.
        EXPECT_NE(doc.text(ofd_find_page(doc, 1)->path.c_str()).find("ImageObject"), std::string::npos)
            << whole;
    }
}

// Page 1 shows pictures 1 and 2 directly and 4 through composite unit 5; page 2 shows 2 and 3.
// Protecting page 1 must hide 1 and 4, which no open page shows, and leave 2 and 3 readable.
TEST(Encryption, OfPagesTakesThePicturesAlong)
{
    const auto picture = [](const char *id) {
        return std::string("<ofd:ImageObject ID=\"9") + id + "\" Boundary=\"0 0 9 9\" ResourceID=\"" + id
            + "\"/>";
    };
    const auto medium = [](const char *id) {
        return std::string("<ofd:MultiMedia ID=\"") + id + "\" Type=\"Image\"><ofd:MediaFile>" + id
            + ".png</ofd:MediaFile></ofd:MultiMedia>";
    };
    PackageBuilder package;
    package.commonData = "<ofd:DocumentRes>DocumentRes.xml</ofd:DocumentRes>";
    package
        .page(picture("1") + picture("2")
            + "<ofd:CompositeObject ID=\"95\" Boundary=\"0 0 9 9\" ResourceID=\"5\"/>")
        .page(picture("2") + picture("3"))
        .part("Doc_0/DocumentRes.xml",
            PackageBuilder::root("Res", " BaseLoc=\"Res\"") + "<ofd:MultiMedias>" + medium("1") + medium("2")
                + medium("3") + medium("4")
                + "</ofd:MultiMedias><ofd:CompositeGraphicUnits><ofd:CompositeGraphicUnit ID=\"5\" "
                  "Width=\"9\" "
                  "Height=\"9\"><ofd:Content>"
                + picture("4")
                + "</ofd:Content></ofd:CompositeGraphicUnit></ofd:CompositeGraphicUnits></ofd:Res>");
    for (const char *name : { "1", "2", "3", "4" })
        package.part(std::string("Doc_0/Res/") + name + ".png", std::string("picture ") + name);
    PackageParts parts = package.parts();
    // The XML refers to the parts without "./", so the names have to be matched regardless of the
    // prefix.
    for (auto &part : parts) // as some programs store them
        part.first.insert(0, "./");
    OpenPackage plain(zipOf(parts));
    const int first = 1;
    ASSERT_EQ(ofd_document_pwd_encrypt_pages(plain.ctx, plain, "admin", "secret", &first, 1), 0);

    // Searches the raw bytes, not the entry list: ZIP stores names uncompressed, so a leftover
    // entry would show up here.
    const std::string file = saved(plain);
    EXPECT_EQ(file.find("Doc_0/Res/1.png"), std::string::npos) << "the readable one stays nowhere";
    OpenPackage doc(file);
    // Joins the numbers of the pictures that read as their original text. A missing or still
    // encrypted one does not match and is left out, so "23" means that 1 and 4 are hidden.
    const auto readable = [](const OpenPackage &package) {
        std::string all;
        for (const char *name : { "1", "2", "3", "4" })
            if (package.text(("/Doc_0/Res/" + std::string(name) + ".png").c_str())
                == std::string("picture ") + name)
                all += name;
        return all;
    };
    EXPECT_EQ(readable(doc), "23");
    ASSERT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "secret"), 0);
    EXPECT_EQ(readable(doc), "1234");

    // The other page shows a protected picture from now on.
    ofd_entry *content = ofd_read_entry_push(doc.ctx, doc, nullptr, "/Doc_0/Pages/Page_1/Content.xml");
    // The first image on page 2 is picture 2. Pointing it at 1 makes page 2 show 1 and 3, while
    // page 1 still shows 1, 2 and 4.
    ofd_xml *object = kw_xml_find_deep(content->xml, "ImageObject", 0);
    ASSERT_NE(object, nullptr);
    kw_xml_set_attribute(doc.ctx, object, "ResourceID", "1");
    // Marks the edited tree as changed for the save that follows, before the reference to it is
    // given up.
    ofd_set_entry_state(content, ENTRY_CHANGED);
    ofd_drop_entry(doc.ctx, content);
    OpenPackage changed(saved(doc));
    // Protection is worked out again on saving: picture 1 is now on an open page and becomes
    // readable, while 2 is left to the protected page alone and gets hidden. Unlocking still gives
    // all four.
    EXPECT_EQ(readable(changed), "13");
    ASSERT_EQ(ofd_open_encrypt_document(changed.ctx, changed, "admin", "secret"), 0);
    EXPECT_EQ(readable(changed), "1234");
}

// Picture 1 is on page 1 only, 2 on both pages and 3 on page 2. Deleting page 1 may drop picture 1
// but not the shared one, for both kinds of protection and whether or not it is lifted first.
TEST(Encryption, LosesOnlyWhatDeletedPagesAloneShowed)
{
    const auto picture = [](const char *id) {
        return std::string("<ofd:ImageObject ID=\"9") + id + "\" Boundary=\"0 0 9 9\" ResourceID=\"" + id
            + "\"/>";
    };
    PackageBuilder package;
    package.commonData = "<ofd:DocumentRes>DocumentRes.xml</ofd:DocumentRes>";
    std::string media;
    for (const char *id : { "1", "2", "3" }) {
        media += std::string("<ofd:MultiMedia ID=\"") + id + "\" Type=\"Image\"><ofd:MediaFile>" + id
            + ".png</ofd:MediaFile></ofd:MultiMedia>";
        package.part(std::string("Doc_0/Res/") + id + ".png", std::string("picture ") + id);
    }
    package.page(picture("1") + picture("2"))
        .page(picture("2") + picture("3"))
        .part("Doc_0/DocumentRes.xml",
            PackageBuilder::root("Res", " BaseLoc=\"Res\"") + "<ofd:MultiMedias>" + media
                + "</ofd:MultiMedias></ofd:Res>");
    const int both[] = { 1, 2 };
    for (const bool whole : { true, false })
        for (const bool ends : { false, true }) {
            OpenPackage plain(package);
            ASSERT_EQ(whole ? ofd_document_pwd_encrypt(plain.ctx, plain, "admin", "secret")
                            : ofd_document_pwd_encrypt_pages(plain.ctx, plain, "admin", "secret", both, 2),
                0);
            OpenPackage doc(saved(plain));
            ASSERT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "secret"), 0);
            // Lifts the protection in memory only; the deletion and the save come after it, while
            // the parts were still read from an encrypted package.
            if (ends) {
                ASSERT_EQ(ofd_document_pwd_decrypt(doc.ctx, doc, "admin", "secret"), 0);
            }
            ASSERT_EQ(ofd_delete_page(doc.ctx, doc, 1), 0);
            OpenPackage less(saved(doc));
            // Without this the kept parts could not be read, and the empty result expected for
            // picture 1 would prove nothing.
            if (!ends) {
                ASSERT_EQ(ofd_open_encrypt_document(less.ctx, less, "admin", "secret"), 0);
            }
            EXPECT_EQ(less.text("/Doc_0/Res/1.png"), "") << whole;
            // The resource list itself must survive and still name the shared picture; the file
            // alone would be of no use to page 2.
            EXPECT_NE(less.text("/Doc_0/DocumentRes.xml").find("2.png"), std::string::npos) << whole;
            EXPECT_EQ(less.text("/Doc_0/Res/2.png"), "picture 2") << whole;
            EXPECT_EQ(less.text("/Doc_0/Res/3.png"), "picture 3") << whole;
        }
}

// Nothing was saved between both steps, so the package on disk is still protected as a whole.
TEST(Encryption, ReplacesOneProtectionByAnother)
{
    OpenPackage plain(secretPackage());
    ASSERT_EQ(ofd_document_pwd_encrypt(plain.ctx, plain, "admin", "old"), 0);
    const std::string locked = saved(plain);
    for (const bool whole : { false, true }) {
        OpenPackage doc(locked);
        // The document was not unlocked beforehand: removing the protection takes the password and
        // makes the parts available for the next step.
        ASSERT_EQ(ofd_document_pwd_decrypt(doc.ctx, doc, "admin", "old"), 0);
        const int second = 2;
        ASSERT_EQ(whole ? ofd_document_pwd_encrypt(doc.ctx, doc, "other", "new")
                        : ofd_document_pwd_encrypt_pages(doc.ctx, doc, "other", "new", &second, 1),
            0);
        OpenPackage again(saved(doc));
        EXPECT_EQ(again->encryption_state, int(whole ? KWPW_PROTECTED : KWPW_PAGES_PROTECTED));
        // With page 2 alone protected, a.png stays readable because that page does not show it;
        // with the whole package protected it reads as empty.
        EXPECT_EQ(again.text("/Doc_0/Res/a.png"), whole ? "" : "picture one");
        // The former user "admin" must be gone, not listed beside the new one.
        EXPECT_EQ(ofd_get_encrypt_user_list(again.ctx, again), "other");
        ASSERT_EQ(ofd_open_encrypt_document(again.ctx, again, "other", "new"), 0);
        for (const auto &[name, bytes] : secretPackage().parts())
            EXPECT_EQ(again.text(("/" + name).c_str()), bytes) << name;
    }
}

// A wrong old password is refused with 2 and an unknown user with 7. The new password and the flag
// both have to survive a save, after which the old password gives 16.
TEST(Encryption, ChangesThePasswordAndTheMachineFlag)
{
    OpenPackage plain(secretPackage());
    ASSERT_EQ(ofd_document_pwd_encrypt(plain.ctx, plain, "admin", "old"), 0);
    EXPECT_EQ(ofd_document_change_pwd(plain.ctx, plain, "admin", "wrong", "new"), 2);
    EXPECT_EQ(ofd_document_change_pwd(plain.ctx, plain, "admin", "old", "new"), 0);
    EXPECT_EQ(ofd_set_maccode_bind_flag(plain.ctx, plain, "admin", 1), 0);
    EXPECT_EQ(ofd_set_maccode_bind_flag(plain.ctx, plain, "nobody", 1), 7);
    OpenPackage doc(saved(plain));
    EXPECT_EQ(ofd_get_maccode_bind_flag(doc.ctx, doc, "admin"), 1);
    EXPECT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "old"), 16);
    EXPECT_EQ(ofd_open_encrypt_document(doc.ctx, doc, "admin", "new"), 0);
}

// This password is separate from the one that opens a package. Verifying gives 18 while none is
// set and 16 for a wrong one. A second password is refused with 2 and leaves the first in force;
// null removes it.
TEST(PermissionPassword, IsCheckedAndRemoved)
{
    OpenPackage doc(secretPackage());
    EXPECT_EQ(ofd_document_property_verify(doc.ctx, doc, "a"), 18);
    EXPECT_EQ(ofd_add_permissions_encrypt(doc.ctx, doc, "a"), 0);
    EXPECT_EQ(ofd_add_permissions_encrypt(doc.ctx, doc, "b"), 2);
    EXPECT_EQ(ofd_document_property_verify(doc.ctx, doc, "a"), 0);
    EXPECT_EQ(ofd_document_property_verify(doc.ctx, doc, "b"), 16);
    EXPECT_EQ(ofd_add_permissions_encrypt(doc.ctx, doc, nullptr), 0);
    EXPECT_EQ(ofd_document_property_verify(doc.ctx, doc, "a"), 18);
}

// The same on files, as callers see it.
TEST(Encryption, WorksThroughTheTable)
{
    kwpw_ops *ops = nullptr;
    kwpw_load(&ops);
    const std::string path = secretPackage().file("table.ofd"), locked = testFolder() + "/locked.ofd";
    // No user is named here, and the document can then be opened without naming one either.
    ASSERT_EQ(ops->file_pwd_encrypt(path.c_str(), locked.c_str(), nullptr, "secret"), KWPW_OK);
    kwpw_document *doc = nullptr;
    ASSERT_EQ(ops->open_document(locked.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(ops->document_encrypt_type(doc), 1);
    EXPECT_EQ(ops->find_two_faced_page(doc), 0); // there is none yet
    EXPECT_EQ(ops->open_encrypt_document(doc, nullptr, "wrong"), 16);
    EXPECT_EQ(ops->open_encrypt_document_by(doc, nullptr, nullptr, nullptr), KWPW_FAILED);
    EXPECT_EQ(ops->open_encrypt_document(doc, nullptr, "secret"), KWPW_OK);
    EXPECT_EQ(ops->count_pages(doc), 2);
    // The type tells how the file is protected, not whether it is locked, so unlocking leaves it
    // at 1.
    EXPECT_EQ(ops->document_encrypt_type(doc), 1);
    EXPECT_EQ(ops->document_property_verify(doc, "x"), KWPW_NO_PASSWORD);
    // Closed before the calls below rewrite the same file.
    ops->close_document(doc);
    // Without a target path the file is changed in place. The wrong password must leave it intact,
    // or the next call could not succeed.
    EXPECT_EQ(ops->file_pwd_decrypt(locked.c_str(), nullptr, nullptr, "wrong"), 16);
    EXPECT_EQ(ops->file_pwd_decrypt(locked.c_str(), nullptr, nullptr, "secret"), KWPW_OK);
    ASSERT_EQ(ops->open_document(locked.c_str(), &doc, 0), KWPW_OK);
    EXPECT_EQ(ops->document_encrypt_type(doc), 0);
    EXPECT_EQ(ops->count_pages(doc), 2);
    ops->close_document(doc);
    kwpw_unload();
}
