import { Alert } from '../../ui/Alert.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSwitchRow } from '../../ui/SettingsRow.tsx'
import { useChosenAlerts } from './alerts-context.ts'
import { ConnectionPicker } from './ConnectionPicker.tsx'
import type { ConnectionAlerts } from './connection-alerts.ts'
import { LapsedAlert } from './LapsedAlert.tsx'
import { useAlertChoices } from './use-alert-choices.ts'
import './notification-dialog.css'

/** What a mailbox tells of in this browser, as a section of the settings. */
export function NotificationSettings() {
  const { alerts, choose } = useChosenAlerts()
  if (!alerts) return null
  return (
    <>
      <ConnectionPicker chosen={alerts} onChoose={choose} />
      <LapsedAlert alerts={alerts} />
      {alerts.supported ? (
        <Choices alerts={alerts} />
      ) : (
        <SettingsBlock title="This browser" scope="device">
          <SettingsRow label="Notifications are not available here" note="Use a supported browser over HTTPS." />
        </SettingsBlock>
      )}
    </>
  )
}

function Choices({ alerts }: { alerts: ConnectionAlerts }) {
  const choices = useAlertChoices(alerts)
  const { session, prefs, isOn, isFixed, calendars, closedAlerts, problem, error } = choices
  const statuses = [choices.mailStatus, choices.calendarStatus].filter(Boolean).join(' ')
  return (
    <>
      <SettingsBlock title="This browser" scope="device">
        <SettingsSwitchRow
          label="Notifications"
          note={switchNote(choices)}
          checked={isOn && !choices.expired}
          disabled={!choices.mayTurnOn}
          onChange={(on) => (on ? alerts.turnOn() : alerts.change({ enabled: false }))}
        />
        <SettingsRow
          label="Test notification"
          note={statuses || (isOn ? 'Check that alerts reach this device' : 'Available once notifications are on')}
        >
          <button type="button" disabled={!choices.mayTest} onClick={alerts.sendTest}>
            Send test
          </button>
        </SettingsRow>
      </SettingsBlock>
      <SettingsBlock title="What to notify" scope="device">
        {session.accounts.map(({ id, name }) => (
          <SettingsSwitchRow
            key={id}
            label={name}
            note="New mail"
            checked={prefs.accounts.includes(id)}
            disabled={isFixed}
            onChange={() => alerts.toggleAccount('accounts', id)}
          />
        ))}
        {calendars.map(({ id, name }) => (
          <SettingsSwitchRow
            key={id}
            label={`${name} reminders`}
            note="Reminders saved on your events and tasks"
            checked={prefs.calendars?.includes(id) ?? false}
            disabled={isFixed}
            onChange={() => alerts.toggleAccount('calendars', id)}
          />
        ))}
        {problem && <p className="settings-note">{problem}</p>}
      </SettingsBlock>
      <SettingsBlock title="How" scope="device">
        <SettingsSwitchRow
          label="Show notification details"
          note="Senders, subjects, event titles and locations, including on your lock screen"
          checked={prefs.previews}
          disabled={isFixed}
          onChange={(previews) => alerts.change({ previews })}
        />
        {closedAlerts.available && (
          <SettingsSwitchRow
            label="Alerts while Tavro is closed"
            note={closedAlerts.busy ? 'Updating...' : 'An encrypted signal with no message content. Mail alerts only.'}
            checked={prefs.closed === true}
            disabled={isFixed || !choices.mayAlertClosed}
            onChange={alerts.setClosed}
          />
        )}
        <SettingsSwitchRow
          label="Notify while I am using Tavro"
          checked={prefs.whileActive}
          disabled={isFixed}
          onChange={(whileActive) => alerts.change({ whileActive })}
        />
        <SettingsSwitchRow
          label="Play sounds"
          note="New mail, events and tasks make a sound whenever Tavro is open, even with notifications off. When Tavro is closed, your system sound plays."
          checked={prefs.sound}
          disabled={isFixed}
          onChange={alerts.setSound}
        />
      </SettingsBlock>
      {closedAlerts.error && <Alert>{closedAlerts.error}</Alert>}
      {error && <Alert>{error}</Alert>}
    </>
  )
}

function switchNote({ expired, isDenied, isOn, prefs }: ReturnType<typeof useAlertChoices>): string {
  if (expired) return 'Paused until this mailbox signs in again'
  if (isDenied) return 'Blocked. Check site or system settings, then turn this on again.'
  if (prefs.enabled && !isOn) return 'Permission needed. Turn on to ask.'
  return 'Mail and selected calendar reminders while Tavro is open'
}
