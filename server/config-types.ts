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
  /** A per-user "Other mail provider" entry, built for one sign-in; never part of the configuration. */
  custom?: boolean
  imap?: Record<string, unknown>
  smtp?: Record<string, unknown>
  emailDomain?: string
  provider?: string
}

export interface OAuthSettings {
  issuer: string
  metadataUrl: string
  clientId: string
  scope: string
  clientSecret?: string
}
