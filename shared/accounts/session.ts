/** The response of the local API if a request fails. */
export interface ErrorReply {
  code: string
  message: string
}

export interface PublicAccount {
  id: string
  name: string
  readOnly: boolean
}

export interface MailAccount extends PublicAccount {
  /** The account's JMAP capabilities. */
  capabilities: string[]
}

export interface ContactAccount extends PublicAccount {
  mayCreateAddressBook: boolean
}

export interface FileAccount extends PublicAccount {
  personal: boolean
}

/** What the page knows about a signed-in connection. */
export interface PublicSession {
  connectionId: string
  /** Changes with each new sign-in. Requests contain it, so that an old page can't use the new sign-in. */
  connectionVersion: string
  csrf: string
  /** Whether the user stays signed in after closing the browser. */
  remember: boolean
  /** The user wanted to stay signed in, but the server could not store that. */
  notRemembered?: true
  serverId: string
  serverLabel: string
  /** Only for an "Other mail provider". */
  customProvider?: ProviderSettings
  username: string
  accounts: MailAccount[]
  primaryAccountId: string
  contactAccounts: ContactAccount[]
  primaryContactAccountId: string | null
  calendarAccounts: PublicAccount[]
  primaryCalendarAccountId: string | null
  fileAccounts: FileAccount[]
  primaryFileAccountId: string | null
  sharingAccounts: PublicAccount[]
  tagCatalogAccounts: string[]
  imageTrustAccounts: string[]
  calendarAvailabilityAccounts: string[]
  officeEditorOrigins?: string[]
  readOnly: boolean
  draftsAvailable: boolean
  mailActionsAvailable: boolean
  tagsAvailable: boolean
  templatesAvailable: boolean
  mailImportAvailable: boolean
  contactMailAvailable: boolean
  contactEventsAvailable: boolean
  contactMergesAvailable: boolean
  calendarSchedulingAvailable: boolean
  calendarFeedsAvailable: boolean
  calendarAlertsAvailable: boolean
  /**
   * Whether the mail server is Stalwart, where each event stores its own reminders instead of using the default ones of
   * its calendar. Also used to recognize Stalwart where it differs in other ways.
   */
  legacyCalendarAlerts: boolean
  fileFoldersAvailable: boolean
  fileStagesAvailable: boolean
}

/** A sign-in with a password. */
export interface SignInRequest {
  /** "other" for an "Other mail provider", whose settings are in `provider`. */
  serverId: string
  username: string
  password: string
  remember: boolean
  provider?: ProviderSettings
  /** Adds the connection to the one that sends the request. */
  addConnection?: true
}

/** The settings of an "Other mail provider", without secrets. */
export interface ProviderSettings {
  imap: ProviderEndpoint
  smtp: ProviderEndpoint
  /** The user name, if it isn't the email address. */
  login?: string
  /** Undefined if the provider is on the public internet. */
  network?: 'private' | 'loopback'
  /** If set, no other certificate is accepted. */
  certificate?: string
}

export interface HostAndPort {
  host: string
  port: number
}

export interface ProviderEndpoint extends HostAndPort {
  /** Only for a mail bridge on this computer. For other servers it follows from the port. */
  security?: 'starttls' | 'tls'
}

/** The result of a search for the settings of an email address. */
export type FoundProvider =
  | { source: 'none' }
  /** Tavro doesn't support the provider, for this reason. */
  | { source: 'unsupported'; provider: string; label: string; reason: string }
  /** The provider needs a mail bridge on the user's computer, such as Proton Bridge. */
  | { source: 'bridge'; provider: string; label: string }
  | {
      source: 'preset'
      presetId: string
      /** The id of the provider's entry on this server, or null if it isn't offered. */
      serverId?: string | null
      label: string
      guide: string
      imap: HostAndPort
      smtp: HostAndPort
    }
  | { source: 'srv' | 'autoconfig'; label: string; guide: string; imap: HostAndPort | null; smtp: HostAndPort | null }

/** What the sign-in page needs to know. */
export interface PublicConfig {
  persistentSignIn: boolean
  desktop: boolean
  otherProvider: boolean
  localBridge?: true
  privateHosts?: true
  unsupportedProviders: { id: string; label: string; reason: string }[]
  servers: PublicServer[]
  readOnly: boolean
}

export interface PublicServer {
  id: string
  label: string
  password: boolean
  oauth: boolean
  /** With only a user name, people could read mail but not send any. */
  needsAddress?: true
  appPassword?: true
  guide?: string
  mailActions: boolean
  drafts: boolean
}
