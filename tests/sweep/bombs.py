#!/usr/bin/env python3
"""Makes small files that ask for much, and looks what each operation takes: run it by hand after a change of
what reads files.

    tests/sweep/bombs.py [-b BUILD] [-j JOBS] [--seal ID] [--keep FOLDER] [WORD...]

No file below 1 MB may take more than 10 seconds of the processor or 1 GB in any operation. Prints a line for
each that does, or that ends by a signal. Words choose among the bombs by their names. --seal also seals them
(PIN on standard input)."""
import argparse
import ctypes
import multiprocessing
import os
import resource
import struct
import sys
import tempfile
import time
import zipfile
import zlib

from engine import ROOT, Ops

MOST_SECONDS, MOST_MEGABYTES = 10, 1000


def stream(entries, data, packs=False):
    data = data.encode('latin-1') if isinstance(data, str) else data
    if packs:
        data = zlib.compress(data, 9)
        entries += '/Filter/FlateDecode'
    return b'<<%s/Length %d>>stream\n%s\nendstream' % (entries.encode('latin-1'), len(data), data)


def pdf(content='', resources='', objects=(), page='', root=''):
    """One page, whose objects have the numbers from 5 on."""
    every = [f'<</Type/Catalog/Pages 2 0 R{root}>>', '<</Type/Pages/Kids[3 0 R]/Count 1>>',
             f'<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R'
             f'/Resources<<{resources}>>{page}>>',
             stream('', content, True), *objects]
    file = b'%PDF-1.7\n%\xe2\xe3\xcf\xd3\n'
    places = []
    for number, text in enumerate(every):
        places.append(len(file))
        text = text.encode('latin-1') if isinstance(text, str) else text
        file += b'%d 0 obj\n%s\nendobj\n' % (number + 1, text)
    table = ''.join(f'{place:010} 00000 n \n' for place in places)
    return file + (f'xref\n0 {len(every) + 1}\n0000000000 65535 f \n{table}trailer\n<</Size {len(every) + 1}'
                   f'/Root 1 0 R>>\nstartxref\n{len(file)}\n%%EOF\n').encode()


def tree(made, depth=20, ways=10):
    """Ten ways to each of the next ones, and so on."""
    return [made(f'{i + 6} 0 R ' * ways if i < depth - 1 else '') for i in range(depth)]


def chain(made, count):
    return [made(i + 5, i + 6 if i < count - 1 else 0) for i in range(count)]


def picture(entries, data=b'', packs=True):
    return pdf('595 0 0 842 0 0 cm /I Do', '/XObject<</I 5 0 R>>',
               [stream('/Type/XObject/Subtype/Image' + entries, data, packs)])


def pattern(entries, content='1 0 0 rg 0 0 1 1 re f', resources=''):
    return pdf('/Pattern cs /P scn 0 0 600 900 re f', '/Pattern<</P 5 0 R>>',
               [stream(f'/PatternType 1/PaintType 1/TilingType 1/Resources<<{resources}>>{entries}',
               content)])


NAMESPACE = 'xmlns:ofd="http://www.ofdspec.org/2016"'


def ofd(content, resources='', pages=1, more=(), tail=''):
    """A package of which each page has this content."""
    with tempfile.TemporaryFile() as file:
        with zipfile.ZipFile(file, 'w', zipfile.ZIP_DEFLATED) as package:
            package.writestr('OFD.xml', f'<ofd:OFD {NAMESPACE} Version="1.0"'
                f' DocType="OFD"><ofd:DocBody><ofd:DocInfo>'
                             '<ofd:DocID>1</ofd:DocID></ofd:DocInfo><ofd:DocRoot>Doc_0/Document.xml<'
                                 '/ofd:DocRoot>'
                             '</ofd:DocBody></ofd:OFD>')
            listed = ''.join(f'<ofd:Page ID="{i + 100}" BaseLoc="Page.xml"/>' for i in range(pages))
            package.writestr('Doc_0/Document.xml', f'<ofd:Document'
                f' {NAMESPACE}><ofd:CommonData><ofd:MaxUnitID>9999999'
                             '</ofd:MaxUnitID><ofd:PageArea><ofd:PhysicalBox>0 0 210 297</ofd:PhysicalBox>'
                             '</ofd:PageArea><ofd:PublicRes>Res.xml</ofd:PublicRes><'
                                 '/ofd:CommonData><ofd:Pages>'
                             f'{listed}</ofd:Pages>{tail}</ofd:Document>')
            package.writestr('Doc_0/Res.xml', f'<ofd:Res {NAMESPACE} BaseLoc="."><ofd:Fonts><ofd:Font'
                f' ID="1" '
                             f'FontName="宋体"/></ofd:Fonts>{resources}</ofd:Res>')
            package.writestr('Doc_0/Page.xml', f'<ofd:Page {NAMESPACE}><ofd:Content><ofd:Layer'
                f' ID="3">{content}'
                             '</ofd:Layer></ofd:Content></ofd:Page>')
            for name, data in more:
                package.writestr('Doc_0/' + name, data)
        file.seek(0)
        return file.read()


