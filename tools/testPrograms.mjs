// The Debian packages that tests need beside the application's own, each with a file that shows it is there.
import { existsSync, readdirSync } from "node:fs"

const packages = {
  "at-spi2-core": "/usr/libexec/at-spi-bus-launcher",
  bubblewrap: "/usr/bin/bwrap",
  dbus: "/usr/bin/dbus-daemon",
  "gir1.2-atspi-2.0": "/usr/lib/*/girepository-1.0/Atspi-2.0.typelib",
  "gir1.2-gtk-3.0": "/usr/lib/*/girepository-1.0/Gtk-3.0.typelib",
  "gir1.2-gtk-4.0": "/usr/lib/*/girepository-1.0/Gtk-4.0.typelib",
  git: "/usr/bin/git",
  "gnome-keyring": "/usr/bin/gnome-keyring-daemon",
  iproute2: "/usr/sbin/ip",
  "libreoffice-calc": "/usr/lib/libreoffice/program/libsclo.so",
  "libreoffice-gtk3": "/usr/lib/libreoffice/program/libvclplug_gtk3lo.so",
  "libreoffice-impress": "/usr/bin/loimpress",
  "libreoffice-writer": "/usr/lib/libreoffice/program/libswlo.so",
  mousepad: "/usr/bin/mousepad",
  openbox: "/usr/bin/openbox",
  procps: "/usr/bin/ps",
  pulseaudio: "/usr/bin/pulseaudio",
  "pulseaudio-utils": "/usr/bin/parec",
  "python3-gi": "/usr/lib/python3/dist-packages/gi/__init__.py",
  "python3-gi-cairo": "/usr/lib/python3/dist-packages/gi/_gi_cairo*",
  "python3-pyqt6": "/usr/lib/python3/dist-packages/PyQt6/__init__.py",
  "python3-xlib": "/usr/lib/python3/dist-packages/Xlib",
  wmctrl: "/usr/bin/wmctrl",
  "x11-utils": "/usr/bin/xprop",
  xdotool: "/usr/bin/xdotool",
  xterm: "/usr/bin/xterm",
  xvfb: "/usr/bin/Xvfb",
  zenity: "/usr/bin/zenity",
}

/** Those of the named packages, or of all, that this computer lacks. */
export function missingPackages(names = Object.keys(packages)) {
  return names.filter((name) => !isThere(packages[name]))
}

/** A star stands for the end of one name, which differs with the processor. */
function isThere(file) {
  const [, folder, start, rest] = /^(.*\/)([^/]*)\*(.*)$/.exec(file) ?? []
  if (!folder) return existsSync(file)
  return (
    existsSync(folder) && readdirSync(folder).some((name) => name.startsWith(start) && existsSync(folder + name + rest))
  )
}
