import type { JsonObject } from '../../shared/json.ts'
import type { MailAccount, PublicAccount } from '../../shared/session.ts'

/**
 * What Tavro keeps of a mail server's session resource.
 * Services key caches and hang bookkeeping on this object, so a refresh merges into it and never replaces it.
 */
export interface JmapDiscovery {
  apiUrl: string
  uploadUrl: string | null
  downloadUrl: string | null
  eventSourceUrl: string | null
  accounts: MailAccount[]
  primaryAccountId: string
  contactAccounts: ContactAccount[]
  primaryContactAccountId: string | null
  calendarAccounts: PublicAccount[]
  primaryCalendarAccountId: string | null
  fileAccounts: FileAccount[]
  primaryFileAccountId: string | null
  principalAccounts: PrincipalAccount[]
  coreLimits: JsonObject
  accountCapabilities: Record<string, JsonObject>
  capabilities: string[]
  username: string
  state: string
  /** Page size of every query and get: the server's own limit, at most 50. */
  batchSize: number
  legacyCalendarAlerts: boolean
}

export interface ContactAccount extends PublicAccount {
  mayCreateAddressBook: boolean
}

export interface FileAccount extends PublicAccount {
  personal: boolean
}

export interface PrincipalAccount extends PublicAccount {
  currentUserPrincipalId: string | null
}
