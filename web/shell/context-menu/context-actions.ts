/*
 * Builds the list of context menu actions for a click. `contextActions` gathers what the request
 * already carries, then adds actions for the selection, an editable field, a link or an
 * attachment, and turns to a single fallback when that list is empty. The actions are closures
 * over the request and the services, so nothing is copied, pasted or opened until one of them
 * runs. Cut, paste and select all go through the editing module, which restores the user's
 * selection first.
 */
import { CLASS } from '../../ui/class-names.ts'
import { addedActions, type ContextMenuAction, type ContextMenuRequest } from '../../ui/context-menu.ts'
import type { WorkspaceSection } from '../../workspace/navigation.ts'
import type { Notices } from '../../workspace/notices.ts'
import { copySelection, isEditableTarget, paste, readClipboard, selectAll } from './editing.ts'

/** Functions that the menu's actions need from the page. */
interface MenuServices extends Pick<Notices, 'notify'> {
  copy(text: string): Promise<boolean>
  translate(text: string): void
}

const NEW_ITEM_LABELS: Record<WorkspaceSection, string> = {
  mail: 'Compose',
  calendar: 'New Event',
  contacts: 'New Contact',
  files: 'Add File',
}

/** Buttons that create something new, in order of preference. */
const NEW_ITEM_BUTTONS = [
  `.${CLASS.workbenchActionSlot} .${CLASS.workbenchPrimary}`,
  `.${CLASS.workbenchHeaderAction} .${CLASS.workbenchPrimary}`,
  `.${CLASS.sidebar} .${CLASS.compose}`,
  `.${CLASS.filesUpload}`,
  `.${CLASS.calendarNewEvent}`,
]

/** Returns the actions for the clicked element. */
export function contextActions(
  request: ContextMenuRequest,
  section: WorkspaceSection,
  services: MenuServices,
): ContextMenuAction[] {
  // `providedActions` gets no default because its absence matters below: even an empty array keeps
  // `addedActions` out of the menu.
  const { target, frame, actions: providedActions, targetActions = [] } = request
  // The trimmed text decides what is offered and is what gets translated, while copying uses the
  // untrimmed `request.text`. A selection of nothing but spaces therefore counts as no selection
  // here.
  const selectedText = request.text.trim()
  const link = target.closest<HTMLAnchorElement>('a[href]')
  const isPassword = target.matches('input[type="password"]')
  const isEditable = isEditableTarget(target)
  const isPlain = !selectedText && !isEditable && !link
  const attachment = target.closest(`.${CLASS.attachmentBlock}`)

  // The order of the spreads is the order in the menu. For a word selected within a web link, the
  // result is Copy, Open link in new tab, Copy link, Translate selection, after any target
  // actions.
  const actions = [
    ...targetActions,
    ...(selectedText && !isPassword ? [{ label: 'Copy', run: () => copySelected(request, 'copy', services) }] : []),
    ...(isEditable ? editingActions(request, isPassword, services) : []),
    ...(link ? linkActions(link, services) : []),
    ...(isPlain && !attachment && !providedActions ? addedActions(frame ?? target) : []),
    ...(attachment && isPlain
      ? clickAction('Download attachment', attachment.querySelector(`.${CLASS.attachment}`))
      : []),
    ...(selectedText && !isPassword
      ? [{ label: 'Translate selection', run: () => services.translate(selectedText) }]
      : []),
    ...(isPlain && providedActions ? providedActions : []),
  ]
  return actions.length > 0 ? actions : fallbackActions(target, clickedSection(request, section))
}

/**
 * The workspace around the target wins over the current section. `closest` doesn't leave the
 * target's document, so a click inside a frame is located through the frame element: a frame in
 * the reader pane means mail.
 */
export function clickedSection({ target, frame }: ContextMenuRequest, section: WorkspaceSection): WorkspaceSection {
  if (target.closest(`.${CLASS.calendarWorkspace}`)) return 'calendar'
  if (target.closest(`.${CLASS.contactsWorkspace}`)) return 'contacts'
  if (target.closest(`.${CLASS.filesWorkspace}`)) return 'files'
  return frame?.closest(`.${CLASS.readerPane}`) ? 'mail' : section
}