def path(data, inner='', numbers='Fill="true"'):
    return (f'<ofd:PathObject ID="5" Boundary="0 0 210 297" {numbers}>{inner}<ofd:AbbreviatedData>{data}'
            '</ofd:AbbreviatedData></ofd:PathObject>')


def ofd_text(letters, entries='', size=5):
    return (f'<ofd:TextObject ID="5" Boundary="0 0 210 297" Font="1" Size="{size}"><ofd:TextCode X="9"'
        f' Y="50" '
            f'{entries}>{letters}</ofd:TextCode></ofd:TextObject>')


def ofd_composite(i, inner):
    return (f'<ofd:CompositeGraphicUnit ID="{i}" Width="210" Height="297"><ofd:Content>{inner}</ofd:Content>'
            '</ofd:CompositeGraphicUnit>')


def composites():
    units = ''
    for i in range(20):
        uses = f'<ofd:CompositeObject ID="9" Boundary="0 0 210 297" ResourceID="{i + 21}"/>' * 10
        units += ofd_composite(i + 20, uses if i < 19 else path('M 0 0 L 9 9'))
    return f'<ofd:CompositeGraphicUnits>{units}</ofd:CompositeGraphicUnits>'


def gradient(kind, entries):
    return (f'<ofd:FillColor><ofd:{kind} {entries}><ofd:Segment Position="0"><ofd:Color Value="255 0 0"'
        f'/></ofd:Segment>'
            f'<ofd:Segment Position="1"><ofd:Color Value="0 0 255"/></ofd:Segment></ofd:{kind}><'
                f'/ofd:FillColor>')


def png(width, height, rows):
    def part(name, data):
        return struct.pack('>I', len(data)) + name + data + struct.pack('>I', zlib.crc32(name + data))
    return (b'\x89PNG\r\n\x1a\n' + part(b'IHDR', struct.pack('>IIBBBBB', width, height, 8, 2, 0, 0, 0))
            + part(b'IDAT', zlib.compress(bytes(rows), 9)) + part(b'IEND', b''))


def jbig2():
    """Many generic regions, each as large as the page."""
    def segment(number, kind, data):
        return struct.pack('>IBBBI', number, kind, 0, 1, len(data)) + data
    size = struct.pack('>II', 30000, 30000)
    region = size + struct.pack('>IIB', 0, 0, 0) + b'\x00' + bytes([3, 255, 253, 255, 2, 254, 254,
        254]) + b'\xff\xac'
    return (segment(0, 48, size + bytes(8) + b'\0\0\0')
            + b''.join(segment(i + 1, 38, region) for i in range(5000)))


def jpx():
    """An image of 60000 x 60000 pixels in tiles of one."""
    size = struct.pack('>HIIIIIIIIH', 0, 60000, 60000, 0, 0, 1, 1, 0, 0, 3) + b'\x07\x01\x01' * 3
    return (b'\xff\x4f\xff\x51' + struct.pack('>H', len(size) + 2) + size
            + b'\xff\x52\x00\x0c\x00\x00\x00\x01\x00\x05\x04\x04\x00\x01'
            + b'\xff\x5c\x00\x13\x40' + b'\x40' * 16 + (b'\xff\x90\x00\x0a' + bytes(8)
                + b'\xff\x93') * 1000 + b'\xff\xd9')


def type3():
    letters = [stream('', '1000 0 0 0 1000 1000 d1 ' + '/F 1 Tf (' + 'a' * 100 + ') Tj')]
    return pdf('BT /F 12 Tf 9 400 Td (' + 'a' * 3000 + ') Tj ET', '/Font<</F 5 0 R>>',
               ['<</Type/Font/Subtype/Type3/FontBBox[0 0 1000 1000]/FontMatrix[.001 0 0 .001 0 0]'
               '/FirstChar 97/LastChar 97'
                '/Widths[1000]/CharProcs<</a 6 0 R>>/Encoding<</Differences[97/a]>>/Resources<</Font<</F'
                    ' 5 0 R>>>>>>',
                *letters])


