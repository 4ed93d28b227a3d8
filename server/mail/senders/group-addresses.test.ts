/*
 * Runs `groupAddresses` on a connection that answers every method call from memory, first while
 * the sales account refuses and then while it responds.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { groupAddresses } from './group-addresses.ts'

test("knows the aliases of the user's groups, although colleagues who share folders hide their senders", async () => {
  const names = { ada: 'ada@mail.test', sales: 'Sales@mail.test', ben: 'ben@mail.test' }
  const accounts = Object.entries(names).map(([id, name]) => ({ id, name, readOnly: false, capabilities: [] }))
  const session = {
    apiUrl: 'https://mail.test/api',
    accounts,
    primaryAccountId: 'ada',
    accountCapabilities: {},
    coreLimits: {},
    // Only Stalwart has this.
    legacyCalendarAlerts: true,
  }
  const server: Partial<ServerEntry> = { sessionUrl: 'https://mail.test', allowedOrigins: ['https://mail.test'] }
  let isBusy = true
  // Ben's account refuses in both phases, so its address can only come from the account name.
  const respond = ([method, { accountId }, callId]: [string, JsonObject, string]) =>
    accountId === 'sales' && !isBusy
      ? [method, { accountId, list: [{ email: 'sales@mail.test' }, { email: 'shop@mail.test' }] }, callId]
      : ['error', { type: 'forbidden' }, callId]
  const connection = new JmapConnection(
    server as ServerEntry,
    session as unknown as JmapDiscovery,
    async () => 'Basic x',
    async (_, { body }) => Response.json({ methodResponses: JSON.parse(String(body)).methodCalls.map(respond) }),
  )
  expect(await groupAddresses(new ReadOnlyJmap(connection, 'ada'))).toEqual(
    new Set(['sales@mail.test', 'ben@mail.test']),
  )
  isBusy = false
  const addresses = await groupAddresses(new ReadOnlyJmap(connection, 'ada'))
  expect(addresses).toEqual(new Set(['sales@mail.test', 'ben@mail.test', 'shop@mail.test']))
  // Sales isn't the primary account, so no other accounts are considered.
  expect(await groupAddresses(new ReadOnlyJmap(connection, 'sales'))).toEqual(new Set())
})
