import { type ReactNode, useId } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { CheckField } from '../../ui/Field.tsx'
import type { ConnectionAlerts } from './connection-alerts.ts'
import { useAlertChoices } from './use-alert-choices.ts'

interface DeliverySettingsProps {
  alerts: ConnectionAlerts
}

/** What a mailbox tells of in this browser, in the dialog of the notifications. */
export function DeliverySettings({ alerts }: DeliverySettingsProps) {
  const choices = useAlertChoices(alerts)
  const { prefs, isFixed, calendars, closedAlerts, error, problem } = choices
  return (
    <>
      <p className="note">
        Get mail and selected calendar reminders while Tavro is open. Closing Tavro or your device sleeping pauses
        delivery unless alerts while closed are on. These preferences apply to this browser and connection.
      </p>
      {!alerts.supported ? (
        <p>This browser cannot deliver notifications here. Use a supported browser over HTTPS.</p>
      ) : (
        <div className="notification-columns">
          <Delivery alerts={alerts} choices={choices} />
          <div className="notification-column">
            <Choices title="Notify me for" disabled={isFixed}>
              {choices.session.accounts.map(({ id, name }) => (
                <CheckField
                  key={id}
                  label={name}
                  checked={prefs.accounts.includes(id)}
                  onChange={() => alerts.toggleAccount('accounts', id)}
                />
              ))}
            </Choices>
            {calendars.length > 0 && (
              <Choices title="Calendar reminders" disabled={isFixed}>
                {calendars.map(({ id, name }) => (
                  <CheckField
                    key={id}
                    label={name}
                    checked={prefs.calendars?.includes(id) ?? false}
                    onChange={() => alerts.toggleAccount('calendars', id)}
                  />
                ))}
                <small>Uses reminders saved on your events and tasks.</small>
              </Choices>
            )}
            {problem && <p role="status">{problem}</p>}
          </div>
          <Choices title="Privacy and interruptions" disabled={isFixed}>
            <NotedChoice
              label="Show notification details"
              note="Shows senders, subjects, event titles and locations, including on your lock screen."
              checked={prefs.previews}
              onChange={(previews) => alerts.change({ previews })}
            />
            {closedAlerts.available && (
              <NotedChoice
                label="Alerts while Tavro is closed"
                note="Your browser's push service relays an encrypted signal with no message content. Mail alerts only; details still follow the setting above."
                checked={prefs.closed === true}
                disabled={!choices.mayAlertClosed}
                onChange={alerts.setClosed}
              />
            )}
            <NotedChoice
              label="Notify while I am using Tavro"
              checked={prefs.whileActive}
              onChange={(whileActive) => alerts.change({ whileActive })}
            />
            <NotedChoice
              label="Allow notification sounds"
              note="Tavro plays its own sounds while it is open. When it is closed, your system sound plays instead."
              checked={prefs.sound}
              onChange={alerts.setSound}
            />
          </Choices>
        </div>
      )}
      {error && <Alert>{error}</Alert>}
    </>
  )
}

function Delivery({ alerts, choices }: DeliverySettingsProps & { choices: ReturnType<typeof useAlertChoices> }) {
  const { isOn, isDenied, expired, prefs, busy, mailStatus, calendarStatus, closedAlerts } = choices
  return (
    <section className="notification-column">
      <h3>{deliveryState(choices)}</h3>
      <p className="note">
        {isDenied
          ? 'Turn notifications on to request permission. If blocked, check site or system settings.'
          : 'Permission is requested only when you turn notifications on.'}
      </p>
      {!isOn && (
        <button type="button" className="primary" disabled={!choices.mayTurnOn} onClick={alerts.turnOn}>
          Turn notifications on
        </button>
      )}
      {prefs.enabled && (
        <button type="button" disabled={busy} onClick={() => alerts.change({ enabled: false })}>
          Turn notifications off
        </button>
      )}
      <button type="button" disabled={!choices.mayTest} onClick={alerts.sendTest}>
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

function deliveryState({ expired, isOn, prefs }: ReturnType<typeof useAlertChoices>): string {
  if (expired) return 'Notifications paused'
  if (isOn) return 'Notifications on'
  return prefs.enabled ? 'Permission needed' : 'Notifications off'
}

function Choices({ title, disabled, children }: { title: string; disabled: boolean; children: ReactNode }) {
  return (
    <fieldset className="notification-column" disabled={disabled}>
      <legend>{title}</legend>
      {children}
    </fieldset>
  )
}

interface NotedChoiceProps {
  label: string
  note?: string
  checked: boolean
  disabled?: boolean
  onChange(checked: boolean): void
}

function NotedChoice({ label, note, onChange, ...input }: NotedChoiceProps) {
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
