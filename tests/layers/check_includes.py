"""A folder includes only from itself and from below it. usage: check_includes.py SOURCE_FOLDER"""
import pathlib
import re
import sys

# The longest matching folder decides; beyond its list it may include from itself. "document/*.h" are the headers
# that lie in the folder itself.
MAY_INCLUDE = {
    "base": [],
    "crypto": [],
    "engine": ["crypto"],
    "engine/fitz": [],
    "engine/records": ["engine/fitz"],
    "engine/pdf": ["crypto", "engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read",
                   "engine/ofd/run", "engine/ofd/write", "engine/ofd/edit", "engine/ofd/sign",
                   "engine/table/kwpw_ops.h"],
    "engine/ofd/read": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/run", "engine/ofd/protect"],
    "engine/ofd/run": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read"],
    "engine/ofd/protect": ["crypto", "engine/fitz", "engine/ofd/package.h", "engine/ofd/read"],
    "engine/ofd/write": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read", "engine/ofd/run",
                         "engine/ofd/protect", "engine/ofd/sign/parts.h", "engine/ofd/sign/known_parts.h"],
    "engine/ofd/edit": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read", "engine/ofd/run",
                        "engine/ofd/protect", "engine/ofd/write"],
    "engine/ofd/sign": ["crypto", "engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read",
                        "engine/ofd/run", "engine/ofd/write", "engine/table/kwpw_ops.h"],
    "seal": ["base", "crypto"],
    "document/*.h": ["base", "seal", "engine/table"],
    "document/model": ["document/*.h", "base", "seal", "engine/table"],
    "document/image": ["document/model", "document/*.h", "base"],
    "document/ofd": ["document/model", "document/*.h", "base"],
    "document/fixed": ["document/model", "document/*.h", "base", "seal", "engine/table"],
    "document/pdf": ["document/fixed", "document/model", "document/*.h", "base", "seal", "engine/table"],
    "document/manager": ["document/pdf", "document/ofd", "document/fixed", "document/image", "document/model",
                         "document/*.h", "base"],
    "ui": ["document", "seal", "base"],
    "ui/widgets": ["base"],
    "reader/mainframe": ["ui", "document", "seal", "base"],
    "reader/launcher": ["reader/mainframe", "ui", "document", "seal", "base"],
    "reader/frames/ofd": ["ui", "document", "seal", "base"],
    "reader/frames/pdf": ["ui", "document", "seal", "base"],
    "reader/frames/image": ["ui", "document", "seal", "base"],
    "programs": ["ui/widgets", "ui/print", "ui/signing/OpenProtection.h", "seal", "document", "base", "crypto"],
    "automation/component": ["base"],
    "automation": ["reader/mainframe/KWMainFrameApi.h", "ui/frame", "ui/widgets", "base"],
    "platform": ["seal/format", "base", "crypto"],
}
EVERYBODY = ["engine/table/oes_entries.h", "engine/table/oes_entries.def"]
SOURCES = {".h", ".cpp", ".c", ".def"}


def below(path, folder):
    return path == folder or path.startswith(folder + "/") or pathlib.PurePath(path).match(folder)


def faults(root):
    tops = {layer.split("/")[0] for layer in MAY_INCLUDE}
    for path in sorted(root.glob("**/*")):
        name = path.relative_to(root).as_posix()
        if path.suffix not in SOURCES or name.split("/")[0] not in tops:
            continue
        layers = [layer for layer in MAY_INCLUDE if below(name, layer)]
        if not layers:
            yield name, "lies in no layer"
            continue
        layer = max(layers, key=len)
        allowed = MAY_INCLUDE[layer] + EVERYBODY + [layer]
        for include in re.findall(r'^\s*#\s*include\s*"([^"]+)"', path.read_text("utf-8"), re.M):
            if include.endswith(".moc"):
                continue
            if include.split("/")[0] not in tops:
                yield name, "includes %s, which is not written from the root" % include
            elif not any(below(include, folder) for folder in allowed):
                yield name, "may not include %s" % include


found = list(faults(pathlib.Path(sys.argv[1])))
for name, fault in found:
    print(name + ":", fault)
sys.exit(1 if found else 0)
