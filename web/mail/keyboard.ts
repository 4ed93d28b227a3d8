import type { MailController } from './store/record.ts'
import { mayCompose } from './use-mail.ts'
import { closeMessage, cycleWorkspaceFocus, focusReader, focusSelectedRow } from './workspace-focus.ts'

/** Where letters mean something already: a list finds its options by them. */
const TYPING = 'input, textarea, select, [contenteditable="true"], [contenteditable=""]'

/** The shortcuts of the page; the result ends them. They act on the state of the moment. */
export function mailKeyboardShortcuts(read: () => MailController): () => void {
  const press = (event: KeyboardEvent) => {
    const mail = read()
    if (event.defaultPrevented || mail.composeOpen || inDialog(event)) return
    if (runShortcut(mail, event)) event.preventDefault()
  }
  document.addEventListener('keydown', press)
  return () => document.removeEventListener('keydown', press)
}

/** True when the key was used up. */
function runShortcut(mail: MailController, event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event
  const inMail = mail.section === 'mail'
  const target = event.target instanceof Element ? event.target : document.body
  const command = ctrlKey || metaKey
  if (key === 'F6' && !command && !altKey) return inMail && cycleWorkspaceFocus(shiftKey)
  if (command && key.toLowerCase() === 'z' && !shiftKey && !altKey) {
    if (!inMail || !mail.undoEntry || mail.actionBusy || target.closest(TYPING)) return false
    mail.undoLastAction()
    return true
  }
  if (command || altKey || event.isComposing || target.closest(TYPING)) return false
  if (key === 'Escape') {
    leave(mail, inMail)
    return false
  }
  if (key === '/') return focusSearch(mail)
  if (key === 'c') return mayCompose(mail) && run(mail.newDraft)
  if (!inMail) return false
  if (key === 'r') return mail.message !== undefined && run(mail.respond, 'reply')
  if (key === 'j') return walk(mail, 1)
  return key === 'k' && walk(mail, -1)
}

/** Opens the message before or after. Its row takes the focus, unless the user is reading: then the keys go on scrolling. */
function walk(mail: MailController, step: 1 | -1): boolean {
  const reader = mail.readerScroll.current
  if (reader?.contains(document.activeElement)) focusReader(reader)
  else requestAnimationFrame(focusSelectedRow)
  mail.navigate(step)
  return true
}

/** One step out: a widened reader first, then the checked rows and the open message. */
function leave(mail: MailController, inMail: boolean): void {
  if (mail.readerExpanded) {
    mail.setReaderExpanded(false)
    return
  }
  mail.clearChecked()
  if (inMail) closeMessage(mail.deselect)
  // Toggled, it would fold where the window has become wide meanwhile. Going to the section that is shown only closes it.
  if (mail.sidebarShown) mail.changeSection(mail.section)
}

function focusSearch({ section, searchInput }: MailController): boolean {
  const label = section === 'calendar' ? 'Search events' : 'Search contacts'
  const search =
    section === 'mail' ? searchInput.current : document.querySelector<HTMLElement>(`[aria-label="${label}"]`)
  search?.focus()
  return true
}

/** False when the command's feature is not there. */
function run<Inputs extends unknown[]>(command: ((...inputs: Inputs) => void) | undefined, ...inputs: Inputs): boolean {
  command?.(...inputs)
  return command !== undefined
}

function inDialog(event: KeyboardEvent): boolean {
  const passed = event.composedPath().some((element) => element instanceof HTMLDialogElement)
  return passed || document.querySelector('dialog[open]') !== null
}