def many_pages(count=100000):
    kids = '3 0 R ' * count
    return pdf().replace(b'/Kids[3 0 R]/Count 1', f'/Kids[{kids}]/Count {count}'.encode())


def same_pages(count=9000):
    """All draw the same, which takes a while."""
    pages = ''.join(f'{i + 5} 0 R ' for i in range(count))
    return pdf('/X Do ' * 30, f'/XObject<</X {count + 5} 0 R>>', [
        '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R'
        f'/Resources<</XObject<</X {count + 5} 0 R>>>>>>'] * count
        + [stream(FORM, '0 0 m 9 9 l 600 900 l ' * 9000 + 'f', True)], '').replace(
            b'/Kids[3 0 R]/Count 1', f'/Kids[{pages}]/Count {count}'.encode())


def nested_pages():
    return pdf(objects=tree(lambda kids: f'<</Type/Pages/Count 1000000000/Kids[{kids}3 0 R]>>')).replace(
        b'/Kids[3 0 R]/Count 1', b'/Kids[5 0 R]/Count 1000000000')


FUNCTION = '/FunctionType 4/Domain[0 600 0 900]/Range[0 1 0 1 0 1]'
FORM = '/Type/XObject/Subtype/Form/BBox[0 0 600 900]'
FIELDS = '/AcroForm<</Fields[5 0 R]/DR<<>>>>'

