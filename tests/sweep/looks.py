#!/usr/bin/python3
"""Where do pages of PDF files look otherwise than in two other programs? Run by hand:

    tests/sweep/looks.py FILE.pdf ... | LIST.txt [--every N] [--pages N] [--dpi 96,200] [--jobs N] [--keep FOLDER]
                         [--road paper|pdf|ofd]

Needs python3-pil, python3-numpy, poppler-utils, ghostscript and a built tree. Prints the pages of which a part differs
from both beyond smoothing, worst first: how much of it in percent, file, page, dpi and the part's place in pixels.
--keep puts pictures of these parts there, this program's left of the others. --road compares with the same page on
paper, or in a file that was made of it, in place of the others.

What was left of 680 manuals has these reasons: lines of less than a pixel are not made wider here, frames of links are
as wide as they say, fields show that are not printed, and notes and fonts that a file only names look different
everywhere. On paper and in other files there are no frames of links, unless the link says that it is printed.
"""
import argparse
import ctypes
import functools
import multiprocessing
import os
import re
import subprocess
import tempfile

import numpy
from PIL import Image, ImageChops, ImageFilter

import engine

ROOT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
DRIVER = os.environ.get('DRIVER') or os.path.join(ROOT, 'build/inst/bin/engine-driver')
TILE = 16  # pixels a side
LEAST = 3  # percent
DARKEST = 40  # others print black ink in dark gray
Image.MAX_IMAGE_PIXELS = None


def run(*command):
    return subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, timeout=120, check=False).stdout


def read(path):
    """Flat, on white; None when there is no such picture."""
    try:
        with Image.open(path) as picture:
            flat = Image.new('RGB', picture.size, 'white')
            flat.paste(picture, mask=picture.getchannel('A') if picture.mode in ('RGBA', 'LA') else None)
            return flat.point([max(value, DARKEST) for value in range(256)] * 3)
    except OSError:
        return None


def here(name, page, dpi, folder):
    target = os.path.join(folder, 'here.png')
    run(DRIVER, 'png', name, str(page), target, str(dpi))
    return read(target)


def poppler(name, page, dpi, folder):
    target = os.path.join(folder, 'poppler')
    run('pdftoppm', '-cropbox', '-r', str(dpi), '-f', str(page), '-singlefile', name, target)
    return read(target + '.ppm')


def ghostscript(name, page, dpi, folder):
    target = os.path.join(folder, 'gs.ppm')
    run('gs', '-q', '-dSAFER', '-dBATCH', '-dNOPAUSE', '-sDEVICE=ppmraw', '-dUseCropBox', '-dTextAlphaBits=4',
        '-dGraphicsAlphaBits=4', f'-r{dpi}', f'-dFirstPage={page}', f'-dLastPage={page}', f'-sOutputFile={target}', name)
    return read(target)


def converted(name, page, dpi, folder, suffix):
    target = os.path.join(folder, 'made.' + suffix)
    run(DRIVER, 'convert', name, target, str(page))
    return here(target, 1, dpi, folder)


def on_paper(name, page, dpi, folder):
    ops = engine.Ops(os.path.join(os.path.dirname(DRIVER), '../..'))
    document = ops.open(name)
    box, target = (ctypes.c_float * 4)(), os.path.join(folder, 'sheet.pdf')
    everything, resolution = 0x10f, ctypes.c_float(600)
    ops.get_page_box_mm(document, page, 0, box)
    width, height = (box[i + 2] - box[i] for i in (0, 1))
    sheets = ctypes.c_void_p(ops.new_sheets(document, target.encode()))
    ops.sheets_begin(sheets, *(ctypes.c_float(side * 72 / 25.4) for side in (width, height)))
    ops.sheets_add_page(sheets, page, 0, (ctypes.c_float * 4)(0, 0, width * 96 / 25.4, height * 96 / 25.4),
        (ctypes.c_float * 4)(0, 0, width * 72 / 25.4, height * 72 / 25.4), everything, resolution)
    ops.sheets_end(sheets, 1)
    ops.close_document(document)
    return here(target, 1, dpi, folder)


ROADS = {None: (poppler, ghostscript), 'paper': (on_paper,), 'pdf': (functools.partial(converted, suffix='pdf'),),
         'ofd': (functools.partial(converted, suffix='ofd'),)}


