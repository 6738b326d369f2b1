"""The controls of programs, by handles, and how they are used without the mouse."""
import functools
import itertools
import os
import re
import time

from gi.repository import Atspi, GLib

import acting
import focusing
import front
from reading import View, ask, box_of, do_action, frame_of, has_gone, is_sheet, name_of, popup_of, seen_of, the_rest_last
from reading import toolkit_of, view_within, walk
from toolkit import BUTTONS, CONTROLS, FIELDS, ITEMS, LISTS, MAX_CHILDREN, RADIOS, SWITCHES, State, actions_of, children, expect, has
from toolkit import label_of, parents, pass_over, text_of
import windows

MAX_VALUE = 100_000
MAX_HANDLES = 20_000
READING_S = 10
SCROLL_S = 0.5
FOCUS_DEPTH = 5
MAX_DESELECTED = 50
MAX_HOLDERS = 8
MAX_WORDS = 60
NUMBER_S = 1
CELL_NAME = re.compile(r"[A-Z]{1,3}\d+")
NUMBER = re.compile(r"([-+]?\d+(?:[.,]\d+)?)\s*(\D*)")
UNITS_MM = {"mm": 1, "cm": 10, "m": 1000, '"': 25.4, "″": 25.4, "in": 25.4, "inch": 25.4, "pt": 25.4 / 72, "pc": 25.4 / 6}

# A handle of an earlier helper must name nothing here.
_names = (f"{os.getpid()}.{number}" for number in itertools.count())
handles = {}
openers = {}  # of entries that are in sight only while their menu is open: what opens it, and how


def id_of(item):
    try:
        return item.get_accessible_id() or (item.get_attributes() or {}).get("id", "")
    except GLib.Error:
        return ""  # Older programs do not know the question.


def patterns_of(item, role, states):
    toolkit = toolkit_of(item)
    is_selectable = toolkit.is_selectable(item, role, states)
    # The action of a field is its Enter, and that of a row opens it: neither is what a click does.
    has_click = role not in FIELDS | ITEMS | LISTS or (role == "page tab" and not is_selectable)
    is_clicked = has_click and bool(actions_of(item))
    offers = {
        "invoke": is_clicked and role not in SWITCHES | RADIOS,
        "toggle": is_clicked and role in SWITCHES,
        "selectionitem": (is_clicked and role in RADIOS) or is_selectable,
        "selection": role in LISTS and bool(toolkit.entries_of(item)),
        "expandcollapse": (role == "combo box" or states.contains(State.EXPANDABLE)) and bool(actions_of(item)),
        "value": bool(item.get_editable_text_iface() and states.contains(State.EDITABLE))
        or bool((role == "slider" or toolkit.takes_number(role)) and item.get_value_iface()),
        "submit": role in FIELDS and bool(item.get_editable_text_iface()) and "activate" in actions_of(item),
    }
    return [name for name, is_offered in offers.items() if is_offered]


