import { createContext, useContext } from 'react'

export interface SettingsTarget {
  section?: string
  /** A sender's domain that may get permission to show images. */
  domain?: string
  /** The account whose choices are shown, where it is not the one in front. */
  scope?: string
}

/** Opens the settings dialog, at a section when one is named. */
export type OpenSettings = (section?: string, options?: Omit<SettingsTarget, 'section'>) => void

export const OpenSettingsContext = createContext<OpenSettings | null>(null)

export function useOpenSettings(): OpenSettings | null {
  return useContext(OpenSettingsContext)
}
