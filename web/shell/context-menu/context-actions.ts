import { CLASS } from '../../ui/class-names.ts'
import { type ContextMenuAction, type ContextMenuRequest, contextActionsFor } from '../../ui/context-menu.ts'
import type { WorkspaceSection } from '../../workspace/navigation.ts'
import type { Notices } from '../../workspace/notices.ts'
import { isEditableTarget, pasteText, removeSelection, selectAll } from './editing.ts'

/** What the menu does beyond the page's own buttons. */
interface MenuTools extends Pick<Notices, 'notify'> {
  copy(text: string): Promise<boolean>
  translate(text: string): void
}

const NEW_ITEM_LABELS: Record<WorkspaceSection, string> = {
  mail: 'Compose',
  calendar: 'New Event',
  contacts: 'New Contact',
  files: 'Add File',
}

/** The buttons that make something new, the preferred ones first. */
const NEW_ITEM_BUTTONS = [
  `.${CLASS.workbenchActionSlot} .${CLASS.workbenchPrimary}`,
  `.${CLASS.workbenchHeaderAction} .${CLASS.workbenchPrimary}`,
  `.${CLASS.sidebar} .${CLASS.compose}`,
  `.${CLASS.filesUpload}`,
  `.${CLASS.calendarNewEvent}`,
]

/** Everything that can be done with what was clicked. */
export function contextActions(
  request: ContextMenuRequest,
  section: WorkspaceSection,
  tools: MenuTools,
): ContextMenuAction[] {
  const { target, frame, actions: given } = request
  const selected = request.text.trim()
  const link = target.closest<HTMLAnchorElement>('a[href]')
  const secret = target.matches('input[type="password"]')
  const editable = isEditableTarget(target)
  const plain = !selected && !editable && !link
  const attachment = target.closest(`.${CLASS.attachmentBlock}`)

  const actions = [
    ...(selected && !secret ? [{ label: 'Copy', run: () => void tools.copy(request.text) }] : []),
    ...(editable ? editingActions(request, secret, tools) : []),
    ...(link ? linkActions(link, tools) : []),
    ...(plain && !attachment && !given ? contextActionsFor(frame ?? target) : []),
    ...(attachment && plain ? clicking('Download attachment', attachment.querySelector(`.${CLASS.attachment}`)) : []),
    ...(selected && !secret ? [{ label: 'Translate selection', run: () => tools.translate(selected) }] : []),
    ...(plain && given ? given : []),
  ]
  return actions.length > 0 ? actions : fallbackActions(target, sectionOf(request, section))
}

export function sectionOf({ target, frame }: ContextMenuRequest, section: WorkspaceSection): WorkspaceSection {
  if (target.closest(`.${CLASS.calendarWorkspace}`)) return 'calendar'
  if (target.closest(`.${CLASS.contactsWorkspace}`)) return 'contacts'
  if (target.closest(`.${CLASS.filesWorkspace}`)) return 'files'
  return frame?.closest(`.${CLASS.readerPane}`) ? 'mail' : section
}

function editingActions(
  request: ContextMenuRequest,
  secret: boolean,
  { copy, notify }: MenuTools,
): ContextMenuAction[] {
  const cut = async () => {
    if (await copy(request.text)) removeSelection(request)
  }
  const paste = async () => {
    // Some browsers have no clipboard to read, or the user says no.
    const text = await navigator.clipboard?.readText?.().catch(() => undefined)
    if (text === undefined) notify('Paste with Ctrl+V in this field.')
    else if (text) pasteText(request, text)
  }
  return [
    ...(request.text && !secret ? [{ label: 'Cut', run: () => void cut() }] : []),
    { label: 'Paste', run: () => void paste() },
    { label: 'Select all', run: () => selectAll(request) },
  ]
}

function linkActions({ href }: HTMLAnchorElement, { copy }: MenuTools): ContextMenuAction[] {
  const open = () => window.open(href, '_blank', 'noopener,noreferrer')
  return [
    ...(/^https?:/i.test(href) ? [{ label: 'Open link in new tab', run: () => void open() }] : []),
    { label: 'Copy link', run: () => void copy(href) },
  ]
}

/** There is always something: an open dialog can be closed, a section can have something new. */
function fallbackActions(target: Element, section: WorkspaceSection): ContextMenuAction[] {
  const dialog = target.closest('dialog[open]')
  const close = dialog && dialogCloseAction(dialog)
  return [close ?? newItemAction(section)]
}

function dialogCloseAction(dialog: Element): ContextMenuAction | undefined {
  const buttons = [...dialog.querySelectorAll<HTMLButtonElement>('button:enabled')]
  const closes = buttons.find(
    (button) =>
      /^close\b/i.test(button.ariaLabel ?? '') || ['Close', 'Cancel', 'Done'].includes(button.textContent.trim()),
  )
  return clicking('Close', closes)[0]
}

function newItemAction(section: WorkspaceSection): ContextMenuAction {
  const button = NEW_ITEM_BUTTONS.map(findVisible).find((found) => found !== undefined)
  const label = button?.textContent.trim() || NEW_ITEM_LABELS[section]
  return { label, disabled: !button, run: () => button?.click() }
}

function clicking(label: string, element: HTMLElement | null | undefined): ContextMenuAction[] {
  return element ? [{ label, run: () => element.click() }] : []
}

function findVisible(selector: string): HTMLElement | undefined {
  const found = [...document.querySelectorAll<HTMLElement>(selector)]
  return found.find((element) => !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true }))
}