/**
 * In an editable field, the browser's own command does the work. Text selected elsewhere, or a
 * command that returns false, goes to the `copy` service as a plain string.
 */
function copySelected(request: ContextMenuRequest, command: 'copy' | 'cut', { copy, notify }: MenuServices): void {
  if (isEditableTarget(request.target) && copySelection(request, command)) notify('Copied.')
  else void copy(request.text)
}

function editingActions(request: ContextMenuRequest, isPassword: boolean, services: MenuServices): ContextMenuAction[] {
  // A failed read becomes `undefined` and shows the keyboard hint, whereas a clipboard that was
  // read but is empty does nothing.
  const pasteClipboard = async () => {
    // Some browsers can't read the clipboard, or the user denies access.
    const content = await readClipboard().catch(() => undefined)
    if (!content) services.notify('Paste with Ctrl+V in this field.')
    else if (content.items.length > 0) paste(request, content)
  }
  return [
    ...(request.text && !isPassword ? [{ label: 'Cut', run: () => copySelected(request, 'cut', services) }] : []),
    { label: 'Paste', run: () => void pasteClipboard() },
    { label: 'Select all', run: () => selectAll(request) },
  ]
}

/**
 * The `href` property is the resolved address, so a relative link on a web page passes the test
 * for `http`. A `mailto:` link gets Copy link alone.
 */
function linkActions({ href }: HTMLAnchorElement, { copy }: MenuServices): ContextMenuAction[] {
  const open = () => window.open(href, '_blank', 'noopener,noreferrer')
  return [
    ...(/^https?:/i.test(href) ? [{ label: 'Open link in new tab', run: () => void open() }] : []),
    { label: 'Copy link', run: () => void copy(href) },
  ]
}

/**
 * The menu is never empty. If nothing else applies, it closes the open dialog or creates something new in the current
 * section.
 */
function fallbackActions(target: Element, section: WorkspaceSection): ContextMenuAction[] {
  const dialog = target.closest('dialog[open]')
  // This is null outside a dialog and undefined if the dialog has no matching button. Both cases
  // lead to the new item action.
  const close = dialog && dialogCloseAction(dialog)
  return [close ?? newItemAction(section)]
}

function dialogCloseAction(dialog: Element): ContextMenuAction | undefined {
  const buttons = [...dialog.querySelectorAll<HTMLButtonElement>('button:enabled')]
  // The first match in document order wins. A label such as "Close settings" matches by its first
  // word but "Closed" doesn't, while visible text has to match exactly after trimming.
  const closeButton = buttons.find(
    (button) =>
      /^close\b/i.test(button.ariaLabel ?? '') || ['Close', 'Cancel', 'Done'].includes(button.textContent.trim()),
  )
  return clickAction('Close', closeButton)[0]
}

function newItemAction(section: WorkspaceSection): ContextMenuAction {
  const button = NEW_ITEM_BUTTONS.map(findVisible).find((element) => element !== undefined)
  // `||` rather than `??`, because a button that shows just an icon has an empty text and needs
  // the section's label too.
  const label = button?.textContent.trim() || NEW_ITEM_LABELS[section]
  // Without a visible button, the action stays in the menu but is disabled, so the menu still has
  // an entry.
  return { label, disabled: !button, run: () => button?.click() }
}

/**
 * Returns an array so that callers can spread it: a missing element simply adds nothing.
 */
function clickAction(label: string, element: HTMLElement | null | undefined): ContextMenuAction[] {
  return element ? [{ label, run: () => element.click() }] : []
}

function findVisible(selector: string): HTMLElement | undefined {
  const elements = [...document.querySelectorAll<HTMLElement>(selector)]
  // `checkVisibility` ignores `visibility: hidden` unless this option is set.
  return elements.find(
    (element) => !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true }),
  )
}
