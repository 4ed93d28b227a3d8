"""Draws the application's window, its dialogs and its tray icon.

The Node.js process that starts this one makes all decisions. They exchange lines of JSON: commands and replies come in,
events and replies go out. `qt-platform.ts` is the other side.
"""

import json
import os
import sys

import shiboken6
from PySide6.QtCore import QEvent, QEventLoop, QSettings, QSize, QSocketNotifier, QTimer, QUrl, Qt
from PySide6.QtGui import QAction, QColor, QDesktopServices, QIcon, QKeySequence, QPalette
from PySide6.QtWebEngineCore import (
    QWebEnginePage,
    QWebEnginePermission,
    QWebEngineProfile,
    QWebEngineSettings,
    QWebEngineUrlRequestInterceptor,
)
from PySide6.QtWebEngineWidgets import QWebEngineView
from PySide6.QtWidgets import (
    QApplication,
    QCheckBox,
    QMainWindow,
    QMenu,
    QMessageBox,
    QSystemTrayIcon,
    QVBoxLayout,
    QWidget,
)

from downloads import Downloads
from frame import Frame
from notice import Notice
from printing import Printing
from desktop_integration import Notifications

ICONS = {
    "question": QMessageBox.Icon.Question,
    "information": QMessageBox.Icon.Information,
    "error": QMessageBox.Icon.Critical,
}

PERMISSIONS = {
    QWebEnginePermission.PermissionType.Notifications: "notifications",
    QWebEnginePermission.PermissionType.Geolocation: "geolocation",
}

# The space that a title bar can need, in pixels.
TITLE_BAR_HEIGHT = 40

# The pause before a crashed page is loaded again, so that repeated crashes don't keep the computer busy.
RELOAD_DELAY_MS = 1000

ROLES = {
    "reload": ("Reload", "Ctrl+R", lambda window: window.reload()),
    "resetZoom": ("Actual Size", "Ctrl+0", lambda window: window.zoom_to(1)),
    "zoomIn": ("Zoom In", "Ctrl++; Ctrl+=", lambda window: window.zoom_to(window.view.zoomFactor() * 1.1)),
    "zoomOut": ("Zoom Out", "Ctrl+-", lambda window: window.zoom_to(window.view.zoomFactor() / 1.1)),
    "fullScreen": ("Toggle Full Screen", "F11", lambda window: window.toggle_full_screen()),
}


class Connection:
    """Exchanges messages with the Node.js process."""

    def __init__(self, handle):
        self.handle = handle
        self.pending_replies = {}
        self.last_id = 0
        self.buffer = b""
        # Programs that open links inherit the standard streams, and many use them. So the connection has its own
        # copies.
        self.incoming = os.dup(0)
        self.outgoing = os.fdopen(os.dup(1), "w")
        os.dup2(os.open(os.devnull, os.O_RDONLY), 0)
        os.dup2(2, 1)
        self.notifier = QSocketNotifier(self.incoming, QSocketNotifier.Type.Read)
        self.notifier.activated.connect(self.read)

    def read(self):
        data = os.read(self.incoming, 65536)
        if not data:
            QApplication.exit(0)
            return
        *lines, self.buffer = (self.buffer + data).split(b"\n")
        for line in lines:
            message = json.loads(line)
            if "reply" in message:
                self.pending_replies.pop(message["reply"])(message.get("value"))
            else:
                self.handle(message)

    def send(self, **message):
        self.outgoing.write(json.dumps(message) + "\n")
        self.outgoing.flush()

    def request(self, event, on_reply, **values):
        self.last_id += 1
        self.pending_replies[self.last_id] = on_reply
        self.send(event=event, ask=self.last_id, **values)

    def request_and_wait(self, event, **values):
        """For callbacks that have to return the reply. Other events are still handled while this waits."""
        loop = QEventLoop()
        replies = []
        self.request(event, lambda value: (replies.append(value), loop.quit()), **values)
        if not replies:
            loop.exec()
        return replies[0] if replies else None


class SecretHeader(QWebEngineUrlRequestInterceptor):
    """Adds the secret header to requests to the application's local server, and only to these."""

    def __init__(self, origin, name, value):
        super().__init__()
        self.origin = origin
        self.name = name.lower().encode()
        self.value = value.encode()

    def interceptRequest(self, info):
        if origin_of(info.requestUrl()) == self.origin:
            info.setHttpHeader(self.name, self.value)
        elif any(bytes(name).lower() == self.name for name in info.httpHeaders()):
            # The page has set the header itself. Qt can't remove it, so the request is blocked.
            info.block(True)


