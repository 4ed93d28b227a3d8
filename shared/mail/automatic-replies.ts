/** The reply to incoming mail while the user is away. Times are in UTC, without fractions of seconds. */
export interface AutomaticReply {
  isEnabled: boolean
  fromDate: string | null
  toDate: string | null
  subject: string | null
  textBody: string | null
  htmlBody: string | null
}

export interface AutomaticReplySettings {
  state: string
  /** A change contains it, and is rejected if the settings have changed in the meantime. */
  revision: string
  value: AutomaticReply
  /** The active Sieve script. If replies are enabled, that is their own script, "vacation". */
  active: { id: string; name: string; blobId: string } | null
  writable: boolean
  canEnable: boolean
}

export interface AutomaticReplyResult extends AutomaticReplySettings {
  /** The settings already had these values. */
  unchanged?: true
}

export interface AutomaticReplyAction {
  /** The revision of the settings that the user has seen. */
  revision: string
  /** "plain" replaces a formatted reply with plain text. */
  bodyMode: 'keep' | 'plain'
  /** The user has confirmed that rules are paused while replies are enabled. */
  pauseFiltersConfirmed: boolean
  value: AutomaticReply
}
