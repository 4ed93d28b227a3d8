import { isComposing } from '../lib/composing.ts'
import type { Navigation, WorkspaceSection } from '../workspace/navigation.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { answerActions } from './actions.ts'
import type { MailController } from './store/record.ts'
import {
  BY_KEY,
  closeMessage,
  cycleWorkspaceFocus,
  focusedRowId,
  focusReader,
  focusSelectedRow,
} from './workspace-focus.ts'

/** Where letters mean something already: a list finds its options by them. */
const TYPING = 'input:not([type="checkbox"]), textarea, select, [contenteditable="true"], [contenteditable=""]'

/** The shortcuts of the page; the result ends them. They act on the state of the moment. */
export function mailKeyboardShortcuts(workspace: Workspace, read: () => MailController): () => void {
  const press = (event: KeyboardEvent) => {
    const mail = read()
    if (event.defaultPrevented || workspace.navigation.state.composing || inDialog(event)) return
    if (runShortcut(workspace, mail, event)) event.preventDefault()
  }
  document.addEventListener('keydown', press)
  return () => document.removeEventListener('keydown', press)
}

/** True when the key was used up. */
function runShortcut(workspace: Workspace, mail: MailController, event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event
  const inMail = mail.isShown
  const target = event.target instanceof Element ? event.target : document.body
  const command = ctrlKey || metaKey
  if (key === 'F6' && !command && !altKey) return inMail && cycleWorkspaceFocus(shiftKey)
  if (command && key.toLowerCase() === 'z' && !shiftKey && !altKey) {
    const { undo } = workspace.notices.state
    if (target.closest(TYPING)) return false
    if (inMail && !mail.actionBusy) undo?.run()
    // Else Chromium would take back what was typed last, wherever that was: a search, half an answer.
    return true
  }
  if (command || altKey || isComposing(event) || target.closest(TYPING)) return false
  if (key === 'Escape') {
    leave(workspace.navigation, mail)
    return false
  }
  if (key === '/') return focusSearch(workspace.navigation.state.section, mail)
  if (key === 'c') return run(workspace.handOvers.state.write)
  if (!inMail) return false
  if (key === 'j') return walk(mail, 1)
  if (key === 'k') return walk(mail, -1)
  const action = Object.values(answerActions(mail)).find((one) => one.key?.toLowerCase() === key)
  return action?.allowed === true && !mail.actionBusy && run(action.run)
}

/** Opens the message before or after. Its row takes the focus, unless the user is reading: then the keys go on scrolling. */
function walk(mail: MailController, step: 1 | -1): boolean {
  const reader = mail.readerScroll.current
  if (reader?.contains(document.activeElement)) focusReader(reader)
  else requestAnimationFrame(focusSelectedRow)
  mail.navigate(step, focusedRowId())
  return true
}

/** One step out: a widened reader first, then the checked rows and the open message. */
function leave(navigation: Navigation, mail: MailController): void {
  if (mail.readerExpanded) {
    mail.setReaderExpanded(false)
    return
  }
  mail.clearChecked()
  if (mail.isShown) closeMessage(mail.deselect, BY_KEY)
  if (navigation.state.sidebarShown) navigation.set({ sidebarShown: false })
}

function focusSearch(section: WorkspaceSection, { searchInput }: MailController): boolean {
  const label = section === 'calendar' ? 'Search events' : 'Search contacts'
  const search =
    section === 'mail' ? searchInput.current : document.querySelector<HTMLElement>(`[aria-label="${label}"]`)
  search?.focus()
  return true
}

/** False when the command's feature is not there. */
function run(command: (() => void) | undefined): boolean {
  command?.()
  return command !== undefined
}

function inDialog(event: KeyboardEvent): boolean {
  const passed = event.composedPath().some((element) => element instanceof HTMLDialogElement)
  return passed || document.querySelector('dialog[open]') !== null
}
