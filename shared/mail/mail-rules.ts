/** Rules as the visual editor knows them. */
export interface RuleModel {
  version: 1
  /** In the order in which they are tried. */
  rules: MailRule[]
}

export interface MailRule {
  name: string
  enabled: boolean
  /** Whether every condition has to hold, or one. */
  match: 'all' | 'any'
  conditions: RuleCondition[]
  actions: RuleAction[]
  /** No later rule is tried once this one has matched. */
  stop: boolean
}

export interface RuleCondition {
  field: 'from' | 'to' | 'cc' | 'subject'
  operator: 'contains' | 'is'
  not: boolean
  value: string
}

export type RuleAction = { type: 'move' | 'copy'; mailboxId: string } | { type: 'read' | 'star' | 'keep' | 'discard' }

/** One Sieve script of an account. */
export interface RuleSetItem {
  id: string
  name: string
  blobId: string
  isActive: boolean
}

export interface RuleSetList {
  items: RuleSetItem[]
  state: string
  /** Names exactly this list; a change quotes it. */
  revision: string
  writable: boolean
  /** Sieve that was written by hand may be saved too. */
  advanced: boolean
  maxBytes: number
  maxNameBytes: number
  /** Null without a limit. */
  maxScripts: number | null
  /** The Sieve extensions that the mail server knows. */
  extensions: string[]
}

/** The answer to a change. */
export interface RuleSetResult extends RuleSetList {
  /** The change had been made before. */
  unchanged?: true
}

export interface RuleSetDetail extends RuleSetItem {
  source: string
  /** Null for a script that the visual editor did not write. */
  model: RuleModel | null
  /** That of the list which the script was read with. */
  revision: string
  /** It belongs to the automatic replies. */
  reserved: boolean
}

export type RuleProgram = { model: RuleModel } | { source: string }

/** A program as the mail server accepted it. */
export interface CheckedProgram {
  source: string
  model: RuleModel | null
}

export type RuleSetAction = {
  /** A UUID, the same for every repeat of one change. */
  operationId: string
  /** That of the list which the user was shown. */
  revision: string
  /** The user reviewed a change to the active rules, or a deletion. */
  confirm?: boolean
} & (
  | ({ kind: 'create'; name: string } & RuleProgram)
  | ({ kind: 'update'; id: string; name: string } & RuleProgram)
  | { kind: 'activate' | 'deactivate' | 'delete'; id: string }
)

/** Mail is filtered otherwise than its user believes. */
export type RuleTrouble =
  /** The active rules are written as an earlier version did, which could file or discard other mail than they say. */
  | { kind: 'outdated'; id: string; name: string }
  /** Automatic replies have ended, and the rules are still off. Without an id nobody knows which they were. */
  | { kind: 'paused'; since: number; id?: string; name?: string }
