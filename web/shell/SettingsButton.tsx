import { Settings } from 'lucide-react'
import { useOpenSettings } from '../ui/open-settings.ts'

/** Opens the settings. Renders nothing if the page has no settings dialog. */
export function SettingsButton() {
  const openSettings = useOpenSettings()
  if (!openSettings) return null
  return (
    <button
      type="button"
      className="icon-btn wb-settings"
      data-action="settings"
      aria-label="Settings"
      title="Settings"
      onClick={() => openSettings()}
    >
      <Settings className="icon" strokeWidth={1.8} aria-hidden="true" />
    </button>
  )
}
