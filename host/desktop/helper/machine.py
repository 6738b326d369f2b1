"""Inside a sandbox: starts its screen, its bus and its window manager, and its one way to the network."""
import json
import os
import socket
import subprocess
import threading

PROXY_PORT = 3128
PROXY_SOCKET = "/run/machine/proxy"


def start_and_wait(*command):
    """Each of them prints a line when it is ready."""
    child = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
    line = child.stdout.readline().decode().strip()
    if not line:
        raise RuntimeError(f"{command[0]} did not start.")
    return line


def in_background(work, *args):
    threading.Thread(target=work, args=args, daemon=True).start()


def pour(source, sink):
    try:
        while piece := source.recv(1 << 16):
            sink.sendall(piece)
        sink.shutdown(socket.SHUT_WR)
    except OSError:
        sink.close()


def relay(server):
    """Programs can be told of a proxy's port, but not of a socket's file."""
    while True:
        inside, _ = server.accept()
        outside = socket.socket(socket.AF_UNIX)
        if outside.connect_ex(PROXY_SOCKET) != 0:
            inside.close()
            continue
        in_background(pour, inside, outside)
        in_background(pour, outside, inside)


def keep_passwords_out_of_browsers():
    """They would offer to save what is typed for the user, and could then show it."""
    for name in ("chromium", "google-chrome", "microsoft-edge"):
        folder = os.path.expanduser(f"~/.config/{name}/Default")
        os.makedirs(folder)
        with open(f"{folder}/Preferences", "w") as file:
            json.dump({"credentials_enable_service": False}, file)


def start():
    keep_passwords_out_of_browsers()
    in_background(relay, socket.create_server(("127.0.0.1", PROXY_PORT)))
    proxy = f"http://127.0.0.1:{PROXY_PORT}"
    os.environ.update(DISPLAY=":0", http_proxy=proxy, https_proxy=proxy)
    os.environ.update(ACCESSIBILITY_ENABLED="1", GNOME_ACCESSIBILITY="1", QT_LINUX_ACCESSIBILITY_ALWAYS_ON="1")
    os.mkdir("/tmp/.X11-unix")
    start_and_wait("Xvfb", ":0", "-screen", "0", "1280x800x24", "-nolisten", "tcp", "-noreset", "-displayfd", "1")
    os.environ["DBUS_SESSION_BUS_ADDRESS"] = start_and_wait("dbus-daemon", "--session", "--nofork", "--print-address")
    start_and_wait("openbox", "--sm-disable", "--startup", "echo ready")
