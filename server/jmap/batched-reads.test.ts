/*
 * Runs reads through `readCall` against a simulated mail server, and checks how they are grouped
 * into requests and what happens when a group or a reference fails. `connectTo` records the
 * methods of each request, so the tests can see the grouping as well as the results. The last test
 * needs a real HTTP server and the real `fetch`, because it depends on a connection that is kept
 * open and then closed.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { resultReference } from './batched-reads.ts'
import { MAIL } from './capabilities.ts'
import { JmapConnection } from './connection.ts'
import type { JmapDiscovery } from './discovery.ts'
import { callMethod } from './method-call.ts'
import { type ReadRules, readCall } from './read-call.ts'

const rules: ReadRules = {
  methods: { 'Email/query': [MAIL], 'Thread/get': [MAIL], 'Email/get': [MAIL] },
  readOnly: [405, 'READ_ONLY', 'Reads only.'],
  errors: {},
  failed: [502, 'FAILED', 'It failed.'],
}
const ids = Array.from({ length: 5 }, (_, index) => `m${index}`)

type Call = [method: string, args: JsonObject, callId: string]

/** A mail server that responds with `respond` to each call. `requests` contains the methods of each request. */
function connectTo(respond: (call: Call) => [string, JsonObject], { rejects = (_: Call[]): boolean => false } = {}) {
  const requests: string[][] = []
  const server = { sessionUrl: 'https://mail.test/', allowedOrigins: ['https://mail.test'] } as ServerEntry
  // There is no `maxCallsInRequest` here, so the default of 16 calls per request applies. The
  // limit of two objects per get is deliberately below the five ids of the tests.
  const session = { apiUrl: 'https://mail.test/api', coreLimits: { maxObjectsInGet: 2 }, batchSize: 2 }
  const connection = new JmapConnection(
    server,
    session as unknown as JmapDiscovery,
    async () => '',
    async (_, init) => {
      const calls: Call[] = JSON.parse(String(init.body)).methodCalls
      requests.push(calls.map(([method]) => method))
      // Status 400 fails the request as a whole, so no call in it gets an outcome of its own.
      if (rejects(calls)) return new Response('{}', { status: 400 })
      return Response.json({
        methodResponses: calls.map((call) => {
          const [name, args] = respond(call)
          // The call id is returned unchanged, because responses are matched to their calls by it.
          return [name, { accountId: 'a', ...args }, call[2]]
        }),
      })
    },
  )
  return { call: readCall(connection, 'a', rules), requests }
}

const getResponse = (requestedIds: unknown) => ({
  state: 's',
  list: (requestedIds as string[]).map((id) => ({ id })),
})
/**
 * Answers queries and gets with plain ids, but refuses every get that has a reference. Such a get
 * succeeds only once its ids have been filled in.
 */
const respondWithoutReferences = ([method, args]: Call): [string, JsonObject] => {
  if (method === 'Email/query') return [method, { ids }]
  return args['#ids'] ? ['error', { type: 'requestTooLarge' }] : [method, getResponse(args.ids)]
}

test('calls before the next await are sent in one request, with references between them', async () => {
  const calls: Call[] = []
  const { call, requests } = connectTo((each) => {
    calls.push(each)
    return [each[0], each[0] === 'Email/query' ? { ids } : getResponse(ids)]
  })
  const query = call('Email/query')
  // There must be no `await` between the two calls: the batch is sent in a microtask, and a query
  // that had already left couldn't be referred to within the same request.
  const emails = call('Email/get', { ids: resultReference(query, '/ids') })
  expect(await emails).toMatchObject(getResponse(ids))
  expect(requests).toEqual([['Email/query', 'Email/get']])
  const [[, , queryId]] = calls as [Call]
  // A leading # marks an argument that the server has to fill in from the result of an earlier
  // call.
  expect(calls[1]?.[1]).toEqual({ accountId: 'a', '#ids': { resultOf: queryId, name: 'Email/query', path: '/ids' } })
})

test('more calls than a request may contain are sent in several requests', async () => {
  const { call, requests } = connectTo(([method]) => [method, { ids }])
  await Promise.all(Array.from({ length: 20 }, () => call('Email/query')))
  // Calls that don't fit go into a next batch, which is sent without waiting for the first: 20 =
  // 16 + 4.
  expect(requests.map(({ length }) => length)).toEqual([16, 4])
})

test.each([
  ['if there are too many for one call', {}],
  ['if the server rejects the whole request', { rejects: (calls: Call[]) => calls.length > 1 }],
])('ids are read in batches %s', async (_, options) => {
  const { call } = connectTo(respondWithoutReferences, options)
  const query = call('Email/query')
  // The failed get is sent again separately with the five ids from the query. As these are too
  // many for one call, they are split, and the lists are joined in the original order.
  expect(await call('Email/get', { ids: resultReference(query, '/ids') })).toMatchObject(getResponse(ids))
  const another = call('Email/query')
  // The maximum is applied when the reference is resolved, so ids after the third are never read.
  // `toMatchObject` also compares the length of arrays, and would notice more.
  const firstEmails = await call('Email/get', { ids: resultReference(another, '/ids', 3) })
  expect(firstEmails).toMatchObject(getResponse(ids.slice(0, 3)))
})

test('a call with a reference to a failed call fails as well', async () => {
  const { call } = connectTo(([method]) => [
    'error',
    { type: method === 'Email/query' ? 'forbidden' : 'invalidResultReference' },
  ])
  const query = call('Email/query')
  // The reference error makes the get wait for the query's own response, whose failure it then
  // passes on. Nothing awaits `query` itself, which is fine because `readInBatch` already handles
  // its rejection.
  await expect(call('Email/get', { ids: resultReference(query, '/ids') })).rejects.toMatchObject({ code: 'FAILED' })
})

test('a read is repeated if an idle connection was just closed, but a write is not', async () => {
  let requests = 0
  const closing = createServer((request, response) => {
    requests++
    // Requests 2 and 4 use the connection of the one before.
    if (requests === 2 || requests === 4) return void request.socket.destroy()
    // The fixed id is the one that a batch gives its first call, so each read here has to be alone
    // in its request.
    response.end(JSON.stringify({ methodResponses: [['Email/get', { accountId: 'a', list: [] }, 'tavro0']] }))
  })
  await new Promise<void>((listening) => closing.listen(0, '127.0.0.1', listening))
  const url = `http://127.0.0.1:${(closing.address() as AddressInfo).port}`
  const server = { sessionUrl: url, allowedOrigins: [url], allowLoopbackHttp: true } as ServerEntry
  const session = { apiUrl: `${url}/api`, coreLimits: {}, batchSize: 2 } as unknown as JmapDiscovery
  const connection = new JmapConnection(server, session, async () => '', fetch)
  const call = readCall(connection, 'a', rules)
  await call('Email/get')
  await call('Email/get')
  // The first read takes one request. The second takes two: one that is cut off, and its
  // repetition.
  expect(requests).toBe(3)
  // `callMethod` is used directly, without the repetition that reads get. A write may have taken
  // effect before the connection closed, so sending it again could do it twice.
  const write = callMethod(connection, { method: 'Email/set', accountId: 'a', using: [], callId: 'tavro' })
  await expect(write).rejects.toThrow('could not be reached')
  expect(requests).toBe(4)
  closing.close()
})
