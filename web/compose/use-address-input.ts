import type { ClipboardEvent, ComponentProps } from 'react'
import { useComposer } from './useComposer.ts'

/** What makes a field one for addresses with commas between them. */
export function useAddressInput(): ComponentProps<'input'> {
  const composer = useComposer()
  return {
    type: 'text',
    inputMode: 'email',
    autoComplete: 'off',
    autoCapitalize: 'none',
    spellCheck: false,
    onFocus: () => composer.set({ addressing: true }),
    onBlur: () => composer.set({ addressing: false }),
    onPaste: pasteAddresses,
  }
}

const ADDRESSES = /[^\s<>@,;:"()[\]\\]+@[^\s<>@,;:"'()[\]\\]+/g

/** A list from elsewhere has names, or an address on each line. */
function pasteAddresses(event: ClipboardEvent): void {
  const text = event.clipboardData.getData('text/plain').trim()
  const addresses = text.match(ADDRESSES)
  if (!addresses || !/[\s<]/.test(text)) return
  event.preventDefault()
  // Unlike a change of the value, this can be undone.
  document.execCommand('insertText', false, [...new Set(addresses)].join(', '))
}
