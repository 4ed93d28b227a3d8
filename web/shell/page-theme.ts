/*
 * Stores the theme of the classic layout in the sample mailbox state and lets components follow
 * it. `setTheme` writes the state and then fires a window event. `useTheme` subscribes to that
 * event and the storage key, and reads the theme back from the stored state.
 */
import { useSyncExternalStore } from 'react'
import { onPreferenceChange } from '../ui/stored-preference.ts'
import { readSampleMailboxState, SAMPLE_STATE_KEY, writeSampleMailboxState } from '../workspace/sample-mailbox-state.ts'

/** The themes of the classic layout. */
export const SAMPLE_THEMES = [
  { id: 'fernhold', title: 'Fernhold Night' },
  { id: 'tavro', title: 'Tavro Depth' },
  { id: 'blend', title: 'Glass + Depth' },
] as const

type SampleTheme = (typeof SAMPLE_THEMES)[number]['id']

const THEME_CHANGED = 'tavro-theme-changed'

/** If the browser can't store the theme, the previous one stays. */
export function setTheme(theme: SampleTheme): void {
  // Has to come before the event, because listeners read the stored value again.
  writeSampleMailboxState({ theme })
  window.dispatchEvent(new Event(THEME_CHANGED))
}

export function useTheme(): SampleTheme {
  return useSyncExternalStore((listener) => onPreferenceChange(THEME_CHANGED, SAMPLE_STATE_KEY, listener), readTheme)
}

function readTheme(): SampleTheme {
  const { theme } = readSampleMailboxState()
  // A missing or unknown stored id falls back to "blend".
  return SAMPLE_THEMES.find(({ id }) => id === theme)?.id ?? 'blend'
}
