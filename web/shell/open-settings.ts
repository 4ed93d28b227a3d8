import { createContext, useContext } from 'react'

/** Opens the settings dialog, at a section when one is named. */
export type OpenSettings = (section?: string, options?: { domain?: string; scope?: string }) => void

export const OpenSettingsContext = createContext<OpenSettings | null>(null)

export function useOpenSettings(): OpenSettings | null {
  return useContext(OpenSettingsContext)
}
