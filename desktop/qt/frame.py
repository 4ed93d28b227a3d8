"""Does for a window without a frame what the system does for others."""

from PySide6.QtCore import QEvent, QObject, QSize, Qt
from PySide6.QtWidgets import QApplication

# The strip that the page draws: how high it is, and how wide the buttons in it are.
TITLE_BAR = QSize(3 * 46, 36)
# How near to an edge the mouse takes hold of it.
BORDER = 5

NO_EDGE = Qt.Edge(0)
LEFT, RIGHT, TOP, BOTTOM = Qt.Edge.LeftEdge, Qt.Edge.RightEdge, Qt.Edge.TopEdge, Qt.Edge.BottomEdge
CURSORS = {
    LEFT: Qt.CursorShape.SizeHorCursor,
    RIGHT: Qt.CursorShape.SizeHorCursor,
    TOP: Qt.CursorShape.SizeVerCursor,
    BOTTOM: Qt.CursorShape.SizeVerCursor,
    LEFT | TOP: Qt.CursorShape.SizeFDiagCursor,
    RIGHT | BOTTOM: Qt.CursorShape.SizeFDiagCursor,
    RIGHT | TOP: Qt.CursorShape.SizeBDiagCursor,
    LEFT | BOTTOM: Qt.CursorShape.SizeBDiagCursor,
}


class Frame(QObject):
    """The strip moves the window, its edges resize it."""

    def __init__(self, window):
        super().__init__(window)
        self.window = window
        self.is_held = False
        self.edge = NO_EDGE

    def eventFilter(self, view, event):
        kind = event.type()
        if kind == QEvent.Type.Leave:
            self.point_at(NO_EDGE)
        elif kind == QEvent.Type.MouseMove:
            return self.moved(view, event)
        elif kind == QEvent.Type.MouseButtonRelease:
            self.is_held = False
        elif kind in (QEvent.Type.MouseButtonPress, QEvent.Type.MouseButtonDblClick):
            return event.button() == Qt.MouseButton.LeftButton and self.pressed(view, event)
        return False

    def moved(self, view, event):
        if self.is_held:
            self.is_held = False
            self.window.windowHandle().startSystemMove()
            return True
        if event.buttons() == Qt.MouseButton.NoButton:
            self.point_at(self.edge_at(view, event.position()))
        return False

    def pressed(self, view, event):
        edge = self.edge_at(view, event.position())
        if edge != NO_EDGE:
            self.window.windowHandle().startSystemResize(edge)
        elif not self.is_in_strip(view, event.position()):
            return False
        elif event.type() == QEvent.Type.MouseButtonDblClick:
            self.window.toggle_maximized()
        else:
            self.is_held = True
        return True

    def point_at(self, edge):
        """The page sees to the mouse everywhere else."""
        if edge == self.edge:
            return
        if self.edge != NO_EDGE:
            QApplication.restoreOverrideCursor()
        if edge != NO_EDGE:
            QApplication.setOverrideCursor(CURSORS[edge])
        self.edge = edge

    def edge_at(self, view, place):
        if self.window.isMaximized() or self.window.isFullScreen():
            return NO_EDGE
        across = LEFT if place.x() < BORDER else RIGHT if place.x() >= view.width() - BORDER else NO_EDGE
        along = TOP if place.y() < BORDER else BOTTOM if place.y() >= view.height() - BORDER else NO_EDGE
        return across | along

    def is_in_strip(self, view, place):
        size = TITLE_BAR * self.window.view.zoomFactor()
        return place.y() < size.height() and place.x() < view.width() - size.width() and not self.window.isFullScreen()
