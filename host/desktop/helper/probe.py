"""Tells a recording which window and control the user works in, and what they write there. A line an event."""
import os
import time

from gi.repository import Atspi, GLib

import controls
import reading
from toolkit import has, text_of
import windows
from lines import say

MAX_VALUE = 2000


def tell(kind, **fields):
    say({"kind": kind, "t": round(time.time() * 1000), **fields})


def place_of(item):
    window = item
    while (parent := window.get_parent()) and parent.get_role() != Atspi.Role.APPLICATION:
        window = parent
    return {"title": window.get_name() or "", "processName": windows.process_name(item.get_process_id())}


def described(item):
    role = item.get_role_name()
    known = {"name": reading.name_of(item), "automationId": controls.id_of(item), "role": role}
    return {**place_of(item), **known, "isPassword": role == "password text"}


def hear(event):
    item = event.source
    try:
        if event.type.startswith("window:"):
            tell("window.focus", **place_of(item))
        elif event.type.startswith("object:state-changed"):
            if event.detail1:
                tell("ui.focus", **described(item))
        # Programs change texts too, in clocks and status lines.
        elif has(item, Atspi.StateType.FOCUSED) and has(item, Atspi.StateType.EDITABLE):
            control = described(item)
            tell("ui.value", **control, value="" if control["isPassword"] else text_of(item, MAX_VALUE))
    except GLib.Error:
        tell("error")


def run(interval_ms):
    reading.desktop()
    listener = Atspi.EventListener.new(hear)
    for name in ("window:activate", "object:state-changed:focused", "object:text-changed"):
        listener.register(name)
    host = os.getppid()
    # Nothing may watch the screen when the application has gone.
    GLib.timeout_add(interval_ms, lambda: os.getppid() == host or os._exit(0))
    tell("ready")
    GLib.MainLoop().run()
