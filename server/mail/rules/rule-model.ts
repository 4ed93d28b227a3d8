import { isObject } from '../../../shared/lib/json.ts'
import { type Check, isBoolean, listOf, oneOf, record } from '../../../shared/lib/record.ts'
import type { MailRule, RuleAction, RuleCondition, RuleModel } from '../../../shared/mail/mail-rules.ts'
import { Failure } from '../../lib/failure.ts'
import { chosenText, isPlainLine, quoted, VARIABLES } from './sieve-text.ts'

/** A script begins with the model that it was made from, so that the visual editor can open it again. */
const MARKER = '# Tavro rules v1 '
const LONGEST_MANAGED = 1_048_576
const MOST_RULES = 30
const MOST_CONDITIONS = 10
const MOST_ACTIONS = 8
/** In bytes. */
const LONGEST_NAME = 200
const LONGEST_VALUE = 1000
const LONGEST_ID = 1024

interface CompiledRules {
  model: RuleModel
  source: string
  /** Written in one of the earlier forms, which may match other mail than the rules say. */
  isOutdated: boolean
  /** Some mail servers may read what people wrote into the rules as Sieve, and then it can do anything. */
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
/** Only one of them can be the fate of a message. */
const FATES: ActionType[] = ['move', 'keep', 'discard']
const FLAGS: ActionType[] = ['read', 'star']
/** They can leave a message in the Inbox: filing does when its folder is gone. */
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

/** How conditions are written as tests. */
interface Form {
  testOf: (condition: RuleCondition, written: Form['written']) => string
  /** A text that somebody chose. */
  written: (text: string) => string
  /** What leaves a message in the Inbox, and the extensions that it takes. */
  stay: { line: string; needs: string[] }
}

/**
 * Some mail servers forget a `keep` when a later rule discards or moves the message. A copy in the Inbox stays, and gets
 * the marks of later rules.
 */
const STAY: Form['stay'] = { line: 'fileinto :copy "INBOX";', needs: ['copy', 'fileinto'] }
const FORGETTABLE: Form['stay'] = { line: 'keep;', needs: [] }

const FORM: Form = { testOf: addressTest, written: chosenText, stay: STAY }
/**
 * Scripts may still have these. The last one compares the whole header with an address, name included: "is not
 * boss@firm.test" holds for the boss as well.
 */
const EARLIER_FORMS: Form[] = [
  { testOf: addressTest, written: chosenText, stay: FORGETTABLE },
  { testOf: addressTest, written: quoted, stay: FORGETTABLE },
  { testOf: headerTest, written: quoted, stay: FORGETTABLE },
]

/** Writes the rules of the visual editor as Sieve. They can file, mark and discard mail, never send any. */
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
 * The rules of a script, when it is exactly what they compile to. Anything else that begins like one was changed by
 * hand and may do more.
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

/** The folders that rules file mail into, those of disabled rules too. */
export function destinations(rules: MailRule[]): Set<string> {
  const actions = rules.flatMap((rule) => rule.actions)
  return new Set(actions.flatMap((action) => ('mailboxId' in action ? [action.mailboxId] : [])))
}

/** Nothing but what the rules say, always in the same order: equal rules are equal text. */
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

/** What is in a header besides the address is the sender's to choose. */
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

/** The address of "Ann <ann@example.org>", or all of it. */
function addressIn(value: string): string | undefined {
  const address = /^[^<>]*<([^<>]*)>\s*$/.exec(value)?.[1] ?? value
  return /^[^\s<>,;]+@[^\s<>,;]+$/.test(address.trim()) ? address.trim() : undefined
}

function ruleLines({ name, match, conditions, actions, stop }: MailRule, { testOf, written, stay }: Form): string[] {
  const tests = conditions.map((condition) => testOf(condition, written))
  const test = tests.length === 1 ? tests[0] : `${match === 'all' ? 'allof' : 'anyof'} (${tests.join(', ')})`
  // A message takes its flags along only when they are set before it is filed.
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
      // Mail for a folder that is gone stays in the Inbox.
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
      `The rule "${name}" can move mail, keep it in the inbox or discard it: choose one of these. To have mail in a second place, use "Also deliver to folder / label".`,
    )
  if (types.includes('discard') && types.includes('copy'))
    throw invalidModel(
      `The rule "${name}" both discards mail and delivers it to a folder. Use "Move to folder" alone to have it there and not in the inbox.`,
    )
}

function filled<T>(check: Check<T[]>): Check<T[]> {
  return (value): value is T[] => check(value) && value.length > 0
}

/** Text of one line, within so many bytes, that is more than white space. */
function ruleText(bytes: number): Check<string> {
  return (value): value is string =>
    typeof value === 'string' && value.trim() !== '' && isPlainLine(value) && Buffer.byteLength(value) <= bytes
}
