import { useSyncExternalStore } from 'react'
import { onPreferenceChange } from '../ui/stored-preference.ts'

/** The themes of the classic frame. */
export const SAMPLE_THEMES = [
  { id: 'fernhold', title: 'Fernhold Night' },
  { id: 'tavro', title: 'Tavro Depth' },
  { id: 'blend', title: 'Glass + Depth' },
] as const

export type SampleTheme = (typeof SAMPLE_THEMES)[number]['id']

const KEY = 'tavro.demo.v1'
const CHANGED = 'tavro-theme-changed'

/** It lies in one record with what the sample mailbox keeps, which stays as it is. */
export function writeTheme(theme: SampleTheme): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...stored(), version: 1, theme }))
  } catch {
    // The browser stores nothing: the theme before stays.
  }
  window.dispatchEvent(new Event(CHANGED))
}

export function useTheme(): SampleTheme {
  return useSyncExternalStore((listener) => onPreferenceChange(CHANGED, KEY, listener), readTheme)
}

function readTheme(): SampleTheme {
  const { version, theme } = stored()
  return SAMPLE_THEMES.find(({ id }) => version === 1 && id === theme)?.id ?? 'blend'
}

function stored(): Record<string, unknown> {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}')
    return typeof record === 'object' && record !== null && !Array.isArray(record) ? { ...record } : {}
  } catch {
    return {}
  }
}
