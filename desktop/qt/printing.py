"""Prints the page, and the messages that it shows in frames."""

import json
import re

from PySide6.QtCore import QMarginsF, QObject
from PySide6.QtGui import QPageLayout
from PySide6.QtPrintSupport import QPrintDialog, QPrinter
from PySide6.QtWebEngineCore import QWebEnginePage, QWebEngineProfile, QWebEngineScript, QWebEngineSettings
from PySide6.QtWebEngineWidgets import QWebEngineView

MARGIN_MM = 16
# Qt sends each page to the printer as an image, which would be blurred at the resolution of a screen.
DOTS_PER_INCH = 300
# Characters that aren't allowed in file names on some system.
FORBIDDEN_CHARACTERS = re.compile(r'[\s\\/:*?"<>|\x00-\x1f]+')
MAX_NAME_LENGTH = 80
# The application's own scripts run in this world, even though JavaScript is disabled for messages.
WORLD = QWebEngineScript.ScriptWorldId.ApplicationWorld.value


class Printing(QObject):
    def __init__(self, window, view):
        super().__init__(window)
        self.window = window
        # This profile stores nothing, and doesn't have the cookies of the sign-in.
        self.profile = QWebEngineProfile(self)
        # The messages that are being printed. While a long one is printed, the user can already print the next.
        self.views = set()
        view.page().printRequested.connect(lambda: self.print(view, view.title()))
        view.page().printRequestedByFrame.connect(self.print_frame)

    def print(self, view, title):
        """Returns False if the user cancels."""
        printer = QPrinter()
        printer.setResolution(DOTS_PER_INCH)
        # This is also the name of a PDF file.
        printer.setDocName(FORBIDDEN_CHARACTERS.sub(" ", title)[:MAX_NAME_LENGTH].strip(" ."))
        printer.setPageMargins(QMarginsF(MARGIN_MM, MARGIN_MM, MARGIN_MM, MARGIN_MM), QPageLayout.Unit.Millimeter)
        if not QPrintDialog(printer, self.window).exec():
            return False
        if printer.outputFormat() == QPrinter.OutputFormat.PdfFormat:
            # `print` would write images to the PDF file, in which text can't be searched or copied.
            view.printToPdf(printer.outputFileName(), printer.pageLayout(), printer.pageRanges())
            return True
        # Keeps the printer from being garbage collected while the view prints.
        view.printFinished.connect(lambda _: printer)
        view.print(printer)
        return True

    def print_frame(self, frame):
        """Qt prints only whole pages, so the content of the frame is copied to a page."""
        frame.runJavaScript("document.documentElement.outerHTML", WORLD, self.print_document)

    def print_document(self, html):
        view = QWebEngineView()
        self.views.add(view)
        page = QWebEnginePage(self.profile, view)
        page.settings().setAttribute(QWebEngineSettings.WebAttribute.JavascriptEnabled, False)
        view.setPage(page)

        def end():
            self.views.discard(view)
            view.deleteLater()

        view.printFinished.connect(end)
        view.pdfPrintingFinished.connect(end)
        # `setHtml` uses a data URL, and its length is limited.
        write = f"document.open(); document.write({json.dumps('<!doctype html>' + html)}); document.close(); document.title"
        page.runJavaScript(write, WORLD, lambda title: self.print(view, title) or end())
