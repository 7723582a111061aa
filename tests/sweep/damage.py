#!/usr/bin/env python3
"""Damages real documents, and looks whether anybody is told: run it by hand after a change of what reads files.

    tests/sweep/damage.py [-b BUILD] [-j JOBS] [-t TIMES] [--seal ID] FILE... | @LIST

Each document is cut off at ten places, gets one bit flipped at ten others, and suffers what files do on their way:
a download that ended with zeros or a page of the server, line ends that a text transfer has changed, a sector that a
disk has lost. What opens must look as before, or the engine must say what it lacks (document_get_damage); with
--seal, it must not take that seal (PIN on standard input). Who only looks at it leaves it as it is. Prints a line for
each that fails, and the sum. What has no sum may still read well with a wrong bit, "451 492 l" for "441 492 l", and so
do three of four photos: nobody can tell."""
import argparse
import collections
import ctypes
import hashlib
import multiprocessing
import os
import random
import shutil
import subprocess
import sys
import tempfile

from engine import ROOT, Ops

MOST_PAGES = 12


def looks(ops, name):
    """What the pages look like, and what the engine says is missing. None when it does not open."""
    document = ops.open(name)
    if not document:
        return None, ''
    ops.set_show_params(document, ctypes.c_float(0.5), ctypes.c_float(0))
    count = ops.count_pages(document)
    if count < 1: # as the reader has it
        ops.close_document(document)
        return None, ''
    pages = [count] + [hashlib.md5(repr(ops.pixels(document, number)).encode()).hexdigest()
                       for number in range(1, min(count, MOST_PAGES) + 1)]
    told = (ops.document_get_damage(document) or b'').decode()
    ops.close_document(document)
    return pages, told


def damaged(data, times, chance):
    for i in range(times):
        place = chance.randrange(len(data) // 20, len(data))
        yield f'cut at {place}', data[:place]
    for i in range(times):
        place = chance.randrange(len(data))
        yield f'bit at {place}', data[:place] + bytes([data[place] ^ 1 << chance.randrange(8)]) + data[place + 1:]
    if times:
        place = chance.randrange(len(data) // 2, len(data))
        yield f'zeros from {place}', data[:place] + bytes(len(data) - place)
        yield f'server page from {place}', data[:place] + b'<html><body><h1>502 Bad Gateway</h1></body></html>\r\n'
        yield 'line ends for others', data.replace(b'\r\n', b'\n').replace(b'\n', b'\r\n')
        yield 'line ends for us', data.replace(b'\r\n', b'\n')
        place = place // 512 * 512
        yield f'no sector at {place}', data[:place] + bytes(512) + data[place + 512:]


def takes_seal(options, name):
    driver = os.path.join(options.build, 'inst/bin/engine-driver')
    done = subprocess.run([driver, 'sign', name, name + '.sealed', '--seal', options.seal, '--pages', '1', '--at',
                           '0.1,0.1'], input=options.pin, capture_output=True, text=True, check=False)
    return done.returncode == 0


def try_document(job):
    options, name = job
    found = collections.Counter()
    ops = Ops(options.build)
    with open(name, 'rb') as file:
        data = file.read()
    whole, told = looks(ops, name)
    if not whole or told:
        return f'{name}: {told or "does not open"}, though nobody has damaged it\n', found
    lines = ''
    with tempfile.TemporaryDirectory() as folder:
        copy = os.path.join(folder, 'damaged' + os.path.splitext(name)[1])
        shutil.copyfile(name, copy)
        if options.seal and not takes_seal(options, copy):
            return f'{name}: takes no seal, though nobody has damaged it\n', found
        for what, content in damaged(data, options.times, random.Random(name)):
            with open(copy, 'wb') as file:
                file.write(content)
            pages, told = looks(ops, copy)
            same = pages == whole
            result = 'refused' if not pages else 'told' if told else 'same' if same else 'SILENT'
            if options.seal and pages and not same and takes_seal(options, copy):
                result = 'SEALED'
            with open(copy, 'rb') as file:
                if file.read() != content:
                    result = 'CHANGED'
            found[what.split()[0] + ' ' + result] += 1
            if result.isupper():
                lines += f'{name}: {what}: {result}\n'
    return lines, found


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument('files', nargs='+')
    parser.add_argument('-b', '--build', default=os.path.join(ROOT, 'build'))
    parser.add_argument('-j', '--jobs', type=int, default=4)
    parser.add_argument('-t', '--times', type=int, default=10)
    parser.add_argument('--seal')
    options = parser.parse_args()
    options.pin = sys.stdin.read() if options.seal else ''
    files = []
    for name in options.files:
        if name.startswith('@'):
            with open(name[1:], encoding='utf-8') as names:
                files += names.read().splitlines()
        else:
            files.append(name)
    total = collections.Counter()
    with multiprocessing.Pool(options.jobs, maxtasksperchild=1) as pool:
        for lines, found in pool.imap_unordered(try_document, [(options, name) for name in files]):
            print(lines, end='', flush=True)
            total += found
    print(len(files), 'documents:', dict(sorted(total.items())))


if __name__ == '__main__':
    main()
