"""The other end of the child-process channel, written from its description alone.

channel.py child -pipe|-shm NAME     sends every message back until the parent closes
channel.py parent PROGRAM            starts PROGRAM as the child and checks its answers
"""
import ctypes
import mmap
import os
import signal
import socket
import struct
import subprocess
import sys
import time

MAGIC = b"\xfe\xff\xfe\xff"
BLOCK = 409600
LENGTHS = [0, 1, 409592, 409593, 5000000]
libc = ctypes.CDLL(None, use_errno=True)
libc.sem_open.restype = ctypes.c_void_p


def folder():
    runtime = os.environ.get("XDG_RUNTIME_DIR")
    path = runtime + "/yplatform" if runtime else "/tmp/yplatform-%d" % os.getuid()
    os.makedirs(path, 0o700, exist_ok=True)
    return path


def frame(text):
    length = struct.pack("<I", len(text) + 9)
    return MAGIC + length + text + b"\0" + length + b"@YM@"


class Pipe:
    def __init__(self, name, parent):
        self.path = folder() + "/" + name
        self.socket = socket.socket(socket.AF_UNIX)
        self.parent = parent
        if parent:
            self.socket.bind(self.path)
            self.socket.listen()
        else:
            self.socket.connect(self.path)

    def accept(self):
        self.socket = self.socket.accept()[0]
        os.unlink(self.path)

    def exactly(self, count):
        data = bytearray()
        while len(data) < count:
            piece = self.socket.recv(count - len(data))
            if not piece:
                raise EOFError
            data += piece
        return bytes(data)

    def write(self, text):
        self.socket.sendall(frame(text))

    def read(self):
        header = self.exactly(8)
        length = struct.unpack("<I", header[4:])[0]
        rest = self.exactly(length)
        text = rest[:length - 9]
        assert header + rest == frame(text), "not a frame"
        return text

    def close(self):
        self.socket.close()


class Shm:
    def __init__(self, name, parent):
        self.names = [name + end for end in ("_readA", "_writeA", "_readB", "_writeB")]
        self.file = "/dev/shm/" + name
        self.parent = parent
        flags = os.O_RDWR | (os.O_CREAT | os.O_EXCL if parent else 0)
        memory = os.open(self.file, flags, 0o600)
        if parent:
            os.ftruncate(memory, BLOCK)
        self.view = mmap.mmap(memory, BLOCK)
        os.close(memory)
        semaphores = []
        for semaphore, start in zip(self.names, (0, 1, 0, 1)):
            opened = libc.sem_open(b"/" + semaphore.encode(), os.O_CREAT if parent else 0, 0o600, start)
            assert opened, semaphore
            semaphores.append(ctypes.c_void_p(opened))
        read_a, write_a, read_b, write_b = semaphores
        self.may_read, self.have_read = (read_a, write_b) if parent else (read_b, write_a)
        self.may_write, self.have_written = (write_a, read_b) if parent else (write_b, read_a)

    def accept(self):
        pass

    def write(self, text):
        data = MAGIC + struct.pack("<I", len(text)) + text
        for start in range(0, len(data), BLOCK):
            libc.sem_wait(self.may_write)
            self.view[:] = data[start:start + BLOCK].ljust(BLOCK, b"\0")
            libc.sem_post(self.have_written)

    def read(self):
        data = b""
        while len(data) < 8 or len(data) < 8 + struct.unpack("<I", data[4:8])[0]:
            libc.sem_wait(self.may_read)
            data += self.view[:]
            libc.sem_post(self.have_read)
        assert data[:4] == MAGIC
        end = 8 + struct.unpack("<I", data[4:8])[0]
        assert not data[end:].strip(b"\0"), "bytes behind the text"
        return data[8:end]

    def close(self):
        if self.parent:
            os.unlink(self.file)
            for name in self.names:
                libc.sem_unlink(b"/" + name.encode())


KINDS = {"-pipe": Pipe, "-shm": Shm}


def start_child(program, mode, send):
    """Runs the program as a child; send(channel, child) does the parent's part. Returns the lines it printed."""
    name = "test%d%s" % (os.getpid(), mode)
    channel = KINDS[mode](name, True)
    child = subprocess.Popen([program, "-child", mode, name], stdout=subprocess.PIPE)
    channel.accept()
    try:
        send(channel, child)
    finally:
        channel.close()
        if mode == "-shm":
            child.kill()
    return child.communicate(timeout=20)[0].decode().split("\n")


def exchange(channel, child):
    for length in LENGTHS:
        text = os.urandom(length)
        channel.write(text)
        assert channel.read() == text, length


def cut_anywhere(channel, child):
    texts = [b"", b"a" * 40, b"\xfe\xff\xfe\xff @YM@", "中文".encode()]
    stream = b"noise" + b"".join(frame(text) for text in texts)
    for size in (1, 3, 7, 50, len(stream)):
        for start in range(0, len(stream), size):
            channel.socket.sendall(stream[start:start + size])
            if size < 7:
                time.sleep(0.0005)
        for text in texts:
            assert channel.read() == text, (size, text)


def broken(raw):
    def send(channel, child):
        channel.socket.sendall(raw)
        assert child.wait(timeout=5) == 0
    return send


def killed_parent(program, mode):
    """The child's read ends within a second of its parent's death."""
    out, keep = os.pipe()
    parent = os.fork()
    if parent == 0:
        name = "killed%d" % os.getpid()
        channel = KINDS[mode](name, True)
        subprocess.Popen([program, "-child", mode, name], stdout=keep)
        channel.accept()
        channel.write(b"x")
        channel.read()
        if mode == "-shm":
            channel.close()  # the names; the child holds what they stood for
        os.write(keep, b"ready\n")
        signal.pause()
    os.close(keep)
    text = b""
    while b"ready" not in text:
        text += os.read(out, 100)
    os.kill(parent, signal.SIGKILL)
    start = time.monotonic()
    while True:
        piece = os.read(out, 100)
        if not piece:
            break
        text += piece
    took = time.monotonic() - start
    os.waitpid(parent, 0)
    assert b"read -1" in text and took < 1, (mode, text, took)


def main():
    if sys.argv[1] == "child":
        channel = KINDS[sys.argv[2]](sys.argv[3], False)
        while True:
            try:
                channel.write(channel.read())
            except EOFError:
                return
    program = sys.argv[2]
    for mode in KINDS:
        lines = start_child(program, mode, exchange)
        assert lines[:len(LENGTHS) + 1] == ["start 1"] + ["read %d" % length for length in LENGTHS], lines
        killed_parent(program, mode)
    start_child(program, "-pipe", cut_anywhere)
    length = struct.pack("<I", 10)
    for raw in (MAGIC + struct.pack("<I", 8) + b"x" * 20,
                MAGIC + b"\xff\xff\xff\xff" + b"x" * 20,
                MAGIC + length + b"x\0" + struct.pack("<I", 11) + b"@YM@",
                MAGIC + length + b"x\0" + length + b"@YM?"):
        assert start_child(program, "-pipe", broken(raw)) == ["start 1", "read -1", ""], raw


main()
