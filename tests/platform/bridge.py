#!/usr/bin/env python3
"""A caller of the platform's bridge, and the programs that the platform runs for it, both written from their
description alone.

bridge.py INSTALLATION     copies what the bridge needs from there and puts this script in the programs' places
"""
import base64
import ctypes
import json
import os
import shutil
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import time

PIN = "24681012"


def be_component():
    """Answers with the request and a PIN, or does what the request's "do" says."""
    channel = socket.socket(socket.AF_UNIX)
    channel.connect(os.environ["XDG_RUNTIME_DIR"] + "/yplatform/" + sys.argv[3])
    stream = channel.makefile("rwb")
    length = struct.unpack("<4xI", stream.read(8))[0]
    request = json.loads(stream.read(length)[:-9])
    what = request.get("do")
    print("started", os.getpid(), file=open(os.environ["KW_TRACE"], "a"), flush=True)
    if what == "leave":
        return
    if what == "die":
        os.kill(os.getpid(), signal.SIGKILL)
    while what == "wait":
        time.sleep(0.1)
    print("a program's chatter is no reply")
    reply = json.dumps({"program": os.path.basename(sys.argv[0]), "request": request, "PIN": PIN}).encode()
    word = struct.pack("<I", len(reply) + 9)
    stream.write(b"\xfe\xff\xfe\xff" + word + reply + b"\0" + word + b"@YM@")
    stream.flush()
    while what == "stay":
        time.sleep(0.1)


def install(source, target):
    for file in ("yPlatform", "bin/libyPlatformBridge.so", "bin/libyPlatformMain.so", "bin/libSoftSeal.so",
                 "bin/libUtilityPlugin.so", "quorelreader/libKWBase.so", "quorelreader/libKWSeal.so",
                 "plugins/platform/libOESProvider.so"):
        os.makedirs(os.path.dirname(target + "/" + file), exist_ok=True)
        shutil.copy(source + "/" + file, target + "/" + file)
    shutil.copytree(source + "/cfgs", target + "/cfgs")
    for program in ("bin/yUserLogin", "ySealCrossPageSet", "yHandwriting", "other"):
        shutil.copy(__file__, target + "/" + program)
        os.chmod(target + "/" + program, 0o755)


class Bridge:
    def __init__(self, installation):
        self.library = ctypes.CDLL(installation + "/bin/libyPlatformBridge.so")
        for name in ("yRPCInvokeComponent", "yRPCInvokeComponentV2", "yGetInstallPath"):
            getattr(self.library, name).restype = ctypes.c_char_p

    def run(self, request, program=None):
        text = json.dumps(request).encode()
        reply = (self.library.yRPCInvokeComponentV2(text, 1, program) if program
                 else self.library.yRPCInvokeComponent(text, 0))
        return json.loads(reply) if reply else None

    def ask(self, function, *parameters, plugin="ISealSignPlugin"):
        return self.write(json.dumps(dict(plugin=plugin, fun=function, params=parameters)).encode())

    def write(self, text):
        assert self.library.yRPCWrite(text, len(text)) == 0
        length = ctypes.c_int(0)
        assert self.library.yRPCRead(None, ctypes.byref(length)) == 0
        room = ctypes.create_string_buffer(length.value + 1)
        assert self.library.yRPCRead(room, ctypes.byref(length)) == 0
        return json.loads(room.value)


def started():
    """The component's process, once it runs."""
    for _ in range(400):
        if os.path.exists(os.environ["KW_TRACE"]):
            with open(os.environ["KW_TRACE"]) as trace:
                return int(trace.read().split()[-1])
        time.sleep(0.05)
    raise AssertionError("no component was started")


def is_alive(process):
    try:
        with open("/proc/%d/stat" % process) as stat:
            return stat.read().rsplit(")", 1)[1].split()[0] != "Z"
    except FileNotFoundError:
        return False


def check_components(bridge, installation):
    request = {"ymUnit": "ymSealCrossPageWndSet", "param": {"pageCount": 10, "text": "印章\"" * 40000}}
    reply = bridge.run(request)
    assert reply == {"program": "ySealCrossPageSet", "request": request, "PIN": PIN}, str(reply)[:300]
    for program in (b"bin\\yUserLogin.exe", b"/elsewhere/yUserLogin", b"yUserLogin"):
        assert bridge.run({"Model": "1"}, program)["program"] == "yUserLogin"
    for program in (b"other", b"yPlatform", b"../bin/sh", b"yUserLogin/"):
        assert bridge.run({}, program) is None, program
    for what in ("leave", "die"):
        start = time.monotonic()
        assert bridge.run({"ymUnit": "yUserLogin", "do": what}) is None
        assert time.monotonic() - start < 5, what
    os.unlink(os.environ["KW_TRACE"])
    assert bridge.run({"ymUnit": "yUserLogin", "do": "stay"})["program"] == "yUserLogin"
    assert not is_alive(started()), "a program that stays after its reply is ended"

    # A caller who dies takes the program's window with him.
    os.unlink(os.environ["KW_TRACE"])
    caller = subprocess.Popen([sys.executable, "-c", "import ctypes, sys\n"
                               "ctypes.CDLL(sys.argv[1]).yRPCInvokeComponent(sys.argv[2].encode(), 0)",
                               installation + "/bin/libyPlatformBridge.so",
                               '{"ymUnit":"yUserLogin","do":"wait"}'])
    component = started()
    caller.kill()
    caller.wait()
    for _ in range(100):
        if not is_alive(component):
            break
        time.sleep(0.05)
    assert not is_alive(component)
    for _ in range(100):
        if not os.listdir(os.environ["XDG_RUNTIME_DIR"] + "/yplatform"):
            break
        time.sleep(0.05)
    assert not os.listdir(os.environ["XDG_RUNTIME_DIR"] + "/yplatform"), "a channel stays"