BOMBS = {
    # Lists that lead to each other
    'forms.pdf': lambda: pdf('/X Do', '/XObject<</X 5 0 R>>', [
        stream(f'{FORM}/Resources<</XObject<</X {i + 6} 0 R>>>>', '/X Do ' * 10) for i in range(20)]),
    'fields.pdf': lambda: pdf(objects=tree(lambda kids: f'<</FT/Tx/T(a)/Kids[{kids}]>>'), root=FIELDS),
    'fields-deep.pdf': lambda: pdf(objects=chain(
        lambda i, next: f'<</FT/Tx/T(a)/Parent {i - 1} 0 R' + (f'/Kids[{next} 0 R]' if next else '') + '>>',
        12000), root=FIELDS),
    'names.pdf': lambda: pdf(objects=tree(lambda kids: f'<</Kids[{kids}]>>'),
        root='/Names<</Dests 5 0 R/EmbeddedFiles '
        '5 0 R/JavaScript 5 0 R>>/PageLabels 5 0 R/StructTreeRoot<</K 5 0 R'
        '/ParentTree 5 0 R>>'),
    'structure.pdf': lambda: pdf(objects=tree(lambda kids: f'<</S/P/Pg 3 0 R/K[{kids}0]>>'),
        root='/StructTreeRoot<</K 5 0 R>>/MarkInfo<</Marked true>>'),
    'pages.pdf': nested_pages,
    'outline-deep.pdf': lambda: pdf(objects=chain(
        lambda i, next: f'<</Title(a)/Parent {i - 1} 0 R'
        + (f'/First {next} 0 R/Last {next} 0 R' if next else '') + '>>',
        9000), root='/Outlines 5 0 R'),
    'outline-ring.pdf': lambda: pdf(objects=[
        '<</First 6 0 R/Last 7 0 R>>', '<</Title(a)/First 7 0 R/Next 7 0 R/Parent 5 0 R>>',
        '<</Title(b)/First 6 0 R/Next 6 0 R/Parent 5 0 R>>'], root='/Outlines 5 0 R'),
    'layers.pdf': lambda: pdf('/OC /L BDC 0 0 9 9 re f EMC ' * 3000, '/Properties<</L 5 0 R>>', tree(
        lambda kids: f'<</Type/OCMD/OCGs[{kids}]/VE[/And {kids}]>>') + ['<</Type/OCG/Name(a)>>'],
        root='/OCProperties<</OCGs[25 0 R]/D<</Order[25 0 R]/AS[' + '<</Event/View/Category[/View]'
        '/OCGs[25 0 R]>>' * 9000
        + ']>>>>'),
    'layers-many.pdf': lambda: pdf(
        '/OC /L BDC 0 0 9 9 re f EMC ' * 20000, '/Properties<</L 5 0 R>>', ['<</Type/OCG/Name(a)>>'] * 3000,
        root='/OCProperties<</OCGs[' + ' '.join(f'{i + 5} 0 R' for i in range(3000)) + ']/D<</OFF['
        + ' '.join(f'{3004 - i} 0 R' for i in range(3000)) + ']>>>>'),
    'annotations.pdf': lambda: pdf(page='/Annots[' + '5 0 R ' * 60000 + ']', objects=[
        '<</Type/Annot/Subtype/Square/Rect[9 9 500 800]/C[1 0 0]/AP<</N 6 0 R>>>>', stream(FORM,
        '0 0 600 900 re f ' * 500)]),
    'inks.pdf': lambda: pdf(page='/Annots[5 0 R]', objects=[
        '<</Type/Annot/Subtype/Ink/Rect[9 9 500 800]/C[1 0 0]/BS<</W 900>>/InkList['
        + '[9 9 500 800 9 800]' * 40000 + ']>>']),
    'attachments.pdf': lambda: pdf(objects=['<</Names[' + '(a)6 0 R' * 60000 + ']>>',
        '<</Type/Filespec/F(a)/EF<</F 7 0 R>>>>',
        stream('', bytes(900 << 20 >> 2), True)],
        root='/Names<</EmbeddedFiles 5 0 R>>'),
    'actions.pdf': lambda: pdf(objects=tree(lambda kids: f'<</S/GoTo/D[3 0 R/Fit]/Next[{kids}]>>'),
        root='/OpenAction 5 0 R'),
    'choices.pdf': lambda: pdf(page='/Annots[5 0 R]', root=FIELDS, objects=[
        '<</Type/Annot/Subtype/Widget/FT/Ch/T(l)/Rect[50 50 300 800]/F 4/DA(/Helv 10 Tf 0 g)/Opt['
        + ''.join(f'({i * 7919})' for i in range(80000)) + ']>>']),
    'lines.pdf': lambda: pdf(page='/Annots[5 0 R]', root=FIELDS, objects=[
        '<</Type/Annot/Subtype/Widget/FT/Tx/Ff 4096/T(l)/Rect[50 50 300 800]/F 4/DA(/Helv 0 Tf 0 g)/V('
        + 'a b ' * 200000 + ')>>']),
    'brackets.pdf': lambda: pdf(objects=['[' * 300000 + ']' * 300000], root='/Names 5 0 R'),
    'many-pages.pdf': many_pages,
    'same-pages.pdf': lambda: same_pages(5000),
    'revisions.pdf': lambda: pdf() + b''.join(
        b'xref\n0 0\ntrailer\n<</Size 5/Root 1 0 R/Prev %d>>\nstartxref\n%d\n%%%%EOF\n' % (9,
        9) for _ in range(9000)),
    # What is drawn
    'shades.pdf': lambda: pdf('/S sh ' * 9000, f'/Shading<</S<</ShadingType 1/ColorSpace/DeviceRGB'
        f'/Domain[0 600 0 900]'
        '/Function 5 0 R>>>>', [stream(FUNCTION, '{ ' + '1 add ' * 60000 + '0 }')]),
    'radial.pdf': lambda: pdf('/S sh ' * 20000, '/Shading<</S<</ShadingType 3/ColorSpace/DeviceRGB'
        '/Extend[true true]/Coords'
        '[0 0 0 300 300 99999999]/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0'
        ' 0]/C1[0 0 1]>>>>>>'),
    'meshes.pdf': lambda: pdf('/S sh ' * 99, '/Shading<</S 5 0 R>>', [
        stream('/ShadingType 7/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8'
        '/Decode[0 600 0 900 '
        '0 1 0 1 0 1]', (b'\0' + bytes(range(0, 240, 6)) + bytes(4)) * 100000, True)]),
    'stitched.pdf': lambda: pdf('/S sh', '/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0'
        ' 600 0]/Function 5 0 R>>>>',
        tree(lambda kids: '<</FunctionType 3/Domain[0 1]/Bounds[.1 .2 .3 .4 .5 .6'
        ' .7 .8 .9]/Encode['
        + '0 1 ' * 10 + f']/Functions[{kids}]>>')),
    'samples.pdf': lambda: pdf('/S sh', '/Shading<</S<</ShadingType 1/ColorSpace/DeviceRGB/Function 5 0'
        ' R>>>>', [
        stream('/FunctionType 0/Domain[0 1 0 1]/Range[0 1 0 1 0 1]/Size[30000 30000]/BitsPerSample 32',
        bytes(99))]),
    'hairs.pdf': lambda: pattern('/BBox[0 0 2 2]/XStep 2/YStep 2/Matrix[0.00001 .1 0 1 0 0]'),
    'steps.pdf': lambda: pattern('/BBox[0 0 1000 1000]/XStep 0.01/YStep 0.01'),
    'patterns.pdf': lambda: pattern('/BBox[0 0 9 9]/XStep 9/YStep 9',
        '/Pattern cs /P scn 0 0 9 9 re f ' * 99,
        '/Pattern<</P 5 0 R>>'),
    'groups.pdf': lambda: pdf('/G gs /X Do ' * 9000, '/XObject<</X 5 0 R>>/ExtGState<</G<</SMask<</S'
        '/Luminosity/G 5 0 R>>>>>>', [
        stream(FORM + '/Group<</S/Transparency/I true/K true>>', '0 0 600 900 re f')]),
    'dashes.pdf': lambda: pdf('[0.00001] 0 d 1 w ' + '0 0 m 600 900 l S ' * 900),
    'widths.pdf': lambda: pdf('9999999 w 1 j 1 J ' + '0 0 m 1 1 2 2 3 3 c 4 0 l S ' * 90000),
    'clips.pdf': lambda: pdf('0 0 600 900 re W n 9 9 m 500 800 l 0 800 l h W n ' * 40000
        + '0 0 600 900 re f'),
    'saved.pdf': lambda: pdf('q ' * 20000000),
    'long.pdf': lambda: pdf('0 0 m ' + '600 900 l 0 900 l ' * 6000000 + 'f'),
    'letters.pdf': lambda: pdf('BT /F 12 Tf 9 400 Td '
        + '(aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa) Tj ' * 900000 + 'ET',
        '/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>'),
    'letters-huge.pdf': lambda: pdf('BT /F 9999999 Tf 9 400 Td ' + '(a) Tj ' * 90000 + 'ET',
        '/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>'),
    'type3.pdf': type3,
    'widths-font.pdf': lambda: pdf('BT /F 9 Tf 9 400 Td <0001> Tj ET', '/Font<</F 5 0 R>>', [
        '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/ToUnicode 7 0 R/DescendantFonts[6 0 R]>>',
        '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)'
        '/Supplement 0>>/W['
        + '0 65535 9 ' * 60000 + ']>>',
        stream('', 'begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange '
        + '1 beginbfrange <0000> <FFFF> <4E00> endbfrange ' * 200000, True)]),
    # Pictures
    'picture.pdf': lambda: picture('/Width 200000/Height 200000/ColorSpace/DeviceCMYK/BitsPerComponent 8',
        bytes(1000)),
    'pictures.pdf': lambda: pdf('595 0 0 842 0 0 cm ' + '/I Do ' * 9000, '/XObject<</I 5 0 R>>', [
        stream('/Subtype/Image/Width 9000/Height 9000/ColorSpace/DeviceGray/BitsPerComponent 8',
        bytes(81000000), True)]),
    'filters.pdf': lambda: pdf('/I Do', '/XObject<</I 5 0 R>>', [
        stream('/Subtype/Image/Width 9/Height 9/ColorSpace/DeviceGray/BitsPerComponent 8/Filter['
        + '/FlateDecode' * 9 + ']', zlib.compress(zlib.compress(zlib.compress(bytes(900 << 20 >> 2),
        9), 9), 9))]),
    'masks.pdf': lambda: pdf('595 0 0 842 0 0 cm /I Do', '/XObject<</I 5 0 R>>', chain(
        lambda i, next: stream('/Subtype/Image/Width 900/Height 900/ColorSpace/DeviceGray/BitsPerComponent 8'
        + (f'/SMask {next} 0 R' if next else ''), bytes(810000), True), 600)),
    'jbig2.pdf': lambda: picture('/Width 30000/Height 30000/ColorSpace/DeviceGray/BitsPerComponent 1'
        '/Filter/JBIG2Decode',
        jbig2(), False),
    'jpx.pdf': lambda: picture('/Width 60000/Height 60000/Filter/JPXDecode', jpx(), False),
    'fax.pdf': lambda: picture('/Width 60000/Height 900000/ColorSpace/DeviceGray/BitsPerComponent 1'
        '/Filter/CCITTFaxDecode'
        '/DecodeParms<</K -1/Columns 60000/Rows 900000>>', b'\xff' * 900000, False),
    'indexed.pdf': lambda: pdf('595 0 0 842 0 0 cm /I Do', '/XObject<</I 5 0 R>>', [
        stream('/Subtype/Image/Width 9000/Height 9000/ColorSpace[/DeviceN[' + '/a' * 30
        + ']/DeviceRGB 6 0 R]/BitsPerComponent 8',
        bytes(240000000), True), stream('/FunctionType 4/Domain[' + '0 1 ' * 30
        + ']/Range[0 1 0 1 0 1]',
        '{ ' + 'pop ' * 30 + '1 2 add ' * 900 + ' 0 0 0 }')]),
    # Two things together
    'masked-patterns.pdf': lambda: pdf('/G gs /Pattern cs /P scn 0 0 600 900 re f ' * 900,
        '/Pattern<</P 5 0 R>>/ExtGState<</G<</SMask<</S/Luminosity/G 6 0 R>>>>>>', [
            stream('/PatternType 1/PaintType 1/TilingType 1/Resources<<>>/BBox[0 0 3 3]/XStep 3/YStep 3',
                '1 0 0 rg 0 0 1 1 re f'),
            stream(FORM + '/Group<</S/Transparency>>/Resources<</Pattern<</P 5 0 R>>>>',
                '/Pattern cs /P scn 0 0 600 900 re f')]),
    'groups-deep.pdf': lambda: pdf('/X Do', '/XObject<</X 5 0 R>>', chain(lambda i, next: stream(
        FORM + '/Group<</S/Transparency/I true>>' + (f'/Resources<</XObject<</X {next} 0 R>>>>' if next else ''),
        '0 0 9 9 re f ' + '/X Do ' * (2 if next else 0)), 40)),
    'masked-fonts.pdf': lambda: pdf('BT /F 9 Tf 9 400 Td ' + '(secret words) Tj ' * 60000 + 'ET',
        '/Font<</F 5 0 R>>', ['<</Type/Font/Subtype/TrueType/BaseFont/Helvetica/FirstChar 0/LastChar 255'
        '/Encoding<</Differences[' + '65/a' * 90000 + ']>>>>', '<</Type/Annot/Subtype/Square/Rect[0 390 300 420]'
        '/IC[1 1 1]/T(mask)>>'], '/Annots[6 0 R]'),
    'hebrew.pdf': lambda: pdf('BT /F 1 Tf 300 400 Td ' + '<0001> Tj -1 0 Td ' * 90000 + 'ET', '/Font<</F 5 0 R>>', [
        '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/ToUnicode 7 0 R/DescendantFonts[6 0 R]>>',
        '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)'
        '/Supplement 0>>>>',
        stream('', 'begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange '
        '1 beginbfchar <0001> <05D0> endbfchar endcmap', True)]),
    'names-sealed.pdf': lambda: pdf(root='/Names<</Dests 5 0 R>>/Outlines 6 0 R', objects=[
        '<</Names[' + '(a)[3 0 R/Fit]' * 50000 + ']>>',
        '<</First 7 0 R/Last 7 0 R>>', '<</Title(a)/Parent 6 0 R/Dest(a)>>']),
    # Packages
    'composites.ofd': lambda: ofd('<ofd:CompositeObject ID="9" Boundary="0 0 210 297" ResourceID="20"/>',
        composites()),
    'depth.ofd': lambda: ofd('<ofd:PageBlock ID="7">' * 300000 + '</ofd:PageBlock>' * 300000),
    'objects.ofd': lambda: ofd(path('M 0 0 L 210 297 L 0 297 C') * 300000),
    'path.ofd': lambda: ofd(path('M 0 0 ' + 'L 210 297 L 0 297 ' * 3000000)),
    'arcs.ofd': lambda: ofd(path('M 0 0 ' + 'A 99999999 0.00001 45 1 1 9 9 ' * 900000)),
    'dashes.ofd': lambda: ofd(path('M 0 0 L 210 297', numbers='Stroke="true" LineWidth="1"'
        ' DashPattern="0.00001 0.00001"') * 99),
    'cells.ofd': lambda: ofd(path('M 0 0 L 210 0 L 210 297 C', '<ofd:FillColor><ofd:Pattern'
        ' Width="0.000001" Height="0.000001">'
        '<ofd:CellContent>' + path('M 0 0 L 1 0 L 1 1 C')
        + '</ofd:CellContent></ofd:Pattern>'
        '</ofd:FillColor>')),
    'axial.ofd': lambda: ofd(path('M 0 0 L 210 0 L 210 297 C', gradient(
        'AxialShd', 'MapType="Repeat" MapUnit="0.0000001" StartPoint="0 0" EndPoint="210 297"'))),
    'radial.ofd': lambda: ofd(path('M 0 0 L 210 0 L 210 297 C', gradient(
        'RadialShd', 'MapType="Reflect" MapUnit="0.0000001" StartPoint="0 0" EndPoint="9 9"'
        ' StartRadius="0" EndRadius="0.00001"'))),
    'glyphs.ofd': lambda: ofd(ofd_text('文' * 900000, 'DeltaX="g 900000 0.001"')),
    'deltas.ofd': lambda: ofd(ofd_text('文字', 'DeltaX="g 2000000000 1 g 2000000000 1"') * 9000),
    'arabic.ofd': lambda: ofd(ofd_text('א' + 'a ' * 300000 + 'א', 'DeltaX="g 600002 -0.001"', 0.001)),
    'many-pages.ofd': lambda: ofd(ofd_text('文'), pages=100000),
    'bookmarks.ofd': lambda: ofd(ofd_text('文'), tail='<ofd:Outlines>'
        + '<ofd:OutlineElem Title="a">' * 100000
        + '</ofd:OutlineElem>' * 100000 + '</ofd:Outlines>'),
    'picture.ofd': lambda: ofd('<ofd:ImageObject ID="6" Boundary="0 0 210 297" CTM="210 0 0 297 0 0"'
        ' ResourceID="2"/>' * 900,
        '<ofd:MultiMedias><ofd:MultiMedia ID="2"'
        ' Type="Image"><ofd:MediaFile>a.png</ofd:MediaFile>'
        '</ofd:MultiMedia></ofd:MultiMedias>', more=[('a.png', png(9000, 9000,
        9000 * 27001))]),
    'entities.ofd': lambda: ofd(ofd_text('&#x4e00;' * 3000000)),
    'zeros.ofd': lambda: ofd(' ' * 900000000),
    # Pictures as files
    'wide.png': lambda: png(2000000000, 9, 900),
    'large.png': lambda: png(60000, 60000, 900),
    'packed.png': lambda: png(15000, 15000, 15000 * 45001),
    'large.bmp': lambda: (b'BM\x99\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0' + struct.pack('<II', 30000, 30000)
        + b'\x01\0\x18\0').ljust(153, b'\0'),
}


