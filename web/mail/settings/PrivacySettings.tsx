/*
 * Lets the user manage which domains and senders may load remote images, and where that list is
 * kept. One trust object, read for the chosen scope, is handed to the list, the domain form and
 * the sync section, so they show the same state. Their changes go through one shared attempt
 * function, which reports success to the caller and leaves a failure to the alert at the bottom.
 * Whether the list can be edited depends on the mode and is decided once for both the list and the
 * form.
 */
import { type FormEvent, useRef, useState } from 'react'
import type { ImageTrustRules } from '../../../shared/mail/organizing.ts'
import { Alert } from '../../ui/Alert.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { SettingsBlock } from '../../ui/SettingsBlock.tsx'
import { SettingsRow, SettingsSwitchRow } from '../../ui/SettingsRow.tsx'
import { useTask } from '../../ui/use-task.ts'
import { accountSource, preferenceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { normalizeImageDomain } from '../reader/image-trust-lists.ts'
import { useImageTrust } from '../reader/use-image-trust.ts'
import './privacy-settings.css'

interface PrivacySettingsProps {
  /**
   * Selects the account scope whose permissions are shown. If it is missing or empty, the scope of
   * the current source is used.
   */
  scopeOverride?: string
  /** The domain to fill in, if the dialog was opened to allow it. */
  initialDomain?: string
}

/**
 * Taken from the hook's return type, so the sections here follow its shape without a second
 * declaration.
 */
type Trust = ReturnType<typeof useImageTrust>

/** Runs a change and shows its error. Returns true if it succeeded. */
type Attempt = (change: () => Promise<void>) => Promise<boolean>

/**
 * Serves as the placeholder and as the example in the error message, so the two agree.
 */
const EXAMPLE = 'example.org'

/** Which senders may load remote images, and whether that is synced to other devices. */
export function PrivacySettings({ scopeOverride, initialDomain = '' }: PrivacySettingsProps) {
  const source = useSource()
  const scope = scopeOverride || preferenceScope(source)
  // The source is looked up by scope, because an overridden scope may belong to another account
  // than the current one.
  const trust = useImageTrust(scope, accountSource(source, scope)?.imageTrust)
  const { error, run: save, setError } = useTask()
  const attempt: Attempt = (change) => save(change, 'Image permissions could not be saved.')
  const { mode, busy, writable } = trust
  // A local list can be edited unless a change is running. A synced one must also be writable.
  // While the mode is "checking" or "unavailable", editing is off, since it isn't settled which
  // list would be changed.
  const editable = !busy && (mode === 'local' || (mode === 'synced' && writable))

  return (
    <>
      <SettingsBlock title="Remote images" scope={mode === 'synced' ? 'server' : 'device'}>
        <SettingsRow
          label="Blocked unless you allow them"
          note="Loading remote images can tell a sender you opened their mail"
        />
        <SavedPermissions trust={trust} editable={editable} attempt={attempt} />
        <DomainForm initialDomain={initialDomain} trust={trust} editable={editable} attempt={attempt} />
      </SettingsBlock>
      {trust.supported && <SyncSettings trust={trust} attempt={attempt} onRetry={() => setError('')} />}
      {error && <Alert className="settings-error">{error}</Alert>}
    </>
  )
}

interface ListProps {
  trust: Trust
  editable: boolean
  attempt: Attempt
}

function SavedPermissions({ trust, editable, attempt }: ListProps) {
  const { domains, senders } = trust.value
  // The last argument tells whether the value is allowed. The domain form passes true to the same
  // function to add one.
  const remove = (kind: 'domain' | 'sender', value: string) => attempt(() => trust.change(kind, value, false))
  // Chooses between the two explanations, and hides the chips if both lists are empty.
  const hasRules = domains.length + senders.length > 0
  return (
    <div className="settings-row settings-permissions" role="group" aria-label="Saved image permissions">
      <span className="settings-label">
        <strong>Always allowed</strong>
        <small>
          {hasRules
            ? 'Images from these exact domains and senders load by themselves'
            : 'No saved permissions. Images load only when you choose.'}
        </small>
      </span>
      {hasRules && (
        <div className="settings-chips">
          {domains.map((domain) => (
            <span key={domain} className="settings-chip">
              {domain}
              <IconButton
                name="x"
                label={`Remove domain permission ${domain}`}
                disabled={!editable}
                onClick={() => remove('domain', domain)}
              />
            </span>
          ))}
          {senders.map((sender) => (
            <span key={sender} className="settings-chip">
              {sender} <small>sender</small>
              <IconButton
                name="x"
                label={`Remove sender permission ${sender}`}
                disabled={!editable}
                onClick={() => remove('sender', sender)}
              />
            </span>
          ))}
        </div>
      )}
    </div>
  )
}

/**
 * Adds one domain at a time. The field is cleared only after the change has succeeded, so a
 * rejected entry can be corrected without typing it again.
 */
function DomainForm({ trust, editable, attempt, initialDomain }: ListProps & { initialDomain: string }) {
  // The initial domain is just a suggestion. It isn't allowed until the user submits the form, and
  // a later change of the property doesn't replace what was typed.
  const [typed, setTyped] = useState(initialDomain)
  const field = useRef<HTMLInputElement>(null)
  const allow = async (event: FormEvent) => {
    // Otherwise, the browser would submit the form itself and load the page again.
    event.preventDefault()
    // The domain is checked inside the attempt, so that an invalid entry is reported in the same
    // way as a failed save.
    const allowed = await attempt(async () => {
      const domain = normalizeImageDomain(typed)
      if (!domain) throw new Error(`Enter a domain such as ${EXAMPLE}, without a URL or wildcard.`)
      // Stores the normalized domain, not the typed text.
      await trust.change('domain', domain, true)
    })
    if (!allowed) return
    setTyped('')
    // Lets the user type the next domain right away.
    field.current?.focus()
  }
  return (
    <form className="settings-row settings-domain" onSubmit={allow}>
      <span className="settings-label">
        <strong>Add a domain</strong>
        <small>Applies to that exact domain, not its subdomains</small>
      </span>
      <span className="settings-control">
        <input
          ref={field}
          type="text"
          aria-label="Trusted sender domain"
          placeholder={EXAMPLE}
          maxLength={253}
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
          disabled={!editable}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        <button type="submit" className="button" disabled={!editable || !typed.trim()}>
          Allow domain
        </button>
      </span>
    </form>
  )
}

/**
 * The list that sync starts with unless the user chooses to copy the permissions of this device.
 */
const NO_RULES: ImageTrustRules = { senders: [], domains: [] }

interface SyncSettingsProps extends Omit<ListProps, 'editable'> {
  /** Called when the permissions are loaded again, to clear the last error. */
  onRetry(): void
}

/**
 * Turns sync on or off. Turning it on saves at once, while turning it off first asks, because that
 * removes the synced list. While the mode is being checked or is unavailable, a status row takes
 * the place of the switch.
 */
function SyncSettings({ trust, attempt, onRetry }: SyncSettingsProps) {
  // This error explains why the synced permissions are unavailable. Failed changes are reported by
  // the attempt instead.
  const { mode, value: rules, writable, busy, error, refresh, save } = trust
  const [include, setInclude] = useState(false)
  // While the question is open, the switch already shows "off", although sync is still on.
  const [confirming, setConfirming] = useState(false)
  const synced = mode === 'synced'
  // Saves the given rules as the synced list, or turns sync off if they are null. The parameter
  // hides the outer rules, so the caller decides what is saved.
  const store = async (rules: ImageTrustRules | null) => {
    // After a failure, the copy choice and the open question stay as they were, ready for another
    // try.
    if (!(await attempt(() => save(rules)))) return
    setInclude(false)
    setConfirming(false)
  }
  const toggle = (on: boolean) => {
    // Turning the switch on while still synced is possible only when the question is open. It then
    // saves nothing and withdraws the question, as "Keep sync" does.
    if (on && !synced) store(include ? rules : NO_RULES)
    else setConfirming(!on)
  }

  if (mode === 'checking' || mode === 'unavailable') {
    return (
      <SettingsBlock title="Sync" scope="server">
        {mode === 'checking' ? (
          <SettingsRow label="Checking saved permissions..." />
        ) : (
          <SettingsRow label="Synced permissions are unavailable" note={error}>
            <button
              type="button"
              onClick={() => {
                // Clears the error of an earlier change, which is held by the parent and which
                // loading the permissions again would not remove.
                onRetry()
                refresh()
              }}
            >
              Retry permissions
            </button>
          </SettingsRow>
        )}
      </SettingsBlock>
    )
  }
  return (
    <SettingsBlock title="Sync" scope="server">
      <SettingsSwitchRow
        label="Save image permissions on the server"
        note={
          synced
            ? 'Your other Tavro devices use the same list.'
            : 'So your other devices use the same list. Device permissions are copied only if you choose.'
        }
        checked={synced && !confirming}
        disabled={!writable || busy}
        onChange={toggle}
      />
      {!synced && rules.senders.length + rules.domains.length > 0 && (
        <SettingsSwitchRow
          label="Include the permissions listed above"
          note="Copy this device's list when sync turns on"
          checked={include}
          onChange={setInclude}
        />
      )}
      {confirming && (
        <SettingsRow
          className="settings-question"
          label="Turn off sync?"
          note="This removes the synced list. Images will ask for permission again on devices that used it."
        >
          <button type="button" onClick={() => setConfirming(false)}>
            Keep sync
          </button>
          <button type="button" className="danger" disabled={busy} onClick={() => store(null)}>
            Turn off sync and clear permissions
          </button>
        </SettingsRow>
      )}
    </SettingsBlock>
  )
}
