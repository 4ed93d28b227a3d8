import { isObject } from '../../../shared/lib/json.ts'
import { type Check, isBoolean, listOf, oneOf, record } from '../../../shared/lib/record.ts'
import { typedAddresses } from '../../../shared/mail/mail-address.ts'
import type { MailRule, RuleAction, RuleCondition, RuleModel } from '../../../shared/mail/mail-rules.ts'
import { Failure } from '../../lib/failure.ts'
import { isPlainLine, quote, quoteUserText, VARIABLES } from './sieve-text.ts'

/** Scripts begin with this text and the model as base64, so that the visual editor can open them again. */
const MARKER = '# Tavro rules v1 '
const MAX_SCRIPT_LENGTH = 1_048_576
const MAX_RULES = 30
const MAX_CONDITIONS = 10
const MAX_ACTIONS = 8
const MAX_NAME_BYTES = 200
const MAX_VALUE_BYTES = 1000
const MAX_ID_BYTES = 1024

interface CompiledRules {
  model: RuleModel
  source: string
  /** Whether the script has an old format, which may match other messages than the rules say. */
  isOutdated: boolean
  /** Whether some mail servers could interpret a user's text in this script as Sieve commands. */
  isUnsafe: boolean
  /** The Sieve extensions that the script requires. */
  extensions: string[]
}

type ActionType = RuleAction['type']

const EXTENSIONS: Record<ActionType, string[]> = {
  move: ['fileinto', 'mailbox', 'mailboxid'],
  copy: ['copy', 'fileinto', 'mailbox', 'mailboxid'],
  read: ['imap4flags'],
  star: ['imap4flags'],
  keep: [],
  discard: [],
}
/** Each rule can only have one of these actions. */
const EXCLUSIVE_ACTIONS: ActionType[] = ['move', 'keep', 'discard']
const FLAGS: ActionType[] = ['read', 'star']
/** Actions that can leave a message in the Inbox. Moving and copying do so if the folder no longer exists. */
const INBOX_ACTIONS: ActionType[] = ['move', 'copy', 'keep']

const isCondition = record<RuleCondition>({
  field: oneOf('from', 'to', 'cc', 'subject'),
  operator: oneOf('contains', 'is'),
  not: isBoolean,
  value: ruleText(MAX_VALUE_BYTES),
})
const isRule = record<MailRule>({
  name: ruleText(MAX_NAME_BYTES),
  enabled: isBoolean,
  match: oneOf('all', 'any'),
  conditions: notEmpty(listOf(isCondition, MAX_CONDITIONS)),
  actions: notEmpty(listOf(isAction, MAX_ACTIONS)),
  stop: isBoolean,
})
const isModel = record<RuleModel>({
  version: (value): value is 1 => value === 1,
  rules: listOf(isRule, MAX_RULES),
})

/** A way of writing rules as Sieve. */
interface ScriptFormat {
  toTest: (condition: RuleCondition, quoteText: ScriptFormat['quoteText']) => string
  /** Quotes a text that a user has entered. */
  quoteText: (text: string) => string
  /** The command that leaves a message in the Inbox, and the extensions that it needs. */
  keep: { command: string; extensions: string[] }
}

/**
 * Some mail servers ignore a `keep` if a later rule discards or moves the message. A copy in the Inbox stays there, and
 * also gets the flags of later rules.
 */
const KEEP_COPY: ScriptFormat['keep'] = { command: 'fileinto :copy "INBOX";', extensions: ['copy', 'fileinto'] }
const PLAIN_KEEP: ScriptFormat['keep'] = { command: 'keep;', extensions: [] }

const CURRENT_FORMAT: ScriptFormat = { toTest: addressTest, quoteText: quoteUserText, keep: KEEP_COPY }
/**
 * Existing scripts may still have these formats. The last one compares the whole header with an address. As the header
 * also contains the name, "is not boss@firm.test" matches even mail from the boss.
 */
const OLD_FORMATS: ScriptFormat[] = [
  { toTest: addressTest, quoteText: quoteUserText, keep: PLAIN_KEEP },
  { toTest: addressTest, quoteText: quote, keep: PLAIN_KEEP },
  { toTest: headerTest, quoteText: quote, keep: PLAIN_KEEP },
]

