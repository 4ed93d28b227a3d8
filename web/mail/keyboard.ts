import { isComposing } from '../lib/is-composing.ts'
import { shortcutKey } from '../lib/shortcut-key.ts'
import type { Navigation, WorkspaceSection } from '../workspace/navigation.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { replyActions } from './actions.ts'
import { printMessage } from './reader/print-message.ts'
import type { MailController } from './store/mail-controller.ts'
import {
  closeMessage,
  cycleWorkspaceFocus,
  focusedRowId,
  focusReader,
  focusSelectedRow,
  KEYBOARD_FOCUS,
} from './workspace-focus.ts'

/** Elements in which letter keys have a meaning: in a list, they select an option. */
const TEXT_INPUT = 'input:not([type="checkbox"]), textarea, select, [contenteditable="true"], [contenteditable=""]'

/** Adds the keyboard shortcuts of the page. Returns a function that removes them. */
export function mailKeyboardShortcuts(workspace: Workspace, read: () => MailController): () => void {
  const handleKey = (event: KeyboardEvent) => {
    const mail = read()
    if (event.defaultPrevented || workspace.navigation.state.isComposing || isInDialog(event)) return
    if (runShortcut(workspace, mail, event)) event.preventDefault()
  }
  document.addEventListener('keydown', handleKey)
  return () => document.removeEventListener('keydown', handleKey)
}

/** Returns true if the key was handled. */
function runShortcut(workspace: Workspace, mail: MailController, event: KeyboardEvent): boolean {
  const { shiftKey, ctrlKey, metaKey, altKey } = event
  const key = shortcutKey(event)
  const inMail = mail.isShown
  const target = event.target instanceof Element ? event.target : document.body
  const command = ctrlKey || metaKey
  if (key === 'F6' && !command && !altKey) return inMail && cycleWorkspaceFocus(shiftKey)
  if (command && key.toLowerCase() === 'z' && !shiftKey && !altKey) {
    if (target.closest(TEXT_INPUT)) return false
    if (inMail) undoLastChange(workspace)
    // Otherwise, Chromium would undo the last text input on the page, such as a search or half a reply.
    return true
  }
  if (command && key.toLowerCase() === 'p' && !shiftKey && !altKey) return inMail && printOpenMessage(mail)
  if (command || altKey || isComposing(event) || target.closest(TEXT_INPUT)) return false
  if (key === 'Escape') {
    goBack(workspace.navigation, mail)
    return false
  }
  if (key === '/') return focusSearch(workspace.navigation.state.section, mail)
  if (key === 'c') return run(workspace.commands.state.compose)
  if (!inMail) return false
  if (key === 'j') return openNeighbor(mail, 1)
  if (key === 'k') return openNeighbor(mail, -1)
  const action = Object.values(replyActions(mail)).find((one) => one.key?.toLowerCase() === key)
  if (!action) return false
  const focusedRow = focusedRowId()
  if (focusedRow !== undefined && focusedRow !== mail.selected) {
    // The user sees this row as the current message, so the reply must not go to the sender of the open one.
    mail.select(focusedRow)
    return true
  }
  return action.allowed && !mail.actionBusy && run(action.run)
}

/**
 * Waits for running changes, because the notice offers to undo a change only when the mail server has confirmed it.
 * Until then, it still offers the one before.
 */
function undoLastChange(workspace: Workspace, hasWaited = false): void {
  const { changes, notices } = workspace
  if (!changes.isBusy()) {
    // After an error, the notice is about an earlier change.
    const hasFailed = hasWaited && notices.state.error !== ''
    if (!hasFailed) notices.state.undo?.run()
    return
  }
  const unsubscribe = changes.subscribe(() => {
    if (changes.isBusy()) return
    unsubscribe()
    // The notice appears right after the change has finished.
    setTimeout(() => undoLastChange(workspace, true))
  })
}

/**
 * Opens the next or previous message. Its row takes the focus, unless the user is reading: then the keys continue to
 * scroll the message.
 */
function openNeighbor(mail: MailController, step: 1 | -1): boolean {
  const reader = mail.readerScroll.current
  if (reader?.contains(document.activeElement)) focusReader(reader)
  else requestAnimationFrame(focusSelectedRow)
  mail.navigate(step, focusedRowId())
  return true
}

/** Restores an expanded reader or, if it isn't expanded, clears the checked rows and closes the message. */
function goBack(navigation: Navigation, mail: MailController): void {
  if (mail.readerExpanded) {
    mail.setReaderExpanded(false)
    return
  }
  mail.clearChecked()
  if (mail.isShown) closeMessage(mail, mail.deselect, KEYBOARD_FOCUS)
  if (navigation.state.isSidebarOpen) navigation.set({ isSidebarOpen: false })
}

function focusSearch(section: WorkspaceSection, { searchInput }: MailController): boolean {
  const fields = [...document.querySelectorAll<HTMLElement>('[aria-keyshortcuts="/"]')]
  const search = section === 'mail' ? searchInput.current : fields.find((field) => field.checkVisibility())
  search?.focus()
  return true
}

/** Otherwise, browsers would print the page, which ends where the message has to be scrolled. */
function printOpenMessage({ message }: MailController): boolean {
  if (message) printMessage(message)
  return message !== undefined
}

/** Returns false if the command is unavailable. */
function run(command: (() => void) | undefined): boolean {
  command?.()
  return command !== undefined
}

function isInDialog(event: KeyboardEvent): boolean {
  const isInside = event.composedPath().some((element) => element instanceof HTMLDialogElement)
  return isInside || document.querySelector('dialog[open]') !== null
}
