import type { JsonObject } from '../../shared/lib/json.ts'
import { SetError } from '../jmap-host/errors.ts'
import { BridgeError, type FailureKind } from './bridge-error.ts'
import type { Call } from './call.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'

/** The failures after which nothing else will work either; nothing for any other error. */
export function lossOfProvider(error: unknown): 'auth' | 'busy' | 'unavailable' | undefined {
  const kind = error instanceof BridgeError ? error.kind : undefined
  return kind === 'auth' || kind === 'busy' || kind === 'unavailable' ? kind : undefined
}

/**
 * Does something for each key, one after the other; what is refused does not stop the rest. When the provider is lost
 * after something was changed, the answer still tells what was done: a key whose outcome nobody knows is in neither list,
 * and those after it have failed.
 */
export async function outcomes<Result>(
  keys: readonly string[],
  { hasChanged }: Call,
  work: (key: string) => Promise<Result>,
): Promise<{ done: Map<string, Result>; failed: Map<string, JsonObject> }> {
  const done = new Map<string, Result>()
  const failed = new Map<string, JsonObject>()
  for (const [index, key] of keys.entries()) {
    try {
      done.set(key, await work(key))
    } catch (error) {
      const loss = lossOfProvider(error)
      if (error instanceof SetError) failed.set(key, error.details)
      else if (loss && hasChanged()) {
        for (const rest of keys.slice(loss === 'unavailable' ? index + 1 : index))
          failed.set(rest, { type: 'serverFail' })
        break
      } else throw error
    }
  }
  return { done, failed }
}

/**
 * Changes something at the provider. Its refusals are told of the one object, in the words of `refused`; without the
 * provider nothing goes on.
 */
export async function atProvider<T>(
  { account, changed }: Call,
  write: (mailbox: MailboxConnection) => Promise<T>,
  refused: (kind: FailureKind) => SetError,
): Promise<T> {
  try {
    const result = await write(account.mailbox)
    changed()
    return result
  } catch (error) {
    // Nobody knows how far it came.
    account.folders.changed()
    throw lossOfProvider(error) || !(error instanceof BridgeError) ? error : refused(error.kind)
  }
}
