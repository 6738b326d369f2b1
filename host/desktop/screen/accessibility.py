# What a program says of its controls, and how they are used without the mouse.
#   list <process id> <part of the window's title> <how many>     prints {"window", "elements"}
#   do <process id> <place as "0.3.1"> focus|press|read|write    prints {"ok", "value"} or {"ok": false, "error"}
# What is to be written comes by the standard input: arguments can be read by every program of the computer.
import json
import sys

import gi

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi  # noqa: E402

CONTROLS = {
    "push button", "toggle button", "check box", "radio button", "menu", "menu item", "check menu item",
    "radio menu item", "link", "entry", "text", "password text", "combo box", "list item", "tree item", "page tab",
    "slider", "spin button", "icon", "table cell", "document web", "terminal",
}
MAX_DEPTH = 40


def application(pid):
    desktop = Atspi.get_desktop(0)
    for index in range(desktop.get_child_count()):
        app = desktop.get_child_at_index(index)
        if app and app.get_process_id() == pid:
            return app
    return None


def windows(app, title):
    found = [(index, app.get_child_at_index(index)) for index in range(app.get_child_count())]
    named = [(index, window) for index, window in found if window and title.lower() in (window.get_name() or "").lower()]
    return named or [(index, window) for index, window in found if window]


def label_of(item):
    for relation in item.get_relation_set() or []:
        if relation.get_relation_type() == Atspi.RelationType.LABELLED_BY:
            return relation.get_target(0).get_name()
    return ""


def patterns(item, states):
    actions = item.get_action_iface()
    found = []
    if actions and actions.get_n_actions() > 0:
        found.append("toggle" if states.contains(Atspi.StateType.CHECKABLE) else "invoke")
    if item.get_editable_text_iface() and states.contains(Atspi.StateType.EDITABLE):
        found.append("value")
    return found


def described(item, role, states, place):
    box = item.get_component_iface().get_extents(Atspi.CoordType.SCREEN)
    text = item.get_text_iface()
    element = {
        "type": role,
        "name": item.get_name() or label_of(item) or item.get_description() or "",
        "enabled": states.contains(Atspi.StateType.SENSITIVE),
        "x": box.x + box.width // 2,
        "y": box.y + box.height // 2,
        "w": box.width,
        "h": box.height,
        "patterns": patterns(item, states),
        "place": place,
    }
    if text and role != "password text":
        element["value"] = text.get_text(0, min(200, text.get_character_count()))
    if states.contains(Atspi.StateType.CHECKABLE):
        element["checked"] = states.contains(Atspi.StateType.CHECKED)
    return element


def walk(item, place, depth, left, elements):
    if depth > MAX_DEPTH or len(elements) >= left:
        return
    for index in range(item.get_child_count()):
        child = item.get_child_at_index(index)
        if not child:
            continue
        states = child.get_state_set()
        if not states.contains(Atspi.StateType.VISIBLE):
            continue
        role = child.get_role_name()
        here = f"{place}.{index}"
        if role in CONTROLS and states.contains(Atspi.StateType.SHOWING) and child.get_component_iface():
            elements.append(described(child, role, states, here))
        walk(child, here, depth + 1, left, elements)


def list_controls(pid, title, most):
    app = application(pid)
    if not app:
        return {"window": None, "elements": []}
    index, window = windows(app, title)[0]
    elements = []
    walk(window, str(index), 0, most, elements)
    return {"window": window.get_name(), "elements": elements[:most]}


def act(pid, place, action, text):
    item = application(pid)
    for index in place.split("."):
        item = item and item.get_child_at_index(int(index))
    if not item:
        return {"ok": False, "error": "the control is no longer there"}
    if action == "focus":
        return {"ok": bool(item.get_component_iface().grab_focus())}
    if action == "read":
        content = item.get_text_iface()
        return {"ok": True, "value": content.get_text(0, content.get_character_count()) if content else item.get_name()}
    if action == "write":
        return {"ok": bool(item.get_editable_text_iface().set_text_contents(text))}
    return {"ok": bool(item.get_action_iface().do_action(0))}


command, pid, *rest = sys.argv[1:]
if command == "list":
    answer = list_controls(int(pid), rest[0], int(rest[1]))
else:
    answer = act(int(pid), rest[0], rest[1], sys.stdin.read())
print(json.dumps(answer))
