import type { ClipboardEvent, ComponentProps } from 'react'
import { useComposer } from './use-composer.ts'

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

/** Some programs write an address as the name of its owner, too. */
const NAMES = /(?<![^\s<>,;])[^\s<>,;]+@[^\s<>,;]+(?=[ \t]*<)/g
const ADDRESSES = /[^\s<>@,;:"()[\]\\]+@[^\s<>@,;:?"'()[\]\\]+/g

function pasteAddresses(event: ClipboardEvent): void {
  const addresses = pastedAddresses(event.clipboardData.getData('text/plain'))
  if (!addresses) return
  event.preventDefault()
  // Unlike a change of the value, this can be undone.
  document.execCommand('insertText', false, addresses)
}

/** What comes from elsewhere can be a link, have names, or an address on each line. Nothing when it fits as it is. */
export function pastedAddresses(pasted: string): string | undefined {
  const text = pasted.trim()
  const addresses = /[\s<:]/.test(text) && text.replace(NAMES, '').match(ADDRESSES)
  return addresses ? [...new Set(addresses)].join(', ') : undefined
}
