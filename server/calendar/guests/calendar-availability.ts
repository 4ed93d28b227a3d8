import type { AvailabilityResult, BusyPeriod } from '../../../shared/calendar/calendar.ts'
import { isNonEmptyLine, isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { oneOf, record } from '../../../shared/lib/record.ts'
import { CALENDARS, PRINCIPALS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { batches } from '../../jmap/ids.ts'
import { methodOutcome, postMethods } from '../../jmap/method-call.ts'
import { Failure } from '../../lib/failure.ts'

const AVAILABILITY = `${PRINCIPALS}:availability`
const OWNER = `${PRINCIPALS}:owner`
const MAX_RANGE_SECONDS = 7 * 86_400
const MAX_PERIODS = 10_000
const BATCH_SIZE = 50
const PROPERTIES = ['id', 'email', 'capabilities', 'accounts']
const METHODS = ['Principal/get', 'Principal/query', 'Principal/getAvailability', 'Calendar/get']

const CODES: Record<string, string> = {
  unsupportedFilter: 'AVAILABILITY_FILTER',
  forbidden: 'AVAILABILITY_DENIED',
  notFound: 'AVAILABILITY_NOT_FOUND',
  tooLarge: 'AVAILABILITY_RANGE',
  rateLimit: 'AVAILABILITY_RATE_LIMIT',
}
/** Errors that don't make the request fail: the editor shows them next to the guest. */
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
  /**
   * The server reports the same capability for everyone, so only the calendar rights show whether busy times are
   * shared.
   */
  needsRightsCheck: boolean
}

const unavailable = (message: string) => new Failure(403, 'AVAILABILITY_UNAVAILABLE', message)
const invalidResponse = () => new Failure(502, 'AVAILABILITY_FAILED', 'The server returned invalid availability.')
const invalid = (message: string) => new Failure(400, 'INVALID_AVAILABILITY', message)
const unknown = (reason: AvailabilityResult['reason']): AvailabilityResult => ({
  status: 'unknown',
  reason,
  periods: [],
})

const objectAt = (value: unknown, name: string) => (isObject(value) && isObject(value[name]) ? value[name] : undefined)

/** The account with the principals among which the guests of a calendar account are looked up. */
export function directory(session: JmapDiscovery, accountId: unknown): PrincipalAccount {
  const { calendarAccounts, principalAccounts, accountCapabilities, capabilities } = session
  const calendar = calendarAccounts.find(({ id }) => id === accountId)
  if (!calendar) throw unavailable('This calendar account is unavailable.')
  const owner = objectAt(accountCapabilities[calendar.id], OWNER)
  const directoryId = owner ? owner.accountIdForPrincipal : calendar.id
  const onlyAccount = !owner && principalAccounts.length === 1 ? principalAccounts[0] : undefined
  const account = principalAccounts.find(({ id }) => id === directoryId) ?? onlyAccount
  const isSupported = capabilities.includes(AVAILABILITY) && capabilities.includes(PRINCIPALS)
  if (!account || !isSupported || !accountCapabilities[account.id]?.[AVAILABILITY])
    throw unavailable('This server does not provide availability lookup for this account.')
  return account
}

/** The calendar accounts that support availability lookup. */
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

/** Checks when a guest is busy, without details of their events. */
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
    if (!isTime(utcStart) || !isTime(utcEnd) || !this.#isRangeAllowed(utcStart, utcEnd))
      throw invalid('Choose a valid availability range of up to seven days within the server limit.')
    try {
      const person = await this.#findPerson(email.toLowerCase())
      return person ? await this.#availability(person, utcStart, utcEnd) : unknown('notFound')
    } catch (error) {
      if (!(error instanceof Failure)) throw invalidResponse()
      const reason = REASONS[error.code]
      if (reason) return unknown(reason)
      throw error
    }
  }

  /** The limit of the server is an ISO 8601 duration, so its months and years depend on the start. */
  #isRangeAllowed(utcStart: string, utcEnd: string): boolean {
    const limit = objectAt(this.#connection.session.accountCapabilities[this.#directory.id], AVAILABILITY)
    try {
      const start = Temporal.Instant.from(utcStart).toZonedDateTimeISO('UTC')
      const seconds = start.until(Temporal.Instant.from(utcEnd).toZonedDateTimeISO('UTC')).total('second')
      const maxSeconds = Temporal.Duration.from(String(limit?.maxAvailabilityDuration)).total({
        unit: 'second',
        relativeTo: start,
      })
      return seconds > 0 && seconds <= Math.min(MAX_RANGE_SECONDS, maxSeconds)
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
      responses.map((response) => withAccountId(response, accountId)),
      method,
      accountId,
      callId,
    )
    if (outcome.kind === 'response') return outcome.args
    if (outcome.kind === 'unexpected') throw invalidResponse()
    const code = CODES[outcome.type] ?? 'AVAILABILITY_FAILED'
    throw new Failure(outcome.type === 'rateLimit' ? 429 : 400, code, 'Availability could not be checked.')
  }

  /** Finds the principal with an address: the user, an owner of shared calendars, or anyone else in the directory. */
  async #findPerson(email: string): Promise<Person | undefined> {
    const own = this.#directory.currentUserPrincipalId
    const isMatch = (principal: JsonObject) => hasAddress(principal, email)
    const self = isPrincipalId(own) ? (await this.#principals([own])).find(isMatch) : undefined
    if (self) return toPerson(self)
    const owners = (await this.#principals(this.#ownersOfSharedAccounts())).filter(isMatch)
    if (owners.length > 0) return owners.length === 1 ? toPerson(owners[0]!) : undefined
    const matches = (await this.#principals(await this.#search(email))).filter(isMatch)
    return matches.length === 1 ? toPerson(matches[0]!) : undefined
  }

  /** These are known even if the directory can't be searched. */
  #ownersOfSharedAccounts(): string[] {
    const owners = Object.values(this.#connection.session.accountCapabilities)
      .map((capabilities) => objectAt(capabilities, OWNER))
      .filter((owner) => owner?.accountIdForPrincipal === this.#directory.id)
      .map((owner) => owner?.principalId)
    return [...new Set(owners.filter(isPrincipalId))].filter((id) => id !== this.#directory.currentUserPrincipalId)
  }

  async #principals(ids: string[]): Promise<JsonObject[]> {
    const principals: JsonObject[] = []
    for (const batch of batches(ids, BATCH_SIZE)) {
      const { list } = await this.call('Principal/get', { ids: batch, properties: PROPERTIES })
      const isKnown = (one: unknown): one is JsonObject => isObject(one) && batch.includes(String(one.id))
      if (!Array.isArray(list) || !list.every(isKnown)) throw invalidResponse()
      principals.push(...list)
    }
    return principals
  }

  async #search(email: string): Promise<string[]> {
    const query = (filter: JsonObject) => this.call('Principal/query', { filter, limit: 2 })
    const { ids } = await query({ calendarAddress: `mailto:${email}` }).catch((error: unknown) => {
      if (error instanceof Failure && error.code === 'AVAILABILITY_FILTER') return query({ email })
      throw error
    })
    if (!Array.isArray(ids) || ids.length > 2 || !ids.every(isPrincipalId) || new Set(ids).size !== ids.length)
      throw invalidResponse()
    return ids
  }

  async #availability(person: Person, utcStart: string, utcEnd: string): Promise<AvailabilityResult> {
    const uncertainty = await this.#uncertainty(person)
    if (uncertainty === 'notShared') return unknown(uncertainty)
    const args = { id: person.id, utcStart, utcEnd, showDetails: false, eventProperties: [] }
    const { list } = await this.call('Principal/getAvailability', args)
    if (!Array.isArray(list) || list.length > MAX_PERIODS) throw invalidResponse()
    const periods = list.map((period) => clip(period, utcStart, utcEnd)).filter((period) => period !== undefined)
    periods.sort((a, b) => (a.utcStart < b.utcStart ? -1 : a.utcStart > b.utcStart ? 1 : 0))
    // Without any busy times, the guest may be free, or may not share them.
    if (periods.length === 0 && uncertainty) return unknown(uncertainty)
    return { status: periods.length > 0 ? 'busy' : 'free', periods }
  }

  /** Why the busy times of a person may be missing; undefined if they are shared. */
  async #uncertainty({
    id,
    calendar,
    needsRightsCheck,
  }: Person): Promise<'notShared' | 'permissionUnknown' | undefined> {
    if (calendar.mayGetAvailability === false) return 'notShared'
    if (id === this.#directory.currentUserPrincipalId) return undefined
    if (calendar.mayGetAvailability !== true) return 'permissionUnknown'
    if (!needsRightsCheck) return undefined
    const accountId = String(calendar.accountId)
    if (!this.#connection.session.calendarAccounts.some((account) => account.id === accountId))
      return 'permissionUnknown'
    const { list } = await this.call('Calendar/get', { ids: null, properties: ['id', 'myRights'] }, accountId)
    if (!Array.isArray(list)) throw invalidResponse()
    return list.some((one) => objectAt(one, 'myRights')?.mayReadFreeBusy === true) ? undefined : 'notShared'
  }
}

/** The response to `Principal/getAvailability` lacks the account id that all others have. */
function withAccountId(response: unknown, accountId: string): unknown {
  if (!Array.isArray(response) || response[0] !== 'Principal/getAvailability' || !isObject(response[1])) return response
  return response.with(1, { accountId, ...response[1] })
}

const isPrincipalId = (value: unknown): value is string => isNonEmptyLine(value, 1024)
const isAddress = (value: unknown): value is string =>
  isNonEmptyString(value, 320) && /^[^@\s<>,;:]+@[^@\s<>,;:]+$/.test(value)

function isTime(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,9})?Z$/.test(value)) return false
  const time = new Date(value)
  return !Number.isNaN(time.getTime()) && time.toISOString().slice(0, 19) === value.slice(0, 19)
}

