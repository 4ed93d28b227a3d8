/** What answers incoming mail while the user is away. Times are in UTC with whole seconds. */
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
  /** Names exactly these settings; a change quotes it. */
  revision: string
  value: AutomaticReply
  /** The rule set that filters incoming mail now; replies that are on are one themselves, named "vacation". */
  active: { id: string; name: string; blobId: string } | null
  writable: boolean
  canEnable: boolean
}

/** The answer to a change. */
export interface AutomaticReplyResult extends AutomaticReplySettings {
  /** The change had been made before. */
  unchanged?: true
}

export interface AutomaticReplyAction {
  /** That of the settings which the user was shown. */
  revision: string
  /** "plain" replaces a formatted reply by its text. */
  bodyMode: 'keep' | 'plain'
  /** The user agreed that replies pause the active rules. */
  pauseFiltersConfirmed: boolean
  value: AutomaticReply
}