class Operations:
    """Each gets an open document, but "open"."""

    def __init__(self, options, name, folder):
        self.ops, self.name, self.folder = Ops(options.build), name, folder
        self.options = options
        self.document = None

    def file(self, name):
        return os.path.join(self.folder, name).encode()

    def open(self):
        self.document = self.ops.open(self.name)

    def convert(self, format):
        self.ops.document_convert_range(self.document, self.file('out.' + format), format.encode(), 1, b'',
                                        ctypes.c_float(0))

    def draw(self):
        self.ops.pixels(self.document, 1)

    def thumbnails(self):
        self.ops.set_show_params(self.document, ctypes.c_float(0.1), ctypes.c_float(0))
        for number in range(1, min(self.ops.count_pages(self.document), 20) + 1):
            self.ops.pixels(self.document, number)

    def search(self):
        page = ctypes.c_void_p(self.ops.load_page(self.document, 1))
        text = ctypes.c_void_p()
        if page and not self.ops.page_load_text(page, ctypes.byref(text)):
            self.ops.search_text(self.document, text, b'xyz', 0, 0, 0)
            self.ops.page_drop_text(page, text)

    def lists(self):
        item = self.ops.outline_first(self.document)
        while item:
            item = self.ops.outline_next(ctypes.c_void_p(item))
        self.ops.document_count_attachments(self.document)
        self.ops.document_count_bookmarks(self.document)
        self.ops.document_release_actions(ctypes.c_void_p(self.ops.document_get_do_actions(self.document)))
        page = ctypes.c_void_p(self.ops.load_page(self.document, 1))
        if page:
            self.ops.page_count_annots(page)
            self.ops.page_object_count(page)

    def pdf(self):
        self.convert('pdf')

    def ofd(self):
        self.convert('ofd')

    def txt(self):
        self.convert('txt')

    def html(self):
        self.convert('html')

    def docx(self):
        self.convert('docx')

    def png(self):
        self.convert('png')

    def merge(self, format):
        names = (self.name + '\0').encode() * 2
        self.ops.document_convert_files(self.file('merged.' + format), format.encode(), b'', names, len(names))

    def merged_pdf(self):
        self.merge('pdf')

    def merged_ofd(self):
        self.merge('ofd')

    def check(self):
        self.ops.judge_seals(self.document, 1)
        self.ops.get_signing_refusal(self.document)

    def print(self):
        sheets = ctypes.c_void_p(self.ops.new_sheets(self.document, self.file('paper.pdf')))
        if sheets:
            place = (ctypes.c_float * 4)(0, 0, 595, 842)
            self.ops.sheets_begin(sheets, ctypes.c_float(595), ctypes.c_float(842))
            self.ops.sheets_add_page(sheets, 1, 0, None, place, 0, ctypes.c_float(300))
            self.ops.sheets_end(sheets, 1)

    def take(self):
        self.ops.split_document(self.name.encode(), self.file('taken' + self.name[-4:]), b'', b'1')

    def join(self):
        self.ops.insert_page_from_file(self.document, self.name.encode(), b'1', 1)

    def copy(self):
        self.ops.copy_pages_to(self.document, b'1', 1)

    def save(self):
        self.ops.save_document_as(self.document, self.file('saved' + self.name[-4:]))

    def seal(self):
        driver = os.path.join(self.options.build, 'inst/bin/engine-driver')
        done = os.posix_spawn(driver, [driver, 'sign', self.name, self.file('sealed'), '--seal',
            self.options.seal,
                                       '--pages', '1', '--at', '0.1,0.1'], os.environ)
        os.waitpid(done, 0)


