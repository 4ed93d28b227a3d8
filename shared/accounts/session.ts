/** The JSON body of every failed call of the local API. */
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
  /** The JMAP capabilities that this account offers. */
  capabilities: string[]
}

export interface ContactAccount extends PublicAccount {
  mayCreateAddressBook: boolean
}

export interface FileAccount extends PublicAccount {
  personal: boolean
}

/** What the page receives for one signed-in connection. */
export interface PublicSession {
  connectionId: string
  /** Changes with every new sign-in of the connection; requests quote it. */
  connectionVersion: string
  csrf: string
  /** The user wished to stay signed in, and the server could not save that. */
  notRemembered?: true
  serverId: string
  serverLabel: string
  /** Present only for an "Other mail provider" sign-in. */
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
  legacyCalendarAlerts: boolean
  fileFoldersAvailable: boolean
  fileStagesAvailable: boolean
}

/** A sign-in with a password. */
export interface SignInRequest {
  /** "other" for a mail provider that the user describes. */
  serverId: string
  username: string
  password: string
  remember: boolean
  provider?: ProviderSettings
  /** Beside the connection that sends it. */
  addConnection?: true
}

/** The saved form of an "Other mail provider" entry: how to reach it, never a secret. */
export interface ProviderSettings {
  imap: ProviderEndpoint
  smtp: ProviderEndpoint
  /** What the provider calls the user, where that is not the address. */
  login?: string
  /** Absent for the public internet. */
  network?: 'private' | 'loopback'
  /** The only one that the server may show. */
  certificate?: string
}

export interface HostAndPort {
  host: string
  port: number
}

export interface ProviderEndpoint extends HostAndPort {
  /** Stated for a bridge on this computer, whose ports imply nothing. */
  security?: 'starttls' | 'tls'
}

/** Where the settings for an address were found. */
export type FoundProvider =
  | { source: 'none' }
  /** Why it cannot be used. */
  | { source: 'unsupported'; provider: string; label: string; reason: string }
  /** It works through a program on the user's own computer. */
  | { source: 'bridge'; provider: string; label: string }
  | {
      source: 'preset'
      presetId: string
      /** Of the entry that this server has for it. */
      serverId?: string | null
      label: string
      guide: string
      imap: HostAndPort
      smtp: HostAndPort
    }
  | { source: 'srv' | 'autoconfig'; label: string; guide: string; imap: HostAndPort | null; smtp: HostAndPort | null }

/** What the sign-in screen knows before anybody is signed in. */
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
  appPassword?: true
  guide?: string
  mailActions: boolean
  drafts: boolean
}
