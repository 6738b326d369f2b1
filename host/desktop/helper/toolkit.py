"""What can be asked of a control, and how a program answers that does what assistive technology expects."""

from gi.repository import Atspi, GLib

import acting
import windows

State = Atspi.StateType

FIELDS = {"entry", "text", "password text", "spin button", "terminal", "document web"}
BUTTONS = {"button", "check box", "push button", "radio button", "toggle button"}
SWITCHES = {"check box", "check menu item", "toggle button"}
RADIOS = {"radio button", "radio menu item"}
ITEMS = {"icon", "list item", "page tab", "table cell", "tree item"}
ROWS = ITEMS | {"table row"}
LISTS = {"combo box", "list box", "table", "tree", "tree table"}
CONTROLS = FIELDS | SWITCHES | RADIOS | ITEMS | LISTS | {"push button", "button", "menu", "menu item", "link", "slider"}
MAX_CHILDREN = 400
GUARD_S = 0.6  # longer than a double click


def children(item, first=0, most=MAX_CHILDREN):
    found = (item.get_child_at_index(index) for index in range(first, min(item.get_child_count(), first + most)))
    return (child for child in found if child)


def parents(item):
    """From its nearest to its window."""
    while (item := item.get_parent()) and item.get_role() != Atspi.Role.APPLICATION:
        yield item


def has(item, state):
    return item.get_state_set().contains(state)


def related(item, kind):
    for relation in item.get_relation_set() or []:
        if relation.get_relation_type() == kind and relation.get_n_targets() > 0:
            return relation.get_target(0)
    return None


def label_of(item):
    label = related(item, Atspi.RelationType.LABELLED_BY)
    return label.get_name() if label else ""


def label_around(item):
    """Of the drop-down list that a field belongs to."""
    holder = item.get_parent()
    return label_of(holder) if holder and holder.get_role_name() == "combo box" else ""


def text_of(item, most=None):
    count = Atspi.Text.get_character_count(item)
    return Atspi.Text.get_text(item, 0, min(count, most or count)) or ""


def actions_of(item):
    if not item.get_action_iface():
        return []
    return [Atspi.Action.get_action_name(item, index) for index in range(Atspi.Action.get_n_actions(item))]


def pass_over(error):
    """A control may go while it is read. But a program that is busy must not look like one without controls."""
    if "timeout" in error.message.lower():
        raise RuntimeError("The program does not answer; it may be busy.")


def expect(condition, failure="the control did not react"):
    if not windows.wait_until(condition):
        raise RuntimeError(failure)


class Toolkit:
    """Each toolkit has a file of its own, which says where its programs differ from this."""

    shows_all = False  # It tells also of what is scrolled out of sight.
    loses_rows = False  # A row has no place while it is out of sight.
    clips_all = False  # Every control hides what lies beyond it.
    minds_clicks = False  # A click that is sent to its window alone does more than a request.
    takes_texts = False  # also in number fields
    closes_by_press = False  # Its menus pass over keys that are sent to them alone.
    calls_tips_menus = False

    def may_freeze(self, is_answered):
        """Whether a dialog that has come of a request stops the program at the next key."""
        return not is_answered

    # ---- what a control is ----

    def box_of(self, item):
        return Atspi.Component.get_extents(item, Atspi.CoordType.SCREEN)

    def origin_of(self, frame, window, scale):
        """The X window that a program's places count from, and how far off; None where they are those of the screen."""
        return None

    def is_shown(self, item, states, box=None):
        return states.contains(State.SHOWING)

    def has_gone(self, item):
        try:
            return not self.is_shown(item, item.get_state_set()) or self.is_closed_list(item.get_parent())
        except GLib.Error as error:
            pass_over(error)
            return True

    def is_enabled(self, states):
        return states.contains(State.SENSITIVE) or states.contains(State.ENABLED)

    def has_focus(self, item, role, states):
        return states.contains(State.FOCUSED)

    def name_of(self, item):
        role, name = item.get_role_name(), item.get_name() or label_of(item)
        return (
            name
            or (role == "list item" and self.words_in(item))
            or (role == "text" and label_around(item))
            or item.get_description()
            or ""
        )

    def words_in(self, item, depth=7):
        """Most rows have no name but the label that they show."""
        for child in self.parts_in_sight(item) if depth else ():
            words = child.get_name() if child.get_role_name() == "label" else self.words_in(child, depth - 1)
            if words:
                return words
        return ""

    def parts_in_sight(self, item):
        return children(item, most=10)

    def is_selectable(self, item, role, states):
        return role in ITEMS and states.contains(State.SELECTABLE)

    def puts_caret_into(self, item):
        """To the end of the text that a cell holds, where that is how it gets the keys."""
        return False

    def text_shown_by(self, item):
        """Of a control that is no field."""
        return self.name_of(item)

    def takes_number(self, role):
        return role == "spin button"

    def entries_of(self, item):
        """What holds the entries that are chosen from, if a request can do that. Some keep it below a drop-down list."""
        is_below = item.get_role_name() == "combo box" and not item.get_selection_iface()
        entries = next(children(item), item) if is_below else item
        return entries if entries.get_selection_iface() else None

    def chosen_in(self, item):
        """The text of what is chosen in a drop-down list."""
        entries = self.entries_of(item)
        chosen = entries and Atspi.Selection.get_selected_child(entries, 0)
        return (chosen and chosen.get_name()) or ""

    # ---- where it can be seen ----

    def is_closed_list(self, item):
        """Whether it tells of entries that cannot be seen."""
        return False

    def pane_of(self, item):
        """Of a list, for a toolkit that does not tell which rows can be seen."""
        return None

    def find_places(self, frame, hwnd):
        """Before it is asked where the controls of a window are."""

    def cover_of(self, item, x, y, scale):
        """The name of another control of a page that lies over one, as in a banner."""
        return None

    # ---- using it ----

    def ask(self, item, interface, method, signature="", *arguments):
        """Answers whether the program says that it has done it."""
        return acting.request(item, self, interface, method, GLib.Variant(f"({signature})", arguments)) is not False

    def do_action(self, item, index=0):
        if not self.ask(item, "Action", "DoAction", "i", index):
            raise RuntimeError("the control did not react")

    def wait_for_guard(self, item):
        """Before a press, where a new dialog passes over it."""

    def press(self, item, click):
        """`click` sends one to its window, and answers whether it has hit."""
        self.do_action(item)

    def prepare_next_click(self, item):
        """On a row that has been clicked before."""

    def is_passed_over(self, item):
        """Whether a file that was clicked is not selected while another one is."""
        return False

    # ---- menus ----

    def opens_menu(self, item):
        has_menu = item.get_role_name() in ("menu", "combo box") or has(item, State.HAS_POPUP)
        return has_menu or (item.get_role_name() == "menu item" and item.get_child_count() > 0)

    def menu_of(self, item):
        """What holds the entries of the menu that a control has opened."""
        return item

    def popover_of(self, item):
        """The menu that a control opens, or lies in, where that is drawn into its window and the X server does not see it."""
        return None

    def why_no_entries(self, item):
        """Of a menu that has opened; "" where none is a good answer."""
        return ""

    def picks_in_open_list(self, item):
        """Whether the entries of a drop-down list are chosen by a key in the open list."""
        return False

    def is_page_list(self, item):
        """A drop-down list of a web page works closed."""
        return False


