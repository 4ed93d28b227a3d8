"""Prints the page, and the letters that it shows in frames of their own."""

import json
import re

from PySide6.QtCore import QMarginsF, QObject
from PySide6.QtGui import QPageLayout
from PySide6.QtPrintSupport import QPrintDialog, QPrinter
from PySide6.QtWebEngineCore import QWebEnginePage, QWebEngineProfile, QWebEngineScript, QWebEngineSettings
from PySide6.QtWebEngineWidgets import QWebEngineView

# Millimeters.
MARGIN = 16
# Dots per inch: printers get pictures of the pages, which look fuzzy with as few as a screen has.
RESOLUTION = 300
# What stands in no name of a file, on any system.
NO_NAME = re.compile(r'[\s\\/:*?"<>|\x00-\x1f]+')
LONGEST_NAME = 80
# Scripts that run there are the application's own: those of the letter are off.
WORLD = QWebEngineScript.ScriptWorldId.ApplicationWorld.value


class Printing(QObject):
    def __init__(self, window, view):
        super().__init__(window)
        self.window = window
        # It keeps nothing, and knows nobody's sign-in.
        self.profile = QWebEngineProfile(self)
        # Those that are on their way: the next letter can follow before a long one is done.
        self.copies = set()
        view.page().printRequested.connect(lambda: self.print(view, view.title()))
        view.page().printRequestedByFrame.connect(self.print_frame)

    def print(self, view, title):
        """Gives whether something goes to the printer."""
        printer = QPrinter()
        printer.setResolution(RESOLUTION)
        # A PDF gets it as its name.
        printer.setDocName(NO_NAME.sub(" ", title)[:LONGEST_NAME].strip(" ."))
        printer.setPageMargins(QMarginsF(MARGIN, MARGIN, MARGIN, MARGIN), QPageLayout.Unit.Millimeter)
        if not QPrintDialog(printer, self.window).exec():
            return False
        if printer.outputFormat() == QPrinter.OutputFormat.PdfFormat:
            # With its text, which people search and copy there.
            view.printToPdf(printer.outputFileName(), printer.pageLayout(), printer.pageRanges())
            return True
        # It has to outlive this, as long as its view.
        view.printFinished.connect(lambda _: printer)
        view.print(printer)
        return True

    def print_frame(self, frame):
        """A view prints only whole pages, so the frame becomes one."""
        frame.runJavaScript("document.documentElement.outerHTML", WORLD, self.print_document)

    def print_document(self, html):
        copy = QWebEngineView()
        self.copies.add(copy)
        page = QWebEnginePage(self.profile, copy)
        page.settings().setAttribute(QWebEngineSettings.WebAttribute.JavascriptEnabled, False)
        copy.setPage(page)

        def end():
            self.copies.discard(copy)
            copy.deleteLater()

        copy.printFinished.connect(end)
        copy.pdfPrintingFinished.connect(end)
        # Too long for an address, in which the browser would take it otherwise.
        write = f"document.open(); document.write({json.dumps('<!doctype html>' + html)}); document.close(); document.title"
        page.runJavaScript(write, WORLD, lambda title: self.print(copy, title) or end())
