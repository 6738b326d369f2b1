"""GTK 3, which carries out a click by itself and then opens dialogs that can be used, but stops in one after a request."""
from gi.repository import Atspi

from toolkit import Toolkit, actions_of, children, parents, related


class Gtk3(Toolkit):
    loses_rows = True
    minds_clicks = True
    takes_texts = True

    def may_freeze(self, is_answered):
        return True  # It answers before it has begun.

    def press(self, item, click):
        is_button = item.get_role_name() != "menu" and actions_of(item)[0] == "click" and not self.opens_popover(item)
        if not is_button or not click():
            self.do_action(item)

    def opens_menu(self, item):
        return super().opens_menu(item) or self.opens_popover(item)

    def popover_of(self, item):
        around = [item, *parents(item)]
        popovers = (part for part in children(around[-1]) if opener_of(part))
        return next((popover for popover in popovers if popover in around or opener_of(popover) == item), None)

    def close_popover(self, popover):
        self.do_action(opener_of(popover))

    def opens_popover(self, item):
        popover = self.popover_of(item)
        return bool(popover) and opener_of(popover) == item


def opener_of(popover):
    return related(popover, Atspi.RelationType.POPUP_FOR)