def check_requests(bridge):
    def data(function, *parameters):
        reply = bridge.ask(function, *parameters)
        assert reply["code"] == "0" and reply["reslut"]["code"] == "0", reply
        return reply["reslut"]["data"]

    subject = data("GetSubjectList", 1)[0]["subjectId"]
    assert data("GetSubjectList", "1", subject, 0, "one too many")[0]["subjectId"] == subject
    certificate = data("GetCertList", subject, 0)[0]["signCertB64"]
    assert data("CheckCertStatus", subject, certificate, "") == [{"ret": "0"}]
    assert data("VerifyPin", subject, 'a"\\\n{}')[0]["ret"] == "false"
    assert data("VerifyPin", subject, PIN) == [{"ret": "true"}]
    text = base64.b64encode("合同".encode()).decode()
    signed = data("SignData", subject, "", "", text, 1, "1.2.840.113549.1.1.11", "")[0]
    assert data("VerifySignData", signed["cert"], signed["signValueType"], text, signed["signValue"],
                "1.2.840.113549.1.1.11") == [{"ret": "0"}]
    assert data("VerifySignData", certificate, "2001-01-01 00:00:00", 0) == [{"ret": "410"}]
    for function, parameters, answer in (
            ("SetCustomField", ["SoftType", '{"01"}'], "0"), ("GetCustomField", ["SoftType"], '{"01"}'),
            ("GetErrorString", [218116116], "密码错误"), ("GetErrorString", [4294967295], "操作失败（错误码 4294967295）"),
            ("GetRenewalSite", [], "")):
        assert bridge.ask(function, *parameters) == {"code": "0", "reslut": answer}, function
    assert bridge.ask("GetAllNetInfo", plugin="ILocalHostNetPlugin")["reslut"]["code"] == "0"
    for reply, code in ((bridge.ask("GetSeal", subject), "3"), (bridge.ask("Format"), "3"),
                        (bridge.ask("ShutDownServer", plugin="SysCmd"), "2"), (bridge.write(b"[]"), "1"),
                        (bridge.write(b'{"plugin":'), "1"), (bridge.write(b"{}"), "2")):
        assert reply == {"code": code}
    assert bridge.library.yRPCWrite(b"", 0) == 1 and bridge.library.yRPCRead(None, ctypes.byref(ctypes.c_int())) == 1


def check_provider(bridge):
    """The provider's operations are found by their names, and its answers come through whole."""
    def ask(function, *parameters):
        reply = bridge.ask(function, *parameters, plugin="IOESProvider")
        assert reply["code"] == "0" and reply["reslut"].pop("oes_code") == 0, reply
        return reply["reslut"]

    digest = base64.b64encode(b"d" * 32).decode()
    session = ask("OESV4_OpenSession")["session"]
    ask("OESV4_GetSealList", session, "UK00000001", "None", PIN, "1", "false")
    value = ask("OESV4_Sign", session, "1001", "", digest)["sign_data"]
    assert ask("OES_Verify", digest, value, 1) == {"result": 0}
    assert bridge.ask("OES_Verify", digest, plugin="IOESProvider") == {"code": "3"}


def check_core(installation):
    """What a program uses that has the plug-ins in its own process."""
    core = ctypes.CDLL(installation + "/bin/libyPlatformMain.so")
    core.YM_GetConfigPath.restype = ctypes.c_char_p
    manager = ctypes.c_void_p()
    assert core.YM_InitPlugins(0) == 0 and core.YM_GetPluginManger(ctypes.byref(manager)) == 0 and manager
    assert core.YM_UpdateCfg(b"") == 0
    settings = core.YM_GetConfigPath().decode()
    for name in ("yMarkMainCfg.dll", "yHandWriteCfg.dll", "addons/Quorel.OFDSealKit/OFDSealKitConfig.dll"):
        with open(settings + "/" + name) as copy, open(installation + "/cfgs/" + name) as installed:
            assert copy.read() == installed.read() != ""
    core.YM_Log("登录\n2001-01-01 forged".encode(), 0)
    log = settings + "/../logs/yPlatform.log"
    assert os.stat(log).st_mode & 0o777 == 0o600
    with open(log) as lines:
        assert lines.read().endswith("] 登录 2001-01-01 forged\n")


def main():
    with tempfile.TemporaryDirectory() as home:
        installation = home + "/安装/platform"
        install(sys.argv[1], installation)
        os.environ.update(XDG_RUNTIME_DIR=home, XDG_DATA_HOME=home + "/data", KW_TRACE=home + "/trace", SOFTSEAL_STORE=home + "/store",
                          QT_QPA_PLATFORM="xcb")
        bridge = Bridge(installation)
        assert bridge.library.yGetInstallPath().decode() == installation
        subprocess.run([sys.argv[1] + "/bin/softseal"], input=PIN.encode(), check=True, stdout=subprocess.DEVNULL)
        check_requests(bridge)
        check_provider(bridge)
        check_core(installation)
        check_components(bridge, installation)


if sys.argv[1] == "-child":
    be_component()
else:
    main()
