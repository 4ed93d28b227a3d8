import { type ContextMenuRequest, isTextField } from '../../ui/context-menu.ts'

const TEXT_TYPES = ['text', 'search', 'tel', 'url', 'email', 'password']

export function isEditableTarget(element: Element): boolean {
  if (!isTextField(element)) return editableHost(element) !== null
  const typed = element.localName === 'textarea' || TEXT_TYPES.includes(element.type)
  return typed && !element.readOnly && !element.disabled
}

function editableHost(element: Element): HTMLElement | null {
  return element.closest<HTMLElement>('[contenteditable="true"]')
}

/** The menu took the focus; what the user had selected comes back before it is changed. */
function restoreSelection({ target, inputSelection, range, document: inside }: ContextMenuRequest): void {
  const host = editableHost(target)
  if (host) {
    host.focus()
    if (!range) return
    const selection = inside.getSelection()
    selection?.removeAllRanges()
    selection?.addRange(range)
  } else if (isTextField(target)) {
    target.focus()
    // Fields for e-mail addresses tell no selection and take none.
    if (inputSelection) target.setSelectionRange(...inputSelection)
  }
}

export function removeSelection(request: ContextMenuRequest): void {
  restoreSelection(request)
  // Unlike a change of the value, this can be undone.
  request.document.execCommand('delete')
}

/** As the keyboard does: some fields have a way of their own with what is pasted. */
export function pasteText(request: ContextMenuRequest, text: string): void {
  restoreSelection(request)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  const forFirefox = { data: text, dataType: 'text/plain' }
  const event = new ClipboardEvent('paste', { clipboardData, ...forFirefox, bubbles: true, cancelable: true })
  if (request.target.dispatchEvent(event)) request.document.execCommand('insertText', false, text)
}

export function selectAll(request: ContextMenuRequest): void {
  restoreSelection(request)
  const host = editableHost(request.target)
  if (host) request.document.getSelection()?.selectAllChildren(host)
  else if (isTextField(request.target)) request.target.select()
}
