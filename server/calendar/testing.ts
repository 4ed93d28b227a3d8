/*
 * Starts mail servers for calendar tests and gives each one functions that change or read its
 * calendars without going through the connection under test. Events are written with direct JMAP
 * requests and calendar files over CalDAV, each with the sign-in of a test person. A separate
 * helper wraps an existing connection so that it also seems to have a group account, by replacing
 * parts of the real responses.
 */
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { TestClient } from '../../mailserver/test-client.ts'
import { anna, ben } from '../../mailserver/test-people.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { CALENDARS } from '../jmap/capabilities.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { connectionFor, type TestUser, withChanges } from '../jmap/testing.ts'

export const zone = 'Europe/Berlin'

/** A development mail server, with functions that change its calendars like another client. */
export interface CalendarServer {
  name: string
  mail: MailServer
  connection: JmapConnection
  accountId: string
  /** Creates an event as another client would, and returns its id. */
  put: (event: JsonObject, user?: TestUser) => Promise<string>
  change: (id: string, patch: JsonObject) => Promise<void>
  /** Writes a calendar file over CalDAV, as phones do. */
  putFile: (lines: string[]) => Promise<void>
  /** Returns the lines of an event's file, as phones get them. */
  linesOf: (uid: string) => Promise<string[]>
}

/** Starts one server that behaves like Stalwart, and one that follows the standard. */
export function startCalendarServers(): Promise<CalendarServer[]> {
  // The result keeps the order of the flags: the first server is the one named Stalwart, the
  // second the one that follows the standard.
  return Promise.all([false, true].map(startCalendarServer))
}

/**
 * Shared by the servers started in this module, so default uids differ between them too.
 */
let count = 0

async function startCalendarServer(followsStandards: boolean): Promise<CalendarServer> {
  const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false, followsStandards })
  const connection = await connectionFor(mail, anna)
  // Sends a single CalendarEvent/set as the given user, in the account of that user's login. It
  // throws if the result has notCreated or notUpdated, so a test stops at the failed setup and not
  // at a later, misleading assertion.
  const set = async (args: JsonObject, user: TestUser = anna) => {
    const accountId = mail.account(user.login).id
    const using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
    const authorization = `Basic ${Buffer.from(`${user.login}:${user.password}`).toString('base64')}`
    const response = await fetch(connection.session.apiUrl, {
      method: 'POST',
      headers: { authorization, 'content-type': 'application/json' },
      body: JSON.stringify({ using, methodCalls: [['CalendarEvent/set', { accountId, ...args }, '0']] }),
    })
    const { methodResponses } = (await response.json()) as { methodResponses: [string, JsonObject][] }
    const [, result] = methodResponses[0]!
    if (result.notCreated || result.notUpdated) throw new Error(JSON.stringify(result))
    return result
  }
  return {
    name: followsStandards ? 'a standard server' : 'Stalwart',
    mail,
    connection,
    accountId: mail.account(anna.login).id,
    async put(event, user = anna) {
      const calendarIds = { [mail.account(user.login).calendars.defaultId]: true }
      // The members of the event win over these defaults. If the counter is 0, an event without a
      // uid gets "u1"; one with its own uid keeps it, but still uses up a number.
      const defaults = { '@type': 'Event', uid: `u${++count}`, timeZone: zone, duration: 'PT1H', calendarIds }
      const { created } = await set({ create: { e: { ...defaults, ...event } } }, user)
      return (created as { e: { id: string } }).e.id
    },
    async change(id, patch) {
      await set({ update: { [id]: patch } })
    },
    async putFile(lines) {
      const body = ['BEGIN:VCALENDAR', 'VERSION:2.0', 'PRODID:phone', ...lines, 'END:VCALENDAR'].join('\r\n')
      // The path is fixed, so a second call replaces the file that the first one wrote.
      const path = `/dav/cal/${encodeURIComponent(anna.login)}/default/entry.ics`
      await new TestClient(mail, anna.login, anna.password).fetch(path, { method: 'PUT', body })
    },
    async linesOf(uid) {
      const path = `/dav/cal/${encodeURIComponent(anna.login)}/default/`
      const body = `<C:text-match>${uid}</C:text-match>`
      const response = await new TestClient(mail, anna.login, anna.password).fetch(path, { method: 'REPORT', body })
      // Long iCalendar lines are folded with a line break and a space. They must be joined before
      // splitting: "SUMMARY:Lon\r\n g" becomes the one line "SUMMARY:Long".
      return (await response.text()).replaceAll('\r\n ', '').split('\r\n')
    },
  }
}

/**
 * Returns the connection of somebody who belongs to a group. This address is one of its aliases, and it finds events
 * with these ids in its calendar.
 */
export function memberOf(alias: string, connection: JmapConnection, ids: string[] = []): JmapConnection {
  const { session } = connection
  // The session is copied with a longer list, so the connection that was passed in keeps its own
  // accounts.
  const calendarAccounts = [...session.calendarAccounts, { id: 'group', name: 'group@tavro.test', readOnly: false }]
  const group = { [CALENDARS]: { mayCreateCalendar: true } }
  const accountCapabilities = { ...session.accountCapabilities, group }
  const fetcher: Fetcher = async (url, options) => {
    const response = await connection.fetcher(url, options)
    // This looks for the exact text that JSON.stringify writes, without spaces. Other responses
    // are returned before their body is read, because a body can be read only once.
    if (!String(options.body).includes('"accountId":"group"')) return response
    const { methodCalls } = JSON.parse(String(options.body))
    const { methodResponses } = (await response.json()) as { methodResponses: unknown[] }
    // Calls are matched to responses by index, which needs one response for each call, in the same
    // order. Each call for the group gets the same list and ids, whatever its method. With an own
    // call first and a group call second, the result is the server's response 0 followed by the
    // invented one.
    const withAlias = methodCalls.map(([method, { accountId }, callId]: [string, JsonObject, string], index: number) =>
      accountId === 'group' ? [method, { accountId, list: [{ email: alias }], ids }, callId] : methodResponses[index],
    )
    return Response.json({ methodResponses: withAlias })
  }
  return withChanges(connection, { session: { ...session, calendarAccounts, accountCapabilities }, fetcher })
}
