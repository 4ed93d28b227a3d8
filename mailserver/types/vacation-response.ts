/*
 * Presents the vacation response as a single JMAP object, although it's kept in two places: its
 * texts and dates in `account.vacation`, and a Sieve script generated from them among the
 * account's scripts. An update checks the patch, merges it into the stored values, generates the
 * script again and then switches it on or off. Whether the response is enabled is read from the
 * script's `isActive`, not stored with the texts.
 */
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { multipart, render, textEntity } from '../../server/mime/write.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type DataType, requireOwnAccount } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account, Vacation } from '../store/account.ts'
import { VACATION_SCRIPT } from './sieve-script.ts'

/**
 * Accepts only UTC times with a capital Z, which `createDateTest` relies on when it replaces the
 * ending.
 */
const TIME_PATTERN = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/
/**
 * In bytes. A property that is neither a date nor listed here is refused, so a new text needs an
 * entry.
 */
const MAX_LENGTHS: Record<string, number> = { subject: 511, textBody: 2047, htmlBody: 2047 }

const findScript = (account: Account) => account.sieveScripts.all().find(({ name }) => name === VACATION_SCRIPT)

export const vacationResponse: DataType = {
  name: 'VacationResponse',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      // As long as no script has been saved, the response counts as disabled.
      const singleton = { id: 'singleton', isEnabled: findScript(account)?.isActive === true, ...account.vacation }
      const result = getObjects(args, context, {
        find: (id) => (id === singleton.id ? singleton : undefined),
        all: () => [singleton],
        defaults: ['isEnabled', ...Object.keys(account.vacation)],
        value: (item, property) => item[property as keyof typeof item],
      })
      return { accountId: account.id, state: account.journal.state('SieveScript'), ...result }
    },
    set(args, context) {
      const account = requireOwnAccount(args, context)
      const refuse = () => {
        throw new SetError('singleton', 'There is always one vacation response.')
      }
      // The response is stored as a script, so both types have the same state.
      return setObjects(args, context, account, {
        type: 'SieveScript',
        create: refuse,
        destroy: refuse,
        update: (id, patch) => updateResponse(id, patch, account),
      })
    },
  },
}

/**
 * All checks come before the first assignment, so a refused update changes neither the stored
 * values nor the script.
 */
function updateResponse(id: string, { isEnabled, ...patch }: JsonObject, account: Account): undefined {
  if (id !== 'singleton') throw new SetError('notFound', 'The only id is "singleton".')
  const invalid = Object.entries(patch).find(([property, value]) => !isValid(property, value))
  if (invalid) throw invalidProperties('The value cannot be set.', invalid[0])
  if (isEnabled !== undefined && typeof isEnabled !== 'boolean') throw invalidProperties('Not a boolean.', 'isEnabled')
  account.vacation = { ...account.vacation, ...(patch as Partial<Vacation>) }
  // The source comes from the merged values, so properties that the patch leaves out stay in the
  // script. If there is no script yet, `findScript` returns undefined and a new one is saved.
  const script = account.saveScript(
    { name: VACATION_SCRIPT, source: createScript(account.vacation) },
    findScript(account),
  )
  if (isEnabled === true) account.activateScript(script.id)
  // Deactivation isn't tied to a script, so without the second condition it would switch off
  // another script that is active.
  if (isEnabled === false && script.isActive) account.activateScript(undefined)
  return undefined
}

/**
 * Null is valid for each known property and clears it. An unknown property has no maximum length
 * and so fails.
 */
function isValid(property: string, value: unknown): boolean {
  if (property === 'fromDate' || property === 'toDate') return value === null || TIME_PATTERN.test(String(value))
  const maxLength = MAX_LENGTHS[property]
  return (
    maxLength !== undefined && (value === null || (typeof value === 'string' && Buffer.byteLength(value) <= maxLength))
  )
}

/** Creates the script that sends the response, only between the two dates. */
function createScript({ fromDate, toDate, subject, textBody, htmlBody }: Vacation): Buffer {
  const subjectArgument = subject === null ? '' : ` :subject ${quote(subject)}`
  // With HTML the reply is a complete MIME entity, which `:mime` announces. Otherwise it's plain
  // text.
  const command = `vacation${htmlBody === null ? '' : ' :mime'}${subjectArgument} ${quote(createReplyText(textBody, htmlBody))};`
  // The start is inclusive and the end exclusive. A date that is null adds no test, and without
  // tests the command stands alone.
  const dateTests = [...createDateTest('ge', fromDate), ...createDateTest('lt', toDate)]
  const lines = [
    'require ["date", "relational", "vacation"];',
    dateTests.length === 0 ? command : `if allof (${dateTests.join(', ')}) {\r\n  ${command}\r\n}`,
  ]
  return Buffer.from(`${lines.join('\r\n')}\r\n`)
}

function createDateTest(relation: string, date: string | null): string[] {
  // "2030-07-01T08:00:00.5Z" becomes "2030-07-01T08:00:00+00:00": the fraction is dropped and the
  // zone written as an offset.
  return date === null ? [] : [`currentdate :value "${relation}" "iso8601" "${date.replace(/(\.\d+)?Z$/, '+00:00')}"`]
}

function createReplyText(text: string | null, html: string | null): string {
  if (html === null) return text ?? ''
  // The order matters: in `multipart/alternative` the last part is the preferred one, so HTML
  // follows the plain text.
  const texts = [...(text === null ? [] : [textEntity('text/plain', text)]), textEntity('text/html', html)]
  return render(multipart('alternative', texts, 'reply'))
}

/**
 * Quotes and backslashes are the characters that need escaping in a Sieve string. Without this, a
 * quote in the text would end the string early.
 */
const quote = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`
