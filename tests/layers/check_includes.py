"""A folder includes only from itself and from below it. usage: check_includes.py SOURCE_FOLDER"""
import pathlib
import re
import sys

# The longest matching folder decides; beyond its list it may include from itself. "document/*.h" are the headers
# that lie in the folder itself; who may include from "document" may include only these.
MAY_INCLUDE = {
    "base": [],
    "crypto": [],
    "engine": ["crypto"],
    "engine/fitz": ["engine/mupdf/undeclared.h"],
    "engine/mupdf": ["engine/fitz"],
    "engine/records": ["crypto", "engine/fitz", "engine/table/kwpw_ops.h"],
    "engine/pdf": ["crypto", "engine/fitz", "engine/mupdf", "engine/records", "engine/ofd/package.h", "engine/ofd/read",
                   "engine/ofd/run", "engine/ofd/write", "engine/ofd/edit", "engine/ofd/sign",
                   "engine/table/kwpw_ops.h"],
    "engine/convert": ["engine/fitz", "engine/records", "engine/ofd", "engine/pdf", "engine/table/kwpw_ops.h"],
    "engine/ofd/read": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/run", "engine/ofd/protect"],
    "engine/ofd/run": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read"],
    "engine/ofd/protect": ["crypto", "engine/fitz", "engine/ofd/package.h", "engine/ofd/read"],
    "engine/ofd/write": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read", "engine/ofd/run",
                         "engine/ofd/protect", "engine/ofd/sign/parts.h", "engine/ofd/sign/parts.h"],
    "engine/ofd/edit": ["engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read", "engine/ofd/run",
                        "engine/ofd/protect", "engine/ofd/write"],
    "engine/ofd/sign": ["crypto", "engine/fitz", "engine/records", "engine/ofd/package.h", "engine/ofd/read",
                        "engine/ofd/run", "engine/ofd/write", "engine/ofd/edit/annot_edit.h",
                        "engine/table/kwpw_ops.h"],
    "seal": ["base", "crypto"],
    "document/*.h": ["base", "seal", "engine/table"],
    "document/model": ["document/*.h", "base", "seal", "engine/table"],
    "document/image": ["document/model", "document/*.h", "base"],
    "document/ofd": ["document/model", "document/*.h", "base"],
    "document/fixed": ["document/model", "document/*.h", "base", "seal", "engine/table"],
    "document/pdf": ["document/fixed", "document/model", "document/*.h", "base", "seal", "engine/table"],
    "document/manager": ["document/pdf", "document/ofd", "document/fixed", "document/image", "document/model",
                         "document/*.h", "base"],
    "ui/widgets": ["base"],
    "ui/providers": ["ui/widgets", "document", "seal", "base"],
    "ui/frame": ["ui/widgets", "document", "base"],
    "ui/view": ["ui/frame", "ui/widgets", "document", "base"],
    "ui/ribbon": ["ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/panel": ["ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/annot": ["ui/panel", "ui/ribbon", "ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/edit": ["ui/annot", "ui/ribbon", "ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/signing": ["ui/annot", "ui/panel", "ui/view", "ui/frame", "ui/widgets", "document", "seal", "base"],
    "ui/stamp": ["ui/signing", "ui/panel", "ui/view", "ui/frame", "ui/widgets", "document", "seal", "base"],
    "ui/print": ["ui/signing", "ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/jobs": ["ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/pages": ["ui/jobs", "ui/panel", "ui/ribbon", "ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "ui/window": ["ui/pages", "ui/jobs", "ui/print", "ui/stamp", "ui/signing", "ui/edit", "ui/annot", "ui/panel",
                  "ui/ribbon", "ui/view", "ui/frame", "ui/widgets", "document", "base"],
    "reader/mainframe": ["ui", "document", "seal", "base"],
    "reader/launcher": ["reader/mainframe", "ui", "document", "seal", "base"],
    "reader/frames/ofd": ["ui", "document", "seal", "base"],
    "reader/frames/pdf": ["ui", "document", "seal", "base"],
    "reader/frames/image": ["ui", "document", "seal", "base"],
    "programs": ["ui/widgets", "ui/print", "ui/providers/KWOESManager.h", "ui/signing/OpenProtection.h", "seal",
                 "document", "base", "crypto"],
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
        allowed = [folder + "/*.h" if folder + "/*.h" in MAY_INCLUDE else folder for folder in MAY_INCLUDE[layer]]
        allowed += EVERYBODY + [layer]
        for include in re.findall(r'^\s*#\s*include\s*"([^"]+)"', path.read_text("utf-8"), re.M):
            if include.endswith(".moc"):
                continue
            if include.split("/")[0] not in tops:
                yield name, "includes %s, which is not written from the root" % include
            elif not any(below(include, folder) for folder in allowed):
                yield name, "may not include %s" % include


def circles():
    """Here each folder names only those above it in the list, so none can include itself through others."""
    for top in ("document", "ui"):
        above = []
        for layer in (layer for layer in MAY_INCLUDE if below(layer, top)):
            for folder in MAY_INCLUDE[layer]:
                if below(folder, top) and folder not in above:
                    yield layer, "is to include %s, which does not stand above it in the list" % folder
            above.append(layer)


found = list(circles()) + list(faults(pathlib.Path(sys.argv[1])))
for name, fault in found:
    print(name + ":", fault)
sys.exit(1 if found else 0)
