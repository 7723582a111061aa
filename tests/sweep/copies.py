#!/usr/bin/python3
"""Masks words in PDF files at random, makes copies on every road and takes them apart with other programs.

    tests/sweep/copies.py [--seed N] [--count N] FILE...

Needs python3-pikepdf, python3-fonttools, poppler-utils and a built tree. Prints a line for each fault: a covered
word that a copy still has, one that is lost beside the masks, a page that looks otherwise, a file that grew.
"""
import argparse
import html
import io
import os
import random
import re
import subprocess
import sys
import tempfile
import unicodedata
import zipfile

import pikepdf
from fontTools.ttLib import TTFont
from PIL import Image, ImageChops

ROOT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
DRIVER = os.path.join(ROOT, 'build/inst/bin/engine-driver')


def run(*command):
    return subprocess.run(command, capture_output=True, timeout=300)


def letters(text):
    """As words are compared: without blanks and signs."""
    return ''.join(c for c in unicodedata.normalize('NFKC', text).lower() if c.isalnum())


def turn_of(page):
    while page.get('/Rotate') is None and '/Parent' in page:
        page = page.Parent
    return int(page.get('/Rotate', 0)) % 360


def words_of(path):
    """(page, box from the top left, text) of each word, and the sizes of the pages."""
    words, sizes = [], []
    with pikepdf.open(path) as pdf:
        turns = [turn_of(page) for page in pdf.pages]
    for line in run('pdftotext', '-cropbox', '-bbox', path, '-').stdout.decode(errors='replace').split('\n'):
        if found := re.search(r'<page width="([\d.]+)" height="([\d.]+)"', line):
            size = (float(found[1]), float(found[2]))
            sizes.append(size[::-1] if turns[len(sizes)] % 180 else size)
        if found := re.search(r'xMin="([-\d.]+)" yMin="([-\d.]+)" xMax="([-\d.]+)" yMax="([-\d.]+)">(.*)</word>', line):
            words += pieces(len(sizes), tuple(float(found[i]) for i in range(1, 5)), html.unescape(found[5]))
    return [word for word in words if is_on_page(word[1], sizes[word[0] - 1])], sizes


def pieces(page, box, text):
    """Chinese lines have no blanks: somebody masks a name within them."""
    size = 3 if len(text) > 3 and all(ord(letter) > 0x2e80 for letter in text) else len(text)
    left, top, right, bottom = box
    upright = bottom - top > right - left  # one below the other
    step = (bottom - top if upright else right - left) / len(text)
    for at in range(0, len(text), size):
        ends = [(top if upright else left) + place * step for place in (at, min(at + size, len(text)))]
        part = (left, ends[0], right, ends[1]) if upright else (ends[0], top, ends[1], bottom)
        yield page, part, text[at:at + size]


def is_on_page(box, size):
    return 0 <= (box[0] + box[2]) / 2 <= size[0] and 0 <= (box[1] + box[3]) / 2 <= size[1]


