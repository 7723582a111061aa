// A PDF page with a signature as other programs make it: by openssl, with an RSA key.
#ifndef TESTS_ENGINE_SIGNED_PDF_H
#define TESTS_ENGINE_SIGNED_PDF_H

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

// In bytes; in the text it takes twice as many hex digits, and the value has to fit in.
const size_t roomForValue = 8192;

// What the signature's dictionary begins with, before it is there.
inline std::string unsignedValue(const std::string &sub_filter)
{
    // The three numbers hold the place for the real ones and take 20 characters, as do those that
    // signPdf writes.
    return "<</Type/Sig/Filter/Adobe.PPKLite/SubFilter/" + sub_filter
        + "/ByteRange[0 111111 222222 333333]/Contents<" + std::string(2 * roomForValue, '0') + ">";
}

// Puts the signature there that the command, in its folder, makes of the file "ranges", as "value".
inline std::string signPdf(std::string text, const std::string &folder, const std::string &command)
{
    // The hex string is left out of the signature together with both its brackets, which makes
    // 16386 characters.
    const size_t contents = text.find("<000"), end = contents + 2 * roomForValue + 2;
    char number[32];
    snprintf(number, sizeof number, "%6zu %6zu %6zu", contents, end, text.size() - end);
    // Padding to six places keeps the length, so the offsets in the xref table stay right. It has
    // to be done before the ranges are written, because the numbers are signed too.
    text.replace(text.find("111111 2"), strlen(number), number);
    // The stream is a temporary: it is closed before the command reads the file.
    std::ofstream(folder + "/ranges") << text.substr(0, contents) + text.substr(end);
    const std::string line = "cd '" + folder + "' && " + command;
    if (system(line.c_str()) != 0)
        throw std::runtime_error(line);
    std::ifstream file(folder + "/value", std::ios::binary);
    const std::string value{ std::istreambuf_iterator<char>(file), {} };
    for (size_t i = 0; i < value.size(); ++i) {
        // Without the cast a negative char would print as eight digits. What the value does not
        // fill remains zeros.
        snprintf(number, sizeof number, "%02x", (unsigned char)value[i]);
        text.replace(contents + 1 + 2 * i, 2, number, 2);
    }
    return text;
}

enum place_of_annot { BEFORE_SIGNATURE, AT_END, LEFT_OPEN }; // behind everything, without its last word

// The folder has the signer's "key.pem" and "cert.pem". The time is that of the field. `annot` is object 6.
inline std::string signedPdf(const std::string &folder, const std::string &arguments,
    const std::string &sub_filter, time_t when, const std::string &annot = "",
    place_of_annot at = BEFORE_SIGNATURE)
{
    char date[32], number[24];
    strftime(date, sizeof date, "D:%Y%m%d%H%M%SZ", gmtime(&when));
    const std::string objects[] = { "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/SigFlags 3>>>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 100 100]>>",
        std::string("<</Type/Page/Parent 2 0 R/Resources<<>>/Annots[4 0 R") + (annot.empty() ? "" : " 6 0 R")
            + "]>>",
        "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/Rect[10 10 50 50]/P 3 0 R/V 5 0 R>>",
        unsignedValue(sub_filter) + "/M(" + date + ")>>" };
    std::string text = "%PDF-1.7\n", places, last;
    // Notes the offset before the object is appended. The entry waits in last, because it belongs
    // behind those of 1 to 5 even where object 6 comes first in the file.
    const auto add = [&] {
        snprintf(number, sizeof number, "%010zu 00000 n \n", text.size());
        last = number;
        text += "6 0 obj\n" + annot + (at == LEFT_OPEN ? "" : "\nendobj\n");
    };
    if (!annot.empty() && at == BEFORE_SIGNATURE)
        add();
    for (const std::string &object : objects) {
        snprintf(number, sizeof number, "%010zu 00000 n \n", text.size());
        places += number;
        text += std::to_string(&object - objects + 1) + " 0 obj\n" + object + "\nendobj\n";
    }
    if (at == AT_END)
        add();
    const size_t table = text.size();
    // As long as an xref entry, 20 bytes, so putting in the offset afterwards moves nothing.
    const std::string unknown(20, '?');
    text += std::string("xref\n0 ") + (annot.empty() ? "6" : "7") + "\n0000000000 65535 f \n" + places
        + (at == LEFT_OPEN ? unknown : last) + "trailer<</Root 1 0 R/Size 7>>\nstartxref\n"
        + std::to_string(table) + "\n%%EOF\n";
    if (at == LEFT_OPEN) {
        add();
        text.replace(text.find(unknown), last.size(), last);
    }
    // With this filter what gets signed is the SHA-1 digest of the ranges, so the digest takes the
    // place of the file.
    const std::string digest = sub_filter == "adbe.pkcs7.sha1"
        ? "openssl dgst -sha1 -binary -out digest ranges && mv digest ranges && "
        : "";
    return signPdf(text, folder,
        digest
            + "openssl cms -sign -in ranges -binary -signer cert.pem -inkey key.pem -outform DER -out value "
            + arguments);
}

#endif
