import type { AddressClass } from './http/public-address.ts'

/** One mail server that people can sign in to, as the validated configuration gives it. */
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
   * The name with which this server signs its checks of senders, when it removes what others write in that name.
   * Outside the JSON text of the configuration, as it says nothing about sign-ins.
   */
  authenticationServer?: string
  /** A per-user "Other mail provider" entry, built for one sign-in; never part of the configuration. */
  custom?: boolean
  /** What an "Other mail provider" calls the user, where that is not the address. */
  login?: string
  /** Where an "Other mail provider" is reached, when that is not the public internet. */
  network?: 'private' | 'loopback'
  imap?: MailEndpoint
  smtp?: MailEndpoint
  /** Completes a sign-in name that is no address. */
  emailDomain?: string
  /** The sign-in guide that fits this provider. */
  provider?: string
}

/** One side of an IMAP provider. */
export interface MailEndpoint {
  host: string
  port: number
  security: 'tls' | 'starttls' | 'none'
  tls?: TrustedAuthority | PinnedCertificate
  /** The provider files submitted mail in its Sent folder itself. */
  savesSent?: boolean
  /** Present when a user named the host: which addresses a connection may reach. */
  guard?: { classes: AddressClass[] } | { allowPrivate: boolean }
}

/** A certificate authority beside the well-known ones. */
export interface TrustedAuthority {
  caFile?: string
  /** The name that the certificate must carry, in place of the host. */
  serverName?: string
}

/** The one certificate that is accepted. */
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
