/*
 * Checks which changes completeFolders sends for a given folder list, without a real mail server.
 * A fake fetcher answers the JMAP calls and keeps the arguments of Mailbox/set, which the tests
 * then compare.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import { JmapConnection } from '../jmap/connection.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { completeFolders } from './complete-folders.ts'

const server = {
  id: 'mail',
  sessionUrl: 'https://m.test/',
  allowedOrigins: ['https://m.test'],
  allowLoopbackHttp: false,
}
const session = { apiUrl: 'https://m.test/', primaryAccountId: 'a', coreLimits: {}, username: 'ada' }

/** Returns the changes to a mailbox with these folders. */
async function changesTo(folders: JsonObject[]): Promise<JsonObject | undefined> {
  let changes: JsonObject | undefined
  // Repeats the method and call id of the request, so that one answer fits both the listing and
  // the change.
  const fetcher = async (_: string, { body }: RequestInit) => {
    const [[method, args, callId]] = JSON.parse(String(body)).methodCalls
    if (method === 'Mailbox/set') changes = args
    return Response.json({ methodResponses: [[method, { accountId: 'a', list: folders }, callId]] })
  }
  await completeFolders(new JmapConnection(server, session as unknown as JmapDiscovery, async () => 'Basic x', fetcher))
  return changes
}

const inbox = { id: 'i', name: 'Inbox', role: 'inbox', parentId: null }

test('assigns roles by the names that mail programs use, and creates what is missing', async () => {
  const draft = { id: 'd', name: 'Entwürfe', role: null, parentId: null }
  // Its path is "d/Sent", so the name alone earns it no role, and a top-level Sent must still be
  // created.
  const project = { id: 'p', name: 'Sent', role: null, parentId: 'd' }
  const bin = { id: 't', name: 'Bin', role: 'trash', parentId: null }
  const changes = await changesTo([inbox, draft, project, bin])
  expect(changes).toMatchObject({ update: { d: { role: 'drafts' } }, create: { sent: { name: 'Sent', role: 'sent' } } })
  // toMatchObject ignores additional keys, so this line proves that the inbox, the project and the
  // bin stay untouched.
  expect(Object.keys({ ...(changes?.update as object), ...(changes?.create as object) })).toEqual(['d', 'sent'])
})

test('changes nothing in a complete mailbox', async () => {
  const others = ['drafts', 'sent', 'trash'].map((role) => ({ id: role, name: role, role, parentId: null }))
  // Undefined means that Mailbox/set was not called at all.
  expect(await changesTo([inbox, ...others])).toBeUndefined()
})
