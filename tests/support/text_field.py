"""Another program with a text field: keeps the file that is named up to date with the field's text."""
import os
import sys

import gi
gi.require_version('Gtk', '3.0')
from gi.repository import GLib, Gtk

path = sys.argv[1]
field = Gtk.TextView(wrap_mode=Gtk.WrapMode.WORD)
waiting = False


def write():
    global waiting
    waiting = False
    with open(path + '.new', 'w', encoding='utf-8') as file:
        file.write(field.get_buffer().props.text)
    os.replace(path + '.new', path)


def changed(*_):
    global waiting
    if not waiting:
        GLib.idle_add(write)
    waiting = True


field.get_buffer().connect('changed', changed)
field.connect('focus-in-event', changed)
window = Gtk.Window(title=os.path.basename(path), default_width=600, default_height=200)
window.add(field)
window.show_all()
Gtk.main()
