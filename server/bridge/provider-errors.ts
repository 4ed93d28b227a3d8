import type { JsonObject } from '../../shared/lib/json.ts'
import { SetError } from '../jmap-host/errors.ts'
import { BridgeError, type FailureKind } from './bridge-error.ts'
import type { Call } from './call.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'

/** Returns the kind of a failure that would affect all further operations as well, or undefined for any other error. */
export function providerFailure(error: unknown): 'auth' | 'busy' | 'unavailable' | undefined {
  const kind = error instanceof BridgeError ? error.kind : undefined
  return kind === 'auth' || kind === 'busy' || kind === 'unavailable' ? kind : undefined
}

/**
 * Runs `work` for each key in turn. A `SetError` doesn't stop the others. If the provider fails after something has
 * been changed, the result still says what was done: the remaining keys have failed, and a key with an unknown outcome
 * is in neither map.
 */
export async function runEach<Result>(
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
      const failure = providerFailure(error)
      if (error instanceof SetError) failed.set(key, error.details)
      else if (failure && hasChanged()) {
        for (const remaining of keys.slice(failure === 'unavailable' ? index + 1 : index))
          failed.set(remaining, { type: 'serverFail' })
        break
      } else throw error
    }
  }
  return { done, failed }
}

/**
 * Changes something at the provider. If it refuses, only this object fails, with the error of `toSetError`. Any other
 * failure ends the request.
 */
export async function writeToProvider<T>(
  { account, noteChange }: Call,
  write: (mailbox: MailboxConnection) => Promise<T>,
  toSetError: (kind: FailureKind) => SetError,
): Promise<T> {
  try {
    const result = await write(account.mailbox)
    noteChange()
    return result
  } catch (error) {
    // Part of the change may have been made.
    account.folders.noteChange()
    throw providerFailure(error) || !(error instanceof BridgeError) ? error : toSetError(error.kind)
  }
}
