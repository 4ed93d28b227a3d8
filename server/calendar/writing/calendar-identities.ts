import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { CALENDARS, MAIL, PRINCIPALS, SUBMISSION } from '../../jmap/capabilities.ts'
import { type ReadRules, readCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { eventUncertain } from './event-failures.ts'

const MAX_ALIAS_QUERIES = 100
const OWNER_ONLY = 'IDENTITIES_OF_OWNER'
const READ_RULES: ReadRules = {
  methods: {
    'ParticipantIdentity/get': [CALENDARS],
    'Identity/get': [MAIL, SUBMISSION],
    'Principal/query': [PRINCIPALS],
    'Principal/get': [PRINCIPALS],
  },
  readOnly: [405, 'INVALID_METHOD', 'Unsupported calendar operation.'],
  errors: { forbidden: [403, OWNER_ONLY, 'Only the owner of this account takes part in events.'] },
  failed: [409, 'EVENT_UNCERTAIN', eventUncertain().message],
}

/** Reads the addresses with which people take part in the events of an account. */
export class CalendarIdentities {
  readonly #calendars: CalendarsJmap

  constructor(calendars: CalendarsJmap) {
    this.#calendars = calendars
  }

  /**
   * Returns the addresses with which the user takes part in events. A shared account has none. Stalwart doesn't return
   * those that were added after the first use of the calendar, though they work, too.
   */
  async ofAccount(): Promise<JsonObject[]> {
    const { connection, accountId, isStalwart } = this.#calendars
    const call = readCall(connection, accountId, READ_RULES)
    const read = call('ParticipantIdentity/get', { ids: null })
    const senders = isStalwart ? call('Identity/get', { ids: null, properties: ['name', 'email'] }) : undefined
    const addedLater = senders?.then(({ list }) => (Array.isArray(list) ? list.filter(isObject) : [])).catch(() => [])
    const { list } = await read.catch((error) => {
      if (error instanceof Failure && error.code === OWNER_ONLY) return { list: [] }
      throw error
    })
    if (!Array.isArray(list)) throw eventUncertain()
    const listed = list.filter(isObject)
    if (listed.length === 0 || !addedLater) return listed
    const isMissing = ({ email }: JsonObject) =>
      listed.every((identity) => address(identity.calendarAddress) !== address(email))
    const added = (await addedLater).filter(isMissing)
    return [...listed, ...added.map(({ name, email }) => ({ name, calendarAddress: `mailto:${email}` }))]
  }

  /** Returns the addresses of the user, also if somebody else has shared this account with them. */
  async ofUser(): Promise<JsonObject[]> {
    const { accountId, connection } = this.#calendars
    const { primaryCalendarAccountId } = connection.session
    if (!primaryCalendarAccountId || primaryCalendarAccountId === accountId) return this.ofAccount()
    return new CalendarIdentities(new CalendarsJmap(connection, primaryCalendarAccountId)).ofAccount()
  }

  /** Returns all groups of the mail server as identities; none if the user may not see them. */
  async ofGroups(): Promise<JsonObject[]> {
    const { connection, accountId } = this.#calendars
    const call = readCall(connection, connection.session.primaryCalendarAccountId ?? accountId, READ_RULES)
    const query = call('Principal/query', { filter: { type: 'group' } })
    const groups = call('Principal/get', { ids: resultReference(query, '/ids'), properties: ['email'] })
    const { list } = await groups.catch(() => ({ list: [] }))
    return Array.isArray(list) ? list.filter(isObject).map(({ email }) => ({ calendarAddress: `mailto:${email}` })) : []
  }

  /**
   * Returns the participants whose address is an alias of the owner of this shared account. Stalwart finds people by all
   * their addresses, but only returns the main one.
   */
  async aliasesOfOwner(participants: JsonObject[]): Promise<JsonObject[]> {
    const { connection, accountId } = this.#calendars
    const call = readCall(connection, connection.session.primaryCalendarAccountId ?? accountId, READ_RULES)
    const queries = participants.slice(0, MAX_ALIAS_QUERIES).map(async (participant) => {
      const query = call('Principal/query', { filter: { email: participantAddress(participant) } })
      const { ids } = await query.catch((): JsonObject => ({}))
      // The account has the same id as its owner.
      return Array.isArray(ids) && ids.includes(accountId) ? [participant] : []
    })
    return (await Promise.all(queries)).flat()
  }

  /**
   * Returns who organizes new events and responds to invitations: the user, or the owner of a shared account, since that
   * one receives the replies.
   */
  async organizers(): Promise<JsonObject[]> {
    const { accountId, connection } = this.#calendars
    const { calendarAccounts, primaryCalendarAccountId } = connection.session
    const shared = calendarAccounts.find(({ id }) => id === accountId && id !== primaryCalendarAccountId)
    const identities = await this.ofAccount()
    return shared && identities.length === 0 ? [{ calendarAddress: `mailto:${shared.name}` }] : identities
  }
}
