/*
 * Lets the user choose a mailbox and change what it notifies about in this browser. The selected
 * notifier supplies the state through useNotificationSettings, and the rows write changes back
 * through the notifier's methods, so no setting is held here. If the browser lacks support, a
 * single explanatory row replaces the options.
 */
import { Alert } from '../../ui/Alert.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSwitchRow } from '../../ui/SettingsRow.tsx'
import { ConnectionPicker } from './ConnectionPicker.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { useSelectedNotifier } from './notifiers-context.ts'
import { SignInExpiredAlert } from './SignInExpiredAlert.tsx'
import { useNotificationSettings } from './use-notification-settings.ts'
import './notification-dialog.css'

/** A mailbox's notification settings, as a section of the settings dialog. */
export function NotificationSettings() {
  const { notifier, select } = useSelectedNotifier()
  // Comes after the hook, because hooks have to run in the same order on each render.
  if (!notifier) return null
  return (
    <>
      <ConnectionPicker selected={notifier} onChoose={select} />
      <SignInExpiredAlert notifier={notifier} />
      {notifier.supported ? (
        <NotificationOptions notifier={notifier} />
      ) : (
        <SettingsBlock title="This browser" scope="device">
          <SettingsRow label="Notifications are not available here" note="Use a supported browser over HTTPS." />
        </SettingsBlock>
      )}
    </>
  )
}

/**
 * A separate component, so that useNotificationSettings runs only with a notifier that exists and
 * is supported.
 */
function NotificationOptions({ notifier }: { notifier: ConnectionNotifier }) {
  const settings = useNotificationSettings(notifier)
  const { session, prefs, isOn, isDisabled, calendars, closedAlerts, warning, error } = settings
  // Missing statuses are dropped before joining. With only a mail status there is no stray space,
  // and with neither the result is empty, so the row falls back to its hint.
  const statuses = [settings.mailStatus, settings.calendarStatus].filter(Boolean).join(' ')
  // The main switch shows whether notifications are in effect, so an expired sign-in unchecks it.
  // The rows below show the stored choices, even while they are disabled. Optional preferences
  // count as off when they are missing: calendars falls back to false, and closed has to be
  // exactly true. Methods such as sendTest and setSound are handed over as plain references, so
  // they have to work without being called on the notifier.
  return (
    <>
      <SettingsBlock title="This browser" scope="device">
        <SettingsSwitchRow
          label="Notifications"
          note={switchNote(settings)}
          checked={isOn && !settings.expired}
          disabled={!settings.canTurnOn}
          onChange={(on) => (on ? notifier.turnOn() : notifier.changePrefs({ enabled: false }))}
        />
        <SettingsRow
          label="Test notification"
          note={statuses || (isOn ? 'Check that alerts reach this device' : 'Available once notifications are on')}
        >
          <button type="button" disabled={!settings.canTest} onClick={notifier.sendTest}>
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
            disabled={isDisabled}
            onChange={() => notifier.toggleAccount('accounts', id)}
          />
        ))}
        {calendars.map(({ id, name }) => (
          <SettingsSwitchRow
            key={id}
            label={`${name} reminders`}
            note="Reminders saved on your events and tasks"
            checked={prefs.calendars?.includes(id) ?? false}
            disabled={isDisabled}
            onChange={() => notifier.toggleAccount('calendars', id)}
          />
        ))}
        {warning && <p className="settings-note">{warning}</p>}
      </SettingsBlock>
      <SettingsBlock title="How" scope="device">
        <SettingsSwitchRow
          label="Show notification details"
          note="Senders, subjects, event titles and locations, including on your lock screen"
          checked={prefs.previews}
          disabled={isDisabled}
          onChange={(previews) => notifier.changePrefs({ previews })}
        />
        {closedAlerts.available && (
          <SettingsSwitchRow
            label="Alerts while Tavro is closed"
            note={closedAlerts.busy ? 'Updating...' : 'An encrypted signal with no message content. Mail alerts only.'}
            checked={prefs.closed === true}
            disabled={isDisabled || !settings.canAlertWhenClosed}
            onChange={notifier.setClosed}
          />
        )}
        <SettingsSwitchRow
          label="Notify while I am using Tavro"
          checked={prefs.whileActive}
          disabled={isDisabled}
          onChange={(whileActive) => notifier.changePrefs({ whileActive })}
        />
        <SettingsSwitchRow
          label="Play sounds"
          note="New mail, events and tasks make a sound whenever Tavro is open, even with notifications off. When Tavro is closed, your system sound plays."
          checked={prefs.sound}
          disabled={isDisabled}
          onChange={notifier.setSound}
        />
      </SettingsBlock>
      {closedAlerts.error && <Alert>{closedAlerts.error}</Alert>}
      {error && <Alert>{error}</Alert>}
    </>
  )
}

/**
 * Picks the note for the main switch. The first matching reason wins, so the order matters: an
 * expired mailbox that is also blocked shows the sign-in note.
 */
function switchNote({ expired, isDenied, isOn, prefs }: ReturnType<typeof useNotificationSettings>): string {
  if (expired) return 'Paused until this mailbox signs in again'
  if (isDenied) return 'Blocked. Check site or system settings, then turn this on again.'
  // A denied permission has been handled above. What remains is a user who wants notifications
  // that are not in effect: enabled true with isOn false asks for permission, while enabled false
  // gets the general description below.
  if (prefs.enabled && !isOn) return 'Permission needed. Turn on to ask.'
  return 'Mail and selected calendar reminders while Tavro is open'
}
