import { isObject } from '../../../shared/lib/json.ts'
import { type Check, isBoolean, listOf, oneOf, record } from '../../../shared/lib/record.ts'
import type { MailRule, RuleAction, RuleCondition, RuleModel } from '../../../shared/mail/mail-rules.ts'
import { Failure } from '../../lib/failure.ts'
import { chosenText, isPlainLine, quoted, VARIABLES } from './sieve-text.ts'

/** Scripts begin with this text and the model as base64, so that the visual editor can open them again. */
const MARKER = '# Tavro rules v1 '
const LONGEST_MANAGED = 1_048_576
const MOST_RULES = 30
const MOST_CONDITIONS = 10
const MOST_ACTIONS = 8
const LONGEST_NAME = 200
const LONGEST_VALUE = 1000
const LONGEST_ID = 1024

interface CompiledRules {
  model: RuleModel
  source: string
  /** Whether the script has an old format, which may match other messages than the rules say. */
  isOutdated: boolean
  /** Whether some mail servers could interpret a user's text in this script as Sieve commands. */
  isMisread: boolean
  /** The Sieve extensions that the script requires. */
  extensions: string[]
}

type ActionType = RuleAction['type']

const NEEDS: Record<ActionType, string[]> = {
  move: ['fileinto', 'mailbox', 'mailboxid'],
  copy: ['copy', 'fileinto', 'mailbox', 'mailboxid'],
  read: ['imap4flags'],
  star: ['imap4flags'],
  keep: [],
  discard: [],
}
/** Each rule can only have one of these actions. */
const FATES: ActionType[] = ['move', 'keep', 'discard']
const FLAGS: ActionType[] = ['read', 'star']
/** Actions that can leave a message in the Inbox. Moving and copying do so if the folder no longer exists. */
const STAYING: ActionType[] = ['move', 'copy', 'keep']

const isCondition = record<RuleCondition>({
  field: oneOf('from', 'to', 'cc', 'subject'),
  operator: oneOf('contains', 'is'),
  not: isBoolean,
  value: ruleText(LONGEST_VALUE),
})
const isRule = record<MailRule>({
  name: ruleText(LONGEST_NAME),
  enabled: isBoolean,
  match: oneOf('all', 'any'),
  conditions: filled(listOf(isCondition, MOST_CONDITIONS)),
  actions: filled(listOf(isAction, MOST_ACTIONS)),
  stop: isBoolean,
})
const isModel = record<RuleModel>({
  version: (value): value is 1 => value === 1,
  rules: listOf(isRule, MOST_RULES),
})

/** A way of writing rules as Sieve. */
interface Form {
  testOf: (condition: RuleCondition, written: Form['written']) => string
  /** Quotes a text that a user has entered. */
  written: (text: string) => string
  /** The command that leaves a message in the Inbox, and the extensions that it needs. */
  stay: { line: string; needs: string[] }
}

/**
 * Some mail servers ignore a `keep` if a later rule discards or moves the message. A copy in the Inbox stays there, and
 * also gets the flags of later rules.
 */
const STAY: Form['stay'] = { line: 'fileinto :copy "INBOX";', needs: ['copy', 'fileinto'] }
const FORGETTABLE: Form['stay'] = { line: 'keep;', needs: [] }

const FORM: Form = { testOf: addressTest, written: chosenText, stay: STAY }
/**
 * Existing scripts may still have these formats. The last one compares the whole header with an address. As the header
 * also contains the name, "is not boss@firm.test" matches even mail from the boss.
 */
const EARLIER_FORMS: Form[] = [
  { testOf: addressTest, written: chosenText, stay: FORGETTABLE },
  { testOf: addressTest, written: quoted, stay: FORGETTABLE },
  { testOf: headerTest, written: quoted, stay: FORGETTABLE },
]

/** Converts the rules of the visual editor to Sieve. They can move, flag and discard messages, but never send any. */
export function compileRules(input: unknown): CompiledRules {
  const compiled = compile(input, FORM)
  const conditions = compiled.model.rules.flatMap((rule) => rule.conditions)
  if (conditions.some((condition) => comparesAddress(condition) && !addressIn(condition.value)))
    throw invalidModel(
      'Compare a sender or recipient with a whole email address, such as ann@example.org. Use "contains" for names.',
    )
  return compiled
}

function compile(input: unknown, form: Form): CompiledRules {
  if (!isModel(input))
    throw invalidModel('Check each rule: use a name, one or more conditions and actions, and valid text.')
  input.rules.forEach(checkFate)
  const model = normalized(input)
  const rules = model.rules.filter(({ enabled }) => enabled)
  const types = rules.flatMap(({ actions }) => actions.map(({ type }) => type))
  const hasSigns = rules.some(({ conditions }) => conditions.some(({ value }) => chosenText(value) !== quoted(value)))
  const isMisread = hasSigns && form.written === quoted
  const needed = [
    ...types.flatMap((type) => [...NEEDS[type], ...(STAYING.includes(type) ? form.stay.needs : [])]),
    ...(hasSigns && !isMisread ? [VARIABLES] : []),
  ]
  const extensions = [...new Set(needed)].sort()
  const lines = [
    MARKER + Buffer.from(JSON.stringify(model)).toString('base64'),
    ...(extensions.length > 0 ? [`require [${extensions.map(quoted).join(', ')}];`] : []),
    ...(rules.length > 0 ? rules.flatMap((rule) => ruleLines(rule, form)) : ['']),
  ]
  const source = lines.map((line) => `${line}\r\n`).join('')
  return { model, source, isOutdated: form !== FORM, isMisread, extensions }
}

