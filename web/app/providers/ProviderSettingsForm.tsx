/*
 * Renders the settings step for a provider outside the server's list, following the phase of the
 * `provider` object. An unsupported provider gets only an explanation, the review phase gets the
 * editable server fields, and the other phases share the lookup screen. The servers, login,
 * certificate and phase all live in `provider`. The components here only display them and call its
 * functions, so what appears next depends on the phase that comes back.
 */
import type { ReactNode } from 'react'
import { CheckField, Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { focusEmptyField } from '../focus-empty-field.ts'
import { CertificateField } from './CertificateField.tsx'
import type { OtherProvider } from './use-other-provider.ts'

interface ProviderSettingsFormProps {
  provider: OtherProvider
  busy: boolean
  /**
   * Whether servers on a private network are offered. Without it, neither the checkbox nor the
   * certificate import appears, even if the provider is marked as private.
   */
  privateHosts: boolean
}

/**
 * The outgoing ports that are always offered. SettingsReview adds the current port if it is
 * another one.
 */
const SMTP_PORT_CHOICES = [465, 587]

/** The mail servers of a provider that isn't in the list of this Tavro server. */
export function ProviderSettingsForm({ provider, busy, privateHosts }: ProviderSettingsFormProps) {
  const { phase } = provider
  return (
    <section className="other-provider" aria-label="Provider settings">
      {phase.name === 'unsupported' && (
        <p role="note">
          <strong>{phase.label} cannot be connected here.</strong> {phase.reason}
        </p>
      )}
      {phase.name === 'review' && <SettingsReview provider={provider} busy={busy} privateHosts={privateHosts} />}
      {phase.name !== 'unsupported' && phase.name !== 'review' && <SettingsLookup provider={provider} busy={busy} />}
    </section>
  )
}

/**
 * Covers the time before, during and after a failed search. Once the phase becomes 'review', the
 * parent replaces this screen with the server fields.
 */
function SettingsLookup({ provider, busy }: { provider: OtherProvider; busy: boolean }) {
  const { phase, domain, find, enterManually } = provider
  // A running search disables the search button, so it can't start a second one. Entering the
  // settings by hand stays possible during a search, and also without a domain, which the search
  // needs.
  const isSearching = phase.name === 'searching'
  return (
    <>
      <p className="note">
        Tavro looks up your provider’s mail servers from the part of your address after the @. You can check and change
        what it finds before connecting.
      </p>
      {phase.name === 'failed' && <StatusLine>{phase.message} You can enter the settings yourself.</StatusLine>}
      <button
        type="button"
        className="primary"
        disabled={busy || isSearching || !domain}
        aria-busy={isSearching}
        onClick={find}
      >
        {isSearching ? 'Looking up settings…' : 'Find my mail settings'}
      </button>
      <button type="button" className="link" disabled={busy} onClick={enterManually}>
        Enter settings myself
      </button>
    </>
  )
}

/**
 * Each edit sends only the changed field to `changeServers`. For example, typing a new incoming
 * host sends just `imapHost`.
 */
function SettingsReview({ provider, busy, privateHosts }: ProviderSettingsFormProps) {
  const { servers, changeServers, login, changeLogin, isPrivate, setPrivate } = provider
  const { imapHost, imapPort, smtpHost, smtpPort } = servers
  // The select needs an option for its current value. Port 587 leaves the list as 465 and 587,
  // while 2525 gives 465, 587 and 2525. Since the list is derived from the current port, the extra
  // option disappears once the user picks another one.
  const smtpPorts = SMTP_PORT_CHOICES.includes(smtpPort) ? SMTP_PORT_CHOICES : [...SMTP_PORT_CHOICES, smtpPort]
  // The incoming port is shown but can't be changed, as its select is disabled and has one option.
  // The outgoing select reports text, so its value is converted to a number before it is stored.
  return (
    <>
      <StatusLine>{originText(provider)}</StatusLine>
      <ServerFields
        label="Incoming mail server (IMAP)"
        name="imap-host"
        placeholder="imap.example.com"
        host={imapHost}
        onHostChange={(imapHost) => changeServers({ imapHost })}
      >
        <select aria-label="Incoming mail port" disabled value={imapPort}>
          <option value={imapPort}>{portLabel(imapPort)}</option>
        </select>
      </ServerFields>
      <ServerFields
        label="Outgoing mail server (SMTP)"
        name="smtp-host"
        placeholder="smtp.example.com"
        host={smtpHost}
        onHostChange={(smtpHost) => changeServers({ smtpHost })}
      >
        <select
          aria-label="Outgoing mail port"
          value={smtpPort}
          onChange={({ target }) => changeServers({ smtpPort: Number(target.value) })}
        >
          {smtpPorts.map((port) => (
            <option key={port} value={port}>
              {portLabel(port)}
            </option>
          ))}
        </select>
      </ServerFields>
      <Field label="Username, if it is not your email address">
        <input
          type="text"
          maxLength={320}
          autoComplete="off"
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
          value={login}
          onChange={({ target }) => changeLogin(target.value)}
        />
      </Field>
      {privateHosts && (
        <CheckField
          label="This server is on my home or office network"
          checked={isPrivate}
          onChange={({ target }) => setPrivate(target.checked)}
        />
      )}
      {privateHosts && isPrivate && <PrivateServer provider={provider} busy={busy} />}
      <p className="note">
        The connection is always encrypted, and the server’s certificate is checked.{' '}
        <LookUpAgainButton provider={provider} />
      </p>
    </>
  )
}

interface ServerFieldsProps {
  label: string
  name: string
  placeholder: string
  host: string
  onHostChange(host: string): void
  /** The field for the port. */
  children: ReactNode
}

/**
 * Puts a host input next to the port control that the caller passes as children, because the two
 * directions differ only in that control.
 */
function ServerFields({ label, name, placeholder, host, onHostChange, children }: ServerFieldsProps) {
  return (
    <div className="server-fields">
      <Field label={label}>
        <input
          ref={focusEmptyField}
          type="text"
          name={name}
          required
          maxLength={253}
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
          placeholder={placeholder}
          value={host}
          onChange={({ target }) => onHostChange(target.value)}
        />
      </Field>
      {children}
    </div>
  )
}

/**
 * The certificate isn't marked as required here, so CertificateField offers to remove it and
 * reports its absence as 'optional'. An import that fails sets the provider's certificate to
 * `undefined`.
 */
function PrivateServer({ provider, busy }: { provider: OtherProvider; busy: boolean }) {
  return (
    <>
      <p className="note">
        Tavro will connect to a private address on your network. Only choose this for a mail server you run or trust.
        The connection is still encrypted and the server’s certificate is still checked.
      </p>
      <CertificateField
        label="Server certificate file"
        buttonLabel="Import its certificate (optional)"
        value={provider.certificate}
        disabled={busy}
        importedNote={(name) => `Certificate imported (${name}). Tavro accepts only this certificate from the server.`}
        missingNote="Only needed when the server uses a certificate it made itself. Tavro then accepts that certificate and no other."
        onChange={provider.setCertificate}
      />
    </>
  )
}

function LookUpAgainButton({ provider }: { provider: OtherProvider }) {
  const { phase, domain, find, lookUpAgain } = provider
  // Without a domain there is nothing to search for. The phase check also gives TypeScript access
  // to `origin`, which is read from the review phase.
  if (phase.name !== 'review' || !domain) return null
  const { origin } = phase
  // Only these two origins have their own wording. Others, such as 'srv', use the general text.
  // Saved settings also need a different function, `lookUpAgain`, while the rest call `find`.
  const text = { saved: 'Look them up again', manual: 'Find them for me' }[origin as string] ?? 'Look up again'
  return (
    <button type="button" className="link" onClick={origin === 'saved' ? lookUpAgain : find}>
      {text}
    </button>
  )
}

/**
 * Tells the user where the shown settings came from, and so how much to check them. The two
 * origins without any found settings return early, because the closing request to check them
 * wouldn't make sense there.
 */
function originText({ phase, domain }: OtherProvider): string {
  if (phase.name !== 'review') return ''
  const { origin, label } = phase
  if (origin === 'manual') return 'Enter the settings from your provider’s help page.'
  if (origin === 'none')
    return `${domain} does not publish its mail settings. Enter them from your provider's help page.`
  // A new origin needs an entry here or an early return above. Otherwise the sentence would begin
  // with "undefined".
  const messages = {
    saved: `Using the settings saved on this device for ${domain}.`,
    preset: `These are the published settings for ${label}.`,
    srv: `Found in the DNS records of ${domain}.`,
    autoconfig: `Found in the settings ${domain} publishes.`,
  }
  return `${messages[origin]} Check them, and change anything that is wrong.`
}

/**
 * Only 587 is labelled STARTTLS. Any other port, such as 465 or 993, is labelled TLS.
 */
function portLabel(port: number): string {
  return `${port} · ${port === 587 ? 'STARTTLS' : 'TLS'}`
}
