import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { multipart, render, textEntity } from '../../server/mime/write.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type DataType, ownAccountOf } from '../protocol/context.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account, Vacation } from '../store/account.ts'
import { VACATION_SCRIPT } from './sieve-script.ts'

const TIME_FORM = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/
const LONGEST: Record<string, number> = { subject: 511, textBody: 2047, htmlBody: 2047 }

const scriptOf = (account: Account) => account.sieveScripts.all().find(({ name }) => name === VACATION_SCRIPT)

export const vacationResponse: DataType = {
  name: 'VacationResponse',
  methods: {
    get(args, context) {
      const account = ownAccountOf(args, context)
      const only = { id: 'singleton', isEnabled: scriptOf(account)?.isActive === true, ...account.vacation }
      const answer = getObjects(args, context, {
        find: (id) => (id === only.id ? only : undefined),
        all: () => [only],
        defaults: ['isEnabled', ...Object.keys(account.vacation)],
        value: (item, property) => item[property as keyof typeof item],
      })
      return { accountId: account.id, state: account.journal.state('SieveScript'), ...answer }
    },
    set(args, context) {
      const account = ownAccountOf(args, context)
      const singleton = () => {
        throw new SetError('singleton', 'There is always one vacation response.')
      }
      // It is kept as a script, so both types have one state.
      return setObjects(args, context, account, {
        type: 'SieveScript',
        create: singleton,
        destroy: singleton,
        update: (id, patch) => update(id, patch, account),
      })
    },
  },
}

function update(id: string, { isEnabled, ...patch }: JsonObject, account: Account): undefined {
  if (id !== 'singleton') throw new SetError('notFound', 'The only one is "singleton".')
  const wrong = Object.entries(patch).find(([property, value]) => !fits(property, value))
  if (wrong) throw invalidProperties('The value cannot be set.', wrong[0])
  if (isEnabled !== undefined && typeof isEnabled !== 'boolean') throw invalidProperties('Not a truth.', 'isEnabled')
  account.vacation = { ...account.vacation, ...(patch as Partial<Vacation>) }
  const script = account.saveScript({ name: VACATION_SCRIPT, source: sourceOf(account.vacation) }, scriptOf(account))
  if (isEnabled === true) account.activateScript(script.id)
  if (isEnabled === false && script.isActive) account.activateScript(undefined)
  return undefined
}

function fits(property: string, value: unknown): boolean {
  if (property === 'fromDate' || property === 'toDate') return value === null || TIME_FORM.test(String(value))
  const most = LONGEST[property]
  return most !== undefined && (value === null || (typeof value === 'string' && Buffer.byteLength(value) <= most))
}

/** The script that answers, between the two dates only. */
function sourceOf({ fromDate, toDate, subject, textBody, htmlBody }: Vacation): Buffer {
  const about = subject === null ? '' : ` :subject ${quoted(subject)}`
  const answer = `vacation${htmlBody === null ? '' : ' :mime'}${about} ${quoted(replyText(textBody, htmlBody))};`
  const limits = [...limit('ge', fromDate), ...limit('lt', toDate)]
  const lines = [
    'require ["date", "relational", "vacation"];',
    limits.length === 0 ? answer : `if allof (${limits.join(', ')}) {\r\n  ${answer}\r\n}`,
  ]
  return Buffer.from(`${lines.join('\r\n')}\r\n`)
}

function limit(relation: string, date: string | null): string[] {
  return date === null ? [] : [`currentdate :value "${relation}" "iso8601" "${date.replace(/(\.\d+)?Z$/, '+00:00')}"`]
}

function replyText(text: string | null, html: string | null): string {
  if (html === null) return text ?? ''
  const texts = [...(text === null ? [] : [textEntity('text/plain', text)]), textEntity('text/html', html)]
  return render(multipart('alternative', texts, 'reply'))
}

const quoted = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`