/** Converts the rules of the visual editor to Sieve. They can move, flag and discard messages, but never send any. */
export function compileRules(input: unknown): CompiledRules {
  const { model } = compile(input, CURRENT_FORMAT)
  const rules = model.rules.map((rule) => ({ ...rule, conditions: rule.conditions.map(withTypedAddress) }))
  return compile({ ...model, rules }, CURRENT_FORMAT)
}

/**
 * Removes a comma or a dictated period after an address, and invisible marks that were pasted with it. The rule would
 * never apply.
 */
function withTypedAddress(condition: RuleCondition): RuleCondition {
  const { field, operator, value } = condition
  if (field === 'subject') return condition
  const [address = '', ...others] = value.includes('<') ? [value] : typedAddresses(value)
  if (others.length === 0 && extractAddress(address)) return { ...condition, value: address }
  if (operator === 'contains') return condition
  throw invalidModel(
    'Compare a sender or recipient with a whole email address, such as ann@example.org. Use "contains" for names.',
  )
}

function compile(input: unknown, format: ScriptFormat): CompiledRules {
  if (!isModel(input))
    throw invalidModel('Check each rule: use a name, one or more conditions and actions, and valid text.')
  input.rules.forEach(checkActions)
  const model = normalizeModel(input)
  const rules = model.rules.filter(({ enabled }) => enabled)
  const types = rules.flatMap(({ actions }) => actions.map(({ type }) => type))
  const hasSpecialText = rules.some(({ conditions }) =>
    conditions.some(({ value }) => quoteUserText(value) !== quote(value)),
  )
  const isUnsafe = hasSpecialText && format.quoteText === quote
  const requiredExtensions = [
    ...types.flatMap((type) => [...EXTENSIONS[type], ...(INBOX_ACTIONS.includes(type) ? format.keep.extensions : [])]),
    ...(hasSpecialText && !isUnsafe ? [VARIABLES] : []),
  ]
  const extensions = [...new Set(requiredExtensions)].sort()
  const lines = [
    MARKER + Buffer.from(JSON.stringify(model)).toString('base64'),
    ...(extensions.length > 0 ? [`require [${extensions.map(quote).join(', ')}];`] : []),
    ...(rules.length > 0 ? rules.flatMap((rule) => ruleLines(rule, format)) : ['']),
  ]
  const source = lines.map((line) => `${line}\r\n`).join('')
  return { model, source, isOutdated: format !== CURRENT_FORMAT, isUnsafe, extensions }
}

/**
 * Returns the rules of a script if it is exactly the result of compiling them. Otherwise somebody has edited it, and it
 * may do more.
 */
export function managedRules(source: unknown): CompiledRules | null {
  if (typeof source !== 'string' || !source.startsWith(MARKER) || source.length > MAX_SCRIPT_LENGTH) return null
  const [, encoded] = /^([A-Za-z0-9+/]+=*)\r?\n/.exec(source.slice(MARKER.length)) ?? []
  if (encoded === undefined) return null
  try {
    const model: unknown = JSON.parse(Buffer.from(encoded, 'base64').toString('utf8'))
    const candidates = [CURRENT_FORMAT, ...OLD_FORMATS].map((format) => compile(model, format))
    return candidates.find((compiled) => compiled.source === source) ?? null
  } catch {
    return null
  }
}

/** The folders that rules move or copy messages to, including disabled rules. */
export function destinations(rules: MailRule[]): Set<string> {
  const actions = rules.flatMap((rule) => rule.actions)
  return new Set(actions.flatMap((action) => ('mailboxId' in action ? [action.mailboxId] : [])))
}

/** Returns only the known properties, always in the same order, so that equal rules have the same JSON text. */
function normalizeModel({ version, rules }: RuleModel): RuleModel {
  return {
    version,
    rules: rules.map(({ name, enabled, match, conditions, actions, stop }) => ({
      name,
      enabled,
      match,
      conditions: conditions.map(({ field, operator, not, value }) => ({ field, operator, not, value })),
      actions: actions.map((action) =>
        isMoveOrCopy(action) ? { type: action.type, mailboxId: action.mailboxId } : { type: action.type },
      ),
      stop,
    })),
  }
}

