"""What the desktop around the window shows of it: notifications, and the progress of downloads at its icon."""

import os
from html import escape

try:
    from gi.repository import Gio, GLib

    bus = Gio.bus_get_sync(Gio.BusType.SESSION)
except Exception:  # Other systems have no such bus, and some sessions have none either.
    bus = None

SERVICE = "org.freedesktop.Notifications"
PLACE = (SERVICE, "/org/freedesktop/Notifications", SERVICE)


class Notifications:
    """Those of the desktop, which also has a place for them where there is none beside the clock."""

    def __init__(self, tray):
        self.tray = tray
        self.last = None
        self.shown = {}
        tray.messageClicked.connect(lambda: self.last and self.last.click())
        if bus:
            bus.signal_subscribe(SERVICE, SERVICE, None, PLACE[1], None, Gio.DBusSignalFlags.NONE, self.heard)

    def show(self, notification):
        title, message = notification.title(), notification.message()

        def answered(_, result):
            try:
                (number,) = bus.call_finish(result).unpack()
            except GLib.Error:
                self.show_beside_clock(notification)
                return
            self.shown[number] = notification
            notification.closed.connect(lambda: self.close(number))

        if not bus:
            self.show_beside_clock(notification)
            return
        # Whoever writes a letter must not write markup there.
        shown = ("Tavro", 0, "tavro", title, escape(message), ["default", "Open"], {"desktop-entry": GLib.Variant("s", "tavro")}, -1)
        call("Notify", GLib.Variant("(susssasa{sv}i)", shown), answered)

    def show_beside_clock(self, notification):
        self.last = notification
        self.tray.showMessage(notification.title(), notification.message(), self.tray.icon())

    def heard(self, _bus, _sender, _path, _interface, signal, values):
        number, value, *_ = values.unpack()
        notification = self.shown.get(number)
        if notification and signal == "ActivationToken":
            # Some desktops let a window come forward only with what they gave for the click.
            os.environ["XDG_ACTIVATION_TOKEN"] = value
        elif notification and signal == "ActionInvoked":
            notification.click()
        elif notification and signal == "NotificationClosed":
            del self.shown[number]
            notification.close()

    def close(self, number):
        """The page has taken it back: the letter was read elsewhere."""
        if self.shown.pop(number, None):
            call("CloseNotification", GLib.Variant("(u)", (number,)))


def show_progress(part, running):
    if bus:
        values = {"progress": GLib.Variant("d", part), "progress-visible": GLib.Variant("b", running)}
        told = GLib.Variant("(sa{sv})", ("application://tavro.desktop", values))
        bus.emit_signal(None, "/", "com.canonical.Unity.LauncherEntry", "Update", told)


def call(method, values, answered=None):
    bus.call(*PLACE, method, values, None, Gio.DBusCallFlags.NONE, -1, None, answered)
