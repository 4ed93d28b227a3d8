import { TestClient } from '../../mailserver/client.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { anna, ben } from '../../mailserver/test-people.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { serviceFor, type TestUser } from '../jmap/testing.ts'

export const zone = 'Europe/Berlin'

/** The development mail server in one of its two families, with what a test does to its calendars from outside. */
export interface Family {
  name: string
  mail: MailServer
  connection: JmapConnection
  accountId: string
  /** Writes an event as another client would, and gives its id. */
  put: (event: JsonObject, user?: TestUser) => Promise<string>
  change: (id: string, patch: JsonObject) => Promise<void>
  /** Writes an entry as phones do, over CalDAV. */
  putFile: (lines: string[]) => Promise<void>
}

/** The main peer with all that it loses, and a server that keeps to the standard. */
export function families(): Promise<Family[]> {
  return Promise.all([false, true].map(family))
}

let count = 0

async function family(metadata: boolean): Promise<Family> {
  const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false, metadata })
  const connection = await serviceFor(mail, anna)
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
    const [, answer] = methodResponses[0]!
    if (answer.notCreated || answer.notUpdated) throw new Error(JSON.stringify(answer))
    return answer
  }
  return {
    name: metadata ? 'a standard server' : 'the main peer',
    mail,
    connection,
    accountId: mail.account(anna.login).id,
    async put(event, user = anna) {
      const calendarIds = { [mail.account(user.login).calendars.defaultId]: true }
      const usual = { '@type': 'Event', uid: `u${++count}`, timeZone: zone, duration: 'PT1H', calendarIds }
      const { created } = await set({ create: { e: { ...usual, ...event } } }, user)
      return (created as { e: { id: string } }).e.id
    },
    async change(id, patch) {
      await set({ update: { [id]: patch } })
    },
    async putFile(lines) {
      const body = ['BEGIN:VCALENDAR', 'VERSION:2.0', 'PRODID:phone', ...lines, 'END:VCALENDAR'].join('\r\n')
      const path = `/dav/cal/${encodeURIComponent(anna.login)}/default/entry.ics`
      await new TestClient(mail, anna.login, anna.password).fetch(path, { method: 'PUT', body })
    },
  }
}