/** Only compares the address, since senders can choose the rest of the header. */
function addressTest(condition: RuleCondition, quoteText: ScriptFormat['quoteText']): string {
  const { field, not, value } = condition
  const address = isAddressCondition(condition) && (extractAddress(value) ?? value)
  if (!address) return headerTest(condition, quoteText)
  return `${not ? 'not ' : ''}address :is ${quote(field)} ${quoteText(address)}`
}

function headerTest({ field, operator, not, value }: RuleCondition, quoteText: ScriptFormat['quoteText']): string {
  return `${not ? 'not ' : ''}header :${operator} ${quote(field)} ${quoteText(value)}`
}

function isAddressCondition({ field, operator }: RuleCondition): boolean {
  return operator === 'is' && field !== 'subject'
}

/** Returns the address from "Ann <ann@example.org>" or "ann@example.org". */
function extractAddress(value: string): string | undefined {
  const address = /^[^<>]*<([^<>]*)>\s*$/.exec(value)?.[1] ?? value
  return /^[^\s<>,;]+@[^\s<>,;]+$/.test(address.trim()) ? address.trim() : undefined
}

function ruleLines(
  { name, match, conditions, actions, stop }: MailRule,
  { toTest, quoteText, keep }: ScriptFormat,
): string[] {
  const tests = conditions.map((condition) => toTest(condition, quoteText))
  const test = tests.length === 1 ? tests[0] : `${match === 'all' ? 'allof' : 'anyof'} (${tests.join(', ')})`
  // Flags must be set before a message is moved. Otherwise they have no effect on it.
  const [flagActions, otherActions] = [true, false].map((flag) =>
    actions.filter(({ type }) => FLAGS.includes(type) === flag),
  )
  return [
    `# ${name}`,
    `if ${test} {`,
    ...[...flagActions!, ...otherActions!]
      .flatMap((action) => actionLines(action, keep.command))
      .map((line) => `  ${line}`),
    ...(stop ? ['  stop;'] : []),
    '}',
    '',
  ]
}

function actionLines(action: RuleAction, keepCommand: string): string[] {
  switch (action.type) {
    case 'read':
      return [`addflag ${quote('\\Seen')};`]
    case 'star':
      return [`addflag ${quote('\\Flagged')};`]
    case 'keep':
      return [keepCommand]
    case 'discard':
      return ['discard;']
    default: {
      const id = quote(action.mailboxId)
      const copy = action.type === 'copy' ? ':copy ' : ''
      // If the folder no longer exists, the message stays in the Inbox.
      return [`if mailboxidexists ${id} {`, `  fileinto ${copy}:mailboxid ${id} "INBOX";`, `} else { ${keepCommand} }`]
    }
  }
}

function isAction(value: unknown): value is RuleAction {
  if (!isObject(value) || typeof value.type !== 'string' || !Object.hasOwn(EXTENSIONS, value.type)) return false
  return (value.type !== 'move' && value.type !== 'copy') || ruleText(MAX_ID_BYTES)(value.mailboxId)
}

function isMoveOrCopy(action: RuleAction): action is RuleAction & { mailboxId: string } {
  return action.type === 'move' || action.type === 'copy'
}

function invalidModel(message: string): Failure {
  return new Failure(400, 'INVALID_RULE_MODEL', message)
}

function checkActions({ name, actions }: MailRule): void {
  const types = actions.map(({ type }) => type)
  if (types.filter((type) => EXCLUSIVE_ACTIONS.includes(type)).length > 1)
    throw invalidModel(
      `The rule "${name}" can only move mail, keep it in the inbox or discard it. Choose one of these. To store mail in a second folder as well, use "Also deliver to folder / label".`,
    )
  if (types.includes('discard') && types.includes('copy'))
    throw invalidModel(
      `The rule "${name}" both discards mail and delivers it to a folder. To keep it out of the inbox, use only "Move to folder".`,
    )
}

function notEmpty<T>(check: Check<T[]>): Check<T[]> {
  return (value): value is T[] => check(value) && value.length > 0
}

/** Accepts a single line that isn't blank, up to a number of bytes. */
function ruleText(maxBytes: number): Check<string> {
  return (value): value is string =>
    typeof value === 'string' && value.trim() !== '' && isPlainLine(value) && Buffer.byteLength(value) <= maxBytes
}