class Page(QWebEnginePage):
    def __init__(self, window, profile):
        super().__init__(profile, window)
        self.window = window

    def acceptNavigationRequest(self, url, kind, is_main_frame):
        # The back button of a mouse would lead from the mail to the setup page. History within a page still works.
        if is_main_frame and kind == QWebEnginePage.NavigationType.NavigationTypeBackForward:
            return False
        if not is_main_frame or origin_of(url) == self.window.origin:
            return True
        if kind != QWebEnginePage.NavigationType.NavigationTypeRedirect:
            self.window.connection.send(event="link", url=address_of(url))
        return False

    def javaScriptConfirm(self, origin, message):
        return bool(self.window.connection.request_and_wait("beforeUnload"))


class Window(QMainWindow):
    def __init__(self, connection, options):
        super().__init__()
        self.connection = connection
        self.origin = options["origin"]
        self.downloads = Downloads(self, connection.send)
        self.setStatusBar(self.downloads)
        self.notifications = Notifications(tray)
        self.setWindowTitle("Tavro")
        self.resize(QSize(1360, 940).boundedTo(self.screen().availableSize() - QSize(0, TITLE_BAR_HEIGHT)))
        self.setMinimumSize(360, 560)
        if not options["framed"]:
            self.setWindowFlag(Qt.WindowType.FramelessWindowHint)

        # The profile has to outlive the page.
        self.profile = QWebEngineProfile("tavro", QApplication.instance())
        self.profile.setPersistentStoragePath(options["storage"])
        self.profile.setCachePath(os.path.join(options["storage"], "cache"))
        self.profile.setHttpUserAgent(f"{self.profile.httpUserAgent()} TavroDesktop/1")
        self.profile.setPersistentPermissionsPolicy(QWebEngineProfile.PersistentPermissionsPolicy.StoreInMemory)
        self.header = SecretHeader(self.origin, *options["header"])
        self.profile.setUrlRequestInterceptor(self.header)
        self.profile.setNotificationPresenter(self.notify)
        self.profile.downloadRequested.connect(self.download)

        self.page = Page(self, self.profile)
        settings = self.page.settings()
        settings.setAttribute(QWebEngineSettings.WebAttribute.JavascriptCanAccessClipboard, True)
        settings.setAttribute(QWebEngineSettings.WebAttribute.JavascriptCanPaste, True)
        settings.setAttribute(QWebEngineSettings.WebAttribute.AllowRunningInsecureContent, False)
        settings.setAttribute(QWebEngineSettings.WebAttribute.FullScreenSupportEnabled, True)
        settings.setAttribute(QWebEngineSettings.WebAttribute.NavigateOnDropEnabled, False)
        self.page.setBackgroundColor(QColor("#0a1a2a"))
        self.page.newWindowRequested.connect(
            lambda request: connection.send(event="link", url=address_of(request.requestedUrl()))
        )
        self.page.permissionRequested.connect(self.request_permission)
        self.page.fullScreenRequested.connect(self.handle_full_screen_request)
        self.page.windowCloseRequested.connect(self.handle_closed)
        self.page.loadFinished.connect(self.handle_loaded)
        self.page.renderProcessTerminated.connect(lambda *_: QTimer.singleShot(RELOAD_DELAY_MS, self.page, self.reload))
        for name in options["permissions"]:
            self.find_permission(name).grant()

        self.view = QWebEngineView(self)
        self.view.setPage(self.page)
        # The zoom factor is kept for the next start.
        self.view_settings = QSettings(os.path.join(options["storage"], "view.ini"), QSettings.Format.IniFormat)
        self.view.setZoomFactor(self.view_settings.value("zoom", 1.0, type=float))
        content = QWidget()
        self.column = QVBoxLayout(content)
        self.column.setContentsMargins(0, 0, 0, 0)
        self.column.setSpacing(0)
        self.column.addWidget(self.view, 1)
        self.setCentralWidget(content)
        self.printing = Printing(self, self.view)
        self.frame = None if options["framed"] else Frame(self)

    def handle_loaded(self):
        if self.frame:
            # The widget that receives mouse events exists only when a page is loaded, and some pages replace it.
            self.view.focusProxy().installEventFilter(self.frame)
        self.connection.send(event="loaded")

    def find_permission(self, name):
        kind = next(kind for kind, other in PERMISSIONS.items() if other == name)
        return self.profile.queryPermission(QUrl(self.origin), kind)

    def reset_permissions(self):
        for name in PERMISSIONS.values():
            self.find_permission(name).reset()

    def request_permission(self, permission):
        # The object is deleted when this returns, but the user's answer takes longer. So this keeps a copy.
        permission = QWebEnginePermission(permission)
        name = PERMISSIONS.get(permission.permissionType(), "other")
        is_page = origin_of(self.page.url()) == self.origin
        values = {"permission": name, "origin": origin_of(permission.origin()), "isPage": is_page}
        self.connection.request("permission", lambda is_granted: self.set_permission(permission, is_granted), **values)

    def set_permission(self, permission, is_granted):
        if is_granted:
            permission.grant()
            return
        permission.deny()
        # Otherwise the browser would remember the refusal, and the user wouldn't be asked again.
        permission.reset()

    def notify(self, notification):
        notification.show()
        self.notifications.show(notification)

    def reload(self):
        self.page.triggerAction(QWebEnginePage.WebAction.Reload)

    def download(self, download):
        url = address_of(download.url())
        if download.page() is self.page and self.connection.request_and_wait("download", url=url):
            self.downloads.save(download)
        else:
            download.cancel()

    def zoom_to(self, factor):
        self.view.setZoomFactor(factor)
        self.view_settings.setValue("zoom", self.view.zoomFactor())

    def handle_full_screen_request(self, request):
        request.accept()
        if request.toggleOn() != self.isFullScreen():
            self.toggle_full_screen()

    def toggle_full_screen(self):
        self.setWindowState(self.windowState() ^ Qt.WindowState.WindowFullScreen)

    def toggle_maximized(self):
        if self.isMaximized():
            self.showNormal()
        else:
            self.showMaximized()

    def changeEvent(self, event):
        super().changeEvent(event)
        if event.type() == event.Type.WindowStateChange:
            self.connection.send(event="fullScreen", on=self.isFullScreen())

    def closeEvent(self, event):
        event.ignore()
        self.connection.send(event="closing")

    def handle_closed(self):
        self.hide()
        self.connection.send(event="closed")

    def bring_forward(self):
        self.setWindowState(self.windowState() & ~Qt.WindowState.WindowMinimized)
        self.show()
        self.raise_()
        self.activateWindow()


