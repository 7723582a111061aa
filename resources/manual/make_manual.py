#!/usr/bin/env python3
"""Sets the manual's text (用户手册.txt) as an OFD package: make_manual.py TEXT OUT.ofd

The text's marks: "# " the title (a line after it is the subtitle), "## " a chapter (it begins a page and
enters the outline), "- " a list entry, "! file.png " a paragraph beside a square picture from the text's folder,
"| a | b | c" a row of a table, whose first row is its head, an empty line parts paragraphs.
"""
import os
import sys
import zipfile
from xml.sax.saxutils import escape

NS = 'xmlns:ofd="http://www.ofdspec.org/2016"'
DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>\n'
WIDTH, HEIGHT, MARGIN = 210, 297, 27
SONG, HEI = 3, 4  # font IDs
PICTURE = 24  # side of a picture
COLUMN = 20  # width of a table's columns, whose first one takes the rest
# Advances of the printable ASCII characters in thousandths of the size, as in the usual Latin serif faces.
LATIN = [250, 333, 408, 500, 500, 833, 778, 180, 333, 333, 500, 564, 250, 333, 250, 278] + [500] * 10 + [
    278, 278, 564, 564, 564, 444, 921, 722, 667, 667, 722, 611, 556, 722, 722, 333, 389, 722, 611, 889, 722,
    722, 556, 722, 667, 556, 611, 722, 722, 944, 722, 722, 611, 333, 278, 333, 469, 500, 333, 444, 500, 444,
    500, 444, 333, 500, 500, 278, 278, 500, 278, 778, 500, 500, 500, 500, 333, 389, 278, 500, 500, 722, 500,
    500, 444, 480, 200, 480, 541]
NO_LINE_START = '，。、；：？！）》」』”’…%'
NO_LINE_END = '“‘（《「『'


def advance(character, size):
    code = ord(character)
    return size * LATIN[code - 32] / 1000 if 32 <= code < 127 else size


def lines(text, size, width):
    """Breaks a paragraph; marks stay with what they belong to, Latin words whole."""
    line, used = '', 0.0
    for character in text:
        step = advance(character, size)
        if used + step > width and character not in NO_LINE_START:
            head = line.rstrip('abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.+-')
            if not character.isascii() or not head or character == ' ':
                head = line
            head = head.rstrip(NO_LINE_END) or head
            yield head
            line = line[len(head):].lstrip()
            used = sum(advance(c, size) for c in line)
            if character == ' ' and not line:
                continue
        line += character
        used += step
    if line:
        yield line


class Page:
    def __init__(self, ids):
        self.ids, self.objects, self.y = ids, [], MARGIN

    def add(self, element, x, y, w, h, attributes, content):
        self.ids[0] += 1
        self.objects.append(f'<ofd:{element} ID="{self.ids[0]}" Boundary="{x:g} {y:g} {w:g} {h:g}" {attributes}>'
                            f'{content}</ofd:{element}>')

    def text(self, text, x, y, size, font=SONG, color='51 51 51', actions=''):
        """One line whose top is y."""
        steps = [advance(c, size) for c in text]
        delta = ' '.join(f'{s:.3f}' for s in steps[:-1])
        delta = f' DeltaX="{delta}"' if delta else ''
        self.add('TextObject', x, round(y, 3), round(sum(steps) + 1, 3), round(size * 1.3, 3),
                 f'Font="{font}" Size="{size}"',
                 f'{actions}<ofd:FillColor Value="{color}"/>'
                 f'<ofd:TextCode X="0" Y="{size:.3f}"{delta}>{escape(text)}</ofd:TextCode>')

    def box(self, x, y, w, h, fill):
        self.add('PathObject', x, y, w, h, 'Stroke="false" Fill="true"',
                 f'{fill}<ofd:AbbreviatedData>M 0 0 L {w:g} 0 L {w:g} {h:g} L 0 {h:g} C</ofd:AbbreviatedData>')

    def row(self, cells, isHead):
        """Of a table."""
        widest = WIDTH - 2 * MARGIN - COLUMN * (len(cells) - 1)
        for number, cell in enumerate(cells):
            self.text(cell, MARGIN + (widest + COLUMN * (number - 1) if number else 0), self.y, 4.23,
                      HEI if isHead else SONG)
        color = '59 134 245' if isHead else '221 221 221'
        self.box(MARGIN, self.y + 6.6, WIDTH - 2 * MARGIN, 0.3 if isHead else 0.15,
                 f'<ofd:FillColor Value="{color}"/>')
        self.y += 8.8

    def picture(self, resource, x, y, side):
        self.add('ImageObject', x, round(y, 3), side, side, f'ResourceID="{resource}" CTM="{side:g} 0 0 {side:g} 0 0"', '')


def gradient(w, first, second):
    return (f'<ofd:FillColor><ofd:AxialShd StartPoint="0 0" EndPoint="{w} 0">'
            f'<ofd:Segment><ofd:Color Value="{first}"/></ofd:Segment>'
            f'<ofd:Segment><ofd:Color Value="{second}"/></ofd:Segment></ofd:AxialShd></ofd:FillColor>')


def goto(page):
    return (f'<ofd:Actions><ofd:Action Event="CLICK"><ofd:Goto><ofd:Dest Type="XYZ" PageID="{page}" Left="0" '
            'Top="0"/></ofd:Goto></ofd:Action></ofd:Actions>')


