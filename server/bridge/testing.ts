/*
 * Offers tests two ways to a mailbox in memory. testAccount calls the JMAP methods directly on an
 * account with a clock set by hand, while connectionTo goes through the bridge's fetcher and a
 * parsed session, as a client would.
 */
import type { JsonObject } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { MAIL, QUOTA, SUBMISSION } from '../jmap/capabilities.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { parseSession } from '../jmap/discovery.ts'
import { basicAuthorization } from '../jmap/protocol.ts'
import { Account } from './account.ts'
import { createBridge } from './bridge.ts'
import { TestMailbox } from './imap/test-mailbox.ts'
import { methodsFor } from './methods.ts'
import { MovedMessages } from './moved-messages.ts'
import { bridgedServer } from './providers/bridged-server.ts'
import { createCall } from './run-method-calls.ts'
import { profilesInMemory } from './senders/sender-profiles.ts'
import type { Submit } from './sending/submit.ts'
import { unfiledMessagesInMemory } from './sending/unfiled-messages.ts'

/** Creates an account with a mailbox in memory, and functions to call its methods. */
export function testAccount(
  folders: ConstructorParameters<typeof TestMailbox>[0],
  submit?: Submit,
  mailbox = new TestMailbox(folders),
) {
  // This clock stands still until advanceTime moves it, so tests of time limits needn't wait.
  let time = 0
  const stores = { profiles: profilesInMemory(), unfiled: unfiledMessagesInMemory() }
  const movedMessages = new MovedMessages()
  // Both entries are the same object, so what is recorded through one is visible through the
  // other.
  const services = { now: () => time, ...stores, movedMessages: { ofUsers: movedMessages, ofOutsiders: movedMessages } }
  const account = new Account({ id: 'mail' } as ServerEntry, 'ada@tavro.test', { mailbox, submit }, services)
  // Without a signal from the test, a call gets one that nothing can abort, since its controller
  // is dropped at once.
  const newRequest = (signal = new AbortController().signal) => createCall(account, signal)
  // Each run makes a new call on the same account. The methods of all three capabilities are
  // available whatever the account offers, and an unknown method name throws a TypeError.
  const run = (method: string, args: JsonObject = {}, signal?: AbortSignal) =>
    methodsFor([MAIL, QUOTA, SUBMISSION]).get(method)!(args, newRequest(signal))
  return { account, mailbox, run, newRequest, advanceTime: (milliseconds: number) => (time += milliseconds) }
}

/** Connects to a mailbox in memory, as the features do. */
export async function connectionTo(mailbox: TestMailbox): Promise<JmapConnection> {
  const endpoint = { host: 'mail.test', port: 993 }
  const features = { mailActions: true, drafts: true, sending: true }
  const entry = { id: 'mail', password: true, ...features, imap: endpoint, smtp: { ...endpoint, port: 465 } }
  const server = bridgedServer(entry, false) as ServerEntry
  const submit = () => Promise.reject(new Error('Nothing is sent here.'))
  // Each connection gets the same mailbox, so a test can inspect the object it passed in.
  const connect = () => ({ mailbox, submit })
  const { fetcher } = createBridge({ servers: [server] }, { now: Date.now, fetcher: fetch, connect })
  const authorization = basicAuthorization('ada@tavro.test', 'x')
  // The session comes from the bridge itself, so its session resource has to be one that
  // parseSession accepts.
  const session = await (await fetcher(server.sessionUrl, { headers: { authorization } })).json()
  return new JmapConnection(server, parseSession(server, session), async () => authorization, fetcher)
}
