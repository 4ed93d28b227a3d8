/** Rules that the visual editor can show. */
export interface RuleModel {
  version: 1
  /** In the order in which they are applied. */
  rules: MailRule[]
}

export interface MailRule {
  name: string
  enabled: boolean
  /** Whether a message has to meet all conditions or only one. */
  match: 'all' | 'any'
  conditions: RuleCondition[]
  actions: RuleAction[]
  /** Whether later rules are skipped if this one matches. */
  stop: boolean
}

export interface RuleCondition {
  field: 'from' | 'to' | 'cc' | 'subject'
  operator: 'contains' | 'is'
  not: boolean
  value: string
}

export type RuleAction = { type: 'move' | 'copy'; mailboxId: string } | { type: 'read' | 'star' | 'keep' | 'discard' }

/** A Sieve script of an account. */
export interface RuleSetItem {
  id: string
  name: string
  blobId: string
  isActive: boolean
}

export interface RuleSetList {
  items: RuleSetItem[]
  state: string
  /** A change contains it, and is rejected if the list has changed in the meantime. */
  revision: string
  writable: boolean
  /** Whether scripts that users have written themselves can be saved. */
  advanced: boolean
  maxBytes: number
  maxNameBytes: number
  /** Null if there is no limit. */
  maxScripts: number | null
  /** The Sieve extensions that the mail server supports. */
  extensions: string[]
}

export interface RuleSetResult extends RuleSetList {
  /** The change had already been made. */
  unchanged?: true
}

export interface RuleSetDetail extends RuleSetItem {
  source: string
  /** Null if the script wasn't created with the visual editor. */
  model: RuleModel | null
  /** The revision of the list to which the script belongs. */
  revision: string
  /** The script belongs to the automatic replies. */
  reserved: boolean
}

export type RuleProgram = { model: RuleModel } | { source: string }

/** Rules that the mail server has accepted. */
export interface CheckedProgram {
  source: string
  model: RuleModel | null
}

export type RuleSetAction = {
  /** A UUID that stays the same if the request is repeated. */
  operationId: string
  /** The revision of the list that the user has seen. */
  revision: string
  /** The user has confirmed a change to the active rules, or a deletion. */
  confirm?: boolean
} & (
  | ({ kind: 'create'; name: string } & RuleProgram)
  | ({ kind: 'update'; id: string; name: string } & RuleProgram)
  | { kind: 'activate' | 'deactivate' | 'delete'; id: string }
)

/** A reason why mail may not be filtered as the user expects. */
export type RuleWarning =
  /** An earlier version has created the active script, with an error: it may move or discard the wrong messages. */
  | { kind: 'outdated'; id: string; name: string }
  /**
   * Automatic replies have ended, but the rules are still disabled. Without an id, it is unknown which ones were
   * active.
   */
  | { kind: 'paused'; since: number; id?: string; name?: string }