def described(handle, role, states):
    item, hwnd, scale, origin = handles[handle]
    toolkit = toolkit_of(item)
    box = toolkit.box_of(item)
    left, top = windows.place_in(*origin) if origin else (0, 0)
    control = {
        "handle": handle,
        "identity": f"{acting.bus_name_of(item)}{item.path}",
        "hwnd": hwnd,
        "type": role,
        "name": (role == "combo box" and label_of(item)) or toolkit.name_of(item),
        "id": id_of(item),
        "enabled": toolkit.is_enabled(states),
        "focused": toolkit.has_focus(item, role, states),
        "x": (box.x + box.width // 2) * scale + left,
        "y": (box.y + box.height // 2) * scale + top,
        "w": box.width * scale,
        "h": box.height * scale,
        "patterns": patterns_of(item, role, states),
    }
    if role in SWITCHES | RADIOS:
        control["checked"] = states.contains(State.CHECKED) or states.contains(State.PRESSED)
    elif role == "combo box":
        control["value"] = toolkit.chosen_in(item)
    elif role == "slider" and item.get_value_iface():
        control["value"] = f"{Atspi.Value.get_current_value(item):g}"
    elif role in FIELDS - {"password text", "document web"} | {"table cell"} and item.get_text_iface():
        control["value"] = text_of(item, MAX_VALUE)
    return control


def named(item, hwnd, scale, place):
    """A new handle."""
    handle = next(_names)
    handles[handle] = (item, hwnd, scale, place)
    return handle


def controls(hwnd, most, is_over=lambda: False):
    window = windows.require(hwnd)
    frame, scale = frame_of(window)
    if not frame:
        return []
    toolkit_of(frame).find_places(frame, hwnd)
    origin = toolkit_of(frame).origin_of(frame, window, scale)
    popups = windows.popups(window["pid"]) if toolkit_of(frame).shows_all else []
    found = []
    end = time.monotonic() + READING_S
    shown = itertools.takewhile(lambda _: not is_over(), walk(frame, 0, scale, origin, popups))
    for item, role, states, place, is_away in the_rest_last(shown):
        if len(found) >= most or time.monotonic() > end or is_over():
            break
        if role in CONTROLS and item.get_component_iface():
            handle = named(item, hwnd, scale, place)
            try:
                found.append({**described(handle, role, states), "isAway": is_away})
            except GLib.Error as error:
                pass_over(error)
    while len(handles) > MAX_HANDLES:
        oldest = next(iter(handles))
        del handles[oldest]
        openers.pop(oldest, None)
    return found


def item_of(handle):
    try:
        item = handles[handle][0]
        states = item.get_state_set()
        if not states.contains(State.DEFUNCT) and toolkit_of(item).is_shown(item, states):
            return item
    except KeyError:
        pass
    except GLib.Error as error:
        pass_over(error)
    raise RuntimeError(acting.GONE)


def control(handle):
    item = item_of(handle)
    if item.get_role_name() == "table cell" and is_sheet(item.get_parent()):
        # Once emptied, it would go on telling its old text.
        item = item.get_parent().get_child_at_index(item.get_index_in_parent())
        handles[handle] = (item, *handles[handle][1:])
    return described(handle, item.get_role_name(), item.get_state_set())


def middle(handle):
    """On the screen, of what can be seen of it: a click on a part that is scrolled away would reach something else."""
    item = item_of(handle)
    toolkit_of(item).wait_for_guard(item)
    place = middle_in_sight(handle)
    if not place and scrolls_to(item):
        windows.wait_until(lambda: middle_in_sight(handle), SCROLL_S)
        place = middle_in_sight(handle)
    if not place:
        raise RuntimeError(f'"{name_of(item)}" is scrolled out of sight — bring it into view with a `scroll` step first')
    if entry := entry_over(item, handle, *place):
        way_on = "press Escape first, or choose from the menu by an entry's full name"
        raise RuntimeError(f'"{entry.strip()}" of an open menu covers "{name_of(item)}" — {way_on}')
    if cover := toolkit_of(item).cover_of(item, *place, handles[handle][2]):
        raise RuntimeError(f'"{cover}" covers "{name_of(item)}" — use or close what lies over it first')
    return place


def entry_over(item, handle, x, y):
    """The entry of an open menu that lies over a control."""
    menus = windows.menus(program_of(handle))
    if "menu" in item.get_role_name() or not any(windows.is_in(menu, x, y) for menu in menus):
        return None
    entries = (control for control in controls(handles[handle][1], MAX_CHILDREN) if "menu" in control["type"])
    return next((e["name"] for e in entries if abs(x - e["x"]) * 2 < e["w"] and abs(y - e["y"]) * 2 < e["h"]), None)


def middle_in_sight(handle):
    item = item_of(handle)
    _, hwnd, scale, origin = handles[handle]
    window = windows.require(hwnd)
    *_, holder = item, *parents(item)
    toolkit_of(item).find_places(holder, hwnd)
    popups = windows.popups(window["pid"]) if toolkit_of(item).shows_all else []
    # Where it clips all, it also counts a dialog as a part of the window below it.
    frame = frame_of(window)[0] if toolkit_of(item).clips_all else None
    view = View()
    for part in reversed([item, *itertools.takewhile(lambda holder: holder != frame, parents(item))]):
        role = part.get_role_name()
        box = box_of(part) if part.get_component_iface() else None
        seen = seen_of(part, box, role, View() if popup_of(box, popups, scale) else view)
        view = view_within(part, role, view, seen)
    if seen.is_empty():
        return None
    x, y = seen.middle()
    if item.get_role_name() == "spin button":
        x = (seen.left + x) // 2  # Its buttons may reach to the middle.
    beside, above = windows.place_in(*origin) if origin else (0, 0)
    return x * scale + beside, y * scale + above


def holds_focus(handle):
    """Itself or in one of its parts."""

    def holds(item, depth):
        return has(item, State.FOCUSED) or (depth > 0 and any(holds(part, depth - 1) for part in children(item)))

    return holds(item_of(handle), FOCUS_DEPTH)


def scrolls_to(item):
    try:
        return Atspi.Component.scroll_to(item, Atspi.ScrollType.ANYWHERE)
    except GLib.Error:
        return False  # Few toolkits know the question.


def click(item, handle):
    """Sends a click to its window alone, and answers whether it was hit."""
    hwnd = handles[handle][1]
    place = None if has_gone(item) else middle_in_sight(handle)
    if not place:
        return False
    is_row = item.get_role_name() in ITEMS
    focused = windows.active() == hwnd and focusing.in_window(hwnd)
    is_hit = acting.click(item, hwnd, *place, is_row)
    if focused:
        focusing.give_back(focused, hwnd, is_row and handle)
    return is_hit


def caret_in(hwnd):
    """The text that has the caret in a window, and where; None when the program does not tell."""
    focused = list(focusing.all_in(frame_of(windows.require(hwnd))[0]))
    for sheet in filter(is_sheet, focused):
        refuse_typed(sheet)
    texts = [item for item in focused if item.get_text_iface()]
    return (texts[-1], Atspi.Text.get_caret_offset(texts[-1])) if texts else None


def typed_cell(sheet):
    """The name of the cell that is being typed into. Until that is entered, its program tells only what it held before."""
    document = sheet.get_parent()
    last = document.get_child_at_index(document.get_child_count() - 1)
    if not last or last == sheet or not any(has(part, State.FOCUSED) for part in children(last, most=1)):
        return None
    name = CELL_NAME.search(last.get_name())  # None for a text box that lies on the sheet
    return name and name[0]


def refuse_typed(sheet, cell=None):
    """To select all there would end the word that the user is typing, and put the rest of it elsewhere."""
    typed = typed_cell(sheet)
    if typed and cell in (None, typed):
        raise RuntimeError(f'nothing was copied: somebody is typing into "{typed}" — copy again once that is entered')


def put_caret_back(item, place):
    try:
        parent = item.get_parent()
        if parent and is_sheet(parent):
            ask(item, "Component", "GrabFocus")  # The key that ends a selection has gone on to the next cell.
        else:
            Atspi.Text.set_caret_offset(item, place)
    except GLib.Error as error:
        pass_over(error)  # Not every program lets others move it.


def is_passed_over(handle):
    """Whether a file that was clicked is not selected while another one is."""
    item = handles[handle][0]
    return toolkit_of(item).is_passed_over(item)


def prepare_next_click(handle):
    item = item_of(handle)
    toolkit_of(item).prepare_next_click(item)


def press(item, handle):
    toolkit = toolkit_of(item)
    toolkit.wait_for_guard(item)
    toolkit.press(item, lambda: click(item, handle))


def toggle(item, handle):
    def is_on():
        return has(item, State.CHECKED) or has(item, State.PRESSED)

    was_on = is_on()
    press(item, handle)
    # An entry of a menu tells of it when that opens again.
    if handle not in openers:
        expect(lambda: is_on() != was_on or has_gone(item))


def select(item, handle):
    if item.get_role_name() in RADIOS:
        press(item, handle)
        return expect(lambda: has(item, State.CHECKED) or has_gone(item))
    focusing.note_use(focusing.Focus(item), handles[handle][1], handle)
    parent, index = item.get_parent(), item.get_index_in_parent()
    holder = parent.get_parent()
    if holder and toolkit_of(holder).picks_in_open_list(holder):
        return toolkit_of(holder).pick(item)
    if is_sheet(parent):
        # A selection alone leaves the cursor, and what is typed then, in another cell.
        return focus(item, handle)
    if "select" in actions_of(item):
        # Once more, and it would be chosen no longer.
        if not has(item, State.SELECTED):
            do_action(item, actions_of(item).index("select"))
    elif toolkit_of(item).minds_clicks and click(item, handle):
        pass  # On request it would move no cursor, which is what many programs go by.
    elif parent.get_selection_iface() and Atspi.Selection.get_n_selected_children(parent) > MAX_DESELECTED:
        # One by one, thousands of them would keep their program busy for minutes.
        ask(parent, "Selection", "ClearSelection")
        ask(parent, "Selection", "SelectChild", "i", index)
    elif parent.get_table_iface():
        row = Atspi.Table.get_row_at_index(parent, index)
        others = [other for other in Atspi.Table.get_selected_rows(parent) if other != row]
        if len(others) > MAX_DESELECTED:
            way_on = "click it with `mode` foreground, which allow_mouse has to permit"
            raise RuntimeError(f"{len(others)} other rows are selected, and only a real click ends that at once — {way_on}")
        ask(parent, "Table", "AddRowSelection", "i", row)
        for other in others:
            ask(parent, "Table", "RemoveRowSelection", "i", other)
    elif parent.get_selection_iface():
        ask(parent, "Selection", "SelectChild", "i", index)
        for place in reversed(range(Atspi.Selection.get_n_selected_children(parent))):
            if Atspi.Selection.get_selected_child(parent, place) != item:
                ask(parent, "Selection", "DeselectSelectedChild", "i", place)
    expect(lambda: has(item, State.SELECTED))


def expand(item, _):
    if not has(item, State.EXPANDED):
        do_action(item)


def focus(item, _):
    if toolkit_of(item).puts_caret_into(item):
        return
    parent = item.get_parent()
    if parent and is_sheet(parent):
        # Tab and Enter would go on within the cells that are selected.
        ask(parent, "Selection", "ClearSelection")
    if not ask(item, "Component", "GrabFocus"):
        raise RuntimeError("the control does not take the focus")


def submit(item, _):
    do_action(item, actions_of(item).index("activate"))


USES = {
    "expandcollapse": expand,
    "focus": focus,
    "invoke": press,
    "selectionitem": select,
    "submit": submit,
    "toggle": toggle,
}


def program_of(handle):
    if handle not in handles:
        raise RuntimeError(acting.GONE)
    return windows.require(handles[handle][1])["pid"]


def behind_front(operation):
    """Whatever the user has in front stays there."""

    @functools.wraps(operation)
    def run(handle, *arguments):
        with front.kept(program_of(handle), handles[handle][1]):
            return operation(handle, *arguments)

    return run


@behind_front
def write(handle, text, replaces):
    """Answers whether that could be done without the keyboard."""
    item = item_of(handle)
    if item.get_role_name() == "slider" or not item.get_text_iface():
        if not Atspi.Value.set_current_value(item, float(text)):
            raise RuntimeError("the control did not take the value")
        return True
    focusing.note_use(focusing.Focus(item), handles[handle][1], handle)
    before = text_of(item)
    place = Atspi.Text.get_caret_offset(item) if has(item, State.FOCUSED) else len(before)
    wanted = text if replaces else before[:place] + text + before[place:]
    if item.get_value_iface() and toolkit_of(item).takes_number(item.get_role_name()):
        if write_number(item, wanted, before):
            return True
        if not toolkit_of(item).takes_texts:
            return False
    if replaces:
        ask(item, "EditableText", "SetTextContents", "s", text)
    else:
        ask(item, "EditableText", "InsertText", "isi", place, text, len(text.encode()))
    # Programs say yes to every text. One that they have put into a form of their own, such as a date, counts.
    now = text_of(item)
    is_hidden = item.get_role_name() == "password text"
    if len(now) < len(wanted) if is_hidden else now != wanted and (now == before or wanted.startswith(now)):
        raise RuntimeError("the field did not take all of the text")
    return True


def write_number(item, text, before):
    """Of a text alone many programs take no notice before the field loses the focus. Answers whether it is a number."""
    number, given, _ = number_in(text)
    held, unit, _ = number_in(before)
    if number is None:
        return False
    if given not in ("", unit):
        if not {given, unit} <= UNITS_MM.keys():
            return False
        number *= UNITS_MM[given] / UNITS_MM[unit]

    def has_taken():
        shown, _, places = number_in(text_of(item))
        return shown is not None and abs(shown - number) < 0.51 * 10**-places

    Atspi.Value.set_current_value(item, number)
    if windows.wait_until(has_taken, NUMBER_S):
        return True
    if before and held is None:
        return False  # It shows something else, such as a time.
    raise RuntimeError(f'the field did not take "{text}": it holds "{text_of(item)}" now')


def number_in(text):
    """With its unit, and how many places it has after the point. A comma before three digits may be none."""
    found = NUMBER.fullmatch(text.strip().replace("−", "-"))
    if not found or re.search(r",\d{3}$", found[1]):
        return None, "", 0
    number = found[1].replace(",", ".")
    return float(number), found[2].strip().lower(), len(number.partition(".")[2])


def read(handle, is_all):
    """All of its text, and what is selected of it."""
    item = item_of(handle)
    if is_all and item.get_role_name() == "table cell" and is_sheet(item.get_parent()):
        refuse_typed(item.get_parent(), item.get_name())
    if not item.get_text_iface():
        return {"text": toolkit_of(item).text_shown_by(item), "selected": ""}
    text = text_of(item)
    chosen = Atspi.Text.get_selection(item, 0) if Atspi.Text.get_n_selections(item) > 0 else None
    return {"text": text, "selected": text[chosen.start_offset : chosen.end_offset] if chosen else ""}


def beside(handle):
    """What can be read in it and on its line, else around it: so a person tells a control from others of its name."""
    item = item_of(handle)
    box = box_of(item)
    for holder in itertools.islice(parents(item), MAX_HOLDERS):
        line, others, buttons = [], [], []
        for part, role, *_ in itertools.islice(walk(holder, 0, 1, None, ()), MAX_WORDS):
            if part == item or role == "password text" or not part.get_component_iface():
                continue
            is_text = part.get_text_iface() and role != "table cell"
            words = text_of(part, MAX_WORDS) if is_text else toolkit_of(part).text_shown_by(part) if role in ITEMS else ""
            place = box_of(part)
            is_on_line = place.y < box.y + box.height and box.y < place.y + place.height
            (line if is_on_line else others).append(words.strip())
            if is_on_line and role in BUTTONS:
                buttons.append(name_of(part).strip())
        if any(line + others):
            return " ".join(dict.fromkeys(filter(None, (line if any(line) else others) + buttons)))
    return ""


OPERATIONS = {
    "beside": beside,
    "control": control,
    "holdsFocus": holds_focus,
    "isPassedOver": is_passed_over,
    "middle": middle,
    "read": read,
    "write": write,
}