class Application(QApplication):
    def event(self, event):
        # The Dock sends this event, and the system at the end of the session.
        if event.type() == QEvent.Type.Quit and shell.window:
            shell.connection.send(event="quit")
            return True
        return super().event(event)


class Shell:
    def __init__(self):
        self.connection = Connection(self.handle)
        self.window = None
        self.actions = []

    def handle(self, message):
        result = getattr(self, f"do_{message['do']}")(**message.get("with", {}))
        if "ask" in message and message["do"] != "ask":
            self.connection.send(reply=message["ask"], value=result)

    def do_open(self, **options):
        self.window = Window(self.connection, options)

    def do_load(self, url):
        self.window.page.load(QUrl(url))

    def do_show(self):
        self.window.bring_forward()

    def do_hide(self):
        self.window.hide()

    def do_close(self):
        self.window.page.triggerAction(QWebEnginePage.WebAction.RequestClose)

    def do_run(self, script):
        self.window.page.runJavaScript(script)

    def do_resetPermissions(self):
        self.window.reset_permissions()

    def do_act(self, action):
        if action == "minimize":
            self.window.showMinimized()
        else:
            self.window.toggle_maximized()

    def do_state(self):
        window = self.window
        return {
            "visible": window.isVisible(),
            "active": window.isVisible() and window.isActiveWindow(),
            "maximized": window.isMaximized(),
        }

    def do_link(self, url):
        QDesktopServices.openUrl(QUrl(url))

    def do_ask(self, id, question):
        parent = self.window if self.window and self.window.isVisible() else None
        is_unsolicited = question.get("isUnsolicited", False)

        def reply(answer):
            self.connection.send(reply=id, value=answer)
            # Clicking the button has taken the keyboard focus from the page.
            parent.view.setFocus()

        if parent and is_unsolicited:
            parent.column.addWidget(Notice(question, reply))
            return
        box = QMessageBox(parent)
        box.setIcon(ICONS[question.get("kind", "question")])
        box.setWindowTitle(question["title"])
        box.setText(question["message"])
        box.setInformativeText(question.get("detail") or "")
        box.setTextFormat(Qt.TextFormat.PlainText)
        buttons = [box.addButton(text, QMessageBox.ButtonRole.ActionRole) for text in question["buttons"]]
        # Some desktops give a new window the keyboard focus anyway. Then the next key must do no harm.
        box.setDefaultButton(buttons[question.get("cancelButton" if is_unsolicited else "defaultButton", 0)])
        box.setEscapeButton(buttons[question.get("cancelButton", 0)])
        checkbox = QCheckBox(question["checkbox"], box) if "checkbox" in question else None
        if checkbox:
            checkbox.setChecked(True)
            box.setCheckBox(checkbox)

        def handle_finished():
            is_checked = checkbox is not None and checkbox.isChecked()
            answer = {"button": buttons.index(box.clickedButton()), "checked": is_checked}
            self.connection.send(reply=id, value=answer)
            box.deleteLater()

        box.finished.connect(handle_finished)
        if is_unsolicited:
            box.setModal(False)
            box.setAttribute(Qt.WidgetAttribute.WA_ShowWithoutActivating)
            box.show()
        else:
            box.open()

    def do_menu(self, items):
        for action in self.actions:
            self.window.removeAction(action)
        # The browser handles copying and other editing commands itself.
        supported = [item for item in items if item["kind"] == "action" or item["role"] in ROLES]
        self.actions = [self.create_action(item, self.window) for item in supported]
        self.window.addActions(self.actions)

    def do_tray(self, tooltip, items):
        menu = QMenu()
        for item in items:
            if item["kind"] == "separator":
                menu.addSeparator()
            else:
                menu.addAction(self.create_action(item, menu))
        tray.setToolTip(tooltip)
        tray.setContextMenu(menu)
        self.menu = menu
        # Even if the desktop has no tray yet: at the start of a session, the panel can start after the application.
        tray.show()

    def do_hasTray(self):
        return QSystemTrayIcon.isSystemTrayAvailable()

    def create_action(self, item, parent):
        if item["kind"] == "role":
            label, shortcut, run = ROLES[item["role"]]
            action = QAction(label, parent)
            action.setShortcuts(QKeySequence.listFromString(shortcut))
            action.triggered.connect(lambda: run(self.window))
            return action
        action = QAction(item["label"], parent)
        if item.get("shortcut") and parent is self.window:
            action.setShortcut(QKeySequence(item["shortcut"]))
        if "checked" in item:
            action.setCheckable(True)
            action.setChecked(item["checked"])
        action.triggered.connect(lambda checked: self.connection.send(event="menu", id=item["id"], checked=checked))
        return action


