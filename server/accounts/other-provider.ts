import type { Bridge } from '../bridge/bridge.ts'
import { CustomError, customDefinition, customServer } from '../bridge/providers/other-provider.ts'
import type { AppConfig } from '../config.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'

/**
 * Returns the server entry for the settings of an "Other mail provider". The same settings always have the same entry.
 */
export function customEntry(
  { config, bridge }: { config: AppConfig; bridge: Bridge },
  definition: unknown,
  username: unknown,
): ServerEntry {
  const policy = config.providerPolicy
  return bridge.register(customServer(customDefinition(definition, username, policy), policy))
}

const FAILURES: Record<string, [status: number, code: string, message: string]> = {
  DISABLED: [403, 'PROVIDER_DISABLED', 'Other mail providers are not enabled on this Tavro server.'],
  CERTIFICATE: [
    400,
    'PROVIDER_CERTIFICATE',
    'Tavro needs the certificate file that your mail bridge or server exported. Choose the certificate (for Proton Bridge, cert.pem), not its key. An expired certificate is refused.',
  ],
  DOMAIN: [403, 'PROVIDER_NOT_ALLOWED', 'This Tavro server does not allow that mail provider.'],
  UNSUPPORTED: [
    400,
    'PROVIDER_UNSUPPORTED',
    'That provider cannot be used with an app password here. Outlook, Hotmail and Microsoft 365 need Sign in with Microsoft, Proton Mail needs Proton Bridge on your own computer, and Tuta has no IMAP.',
  ],
  INVALID: [
    400,
    'PROVIDER_SETTINGS',
    'Enter your full email address and the mail server names your provider publishes, such as imap.example.com. Incoming mail uses port 993. Outgoing mail uses port 465 or 587.',
  ],
}

/**
 * Converts an error about invalid settings to a failure with a message for the user. Returns other errors unchanged.
 */
export function customFailure(error: unknown): unknown {
  if (!(error instanceof CustomError)) return error
  return new Failure(...(FAILURES[error.code] ?? FAILURES.INVALID!))
}
