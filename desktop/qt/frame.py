"""Moves and resizes a window that has no frame of the system."""

from PySide6.QtCore import QEvent, QObject, QSize, Qt
from PySide6.QtWidgets import QApplication

# The title bar that the page draws: the width of its three buttons, and its height.
TITLE_BAR = QSize(3 * 46, 36)
# Within this distance from an edge, in pixels, the mouse resizes the window.
BORDER_WIDTH = 5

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
    """Lets the user move the window by its title bar, and resize it by its edges."""

    def __init__(self, window):
        super().__init__(window)
        self.window = window
        self.is_title_bar_pressed = False
        self.edge = NO_EDGE

    def eventFilter(self, view, event):
        kind = event.type()
        if kind == QEvent.Type.Leave:
            self.show_cursor(NO_EDGE)
        elif kind == QEvent.Type.MouseMove:
            return self.handle_move(view, event)
        elif kind == QEvent.Type.MouseButtonRelease:
            self.is_title_bar_pressed = False
        elif kind in (QEvent.Type.MouseButtonPress, QEvent.Type.MouseButtonDblClick):
            return event.button() == Qt.MouseButton.LeftButton and self.handle_press(view, event)
        return False

    def handle_move(self, view, event):
        if self.is_title_bar_pressed:
            self.is_title_bar_pressed = False
            self.window.windowHandle().startSystemMove()
            return True
        if event.buttons() == Qt.MouseButton.NoButton:
            self.show_cursor(self.edge_at(view, event.position()))
        return False

    def handle_press(self, view, event):
        edge = self.edge_at(view, event.position())
        if edge != NO_EDGE:
            self.window.windowHandle().startSystemResize(edge)
        elif not self.is_in_title_bar(view, event.position()):
            return False
        elif event.type() == QEvent.Type.MouseButtonDblClick:
            self.window.toggle_maximized()
        else:
            self.is_title_bar_pressed = True
        return True

    def show_cursor(self, edge):
        """Shows the cursor for resizing at an edge. Everywhere else, the page determines the cursor."""
        if edge == self.edge:
            return
        if self.edge != NO_EDGE:
            QApplication.restoreOverrideCursor()
        if edge != NO_EDGE:
            QApplication.setOverrideCursor(CURSORS[edge])
        self.edge = edge

    def edge_at(self, view, position):
        if self.window.isMaximized() or self.window.isFullScreen():
            return NO_EDGE
        x, y = position.x(), position.y()
        horizontal = LEFT if x < BORDER_WIDTH else RIGHT if x >= view.width() - BORDER_WIDTH else NO_EDGE
        vertical = TOP if y < BORDER_WIDTH else BOTTOM if y >= view.height() - BORDER_WIDTH else NO_EDGE
        return horizontal | vertical

    def is_in_title_bar(self, view, position):
        size = TITLE_BAR * self.window.view.zoomFactor()
        is_inside = position.y() < size.height() and position.x() < view.width() - size.width()
        return is_inside and not self.window.isFullScreen()
