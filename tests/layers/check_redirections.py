"""Calls of MuPDF's that are redirected to our functions arrive there. usage: check_redirections.py LIBRARY

Where a linker option is lost, or MuPDF has moved a function beside its callers, nothing else fails: __wrap_<name>
is there, and nobody calls it.
"""
import re
import sys

from check_raising import disassemble

ONLY_WE_CALL = {"__wrap_pdf_delete_page", "__wrap_pdf_delete_page_range"}
OUR_OWN = re.compile("_Z|__wrap_")

callers = {}
for name, _, code in disassemble(sys.argv[1]):
    if name.startswith("__wrap_"):
        callers.setdefault(name, set())
    for _, _, _, callee in code:
        if callee and callee.startswith("__wrap_") and callee != name:
            callers.setdefault(callee, set()).add(name)
lost = [name for name, found in sorted(callers.items())
        if not any(name in ONLY_WE_CALL or not OUR_OWN.match(caller) for caller in found)]
for name in lost:
    print(name + ": MuPDF never calls it")
if not callers:
    print("nothing is redirected")
sys.exit(1 if lost or not callers else 0)
