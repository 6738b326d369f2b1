"""The host's eyes and hands on an X11 desktop. It knows no rules: what may be done is decided in screen/.

    main.py serve            answers for the desktop that DISPLAY names
    main.py machine          the same inside a sandbox, on a desktop that it starts there
    main.py probe <ms>       tells what the user does, for a recording
    main.py check            prints the Debian packages that are missing, as a list

A request is one line {"id", "name", "args"} on the standard input; its answer is one line {"id", "value"} or
{"id", "error"}. Other lines have an "event". Texts never travel as arguments, which every program can read.
"""
import json
import os
import sys
import warnings

warnings.simplefilter("ignore")


def missing_packages():
    from importlib.util import find_spec

    missing = [] if find_spec("Xlib") else ["python3-xlib"]
    typelibs = {"Gtk": ("3.0", "gir1.2-gtk-3.0"), "Atspi": ("2.0", "gir1.2-atspi-2.0")}
    if not find_spec("gi"):
        return missing + ["python3-gi", "python3-gi-cairo"] + [package for _, package in typelibs.values()]
    import gi

    if not find_spec("gi._gi_cairo"):
        missing.append("python3-gi-cairo")
    for name, (version, package) in typelibs.items():
        try:
            gi.require_version(name, version)
        except ValueError:
            missing.append(package)
    return missing


def serve(has_user):
    import programs

    # Places are the screen's own pixels, and the pill is no control that anybody should find.
    os.environ.update(GDK_BACKEND="x11", GDK_SCALE="1", NO_AT_BRIDGE="1")
    from gi.repository import GLib, Gtk

    import acting
    import clipboard
    import controls
    import front
    import hands
    import hotkeys
    import menus
    import pictures
    import pill
    import starting
    import windows

    modules = (clipboard, controls, front, hands, hotkeys, menus, pictures, pill, programs, starting, windows)
    operations = {name: run for module in modules for name, run in module.OPERATIONS.items()}
    hands.has_user = has_user
    unread = bytearray()

    def answer(request):
        try:
            say({"id": request["id"], "value": operations[request["name"]](*request["args"])})
        except Exception as error:
            say({"id": request["id"], "error": acting.told(getattr(error, "message", None) or str(error) or repr(error))})

    def read(*_):
        piece = os.read(0, 1 << 20)
        if not piece:
            return end()
        unread.extend(piece)
        while (length := unread.find(b"\n") + 1) > 0:
            line = bytes(unread[:length])
            del unread[:length]
            answer(json.loads(line))
        return True

    def end():
        hands.release()
        os._exit(0)

    GLib.io_add_watch(0, GLib.PRIORITY_DEFAULT, GLib.IO_IN | GLib.IO_HUP, read)
    GLib.unix_signal_add(GLib.PRIORITY_DEFAULT, 15, end)
    say({"event": "ready"})
    Gtk.main()


def run(mode):
    missing = missing_packages()
    if missing:
        raise RuntimeError(f"The desktop needs programs that are not installed: {', '.join(missing)}.")
    if mode == "probe":
        import probe

        return probe.run(int(sys.argv[2]))
    if mode == "machine":
        import machine

        machine.start()
    serve(has_user=mode != "machine")


if sys.argv[1] == "check":
    print(json.dumps(missing_packages()))
else:
    from lines import say

    try:
        run(sys.argv[1])
    except Exception as error:
        sys.exit(str(error) or repr(error))
