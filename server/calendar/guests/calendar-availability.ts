import type { AvailabilityResult, BusyPeriod } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, line, object, text } from '../../../shared/lib/json.ts'
import { oneOf, record } from '../../../shared/lib/record.ts'
import { CALENDARS, PRINCIPALS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { batches } from '../../jmap/ids.ts'
import { methodOutcome, postMethods } from '../../jmap/method-call.ts'
import { Failure } from '../../lib/failure.ts'

const AVAILABILITY = `${PRINCIPALS}:availability`
const OWNER = `${PRINCIPALS}:owner`
const LONGEST_RANGE = 7 * 86_400
const MOST_PERIODS = 10_000
const BATCH = 50
const PROPERTIES = ['id', 'email', 'capabilities', 'accounts']
const METHODS = ['Principal/get', 'Principal/query', 'Principal/getAvailability', 'Calendar/get']

const CODES: Record<string, string> = {
  unsupportedFilter: 'AVAILABILITY_FILTER',
  forbidden: 'AVAILABILITY_DENIED',
  notFound: 'AVAILABILITY_NOT_FOUND',
  tooLarge: 'AVAILABILITY_RANGE',
  rateLimit: 'AVAILABILITY_RATE_LIMIT',
}
/** What the mail server refuses is an answer too: the editor shows it beside the guest. */
const REASONS: Record<string, AvailabilityResult['reason']> = {
  AVAILABILITY_DENIED: 'notShared',
  AVAILABILITY_NOT_FOUND: 'notFound',
  AVAILABILITY_RATE_LIMIT: 'rateLimited',
  AVAILABILITY_RANGE: 'rangeTooLarge',
}

type PrincipalAccount = JmapDiscovery['principalAccounts'][number]

interface Person {
  id: string
  calendar: JsonObject
  /** The server claims the same of everybody; only the rights to a calendar tell whether it is true. */
  isClaimed: boolean
}

const unavailable = (message: string) => new Failure(403, 'AVAILABILITY_UNAVAILABLE', message)
const invalidAnswer = () => new Failure(502, 'AVAILABILITY_FAILED', 'The server returned invalid availability.')
const invalid = (message: string) => new Failure(400, 'INVALID_AVAILABILITY', message)
const unknown = (reason: AvailabilityResult['reason']): AvailabilityResult => ({
  status: 'unknown',
  reason,
  periods: [],
})

const member = (value: unknown, name: string) => (object(value) && object(value[name]) ? value[name] : undefined)

/** The directory in which the guests of a calendar account are looked up. */
export function directory(session: JmapDiscovery, accountId: unknown): PrincipalAccount {
  const { calendarAccounts, principalAccounts, accountCapabilities, capabilities } = session
  const calendar = calendarAccounts.find(({ id }) => id === accountId)
  if (!calendar) throw unavailable('This calendar account is unavailable.')
  const owner = member(accountCapabilities[calendar.id], OWNER)
  const wanted = owner ? owner.accountIdForPrincipal : calendar.id
  const only = !owner && principalAccounts.length === 1 ? principalAccounts[0] : undefined
  const found = principalAccounts.find(({ id }) => id === wanted) ?? only
  const isOffered = capabilities.includes(AVAILABILITY) && capabilities.includes(PRINCIPALS)
  if (!found || !isOffered || !accountCapabilities[found.id]?.[AVAILABILITY])
    throw unavailable('This server does not provide availability lookup for this account.')
  return found
}

/** The calendar accounts whose guests can be looked up. */
export function availabilityAccounts(session: JmapDiscovery): string[] {
  return session.calendarAccounts
    .map(({ id }) => id)
    .filter((id) => {
      try {
        return directory(session, id) !== undefined
      } catch {
        return false
      }
    })
}

/** Tells whether a guest is free; never what a busy time is for. */
export class CalendarAvailability {
  readonly #connection: JmapConnection
  readonly #directory: PrincipalAccount

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#connection = connection
    this.#directory = directory(connection.session, accountId)
  }

  async check({
    email,
    utcStart,
    utcEnd,
  }: Record<'email' | 'utcStart' | 'utcEnd', unknown>): Promise<AvailabilityResult> {
    if (!isAddress(email)) throw invalid('Enter an attendee email address.')
    if (!isTime(utcStart) || !isTime(utcEnd) || !this.#allows(utcStart, utcEnd))
      throw invalid('Choose a valid availability range of up to seven days within the server limit.')
    try {
      const person = await this.#find(email.toLowerCase())
      return person ? await this.#availability(person, utcStart, utcEnd) : unknown('notFound')
    } catch (error) {
      if (!(error instanceof Failure)) throw invalidAnswer()
      const reason = REASONS[error.code]
      if (reason) return unknown(reason)
      throw error
    }
  }

  /** The server's limit is a duration, whose months and years count from the start. */
  #allows(utcStart: string, utcEnd: string): boolean {
    const limit = member(this.#connection.session.accountCapabilities[this.#directory.id], AVAILABILITY)
    try {
      const start = Temporal.Instant.from(utcStart).toZonedDateTimeISO('UTC')
      const seconds = start.until(Temporal.Instant.from(utcEnd).toZonedDateTimeISO('UTC')).total('second')
      const most = Temporal.Duration.from(String(limit?.maxAvailabilityDuration)).total({
        unit: 'second',
        relativeTo: start,
      })
      return seconds > 0 && seconds <= Math.min(LONGEST_RANGE, most)
    } catch {
      return false
    }
  }

  async call(method: string, args: JsonObject, accountId = this.#directory.id): Promise<JsonObject> {
    if (!METHODS.includes(method)) throw new Failure(405, 'READ_ONLY', 'Availability only reads calendar information.')
    const using = [PRINCIPALS, AVAILABILITY, CALENDARS]
    const callId = 'availability'
    const responses = await postMethods(this.#connection, using, [[method, { ...args, accountId }, callId]])
    const outcome = methodOutcome(
      responses.map((response) => named(response, accountId)),
      method,
      accountId,
      callId,
    )
    if (outcome.kind === 'answer') return outcome.args
    if (outcome.kind === 'foreign') throw invalidAnswer()
    const code = CODES[outcome.type] ?? 'AVAILABILITY_FAILED'
    throw new Failure(outcome.type === 'rateLimit' ? 429 : 400, code, 'Availability could not be checked.')
  }

  /** The user, an owner of what others share, or whoever the directory knows by the address. */
  async #find(email: string): Promise<Person | undefined> {
    const own = this.#directory.currentUserPrincipalId
    const isMatch = (principal: JsonObject) => matches(principal, email)
    const self = isPrincipalId(own) ? (await this.#principals([own])).find(isMatch) : undefined
    if (self) return personOf(self)
    const owners = (await this.#principals(this.#sharingOwners())).filter(isMatch)
    if (owners.length > 0) return owners.length === 1 ? personOf(owners[0]!) : undefined
    const found = (await this.#principals(await this.#search(email))).filter(isMatch)
    return found.length === 1 ? personOf(found[0]!) : undefined
  }

  /** Known even where the directory cannot be searched. */
  #sharingOwners(): string[] {
    const owners = Object.values(this.#connection.session.accountCapabilities)
      .map((capabilities) => member(capabilities, OWNER))
      .filter((owner) => owner?.accountIdForPrincipal === this.#directory.id)
      .map((owner) => owner?.principalId)
    return [...new Set(owners.filter(isPrincipalId))].filter((id) => id !== this.#directory.currentUserPrincipalId)
  }

  async #principals(ids: string[]): Promise<JsonObject[]> {
    const found: JsonObject[] = []
    for (const batch of batches(ids, BATCH)) {
      const { list } = await this.call('Principal/get', { ids: batch, properties: PROPERTIES })
      const isKnown = (one: unknown): one is JsonObject => object(one) && batch.includes(String(one.id))
      if (!Array.isArray(list) || !list.every(isKnown)) throw invalidAnswer()
      found.push(...list)
    }
    return found
  }

  async #search(email: string): Promise<string[]> {
    const query = (filter: JsonObject) => this.call('Principal/query', { filter, limit: 2 })
    const { ids } = await query({ calendarAddress: `mailto:${email}` }).catch((error: unknown) => {
      if (error instanceof Failure && error.code === 'AVAILABILITY_FILTER') return query({ email })
      throw error
    })
    if (!Array.isArray(ids) || ids.length > 2 || !ids.every(isPrincipalId) || new Set(ids).size !== ids.length)
      throw invalidAnswer()
    return ids
  }

  async #availability(person: Person, utcStart: string, utcEnd: string): Promise<AvailabilityResult> {
    const doubt = await this.#doubt(person)
    if (doubt === 'notShared') return unknown(doubt)
    const args = { id: person.id, utcStart, utcEnd, showDetails: false, eventProperties: [] }
    const { list } = await this.call('Principal/getAvailability', args)
    if (!Array.isArray(list) || list.length > MOST_PERIODS) throw invalidAnswer()
    const periods = list.map((period) => clipped(period, utcStart, utcEnd)).filter((period) => period !== undefined)
    periods.sort((a, b) => (a.utcStart < b.utcStart ? -1 : a.utcStart > b.utcStart ? 1 : 0))
    // Whoever has busy times is busy; only that there are none may mean that none are told.
    if (periods.length === 0 && doubt) return unknown(doubt)
    return { status: periods.length > 0 ? 'busy' : 'free', periods }
  }

  /** Why the mail server might not tell somebody's busy times. */
  async #doubt({ id, calendar, isClaimed }: Person): Promise<'notShared' | 'permissionUnknown' | undefined> {
    if (calendar.mayGetAvailability === false) return 'notShared'
    if (id === this.#directory.currentUserPrincipalId) return undefined
    if (calendar.mayGetAvailability !== true) return 'permissionUnknown'
    if (!isClaimed) return undefined
    const accountId = String(calendar.accountId)
    if (!this.#connection.session.calendarAccounts.some((account) => account.id === accountId))
      return 'permissionUnknown'
    const { list } = await this.call('Calendar/get', { ids: null, properties: ['id', 'myRights'] }, accountId)
    if (!Array.isArray(list)) throw invalidAnswer()
    return list.some((one) => member(one, 'myRights')?.mayReadFreeBusy === true) ? undefined : 'notShared'
  }
}

/** Busy times come without the account that they were asked of. */
function named(response: unknown, accountId: string): unknown {
  if (!Array.isArray(response) || response[0] !== 'Principal/getAvailability' || !object(response[1])) return response
  return response.with(1, { accountId, ...response[1] })
}

const isPrincipalId = (value: unknown): value is string => line(value, 1024)
const isAddress = (value: unknown): value is string => text(value, 320) && /^[^@\s<>,;:]+@[^@\s<>,;:]+$/.test(value)

function isTime(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,9})?Z$/.test(value)) return false
  const time = new Date(value)
  return !Number.isNaN(time.getTime()) && time.toISOString().slice(0, 19) === value.slice(0, 19)
}

/** What the directory says of somebody's calendar; some servers put it where the person's accounts are. */
function calendarCapability(principal: JsonObject): Omit<Person, 'id'> | undefined {
  const capability = member(principal.capabilities, CALENDARS)
  if (!capability || Object.keys(capability).length > 0 || !object(principal.accounts))
    return capability && { calendar: capability, isClaimed: false }
  const own = Object.entries(principal.accounts).flatMap(([accountId, account]) => {
    const calendar = member(account, CALENDARS)
    const isOwn = member(account, OWNER)?.principalId === principal.id && calendar?.accountId === accountId
    return isOwn && calendar ? [calendar] : []
  })
  const [calendar] = own
  return own.length === 1 && calendar ? { calendar, isClaimed: true } : { calendar: capability, isClaimed: false }
}

function matches(principal: JsonObject, email: string): boolean {
  const capability = calendarCapability(principal)
  if (!capability) return false
  const { calendar } = capability
  const known = 'calendarAddress' in calendar ? mailAddress(calendar.calendarAddress) : principal.email
  return isAddress(known) && known.toLowerCase() === email
}

const mailAddress = (value: unknown) =>
  typeof value === 'string' && value.startsWith('mailto:') ? value.slice('mailto:'.length) : undefined

function personOf(principal: JsonObject): Person {
  return { id: String(principal.id), ...calendarCapability(principal)! }
}

const isPeriod = record<{ utcStart: string; utcEnd: string }>({ utcStart: isTime, utcEnd: isTime })
const isStatus = oneOf('confirmed', 'tentative', 'unavailable')

/** The part of a busy time that lies in the range, if any does. */
function clipped(period: unknown, utcStart: string, utcEnd: string): BusyPeriod | undefined {
  const status = (object(period) && period.busyStatus) || 'unavailable'
  if (!isPeriod(period) || !isStatus(status)) throw invalidAnswer()
  const at = (time: string) => Temporal.Instant.from(time).epochNanoseconds
  if (at(period.utcStart) >= at(period.utcEnd)) throw invalidAnswer()
  const start = at(period.utcStart) < at(utcStart) ? utcStart : period.utcStart
  const end = at(period.utcEnd) > at(utcEnd) ? utcEnd : period.utcEnd
  return at(start) < at(end) ? { utcStart: start, utcEnd: end, status } : undefined
}