OWN = 'open', 'take', 'seal', 'merged_pdf', 'merged_ofd' # that open the file themselves
OPERATIONS = ['open', 'draw', 'thumbnails', 'search', 'lists', 'pdf', 'ofd', 'txt', 'html', 'docx', 'png', 'check',
              'print', 'take', 'join', 'merged_pdf', 'merged_ofd', 'copy', 'save']


def measure(options, name, operation, folder):
    """Seconds of the processor, megabytes, and the signal that ended it."""
    reading, writing = os.pipe()
    child = os.fork()
    if not child:
        null = os.open(os.devnull, os.O_RDWR)
        os.dup2(null, 1)
        os.dup2(null, 2)
        resource.setrlimit(resource.RLIMIT_CPU, (60, 60))
        resource.setrlimit(resource.RLIMIT_CORE, (0, 0))
        if operation == 'seal':
            pin_read, pin_write = os.pipe()
            os.write(pin_write, options.pin.encode())
            os.close(pin_write)
            os.dup2(pin_read, 0)
        work = Operations(options, name, folder)
        begin = time.process_time()
        if operation not in OWN:
            work.open()
            begin = time.process_time()
        if operation in OWN or work.document:
            getattr(work, operation)()
        used = resource.getrusage(resource.RUSAGE_CHILDREN)
        os.write(writing, str(time.process_time() - begin + used.ru_utime + used.ru_stime).encode())
        os._exit(0)
    os.close(writing)
    _, status, used = os.wait4(child, 0)
    told = os.read(reading, 99)
    os.close(reading)
    seconds = float(told) if told else used.ru_utime + used.ru_stime
    return seconds, used.ru_maxrss / 1024, os.WTERMSIG(status) if os.WIFSIGNALED(status) else 0


