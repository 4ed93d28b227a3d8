import type { JsonObject } from '../../shared/json.ts'
import { type DataType, ownAccountOf } from '../protocol/context.ts'
import { invalidProperties, SetError } from '../protocol/errors.ts'
import { getObjects } from '../protocol/get.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account, Vacation } from '../store/account.ts'
import { vacationScript } from './sieve-script.ts'

const timeForm = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/
const longest: Record<string, number> = { subject: 511, textBody: 2047, htmlBody: 2047 }

const scriptOf = (account: Account) => account.sieveScripts.all().find(({ name }) => name === vacationScript)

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
  const script = account.saveScript({ name: vacationScript, source: sourceOf(account.vacation) }, scriptOf(account))
  if (isEnabled === true) account.activateScript(script.id)
  if (isEnabled === false) account.activateScript(undefined)
  return undefined
}

function fits(property: string, value: unknown): boolean {
  if (property === 'fromDate' || property === 'toDate') return value === null || timeForm.test(String(value))
  const most = longest[property]
  return most !== undefined && (value === null || (typeof value === 'string' && Buffer.byteLength(value) <= most))
}

function sourceOf({ subject, textBody, htmlBody }: Vacation): Buffer {
  const quoted = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`
  const about = subject === null ? '' : ` :subject ${quoted(subject)}`
  return Buffer.from(`require "vacation";\r\nvacation${about} ${quoted(textBody ?? htmlBody ?? '')};\r\n`)
}
