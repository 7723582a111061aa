"""Calls of MuPDF's that are redirected to our functions arrive there, and each has a row in the table that says why.
usage: check_redirections.py LIBRARY [TABLE TESTS]

Where a linker option is lost, or MuPDF has moved a function beside its callers, nothing else fails: __wrap_<name>
is there, and nobody uses it.
"""
import collections
import pathlib
import re
import subprocess
import sys

ONLY_WE_CALL = {"__wrap_pdf_delete_page"}

users = collections.defaultdict(set)
function = None
code = subprocess.run(["objdump", "-d", "--no-show-raw-insn", sys.argv[1]], check=True, capture_output=True, text=True)
for heading, used in re.findall(r"^[0-9a-f]+ <(.+)>:$|<(__wrap_\w+)", code.stdout, re.M):
    function = heading.removesuffix(".cold") or function # the compiler puts aside what seldom runs
    if function.startswith("__wrap_"):
        users[function] |= set()
    elif used and (used in ONLY_WE_CALL or not function.startswith("_Z")): # our functions' names are C++
        users[used].add(function)
faults = [name + ": MuPDF never calls it" for name in sorted(users) if not users[name]]
if not users:
    faults.append("nothing is redirected")

if len(sys.argv) > 2:
    table = pathlib.Path(sys.argv[2])
    tests = "".join(file.read_text() for file in pathlib.Path(sys.argv[3]).rglob("*_test.cpp"))
    known = {"%s.%s" % test for test in re.findall(r"^TEST(?:_F|_P)?\((\w+), (\w+)\)", tests, re.M)}
    rows = [[part.strip() for part in row.split("|")] for row in table.read_text().splitlines() if row[:1] not in ("", "#")]
    named = set()
    for functions, file, reason, test in rows:
        code = (table.parent / file).read_text()
        for name in functions.split():
            named.add("__wrap_" + name)
            if not re.search(r"\b__wrap_" + name + r"\b", code):
                faults.append(name + ": not in " + file)
        if test not in known:
            faults.append(functions + ": there is no test " + test)
    faults += [name + ": has no row" for name in sorted(users.keys() - named)]

print("\n".join(faults))
sys.exit(1 if faults else 0)
