"""No object with a destructor lives across a call that can raise. usage: check_raising.py LIBRARY

The engine's errors jump: they pass by the destructors of all that lives between fz_throw and the fz_catch.
What the compiler wrote into an unoptimised library tells both sides exactly: its exception tables say at which
calls something waits to be destroyed, its calls say who reaches fz_throw.
"""
import bisect
import collections
import re
import struct
import subprocess
import sys

RAISE = {"fz_throw", "fz_vthrow", "fz_rethrow", "fz_rethrow_if"}
# They call back, or catch by other means, but hand no error on. Those for archives raise only where one lacks
# the function, which ours have.
NEVER = re.compile(
    r"^(fz_(do_|push_try|var_imp|warn|vwarn|flush_warnings|lock|unlock|free|caught)|_?(fz|pdf|kw|kw_pdf)_(drop|keep)_"
    r"|fz_(has|count|list)_archive_entr(y|ies)$)")


class Library:
    def __init__(self, path):
        self.bytes = open(path, "rb").read()
        self.sections = {}
        for line in run("readelf", "-SW", path).splitlines():
            found = re.match(r"\s*\[\s*\d+\]\s+(\S+)\s+\S+\s+([0-9a-f]+) ([0-9a-f]+) ([0-9a-f]+)", line)
            if found:
                self.sections[found[1]] = [int(found[i], 16) for i in (2, 3, 4)]
        self.offset = self.sections[".eh_frame"][1] - self.sections[".eh_frame"][0]
        self.tables = self.sections[".gcc_except_table"]

    # An address, and what is read there; each answers the address behind it.
    def number(self, at, form="<i"):
        place = at + self.offset
        return struct.unpack_from(form, self.bytes, place)[0], at + struct.calcsize(form)

    def uleb(self, at, base=None):
        value = shift = 0
        base = self.offset if base is None else base
        while True:
            byte = self.bytes[at + base]
            value |= (byte & 127) << shift
            at, shift = at + 1, shift + 7
            if byte < 128:
                return value, at

    def functions_with_cleanups(self):
        """(start of a function, address of its table)"""
        start, _, size = self.sections[".eh_frame"]
        at, with_table = start, {}
        while at < start + size:
            length, body = self.number(at, "<I")
            if not length:
                break
            link, after = self.number(body, "<I")
            if not link:
                place = after + 1 + self.offset
                with_table[at] = b"L" in self.bytes[place:self.bytes.index(0, place)]
            elif with_table[body - link]:
                first, after = self.number(after)[0] + after, after + 8
                _, after = self.uleb(after)
                table, _ = self.number(after)
                if table:
                    yield first, after + table
            at = body + length

    def cleanups(self, function, table):
        """The calls of a function at which something waits: (first address, end, where it is destroyed)"""
        base = self.tables[1] - self.tables[0]
        at = table + 1
        types, at = self.bytes[at + base], at + 1
        if types != 0xFF:
            _, at = self.uleb(at, base)
        length, at = self.uleb(at + 1, base)
        end = at + length
        while at < end:
            row = []
            for _ in range(4):
                value, at = self.uleb(at, base)
                row.append(value)
            if row[2]:
                yield function + row[0], function + row[0] + row[1], row[2]


def run(*command):
    return subprocess.run(command, check=True, capture_output=True, text=True).stdout


def disassemble(path):
    """name and instructions (address, kind, target address, target name) of every function; only jumps and calls"""
    name, code = None, []
    heading = re.compile(r"^([0-9a-f]+) <(.+)>:$")
    step = re.compile(r"^\s*([0-9a-f]+):\s+(?:bnd |notrack )?(call|j\w+|ret)\s*(?:([0-9a-f]+) <([^>+]+)(\+0x[0-9a-f]+)?>)?")
    with subprocess.Popen(["objdump", "-d", "--no-show-raw-insn", "-j", ".text", path], stdout=subprocess.PIPE, text=True) as pipe:
        for line in pipe.stdout:
            found = step.match(line)
            if found:
                target = int(found[3], 16) if found[3] else None
                callee = re.sub("[@$]plt$", "", found[4]) if found[4] else None
                code.append((int(found[1], 16), found[2], target, callee))
            elif line[0] != " " and (found := heading.match(line)):
                if name:
                    yield name, start, code
                name, start, code = found[2], int(found[1], 16), []
    yield name, start, code


def tries(start, code, pads):
    """For each instruction the fz_try round it: what waited to be destroyed when each began."""
    addresses = [step[0] for step in code]
    state = {}
    todo = [(0, ())]
    while todo:
        i, open_tries = todo.pop()
        while i < len(code) and i not in state:
            state[i] = open_tries
            address, kind, target, name = code[i]
            if kind == "call" and name == "fz_do_try":
                open_tries += (pads(address),)
            elif kind == "call" and name == "fz_do_catch":
                open_tries = open_tries[:-1]
            elif kind[0] == "j" and target is not None and start <= target <= addresses[-1]:
                todo.append((bisect.bisect_left(addresses, target), open_tries))
            if kind in ("jmp", "ret"):
                break
            i += 1
    return state


def destroys(code, address):
    """Whether a cleanup does anything: the allocator of a text about to be made has an empty destructor."""
    i = bisect.bisect_left([step[0] for step in code], address)
    for _ in range(1000):
        if i >= len(code):
            return True
        _, kind, target, callee = code[i]
        if callee == "_Unwind_Resume":
            return False
        if kind == "call" and not re.match(r"_ZN(Sa|St15__new_allocator)I.*ED[0-2]Ev$", callee or ""):
            return True
        i = bisect.bisect_left([step[0] for step in code], target) if kind == "jmp" and target else i + 1
    return True


def faults(path):
    library = Library(path)
    waiting = {function: sorted(library.cleanups(function, table))
               for function, table in library.functions_with_cleanups()}
    callers, checks = collections.defaultdict(set), []
    for name, start, code in disassemble(path):
        rows = waiting.get(start, [])
        idle = {pad for pad in {row[2] for row in rows} if not destroys(code, start + pad)}
        rows = [row for row in rows if row[2] not in idle]

        def pads(address):
            i = bisect.bisect_right(rows, (address, 1 << 62)) - 1
            return rows[i][2] if i >= 0 and address < rows[i][1] else 0

        catches = any(step[3] == "fz_do_try" for step in code)
        state = tries(start, code, pads) if catches else {}
        for i, (address, kind, target, callee) in enumerate(code):
            if callee is None or callee == name:
                continue
            open_tries = state.get(i, ())
            if not open_tries:
                callers[callee].add(name)
            if kind == "call" and pads(address) and pads(address) != (open_tries[-1] if open_tries else 0):
                checks.append((name, callee))
    raising, todo = set(), list(RAISE)
    reason = {}
    while todo:
        name = todo.pop()
        if name not in raising:
            raising.add(name)
            for caller in callers[name]:
                if not NEVER.match(caller):
                    reason.setdefault(caller, name)
                    todo.append(caller)
    for name, callee in sorted(set(checks)):
        if callee in raising and not NEVER.match(callee):
            chain = [callee]
            while chain[-1] not in RAISE:
                chain.append(reason[chain[-1]])
            yield name, chain


if __name__ == "__main__":
    found = list(faults(sys.argv[1]))
    text = "\n".join("%s: something with a destructor lives across %s" % (name, " -> ".join(chain)) for name, chain in found)
    print(subprocess.run(["c++filt"], input=text, capture_output=True, text=True).stdout)
    sys.exit(1 if found else 0)
