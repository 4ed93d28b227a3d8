/*
 * Renders the choices and the delivery status of one notifier. `useNotificationSettings` derives
 * the values to show, and changes go straight to the notifier, so the components here hold no
 * state of their own. Handlers such as `notifier.turnOn` and `notifier.setSound` are passed on
 * without their object, so they must keep working when called that way.
 */
import { type ReactNode, useId } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { CheckField } from '../../ui/Field.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { useNotificationSettings } from './use-notification-settings.ts'

interface DeliverySettingsProps {
  notifier: ConnectionNotifier
}

/** A mailbox's notification settings, as shown in the notifications dialog. */
export function DeliverySettings({ notifier }: DeliverySettingsProps) {
  // Called once and handed to `DeliveryStatus`, so that both parts show the same values.
  const settings = useNotificationSettings(notifier)
  // `prefs.calendars` may be missing, which counts as no calendar selected. `isDisabled` applies
  // to whole groups, while the choice for alerts when closed has a further condition of its own.
  const { prefs, isDisabled, calendars, closedAlerts, error, warning } = settings
  // The error is placed after the check for browser support, so it is shown in either case.
  return (
    <>
      <p className="note">
        Get mail and selected calendar reminders while Tavro is open. Closing Tavro or your device sleeping pauses
        delivery unless alerts while closed are on. These preferences apply to this browser and connection.
      </p>
      {!notifier.supported ? (
        <p>This browser cannot deliver notifications here. Use a supported browser over HTTPS.</p>
      ) : (
        <div className="notification-columns">
          <DeliveryStatus notifier={notifier} settings={settings} />
          <div className="notification-column">
            <ChoiceGroup title="Notify me for" disabled={isDisabled}>
              {settings.session.accounts.map(({ id, name }) => (
                <CheckField
                  key={id}
                  label={name}
                  checked={prefs.accounts.includes(id)}
                  onChange={() => notifier.toggleAccount('accounts', id)}
                />
              ))}
            </ChoiceGroup>
            {calendars.length > 0 && (
              <ChoiceGroup title="Calendar reminders" disabled={isDisabled}>
                {calendars.map(({ id, name }) => (
                  <CheckField
                    key={id}
                    label={name}
                    checked={prefs.calendars?.includes(id) ?? false}
                    onChange={() => notifier.toggleAccount('calendars', id)}
                  />
                ))}
                <small>Uses reminders saved on your events and tasks.</small>
              </ChoiceGroup>
            )}
            {warning && <p role="status">{warning}</p>}
          </div>
          <ChoiceGroup title="Privacy and interruptions" disabled={isDisabled}>
            <ChoiceWithNote
              label="Show notification details"
              note="Shows senders, subjects, event titles and locations, including on your lock screen."
              checked={prefs.previews}
              onChange={(previews) => notifier.changePrefs({ previews })}
            />
            {closedAlerts.available && (
              <ChoiceWithNote
                label="Alerts while Tavro is closed"
                note="Your browser's push service relays an encrypted signal with no message content. Mail alerts only; details still follow the setting above."
                checked={prefs.closed === true}
                disabled={!settings.canAlertWhenClosed}
                onChange={notifier.setClosed}
              />
            )}
            <ChoiceWithNote
              label="Notify while I am using Tavro"
              checked={prefs.whileActive}
              onChange={(whileActive) => notifier.changePrefs({ whileActive })}
            />
            <ChoiceWithNote
              label="Allow notification sounds"
              note="Tavro plays its own sounds while it is open. When it is closed, your system sound plays instead."
              checked={prefs.sound}
              onChange={notifier.setSound}
            />
          </ChoiceGroup>
        </div>
      )}
      {error && <Alert>{error}</Alert>}
    </>
  )
}

/**
 * Being enabled and being on are different things: `prefs.enabled` is the user's choice, while
 * `isOn` decides whether notifications count as running. If they are enabled but not on, both
 * buttons appear, so the user can ask for permission again or give up.
 */
function DeliveryStatus({
  notifier,
  settings,
}: DeliverySettingsProps & { settings: ReturnType<typeof useNotificationSettings> }) {
  const { isOn, isDenied, expired, prefs, busy, mailStatus, calendarStatus, closedAlerts } = settings
  // The element with the status role stays on the page even when it is empty, because screen
  // readers announce changes inside an existing one more reliably. Mail and calendar status are
  // left out while the sign-in is expired, but the status of alerts when closed is not.
  return (
    <section className="notification-column">
      <h3>{deliveryTitle(settings)}</h3>
      <p className="note">
        {isDenied
          ? 'Turn notifications on to request permission. If blocked, check site or system settings.'
          : 'Permission is requested only when you turn notifications on.'}
      </p>
      {!isOn && (
        <button type="button" className="primary" disabled={!settings.canTurnOn} onClick={notifier.turnOn}>
          Turn notifications on
        </button>
      )}
      {prefs.enabled && (
        <button type="button" disabled={busy} onClick={() => notifier.changePrefs({ enabled: false })}>
          Turn notifications off
        </button>
      )}
      <button type="button" disabled={!settings.canTest} onClick={notifier.sendTest}>
        Send test notification
      </button>
      <div role="status" className="notification-status">
        {isOn && !expired && [mailStatus, calendarStatus].filter(Boolean).map((text) => <p key={text}>{text}</p>)}
        {closedAlerts.status && <p>{closedAlerts.status}</p>}
      </div>
      {closedAlerts.error && <Alert>{closedAlerts.error}</Alert>}
    </section>
  )
}

function deliveryTitle({ expired, isOn, prefs }: ReturnType<typeof useNotificationSettings>): string {
  // Checked first, so an expired sign-in reads as paused even if notifications are on.
  if (expired) return 'Notifications paused'
  if (isOn) return 'Notifications on'
  // Reached only if notifications aren't on. If the user has enabled them nevertheless, the title
  // asks for the permission.
  return prefs.enabled ? 'Permission needed' : 'Notifications off'
}

/**
 * A disabled fieldset also disables every control inside it, so the single fields don't need to
 * know about it.
 */
function ChoiceGroup({ title, disabled, children }: { title: string; disabled: boolean; children: ReactNode }) {
  return (
    <fieldset className="notification-column" disabled={disabled}>
      <legend>{title}</legend>
      {children}
    </fieldset>
  )
}

/**
 * `onChange` gets the new value instead of the event, so methods of the notifier that take a
 * boolean can be passed directly.
 */
interface ChoiceWithNoteProps {
  label: string
  note?: string
  checked: boolean
  disabled?: boolean
  onChange(checked: boolean): void
}

/**
 * `checked` and `disabled` are passed through to the field by way of `input`.
 */
function ChoiceWithNote({ label, note, onChange, ...input }: ChoiceWithNoteProps) {
  // Several of these are on the page at once, so each needs its own id to link the note to its
  // checkbox. Without a note, the attribute is omitted, as it would point to nothing.
  const noteId = useId()
  return (
    <div>
      <CheckField
        {...input}
        label={label}
        aria-describedby={note && noteId}
        onChange={(event) => onChange(event.target.checked)}
      />
      {note && <small id={noteId}>{note}</small>}
    </div>
  )
}
