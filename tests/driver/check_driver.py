"""What scripts learn from engine-driver: exit codes, and a word for each signature. usage: check_driver.py INSTALLED_FOLDER"""
import json
import os
import resource
import subprocess
import sys
import tempfile

PROGRAMS = sys.argv[1] + "/bin/"
SIGN = ["--seal", "1001", "--pages", "1", "--at", "150,250"]


def pdf():
    objects = ["<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F 5 0 R>>>>/Contents 4 0 R>>",
               "<</Length 41>>stream\nBT /F 12 Tf 60 700 Td (the contract) Tj ET\nendstream",
               "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"]
    text, places = "%PDF-1.7\n", []
    for number, each in enumerate(objects, 1):
        places.append(len(text))
        text += "%d 0 obj%s\nendobj\n" % (number, each)
    table = "xref\n0 6\n0000000000 65535 f \n" + "".join("%010d 00000 n \n" % place for place in places)
    return text + table + "trailer<</Size 6/Root 1 0 R>>\nstartxref\n%d\n%%%%EOF\n" % len(text)


def start(*arguments, **more):
    return subprocess.Popen([PROGRAMS + "engine-driver", *arguments], stdin=subprocess.PIPE, text=True,
                            stdout=more.pop("stdout", subprocess.PIPE), stderr=subprocess.PIPE, **more)


failures = []


def expect(wanted, *arguments, pin="123456\n", **more):
    program = start(*arguments, **more)
    answer, error = program.communicate(pin)
    if program.returncode != wanted or (wanted and not answer and not error):
        failures.append("%s: %d, not %d: %s" % (" ".join(arguments), program.returncode, wanted, error))
    return answer


def verdicts(answer):
    return [signature["verdict"] for signature in json.loads(answer)]


def check():
    open("plain.pdf", "w").write(pdf())
    expect(0, "convert", "plain.pdf", "plain.ofd")
    for kind in ("ofd", "pdf"):
        plain, sealed, torn = "plain." + kind, "sealed." + kind, "torn." + kind
        expect(0, "sign", plain, sealed, *SIGN)
        assert verdicts(expect(0, "verify", sealed)) == ["good"]
        stranger = dict(os.environ, SOFTSEAL_STORE=os.path.abspath("other"))
        assert verdicts(expect(3, "verify", sealed, env=stranger)) == ["doubtful"]
        expect(0, "pages", sealed, "broken." + kind, "insert", "1", "--break-seals")
        assert verdicts(expect(4, "verify", "broken." + kind)) == ["wrong"]
        assert verdicts(expect(5, "verify", plain)) == []
        open(torn, "wb").write(open(plain, "rb").read()[:200])
        expect(6, "verify", torn)
        whole = open(sealed, "rb").read()
        open(torn, "wb").write(whole[:len(whole) * 2 // 3])  # a PDF file without its seal still has its pages
        expect(6, "verify", torn)
        expect(6, "sign", torn, "new", *SIGN)
        expect(11, "pages", sealed, "new", "insert", "1")

        # Two at once seal the same file: whoever is told that it is done has his seal in there.
        for _ in range(4):
            both = "both." + kind
            open(both, "wb").write(open(plain, "rb").read())
            signers = [start("sign", both, both, *SIGN) for _ in range(2)]
            for signer in signers:
                signer.stdin.write("123456\n")
                signer.stdin.flush()
            done = [signer.wait() for signer in signers]
            assert set(done) <= {0, 10} and len(verdicts(expect(0, "verify", both))) == done.count(0), done

    for wanted, arguments in (
            (2, SIGN[:-2]), (2, SIGN[:2]), (2, SIGN[2:]), (2, SIGN + ["--sise", "9,9"]), (2, SIGN + ["--size", "9"]),
            (2, SIGN[:-1] + ["15o,250"]), (2, SIGN[:-1] + ["150"]), (2, SIGN + SIGN), (2, SIGN + ["--cross", "9"]),
            (2, SIGN[:3] + ["x", "--at", "1,1"]), (9, SIGN[:3] + ["2", "--at", "1,1"]),
            (9, SIGN[:-1] + ["5000,250"]), (9, SIGN[:2] + ["--cross", "2", "--at", "5000"]), (2, SIGN[:-1] + ["0.5,0"]),
            (9, ["--seal", "4711"] + SIGN[2:]), (9, ["--seal", "1001", "--keyword", "nowhere"]),
            (9, ["--seal", "1001", "--keyword", "contract", "--size", "90,90"])):
        expect(wanted, "sign", "plain.ofd", "new", *arguments)
    expect(9, "sign", "plain.ofd", "no/folder/new", *SIGN)
    for kind in ("ofd", "pdf"):
        expect(9, "sign", "plain." + kind, ".", *SIGN)
    expect(8, "sign", "plain.ofd", "new", *SIGN, restore_signals=False,  # SIGXFSZ stays ignored
           preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (20000, 20000)))
    expect(7, "sign", "plain.ofd", "new", *SIGN, pin="000000\n")
    expect(2, "sign", "plain.ofd", "new", *SIGN, pin="")
    expect(2, "sign", "plain.ofd", "new", *SIGN, preexec_fn=lambda: os.close(0))
    expect(6, "verify", "missing.ofd")
    expect(8, "verify", "sealed.ofd", stdout=open("/dev/full", "w"))
    expect(2, "verify", "sealed.ofd", "--quietly")
    assert not os.path.exists("new")


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    for store in ("other", "store"):
        os.environ["SOFTSEAL_STORE"] = os.path.abspath(store)
        subprocess.run([PROGRAMS + "softseal"], input="123456\n", text=True, check=True, stdout=subprocess.DEVNULL)
    check()
    os.chdir("/")
sys.exit("\n".join(failures) or 0)
