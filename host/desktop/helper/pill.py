"""The pill that says who has the mouse. It takes neither the focus nor a click."""
import functools
import math

import cairo
from gi.repository import Gdk, Gtk

STYLE = """
window {{ background: #1F222A; border: 1px solid #7AA2F7; border-radius: {radius}px; }}
label {{ color: #EEF0F6; font-size: {text}px; padding: 0 {radius}px; min-height: {height}px; }}
"""
TOP = 12


def scale():
    """Of what this screen shows; on a fine one everything is drawn larger."""
    return max(1, Gdk.Screen.get_default().get_resolution() / 96)


def round_off(window, size):
    """Without a compositor no window has see-through corners."""
    shape = cairo.ImageSurface(cairo.FORMAT_A1, size.width, size.height)
    pen = cairo.Context(shape)
    radius = size.height / 2
    pen.arc(radius, radius, radius, math.pi / 2, math.pi * 1.5)
    pen.arc(size.width - radius, radius, radius, -math.pi / 2, math.pi / 2)
    pen.fill()
    window.shape_combine_region(Gdk.cairo_region_create_from_surface(shape))


@functools.cache
def pill():
    style = Gtk.CssProvider()
    radius = round(18 * scale())
    style.load_from_data(STYLE.format(radius=radius, height=2 * radius, text=round(13 * scale())).encode())
    Gtk.StyleContext.add_provider_for_screen(Gdk.Screen.get_default(), style, Gtk.STYLE_PROVIDER_PRIORITY_USER)
    window = Gtk.Window(type=Gtk.WindowType.POPUP, title="Pelmora is using your mouse", accept_focus=False)
    window.add(Gtk.Label(visible=True))
    window.connect("size-allocate", round_off)
    window.input_shape_combine_region(cairo.Region())
    return window


def show(doing, way_out):
    window = pill()
    window.get_child().set_markup(f'<span color="#7AA2F7">●</span>  {doing}   <span color="#9BA2B3">{way_out}</span>')
    display = Gdk.Display.get_default()
    monitor = (display.get_primary_monitor() or display.get_monitor(0)).get_workarea()
    window.move(monitor.x + (monitor.width - window.get_preferred_width()[1]) // 2, monitor.y + round(TOP * scale()))
    window.show()
    display.sync()


def hide():
    pill().hide()
    Gdk.Display.get_default().sync()


OPERATIONS = {"hidePill": hide, "showPill": show}
