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

// The folder has the signer's "key.pem" and "cert.pem". The time is that of the field. `annot`, which stands
// before the signature in the file, or at its end, is object 6.
inline std::string signedPdf(const std::string &folder, const std::string &arguments,
    const std::string &sub_filter, time_t when, const std::string &annot = "", bool at_end = false)
{
    const size_t room = 8192;
    char date[32], number[24];
    strftime(date, sizeof date, "D:%Y%m%d%H%M%SZ", gmtime(&when));
    const std::string objects[] = { "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/SigFlags 3>>>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 100 100]>>",
        std::string("<</Type/Page/Parent 2 0 R/Resources<<>>/Annots[4 0 R") + (annot.empty() ? "" : " 6 0 R")
            + "]>>",
        "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/Rect[10 10 50 50]/P 3 0 R/V 5 0 R>>",
        "<</Type/Sig/Filter/Adobe.PPKLite/SubFilter/" + sub_filter + "/M(" + date
            + ")/ByteRange[0 11111 22222 33333]/Contents<" + std::string(2 * room, '0') + ">>>" };
    std::string text = "%PDF-1.7\n", places, last;
    const auto add = [&] {
        snprintf(number, sizeof number, "%010zu 00000 n \n", text.size());
        last = number;
        text += "6 0 obj\n" + annot + "\nendobj\n";
    };
    if (!annot.empty() && !at_end)
        add();
    for (const std::string &object : objects) {
        snprintf(number, sizeof number, "%010zu 00000 n \n", text.size());
        places += number;
        text += std::to_string(&object - objects + 1) + " 0 obj\n" + object + "\nendobj\n";
    }
    if (at_end)
        add();
    const size_t table = text.size(), contents = text.find("<000"), end = contents + 2 * room + 2;
    text += std::string("xref\n0 ") + (last.empty() ? "6" : "7") + "\n0000000000 65535 f \n" + places + last
        + "trailer<</Root 1 0 R/Size 7>>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
    snprintf(number, sizeof number, "%5zu %5zu %5zu", contents, end, text.size() - end);
    text.replace(text.find("11111 2"), strlen(number), number);

    std::ofstream(folder + "/ranges") << text.substr(0, contents) + text.substr(end);
    const std::string digest = sub_filter == "adbe.pkcs7.sha1"
        ? "openssl dgst -sha1 -binary -out digest ranges && mv digest ranges && "
        : "";
    const std::string command = "cd '" + folder + "' && " + digest
        + "openssl cms -sign -in ranges -binary -signer cert.pem -inkey key.pem -outform DER -out value "
        + arguments;
    if (system(command.c_str()) != 0)
        throw std::runtime_error(command);
    std::ifstream file(folder + "/value", std::ios::binary);
    const std::string value{ std::istreambuf_iterator<char>(file), {} };
    for (size_t i = 0; i < value.size(); ++i) {
        snprintf(number, sizeof number, "%02x", (unsigned char)value[i]);
        text.replace(contents + 1 + 2 * i, 2, number, 2);
    }
    return text;
}

#endif
