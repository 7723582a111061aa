"""Calls of MuPDF's that are redirected to our functions arrive there. usage: check_redirections.py LIBRARY

Where a linker option is lost, or MuPDF has moved a function beside its callers, nothing else fails: __wrap_<name>
is there, and nobody uses it.
"""
import collections
import re
import subprocess
import sys

ONLY_WE_CALL = {"__wrap_pdf_delete_page", "__wrap_pdf_delete_page_range"}

users = collections.defaultdict(set)
function = None
code = subprocess.run(["objdump", "-d", "--no-show-raw-insn", sys.argv[1]], check=True, capture_output=True, text=True)
for heading, used in re.findall(r"^[0-9a-f]+ <(.+)>:$|<(__wrap_\w+)", code.stdout, re.M):
    function = heading.removesuffix(".cold") or function # the compiler puts aside what seldom runs
    if function.startswith("__wrap_"):
        users[function] |= set()
    elif used and (used in ONLY_WE_CALL or not function.startswith("_Z")): # our functions' names are C++
        users[used].add(function)
lost = sorted(name for name in users if not users[name])
for name in lost:
    print(name + ": MuPDF never calls it")
if not users:
    print("nothing is redirected")
sys.exit(1 if lost or not users else 0)
