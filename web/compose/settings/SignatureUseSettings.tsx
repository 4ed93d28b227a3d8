/*
 * Shows the preferences for automatic signatures as toggle buttons and a list of positions.
 * `useSignaturePreferences` supplies the values for the given scope, and each control passes
 * `change` only the one field that it sets. The outcome from that hook decides whether the alert
 * about a failed save appears. With an empty scope the controls are disabled.
 */
import { Alert } from '../../ui/Alert.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSelectRow } from '../../ui/SettingsRow.tsx'
import { useSignaturePreferences } from '../signatures/use-signature-preferences.ts'
import './signature-use-settings.css'

/**
 * `field` is the preference that a button reads and flips, `text` is what it shows, and `label` is
 * its accessible name. The constant assertion keeps the field names as literal types, so that they
 * can index the preferences.
 */
const KINDS = [
  { field: 'newMessages', text: 'New mail', label: 'New messages' },
  { field: 'replies', text: 'Replies', label: 'Replies and reply all' },
  { field: 'forwards', text: 'Forwards', label: 'Forwards' },
] as const

/**
 * These values must stay in step with the change handler below, which stores anything but 'after'
 * as 'before'.
 */
const PLACEMENTS = [
  { value: 'before', label: 'Above the quoted message' },
  { value: 'after', label: 'Below the quoted message' },
]

/** Selects which messages get a signature automatically. */
export function SignatureUseSettings({ scope }: { scope: string }) {
  const { preferences, outcome, change } = useSignaturePreferences(scope)
  return (
    <>
      <SettingsBlock title="Signature use" scope="device">
        <SettingsRow
          label="Insert automatically in"
          note="Applies to every sender in this mailbox. You can always insert a signature by hand."
        >
          <div className="settings-toggles" role="group" aria-label="Insert signature automatically in">
            {KINDS.map(({ field, text, label }) => (
              <button
                key={field}
                type="button"
                aria-label={label}
                aria-pressed={preferences[field]}
                disabled={!scope}
                onClick={() => change({ [field]: !preferences[field] })}
              >
                {text}
              </button>
            ))}
          </div>
        </SettingsRow>
        <SettingsSelectRow
          label="Position in replies"
          note="Where the signature goes in replies and forwards"
          value={preferences.placement}
          options={PLACEMENTS}
          disabled={!scope}
          onChange={(value) => change({ placement: value === 'after' ? 'after' : 'before' })}
        />
      </SettingsBlock>
      {outcome === 'failed' && (
        <Alert className="settings-error">
          These preferences could not be saved. Your previous choices are still in use.
        </Alert>
      )}
    </>
  )
}
