"""Saves what the page offers where the user wants it, and shows how far that is."""

import os

from PySide6.QtCore import QTimer
from PySide6.QtWebEngineCore import QWebEngineDownloadRequest
from PySide6.QtWidgets import QFileDialog, QLabel, QPushButton, QStatusBar

from surroundings import show_progress

# Milliseconds: most are done before anybody could look.
UNSEEN = 1000


class Downloads(QStatusBar):
    """Stands below the page while something is saved."""

    def __init__(self, window, tell):
        super().__init__(window)
        self.tell = tell
        self.running = []
        self.label = QLabel()
        self.addWidget(self.label, 1)
        cancel = QPushButton("Cancel download")
        cancel.clicked.connect(self.cancel)
        self.addPermanentWidget(cancel)
        self.setSizeGripEnabled(False)
        self.setContentsMargins(12, 2, 12, 2)
        self.hide()

    def save(self, download):
        folder = os.path.join(download.downloadDirectory(), download.downloadFileName())
        path, _ = QFileDialog.getSaveFileName(self.window(), "Save from Tavro", folder)
        if not path:
            download.cancel()
            return
        download.setDownloadDirectory(os.path.dirname(path))
        download.setDownloadFileName(os.path.basename(path))
        self.running.append(download)
        download.receivedBytesChanged.connect(self.show_running)
        download.isFinishedChanged.connect(lambda: self.ended(download))
        download.accept()
        self.changed()
        QTimer.singleShot(UNSEEN, self, lambda: self.setVisible(len(self.running) > 0))

    def cancel(self):
        for download in list(self.running):
            download.cancel()

    def ended(self, download):
        self.running.remove(download)
        self.changed()
        if not self.running:
            self.hide()
        if download.state() == QWebEngineDownloadRequest.DownloadState.DownloadInterrupted:
            self.tell(event="downloadFailed")

    def changed(self):
        self.tell(event="downloads", running=len(self.running))
        self.show_running()

    def show_running(self):
        received = sum(download.receivedBytes() for download in self.running)
        total = sum(download.totalBytes() for download in self.running)
        part = received / total if total > 0 else 0
        show_progress(part, len(self.running) > 0)
        names = ", ".join(download.downloadFileName() for download in self.running)
        self.label.setText(f"Saving {names}: {part:.0%}" if total > 0 else f"Saving {names}")
