"""Asks below the page what comes by itself."""

from PySide6.QtCore import Qt
from PySide6.QtGui import QAccessible, QAccessibleAnnouncementEvent
from PySide6.QtWidgets import QFrame, QHBoxLayout, QLabel, QPushButton


class Notice(QFrame):
    """A window of its own would take the keyboard from whoever is typing, and the next key would answer it."""

    def __init__(self, question, answered):
        super().__init__()
        self.answered = answered
        self.setAccessibleName(question["title"])
        row = QHBoxLayout(self)
        self.text = QLabel(" ".join(filter(None, [question["message"], question.get("detail")])))
        self.text.setTextFormat(Qt.TextFormat.PlainText)
        self.text.setWordWrap(True)
        row.addWidget(self.text, 1)
        for index, name in enumerate(question["buttons"]):
            button = QPushButton(name)
            button.clicked.connect(lambda _, index=index: self.answer(index))
            row.addWidget(button)

    def showEvent(self, event):
        super().showEvent(event)
        # Screen readers follow the keyboard, which stays where it is.
        QAccessible.updateAccessibility(QAccessibleAnnouncementEvent(self, self.text.text()))

    def answer(self, button):
        self.answered({"button": button, "checked": False})
        self.deleteLater()
