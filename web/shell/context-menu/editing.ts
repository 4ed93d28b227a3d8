import { type ContextMenuRequest, isTextField } from '../../ui/context-menu.ts'

const TEXT_TYPES = ['text', 'search', 'tel', 'url', 'email', 'password']

export function isEditableTarget(element: Element): boolean {
  if (!isTextField(element)) return editableHost(element) !== null
  const isTextInput = element.localName === 'textarea' || TEXT_TYPES.includes(element.type)
  return isTextInput && !element.readOnly && !element.disabled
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

export function removeSelection(request: ContextMenuRequest): void {
  restoreSelection(request)
  // Unlike setting the value, this keeps the undo history.
  request.document.execCommand('delete')
}

/** Dispatches a paste event like the keyboard does, because some fields handle pasted content themselves. */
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
