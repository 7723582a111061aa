"""A caller of the local service, written from its description alone. service.py COMMAND_PORT COMPONENT_PORT"""
import base64
import json
import os
import signal
import socket
import sys
import time

COMMANDS, COMPONENTS = int(sys.argv[1]), int(sys.argv[2])


def send(port, raw, family=socket.AF_INET, host="127.0.0.1"):
    """The status and the body, or None when the connection ends without an answer."""
    with socket.socket(family) as connection:
        connection.settimeout(15)
        connection.connect((host, port))
        answer = b""
        try:
            connection.sendall(raw)
            while piece := connection.recv(65536):
                answer += piece
        except ConnectionError:
            pass
    if not answer:
        return None
    head, body = answer.split(b"\r\n\r\n", 1)
    assert b"access-control" not in head.lower()
    return int(head.split()[1]), body


def request(port, method, path, body=b"", host="127.0.0.1", **headers):
    lines = ["%s %s HTTP/1.1" % (method, path), "Host: " + host, "Content-Length: %d" % len(body)]
    lines += ["%s: %s" % (name.replace("_", "-"), value) for name, value in headers.items()]
    return "\r\n".join(lines).encode() + b"\r\n\r\n" + body


def ask(port, *args, **more):
    return send(port, request(port, *args, **more))


def rpc(plugin, function):
    text = json.dumps({"plugin": plugin, "fun": function, "params": []}).encode()
    status, body = ask(COMMANDS, "POST", "/rpc", base64.b64encode(text))
    return status, base64.b64decode(body)


def as_another_user(call):
    """What the call gives a process of another user; only root can be one."""
    out, into = os.pipe()
    if os.fork() == 0:
        os.setgid(65534)
        os.setuid(65534)
        os.write(into, repr(call()).encode())
        os._exit(0)
    os.close(into)
    os.wait()
    return os.read(out, 1000)


def leave_a_shutdown():
    """Gone before the service looks who it was."""
    text = base64.b64encode(b'{"plugin":"SysCmd","fun":"ShutDownServer"}')
    with socket.socket() as connection:
        connection.connect(("127.0.0.1", COMMANDS))
        connection.sendall(request(COMMANDS, "POST", "/rpc", text))


def main():
    assert ask(COMMANDS, "POST", "/heartbeat") == (200, b"ok")
    assert send(COMMANDS, request(COMMANDS, "POST", "/heartbeat"), socket.AF_INET6,
                "::ffff:127.0.0.1") == (200, b"ok")
    assert rpc("ISealSignPlugin", "GetSubjectList") == (200, b'{"code":"2"}')
    assert rpc("SysCmd", "Format") == (200, b'{"code":"3"}')

    answer = json.dumps({"action": "Response", "component": "QuorelReader", "params": {"ret_code": 0}}).encode()
    kept = "/components?component=QuorelReader"
    assert ask(COMPONENTS, "GET", kept) == (204, b"")
    for text in (b"{}", b"no JSON"):
        assert ask(COMPONENTS, "POST", "/components", text, Content_Type="application/json")[0] == 400
    assert ask(COMPONENTS, "POST", "/components", answer, Content_Type="text/plain")[0] == 415
    assert ask(COMPONENTS, "POST", "/components", answer, Content_Type="application/json") == (200, b'{"code":"0"}')

    # Neither web pages nor other users learn or change anything.
    for page in ({"Origin": "http://127.0.0.1"}, {"Origin": "null"}, {"Referer": "http://a.example/"},
                 {"Sec_Fetch_Site": "cross-site"}, {"host": "a.example"}, {"host": "127.0.0.1.a.example:80"}):
        assert ask(COMPONENTS, "GET", kept, **page) == (403, b""), page
        assert ask(COMMANDS, "POST", "/heartbeat", **page) == (403, b""), page
    if os.getuid() == 0:
        assert as_another_user(lambda: ask(COMPONENTS, "GET", kept)) == b"None"
        assert as_another_user(lambda: ask(COMMANDS, "POST", "/heartbeat")) == b"None"
        os.kill(os.getppid(), signal.SIGSTOP)
        assert as_another_user(leave_a_shutdown) == b"None"
        os.kill(os.getppid(), signal.SIGCONT)
    assert ask(COMPONENTS, "GET", kept, host="localhost:7089") == (200, answer)
    assert ask(COMPONENTS, "GET", kept) == (204, b"")

    # Limits.
    big = 16 << 20
    assert ask(COMMANDS, "POST", "/rpc", b"a" * big)[0] == 200
    assert ask(COMMANDS, "POST", "/rpc", b"a" * (big + 1))[0] == 413
    for raw, status in ((b"GET /" + b"a" * 20000, 431), (b"\r\n\r\n", 400), (b"GET / HTTP/1.1\r\n\r\n", 403),
                        (b"POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: -1\r\n\r\n", 400),
                        (b"POST / HTTP/1.1\r\nHost: localhost\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\n", 400),
                        (b"POST / HTTP/1.1\r\nHost: localhost\r\nTransfer-Encoding: chunked\r\n\r\n", 411)):
        assert send(COMMANDS, raw)[0] == status, raw[:80]
    start = time.monotonic()
    assert send(COMMANDS, b"POST /rpc HT")[0] == 408
    assert time.monotonic() - start < 8

    assert rpc("SysCmd", "ShutDownServer") == (200, b'{"code":"0","reslut":"0"}')


main()
