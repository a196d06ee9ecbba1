"""Another program with a text field: keeps the file that is named up to date with the field's text.

With "deaf" it takes no pasted text, with "emacs" neither and is called so. With "busy" it looks at a pasted text first, hangs until the file's neighbour ".go"
exists, and only then takes the text. With "chat" Return sends the text away. With "two" it opens a second window then. With "shy" it ends
when its field loses the focus, as the fields for renaming do. "writer" leaves out the last line break of what is pasted. "slow" takes its time for each key.
"""
import os
import sys
import time

import gi
gi.require_version('Gdk', '3.0')
gi.require_version('Gtk', '3.0')
from gi.repository import Gdk, GLib, Gtk

path = sys.argv[1]
if sys.argv[2:] == ['emacs']:
    Gdk.set_program_class('Emacs')
if sys.argv[2:] == ['writer']:
    Gdk.set_program_class('libreoffice-writer')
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


def look_and_hang(*_):
    Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD).wait_for_text()
    while not os.path.exists(path + '.go'):
        time.sleep(0.01)


def paste_as_writer(*_):
    text = Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD).wait_for_text()
    field.get_buffer().insert_at_cursor(text.removesuffix('\n'))
    field.stop_emission_by_name('paste-clipboard')


def open_second():
    if os.path.exists(path + '.go'):
        Gtk.Window().show_all()
        return False
    return True


if sys.argv[2:] == ['two']:
    GLib.timeout_add(20, open_second)
if sys.argv[2:] == ['shy']:
    field.connect('focus-out-event', Gtk.main_quit)
if sys.argv[2:] == ['chat']:
    field.connect('key-press-event', lambda _, key: key.keyval == Gdk.KEY_Return and field.get_buffer().set_text('sent'))
if sys.argv[2:] == ['slow']:
    field.connect('key-press-event', lambda *_: time.sleep(0.05))
if sys.argv[2:] == ['busy']:
    field.connect('paste-clipboard', look_and_hang)
if sys.argv[2:] == ['writer']:
    field.connect('paste-clipboard', paste_as_writer)
if sys.argv[2:] in (['deaf'], ['emacs']):
    field.connect('paste-clipboard', lambda *_: field.stop_emission_by_name('paste-clipboard'))
field.get_buffer().connect('changed', changed)
field.connect('focus-in-event', changed)
window = Gtk.Window(title=os.path.basename(path), default_width=600, default_height=200)
window.add(field)
window.show_all()
Gtk.main()