/**
 * Returns the rules of a script if it is exactly the result of compiling them. Otherwise somebody has edited it, and it
 * may do more.
 */
export function managedRules(source: unknown): CompiledRules | null {
  if (typeof source !== 'string' || !source.startsWith(MARKER) || source.length > LONGEST_MANAGED) return null
  const [, encoded] = /^([A-Za-z0-9+/]+=*)\r?\n/.exec(source.slice(MARKER.length)) ?? []
  if (encoded === undefined) return null
  try {
    const model: unknown = JSON.parse(Buffer.from(encoded, 'base64').toString('utf8'))
    const forms = [FORM, ...EARLIER_FORMS].map((form) => compile(model, form))
    return forms.find((compiled) => compiled.source === source) ?? null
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
function normalized({ version, rules }: RuleModel): RuleModel {
  return {
    version,
    rules: rules.map(({ name, enabled, match, conditions, actions, stop }) => ({
      name,
      enabled,
      match,
      conditions: conditions.map(({ field, operator, not, value }) => ({ field, operator, not, value })),
      actions: actions.map((action) =>
        isFiling(action) ? { type: action.type, mailboxId: action.mailboxId } : { type: action.type },
      ),
      stop,
    })),
  }
}

/** Only compares the address, since senders can choose the rest of the header. */
function addressTest(condition: RuleCondition, written: Form['written']): string {
  const { field, not, value } = condition
  const address = comparesAddress(condition) && (addressIn(value) ?? value)
  if (!address) return headerTest(condition, written)
  return `${not ? 'not ' : ''}address :is ${quoted(field)} ${written(address)}`
}

function headerTest({ field, operator, not, value }: RuleCondition, written: Form['written']): string {
  return `${not ? 'not ' : ''}header :${operator} ${quoted(field)} ${written(value)}`
}

function comparesAddress({ field, operator }: RuleCondition): boolean {
  return operator === 'is' && field !== 'subject'
}

/** Returns the address from "Ann <ann@example.org>" or "ann@example.org". */
function addressIn(value: string): string | undefined {
  const address = /^[^<>]*<([^<>]*)>\s*$/.exec(value)?.[1] ?? value
  return /^[^\s<>,;]+@[^\s<>,;]+$/.test(address.trim()) ? address.trim() : undefined
}

function ruleLines({ name, match, conditions, actions, stop }: MailRule, { testOf, written, stay }: Form): string[] {
  const tests = conditions.map((condition) => testOf(condition, written))
  const test = tests.length === 1 ? tests[0] : `${match === 'all' ? 'allof' : 'anyof'} (${tests.join(', ')})`
  // Flags must be set before a message is moved. Otherwise they have no effect on it.
  const [flags, others] = [true, false].map((flag) => actions.filter(({ type }) => FLAGS.includes(type) === flag))
  return [
    `# ${name}`,
    `if ${test} {`,
    ...[...flags!, ...others!].flatMap((action) => actionLines(action, stay.line)).map((line) => `  ${line}`),
    ...(stop ? ['  stop;'] : []),
    '}',
    '',
  ]
}

function actionLines(action: RuleAction, stay: string): string[] {
  switch (action.type) {
    case 'read':
      return [`addflag ${quoted('\\Seen')};`]
    case 'star':
      return [`addflag ${quoted('\\Flagged')};`]
    case 'keep':
      return [stay]
    case 'discard':
      return ['discard;']
    default: {
      const id = quoted(action.mailboxId)
      const copy = action.type === 'copy' ? ':copy ' : ''
      // If the folder no longer exists, the message stays in the Inbox.
      return [`if mailboxidexists ${id} {`, `  fileinto ${copy}:mailboxid ${id} "INBOX";`, `} else { ${stay} }`]
    }
  }
}

function isAction(value: unknown): value is RuleAction {
  if (!isObject(value) || typeof value.type !== 'string' || !Object.hasOwn(NEEDS, value.type)) return false
  return (value.type !== 'move' && value.type !== 'copy') || ruleText(LONGEST_ID)(value.mailboxId)
}

function isFiling(action: RuleAction): action is RuleAction & { mailboxId: string } {
  return action.type === 'move' || action.type === 'copy'
}

function invalidModel(message: string): Failure {
  return new Failure(400, 'INVALID_RULE_MODEL', message)
}

function checkFate({ name, actions }: MailRule): void {
  const types = actions.map(({ type }) => type)
  if (types.filter((type) => FATES.includes(type)).length > 1)
    throw invalidModel(
      `The rule "${name}" can only move mail, keep it in the inbox or discard it. Choose one of these. To store mail in a second folder as well, use "Also deliver to folder / label".`,
    )
  if (types.includes('discard') && types.includes('copy'))
    throw invalidModel(
      `The rule "${name}" both discards mail and delivers it to a folder. To keep it out of the inbox, use only "Move to folder".`,
    )
}

function filled<T>(check: Check<T[]>): Check<T[]> {
  return (value): value is T[] => check(value) && value.length > 0
}

/** Accepts a single line that isn't blank, up to a number of bytes. */
function ruleText(bytes: number): Check<string> {
  return (value): value is string =>
    typeof value === 'string' && value.trim() !== '' && isPlainLine(value) && Buffer.byteLength(value) <= bytes
}