def set_pages(text):
    ids = [1000]
    title, chapters, pictures = '', [], []
    for line in text.split('\n'):
        line = line.rstrip()
        if line.startswith('# '):
            title = line[2:]
        elif line.startswith('## '):
            chapters.append((line[3:], []))
        elif chapters:
            chapters[-1][1].append(line)
        elif line:
            subtitle = line

    body, outline = [], []
    for name, paragraphs in chapters:
        page = Page(ids)
        body.append(page)
        outline.append((name, len(body)))
        page.text(name, MARGIN, page.y, 7.4, HEI, '43 87 154')
        page.y += 17
        isTable = False
        for paragraph in paragraphs:
            wasTable, isTable = isTable, paragraph.startswith('| ')
            if not paragraph:
                page.y += 3
                continue
            if isTable:
                page.row(paragraph[2:].split(' | '), not wasTable)
                continue
            item, beside = paragraph.startswith('- '), paragraph.startswith('! ')
            indent = 7 if item else PICTURE + 6 if beside else 0
            if beside:
                name, paragraph = paragraph[2:].split(' ', 1)
                if page.y > HEIGHT - 38 - PICTURE:
                    page = Page(ids)
                    body.append(page)
                pictures.append(name)
                top = page.y
                page.picture(10 + len(pictures), MARGIN, top, PICTURE)
            for number, line in enumerate(lines(paragraph[2:] if item else paragraph, 4.23, WIDTH - 2 * MARGIN - indent)):
                if page.y > HEIGHT - 38:
                    page = Page(ids)
                    body.append(page)
                if item and number == 0:
                    page.box(MARGIN + 2, page.y + 2.1, 1.4, 1.4, '<ofd:FillColor Value="59 134 245"/>')
                page.text(line, MARGIN + indent, page.y, 4.23)
                page.y += 7.4
            if beside:
                page.y = max(page.y, top + PICTURE + 1)

    cover = Page(ids)
    cover.box(0, 0, WIDTH, 96, gradient(WIDTH, '43 87 154', '86 143 255'))
    cover.text(title, MARGIN, 48, 12, HEI, '255 255 255')
    cover.text(subtitle, MARGIN, 68, 5.5, SONG, '226 236 255')
    y, step = 120, min(11, 150 / len(outline))
    for name, number in outline:
        page_id = 100 + number + 1
        cover.text(name, MARGIN, y, 5, SONG, '51 51 51', goto(page_id))
        cover.text(str(number + 1), WIDTH - MARGIN - 6, y, 5, SONG, '59 134 245', goto(page_id))
        y += step
    for number, page in enumerate(body, 2):
        page.text(str(number), WIDTH / 2 - 2, HEIGHT - 18, 3.5, SONG, '153 153 153')
    return title, [cover] + body, outline, pictures, ids[0]


def package(folder, title, pages, outline, pictures, last_id):
    yield 'OFD.xml', (f'<ofd:OFD {NS} Version="1.1" DocType="OFD"><ofd:DocBody><ofd:DocInfo>'
                      f'<ofd:DocID>5f0c9c1e2b7d4a3f8e6a1d2c3b4a5f60</ofd:DocID><ofd:Title>{escape(title)}</ofd:Title>'
                      '</ofd:DocInfo><ofd:DocRoot>Doc_0/Document.xml</ofd:DocRoot></ofd:DocBody></ofd:OFD>')
    page_list = ''.join(f'<ofd:Page ID="{101 + i}" BaseLoc="Pages/Page_{i}/Content.xml"/>' for i in range(len(pages)))
    entries = ''.join(f'<ofd:OutlineElem Title="{escape(name)}">{goto(101 + number)}</ofd:OutlineElem>'
                      for name, number in outline)
    yield 'Doc_0/Document.xml', (
        f'<ofd:Document {NS}><ofd:CommonData><ofd:MaxUnitID>{last_id}</ofd:MaxUnitID><ofd:PageArea>'
        f'<ofd:PhysicalBox>0 0 {WIDTH} {HEIGHT}</ofd:PhysicalBox></ofd:PageArea>'
        '<ofd:PublicRes>PublicRes.xml</ofd:PublicRes></ofd:CommonData>'
        f'<ofd:Pages>{page_list}</ofd:Pages><ofd:Outlines>{entries}</ofd:Outlines></ofd:Document>')
    media = ''.join(f'<ofd:MultiMedia ID="{11 + i}" Type="Image" Format="PNG"><ofd:MediaFile>{name}</ofd:MediaFile>'
                    '</ofd:MultiMedia>' for i, name in enumerate(pictures))
    media = media and f'<ofd:MultiMedias>{media}</ofd:MultiMedias>'
    yield 'Doc_0/PublicRes.xml', (f'<ofd:Res {NS} BaseLoc="Res"><ofd:Fonts><ofd:Font ID="{SONG}" FontName="宋体"/>'
                                  f'<ofd:Font ID="{HEI}" FontName="黑体"/></ofd:Fonts>{media}</ofd:Res>')
    for name in pictures:
        with open(os.path.join(folder, name), 'rb') as file:
            yield f'Doc_0/Res/{name}', file.read()
    for number, page in enumerate(pages):
        yield f'Doc_0/Pages/Page_{number}/Content.xml', (
            f'<ofd:Page {NS}><ofd:Content><ofd:Layer ID="{201 + number}" Type="Body">{"".join(page.objects)}'
            '</ofd:Layer></ofd:Content></ofd:Page>')


def main():
    source, target = sys.argv[1:]
    with open(source, encoding='utf-8') as file:
        parts = package(os.path.dirname(source), *set_pages(file.read()))
    with zipfile.ZipFile(target, 'w', zipfile.ZIP_DEFLATED) as archive:
        for name, content in parts:
            archive.writestr(zipfile.ZipInfo(name, (2024, 1, 1, 0, 0, 0)),
                             content if isinstance(content, bytes) else DECLARATION + content, zipfile.ZIP_DEFLATED)


main()