/** The calendar capability of a principal. Some servers report it with the accounts of the principal. */
function calendarCapability(principal: JsonObject): Omit<Person, 'id'> | undefined {
  const capability = objectAt(principal.capabilities, CALENDARS)
  if (!capability || Object.keys(capability).length > 0 || !isObject(principal.accounts))
    return capability && { calendar: capability, needsRightsCheck: false }
  const own = Object.entries(principal.accounts).flatMap(([accountId, account]) => {
    const calendar = objectAt(account, CALENDARS)
    const isOwn = objectAt(account, OWNER)?.principalId === principal.id && calendar?.accountId === accountId
    return isOwn && calendar ? [calendar] : []
  })
  const [calendar] = own
  return own.length === 1 && calendar
    ? { calendar, needsRightsCheck: true }
    : { calendar: capability, needsRightsCheck: false }
}

function hasAddress(principal: JsonObject, email: string): boolean {
  const capability = calendarCapability(principal)
  if (!capability) return false
  const { calendar } = capability
  const address = 'calendarAddress' in calendar ? withoutMailto(calendar.calendarAddress) : principal.email
  return isAddress(address) && address.toLowerCase() === email
}

const withoutMailto = (value: unknown) =>
  typeof value === 'string' && value.startsWith('mailto:') ? value.slice('mailto:'.length) : undefined

function toPerson(principal: JsonObject): Person {
  return { id: String(principal.id), ...calendarCapability(principal)! }
}

const isPeriod = record<{ utcStart: string; utcEnd: string }>({ utcStart: isTime, utcEnd: isTime })
const isStatus = oneOf('confirmed', 'tentative', 'unavailable')

/** The part of a busy period that is within the range, if any. */
function clip(period: unknown, utcStart: string, utcEnd: string): BusyPeriod | undefined {
  const status = (isObject(period) && period.busyStatus) || 'unavailable'
  if (!isPeriod(period) || !isStatus(status)) throw invalidResponse()
  const toNanoseconds = (time: string) => Temporal.Instant.from(time).epochNanoseconds
  if (toNanoseconds(period.utcStart) >= toNanoseconds(period.utcEnd)) throw invalidResponse()
  const start = toNanoseconds(period.utcStart) < toNanoseconds(utcStart) ? utcStart : period.utcStart
  const end = toNanoseconds(period.utcEnd) > toNanoseconds(utcEnd) ? utcEnd : period.utcEnd
  return toNanoseconds(start) < toNanoseconds(end) ? { utcStart: start, utcEnd: end, status } : undefined
}
