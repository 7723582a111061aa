#!/usr/bin/env python3
"""Installs the build into an empty folder, as packages are made, and uses what came out: check_installation.py BUILD

A program of somebody else's is built against it and shows the installed manual in its window. A newer version
keeps what the administrator has set, and nothing of the older one; in the end all can be taken away.
"""
import os
import pathlib
import subprocess
import sys
import tempfile


def run(*command, **settings):
    done = subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True, timeout=120,
                          env={**os.environ, **{name: str(value) for name, value in settings.items()}})
    if done.returncode != 0:
        sys.exit(f'{command[0]} failed:\n{done.stdout}')
    return done.stdout


def installer_for(usr, prefix):
    """What tools/release makes, of the files in `usr` and for another folder."""
    head = (pathlib.Path(__file__).parents[2] / 'programs/installer/install.sh').read_text()
    head = head.replace('@prefix@', str(prefix)).replace('@lines@', str(head.count('\n') + 1))
    (usr / 'lib/quorel/reader/libraries').touch()
    files = subprocess.run(['tar', '-cJ', '-C', usr, '.'], env={**os.environ, 'XZ_OPT': '-0 -T2'}, check=True,
                           stdout=subprocess.PIPE).stdout
    setup = prefix.with_suffix('.run')
    setup.write_bytes(head.encode() + files)
    return setup


def check_successor(usr, install):
    tree = usr / 'lib/quorel/reader'
    main = tree / 'cfgs/yMarkMainCfg.dll'
    version = main.read_text().split('<Version>')[1].split('<')[0]
    main.write_text(main.read_text().replace('<Server></Server>', '<Server>https://update.test</Server>')
                    .replace('<Version>' + version, '<Version>1.0.0.0'))
    own = [tree / 'cfgs' / name for name in ('signers.pem', os.fsdecode('签名者.pem'.encode('gb18030')))]
    for file in own:
        file.write_text('mine')
    (tree / 'plugins/seal/dropped.so').write_text('')
    with open(tree / 'files', 'a') as files:
        files.write('lib/quorel/reader/plugins/seal/dropped.so\n')
    install()
    if '<Server>https://update.test<' not in main.read_text() or f'<Version>{version}<' not in main.read_text():
        sys.exit('a newer version takes the settings for its own:\n' + main.read_text())
    if not all(file.exists() for file in own) or (tree / 'plugins/seal/dropped.so').exists():
        sys.exit('a newer version keeps the old plug-ins, or not what the administrator has put there')
    run('sh', tree / 'uninstall')
    left = [str(path) for path in usr.rglob('*') if path.is_file()]
    if left or tree.exists():
        sys.exit('left behind: ' + ', '.join(left))


def check(build, folder):
    os.umask(0o077)  # as administrators of hardened machines have it
    run('cmake', '--install', build, '--prefix', '/usr', DESTDIR=folder)
    usr = folder / 'usr'
    closed = [str(path) for path in (usr, *usr.rglob('*')) if not path.stat().st_mode & 0o004]
    if closed:
        sys.exit('for administrators alone: ' + ', '.join(closed))
    for path in usr.glob('share/**/*.*'):
        if path.suffix != '.svg' and path.is_file() and (str(folder) in path.read_text() or build in path.read_text()):
            sys.exit(f'{path} names a folder that the machine will not have')

    if not os.access(usr / 'bin/quorelreader', os.X_OK):
        sys.exit('no launcher')

    flags = run('pkg-config', '--cflags', '--libs', 'quorelreader', PKG_CONFIG_PATH=usr / 'lib/pkgconfig').split()
    host = folder / 'host'
    run('c++', '-std=c++17', pathlib.Path(__file__).with_name('host.cpp'), '-o', host, *flags)
    home = folder / 'home'
    home.mkdir(mode=0o700)
    old = home / 'quorelreader/components/old.json'  # what a user had before hides nothing
    old.parent.mkdir(parents=True)
    old.write_text('{"names": ["QuorelReaderCtrl64.API"], "library": "/gone.so"}')
    display = subprocess.Popen(['Xvfb', '-displayfd', '1', '-screen', '0', '1000x800x24'], stdout=subprocess.PIPE,
                               stderr=subprocess.DEVNULL, text=True)
    try:
        run(host, next(usr.glob('lib/**/用户手册.ofd')), DISPLAY=':' + display.stdout.readline().strip(),
            QT_QPA_PLATFORM='xcb', XDG_DATA_HOME=home, XDG_RUNTIME_DIR=home)
    finally:
        display.terminate()
        display.wait()
    machine = folder / '单位 machine'
    setup = installer_for(usr, machine)
    run('sh', setup)
    check_successor(machine, lambda: run('sh', setup))
    check_successor(usr, lambda: run('cmake', '--install', build, '--prefix', '/usr', DESTDIR=folder))


with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as temporary:
    check(sys.argv[1], pathlib.Path(temporary).resolve())
