"""Shows notifications, and the progress of downloads at the application's icon."""

import os
from html import escape

try:
    from gi.repository import Gio, GLib

    bus = Gio.bus_get_sync(Gio.BusType.SESSION)
except Exception:  # Only Linux has a session bus, and not in every session.
    bus = None

SERVICE = "org.freedesktop.Notifications"
ADDRESS = (SERVICE, "/org/freedesktop/Notifications", SERVICE)


class Notifications:
    """Uses the notification service of the desktop, which works without a tray icon. Elsewhere, the tray shows them."""

    def __init__(self, tray):
        self.tray = tray
        self.last_in_tray = None
        self.open = {}
        tray.messageClicked.connect(lambda: self.last_in_tray and self.last_in_tray.click())
        if bus:
            bus.signal_subscribe(SERVICE, SERVICE, None, ADDRESS[1], None, Gio.DBusSignalFlags.NONE, self.handle_signal)

    def show(self, notification):
        title, message = notification.title(), notification.message()

        def handle_reply(_, result):
            try:
                (id,) = bus.call_finish(result).unpack()
            except GLib.Error:
                self.show_in_tray(notification)
                return
            self.open[id] = notification
            notification.closed.connect(lambda: self.close(id))

        if not bus:
            self.show_in_tray(notification)
            return
        # The text comes from the sender of a message, and the service would interpret markup in it.
        hints = {"desktop-entry": GLib.Variant("s", "tavro")}
        arguments = ("Tavro", 0, "tavro", title, escape(message), ["default", "Open"], hints, -1)
        call("Notify", GLib.Variant("(susssasa{sv}i)", arguments), handle_reply)

    def show_in_tray(self, notification):
        self.last_in_tray = notification
        self.tray.showMessage(notification.title(), notification.message(), self.tray.icon())

    def handle_signal(self, _bus, _sender, _path, _interface, signal, values):
        id, value, *_ = values.unpack()
        notification = self.open.get(id)
        if notification and signal == "ActivationToken":
            # Some desktops raise a window only if it has the token of the user's click.
            os.environ["XDG_ACTIVATION_TOKEN"] = value
        elif notification and signal == "ActionInvoked":
            notification.click()
        elif notification and signal == "NotificationClosed":
            del self.open[id]
            notification.close()

    def close(self, id):
        """Closes a notification when the page withdraws it, e.g. because the message was read on another device."""
        if self.open.pop(id, None):
            call("CloseNotification", GLib.Variant("(u)", (id,)))


def show_launcher_progress(fraction, is_running):
    if bus:
        values = {"progress": GLib.Variant("d", fraction), "progress-visible": GLib.Variant("b", is_running)}
        arguments = GLib.Variant("(sa{sv})", ("application://tavro.desktop", values))
        bus.emit_signal(None, "/", "com.canonical.Unity.LauncherEntry", "Update", arguments)


def call(method, arguments, on_reply=None):
    bus.call(*ADDRESS, method, arguments, None, Gio.DBusCallFlags.NONE, -1, None, on_reply)
