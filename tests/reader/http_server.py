"""A server that behaves well and badly. Prints the ports of http and https, ends with its standard input."""
import base64
import gzip
import http.server
import os
import re
import ssl
import subprocess
import sys
import threading
import time


posts = []  # the addresses that got something since the last question for them
UPLOADS = {  # status, where it leads, and what stands there
    "/shows-itself": (302, "/shows-itself", ""),
    "/asks-again": (307, "/asks-again", ""),
    "/leads-nowhere": (302, "", ""),
    "/scan": (200, "", "<html><title>用户登录</title>请用手机扫码</html>"),
    "/script": (200, "", "<script>top.location.href = '/portal/login.do'</script>"),
    "/expired": (200, "", '{"code": 401, "msg": "登录状态已过期"}'),
    "/full": (200, "", '{"success": false}'),
    "/list": (200, "", "<html><title>文档</title>上传成功 <script>function out() { location = '/login' }</script></html>"),
    "/fine": (200, "", '{"code": 0, "data": {"code": 404}}'),
}


class Handler(http.server.BaseHTTPRequestHandler):
    def answer(self, status, body=b"", headers=()):
        self.send_response(status)
        for name, value in headers:
            self.send_header(name, value)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def parse_request(self):  # no stricter than common servers are
        taken = super().parse_request()
        if taken and re.search(rb'[^!-~ \r\n]|[<>"{}|\\^`]', self.raw_requestline):
            self.answer(400)
            return False
        return taken

    def do_GET(self):
        if self.path == "/named":
            self.answer(200, b"text", [("Content-Disposition", "attachment; filename*=UTF-8''..%2F%E5%90%88%E5%90%8C.ofd")])
        elif self.path == "/gbk":
            name = "合同.ofd".encode("gb18030").decode("latin-1")
            self.answer(200, b"text", [("Content-Disposition", 'attachment; filename="%s"' % name)])
        elif self.path == "/as-mail":
            name = "=?UTF-8?B?%s?= =?utf-8?q?=E5=90=8C_1.ofd?=" % base64.b64encode("合".encode()).decode()
            self.answer(200, b"text", [("Content-Disposition", 'attachment; filename="%s"' % name)])
        elif self.path == "/percent":
            name = "增长100%合同.ofd".encode().decode("latin-1")
            self.answer(200, b"text", [("Content-Disposition", 'attachment; filename="%s"' % name)])
        elif self.path == "/packed":
            self.answer(200, gzip.compress(b"text"), [("Content-Encoding", "gzip")])
        elif self.path.startswith("/login"):
            self.answer(200, b"<html><form><input name=p type='password'></form></html>")
        elif self.path == "/moved":
            self.answer(302, b"gone", [("Location", "/a/file.pdf?x=1")])
        elif self.path == "/file-scheme":
            self.answer(302, b"", [("Location", "file:///etc/passwd")])
        elif self.path == "/loop":
            self.answer(302, b"", [("Location", "/loop")])
        elif self.path.startswith("/elsewhere"):
            self.answer(302, b"", [("Location", elsewhere + "/headers")])
        elif self.path == "/late.pdf":
            time.sleep(1.5)
            self.answer(200, open(folder + "/late.pdf", "rb").read())
        elif self.path == "/slow":
            time.sleep(3)
            self.answer(200, b"late")
        elif self.path == "/half":
            self.send_response(200)
            self.send_header("Content-Length", "100000")
            self.end_headers()
            self.wfile.write(b"x" * 5000)
        elif self.path == "/drops":  # no suffix says what it is
            content = open(folder + "/drops", "rb").read()
            self.send_response(200)
            self.send_header("Content-Length", str(len(content)))
            self.end_headers()
            self.wfile.write(content[:2])
            time.sleep(0.2)
            self.wfile.write(content[2:])
        elif self.path == "/streamed.ofd":  # its second half waits for a file "go"
            content = open(folder + "/streamed.ofd", "rb").read()
            self.send_response(200)
            self.send_header("Content-Length", str(len(content)))
            self.end_headers()
            self.wfile.write(content[:len(content) // 2])
            while not os.path.exists(folder + "/go"):
                time.sleep(0.01)
            self.wfile.write(content[len(content) // 2:])
        elif self.path == "/posts":
            said = " ".join(posts).encode()
            posts.clear()  # before the answer: the next one may follow at once
            self.answer(200, said)
        elif self.path == "/missing":
            self.answer(404, b"no such page")
        elif self.path == "/headers":
            self.answer(200, ("%s|%s" % (self.headers["X-One"], self.headers["X-Two"])).encode())
        else:
            self.answer(200, b"content " * 1000)

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        posts.append(self.path)
        if self.path in UPLOADS:
            status, location, text = UPLOADS[self.path]
            self.answer(status, text.encode(), [("Location", location)] if location else [])
        elif self.path == "/elsewhere":
            self.answer(307, b"", [("Location", elsewhere + "/upload")])
        elif self.path == "/thinking":
            time.sleep(1)
            self.answer(200, b"taken")
        elif self.path == "/moved":
            self.answer(301, b"", [("Location", "/upload")])
        elif self.path == "/taken":
            self.answer(302, b"", [("Location", "/named")])
        elif self.path == "/session-over":
            self.answer(302, b"", [("Location", "/login?to=/upload")])
        elif self.path == "/asks":
            self.answer(200, b"<html><input type=password></html>")
        elif self.headers["Content-Type"].startswith("multipart/form-data"):
            head, _, rest = body.partition(b"\r\n\r\n")
            field = re.search(rb'name="([^"]*)"; filename="([^"]*)"', head)
            self.answer(200, b"%s %s %d" % (field[1], field[2], len(rest[:rest.rindex(b"\r\n--")])))
        else:
            self.answer(200, self.headers["Content-Type"].encode() + b" " + body)

    def log_message(self, *args):
        pass


def serve(server):
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_address[1]


folder = sys.argv[1]
key, certificate = folder + "/key.pem", folder + "/certificate.pem"
subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=127.0.0.1", "-addext",
                "subjectAltName=IP:127.0.0.1", "-keyout", key, "-out", certificate], check=True, capture_output=True)
plain = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
secure = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(certificate, key)
secure.socket = context.wrap_socket(secure.socket, server_side=True)
elsewhere = "http://127.0.0.1:%d" % serve(http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler))
print(serve(plain), serve(secure), flush=True)
sys.stdin.read()
os._exit(0)
