import { isDesktopShell } from '../../lib/desktop-shell.ts'
import { type ContextMenuRequest, isTextField } from '../../ui/context-menu.ts'
import { insertText } from '../../ui/insert-text.ts'

const TEXT_TYPES = ['text', 'search', 'tel', 'url', 'email', 'password']

export function isEditableTarget(element: Element): boolean {
  if (!isTextField(element)) return editableHost(element) !== null
  const isTextInput = element.localName === 'textarea' || TEXT_TYPES.includes(element.type)
  return isTextInput && !element.readOnly && !element.disabled
}

/** The desktop application doesn't check spelling. */
export function isSpellChecked(element: Element): boolean {
  return !isDesktopShell() && isEditableTarget(element) && element instanceof HTMLElement && element.spellcheck
}

function editableHost(element: Element): HTMLElement | null {
  return element.closest<HTMLElement>('[contenteditable="true"]')
}

/** The menu took the focus, so the user's selection has to be restored before editing. */
function restoreSelection({ target, inputSelection, range, document: ownerDocument }: ContextMenuRequest): void {
  const host = editableHost(target)
  if (host) {
    host.focus()
    if (!range) return
    const selection = ownerDocument.getSelection()
    selection?.removeAllRanges()
    selection?.addRange(range)
  } else if (isTextField(target)) {
    target.focus()
    // Email fields don't support the selection API.
    if (inputSelection) target.setSelectionRange(...inputSelection)
  }
}

/** Copies or cuts the selection like the keyboard does, so that a formatted message keeps its formatting and images. */
export function copySelection(request: ContextMenuRequest, command: 'copy' | 'cut'): boolean {
  restoreSelection(request)
  return request.document.execCommand(command)
}

/** Chromium would remove the styles of lists from Word. */
const UNCHANGED = { unsanitized: ['text/html'] }

/** Reads the clipboard. Fails if the browser can't do that, or if the user denies access. */
export async function readClipboard(): Promise<DataTransfer> {
  const clipboard: { read(options: object): Promise<ClipboardItems> } = navigator.clipboard
  const content = new DataTransfer()
  for (const item of await clipboard.read(UNCHANGED))
    for (const type of item.types) {
      const data = await item.getType(type)
      if (type.startsWith('text/')) content.setData(type, await data.text())
      else content.items.add(new File([data], type.replace('/', '.'), { type }))
    }
  return content
}

/** Dispatches a paste event like the keyboard does, because some fields handle pasted content themselves. */
export function paste(request: ContextMenuRequest, clipboardData: DataTransfer): void {
  restoreSelection(request)
  const text = clipboardData.getData('text/plain')
  const html = editableHost(request.target) && clipboardData.getData('text/html')
  const forFirefox = html ? { data: html, dataType: 'text/html' } : { data: text, dataType: 'text/plain' }
  const event = new ClipboardEvent('paste', { clipboardData, ...forFirefox, bubbles: true, cancelable: true })
  if (request.target.dispatchEvent(event) && text) insertText(text)
}

export function selectAll(request: ContextMenuRequest): void {
  restoreSelection(request)
  const host = editableHost(request.target)
  if (host) request.document.getSelection()?.selectAllChildren(host)
  else if (isTextField(request.target)) request.target.select()
}
