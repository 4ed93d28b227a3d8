/*
 * Loads the state of the desktop app and renders the settings that change it. useDesktopApp
 * fetches the state once and hands it out with its setter, so the caller owns the state and
 * DesktopAppSettings gets it as props. Changes go to the app through callDesktopApp, and a failed
 * one is shown as an alert below the blocks.
 */
import { useEffect, useState } from 'react'
import { callDesktopApp, type DesktopAppInfo, isDesktopShell } from '../lib/desktop-shell.ts'
import { Alert } from '../ui/Alert.tsx'
import { SettingsBlock } from '../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSwitchRow } from '../ui/SettingsRow.tsx'

interface DesktopAppSettingsProps {
  app: DesktopAppInfo
  onChange(app: DesktopAppInfo): void
}

/** Returns the desktop app's version and settings, or null in a browser or while they load. */
export function useDesktopApp(): [DesktopAppInfo | null, (app: DesktopAppInfo) => void] {
  const [desktopApp, setDesktopApp] = useState<DesktopAppInfo | null>(null)
  useEffect(() => {
    // In a browser nothing is requested, and the state stays null.
    if (!isDesktopShell()) return
    const controller = new AbortController()
    const { signal } = controller
    const load = async () => {
      // Both requests run at the same time, but only the first is essential. If the second fails,
      // the address is undefined and the connection row asks to choose a server.
      const [app, settings] = await Promise.all([
        callDesktopApp<DesktopAppInfo>('app', undefined, signal),
        callDesktopApp<{ address?: string }>('settings', undefined, signal),
      ])
      // The signal is checked again after the wait, so that an answer arriving after unmounting is
      // dropped. Without a version string the state stays null, as in a browser.
      if (signal.aborted || !app.ok || typeof app.data?.version !== 'string') return
      setDesktopApp({ ...app.data, address: settings.ok ? settings.data?.address : undefined })
    }
    load()
    return () => controller.abort()
  }, [])
  return [desktopApp, setDesktopApp]
}

/** The settings of the desktop app: window, updates and mail server. */
export function DesktopAppSettings({ app, onChange }: DesktopAppSettingsProps) {
  const [error, setError] = useState('')
  const [isChecking, setChecking] = useState(false)
  // Shows the new value before the app has answered, and passes back the object from before the
  // change if saving fails. onChange replaces the whole state, so the other fields have to be
  // copied along.
  const keepInTray = async (closeToTray: boolean) => {
    onChange({ ...app, closeToTray })
    const { ok } = await callDesktopApp('app', { closeToTray })
    if (!ok) onChange(app)
    setError(ok ? '' : 'The app could not save that setting. Try again.')
  }
  // A successful answer means that the action has started, not what came of it. For an update
  // check, the note therefore refers to the app for the result.
  const startAction = async (action: 'updates' | 'permissions', errorText: string) => {
    const { ok } = await callDesktopApp('action', { action })
    if (!ok) setError(errorText)
    else if (action === 'updates') setChecking(true)
  }
  return (
    <>
      <SettingsBlock title="Window" scope="device">
        <SettingsSwitchRow
          label="Keep running in the tray when closed"
          note={
            app.hasTray
              ? 'New mail alerts keep arriving'
              : 'This desktop has no system tray, so closing the window quits Tavro'
          }
          checked={app.closeToTray}
          onChange={keepInTray}
        />
      </SettingsBlock>
      <SettingsBlock title="Updates" scope="device">
        <SettingsRow
          label={`Tavro ${app.version}`}
          note={isChecking ? 'Checking for updates. The app shows the result.' : 'Updates install when you choose'}
        >
          <button
            type="button"
            className="settings-btn"
            onClick={() => startAction('updates', 'The update check could not start.')}
          >
            Check now
          </button>
        </SettingsRow>
      </SettingsBlock>
      <SettingsBlock title="Connection" scope="device">
        <SettingsRow label="Mail server" note={app.address || 'Choose the server this app connects to'}>
          <a className="settings-link" href="/desktop/setup">
            Change
          </a>
        </SettingsRow>
        <SettingsRow label="App permissions" note="Ask again before allowing notifications or location">
          <button
            type="button"
            className="settings-btn"
            onClick={() => startAction('permissions', 'Permissions could not be reset. Try again.')}
          >
            Reset
          </button>
        </SettingsRow>
      </SettingsBlock>
      {error && <Alert className="settings-error">{error}</Alert>}
    </>
  )
}
