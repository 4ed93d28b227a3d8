import type { AddressClass } from './http/public-address.ts'

/** A mail server that people can sign in to. */
export interface ServerEntry {
  id: string
  kind?: 'jmap' | 'imap'
  label?: string
  sessionUrl: string
  allowedOrigins: string[]
  allowLoopbackHttp: boolean
  password?: boolean
  oauth?: OAuthSettings
  drafts?: boolean
  mailActions?: boolean
  sending?: boolean
  sendRecipientAllowlist?: string[]
  /**
   * The name that this server writes into its `Authentication-Results` headers (RFC 8601). Set it only if the server
   * removes forged headers with that name. Non-enumerable in the `AppConfig`.
   */
  authenticationServer?: string
  /** Whether a user has entered the settings as "Other mail provider". Never set in the configuration. */
  custom?: boolean
  /** The user name at an "Other mail provider", if it isn't the email address. */
  login?: string
  /** Set if an "Other mail provider" isn't on the public internet. */
  network?: 'private' | 'loopback'
  imap?: MailEndpoint
  smtp?: MailEndpoint
  /** The domain of users who sign in without one. */
  emailDomain?: string
  /** Selects the sign-in guide for this provider. */
  provider?: string
}

/** The IMAP or SMTP server of a provider. */
export interface MailEndpoint {
  host: string
  port: number
  security: 'tls' | 'starttls' | 'none'
  tls?: TrustedAuthority | PinnedCertificate
  /** Whether the provider itself saves sent messages in the Sent folder. */
  savesSent?: boolean
  /** The addresses to which connections are allowed. Only set if a user has entered the host. */
  guard?: { classes: AddressClass[] } | { allowPrivate: boolean }
}

/** An additional certificate authority. */
export interface TrustedAuthority {
  caFile?: string
  /** The name in the certificate, if it isn't the host name. */
  serverName?: string
}

/** The only certificate that is accepted. */
export interface PinnedCertificate {
  certificate: string
  fingerprint: string
}

export interface OAuthSettings {
  issuer: string
  metadataUrl: string
  clientId: string
  scope: string
  clientSecret?: string
}
