/*
 * Renders the settings for reaching Proton Mail through a bridge on the same computer:
 * instructions, a port and security choice for each direction, and the certificate import. The
 * form keeps no state of its own. Each edit calls the bridge's `change` with only the part that
 * changed, and the new values come back through the `bridge` prop.
 */
import { Field } from '../../ui/Field.tsx'
import { CertificateField } from './CertificateField.tsx'
import { isPortText } from './provider-settings.ts'
import type { BridgeEndpoint, MailBridge } from './use-mail-bridge.ts'

/**
 * `busy` disables only the certificate import. The ports and security choices stay editable.
 */
export function BridgeSettingsForm({ bridge, busy }: { bridge: MailBridge; busy: boolean }) {
  const { imap, smtp, certificate, change } = bridge
  return (
    <section className="other-provider local-bridge" aria-label="Mail bridge settings">
      <section className="app-password-guide" aria-label="How to connect Proton Mail">
        <strong>Proton Mail connects through Proton Bridge on this computer</strong>
        <ol>
          <li>Install Proton Bridge, sign in to it and leave it running. Proton offers Bridge on paid plans.</li>
          <li>
            In Bridge, open your account’s mailbox details. Use the username and the Bridge password shown there, not
            your Proton password.
          </li>
          <li>
            In Bridge settings, open Advanced settings and choose Export TLS certificates. Import the certificate file
            (cert.pem) below.
          </li>
        </ol>
        <p>
          Tavro only connects to the bridge on this computer, always encrypted, and only when it presents the
          certificate you import.
        </p>
      </section>
      <EndpointFields
        label="Incoming mail port (IMAP)"
        name="bridge-imap-port"
        securityLabel="Incoming mail security"
        value={imap}
        onChange={(imap) => change({ imap })}
      />
      <EndpointFields
        label="Outgoing mail port (SMTP)"
        name="bridge-smtp-port"
        securityLabel="Outgoing mail security"
        value={smtp}
        onChange={(smtp) => change({ smtp })}
      />
      <CertificateField
        label="Bridge certificate file"
        buttonLabel="Import the Bridge certificate"
        value={certificate}
        disabled={busy}
        required
        importedNote={(name) => `Certificate imported (${name}).`}
        missingNote="No certificate yet. Tavro cannot connect to the bridge without it."
        onChange={(certificate) => change({ certificate })}
      />
    </section>
  )
}

interface EndpointFieldsProps {
  label: string
  name: string
  securityLabel: string
  /**
   * Both the port and the security choice, since an edit to one has to pass the other along.
   */
  value: BridgeEndpoint
  /**
   * Receives a complete endpoint, not just the changed field.
   */
  onChange(endpoint: BridgeEndpoint): void
}

/**
 * Edits copy the current endpoint and replace one field. With port '1143' and security 'starttls',
 * choosing SSL/TLS reports port '1143' and security 'tls'.
 */
function EndpointFields({ label, name, securityLabel, value, onChange }: EndpointFieldsProps) {
  // The port is text, so the input can hold an empty or unfinished value while the user types. It
  // is trimmed on each change and marked invalid, not rejected, when isPortText refuses it. The
  // cast of the selected security holds only while the option values match those of
  // BridgeEndpoint.
  const { port, security } = value
  return (
    <div className="server-fields">
      <Field label={label}>
        <input
          type="text"
          name={name}
          inputMode="numeric"
          required
          maxLength={5}
          aria-invalid={!isPortText(port)}
          value={port}
          onChange={({ target }) => onChange({ ...value, port: target.value.trim() })}
        />
      </Field>
      <select
        aria-label={securityLabel}
        value={security}
        onChange={({ target }) => onChange({ ...value, security: target.value as BridgeEndpoint['security'] })}
      >
        <option value="starttls">STARTTLS</option>
        <option value="tls">SSL/TLS</option>
      </select>
    </div>
  )
}
