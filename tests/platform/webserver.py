"""A web server with good and bad answers. Prints its port."""
import http.server
import sys


class Handler(http.server.BaseHTTPRequestHandler):
    def answer(self):
        body = self.rfile.read(int(self.headers.get("Content-Length") or 0))
        status, length, location = 200, None, None
        if self.path == "/echo":
            body = b"%s %s %s" % (self.command.encode(), self.headers["Accept"].encode(), body)
        elif self.path == "/file":
            body = b"whole" * 100000
        elif self.path == "/cut":
            body, length = b"only a part", 1000
        elif self.path == "/endless":
            body, length = b"only a part", 3000000000
        elif self.path == "/moved":
            status, location = 302, "/file"
        elif self.path == "/round":
            status, location = 302, "/round"
        elif self.path == "/away":
            status, location = 302, "file:///etc/passwd"
        else:
            status, body = 404, b"none"
        self.send_response(status)
        if location:
            self.send_header("Location", location)
        self.send_header("Content-Length", str(length or len(body)))
        self.end_headers()
        self.wfile.write(body)

    do_GET = do_POST = answer

    def log_message(self, *args):
        pass


server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
print(server.server_port)
sys.stdout.flush()
server.serve_forever()
