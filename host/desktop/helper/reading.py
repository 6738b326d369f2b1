"""What programs show in their windows, as they tell it to assistive technology, and where."""
import itertools
import os
import typing

from gi.repository import Atspi, Gio, GLib

import acting
from chromium import Chromium
from gtk3 import Gtk3
from gtk4 import Gtk4, Pane, is_beyond
import keeping
from libreoffice import LibreOffice
from qt import Qt
from toolkit import MAX_CHILDREN, ROWS, State, Toolkit, children, has, pass_over
import windows

TOOLKITS = {"chromium": Chromium(), "gtk3": Gtk3(), "gtk4": Gtk4(), "qt": Qt()}
LIBREOFFICE, OTHER = LibreOffice(), Toolkit()
FRAMES = {"document web", "scroll pane", "viewport"}  # of what can be scrolled
MAX_DEPTH = 40
MAX_SIDE = 60  # of what is read of a spreadsheet, in cells
MARGIN_PX = 8  # above the list of a GTK 4 drop-down list, in its window
ALIKE_PX = 8

Atspi.set_timeout(8000, 8000)
_has_bus = "AT_SPI_BUS_ADDRESS" in os.environ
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


def toolkit_of(item):
    name = acting.bus_name_of(item)
    if name not in _toolkits:
        app = item.get_application()
        toolkit = app.get_toolkit_name().lower()
        version = app.get_toolkit_version().split(".")[0] if toolkit == "gtk" else ""
        _toolkits[name] = LIBREOFFICE if app.get_name() == "soffice" else TOOLKITS.get(toolkit + version, OTHER)
    return _toolkits[name]


def box_of(item):
    return toolkit_of(item).box_of(item)


def name_of(item):
    return toolkit_of(item).name_of(item)


def has_gone(item):
    try:
        return toolkit_of(item).has_gone(item)
    except GLib.Error as error:
        pass_over(error)
        return True


def ask(item, *request):
    return toolkit_of(item).ask(item, *request)


def do_action(item, index=0):
    toolkit_of(item).do_action(item, index)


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


def popup_of(box, popups, scale):
    """The window that an open menu or list is, though its program tells of it as of a part of another one."""
    margin = lambda popup: popup["h"] - box.height * scale
    fits = lambda popup: abs(popup["w"] - box.width * scale) <= 2 and -2 <= margin(popup) <= MARGIN_PX * scale
    return min(filter(fits, popups), key=margin, default=None) if box else None


def parts(item):
    """Of a list with more rows than can be gone through, those in view."""
    if toolkit_of(item).is_closed_list(item):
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


def are_in_order(rows):
    """Then all rows of a list are where they are said to be."""
    boxes = (box for box in map(box_of, filter(Atspi.Accessible.get_component_iface, rows)) if box.width > 0)
    return all(is_beyond(box, before) for before, box in itertools.pairwise(boxes))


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
    if toolkit_of(holder).clips_all:
        return seen
    if role in FRAMES:
        return seen._replace(pane=toolkit_of(holder).pane_of(holder))
    if role in ROWS and view.pane:
        return seen if seen.is_empty() else view._replace(pane=None)
    return view


def walk(item, depth, scale, origin, popups, view=View()):
    """All that is shown, and where; last of each whether it is scrolled out of sight."""
    in_order = None
    for child in parts(item):
        try:
            states = child.get_state_set()
            keeping.note_answer()
            toolkit = toolkit_of(child)
            box = toolkit.box_of(child) if toolkit.shows_all and child.get_component_iface() else None
            if not toolkit.is_shown(child, states, box):
                continue
            role = child.get_role_name()
            if role == "table cell" and toolkit.loses_rows:
                box = toolkit.box_of(child)
            place, within, is_away = origin, view, False
            if box:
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


