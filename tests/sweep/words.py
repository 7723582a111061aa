#!/usr/bin/env python3
"""Which words that pdftotext reads in PDF files does the engine not find? Run by hand:

    tests/sweep/words.py FILE.pdf ... | LIST.txt [--every N] [--jobs N] [--show N] [--driver PROGRAM]

Prints the missing words, grouped by what stands in their place: "ö → ¨o" is a letter that was read in two. Of
6,000 manuals 1 word in 400 was left. These have their reasons: pdftotext joins letters of formulas and of lines that
only stand beside each other, guesses signs of fonts that name none, and reads what was cropped away.
"""
import argparse
import collections
import difflib
import multiprocessing
import re
import subprocess
import unicodedata

# pdftotext doesn't know the signs of TeX's fonts: ⟨name⟩ is "hnamei" there.
SIGNS = str.maketrans('⟨⟩′̸', 'hi06')
ARABIC = '\u0590-\u08ff'
WORD = re.compile(f'[{ARABIC}]+|[^\\W_{ARABIC}][^\\W_{ARABIC}\u0300-\u036f]*(?:[\u0300-\u036f]+[^\\W_{ARABIC}]*)*')
PARTED = 'blanks within the word'


def folded(text):
    """As searching compares letters."""
    text = unicodedata.normalize('NFKC', unicodedata.normalize('NFKC', text).casefold())
    text = ''.join(one for one in text if unicodedata.category(one) != 'Cf')
    return unicodedata.normalize('NFC', re.sub('ı(?=[\u0300-\u036f])', 'i', text))


def read(command):
    done = subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, timeout=300)
    return folded(done.stdout.decode(errors='replace')) if done.returncode == 0 else None


def cause(word, words, joined, begun):
    """What stands in place of a word: the first letters that differ in the most similar one."""
    if any(word[:i] in begun for i in range(1, len(word))):
        return 'joined by pdftotext with another line'
    if word in joined:
        return PARTED
    near = difflib.get_close_matches(word, words, 1, 0.6)
    if not near:
        return 'nothing like it'
    parts = difflib.SequenceMatcher(None, word, near[0], False).get_opcodes()
    return next(f'{word[a:b]} → {near[0][c:d]}' for kind, a, b, c, d in parts if kind != 'equal')


def compare(name):
    try:
        wanted, text = read(['pdftotext', '-q', name, '-']), read([driver, 'text', name])
    except subprocess.TimeoutExpired:
        return name, 0, 'takes too long'
    if wanted is None or text is None:
        return name, 0, None if wanted is None else 'cannot be read here'
    begun = set(re.findall('([^\\W_]+)[\u2010-]\n', text))  # which the next line may end
    text = re.sub('[\u2010-]\n', '', text)
    words = collections.Counter(text.split())
    asked = collections.Counter(WORD.findall(re.sub('[\u2010-]\n', '', wanted)))
    missing = [one for one, count in asked.items() if words[one] < count and text.count(one) < count]
    if missing:
        signs = ' '.join(WORD.findall(text.translate(SIGNS)))
        missing = [one for one in missing if one not in signs]
    joined = ''.join(text.split()) if missing else ''
    return name, len(asked), [(cause(one, words, joined, begun), one) for one in missing[:200]]


def main():
    global driver
    options = argparse.ArgumentParser(usage=__doc__)
    options.add_argument('files', nargs='+')
    options.add_argument('--every', type=int, default=1)
    options.add_argument('--jobs', type=int, default=4)
    options.add_argument('--show', type=int, default=3)
    options.add_argument('--driver', default='build/inst/bin/engine-driver')
    options = options.parse_args()
    driver = options.driver
    files = [one for name in options.files
             for one in (open(name).read().split('\n') if name.endswith('.txt') else [name]) if one]
    groups, total, lost = collections.defaultdict(list), 0, 0
    with multiprocessing.Pool(options.jobs) as pool:
        for name, count, missing in pool.imap_unordered(compare, files[::options.every], 4):
            total += count
            if isinstance(missing, str):
                groups[missing].append(('', name))
                continue
            lost += len(missing or [])
            for why, word in missing or []:
                groups[why].append((word, name))
    print(f'{lost} of {total} words are missing')
    for why, found in sorted(groups.items(), key=lambda group: -len({name for _, name in group[1]})):
        print(f'\n{why}: {len(found)} in {len({name for _, name in found})} files')
        for word, name in found[:options.show]:
            print(f'    {word}    {name}')


if __name__ == '__main__':
    main()
