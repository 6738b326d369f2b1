"""What programs say of their controls to assistive technology, and how those are used without the mouse."""
import functools
import itertools
import os
import re
import time
import typing

from gi.repository import Atspi, Gio, GLib

import acting
import front
import hands
import windows

State = Atspi.StateType

FIELDS = {"entry", "text", "password text", "spin button", "terminal", "document web"}
SWITCHES = {"check box", "check menu item", "toggle button"}
RADIOS = {"radio button", "radio menu item"}
ITEMS = {"icon", "list item", "page tab", "table cell", "tree item"}
ROWS = ITEMS | {"table row"}
LISTS = {"combo box", "list box", "table", "tree", "tree table"}
CONTROLS = FIELDS | SWITCHES | RADIOS | ITEMS | LISTS | {"push button", "button", "menu", "menu item", "link", "slider"}
FRAMES = {"document web", "scroll pane", "viewport"}  # of what can be scrolled
SHOWING_ALL = {"gtk4", "qt"}  # also what is scrolled out of sight
MAX_DEPTH = 40
MAX_CHILDREN = 400
MAX_SIDE = 60  # of what is read of a spreadsheet, in cells
MAX_VALUE = 100_000
MAX_HANDLES = 20_000
READING_S = 10
MENU_S = 1
ESCAPE_S = 0.3
GUARD_S = 0.6  # longer than a double click
MARGIN_PX = 8  # above the list of a GTK 4 drop-down list, in its window
SLIDE_S = 0.3  # of a popover's entries, into their places
ALIKE_PX = 8
MAX_ENTRIES = 150
MAX_CHOICE = 5000
PICKING_TIMES = 20
SCROLL_S = 0.5
LOOK_S = 0.1
COVER_S = 0.5
NUMBER_S = 1
SINKING_S = 0.3  # a button of GTK 4 is shown pressed before it does anything
NUMBER = re.compile(r"([-+]?\d+(?:[.,]\d+)?)\s*(\D*)")
UNITS_MM = {"mm": 1, "cm": 10, "m": 1000, '"': 25.4, "″": 25.4, "in": 25.4, "inch": 25.4, "pt": 25.4 / 72, "pc": 25.4 / 6}

Atspi.set_timeout(8000, 8000)
_has_bus = "AT_SPI_BUS_ADDRESS" in os.environ

# A handle of an earlier helper must name nothing here.
_names = (f"{os.getpid()}.{number}" for number in itertools.count())
_handles = {}
_menus = {}  # of entries that are in sight only while their menu is open: what opens it, and how
_toolkits = {}  # by their programs' names on the bus


def desktop():
    # The library ends the whole process when it finds no bus.
    global _has_bus
    if not _has_bus:
        try:
            bus = Gio.bus_get_sync(Gio.BusType.SESSION)
            bus.call_sync("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress", None, None, 0, 10_000)
        except GLib.Error:
            raise RuntimeError("Controls cannot be read on this desktop: it needs at-spi2-core and a session bus.")
        _has_bus = True
    return Atspi.get_desktop(0)


def children(item, first=0, most=MAX_CHILDREN):
    found = (item.get_child_at_index(index) for index in range(first, min(item.get_child_count(), first + most)))
    return (child for child in found if child)


def toolkit_of(item):
    """ "gtk3", "qt" and so on: they differ in what they know and in when they answer."""
    name = acting.bus_name_of(item)
    if name not in _toolkits:
        app = item.get_application()
        toolkit = app.get_toolkit_name().lower()
        version = app.get_toolkit_version().split(".")[0] if toolkit == "gtk" else ""
        # It draws by GTK 3, but carries out requests by itself.
        _toolkits[name] = "libreoffice" if app.get_name() == "soffice" else toolkit + version
    return _toolkits[name]


def is_gtk4(item):
    """Its programs know neither where they are on the screen nor which of their controls can be seen."""
    return toolkit_of(item) == "gtk4"


def box_of(item):
    return Atspi.Component.get_extents(item, Atspi.CoordType.WINDOW if is_gtk4(item) else Atspi.CoordType.SCREEN)


def frame_of(window):
    """The program's own idea of one of its windows, and how many pixels of the screen are one of its own."""
    programs = [app for app in children(desktop()) if acting.process_of(app.app.bus_name) == window["pid"]]
    for app in programs:
        acting.expect_answer(app.app.bus_name)
    frames = [frame for app in programs for frame in children(app) if frame.get_component_iface()]
    fits = sorted((fit(frame, window) for frame in frames), key=lambda found: found[:2])
    if not fits or (fits[0][0] > 0 and fits[0][1] > 150):
        return None, 1
    unlike, distance, scale, frame = fits[0]
    # A dialog may tell nothing of itself, and lie where another window is.
    if unlike and any(fit(frame, other)[:2] < (unlike, distance) for other in others_of(window)):
        return None, 1
    alike = [found for found in fits if found[0] == unlike and found[1] <= distance + ALIKE_PX]
    _, _, scale, frame = only_one(alike, window) if len(alike) > 1 else fits[0]
    return frame, scale


