"""An update server. usage: updateserver.py FOLDER KEY CPU BITS

KEY has 32 hexadecimal digits. FOLDER holds packages, and service.pem with service.key. The first folder of an
address says how the server feels: /newer, /same and so on. Prints its port.
"""
import base64
import hashlib
import http.server
import json
import pathlib
import subprocess
import sys
import time

FOLDER, KEY = pathlib.Path(sys.argv[1]), sys.argv[2]
UPGRADE = "/client/platform/upgrade?os=linux&cpu=%s&bit=%s&type=" % tuple(sys.argv[3:5])


def sm4(data, *flag):
    return subprocess.run(["openssl", "enc", "-sm4-ecb", "-K", KEY, *flag], input=data, capture_output=True).stdout


class Handler(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        request = json.loads(sm4(self.rfile.read(int(self.headers["Content-Length"])), "-d"))
        mood, rest = self.path[1:].split("/", 1)
        if rest == "client/platform/ssl":
            self.reply(sm4(self.certificate(mood, request)))
        elif "/" + rest not in (UPGRADE + "0", UPGRADE + "1") or request != {"appKeys": [""]}:
            self.send_error(400)
        elif mood == "proxy":
            self.reply(b"<html>Please log in to the network.</html>")
        elif mood == "broken":
            self.reply(b'{"code":"1","msg":"database"}')
        elif mood != "gone":
            self.reply(self.release(mood, silent=rest.endswith("0")))

    def release(self, mood, silent):
        version = {"same": "1.2.3.4", "short": "9.9", "nothing": "", "old": "0.0.0.1"}.get(mood, "99.0.0.1")
        if mood == "newer" and silent:
            version = "99.0.0.2"
        address = "http://127.0.0.1:%d/%s" % (self.server.server_port, mood)
        answer = json.dumps({"code": 0, "data": {"version": version, "url": address, "remark": "说明"}}).encode()
        return answer if mood == "same" else sm4(answer)

    def certificate(self, mood, request):
        pem, key = (FOLDER / "service.pem").read_bytes(), (FOLDER / "service.key").read_bytes()
        if request["pemHash"] == base64.b64encode(hashlib.sha256(pem).digest()).decode():
            return b'{"code":"1","msg":"nothing new"}'
        if mood == "half":
            key = b""
        data = {"pem": base64.b64encode(pem).decode(), "key": base64.b64encode(key).decode()}
        return json.dumps({"code": "0", "data": data}).encode()

    def do_GET(self):
        file = FOLDER / self.path[1:]
        if not file.is_file():
            return self.send_error(404)
        body = file.read_bytes()
        if "cut" in file.name:
            return self.reply(body[:-10], len(body))
        if file.name == "slow":
            self.reply(body, len(body) * 50)
            for _ in range(49):
                time.sleep(0.2)
                self.wfile.write(body)
            return None
        return self.reply(body)

    def reply(self, body, length=None):
        self.send_response(200)
        self.send_header("Content-Length", str(length or len(body)))
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *args):
        pass


server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
print(server.server_port)
sys.stdout.flush()
server.serve_forever()
