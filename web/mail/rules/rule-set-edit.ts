import type {
  MailRule,
  RuleAction,
  RuleCondition,
  RuleModel,
  RuleProgram,
  RuleSetAction,
  RuleSetDetail,
  RuleSetItem,
  RuleSetList,
} from '../../../shared/mail/mail-rules.ts'
import { randomUuid } from '../../lib/random-id.ts'

/** A rule set that is being edited. */
export interface RuleSetEdit {
  /** Undefined when creating a rule set. */
  id?: string
  name: string
  mode: 'visual' | 'advanced'
  /** Null when the visual editor cannot show the script. */
  model: RuleModel | null
  source: string
  reserved: boolean
  active: boolean
  /** The revision of the list when it was opened. */
  revision: string
}

export type RuleSetChange = RuleSetAction['kind']

export const MAX_RULES = 30
export const MAX_CONDITIONS = 10
export const MAX_ACTIONS = 8

export const NEW_CONDITION: RuleCondition = { field: 'from', operator: 'contains', not: false, value: '' }
export const NEW_RULE: MailRule = {
  name: 'New rule',
  enabled: true,
  match: 'all',
  conditions: [{ ...NEW_CONDITION, field: 'subject' }],
  actions: [{ type: 'star' }],
  stop: true,
}

export function newRuleSet({ revision }: RuleSetList): RuleSetEdit {
  const model: RuleModel = { version: 1, rules: [NEW_RULE] }
  return { name: '', mode: 'visual', model, source: '', reserved: false, active: false, revision }
}

export function ruleSetEditOf({ id, name, model, source, reserved, isActive, revision }: RuleSetDetail): RuleSetEdit {
  return { id, name, mode: model ? 'visual' : 'advanced', model, source, reserved, active: isActive, revision }
}

export function programOf({ mode, model, source }: RuleSetEdit): RuleProgram {
  if (mode !== 'visual' || !model) return { source }
  const rules = model.rules.map((rule) => ({ ...rule, conditions: rule.conditions.map(withoutTrailingSpace) }))
  return { model: { ...model, rules } }
}

/**
 * Phones add a space after a suggested word, and nobody sees it. With a space on both sides, users find whole words.
 */
function withoutTrailingSpace(condition: RuleCondition): RuleCondition {
  const { value } = condition
  return /^\s/.test(value) ? condition : { ...condition, value: value.trimEnd() }
}

export function ruleSetAction(kind: RuleSetChange, set: RuleSetEdit, confirm: boolean): RuleSetAction {
  const { id = '', revision } = set
  const common = { operationId: randomUuid(), revision, confirm }
  const content = { name: set.name.normalize(), ...programOf(set) }
  if (kind === 'create') return { ...common, kind, ...content }
  return kind === 'update' ? { ...common, kind, id, ...content } : { ...common, kind, id }
}

/** The rule set to show after a change, if there still is one. */
export function changedSet(action: RuleSetAction, items: RuleSetItem[]): string | undefined {
  if (action.kind === 'create') return items.find(({ name }) => name === action.name)?.id
  return action.kind === 'delete' ? undefined : action.id
}

/** The mail server stores automatic replies as a script with this name. */
export function isReplyScript({ name }: { name: string }): boolean {
  return name.toLowerCase() === 'vacation'
}

export function activeSet(items: readonly RuleSetItem[]): RuleSetItem | undefined {
  return items.find(({ isActive }) => isActive)
}

/** The question that the user has to confirm. */
export function questionFor(kind: RuleSetChange, { name }: RuleSetEdit, active?: RuleSetItem): string {
  if (kind === 'delete') return `Delete ${name}? The stored script will be removed. Existing messages stay as they are.`
  if (kind === 'deactivate') return `Deactivate ${name}? Incoming mail will use normal delivery.`
  if (!active) return `Activate ${name} for incoming mail?`
  const replaced = active.name === 'vacation' ? 'automatic replies' : `the active rule set ${active.name}`
  return `Activate ${name}? This replaces ${replaced}. Only one rule set can be active.`
}

const REQUIRED_EXTENSIONS: Record<RuleAction['type'], string[]> = {
  star: ['imap4flags'],
  read: ['imap4flags'],
  move: ['fileinto', 'mailboxid', 'mailbox', 'copy'],
  copy: ['fileinto', 'mailboxid', 'mailbox', 'copy'],
  keep: ['fileinto', 'copy'],
  discard: [],
}

/** Whether the mail server supports the action. */
export function isSupported(type: RuleAction['type'], extensions: readonly string[]): boolean {
  return REQUIRED_EXTENSIONS[type].every((extension) => extensions.includes(extension))
}