def fit(frame, window):
    """How unlike their titles are, and how far they lie apart."""
    box, name, title = box_of(frame), frame.get_name().strip(), window["title"]
    scale = max(1, int(window["w"] / max(1, box.width) + 0.25))
    distance = abs(box.x * scale - window["x"]) + abs(box.y * scale - window["y"])
    distance += abs(box.width * scale - window["w"]) + abs(box.height * scale - window["h"])
    # Qt leaves out the program's name, or says nothing.
    unlike = 0 if name == title.strip() else 1 if name and name in title else 2
    return unlike, distance, scale, frame


def others_of(window):
    return [other for other in windows.windows() if other["pid"] == window["pid"] and other["hwnd"] != window["hwnd"]]


def only_one(alike, window):
    """Of windows with one title in one place, only the program's active one can be told from the others."""

    def fitting():
        return [found for found in alike if has(found[3], State.ACTIVE) == window["foreground"]]

    # A program learns of it a moment after the window manager has told.
    if not windows.wait_until(lambda: len(fitting()) == 1, 0.5):
        raise RuntimeError(
            f'several windows of this program are called "{window["title"]}" and cannot be told apart'
            " — a `focus` step, which allow_mouse has to permit, brings one to the front"
        )
    return fitting()[0]


def origin_of(frame, window, scale):
    """The X window that a program's places count from, and how far off; None where they are those of the screen."""
    if not is_gtk4(frame):
        return None
    box = box_of(frame)
    beside, above = window["w"] - box.width * scale, window["h"] - box.height * scale
    # The shadow that it draws around itself: left, right, top, bottom.
    shadow = windows.numbers(windows.window_of(window["hwnd"]), "_GTK_FRAME_EXTENTS")
    left, _, top, _ = shadow or (beside // 2, 0, above // 2, 0)
    return window["hwnd"], left, top


def popup_of(box, popups, scale):
    """The window that an open menu or list is, though its program tells of it as of a part of another one."""
    margin = lambda popup: popup["h"] - box.height * scale
    fits = lambda popup: abs(popup["w"] - box.width * scale) <= 2 and -2 <= margin(popup) <= MARGIN_PX * scale
    return min(filter(fits, popups), key=margin, default=None) if box else None


def below_menu(pane, holder, scale):
    """LibreOffice tells all places within a window as if it had no menu bar."""
    told, real = box_of(pane), box_of(holder)
    return windows.root.id, (real.x - told.x) * scale, (real.y - told.y) * scale


def is_shown(item, states, in_gtk4, box=None):
    if states.contains(State.SHOWING) or not in_gtk4:
        return states.contains(State.SHOWING)
    if not item.get_component_iface():
        return states.contains(State.VISIBLE)
    box = box or box_of(item)
    return states.contains(State.VISIBLE) and box.width > 0 and box.height > 0


def related(item, kind):
    for relation in item.get_relation_set() or []:
        if relation.get_relation_type() == kind and relation.get_n_targets() > 0:
            return relation.get_target(0)
    return None


def label_of(item):
    label = related(item, Atspi.RelationType.LABELLED_BY)
    return label.get_name() if label else ""


def name_of(item):
    name = item.get_name() or label_of(item)
    if not name and item.get_role_name() == "list item":
        name = words_in(item)
    if is_gtk4(item):
        name = name_in_gtk4(item, name)
    return name or item.get_description() or ""


def name_in_gtk4(item, name):
    """Where "OK" is shown it tells of "_OK", "OK OK", or only of a "GtkButton"."""
    role = item.get_role_name()
    if name.startswith("Gtk") and role in ("check box", "spin button"):
        return next((row.get_name() for row in parents(item) if row.get_role_name() == "list item"), name)
    if name.startswith("Gtk"):
        return (role not in FIELDS | LISTS and words_in(item)) or item.get_description() or name
    if "_" in name or " " in name:
        shown = words_in(item)
        return shown if name.replace("_", "", 1) in (shown, f"{shown} {shown}") else name
    return name


def words_in(item, depth=7):
    """Most rows have no name but the label that they show."""
    for child in children(item, most=10) if depth else ():
        if is_gtk4(child) and has_gone(child):
            continue
        words = child.get_name() if child.get_role_name() == "label" else words_in(child, depth - 1)
        if words:
            return words
    return ""


def id_of(item):
    try:
        return item.get_accessible_id() or (item.get_attributes() or {}).get("id", "")
    except GLib.Error:
        return ""  # Older programs do not know the question.


def text_of(item, most=None):
    count = Atspi.Text.get_character_count(item)
    return Atspi.Text.get_text(item, 0, min(count, most or count)) or ""


def actions_of(item):
    if not item.get_action_iface():
        return []
    return [Atspi.Action.get_action_name(item, index) for index in range(Atspi.Action.get_n_actions(item))]


def list_of(item, role):
    """What entries are chosen from. Browsers keep it below their drop-down lists."""
    is_below = role == "combo box" and not item.get_selection_iface()
    return next(children(item), item) if is_below else item


def selected_in(entries):
    return Atspi.Selection.get_selected_child(entries, 0) if entries.get_selection_iface() else None


def is_qt_drop_down(item):
    """Its name is what is chosen in it, and an entry is chosen only by a key or click in the open list."""
    return toolkit_of(item) == "qt" and item.get_role_name() == "combo box"


def is_page_list(item):
    """A drop-down list of a web page works closed. Open, it passes over keys that are sent to its window alone."""
    if toolkit_of(item) != "chromium" or item.get_role_name() != "combo box" or item.get_selection_iface():
        return False
    return bool(list_of(item, "combo box").get_selection_iface())


def is_closed_list(item):
    """Qt tells of its entries as if they were in sight."""
    return toolkit_of(item) == "qt" and item.get_role_name() in ("list", "table", "tree") and box_of(item).width == 0


def patterns_of(item, role, states):
    # Dolphin's files say that they can be chosen, and pass over the request.
    is_deaf = toolkit_of(item) == "qt" and not actions_of(item)
    is_selectable = role in ITEMS and states.contains(State.SELECTABLE) and not is_deaf
    # The action of a field is its Enter, and that of a row opens it: neither is what a click does.
    has_click = role not in FIELDS | ITEMS | LISTS or (role == "page tab" and not is_selectable)
    is_clicked = has_click and bool(actions_of(item))
    offers = {
        "invoke": is_clicked and role not in SWITCHES | RADIOS,
        "toggle": is_clicked and role in SWITCHES,
        "selectionitem": (is_clicked and role in RADIOS) or is_selectable,
        "selection": role in LISTS and (bool(list_of(item, role).get_selection_iface()) or is_qt_drop_down(item)),
        "expandcollapse": (role == "combo box" or states.contains(State.EXPANDABLE)) and bool(actions_of(item)),
        "value": bool(item.get_editable_text_iface() and states.contains(State.EDITABLE))
        or bool((role == "slider" or takes_number(item, role)) and item.get_value_iface()),
        "submit": role in FIELDS and bool(item.get_editable_text_iface()) and "activate" in actions_of(item),
    }
    return [name for name, is_offered in offers.items() if is_offered]


def takes_number(item, role):
    """Those of web pages take texts, and the parts of a date only keys."""
    return role == "spin button" and toolkit_of(item) != "chromium"


def is_enabled(states):
    return states.contains(State.SENSITIVE) or states.contains(State.ENABLED)


def described(handle, role, states):
    item, hwnd, scale, origin = _handles[handle]
    box = box_of(item)
    left, top = windows.place_in(*origin) if origin else (0, 0)
    control = {
        "handle": handle,
        "identity": f"{acting.bus_name_of(item)}{item.path}",
        "hwnd": hwnd,
        "type": role,
        "name": (role == "combo box" and label_of(item)) or name_of(item),
        "id": id_of(item),
        "enabled": is_enabled(states),
        "focused": states.contains(State.FOCUSED),
        "x": (box.x + box.width // 2) * scale + left,
        "y": (box.y + box.height // 2) * scale + top,
        "w": box.width * scale,
        "h": box.height * scale,
        "patterns": patterns_of(item, role, states),
    }
    if role in SWITCHES | RADIOS:
        control["checked"] = states.contains(State.CHECKED) or states.contains(State.PRESSED)
    elif role == "combo box":
        entries = list_of(item, role)
        chosen = item if is_qt_drop_down(item) else selected_in(entries)
        control["value"] = (chosen and chosen.get_name()) or ""
    elif role == "slider" and item.get_value_iface():
        control["value"] = f"{Atspi.Value.get_current_value(item):g}"
    elif role in FIELDS - {"password text", "document web"} | {"table cell"} and item.get_text_iface():
        control["value"] = text_of(item, MAX_VALUE)
    return control


def parts(item):
    """Of a list with more rows than can be gone through, those in view."""
    if is_closed_list(item):
        return []
    if item.get_child_count() <= MAX_CHILDREN or not item.get_component_iface():
        return children(item)
    if is_sheet(item):
        return cells(item)
    row = child_at(item, 8, 40)
    return children(item, max(0, row.get_index_in_parent() - 40) if row else 0)


def child_at(item, x, y):
    box = box_of(item)
    return Atspi.Component.get_accessible_at_point(item, box.x + x, box.y + y, Atspi.CoordType.SCREEN)


def is_sheet(item):
    """Of a spreadsheet, where a single row has more cells than can be gone through."""
    return bool(item.get_table_iface()) and Atspi.Table.get_n_columns(item) > MAX_CHILDREN


def cells(sheet):
    """Those in view."""
    box = box_of(sheet)
    corners = [child_at(sheet, 2, 2), child_at(sheet, box.width - 3, box.height - 3)]
    if not all(corners):
        return []
    first, last = (corner.get_index_in_parent() for corner in corners)
    rows, columns = (
        range(of(sheet, first), min(of(sheet, last) + 1, of(sheet, first) + MAX_SIDE))
        for of in (Atspi.Table.get_row_at_index, Atspi.Table.get_column_at_index)
    )
    return filter(None, (Atspi.Table.get_accessible_at(sheet, row, column) for row in rows for column in columns))


def pass_over(error):
    """A control may go while it is read. But a program that is busy must not look like one without controls."""
    if "timeout" in error.message.lower():
        raise RuntimeError("The program does not answer; it may be busy.")


class Pane:
    """GTK 4 goes on telling of a list's rows when they are scrolled away, at places where others lie."""

    def __init__(self, item):
        self.item = item
        self.shown = None  # the last row that was

    def shows(self, row, box, x, y):
        # Those in sight lie one after the other.
        if not self.shown or not is_beyond(box, self.shown):
            part = self.part_at(x, y)
            while part and part not in (row, self.item):
                part = part.get_parent()
            if part == self.item:
                return False
        self.shown = box
        return True

    def part_at(self, x, y):
        place = (x, y, Atspi.CoordType.WINDOW)
        part = Atspi.Component.get_accessible_at_point(self.item, *place)
        if part:
            return part
        # It answers only with what has been asked for before.
        get_to_know(self.item, x, y)
        return Atspi.Component.get_accessible_at_point(self.item, *place)


def get_to_know(item, x, y):
    for child in children(item):
        box = box_of(child) if child.get_component_iface() else None
        if not box or (box.x <= x < box.x + box.width and box.y <= y < box.y + box.height):
            get_to_know(child, x, y)


def are_in_order(rows):
    """Then all rows of a list are where they are said to be."""
    boxes = (box for box in map(box_of, filter(Atspi.Accessible.get_component_iface, rows)) if box.width > 0)
    return all(is_beyond(box, before) for before, box in itertools.pairwise(boxes))


def is_beyond(box, other):
    return box.y >= other.y + other.height or (box.y == other.y and box.x >= other.x + other.width)


class View(typing.NamedTuple):
    """Where something can be seen, as its program counts."""

    left: int = -(10**6)
    top: int = -(10**6)
    right: int = 10**6
    bottom: int = 10**6
    pane: Pane | None = None

    def is_empty(self):
        return self.left >= self.right or self.top >= self.bottom

    def middle(self):
        return (self.left + self.right) // 2, (self.top + self.bottom) // 2


def seen_of(item, box, role, view):
    if not box:
        return view
    right, bottom = min(view.right, box.x + box.width), min(view.bottom, box.y + box.height)
    seen = View(max(view.left, box.x), max(view.top, box.y), right, bottom)
    is_row = view.pane and role in ROWS and not seen.is_empty()
    return seen if not is_row or view.pane.shows(item, box, *seen.middle()) else View(0, 0, 0, 0)


def view_within(holder, role, view, seen):
    """Where the parts of a control can be seen, of which that much can be seen."""
    if role == "menu":
        return View()  # They open as a window of their own.
    if toolkit_of(holder) == "qt":
        return seen
    if role in FRAMES:
        return seen._replace(pane=Pane(holder) if is_gtk4(holder) else None)
    if role in ROWS and view.pane:
        return seen if seen.is_empty() else view._replace(pane=None)
    return view


def walk(item, depth, scale, origin, popups, view=View()):
    """All that is shown, and where; last of each whether it is scrolled out of sight."""
    in_order = None
    for child in parts(item):
        try:
            states = child.get_state_set()
            tells_all = toolkit_of(child) in SHOWING_ALL
            box = box_of(child) if tells_all and child.get_component_iface() else None
            if not is_shown(child, states, is_gtk4(child), box):
                continue
            role = child.get_role_name()
            if role == "table cell" and toolkit_of(child) == "gtk3":
                box = box_of(child)  # Such a row has no place while it is out of sight.
            place, within, is_away = origin, view, False
            if role == "root pane" and toolkit_of(child) == "libreoffice":
                place = below_menu(child, item, scale)
            elif box:
                popup = popup_of(box, popups, scale)
                if popup and origin:
                    # Of such a window its program tells nothing but the size.
                    place = popup["hwnd"], -box.x * scale, popup["h"] - (box.y + box.height) * scale
                around = View() if popup else view
                if role in ROWS and around.pane:
                    if in_order is None:
                        in_order = item.get_role_name() != "table row" and are_in_order(parts(item))
                    around = around._replace(pane=None) if in_order else around
                seen = seen_of(child, box, role, around)
                within, is_away = view_within(child, role, around, seen), seen.is_empty()
            yield child, role, states, place, is_away
            if depth < MAX_DEPTH:
                # Of a row that is out of sight the name is enough, which its only part may have.
                yield from walk(child, MAX_DEPTH if is_away and role in ROWS else depth + 1, scale, place, popups, within)
        except GLib.Error as error:
            pass_over(error)


def the_rest_last(found):
    """Of a sheet there are more empty cells than of all else, and of a long list more rows that are out of sight."""
    empty, away = [], []
    for entry in found:
        item, role, _, _, is_away = entry
        if is_away:
            away.append(entry)
        elif role == "table cell" and item.get_text_iface() and not Atspi.Text.get_character_count(item):
            empty.append(entry)
        else:
            yield entry
    yield from empty
    yield from away


def controls(hwnd, most):
    window = windows.require(hwnd)
    frame, scale = frame_of(window)
    if not frame:
        return []
    origin = origin_of(frame, window, scale)
    popups = windows.popups(window["pid"]) if toolkit_of(frame) in SHOWING_ALL else []
    found = []
    end = time.monotonic() + READING_S
    for item, role, states, place, is_away in the_rest_last(walk(frame, 0, scale, origin, popups)):
        if len(found) >= most or time.monotonic() > end:
            break
        if role in CONTROLS and item.get_component_iface():
            handle = next(_names)
            _handles[handle] = (item, hwnd, scale, place)
            try:
                found.append({**described(handle, role, states), "isAway": is_away})
            except GLib.Error as error:
                pass_over(error)
    while len(_handles) > MAX_HANDLES:
        oldest = next(iter(_handles))
        del _handles[oldest]
        _menus.pop(oldest, None)
    return found


def item_of(handle):
    try:
        item = _handles[handle][0]
        states = item.get_state_set()
        if not states.contains(State.DEFUNCT) and is_shown(item, states, is_gtk4(item)):
            return item
    except KeyError:
        pass
    except GLib.Error as error:
        pass_over(error)
    raise RuntimeError(acting.GONE)


def control(handle):
    item = item_of(handle)
    return described(handle, item.get_role_name(), item.get_state_set())


def middle(handle):
    """On the screen, of what can be seen of it: a click on a part that is scrolled away would reach something else."""
    item = item_of(handle)
    wait_for_guard(item)
    place = middle_in_sight(handle)
    if not place and scrolls_to(item):
        windows.wait_until(lambda: middle_in_sight(handle), SCROLL_S)
        place = middle_in_sight(handle)
    if not place:
        raise RuntimeError(f'"{name_of(item)}" is scrolled out of sight — bring it into view with a `scroll` step first')
    if entry := entry_over(item, handle, *place):
        way_on = "press Escape first, or choose from the menu by an entry's full name"
        raise RuntimeError(f'"{entry.strip()}" of an open menu covers "{name_of(item)}" — {way_on}')
    if cover := part_over(item, *place, _handles[handle][2]):
        raise RuntimeError(f'"{cover}" covers "{name_of(item)}" — use or close what lies over it first')
    return place


def entry_over(item, handle, x, y):
    """The entry of an open menu that lies over a control."""
    menus = windows.menus(program_of(handle))
    if "menu" in item.get_role_name() or not any(windows.is_in(menu, x, y) for menu in menus):
        return None
    entries = (control for control in controls(_handles[handle][1], MAX_CHILDREN) if "menu" in control["type"])
    return next((e["name"] for e in entries if abs(x - e["x"]) * 2 < e["w"] and abs(y - e["y"]) * 2 < e["h"]), None)


def part_over(item, x, y, scale):
    """Another control of a page that lies over one, as in a banner."""
    around = [item, *parents(item)]
    page = next((holder for holder in around[1:] if holder.get_role_name() == "document web"), None)
    if not page or toolkit_of(item) != "chromium":
        return None

    def found():
        part = Atspi.Component.get_accessible_at_point(page, x // scale, y // scale, Atspi.CoordType.SCREEN)
        while part and part not in around:
            # Many pages lay a control of their own over the browser's, or the other way round, under much the same name.
            name, wanted = part.get_name() or "", item.get_name() or ""
            if part.get_role_name() in CONTROLS - ITEMS - LISTS and name not in wanted and wanted not in name:
                return name
            part = part.get_parent()
        return None

    # It answers at once by what it knows, and only then looks.
    found()
    windows.wait_until(lambda: False, LOOK_S)
    windows.wait_until(lambda: not found(), COVER_S)
    return found()


def middle_in_sight(handle):
    item = item_of(handle)
    _, hwnd, scale, origin = _handles[handle]
    window = windows.require(hwnd)
    popups = windows.popups(window["pid"]) if toolkit_of(item) in SHOWING_ALL else []
    # Qt counts a dialog as a part of the window below it.
    frame = frame_of(window)[0] if toolkit_of(item) == "qt" else None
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


def scrolls_to(item):
    try:
        return Atspi.Component.scroll_to(item, Atspi.ScrollType.ANYWHERE)
    except GLib.Error:
        return False  # Few toolkits know the question.


def has(item, state):
    return item.get_state_set().contains(state)


def has_gone(item):
    try:
        holder = item.get_parent()
        return not is_shown(item, item.get_state_set(), is_gtk4(item)) or bool(holder and is_closed_list(holder))
    except GLib.Error as error:
        pass_over(error)
        return True


def expect(condition, failure="the control did not react"):
    if not windows.wait_until(condition):
        raise RuntimeError(failure)


def ask(item, interface, method, signature="", *arguments):
    """Answers whether the program says that it has done it."""
    return acting.request(item, toolkit_of(item), interface, method, GLib.Variant(f"({signature})", arguments)) is not False


def do_action(item, index=0):
    if not ask(item, "Action", "DoAction", "i", index):
        raise RuntimeError("the control did not react")


def wait_for_guard(item):
    """Browsers pass over a press in a dialog that has only just opened, so that nobody agrees by accident."""
    for holder in parents(item) if toolkit_of(item) == "chromium" else ():
        if holder.get_role_name() == "document web":
            return
        if holder.get_role_name() in ("alert", "dialog"):
            windows.wait_until(lambda: False, GUARD_S)
            return


def press(item, handle):
    """What GTK 3 carries out on request may open no dialog; what it carries out on a click may."""
    wait_for_guard(item)
    is_gtk3 = toolkit_of(item) in ("gtk3", "libreoffice")
    is_button = is_gtk3 and item.get_role_name() != "menu" and actions_of(item)[0] == "click" and not opens_popover(item)
    sinks = is_gtk4(item) and item.get_role_name() == "push button" and not is_menu_button(item)
    if not is_button or not click(item, handle):
        do_action(item)
    if sinks:
        windows.wait_until(lambda: has_gone(item), SINKING_S)


def click(item, handle):
    """Sends a click to its window alone, and answers whether it was hit."""
    hwnd = _handles[handle][1]
    place = None if has_gone(item) else middle_in_sight(handle)
    if not place:
        return False
    focused = windows.active() == hwnd and focused_beside(item)
    is_hit = acting.click(item, hwnd, *place)
    if focused:
        give_back_focus(focused, hwnd)
    return is_hit


def parents(item):
    """From its nearest to its window."""
    while (item := item.get_parent()) and item.get_role() != Atspi.Role.APPLICATION:
        yield item


def focused_beside(item):
    """What the user types into, in the window of a control, and where; None when the program does not tell."""
    *_, frame = item, *parents(item)
    if not frame.get_collection_iface():
        return None
    every, no = Atspi.CollectionMatchType.ALL, Atspi.CollectionMatchType.NONE
    rule = Atspi.MatchRule.new(Atspi.StateSet.new([State.FOCUSED]), every, {}, no, [], no, [], no, False)
    found = Atspi.Collection.get_matches(frame, rule, Atspi.CollectionSortOrder.CANONICAL, 1, True)
    if not found or found[0] == item:
        return None
    has_text = found[0].get_text_iface()
    chosen = has_text and Atspi.Text.get_n_selections(found[0]) > 0 and Atspi.Text.get_selection(found[0], 0)
    return found[0], has_text and Atspi.Text.get_caret_offset(found[0]), chosen


def give_back_focus(focused, hwnd):
    """A click takes it, and the user's next blank would press the button again."""
    item, caret, chosen = focused
    try:
        if windows.active() != hwnd or has(item, State.FOCUSED) or has_gone(item):
            return
        Atspi.Component.grab_focus(item)
        # A field that gets the focus selects its text, which the next key would replace.
        if item.get_text_iface():
            Atspi.Text.set_caret_offset(item, caret)
            if chosen:
                Atspi.Text.add_selection(item, chosen.start_offset, chosen.end_offset)
    except GLib.Error:
        pass  # It has gone with the click.


def is_passed_over(handle):
    """Whether a file that was clicked is not selected while another one is: GTK 4 loses clicks after some menus."""
    item = _handles[handle][0]

    def is_selected():
        return has_gone(item) or any(has(cell, State.SELECTED) for cell in cells)

    try:
        if has_gone(item) or not is_gtk4(item):
            return False
        around = (item, *parents(item))
        cells = list(itertools.takewhile(lambda part: part.get_role_name() in ("table cell", "table row"), around))
        if not cells or is_selected():
            return False
        others = children(cells[-1].get_parent())
        return any(has(other, State.SELECTED) for other in others) and not windows.wait_until(is_selected, GUARD_S)
    except GLib.Error as error:
        pass_over(error)
        return False  # It has gone with the click.


def toggle(item, handle):
    def is_on():
        return has(item, State.CHECKED) or has(item, State.PRESSED)

    was_on = is_on()
    press(item, handle)
    # An entry of a menu tells of it when that opens again.
    if handle not in _menus:
        expect(lambda: is_on() != was_on or has_gone(item))


def select(item, handle):
    if item.get_role_name() in RADIOS:
        press(item, handle)
        return expect(lambda: has(item, State.CHECKED) or has_gone(item))
    parent, index = item.get_parent(), item.get_index_in_parent()
    holder = parent.get_parent()
    if holder and is_qt_drop_down(holder):
        return pick(item, handle)
    if is_sheet(parent):
        # A selection alone leaves the cursor, and what is typed then, in another cell.
        return focus(item, handle)
    if "select" in actions_of(item):
        # Once more, and it would be chosen no longer.
        if not has(item, State.SELECTED):
            do_action(item, actions_of(item).index("select"))
    elif toolkit_of(item) in ("gtk3", "libreoffice") and click(item, handle):
        pass  # On request it would move no cursor, which is what many programs go by.
    elif parent.get_table_iface():
        row = Atspi.Table.get_row_at_index(parent, index)
        ask(parent, "Table", "AddRowSelection", "i", row)
        for other in Atspi.Table.get_selected_rows(parent):
            if other != row:
                ask(parent, "Table", "RemoveRowSelection", "i", other)
    elif parent.get_selection_iface():
        ask(parent, "Selection", "SelectChild", "i", index)
        for place in reversed(range(Atspi.Selection.get_n_selected_children(parent))):
            if Atspi.Selection.get_selected_child(parent, place) != item:
                ask(parent, "Selection", "DeselectSelectedChild", "i", place)
    expect(lambda: has(item, State.SELECTED))


def pick(item, handle):
    """From the open list of a drop-down list of Qt's."""
    pid, entries = program_of(handle), item.get_parent()
    expect(lambda: windows.menus(pid))
    menu = windows.menus(pid)[-1]["hwnd"]
    for _ in range(PICKING_TIMES):
        current = next((entry for entry in children(entries, most=MAX_CHOICE) if has(entry, State.FOCUSED)), None)
        if current == item:
            break
        # It passes over entries that cannot be chosen, so that one stride may lead too far.
        stride = item.get_index_in_parent() - (current.get_index_in_parent() if current else -1)
        acting.press(menu, "Down" if stride > 0 else "Up", abs(stride))
        windows.settle(menu)
    expect(lambda: has(item, State.FOCUSED), "this entry cannot be chosen")
    acting.press(menu, "Return")
    expect(lambda: entries.get_parent().get_name() == item.get_name())


def expand(item, _):
    if not has(item, State.EXPANDED):
        do_action(item)


def focus(item, _):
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


def is_menu_button(item):
    """GTK 4 puts such a button, and its menu or list once that is open, into a control around both."""
    if not is_gtk4(item) or item.get_role_name() != "push button":
        return False
    parent = item.get_parent()
    return bool(parent) and parent.get_role_name() in ("combo box", "push button")


def popover_of(item):
    """
    What a control opens, or lies in. GTK 3 draws many menus into the window of their button, where the X server does not
    see them.
    """
    if toolkit_of(item) != "gtk3":
        return None
    around = [item, *parents(item)]
    popovers = (part for part in children(around[-1]) if opener_of(part))
    return next((popover for popover in popovers if popover in around or opener_of(popover) == item), None)


def opens_popover(item):
    popover = popover_of(item)
    return bool(popover) and opener_of(popover) == item


def opener_of(popover):
    return related(popover, Atspi.RelationType.POPUP_FOR)


def menu_of(item):
    return next((child for child in children(item.get_parent()) if child != item), item) if is_menu_button(item) else item


def is_silent_drop_down(item):
    """LibreOffice tells nothing of the list that such a button opens."""
    return toolkit_of(item) == "libreoffice" and item.get_role_name() == "toggle button" and not item.get_name()


def opens_menu(item, pattern):
    has_menu = item.get_role_name() in ("menu", "combo box") or has(item, State.HAS_POPUP)
    if has_menu or is_menu_button(item) or opens_popover(item) or is_silent_drop_down(item):
        return pattern != "focus"
    return item.get_role_name() == "menu item" and item.get_child_count() > 0


def in_open_menu(handle):
    """An entry can be chosen only while its menu is open."""
    if handle in _menus and handle in _handles and has_gone(_handles[handle][0]):
        opener, pattern = _menus[handle]
        USES[pattern](in_open_menu(opener), opener)
        expect(lambda: not has_gone(_handles[handle][0]), "the menu no longer has this entry")
        if popover_of(_handles[handle][0]):
            windows.wait_until(lambda: False, SLIDE_S)
    return item_of(handle)


def takes_keyboard(handle, pattern):
    """An open menu takes all keys, and a click the focus of its window."""
    is_in_front = handle in _handles and windows.active() == _handles[handle][1]
    return is_in_front or handle in _menus or opens_menu(item_of(handle), pattern) or pattern == "focus"


def use(handle, pattern):
    """
    Answers the entries of a menu that it opens. That closes at once: an open one takes the user's keys. None when it has
    to wait until they pause.
    """
    opener, _ = _menus.get(handle, (None, None))
    if opener in _handles and is_page_list(_handles[opener][0]):
        return select_in_page(handle)
    if pattern == "expandcollapse" and is_page_list(item_of(handle)):
        entries = children(list_of(item_of(handle), "combo box"), most=MAX_ENTRIES)
        place = _handles[handle][3]
        found = ((entry, entry.get_role_name(), entry.get_state_set(), place, False) for entry in entries)
        return [told(entry, handle, pattern) for entry in found]
    if takes_keyboard(handle, pattern) and not hands.is_keyboard_free():
        return None
    return [told(entry, handle, pattern) for entry in use_now(handle, pattern)]


def program_of(handle):
    if handle not in _handles:
        raise RuntimeError(acting.GONE)
    return windows.require(_handles[handle][1])["pid"]


def behind_front(operation):
    """Whatever the user has in front stays there."""

    @functools.wraps(operation)
    def run(handle, *arguments):
        with front.kept(program_of(handle), _handles[handle][1]):
            return operation(handle, *arguments)

    return run


@behind_front
def select_in_page(handle):
    select(_handles[handle][0], handle)
    return []


@behind_front
def use_now(handle, pattern):
    pid = program_of(handle)
    popover = popover_of(_handles[handle][0])

    def open_menus():
        return [menu["hwnd"] for menu in windows.menus(pid)] + ([popover] if popover and not has_gone(popover) else [])

    def has_closed():
        return all(menu in known for menu in open_menus())

    known = open_menus()
    entries = []
    try:
        is_entry = handle in _menus
        item = in_open_menu(handle)
        if is_entry and not is_enabled(item.get_state_set()):
            raise RuntimeError(f'"{name_of(item).strip()}" is disabled')
        before = open_menus()
        may_open = opens_menu(item, pattern)
        USES[pattern](item, handle)

        def has_opened():
            return any(menu not in before for menu in open_menus())

        # One that stays open shows other entries now.
        if windows.wait_until(has_opened, MENU_S if may_open else 0) or (
            is_entry and not windows.wait_until(has_closed, MENU_S)
        ):
            _, hwnd, scale, place = _handles[handle]
            is_drawn = popover and popover not in known
            found = walk(popover if is_drawn else menu_of(item), 0, scale, place, windows.popups(pid) if place else [])
            shown = (entry for entry in found if (entry[1] in CONTROLS if is_drawn else is_menu_entry(entry[1])))
            entries = list(itertools.islice(shown, MAX_ENTRIES))
            if not entries and is_silent_drop_down(item):
                raise RuntimeError(
                    "its list was closed again, because this program tells nothing of the entries"
                    " — click it with `mode` foreground and choose by the Down and Enter keys, which allow_mouse has to permit"
                )
            if is_gtk4(item):
                # It passes over keys that are sent to a window alone, but each press of its button opens or closes a menu.
                USES[pattern](item, handle)
                windows.wait_until(has_closed, MENU_S)
    finally:
        if popover and popover not in known and popover in open_menus():
            do_action(opener_of(popover))
            windows.wait_until(has_closed, MENU_S)
        acting.close_menus(pid, known)
    return entries


def menus(pid):
    """Those that a program has open."""
    found = [menu for menu in windows.open_menus() if menu["pid"] == pid]
    return [menu for menu in found if is_menu(menu)]


def menus_beside(pid):
    """Those that other programs have open."""
    return [menu for menu in windows.open_menus() if menu["pid"] != pid and is_menu(menu)]


def is_menu(popup):
    """GTK 4 calls all of its popovers menus, and its tips too."""
    if windows.kinds_of(popup["hwnd"]) != {"_NET_WM_WINDOW_TYPE_MENU"}:
        return True
    apps = [app for app in children(desktop()) if acting.process_of(app.app.bus_name) == popup["pid"]]
    if not any(map(is_gtk4, apps)):
        return True
    for window in windows.windows():
        if window["pid"] == popup["pid"] and not window["minimized"]:
            frame, scale = frame_of(window)
            found = walk(frame, 0, scale, origin_of(frame, window, scale), [popup]) if frame else ()
            if any(place[0] == popup["hwnd"] and role.endswith("menu item") for _, role, _, place, _ in found):
                return True
    return False


def is_in_menu(handle):
    """Whether a control is an entry of an open menu."""
    if handle not in _handles or has_gone(_handles[handle][0]):
        return False
    item, _, _, origin = _handles[handle]
    open_ones = windows.open_menus()
    if is_gtk4(item):
        return any(menu["hwnd"] == origin[0] for menu in open_ones)
    place = control(handle)
    is_entry = any(holder.get_role_name() in ("menu", "popup menu") for holder in parents(item))
    return is_entry and any(windows.is_in(menu, place["x"], place["y"]) for menu in open_ones)


def close_menu(hwnd):
    def has_closed():
        return all(menu["hwnd"] != hwnd for menu in windows.open_menus())

    if acting.leave(hwnd, has_closed, ESCAPE_S):
        return
    # Some pass over keys that are sent to them alone. Another program would take a real one for itself.
    menu, front_one = windows.find(hwnd), windows.find(windows.active())
    if menu and front_one and menu["pid"] == front_one["pid"] and hands.take():
        hands.press(front_one["hwnd"], ["Escape"], 1)
    if not windows.wait_until(has_closed, MENU_S):
        raise RuntimeError("an open menu takes all clicks and keys, and does not close — choose from it, or press Escape")


def is_menu_entry(role):
    return role in ("list item", "menu") or role.endswith("menu item")


def told(entry, opener, pattern):
    item, role, states, place, _ = entry
    _, hwnd, scale, _ = _handles[opener]
    handle = next(_names)
    _handles[handle] = (item, hwnd, scale, place)
    _menus[handle] = (opener, pattern)
    control = described(handle, role, states)
    # One that is switched off offers nothing, and may be on when its menu opens again.
    return control if control["patterns"] or control["enabled"] else {**control, "patterns": ["invoke"]}


@behind_front
def choose(handle, wanted):
    """An entry of a list or of a drop-down list, by its text. Answers like `use`."""
    item = item_of(handle)
    is_drop_down = item.get_role_name() == "combo box"
    holder = next(children(item), item) if is_drop_down else item
    entries = list(children(holder, most=MAX_CHOICE))
    names = [(entry.get_name() or "").strip().lower() for entry in entries]
    if wanted.strip().lower() not in names:
        raise RuntimeError(f'there is no entry "{wanted}" in it')
    index = names.index(wanted.strip().lower())
    entry = next(_names)
    _handles[entry] = (entries[index], *_handles[handle][1:])
    if is_qt_drop_down(item):
        _menus[entry] = (handle, "expandcollapse")
        return use(entry, "selectionitem")
    if not is_drop_down or not item.get_selection_iface():
        select(entries[index], entry)
    else:
        ask(item, "Selection", "SelectChild", "i", index)
        expect(lambda: Atspi.Selection.is_child_selected(item, index))
    return []


@behind_front
def write(handle, text, replaces):
    """Answers whether that could be done without the keyboard."""
    item = item_of(handle)
    if item.get_role_name() == "slider" or not item.get_text_iface():
        if not Atspi.Value.set_current_value(item, float(text)):
            raise RuntimeError("the control did not take the value")
        return True
    before = text_of(item)
    place = Atspi.Text.get_caret_offset(item) if has(item, State.FOCUSED) else len(before)
    wanted = text if replaces else before[:place] + text + before[place:]
    if item.get_value_iface() and takes_number(item, item.get_role_name()):
        if write_number(item, wanted, before):
            return True
        if toolkit_of(item) != "gtk3":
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


def read(handle):
    """All of its text, and what is selected of it."""
    item = item_of(handle)
    if not item.get_text_iface():
        return {"text": name_of(item), "selected": ""}
    text = text_of(item)
    chosen = Atspi.Text.get_selection(item, 0) if Atspi.Text.get_n_selections(item) > 0 else None
    return {"text": text, "selected": text[chosen.start_offset : chosen.end_offset] if chosen else ""}


OPERATIONS = {
    "choose": choose,
    "closeMenu": close_menu,
    "control": control,
    "controls": controls,
    "isInMenu": is_in_menu,
    "menus": menus,
    "menusBeside": menus_beside,
    "isPassedOver": is_passed_over,
    "middle": middle,
    "read": read,
    "use": use,
    "write": write,
}
