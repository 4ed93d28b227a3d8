"""Draws the application's window, its dialogs and its icon beside the clock.

What is shown and allowed is decided by the program that started this one: each line that comes in is a command or an
answer, each line that goes out an event, a question or an answer.
"""

import json
import os
import sys

import shiboken6
from PySide6.QtCore import QEvent, QEventLoop, QSettings, QSize, QSocketNotifier, QTimer, QUrl, Qt
from PySide6.QtGui import QAction, QColor, QDesktopServices, QIcon, QKeySequence, QPalette
from PySide6.QtWebEngineCore import (
    QWebEngineFileSystemAccessRequest,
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
from surroundings import Notifications

ICONS = {
    "question": QMessageBox.Icon.Question,
    "information": QMessageBox.Icon.Information,
    "error": QMessageBox.Icon.Critical,
}

PERMISSIONS = {
    QWebEnginePermission.PermissionType.Notifications: "notifications",
    QWebEnginePermission.PermissionType.Geolocation: "geolocation",
}

# What the system may draw above the window.
FRAME = 40

# Milliseconds: a page that fails again and again must not keep the computer busy.
AFTER_CRASH = 1000

ROLES = {
    "reload": ("Reload", "Ctrl+R", lambda window: window.reload()),
    "resetZoom": ("Actual Size", "Ctrl+0", lambda window: window.zoom_to(1)),
    "zoomIn": ("Zoom In", "Ctrl++; Ctrl+=", lambda window: window.zoom_to(window.view.zoomFactor() * 1.1)),
    "zoomOut": ("Zoom Out", "Ctrl+-", lambda window: window.zoom_to(window.view.zoomFactor() / 1.1)),
    "fullScreen": ("Toggle Full Screen", "F11", lambda window: window.toggle_full_screen()),
}


class Line:
    """The way to the program that decides."""

    def __init__(self, handle):
        self.handle = handle
        self.waiting = {}
        self.asked = 0
        self.rest = b""
        # The browser for links inherits what looks like the terminal, and many write there or read from it.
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
        *lines, self.rest = (self.rest + data).split(b"\n")
        for line in lines:
            message = json.loads(line)
            if "reply" in message:
                self.waiting.pop(message["reply"])(message.get("value"))
            else:
                self.handle(message)

    def tell(self, **message):
        self.outgoing.write(json.dumps(message) + "\n")
        self.outgoing.flush()

    def ask(self, event, answered, **values):
        self.asked += 1
        self.waiting[self.asked] = answered
        self.tell(event=event, ask=self.asked, **values)

    def wait(self, event, **values):
        """For questions that the browser wants answered at once. Everything else goes on meanwhile."""
        loop = QEventLoop()
        answer = []
        self.ask(event, lambda value: (answer.append(value), loop.quit()), **values)
        if not answer:
            loop.exec()
        return answer[0] if answer else None


class Header(QWebEngineUrlRequestInterceptor):
    """Proves the window to the application's own server, and to nobody else."""

    def __init__(self, origin, name, value):
        super().__init__()
        self.origin = origin
        self.name = name.lower().encode()
        self.value = value.encode()

    def interceptRequest(self, info):
        if origin_of(info.requestUrl()) == self.origin:
            info.setHttpHeader(self.name, self.value)
        elif any(bytes(name).lower() == self.name for name in info.httpHeaders()):
            # It could be emptied, but not taken out.
            info.block(True)


class Page(QWebEnginePage):
    def __init__(self, window, profile):
        super().__init__(profile, window)
        self.window = window

    def acceptNavigationRequest(self, url, kind, is_main_frame):
        # The side button of a mouse would lead from the mail to the first screen. What the page opens it can still close.
        if is_main_frame and kind == QWebEnginePage.NavigationType.NavigationTypeBackForward:
            return False
        if not is_main_frame or origin_of(url) == self.window.origin:
            return True
        if kind != QWebEnginePage.NavigationType.NavigationTypeRedirect:
            self.window.line.tell(event="link", url=address_of(url))
        return False

    def javaScriptConfirm(self, origin, message):
        return bool(self.window.line.wait("leaving"))


class Window(QMainWindow):
    def __init__(self, line, options):
        super().__init__()
        self.line = line
        self.origin = options["origin"]
        self.downloads = Downloads(self, line.tell)
        self.setStatusBar(self.downloads)
        self.notifications = Notifications(tray)
        self.setWindowTitle("Tavro")
        self.resize(QSize(1360, 940).boundedTo(self.screen().availableSize() - QSize(0, FRAME)))
        self.setMinimumSize(360, 560)
        if not options["framed"]:
            self.setWindowFlag(Qt.WindowType.FramelessWindowHint)

        # The profile has to outlive the page.
        self.profile = QWebEngineProfile("tavro", QApplication.instance())
        self.profile.setPersistentStoragePath(options["storage"])
        self.profile.setCachePath(os.path.join(options["storage"], "cache"))
        self.profile.setHttpUserAgent(f"{self.profile.httpUserAgent()} TavroDesktop/1")
        self.profile.setPersistentPermissionsPolicy(QWebEngineProfile.PersistentPermissionsPolicy.StoreInMemory)
        self.header = Header(self.origin, *options["header"])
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
        self.page.newWindowRequested.connect(lambda request: line.tell(event="link", url=address_of(request.requestedUrl())))
        self.page.permissionRequested.connect(self.permission)
        self.page.fileSystemAccessRequested.connect(self.folder)
        self.page.fullScreenRequested.connect(self.full_screen_requested)
        self.page.windowCloseRequested.connect(self.closed)
        self.page.loadFinished.connect(self.loaded)
        self.page.renderProcessTerminated.connect(lambda *_: QTimer.singleShot(AFTER_CRASH, self.page, self.reload))
        for name in options["granted"]:
            self.permission_named(name).grant()

        self.view = QWebEngineView(self)
        self.view.setPage(self.page)
        # Who needs larger letters needs them every day.
        self.kept = QSettings(os.path.join(options["storage"], "view.ini"), QSettings.Format.IniFormat)
        self.view.setZoomFactor(self.kept.value("zoom", 1.0, type=float))
        content = QWidget()
        self.column = QVBoxLayout(content)
        self.column.setContentsMargins(0, 0, 0, 0)
        self.column.setSpacing(0)
        self.column.addWidget(self.view, 1)
        self.setCentralWidget(content)
        self.printing = Printing(self, self.view)
        self.frame = None if options["framed"] else Frame(self)

    def loaded(self):
        if self.frame:
            # What takes the mouse is there once a page is, and changes with some.
            self.view.focusProxy().installEventFilter(self.frame)
        self.line.tell(event="loaded")

    def permission_named(self, name):
        kind = next(kind for kind, own in PERMISSIONS.items() if own == name)
        return self.profile.queryPermission(QUrl(self.origin), kind)

    def reset_permissions(self):
        for name in PERMISSIONS.values():
            self.permission_named(name).reset()

    def permission(self, permission):
        # What the signal brings ends with it, and the user takes longer.
        permission = QWebEnginePermission(permission)
        name = PERMISSIONS.get(permission.permissionType(), "other")
        is_page = origin_of(self.page.url()) == self.origin
        values = {"permission": name, "origin": origin_of(permission.origin()), "isPage": is_page}
        self.line.ask("permission", lambda granted: self.answer(permission, granted), **values)

    def answer(self, permission, granted):
        if granted:
            permission.grant()
            return
        permission.deny()
        # The browser would remember that, and the next request is to be asked about again.
        permission.reset()

    def folder(self, request):
        """The user has picked it already; a refusal would look as if nobody had."""
        is_read = request.accessFlags() == QWebEngineFileSystemAccessRequest.AccessFlag.Read
        if is_read and origin_of(request.origin()) == self.origin:
            request.accept()
        else:
            request.reject()

    def notify(self, notification):
        notification.show()
        self.notifications.show(notification)

    def reload(self):
        self.page.triggerAction(QWebEnginePage.WebAction.Reload)

    def download(self, download):
        if download.page() is not self.page or not self.line.wait("download", url=address_of(download.url())):
            download.cancel()
        else:
            self.downloads.save(download)

    def zoom_to(self, factor):
        self.view.setZoomFactor(factor)
        self.kept.setValue("zoom", self.view.zoomFactor())

    def full_screen_requested(self, request):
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
            self.line.tell(event="fullScreen", on=self.isFullScreen())

    def closeEvent(self, event):
        event.ignore()
        self.line.tell(event="closing")

    def closed(self):
        self.hide()
        self.line.tell(event="closed")

    def bring_forward(self):
        self.setWindowState(self.windowState() & ~Qt.WindowState.WindowMinimized)
        self.show()
        self.raise_()
        self.activateWindow()


class Application(QApplication):
    def event(self, event):
        # From the Dock, or at the end of the session.
        if event.type() == QEvent.Type.Quit and shell.window:
            shell.line.tell(event="quit")
            return True
        return super().event(event)


class Shell:
    def __init__(self):
        self.line = Line(self.handle)
        self.window = None
        self.actions = []

    def handle(self, message):
        answer = getattr(self, f"do_{message['do']}")(**message.get("with", {}))
        if "ask" in message and message["do"] != "ask":
            self.line.tell(reply=message["ask"], value=answer)

    def do_open(self, **options):
        self.window = Window(self.line, options)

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
        is_unasked = question.get("isUnasked", False)

        def answered(answer):
            self.line.tell(reply=id, value=answer)
            # The button took the keyboard from what was being written.
            parent.view.setFocus()

        if parent and is_unasked:
            parent.column.addWidget(Notice(question, answered))
            return
        box = QMessageBox(parent)
        box.setIcon(ICONS[question.get("kind", "question")])
        box.setWindowTitle(question["title"])
        box.setText(question["message"])
        box.setInformativeText(question.get("detail") or "")
        box.setTextFormat(Qt.TextFormat.PlainText)
        buttons = [box.addButton(text, QMessageBox.ButtonRole.ActionRole) for text in question["buttons"]]
        # Not every system leaves the keyboard to whoever is typing elsewhere.
        box.setDefaultButton(buttons[question.get("escape" if is_unasked else "chosen", 0)])
        box.setEscapeButton(buttons[question.get("escape", 0)])
        check = QCheckBox(question["check"], box) if "check" in question else None
        if check:
            check.setChecked(True)
            box.setCheckBox(check)

        def done():
            answer = {"button": buttons.index(box.clickedButton()), "checked": check is not None and check.isChecked()}
            self.line.tell(reply=id, value=answer)
            box.deleteLater()

        box.finished.connect(done)
        if is_unasked:
            box.setModal(False)
            box.setAttribute(Qt.WidgetAttribute.WA_ShowWithoutActivating)
            box.show()
        else:
            box.open()

    def do_menu(self, items):
        for action in self.actions:
            self.window.removeAction(action)
        # The browser sees to copying and the like by itself.
        known = [item for item in items if item["kind"] == "action" or item["role"] in ROLES]
        self.actions = [self.action(item, self.window) for item in known]
        self.window.addActions(self.actions)

    def do_tray(self, tooltip, items):
        menu = QMenu()
        for item in items:
            if item["kind"] == "separator":
                menu.addSeparator()
            else:
                menu.addAction(self.action(item, menu))
        tray.setToolTip(tooltip)
        tray.setContextMenu(menu)
        self.menu = menu
        # Also where there is no place for it yet: at the start of a session the panel comes later.
        tray.show()

    def do_hasTray(self):
        return QSystemTrayIcon.isSystemTrayAvailable()

    def action(self, item, parent):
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
        action.triggered.connect(lambda checked: self.line.tell(event="menu", id=item["id"], checked=checked))
        return action


def address_of(url):
    """As it is written in links: shown to people, a URL has its blanks back."""
    return bytes(url.toEncoded()).decode()


def origin_of(url):
    port = f":{url.port()}" if url.port() > 0 else ""
    return f"{url.scheme()}://{url.host()}{port}"


def application_icon():
    return QIcon(os.environ["TAVRO_ICON"])


# The window is known by that name, as in the menu.
app = Application(["tavro", *sys.argv[1:]])
app.setApplicationName("Tavro")
app.setDesktopFileName("tavro")
app.setWindowIcon(application_icon())
app.styleHints().setColorScheme(Qt.ColorScheme.Dark)
# Not every desktop has dark dialogs of its own.
app.setPalette(QPalette(QColor("#24384a"), QColor("#12222f")))
app.setQuitOnLastWindowClosed(False)
# The page hands the keyboard on to a button below it without saying that it was by a key: the button would not show it.
app.focusChanged.connect(lambda _, now: now and now.window().setAttribute(Qt.WidgetAttribute.WA_KeyboardFocusChange))
tray = QSystemTrayIcon(application_icon())
shell = Shell()
tray.activated.connect(
    lambda reason: reason == QSystemTrayIcon.ActivationReason.Trigger and shell.line.tell(event="tray")
)
shell.line.tell(event="ready")
status = app.exec()
# The browser writes its last cookies when it goes in good order: the page, its profile, and then all of it.
tray.hide()
if shell.window:
    for part in (shell.window.view, shell.window.page, shell.window.profile):
        shiboken6.delete(part)
shiboken6.delete(app)
os._exit(status)
