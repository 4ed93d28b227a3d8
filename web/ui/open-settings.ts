import { createContext, useContext } from 'react'

export interface SettingsTarget {
  section?: string
  /** The domain of a sender that the user may want to allow to show images. */
  domain?: string
  /** The account whose settings are shown, if it isn't the current one. */
  scope?: string
}

/** Opens the settings dialog, optionally at a section. */
export type OpenSettings = (section?: string, options?: Omit<SettingsTarget, 'section'>) => void

export const OpenSettingsContext = createContext<OpenSettings | null>(null)

export function useOpenSettings(): OpenSettings | null {
  return useContext(OpenSettingsContext)
}
