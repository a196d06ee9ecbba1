"""The desktop's place for tray icons, as programs see it on the message bus."""
from gi.repository import Gio, GLib

WATCHER = '''<node><interface name='org.kde.StatusNotifierWatcher'>
<method name='RegisterStatusNotifierItem'><arg type='s' direction='in'/></method>
<property name='IsStatusNotifierHostRegistered' type='b' access='read'/>
</interface></node>'''


def register(bus, _name):
    bus.register_object('/StatusNotifierWatcher', Gio.DBusNodeInfo.new_for_xml(WATCHER).interfaces[0],
                        lambda *call: call[-1].return_value(None), lambda *_: GLib.Variant('b', True), None)


Gio.bus_own_name(Gio.BusType.SESSION, 'org.kde.StatusNotifierWatcher', Gio.BusNameOwnerFlags.NONE, register,
                 *[lambda *_: print('there is one', flush=True)] * 2)
GLib.MainLoop().run()
