import type { JsonObject } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { MAIL, QUOTA, SUBMISSION } from '../jmap/capabilities.ts'
import { Account } from './account.ts'
import { newCall } from './api.ts'
import { TestMailbox } from './imap/test-mailbox.ts'
import { methodsFor } from './methods.ts'
import { profilesInMemory } from './senders/sender-profiles.ts'
import type { Submit } from './sending/submit.ts'
import { lettersInMemory } from './sending/unfiled-letters.ts'

/** An account over a mailbox in memory, whose methods can be called. */
export function testAccount(
  folders: ConstructorParameters<typeof TestMailbox>[0],
  submit?: Submit,
  mailbox = new TestMailbox(folders),
) {
  let time = 0
  const surroundings = { now: () => time, profiles: profilesInMemory(), unfiled: lettersInMemory() }
  const account = new Account({ id: 'mail' } as ServerEntry, 'ada@tavro.test', { mailbox, submit }, surroundings)
  const newRequest = (asker = new AbortController().signal) => newCall(account, asker)
  const run = (method: string, args: JsonObject = {}, asker?: AbortSignal) =>
    methodsFor([MAIL, QUOTA, SUBMISSION]).get(method)!(args, newRequest(asker))
  return { account, mailbox, run, newRequest, wait: (milliseconds: number) => (time += milliseconds) }
}
