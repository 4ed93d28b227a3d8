import { useSyncExternalStore } from 'react'
import { onPreferenceChange } from '../../ui/stored-preference.ts'

export const MESSAGE_TEXT_SIZES = [
  { value: 0.9, label: 'Small' },
  { value: 1, label: 'Default' },
  { value: 1.15, label: 'Large' },
  { value: 1.3, label: 'Larger' },
]

const KEY = 'tavro.message-text-size.v1'
const CHANGED = 'tavro-message-text-size-changed'

/** A choice that the browser refused to store still holds until the page is left. */
let unsaved: number | null = null

export function readMessageTextSize(): number {
  try {
    const stored = localStorage.getItem(KEY)
    return MESSAGE_TEXT_SIZES.find(({ value }) => String(value) === stored)?.value ?? 1
  } catch {
    return 1
  }
}

export function writeMessageTextSize(size: number): boolean {
  if (!MESSAGE_TEXT_SIZES.some(({ value }) => value === size)) return false
  unsaved = null
  try {
    localStorage.setItem(KEY, String(size))
  } catch {
    unsaved = size
  }
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: size }))
  return unsaved === null
}

export function useMessageTextSize(): [number, typeof writeMessageTextSize] {
  const size = useSyncExternalStore(subscribe, () => unsaved ?? readMessageTextSize())
  return [size, writeMessageTextSize]
}

function subscribe(listener: () => void): () => void {
  return onPreferenceChange(CHANGED, KEY, listener)
}