def try_bomb(job):
    options, name = job
    lines, worst = '', (0, 0, 0)
    with tempfile.TemporaryDirectory() as folder:
        file = os.path.join(options.keep or folder, name)
        child = os.fork() # whose memory would count for the operations
        if not child:
            with open(file, 'wb') as target:
                target.write(BOMBS[name]())
            os._exit(0)
        os.waitpid(child, 0)
        if os.path.getsize(file) > 1 << 20:
            return f'{name}: is no small file\n'
        for operation in OPERATIONS + (['seal'] if options.seal else []):
            found = measure(options, file, operation, folder)
            worst = tuple(map(max, worst, found))
            if found[0] > MOST_SECONDS or found[1] > MOST_MEGABYTES or found[2]:
                lines += '{}: {}: {:.1f} s, {:.0f} MB, signal {}\n'.format(name, operation, *found)
    return lines or (options.all and '{}: {:.1f} s, {:.0f} MB\n'.format(name, *worst)) or ''


def main():
    parser = argparse.ArgumentParser(description=__doc__,
        formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('words', nargs='*')
    parser.add_argument('-b', '--build', default=os.path.join(ROOT, 'build'))
    parser.add_argument('-j', '--jobs', type=int, default=4)
    parser.add_argument('-a', '--all', action='store_true', help='name also those that are as they should'
        ' be')
    parser.add_argument('--seal')
    parser.add_argument('--keep', help='where the files stay')
    options = parser.parse_args()
    options.pin = sys.stdin.read() if options.seal else ''
    names = [name for name in BOMBS if not options.words or any(word in name for word in options.words)]
    with multiprocessing.Pool(options.jobs, maxtasksperchild=1) as pool:
        for lines in pool.imap_unordered(try_bomb, [(options, name) for name in names]):
            print(lines, end='', flush=True)
    print(len(names), 'bombs')


if __name__ == '__main__':
    main()