def address_of(url):
    """Returns the URL in its encoded form. `toString` would decode spaces, for example."""
    return bytes(url.toEncoded()).decode()


def origin_of(url):
    port = f":{url.port()}" if url.port() > 0 else ""
    return f"{url.scheme()}://{url.host()}{port}"


def application_icon():
    return QIcon(os.environ["TAVRO_ICON"])


# The desktop finds the window's menu entry by this name.
app = Application(["tavro", *sys.argv[1:]])
app.setApplicationName("Tavro")
app.setDesktopFileName("tavro")
app.setWindowIcon(application_icon())
app.styleHints().setColorScheme(Qt.ColorScheme.Dark)
# Some desktops ignore the dark color scheme.
app.setPalette(QPalette(QColor("#24384a"), QColor("#12222f")))
app.setQuitOnLastWindowClosed(False)
# When the Tab key leads from the page to a notice, Qt doesn't notice that it was a key, and would hide the focus frame.
app.focusChanged.connect(lambda _, now: now and now.window().setAttribute(Qt.WidgetAttribute.WA_KeyboardFocusChange))
tray = QSystemTrayIcon(application_icon())
shell = Shell()
tray.activated.connect(
    lambda reason: reason == QSystemTrayIcon.ActivationReason.Trigger and shell.connection.send(event="tray")
)
shell.connection.send(event="ready")
status = app.exec()
# The browser saves its last cookies only if the view, the page and the profile are deleted in this order.
tray.hide()
if shell.window:
    for part in (shell.window.view, shell.window.page, shell.window.profile):
        shiboken6.delete(part)
shiboken6.delete(app)
os._exit(status)
