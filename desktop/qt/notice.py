"""Shows questions that appear without an action of the user."""

from PySide6.QtCore import Qt
from PySide6.QtGui import QAccessible, QAccessibleAnnouncementEvent
from PySide6.QtWidgets import QFrame, QHBoxLayout, QLabel, QPushButton


class Notice(QFrame):
    """A bar below the page. A dialog would take the keyboard focus, and the user's next key would answer it."""

    def __init__(self, question, on_answer):
        super().__init__()
        self.on_answer = on_answer
        self.setAccessibleName(question["title"])
        row = QHBoxLayout(self)
        self.text = QLabel(" ".join(filter(None, [question["message"], question.get("detail")])))
        self.text.setTextFormat(Qt.TextFormat.PlainText)
        self.text.setWordWrap(True)
        row.addWidget(self.text, 1)
        for index, label in enumerate(question["buttons"]):
            button = QPushButton(label)
            button.clicked.connect(lambda _, index=index: self.answer(index))
            row.addWidget(button)

    def showEvent(self, event):
        super().showEvent(event)
        # Screen readers read what gets the keyboard focus, which the notice doesn't.
        QAccessible.updateAccessibility(QAccessibleAnnouncementEvent(self, self.text.text()))

    def answer(self, button):
        self.on_answer({"button": button, "checked": False})
        self.deleteLater()
