"""Saves downloads, and shows their progress."""

import os
from contextlib import suppress

from PySide6.QtCore import QTimer
from PySide6.QtWebEngineCore import QWebEngineDownloadRequest
from PySide6.QtWidgets import QFileDialog, QLabel, QPushButton, QStatusBar

from desktop_integration import show_launcher_progress

State = QWebEngineDownloadRequest.DownloadState

# The status bar appears after this time, since most downloads are finished sooner.
SHOW_DELAY_MS = 1000


class Downloads(QStatusBar):
    """The status bar below the page, visible while a download is running."""

    def __init__(self, window, send):
        super().__init__(window)
        self.send = send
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
        proposed = os.path.join(download.downloadDirectory(), download.downloadFileName())
        path, _ = QFileDialog.getSaveFileName(self.window(), "Save from Tavro", proposed)
        if not path:
            download.cancel()
            return
        download.setDownloadDirectory(os.path.dirname(path))
        download.setDownloadFileName(os.path.basename(path))
        self.running.append(download)
        download.receivedBytesChanged.connect(self.show_progress)
        # `isFinishedChanged` isn't emitted for a full disk, since Chromium could continue such a download later.
        download.stateChanged.connect(lambda state: self.handle_state(download, state))
        download.accept()
        self.report_running()
        QTimer.singleShot(SHOW_DELAY_MS, self, lambda: self.setVisible(len(self.running) > 0))

    def cancel(self):
        for download in list(self.running):
            download.cancel()

    def handle_state(self, download, state):
        if state == State.DownloadInProgress or download not in self.running:
            return
        self.running.remove(download)
        self.report_running()
        if not self.running:
            self.hide()
        if state == State.DownloadInterrupted:
            download.cancel()
            self.remove_part(download)
            self.send(event="downloadFailed")

    def remove_part(self, download):
        """Deletes what was saved of an interrupted download, which Chromium keeps."""
        with suppress(OSError):
            os.remove(os.path.join(download.downloadDirectory(), f"{download.downloadFileName()}.download"))

    def report_running(self):
        self.send(event="downloads", running=len(self.running))
        self.show_progress()

    def show_progress(self):
        received = sum(download.receivedBytes() for download in self.running)
        total = sum(download.totalBytes() for download in self.running)
        fraction = received / total if total > 0 else 0
        show_launcher_progress(fraction, len(self.running) > 0)
        names = ", ".join(download.downloadFileName() for download in self.running)
        self.label.setText(f"Saving {names}: {fraction:.0%}" if total > 0 else f"Saving {names}")
