import { randomUUID } from 'node:crypto'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { objectIn, outcomeOf } from '../../jmap/responses.ts'
import { methodOutcome, postMethods } from '../../jmap/method-call.ts'
import { type WriteResult, writeFailure, updateObject, type WriteFailures, type WriteTarget } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import type { ReadOnlyJmap } from '../reading/read-only-jmap.ts'

const MOST_TRIES = 3
/** How often others may change folders just before. */
const MOST_ROUNDS = 20
/** Leaves room for the rest of the name in between: mail servers take 255 bytes. */
const LONGEST_START = 60

interface Renaming {
  id: string
  from: string
  to: string
}

/**
 * Renames a folder where only the case of its name changes. Some mail servers find the folder itself under its new name
 * and say that this is taken, so it gets there by way of another one, in one request.
 */
export async function renameByDetour(
  mail: ReadOnlyJmap,
  written: WriteTarget,
  { id, from, to }: Renaming,
  words: WriteFailures,
): Promise<WriteResult> {
  const between = `${from.slice(0, LONGEST_START).toWellFormed()} ${randomUUID().slice(0, 8)}`
  try {
    let { state } = written
    for (let round = 0; state !== undefined && round < MOST_ROUNDS; round++) {
      const renamed = await renameTwice(mail, { ...written, state }, { id, from: between, to }, words)
      if (renamed) return renamed
      state = await written.basis?.reread?.()
    }
    throw words.changed()
  } catch (error) {
    await putBack(mail, written, { id, from: between, to: from }, words)
    throw error
  }
}

/** Nothing when folders have changed since the state, so that nothing was done. */
async function renameTwice(
  { connection }: ReadOnlyJmap,
  { using, accountId, state }: WriteTarget,
  { id, from: between, to }: Renaming,
  words: WriteFailures,
): Promise<WriteResult | undefined> {
  const named = (name: string): JsonObject => ({ accountId, update: { [id]: { name } } })
  const responses = await postMethods(connection, using, [
    ['Mailbox/set', { ...named(between), ifInState: state }, 'aside'],
    // Not guarded: nobody knows the state after the first write yet.
    ['Mailbox/set', named(to), 'write'],
  ]).catch((error: unknown) => {
    throw error instanceof Failure && (error.status === 401 || error.status === 429) ? error : words.noResponse()
  })
  const [aside, write] = ['aside', 'write'].map((callId) => methodOutcome(responses, 'Mailbox/set', accountId, callId))
  if (write?.kind === 'response' && outcomeOf(write.args, 'updated', id)) return { id, state: write.args.newState }
  if (aside?.kind === 'error' && aside.type === 'stateMismatch') return undefined
  const answers = [aside, write].flatMap((outcome) => (outcome?.kind === 'response' ? [outcome.args] : []))
  const [error] = answers.flatMap((args) => outcomeOf(args, 'notUpdated', id) ?? [])
  throw writeFailure(error, words)
}

/** Gives the old name back to a folder that was left half way. */
async function putBack(mail: ReadOnlyJmap, written: WriteTarget, { id, from, to }: Renaming, words: WriteFailures) {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    try {
      const answer = await mail.call('Mailbox/get', { ids: [id], properties: ['id', 'name'] })
      if (objectIn(answer, id)?.name !== from) return
      await updateObject(
        mail.connection,
        { ...written, state: String(answer.state), basis: undefined },
        id,
        { name: to },
        words,
      )
    } catch {
      // Whoever changes folders meanwhile or a lost answer: the next read tells its name.
    }
  }
}