def cover(source, target, places):
    """Puts this program's masks over the places."""
    with pikepdf.open(source) as pdf:
        for annot in (annot for page in pdf.pages for annot in page.get('/Annots', [])):
            if annot.get('/Subtype') == '/Link':
                annot.Border = [0, 0, 0]  # frames go with links to pages that stay behind
        for page, (left, top, right, bottom) in places:
            own = pdf.pages[page - 1]
            box = [float(side) for side in own.cropbox]
            width, height = box[2] - box[0], box[3] - box[1]
            for quarter in range(turn_of(own) // 90, 0, -1):  # back to how it was before it was turned
                upright = height if quarter % 2 else width
                left, top, right, bottom = top, upright - right, bottom, upright - left
            mask = pikepdf.Dictionary(Type=pikepdf.Name.Annot, Subtype=pikepdf.Name.Square, F=4,
                Rect=[box[0] + left, box[3] - bottom, box[0] + right, box[3] - top], IC=[1, 1, 1], C=[1, 1, 1],
                KWAnnot=pikepdf.String('RectMask'))
            if '/Annots' not in own:
                own.Annots = pdf.make_indirect(pikepdf.Array())
            own.Annots.append(pdf.make_indirect(mask))
        pdf.save(target)


def cover_package(source, target, places):
    """The same for a package that this program has made."""
    space = 'xmlns:ofd="http://www.ofdspec.org/2016"'
    with zipfile.ZipFile(source) as package:
        parts = {name: package.read(name) for name in package.namelist()}
    document = parts['Doc_0/Document.xml'].decode()
    ids = re.findall(r'<ofd:Page ID="(\d+)"', document)
    pages = ''
    for page in sorted({page for page, _ in places}):
        masks = ''
        for number, box in enumerate(box for other, box in places if other == page):
            x, y, right, bottom = (side * 25.4 / 72 for side in box)
            w, h = right - x, bottom - y
            masks += (f'<ofd:Annot ID="{900000 + 99 * page + 2 * number}" Type="Path" Subtype="RectMask" Creator="a" '
                      f'LastModDate="2027-01-01"><ofd:Appearance Boundary="{x} {y} {w} {h}"><ofd:PathObject '
                      f'ID="{900001 + 99 * page + 2 * number}" Boundary="0 0 {w} {h}" Stroke="false" Fill="true">'
                      f'<ofd:FillColor Value="255 255 255"/><ofd:AbbreviatedData>M 0 0 L {w} 0 L {w} {h} L 0 {h} C'
                      '</ofd:AbbreviatedData></ofd:PathObject></ofd:Appearance></ofd:Annot>')
        parts[f'Doc_0/Annots/Page_{page}.xml'] = f'<ofd:PageAnnot {space}>{masks}</ofd:PageAnnot>'.encode()
        pages += f'<ofd:Page PageID="{ids[page - 1]}"><ofd:FileLoc>Annots/Page_{page}.xml</ofd:FileLoc></ofd:Page>'
    parts['Doc_0/Annotations.xml'] = f'<ofd:Annotations {space}>{pages}</ofd:Annotations>'.encode()
    listed = '<ofd:Annotations>Annotations.xml</ofd:Annotations>'
    parts['Doc_0/Document.xml'] = re.sub(
        '(?=<ofd:CustomTags|<ofd:Attachments|<ofd:Extensions|</ofd:Document>)', listed, document, count=1).encode()
    with zipfile.ZipFile(target, 'w', zipfile.ZIP_DEFLATED) as package:
        for name, data in parts.items():
            package.writestr(name, data)


def font_texts(data):
    """A font's letters in the order of their numbers, unless that is Unicode's."""
    try:
        font = TTFont(io.BytesIO(data), lazy=True)
        numbers = {font.getGlyphID(name): code for code, name in reversed(sorted((font.getBestCmap() or {}).items()))}
    except Exception:
        return []
    order = [numbers[number] for number in sorted(numbers)]
    return [''.join(map(chr, order))] if order != sorted(order) else []


def texts_of_pdf(path):
    """What its pages and fonts say, and all else that the file unpacks to."""
    shown, found = [run('pdftotext', path, '-').stdout.decode(errors='replace')], []

    def add(value, depth=0):
        if isinstance(value, pikepdf.String):
            found.append(str(value))
        elif isinstance(value, pikepdf.Array) and depth < 9:
            for item in value:
                if not getattr(item, 'is_indirect', False):
                    add(item, depth + 1)
        elif isinstance(value, (pikepdf.Dictionary, pikepdf.Stream)) and depth < 9:
            for item in value.keys():
                entry = value.get(item)
                if not getattr(entry, 'is_indirect', False):
                    add(entry, depth + 1)

    with pikepdf.open(path) as pdf:
        for value in pdf.objects:
            add(value)
            if not isinstance(value, pikepdf.Stream) or value.get('/Subtype') == '/Image':
                continue
            try:
                data = value.read_bytes()
            except Exception:
                continue
            if b'beginbfchar' in data or b'beginbfrange' in data:
                codes = re.findall(rb'<(\w+)>\s*<(\w+)>\s*\n', data)
                text = ''.join(bytes.fromhex(code[1].decode()).decode('utf-16-be', 'replace') for code in codes)
                shown += [text] if list(text) != sorted(text) else []
            elif data[:4] in (b'\0\1\0\0', b'true', b'OTTO'):
                shown += font_texts(data)
            elif b'begincmap' not in data:
                found += re.findall(r'\(([^()]*)\)', data.decode('utf-8', 'replace'))
    return shown, found


def texts_of_package(path):
    shown, found = [], []
    with zipfile.ZipFile(path) as package:
        for name in package.namelist():
            data = package.read(name)
            if name.lower().endswith(('.ttf', '.otf')):
                shown += font_texts(data)
            elif name.lower().endswith('.xml'):
                text = re.sub('<ofd:(Glyphs|AbbreviatedData)>[^<]*', '', data.decode('utf-8', 'replace'))
                (shown if 'Pages/' in name else found).append(html.unescape(re.sub('<[^>]*>', ' ', text)))
                found += [html.unescape(value) for value in re.findall('="([^"]*)"', text) if len(value) > 9]
            else:
                found.append(data[:65536].decode('utf-8', 'replace'))
    return shown, found


def picture(path, page, package):
    with tempfile.TemporaryDirectory() as folder:
        name = os.path.join(folder, 'page.png')
        run(DRIVER, 'png', path, str(page), name, '144')
        return Image.open(name).convert('L') if os.path.exists(name) else None


def looks_same(one, other):
    if not one or not other or abs(one.width - other.width) > 4 or abs(one.height - other.height) > 4:
        return False
    size = (one.width // 16 or 1, one.height // 16 or 1)  # thin lines are paler in a picture
    change = ImageChops.difference(one.resize(size, Image.BOX), other.resize(size, Image.BOX))
    return sum(change.histogram()[64:]) <= size[0] * size[1] // 500


def sweep(source, folder, chance, report):
    words, sizes = words_of(source)
    telling = [word for word in words if word[1][2] > word[1][0]
               and len(letters(word[2])) >= (5 if word[2].isascii() else 3)]
    if not telling or len(sizes) > 60:
        return
    chosen = chance.sample(telling, min(len(telling), chance.randint(0, 6)))
    masked = os.path.join(folder, 'masked.pdf')
    cover(source, masked, [(page, box) for page, box, _ in chosen])
    pages = sorted(chance.sample(range(1, len(sizes) + 1), chance.randint(1, len(sizes))))
    ranges = ['', ','.join(map(str, pages))]
    roads = [(masked, suffix, range_) for suffix in ('pdf', 'ofd') for range_ in ranges]
    plain, package = os.path.join(folder, 'plain.ofd'), os.path.join(folder, 'masked.ofd')
    run(DRIVER, 'convert', source, plain)
    if os.path.exists(plain):
        with zipfile.ZipFile(plain) as made:
            has_annots = any('Annot' in name for name in made.namelist())
        if not has_annots:
            cover_package(plain, package, [(page, box) for page, box, _ in chosen])
            roads += [(package, 'pdf', ''), (package, 'pdf', ranges[1]), (package, 'ofd', ranges[1])]
    for masked, suffix, range_ in roads:
        copy = os.path.join(folder, 'copy.' + suffix)
        if os.path.exists(copy):
            os.remove(copy)
        made = run(DRIVER, 'convert', masked, copy, *([range_] if range_ else []))
        if not os.path.exists(copy):
            report(f'no {suffix} of {range_ or "all"}: {made.stderr.decode(errors="replace").strip()[-200:]}')
            continue
        kept = pages if range_ else range(1, len(sizes) + 1)
        check(source, masked, copy, words, chosen, list(kept), suffix, report)


def check(source, masked, copy, words, chosen, kept, suffix, report):
    def is_covered(page, box):
        return any(page == other and box[0] < there[2] + 2 and box[2] > there[0] - 2 and box[1] < there[3] + 2
                   and box[3] > there[1] - 2 for other, there, _ in chosen)

    def is_below(page, box):  # boxes of some fonts are much higher than their letters
        x, y = (box[0] + box[2]) / 2, (box[1] + box[3]) / 2
        return any(page == other and there[0] <= x <= there[2] and there[1] <= y <= there[3]
                   for other, there, _ in chosen)

    seen = ''.join(letters(text) for page, box, text in words if page in kept and not is_below(page, box))
    shown, others = (texts_of_pdf if suffix == 'pdf' else texts_of_package)(copy)
    texts = [letters(text) for text in shown]
    visible = {letters(text) for page, box, text in words if page in kept and not is_below(page, box)}

    def rest_of(text):
        """Without the words that may be there: two of them, one behind the other, may spell a third."""
        return ''.join('|' if word in visible else word for word in map(letters, text.split()))

    left_out = {letters(text) for page, _, text in words if page not in kept and len(letters(text)) >= 6}
    for word in {letters(text) for _, _, text in chosen} | left_out:
        # Words of the format itself are no secrets, nor is what links and bookmarks say of other pages.
        is_usual = word in left_out or (word.isascii() and word.isalpha() and len(word) < 9)
        places = [rest_of(text) for text in shown] + ([] if is_usual else [letters(text) for text in others])
        there = next((other for other in places if word in other), None)
        if word not in seen and there:
            at = there.index(word)
            report(f'{masked[-3:]}>{suffix}: a copy of {kept[:9]} still has "{word}" in '
                   f'"{there[max(at - 20, 0):at + len(word) + 20]}"')
    beside = {letters(text) for page, box, text in words if page in kept and not is_covered(page, box)}
    lost = sorted(word for word in beside if not any(word in other for other in texts))
    if len(lost) > 0.1 * len(beside) + 2:
        report(f'{masked[-3:]}>{suffix}: a copy of {kept[:9]} lacks {len(lost)} of {len(beside)} words, '
               f'such as {lost[len(lost) // 2:][:5]}')
    for place in sorted({1, len(kept)}):
        if not looks_same(picture(masked, kept[place - 1], False), picture(copy, place, suffix == 'ofd')):
            report(f'{masked[-3:]}>{suffix}: page {kept[place - 1]} looks otherwise')
    if os.path.getsize(copy) > 3 * os.path.getsize(source) + 400000 * len({page for page, _, _ in chosen}):
        report(f'{masked[-3:]}>{suffix}: {os.path.getsize(source)} bytes became {os.path.getsize(copy)}')


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('--seed', type=int, default=1)
    parser.add_argument('--count', type=int, default=1 << 30)
    parser.add_argument('files', nargs='+')
    options = parser.parse_args()
    chance = random.Random(options.seed)
    files = chance.sample(options.files, min(options.count, len(options.files)))
    faults = 0
    for file in files:
        def report(text):
            nonlocal faults
            faults += 1
            print(f'{file}: {text}', flush=True)

        with tempfile.TemporaryDirectory() as folder:
            try:
                sweep(file, folder, chance, report)
            except (pikepdf.PdfError, subprocess.TimeoutExpired, ValueError) as error:
                print(f'{file}: not tried: {error}', flush=True)
    print(f'{len(files)} files, {faults} faults')
    sys.exit(faults > 0)


if __name__ == '__main__':
    main()
