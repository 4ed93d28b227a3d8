/*
 * Checks how reading calls share a request and when they fall back to separate ones. Most tests
 * use an in-memory mail server that records the methods of each request; the last needs real
 * connections that break. Calls travel together only if they are made before the queued microtask
 * runs, so a query and the call that refers to it are made without an await in between.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { MAIL } from './capabilities.ts'
import { JmapConnection } from './connection.ts'
import type { JmapDiscovery } from './discovery.ts'
import { fromAnswer } from './joint-reads.ts'
import { callMethod } from './method-call.ts'
import { type ReadArea, readCall } from './read-call.ts'

const area: ReadArea = {
  methods: { 'Email/query': [MAIL], 'Thread/get': [MAIL], 'Email/get': [MAIL] },
  readOnly: [405, 'READ_ONLY', 'Reads only.'],
  errors: {},
  failed: [502, 'FAILED', 'It failed.'],
}
/**
 * Five ids against a limit of two objects per call make portions of 2, 2 and 1.
 */
const ids = Array.from({ length: 5 }, (_, index) => `m${index}`)

type Call = [method: string, args: JsonObject, callId: string]

/** A mail server that answers a whole request as told, and notes how many calls came in each. */
function reading(answer: (call: Call) => [string, JsonObject], { refuses = (_: Call[]): boolean => false } = {}) {
  const requests: string[][] = []
  const server = { sessionUrl: 'https://mail.test/', allowedOrigins: ['https://mail.test'] } as ServerEntry
  const session = { apiUrl: 'https://mail.test/api', coreLimits: { maxObjectsInGet: 2 }, batchSize: 2 }
  const connection = new JmapConnection(
    server,
    session as unknown as JmapDiscovery,
    async () => '',
    async (_, init) => {
      const calls: Call[] = JSON.parse(String(init.body)).methodCalls
      requests.push(calls.map(([method]) => method))
      if (refuses(calls)) return new Response('{}', { status: 400 })
      return Response.json({
        methodResponses: calls.map((call) => {
          const [name, args] = answer(call)
          // The call id is returned unchanged, because the reader finds the outcome of a call by
          // it.
          return [name, { accountId: 'a', ...args }, call[2]]
        }),
      })
    },
  )
  return { call: readCall(connection, 'a', area), requests }
}

const listed = (wanted: unknown) => ({ state: 's', list: (wanted as string[]).map((id) => ({ id })) })
/**
 * Refuses ids given by reference, so the reader has to wait for the query and send the ids itself.
 */
const found = ([method, args]: Call): [string, JsonObject] => {
  if (method === 'Email/query') return [method, { ids }]
  return args['#ids'] ? ['error', { type: 'requestTooLarge' }] : [method, listed(args.ids)]
}

test('calls that are made together travel in one request, and refer to each other', async () => {
  const seen: Call[] = []
  const { call, requests } = reading((each) => {
    seen.push(each)
    return [each[0], each[0] === 'Email/query' ? { ids } : listed(ids)]
  })
  const query = call('Email/query')
  const emails = call('Email/get', { ids: fromAnswer(query, '/ids') })
  expect(await emails).toMatchObject(listed(ids))
  expect(requests).toEqual([['Email/query', 'Email/get']])
  // The reference must name the id under which the query was really sent, so it is taken from the
  // recorded call.
  const [[, , queryId]] = seen as [Call]
  expect(seen[1]?.[1]).toEqual({ accountId: 'a', '#ids': { resultOf: queryId, name: 'Email/query', path: '/ids' } })
})

// In the first case only the referring call is refused, and it is repeated in portions. In the
// second, a 400 fails the joint request, so its calls are sent alone; the portions then join up,
// meet another 400 and are separated again.
test.each([
  ['too many for one call', {}],
  ['in a request that a server turns away whole', { refuses: (calls: Call[]) => calls.length > 1 }],
])('ids that are %s are read in portions', async (_, peer) => {
  const { call } = reading(found, peer)
  const query = call('Email/query')
  expect(await call('Email/get', { ids: fromAnswer(query, '/ids') })).toMatchObject(listed(ids))
  const again = call('Email/query')
  // The limit of 3 applies before the ids are split, which leaves portions of 2 and 1.
  expect(await call('Email/get', { ids: fromAnswer(again, '/ids', 3) })).toMatchObject(listed(ids.slice(0, 3)))
})

// The refused reference sends the second call back to wait for the query, whose own failure it
// then passes on. Nobody awaits the query here; its rejection is already handled inside
// readTogether.
test('what refers to a call that failed fails with it', async () => {
  const { call } = reading(([method]) => [
    'error',
    { type: method === 'Email/query' ? 'forbidden' : 'invalidResultReference' },
  ])
  const query = call('Email/query')
  await expect(call('Email/get', { ids: fromAnswer(query, '/ids') })).rejects.toMatchObject({ code: 'FAILED' })
})

test('a read that met a closing connection is sent once more, and a change never', async () => {
  let requests = 0
  const closing = createServer((request, response) => {
    requests++
    // The first answer is to an idle connection that is used again.
    if (requests === 2 || requests === 4) return void request.socket.destroy()
    // A reading call that travels by itself still goes through the joint path, where the first
    // call gets this id.
    response.end(JSON.stringify({ methodResponses: [['Email/get', { accountId: 'a', list: [] }, 'tavro0']] }))
  })
  await new Promise<void>((listening) => closing.listen(0, '127.0.0.1', listening))
  const url = `http://127.0.0.1:${(closing.address() as AddressInfo).port}`
  const server = { sessionUrl: url, allowedOrigins: [url], allowLoopbackHttp: true } as ServerEntry
  const session = { apiUrl: `${url}/api`, coreLimits: {}, batchSize: 2 } as unknown as JmapDiscovery
  const connection = new JmapConnection(server, session, async () => '', fetch)
  const call = readCall(connection, 'a', area)
  await call('Email/get')
  // This read is request 2, which is cut off, and its repeat is request 3.
  await call('Email/get')
  expect(requests).toBe(3)
  // Calling callMethod directly bypasses the repeat that reads get. A change may have been carried
  // out before the connection closed, so request 4 must stay the last.
  const change = callMethod(connection, { method: 'Email/set', accountId: 'a', using: [], callId: 'tavro' })
  await expect(change).rejects.toThrow('could not be reached')
  expect(requests).toBe(4)
  closing.close()
})