def beyond(one, other):
    """How far each pixel lies outside of what stands round its place in the other picture."""
    low, high = other.filter(ImageFilter.MinFilter(5)), other.filter(ImageFilter.MaxFilter(5))
    return ImageChops.lighter(ImageChops.subtract(low, one), ImageChops.subtract(one, high))


def apart(one, other):
    """The mean difference within each tile, in percent; all of it where the pages differ in size."""
    if abs(one.width - other.width) > 2 or abs(one.height - other.height) > 2:
        return numpy.full((1, 1), 100.0)
    one, other = (picture.filter(ImageFilter.BoxBlur(1)) for picture in (one, other.crop((0, 0, *one.size))))
    most = numpy.asarray(ImageChops.lighter(beyond(one, other), beyond(other, one))).max(axis=2)
    rows, columns = (max(1, side // TILE) for side in most.shape)
    most = most[:rows * TILE, :columns * TILE]
    return most.reshape(rows, most.shape[0] // rows, columns, -1).mean(axis=(1, 3)) / 2.55


def keep(pictures, column, row, path):
    """What stands round a tile, enlarged."""
    side, times = 10 * TILE, 3
    beside = Image.new('RGB', ((side * times + 10) * len(pictures), side * times), 'red')
    for place, one in enumerate(pictures):
        left, top = (column * TILE + TILE // 2 - side // 2, row * TILE + TILE // 2 - side // 2)
        part = one.crop((left, top, left + side, top + side))
        beside.paste(part.resize((side * times, side * times)), (place * (side * times + 10), 0))
    beside.save(path)


def compare(task):
    name, page, dpi, folder_kept, road = task
    pictures, tiles = [], None
    with tempfile.TemporaryDirectory() as folder:
        for draw in (here, *ROADS[road]):
            try:
                picture = draw(name, page, dpi, folder)
            except subprocess.TimeoutExpired:
                picture = None
            if not picture and draw == here:
                return 100, name, page, dpi, 'is not drawn'
            if picture and pictures:
                found = apart(pictures[0], picture)
                tiles = found if tiles is None or tiles.shape != found.shape else numpy.minimum(tiles, found)
                if tiles.max() <= LEAST:
                    return 0, name, page, dpi, ''
            if picture:
                pictures.append(picture)
    if tiles is None:
        return 0, name, page, dpi, 'nobody else draws it'
    worst = float(tiles.max())
    row, column = (int(place) for place in numpy.unravel_index(tiles.argmax(), tiles.shape))
    if folder_kept:
        stem = re.sub(r'\W+', '_', os.path.basename(name))
        keep(pictures, column, row, os.path.join(folder_kept, f'{worst:04.1f}_{stem}_{page}_{dpi}.png'))
    return worst, name, page, dpi, f'at {column * TILE},{row * TILE} and {int((tiles > LEAST).sum()) - 1} more places'


def pages_of(name, count):
    """Some, from the first to the last."""
    found = re.search(rb'Pages:\s+(\d+)', run('pdfinfo', name))
    last = int(found[1]) if found else 1
    return sorted({1 + (last - 1) * i // max(count - 1, 1) for i in range(count)})


def main():
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument('files', nargs='+')
    parser.add_argument('--every', type=int, default=1)
    parser.add_argument('--pages', type=int, default=3)
    parser.add_argument('--dpi', default='96,200')
    parser.add_argument('--jobs', type=int, default=2)
    parser.add_argument('--keep')
    parser.add_argument('--road', choices=[road for road in ROADS if road])
    chosen = parser.parse_args()
    files = []
    for name in chosen.files:
        if name.endswith('.txt'):
            with open(name, encoding='utf-8') as rows:
                files += rows.read().split('\n')
        else:
            files.append(name)
    tasks = [(name, page, int(dpi), chosen.keep, chosen.road) for name in filter(None, files[::chosen.every])
             for page in pages_of(name, chosen.pages) for dpi in chosen.dpi.split(',')]
    with multiprocessing.Pool(chosen.jobs) as pool:
        found = [one for one in pool.imap_unordered(compare, tasks) if one[0] > LEAST]
    for worst, name, page, dpi, why in sorted(found, reverse=True):
        print(f'{worst:5.1f} {name} page {page} at {dpi} dpi {why}')
    print(f'{len(found)} of {len(tasks)} pictures differ')


if __name__ == '__main__':
    main()
